#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads Wavefront OBJ files, which it knows by their extension, and their material libraries. The result is one model
/// with a mesh of triangles and one of quads for each object and material.
class OBJModelLoader : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
