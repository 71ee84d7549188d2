/*
 * Writes a tree of entities into a glTF document, with the lists in JSON and the vertex and index
 * bytes in a stream. WriteNodes appends a node, makes a primitive for each mesh with usable faces,
 * and goes on to the kids through their SaveGltfNodes. Positions, normals and tangents pass
 * through Mirror, and the corners of the faces are reordered to match. Entries refer to each other
 * by number, which works because the lists grow at their end alone. Materials are noted as tags,
 * which WriteMaterials replaces later.
 */
#include "Loaders/Models/Gltf/GltfMeshWriter.h"

#include "Entities/Entity.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/Gltf/GltfFormat.h"
#include "Math/Math.h"
#include "Models/Mesh.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cctype>

namespace Corvane::Gltf
{

namespace
{

using nlohmann::json;

// False for a zero vector, for infinity and NaN, and for one so short that its square leaves the
// normal range of a float: a length of 1e-20 gives about 1e-40. What passes can be normalized.
bool IsDirection(const Vec3& vector)
{
    return std::isnormal(vector.Dot(vector));
}

/// What the vertices of a mesh hold.
struct Survey
{
    // Needs at least one vertex. The bounds start from a real position, and min is declared before
    // max, so it is ready to be copied.
    explicit Survey(const Mesh& mesh) : min(Mirror(mesh.vertices[0].position)), max(min)
    {
        for (const Vertex& vertex : mesh.vertices)
        {
            // The bounds are taken after the mirror, since mirroring them later would swap the two
            // ends of an axis.
            min = Min(min, Mirror(vertex.position));
            max = Max(max, Mirror(vertex.position));
            finite = finite && IsFinite(vertex.position) && IsFinite(vertex.texcoords.xy());
            // One usable normal is enough, as GetNormal fills in the others. Tangents have no such
            // replacement, so a single bad one drops them for the mesh.
            normals = normals || IsDirection(vertex.normal);
            texcoords = texcoords || vertex.texcoords.xy() != Vec2();
            tangents = tangents && IsDirection(vertex.tangent);
        }
        // A textured mesh gets its coordinates even when they are zero throughout.
        if (const auto& material = mesh.materials[0])
            texcoords |= std::ranges::any_of(material->textures, [](const auto& texture) { return !!texture; });
        // A tangent means nothing without the normal and the coordinates it belongs to.
        tangents = tangents && normals && texcoords;
    }

