/*
 * Saves an entity as glTF, either as one binary container or as a text with a data file beside it.
 * SaveGltf runs WriteGltf through a guard; that builds one JSON document, lets nodes and then
 * materials add to it and to a shared export stream, and sets the buffer's length after both. The
 * extension then picks AddContainer or CommitPair, which hand the result to ExportFiles.
 * SaveGltfNode supplies what belongs to a single entity, with engine settings and user properties
 * kept in the node's extras.
 */
#include "Entities/Entity.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Loaders/Models/Gltf/GltfFormat.h"
#include "Loaders/Models/Gltf/GltfMaterialWriter.h"
#include "Loaders/Models/ModelLoading.h"
#include "Loaders/Models/ModelSaving.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

namespace
{

using nlohmann::json;

json ToJson(const Vec3& vector)
{
    return { vector.x, vector.y, vector.z };
}

/// What `ApplyProperties` reads back; null when there is nothing to tell.
json GetSettings(const Entity& entity)
{
    json settings;
    // Extras go in first, so one that shares a key with a setting below, such as "mass", gives way
    // whenever that setting is written.
    for (const auto& [key, value] : entity.gltfextras)
        settings[key] = std::visit([](auto setting) { return json(setting); }, value);
    if (const Vec4& color = entity.color; color != Vec4(1, 1, 1, 1))
        settings["color"] = { color.x, color.y, color.z, color.w };
    if (entity.mass > 0) settings["mass"] = entity.mass;
    if (entity.mass > 0 && entity.custommass)
    {
        settings["masscenter"] = ToJson(entity.masscenter);
        settings["inertia"] = ToJson(entity.inertia);
    }
    if (entity.hidden) settings["hidden"] = true;
    if (!entity.castshadows) settings["shadows"] = false;
    if (!entity.gravitymode) settings["gravity"] = false;
    return settings;
}

// Text that is not valid UTF-8 gets replacement characters; with the library's default handler it
// would throw and end the export.
std::string ToText(const json& document)
{
    return document.dump(1, '\t', false, json::error_handler_t::replace);
}

// The view points into the caller's array without copying, so the array must outlive it.
template<size_t N>
std::string_view GetBytes(const uint32_t (&words)[N])
{
    return { reinterpret_cast<const char*>(words), sizeof(words) };
}

bool AddContainer(Core::ExportFiles& files, const WString& name, std::string text, Gltf::ExportStream& stream)
{
    // Spaces bring the JSON chunk to a multiple of 4 and go before the closing brace, where JSON
    // ignores them: 10 bytes get 2, 12 bytes get (4 - 0) % 4 = 0.
    text.insert(text.size() - 1, (4 - text.size() % 4) % 4, ' ');
    // Aligned before the total is taken, because padding counts as part of the binary chunk.
    stream.Align(4);
    // 12 bytes of file header and 8 for each of two chunk headers, which are the five and two
    // words below.
    constexpr uint64_t HEADERS = 28;
    // Summed in 64 bits so that it cannot wrap; once the check has passed, the casts to 32 bits
    // lose nothing.
    const uint64_t total = HEADERS + text.size() + stream.GetSize();
    if (total > UINT32_MAX) Core::RefuseModel("it is too large for this format");

    const uint32_t first[] = { Gltf::GLB_MAGIC, Gltf::GLB_VERSION, uint32_t(total), uint32_t(text.size()),
                               Gltf::JSON_CHUNK };
    const uint32_t second[] = { uint32_t(stream.GetSize()), Gltf::BINARY_CHUNK };
    return files.Add(name, { GetBytes(first), text, GetBytes(second), Core::GetBytes(*stream.data) });
}

/// The text on the disk always finds the data that belong to it, even when the program is killed: while they are
/// replaced, a text is there that names their copy.
bool CommitPair(Core::ExportFiles& files, const WString& path, json& document, Gltf::ExportStream& stream)
{
    const WString data = stream.path, copy = data + u".new~", folder = ExtractDir(RealPath(path)) + u"/";
    const auto commit = [&](const WString& name)
    {
        if (document.contains("buffers")) document["buffers"][0]["uri"] = Gltf::ToUri(name);
        return files.Add(name, { Core::GetBytes(*stream.data) }) && files.Add(StripDir(path), { ToText(document) }) &&
               files.Commit();
    };
    const auto old = FileType(path, 0) == 1 && FileType(folder + data, 0) == 1 ? LoadBuffer(path) : nullptr;
    // The old pair needs the detour only if its text does not name the copy. If it does, as after
    // a run that stopped between the two commits, the data file is free to be replaced at once and
    // the copy must stay untouched.
    const bool used = old && Core::GetBytes(*old).find(Gltf::ToUri(copy)) == std::string_view::npos;
    if (used && !commit(copy)) return false;
    // After the first commit a complete pair exists under the copy's name, so a failure here still
    // counts as saved. The copy may go only when the text names the final data again.
    if (!commit(data)) return used;
    if (FileType(folder + copy, 0) == 1) DeleteFile(folder + copy);
    return true;
}

bool WriteGltf(Entity& entity, const WString& path, int flags)
{
    const bool container = ExtractExt(path).Lower() == "glb";
    const auto stream = std::make_shared<Gltf::ExportStream>(StripAll(path) + u".bin");
    json document = { { "asset", { { "generator", Gltf::GENERATOR }, { "version", "2.0" } } },
                      { "scene", 0 },
                      { "scenes", json::array({ { { "nodes", json::array({ 0 }) } } }) },
                      { "nodes", json::array() } };
    if (!entity.SaveGltfNodes(document, flags, stream, document))
        Core::RefuseModel("a position, a texture coordinate or a transform is not finite");

    Core::ExportFiles files(path);
    Gltf::WriteMaterials(document, *stream, files, container);
    if (document.contains("buffers"))
    {
        json& buffer = document["buffers"][0];
        // Nodes and materials have both written to the stream by now. A container's buffer has no
        // uri, which is how glTF refers to the binary chunk; later alignment may make that chunk
        // slightly longer than this length, as the format allows.
        buffer["byteLength"] = stream->GetSize();
        if (container) buffer.erase("uri");
    }

    if (container) return AddContainer(files, StripDir(path), ToText(document), *stream) && files.Commit();
    return CommitPair(files, path, document, *stream);
}

}

// Transform fields equal to glTF's defaults are left out, since a reader assumes no offset, no
// turn and scale 1.
void Entity::SaveGltfNode(json& node)
{
    if (!name.empty()) node["name"] = std::string(name.ToUtf8());
    if (position != Vec3()) node["translation"] = ToJson(Gltf::Mirror(position));
    // The angles decide whether a turn is written, the quaternion gives its value, normalized
    // because glTF demands unit length. Position and turn are mirrored, scale is not.
    if (const Quat turn = Gltf::Mirror(quaternion.Normalize()); rotation != Vec3())
        node["rotation"] = { turn.x, turn.y, turn.z, turn.w };
    if (scale != Vec3(1)) node["scale"] = ToJson(scale);
    node["extras"]["corvane"] = GetSettings(*this);
    if (!properties.IsEmpty()) node["extras"]["user"] = properties.ToJson();
}

bool Entity::SaveGltfNodes(json& document, int flags, std::shared_ptr<Stream> stream, json& data)
{
    return Gltf::WriteNodes(*this, {}, document, flags, stream, data);
}

bool Entity::SaveGltf(const WString& path, int flags)
{
    const auto write = [&] { return WriteGltf(*this, path, flags); };
    return Core::SaveGuarded(*this, path, Core::FORMAT_GLTF, flags, write);
}

}
