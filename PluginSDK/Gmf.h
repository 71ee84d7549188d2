#pragma once

#include "Memory.h"

#include <string_view>

/// GMF2, the form in which models pass between the engine and a plug-in.
///
///     GMFFile file;
///     file.meshes.push_back({ .vertices = corners, .indices = { 0, 1, 2 } });
///     file.nodes.push_back({ .type = GMFNode::MESH, .lods = { { 1 } } });
///     file.Write(writer);
///
/// Records name each other by numbers from 1, with 0 for none. The bytes are little-endian and without padding: a list
/// is an int32 count and its entries, a text 16-bit units up to a zero unit.
namespace PluginSDK
{

struct GMFVertex
{
    float position[3]{}, normal[3]{}, texcoords[4]{}, color[4]{ 1, 1, 1, 1 };
    float displacement = 1, uvscale = 1;
    float tangent[3]{}, bitangent[3]{}, boneweights[4]{};
    uint8_t boneindices[4]{};
    float extra[2]{};
};

static_assert(sizeof(GMFVertex) == 116);

struct GMFImage
{
    int32_t width = 0, height = 0;
    std::vector<uint8_t> data{};
};

struct GMFTexture
{
    int32_t type = 1; // 1 plain, 2 3D, 3 cube, 4 array
    int32_t width = 0, height = 0, layers = 1;
    int32_t format = 37; // a TextureFormat
    int32_t levels = 1, flags = 0;
    std::vector<GMFImage> images{}; // layer by layer, each with its levels from the largest on
};

struct GMFMaterial
{
    std::u16string path{}; // of a material file; counts when there is no data
    std::string data{};    // JSON: {"material": {"texture0": n}}, where n counts the textures from 0
};

struct GMFMesh
{
    int32_t type = 3; // corners of a primitive
    int32_t material = 0;
    float bounds[13]{}; // minimum, maximum, centre, size, radius
    std::vector<GMFVertex> vertices{};
    std::vector<uint32_t> indices{};
};

struct GMFNode
{
    enum Type : int32_t
    {
        EMPTY = 0,
        MESH = 1,
    };

    /// Which members make the local transform; a later one overrules what it covers.
    enum Flags : int32_t
    {
        POSITION = 1,
        ROTATION = 2,
        QUATERNION = 4,
        SCALE = 8,
        MATRIX = 16,
    };

    int32_t type = EMPTY, parent = 0, flags = 0;
    double position[3]{};
    float rotation[3]{}, quaternion[4]{ 0, 0, 0, 1 };
    double scale[3]{ 1, 1, 1 }, matrix[16]{ 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1 };
    float color[4]{ 1, 1, 1, 1 };
    std::u16string name{};
    std::vector<std::vector<int32_t>> lods{}; // the meshes of each level of detail
};

struct GMFFile
{
    static constexpr std::string_view TAG = "GMF2";
    static constexpr int32_t VERSION = 200;

    void Write(MemWriter& writer) const;

    int32_t version = VERSION;
    std::vector<GMFTexture> textures;
    std::vector<GMFMaterial> materials;
    std::vector<GMFMesh> meshes;
    std::vector<GMFNode> nodes;
};

/// False for another tag or version. Data that is cut off throws std::runtime_error; the numbers in it are not checked.
bool ReadGmf2Stream(GMFFile& file, MemReader& reader);

namespace Gmf
{

/// Hands a record's fields to an `Input` or an `Output`, in the order of the file.
template<class Io, class Record>
void Transfer(Io& io, Record& r)
{
    using T = std::remove_const_t<Record>;
    if constexpr (std::is_same_v<T, GMFImage>)
        io(r.width, r.height, r.data);
    else if constexpr (std::is_same_v<T, GMFTexture>)
        io(r.type, r.width, r.height, r.layers, r.format, r.levels, r.flags, r.images);
    else if constexpr (std::is_same_v<T, GMFMaterial>)
        io(r.path, r.data);
    else if constexpr (std::is_same_v<T, GMFNode>)
        io(r.type, r.parent, r.flags, r.position, r.rotation, r.quaternion, r.scale, r.matrix, r.color, r.name, r.lods);
    else
    {
        io(r.type, r.material, r.bounds);
        const uint64_t vertexcount = io.Count(r.vertices), indexcount = io.Count(r.indices);
        io.Entries(r.vertices, vertexcount);
        io.Entries(r.indices, indexcount);
    }
}

template<class T>
concept List = requires(T list)
{
    list.size();
};

struct Output
{
    void operator()(const auto&... fields) { (Field(fields), ...); }

    template<class T>
    void Field(const T& field)
    {
        if constexpr (std::is_same_v<T, std::u16string>)
            writer.Write(field.c_str(), (std::u16string_view(field.c_str()).size() + 1) * sizeof(char16_t));
        else if constexpr (List<T>)
            Entries(field, Count(field));
        else if constexpr (std::is_trivially_copyable_v<T>)
            writer.Write(field);
        else
            Transfer(*this, field);
    }

    uint64_t Count(const List auto& list)
    {
        if (list.size() > INT32_MAX) throw std::runtime_error("A list is too long.");
        writer.Write(static_cast<int32_t>(list.size()));
        return list.size();
    }

    template<List T>
    void Entries(const T& list, uint64_t count)
    {
        if constexpr (std::is_trivially_copyable_v<typename T::value_type>)
            writer.Write(list.data(), count * sizeof(list[0]));
        else
            for (const auto& entry : list) Field(entry);
    }

    MemWriter& writer;
};

struct Input
{
    void operator()(auto&... fields) { (Field(fields), ...); }

    template<class T>
    void Field(T& field)
    {
        if constexpr (std::is_same_v<T, std::u16string>)
            while (const auto unit = reader.Read<char16_t>()) field += unit;
        else if constexpr (List<T>)
            Entries(field, Count(field));
        else if constexpr (std::is_trivially_copyable_v<T>)
            reader.Read(&field, sizeof field);
        else
            Transfer(*this, field);
    }

    uint64_t Count(const List auto&) { return reader.Read<uint32_t>(); }

    /// Memory is taken only for entries that are there, whatever the count claims.
    template<List T>
    void Entries(T& list, uint64_t count)
    {
        if constexpr (std::is_trivially_copyable_v<typename T::value_type>)
        {
            const char* const bytes = reader.Take(count * sizeof(list[0]));
            list.resize(count);
            if (count > 0) std::memcpy(list.data(), bytes, count * sizeof(list[0]));
        }
        else
            while (list.size() < count) Field(list.emplace_back());
    }

    MemReader& reader;
};

}

inline void GMFFile::Write(MemWriter& writer) const
{
    writer.Write(TAG.data(), TAG.size());
    Gmf::Output{ writer }(version, textures, materials, meshes, nodes);
}

inline bool ReadGmf2Stream(GMFFile& file, MemReader& reader)
{
    const size_t length = GMFFile::TAG.size();
    if (reader.GetRemaining() < length || std::string_view(reader.Take(length), length) != GMFFile::TAG) return false;
    if (reader.Read<int32_t>() != GMFFile::VERSION) return false;
    file = GMFFile();
    Gmf::Input{ reader }(file.textures, file.materials, file.meshes, file.nodes);
    return true;
}

}
