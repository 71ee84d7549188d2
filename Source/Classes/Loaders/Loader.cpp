/*
 * Fills the engine's four loader lists with one shared instance of each built-in loader. An asset
 * asks the loaders in list order until one accepts, so the order given here decides which of them
 * sees a file first.
 */
#include "Loaders/Loader.h"

#include "Loaders/DDSTextureLoader.h"
#include "Loaders/FITextureLoader.h"
#include "Loaders/MATMaterialLoader.h"
#include "Loaders/Models/G3DModelLoader.h"
#include "Loaders/Models/GMFModelLoader.h"
#include "Loaders/Models/Gltf/GLTFModelLoader.h"
#include "Loaders/Models/MDLModelLoader.h"
#include "Loaders/Models/OBJModelLoader.h"
#include "Loaders/Sounds/Mp3SoundLoader.h"
#include "Loaders/Sounds/OggSoundLoader.h"
#include "Loaders/Sounds/WAVSoundLoader.h"
#include "Loaders/TEXTextureLoader.h"

namespace Corvane
{

void AddLoaders(GameEngine& engine)
{
    // Each assignment replaces the whole list, so a loader that was put there before this call is
    // gone afterwards.
    engine.textureloaders = { std::make_shared<Core::DDSTextureLoader>(), std::make_shared<Core::TEXTextureLoader>(),
                              std::make_shared<Core::FITextureLoader>() };
    engine.soundloaders = { std::make_shared<Core::WAVSoundLoader>(), std::make_shared<Core::OggSoundLoader>(),
                            std::make_shared<Core::Mp3SoundLoader>() };
    engine.modelloaders = { std::make_shared<Core::GMFModelLoader>(), std::make_shared<Core::MDLModelLoader>(),
                            std::make_shared<Core::GLTFModelLoader>(), std::make_shared<Core::OBJModelLoader>(),
                            std::make_shared<Core::G3DModelLoader>() };
    engine.materialloaders = { std::make_shared<Core::MATMaterialLoader>() };
}

}
