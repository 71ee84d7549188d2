#include "Files/Path.h"
#include "Loaders/Models/Gltf/GltfMeshWriter.h"
#include "Loaders/Models/ModelFileWriter.h"
#include "Loaders/Models/OBJModelWriter.h"
#include "Loaders/Models/PluginModelWriter.h"
#include "Models/Model.h"

namespace Corvane
{

bool Model::Save(const WString& path, int flags, std::shared_ptr<Object> extra)
{
    if (!(flags & SAVE_QUIET)) PrintAssetLine("Saving model", path, CurrentDir());
    const auto self = std::static_pointer_cast<Model>(Self());
    const WString extension = ExtractExt(path).Lower();
    if (extension == "glb" || extension == "gltf") return SaveGltf(path, flags);
    if (extension == "mdl") return Core::SaveModelFile(self, path, flags);
    if (extension == "obj") return Core::SaveObjFile(*this, path, flags);
    return Core::SaveModelWithPlugin(self, path, flags, extra);
}

bool Model::SaveGltfNodes(nlohmann::json& document, int flags, std::shared_ptr<Stream> stream, nlohmann::json& data)
{
    return Gltf::WriteNodes(*this, lods[0]->meshes, document, flags, stream, data);
}

}