    Vec3 min, max;
    bool finite = true, normals = false, texcoords = false, tangents = true;
};

Vec3 GetNormal(const Vertex& vertex)
{
    // A vertex without a usable normal points up, since glTF wants unit vectors throughout.
    return IsDirection(vertex.normal) ? Mirror(vertex.normal.Normalize()) : Vec3(0, 1, 0);
}

Vec4 GetTangent(const Vertex& vertex)
{
    // The fourth number is the side of the bitangent: -1 when it points against the cross product
    // of normal and tangent, otherwise 1. It is taken from the vectors before the mirror.
    const bool mirrored = vertex.normal.Cross(vertex.tangent).Dot(vertex.bitangent) < 0;
    return Vec4(Mirror(vertex.tangent.Normalize()), mirrored ? -1 : 1);
}

template<class T>
size_t WriteAccessor(json& document, Stream& stream, const std::vector<T>& values, Component component,
                     const char* type)
{
    // The memory goes out as it is, so T must be plain packed numbers without padding.
    const std::string_view bytes(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
    const size_t view = WriteView(document, stream, bytes);
    return Append(
        document, "accessors",
        { { "bufferView", view }, { "componentType", component }, { "count", values.size() }, { "type", type } });
}

template<class Function>
size_t WriteAttribute(json& document, Stream& stream, const Mesh& mesh, const char* type, Function get)
{
    // The value type follows from the function, and `type` must agree with it: "VEC3" for a Vec3.
    std::vector<std::invoke_result_t<Function, const Vertex&>> values;
    values.reserve(mesh.vertices.size());
    for (const Vertex& vertex : mesh.vertices) values.push_back(get(vertex));
    return WriteAccessor(document, stream, values, FLOAT, type);
}

/// The mirror turns faces over: triangles are reversed, and quads run the other way already.
template<class Index>
size_t WriteIndices(json& document, Stream& stream, const std::vector<uint32_t>& corners, int type)
{
    // A triangle a b c becomes c b a. A quad with the corners 4 5 6 7 becomes the triangles 4 5 6
    // and 7 4 6, which share the edge from 4 to 6.
    static constexpr int TRIANGLE[] = { 2, 1, 0 }, QUAD[] = { 0, 1, 2, 3, 0, 2 };
    const auto order = type == MESH_QUADS ? std::span<const int>(QUAD) : std::span<const int>(TRIANGLE);
    std::vector<Index> indices;
    indices.reserve(corners.size() / type * order.size());
    // The mesh type doubles as the number of corners in a face, so the list must hold whole faces.
    // Two quads, 8 corners, give 12 indices.
    for (size_t first = 0; first < corners.size(); first += type)
        for (const int corner : order) indices.push_back(static_cast<Index>(corners[first + corner]));
    return WriteAccessor(document, stream, indices, sizeof(Index) == 2 ? UNSIGNED_SHORT : UNSIGNED_INT, "SCALAR");
}

bool WritePrimitive(const Mesh& mesh, json& primitives, json& document, Stream& stream)
{
    const std::vector<uint32_t> corners = mesh.GetUsableIndices();
    // A mesh without faces is no failure; it just adds no primitive.
    if (corners.empty()) return true;
    const Survey survey(mesh);
    // Tested before the first byte of this mesh is written.
    if (!survey.finite) return false;

    json primitive = { { "mode", TRIANGLES } };
    const auto write = [&](const char* name, const char* type, auto get)
    { primitive["attributes"][name] = WriteAttribute(document, stream, mesh, type, get); };
    write("POSITION", "VEC3", [](const Vertex& vertex) { return Mirror(vertex.position); });
    // The last accessor is still that of the positions, so the bounds must be set before the next
    // attribute is written.
    document["accessors"].back()["min"] = { survey.min.x, survey.min.y, survey.min.z };
    document["accessors"].back()["max"] = { survey.max.x, survey.max.y, survey.max.z };
    if (survey.normals) write("NORMAL", "VEC3", GetNormal);
    if (survey.texcoords) write("TEXCOORD_0", "VEC2", [](const Vertex& vertex) { return vertex.texcoords.xy(); });
    if (survey.tangents) write("TANGENT", "VEC4", GetTangent);
    // With 65535 vertices the highest index is 65534 and fits. One vertex more would need 65535,
    // which glTF keeps out of 16-bit indices, so the wider type is used.
    primitive["indices"] = mesh.vertices.size() > UINT16_MAX
                               ? WriteIndices<uint32_t>(document, stream, corners, mesh.type)
                               : WriteIndices<uint16_t>(document, stream, corners, mesh.type);

    // Other kinds of stream have no tags, and their primitives get no material.
    if (const auto exported = dynamic_cast<ExportStream*>(&stream); exported && mesh.materials[0])
        primitive["materialID"] = std::string(Hex(exported->GetTag(mesh.materials[0])));
    primitives.push_back(std::move(primitive));
    return true;
}

}

ExportStream::ExportStream(const WString& path)
{
    // Opens no file: WriteView takes the name of the buffer from this path.
    this->path = path;
    data = CreateBuffer(0);
}

size_t ExportStream::GetTag(const std::shared_ptr<Material>& material)
{
    // Nothing is added when the material is known, so A, B, A give 0, 1, 0. The list also keeps
    // the materials alive, which keeps the addresses used as keys valid. It must not be given
    // null, as WriteMaterials reads each entry.
    const auto [entry, added] = tags.emplace(material.get(), materials.size());
    if (added) materials.push_back(material);
    return entry->second;
}

std::string ToUri(const WString& name)
{
    constexpr std::string_view digits = "0123456789ABCDEF", marks = "-._~/";
    if (IsUrl(name)) return name.ToUtf8();
    std::string uri;
    for (const char character : std::string(name.ToUtf8()))
    {
        // Unsigned, because isalnum must not be given a negative number. "a b#.png" becomes
        // "a%20b%23.png", while the slashes between folders stay.
        const auto byte = static_cast<uint8_t>(character);
        if (byte >= 0x80 || std::isalnum(byte) || marks.find(character) != marks.npos)
            uri += character;
        else
            uri += { '%', digits[byte >> 4], digits[byte & 15] };
    }
    return uri;
}

size_t Append(json& document, const char* list, json entry)
{
    // A missing list starts as null, which push_back turns into an array.
    json& entries = document[list];
    entries.push_back(std::move(entry));
    return entries.size() - 1;
}

size_t WriteView(json& document, Stream& stream, std::string_view bytes)
{
    // The first view also makes the one buffer that the views name as number 0.
    if (!document.contains("buffers")) Append(document, "buffers", { { "uri", ToUri(StripDir(stream.path)) } });
    stream.Align(4);
    // Taken after the padding: when three 16-bit indices end at byte 6, the next view starts at 8.
    const uint64_t offset = stream.GetSize();
    if (stream.Write(bytes.data(), bytes.size()) != bytes.size()) throw std::bad_alloc();
    return Append(document, "bufferViews",
                  { { "buffer", 0 }, { "byteOffset", offset }, { "byteLength", bytes.size() } });
}

bool WriteNodes(Entity& entity, std::span<const std::shared_ptr<Mesh>> meshes, json& document, int flags,
                const std::shared_ptr<Stream>& stream, json& data, Kids kids)
{
    if (!IsFinite(entity.GetMatrix(false))) return false;
    json node = json::object(), primitives;
    entity.SaveGltfNode(node);
    // Kinds below triangles are passed over without a failure.
    for (const auto& mesh : meshes)
        if (mesh->type >= MESH_TRIANGLES && !WritePrimitive(*mesh, primitives, document, *stream)) return false;
    // Still null when no mesh had faces, and null counts as empty; the node then gets no mesh.
    if (!primitives.empty())
    {
        json mesh = { { "primitives", std::move(primitives) } };
        if (node.contains("name")) mesh["name"] = node["name"];
        node["mesh"] = Append(document, "meshes", std::move(mesh));
    }

    // The node is reached by number from here on, since the kids make the list grow and could move
    // it.
    const size_t index = Append(document, "nodes", std::move(node));
    for (Entity* kid : Core::GetExportedKids(entity))
    {
        if (kids == Kids::SAVED && !kid->IsSaved()) continue;
        // The kid's number is noted before its node exists, so its SaveGltfNodes must append that
        // node first. For A with the kids B and D, where B has the kid C, the nodes are 0 to 3 and
        // A lists 1 and 3.
        document["nodes"][index]["children"].push_back(document["nodes"].size());
        if (!kid->SaveGltfNodes(document, flags, stream, data)) return false;
    }
    return true;
}

}
