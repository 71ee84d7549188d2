#include "Loaders/Loader.h"

#include "Loaders/DDSTextureLoader.h"
#include "Loaders/FITextureLoader.h"
#include "Loaders/TEXTextureLoader.h"

namespace Corvane
{

void AddLoaders(GameEngine& engine)
{
    engine.textureloaders = { std::make_shared<Core::DDSTextureLoader>(), std::make_shared<Core::TEXTextureLoader>(),
                              std::make_shared<Core::FITextureLoader>() };
}

}
