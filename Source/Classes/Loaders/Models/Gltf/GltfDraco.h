#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfFile.h"

namespace draco
{
class Mesh;
}

namespace Corvane::Gltf
{

/// The unpacked data of a primitive that is compressed with Draco.
class DracoPrimitive
{
public:
    DracoPrimitive(File& file, const json& primitive); ///< refuses what does not decode

    /// Empty when the attribute is not among the packed ones.
    Accessor GetAttribute(const char* name, int leastwidth, int mostwidth) const;

    std::vector<uint32_t> GetIndices() const; ///< of triangles, unchecked

private:
    File& file;
    const json& primitive;
    std::shared_ptr<draco::Mesh> mesh;
};

}
