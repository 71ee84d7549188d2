#pragma once

#include "Core/WString.h"

#include <functional>
#include <memory>
#include <unordered_map>

namespace Corvane
{

class Texture;

/// What the materials of one map share: textures without files, which the map names by uuids and holds once.
struct MapTextures
{
    std::unordered_map<std::shared_ptr<Texture>, uint64_t> written; // with their offsets in the texture block

    std::unordered_map<std::string, std::shared_ptr<Texture>> read;

    /// The texture that the scene has under that uuid in place of what was read, which is empty for a drawn one.
    std::function<std::shared_ptr<Texture>(const std::string& uuid, std::shared_ptr<Texture> saved)> identify;
};

}
