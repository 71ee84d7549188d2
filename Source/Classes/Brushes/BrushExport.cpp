/*
 * Writes a brush's nodes into a glTF document by passing its meshes to `Gltf::WriteNodes`.
 */
#include "Brushes/Brush.h"
#include "Loaders/Models/Gltf/GltfMeshWriter.h"

namespace Corvane
{

bool Brush::SaveGltfNodes(nlohmann::json& document, int flags, std::shared_ptr<Stream> stream, nlohmann::json& data)
{
    return Gltf::WriteNodes(*this, meshes, document, flags, stream, data, Gltf::Kids::SAVED);
}

}
