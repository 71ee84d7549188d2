/*
 * Turns a mesh into members of a JSON object and back. The vertex and index arrays take one of two
 * forms: raw blocks in a stream, described in the object by offset, count and record size, or
 * plain lists in the object itself. Reading tells the forms apart by whether the member is a
 * number or a list. Saving writes the material before the arrays, because the arrays may already
 * be there from an equal mesh. Loading reads into copies, checks them against each other and only
 * then replaces the mesh's own lists.
 */
#include "Files/JsonFields.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "World/Scenes/BlockReader.h"
#include "World/Scenes/Scene.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <optional>

namespace Corvane
{

using nlohmann::json;

namespace
{

/// The members of a mesh object that tell where one of its arrays lies in the stream.
struct BlockKeys
{
    const char *offset, *count, *recordsize;
};

constexpr BlockKeys VERTEX_KEYS{ "vertices", "vertexCount", "vertexStride" };
constexpr BlockKeys INDEX_KEYS{ "indices", "indiceCount", "indiceSize" };

template<class T>
bool WriteBlock(json& object, const BlockKeys& keys, const std::vector<T>& records, Stream& stream)
{
    object[keys.recordsize] = sizeof(T);
    object[keys.count] = records.size();
    // The position is taken before the write, so that the offset names the first record and not
    // the end of the block.
    object[keys.offset] = stream.GetPosition();
    const uint64_t size = records.size() * sizeof(T);
    // An empty array writes nothing and still succeeds. After a short write the three members are
    // set all the same, and only the false result tells the caller.
    return size == 0 || stream.Write(records.data(), size) == size;
}

// Holds only part of a Vertex: one pair of texture coordinates, for instance, and no displacement
// or texture-space scale. The stream form keeps those, because it writes whole records.
json ToJson(const Vertex& vertex)
{
    const auto list = [](const Vec3& v) { return json::array({ v.x, v.y, v.z }); };
    json object = { { "position", list(vertex.position) },
                    { "normal", list(vertex.normal) },
                    { "texCoords", json::array({ vertex.texcoords.x, vertex.texcoords.y }) },
                    { "tangent", list(vertex.tangent) },
                    { "bitangent", list(vertex.bitangent) } };
    if (vertex.boneindices != Vertex().boneindices) object["boneIndices"] = vertex.boneindices;
    if (vertex.boneweights != Vertex().boneweights) object["boneWeights"] = vertex.boneweights;
    return object;
}

/// A number from 0 to the limit, without its fraction.
std::optional<uint64_t> ToCount(const json& value, double limit = 0x1p53)
{
    if (!value.is_number()) return std::nullopt;
    const double number = value.get<double>();
    // NaN fails the comparisons and gives nothing. Up to the default limit, 2 to the power of 53,
    // a double holds each whole number exactly. 3.9 becomes 3, while -0.5 is refused.
    return number >= 0 && number <= limit ? std::optional(static_cast<uint64_t>(number)) : std::nullopt;
}

/// A member that is no list leaves the numbers as they are; a list that is too short or holds anything else is damaged.
bool ReadNumbers(const json& object, const char* key, std::initializer_list<float*> numbers)
{
    const json& list = GetMember(object, key);
    if (!list.is_array()) return true;
    // Surplus elements are ignored: a position with four numbers passes and the fourth is dropped,
    // but one with two is damaged.
    if (list.size() < numbers.size()) return false;
    auto element = list.begin();
    for (float* number : numbers)
    {
        // The numbers before a bad element have been overwritten by now. The mesh does not notice,
        // since LoadJson fills copies.
        if (!element->is_number()) return false;
        *number = (element++)->get<float>();
    }
    return true;
}

bool ReadElement(const json& element, uint32_t& index)
{
    // True counts as 1 and false as 0, and 2.7 becomes 2. Anything else, such as -1 or a string,
    // gives index 0 and a false result.
    const auto number = element.is_boolean() ? element.get<bool>() : ToCount(element, UINT32_MAX);
    index = static_cast<uint32_t>(number.value_or(0));
    return number.has_value();
}

bool ReadElement(const json& element, Vertex& vertex)
{
    const auto vector = [&](const char* key, Vec3& v) { return ReadNumbers(element, key, { &v.x, &v.y, &v.z }); };
    const auto four = [&](const char* key, std::array<float, 4>& a) {
        return ReadNumbers(element, key, { &a[0], &a[1], &a[2], &a[3] });
    };

    std::array<float, 4> bones{};
    const bool sound = element.is_object() && vector("position", vertex.position) && vector("normal", vertex.normal) &&
                       vector("tangent", vertex.tangent) && vector("bitangent", vertex.bitangent) &&
                       ReadNumbers(element, "texCoords", { &vertex.texcoords.x, &vertex.texcoords.y }) &&
                       four("boneWeights", vertex.boneweights) && four("boneIndices", bones);
    // The clamp keeps the conversion to an integer in range; the step to a byte then wraps, so 257
    // ends as 1. Without the member the indices become 0.
    for (size_t i = 0; i < bones.size(); i++)
        vertex.boneindices[i] = static_cast<uint8_t>(static_cast<int64_t>(std::clamp(bones[i], -1e9f, 1e9f)));
    return sound;
}

/// One array in either form. Without the member it stays as it is.
template<class T>
bool ReadArray(const json& object, const BlockKeys& keys, const std::shared_ptr<Stream>& stream, uint64_t base,
               std::vector<T>& records)
{
    const json& member = GetMember(object, keys.offset);
    if (member.is_array())
    {
        // A list replaces the old records altogether. Each starts as a default T, so members that
        // an element lacks keep their default values.
        records.assign(member.size(), T());
        for (size_t i = 0; i < records.size(); i++)
            if (!ReadElement(member[i], records[i])) return false;
        return true;
    }
    if (!member.is_number()) return true;

    const json& recordsize = GetMember(object, keys.recordsize);
    const auto offset = ToCount(member), count = ToCount(GetMember(object, keys.count), INT32_MAX);
    // A missing record size passes, but one that differs from sizeof(T) means another memory
    // layout, whose bytes cannot be taken over as they are.
    if (!stream || !offset || !count || (recordsize.is_number() && recordsize != sizeof(T))) return false;
    BlockReader block(stream, base);
    return block.Seek(*offset) && block.Read(records, *count);
}

std::shared_ptr<Material> ReadMaterial(const json& reference, const Scene& scene)
{
    if (const auto number = ToCount(reference)) return scene.GetMaterial(static_cast<int64_t>(*number));
    const std::string path = reference.is_string() ? reference.get<std::string>() : "";
    return LoadNamedMaterial(WString(path));
}

}

bool Mesh::SaveJson(json& object, const std::shared_ptr<Stream>& stream, Scene& scene, int flags) const
{
    const auto& material = materials[0];
    if (material && !material->path.empty())
        object["material"] = RelativePath(material->path).ToUtf8().c_str();
    else
    {
        // Number 0 stands for no material, so a 0 from AddMaterial for a material that exists
        // counts as a failure.
        const int number = material ? scene.AddMaterial(material, stream, flags) : 0;
        if (material && number == 0) return false;
        object["material"] = number;
    }
    object.erase("guessedmaterial"); // of an equal mesh
    if (!guessedname.empty()) object["guessedmaterial"] = std::string(guessedname.ToUtf8());
    object["polygonVertices"] = type;
    if (object.contains(VERTEX_KEYS.offset)) return true; // an equal mesh has written its arrays

    // A primitive that lacks a vertex would keep the whole mesh from loading.
    const std::vector<uint32_t> sound = indices.empty() ? std::vector<uint32_t>() : GetUsableIndices();
    if (stream)
        return WriteBlock<Vertex>(object, VERTEX_KEYS, vertices, *stream) &&
               WriteBlock(object, INDEX_KEYS, sound, *stream);
    // The list goes under the same name that holds the offset in the stream form; ReadArray relies
    // on that to recognise it.
    json& list = object["vertices"] = json::array();
    for (const Vertex& vertex : vertices) list.push_back(ToJson(vertex));
    object["indices"] = sound;
    return true;
}

// The object's polygonVertices is not looked at here: the caller must have made the mesh with the
// type that the indices were written for.
bool Mesh::LoadJson(const json& object, const std::shared_ptr<Stream>& stream, Scene& scene)
{
    std::vector<uint32_t> newindices = indices;
    std::vector<Vertex> newvertices = vertices;
    if (!object.is_object() || !ReadArray(object, INDEX_KEYS, stream, scene.binarybase, newindices) ||
        !ReadArray(object, VERTEX_KEYS, stream, scene.binarybase, newvertices))
        return false;
    const auto exists = [&](uint32_t index) { return index < newvertices.size(); };
    // Seven indices for triangles are refused, and so is index 5 with five vertices. Up to here
    // nothing of the mesh has changed.
    if (newindices.size() % type != 0 || !std::ranges::all_of(newindices, exists)) return false;

    indices = std::move(newindices);
    vertices = std::move(newvertices);
    ShareWithEqual();
    // The old flags belonged to the old primitives. An empty list means 15 for each new one.
    edgeflags.clear();
    // A material that is not found does not spoil the load; the mesh keeps the one it has.
    if (auto material = ReadMaterial(GetMember(object, "material"), scene)) SetMaterial(std::move(material));
    if (const json& name = GetMember(object, "guessedmaterial"); name.is_string())
        guessedname = name.get<std::string>();
    ComputeBounds();
    GeometryChanged();
    return true;
}

}
