#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads glTF 2.0, as text or in its binary container: nodes, meshes (also packed with Draco), materials, skins and
/// their animations. What the engine cannot carry is left out and named in one warning.
class GLTFModelLoader : public Loader
{
public:
    GLTFModelLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
