#pragma once

#include "Files/Stream.h"

#include <nlohmann/json_fwd.hpp>
#include <span>
#include <unordered_map>
#include <vector>

namespace Corvane
{

class Entity;
class Material;
class Mesh;

namespace Gltf
{

/// The binary buffer of an export. It also numbers the materials that the primitives are tagged with.
class ExportStream : public BufferStream
{
public:
    explicit ExportStream(const WString& path);

    size_t GetTag(const std::shared_ptr<Material>& material); ///< its place in `materials`

    std::vector<std::shared_ptr<Material>> materials; // in the order of their first use

private:
    std::unordered_map<const Material*, size_t> tags;
};

enum class Kids
{
    ALL,
    SAVED, // without those whose property "save" is false
};

/// The body of every kind's `SaveGltfNodes`: appends the entity's node, a mesh with a primitive for each of these that
/// has faces, and the nodes of its kids. False when a position or a texture coordinate is no finite number.
bool WriteNodes(Entity& entity, std::span<const std::shared_ptr<Mesh>> meshes, nlohmann::json& document, int flags,
                const std::shared_ptr<Stream>& stream, nlohmann::json& data, Kids kids = Kids::ALL);

/// A file's name as the "uri" of a buffer or an image. Letters beyond ASCII stay, as in any other address of today.
std::string ToUri(const WString& name);

/// Appends the bytes to the stream, at a multiple of 4, and gives the number of their buffer view.
size_t WriteView(nlohmann::json& document, Stream& stream, std::string_view bytes);

/// Adds the entry to one of the document's lists, which is made when it is missing, and gives its number.
size_t Append(nlohmann::json& document, const char* list, nlohmann::json entry);

}

}
