/*
 * Loads glTF in steps: the file first accepts the stream, then is opened and read within
 * `BuildModel`.
 */
#include "Loaders/Models/Gltf/GLTFModelLoader.h"

#include "Files/Stream.h"
#include "Loaders/Models/Gltf/GltfFile.h"
#include "Loaders/Models/Gltf/GltfModel.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"

namespace Corvane::Core
{

GLTFModelLoader::GLTFModelLoader()
{
    extensions = { u"gltf", u"glb" };
}

bool GLTFModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
    if (!base) return false;
    Gltf::File file(stream->path, flags);
    if (!file.Accept(stream)) return false;

    const auto read = [&]
    {
        file.Open();
        return Gltf::ReadModel(file);
    };
    if (!BuildModel(*base, stream->path, read)) return false;
    // Comes last, so that a model that was refused gives no warning about the parts left out.
    file.ReportOmissions();
    return true;
}

}
