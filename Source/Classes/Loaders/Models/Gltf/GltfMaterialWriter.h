#pragma once

#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/Gltf/GltfMeshWriter.h"

namespace Corvane::Gltf
{

/// Turns the tags of the document's primitives into materials, with their textures and images. The images go to the
/// files, or `embed` puts them into the stream.
void WriteMaterials(nlohmann::json& document, ExportStream& stream, Core::ExportFiles& files, bool embed);

}
