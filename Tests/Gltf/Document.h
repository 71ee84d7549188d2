/*
 * Builds glTF files by hand, so that a loader can be tested without relying on an exporter. The
 * JSON grows in root and the raw data in binary; the adding methods append to them and return the
 * index by which other entries refer to the new one. ToText and ToGlb come last: they work on a
 * copy of root and put in the entry for the buffer, whose size is known only then.
 */
#pragma once

#include "Core/Base64.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Graphics/Pixmap.h"

#include <draco/compression/encode.h>
#include <nlohmann/json.hpp>

namespace Corvane
{

using nlohmann::json;

/// A glTF file in the making, written by the standard alone.
struct Document
{
    // Copies the values as they lie in memory, which matches glTF on a little-endian machine only.
    template<class T>
    static std::string ToBytes(const std::vector<T>& values)
    {
        return { reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T) };
    }

    // A list that does not exist yet starts as null, and push_back makes an array of it, so the
    // first index is 0.
    int Add(const char* list, const json& entry)
    {
        root[list].push_back(entry);
        return static_cast<int>(root[list].size()) - 1;
    }

    int AddView(const std::string& bytes)
    {
        // Taken before binary grows, so the offset is the old size. The padding is not part of the
        // length: 7 bytes are entered as 7, and the next view starts at 8.
        const json view = { { "buffer", 0 }, { "byteOffset", binary.size() }, { "byteLength", bytes.size() } };
        binary += bytes;
        binary.resize((binary.size() + 3) / 4 * 4);
        return Add("bufferViews", view);
    }

    template<class T = float>
    int AddAccessor(const std::vector<T>& values, int width, bool normalized = false)
    {
        // Works out the standard's number for the type: one byte gives 5120, two give 5122, four
        // give 5124, and unsigned adds one, so uint16_t becomes 5123.
        const int component =
            std::is_same_v<T, float> ? 5126 : 5119 + (sizeof(T) == 4 ? 5 : 2 * sizeof(T) - 1) + std::is_unsigned_v<T>;
        const std::string type = width == 1 ? "SCALAR" : width == 16 ? "MAT4" : "VEC" + std::to_string(width);
        return Add("accessors", { { "bufferView", AddView(ToBytes(values)) },
                                  { "componentType", component },
                                  { "count", values.size() / width },
                                  { "type", type },
                                  { "normalized", normalized } });
    }

    int AddMesh(const json& primitive) { return Add("meshes", { { "primitives", json::array({ primitive }) } }); }

    /// A primitive of positions, normals if there are any, and triangles, packed with Draco.
    json Pack(const std::vector<float>& positions, const std::vector<float>& normals,
              const std::vector<uint32_t>& indices)
    {
        draco::Mesh mesh;
        const auto count = static_cast<uint32_t>(positions.size() / 3);
        mesh.set_num_points(count);
        // The reference stays valid while "attributes" is added to primitive, since json keeps
        // objects in a map whose elements do not move.
        json primitive, &extension = primitive["extensions"]["KHR_draco_mesh_compression"];
        const auto add = [&](const char* name, draco::GeometryAttribute::Type kind, const std::vector<float>& values)
        {
            draco::GeometryAttribute attribute;
            attribute.Init(kind, nullptr, 3, draco::DT_FLOAT32, false, 12, 0);
            // With the identity mapping, point i uses value i, so values must hold three floats
            // for each of the count points.
            const int id = mesh.AddAttribute(attribute, true, count);
            mesh.attribute(id)->buffer()->Write(0, values.data(), values.size() * sizeof(float));
            // The extension names the attribute by its Draco id, while the primitive names an
            // accessor, which has no view because the data lies in the packed part.
            extension["attributes"][name] = id;
            primitive["attributes"][name] =
                Add("accessors", { { "componentType", 5126 }, { "count", count }, { "type", "VEC3" } });
        };
        add("POSITION", draco::GeometryAttribute::POSITION, positions);
        if (!normals.empty()) add("NORMAL", draco::GeometryAttribute::NORMAL, normals);
        using Point = draco::PointIndex;
        // The indices must come in whole triangles.
        for (size_t i = 0; i < indices.size(); i += 3)
            mesh.AddFace({ Point(indices[i]), Point(indices[i + 1]), Point(indices[i + 2]) });

        draco::EncoderBuffer packed;
        draco::Encoder().EncodeMeshToBuffer(mesh, &packed);
        extension["bufferView"] = AddView({ packed.data(), packed.size() });
        root["extensionsRequired"] = { "KHR_draco_mesh_compression" };
        return primitive;
    }

    /// With the buffer under that "uri", or else as data text.
    std::string ToText(const std::string& uri = "") const
    {
        json whole = root;
        whole["buffers"][0] = { { "byteLength", binary.size() }, { "uri", uri.empty() ? ToDataUri(binary) : uri } };
        return whole.dump();
    }

    std::string ToGlb() const
    {
        json whole = root;
        whole["buffers"][0] = { { "byteLength", binary.size() } };
        std::string text = whole.dump();
        // Both chunks must end on a multiple of 4. JSON is filled up with spaces, and AddView has
        // already padded binary.
        text.resize((text.size() + 3) / 4 * 4, ' ');
        const auto textsize = uint32_t(text.size()), binarysize = uint32_t(binary.size());
        // The 28 bytes are the file header of 12 and two chunk headers of 8 each.
        return "glTF" + ToBytes<uint32_t>({ 2, 28 + textsize + binarysize, textsize }) + "JSON" + text +
               ToBytes<uint32_t>({ binarysize, 0x004E4942 }) + binary;
    }

    static std::string ToDataUri(const std::string& bytes)
    {
        return "data:application/octet-stream;base64," + Base64Encode(bytes.data(), uint32_t(bytes.size()));
    }

    json root = { { "asset", { { "version", "2.0" } } } };
    std::string binary;
};

inline std::string ToPng(const Pixmap& pixmap)
{
    const auto stream = CreateBufferStream(nullptr, u"image.png");
    pixmap.SaveImage(stream);
    return { stream->data->Data(), stream->data->GetSize() };
}

}
