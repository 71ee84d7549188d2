/*
 * Unpacks the Draco data of a primitive. The constructor reads the header, picks the decoder by
 * its method and decodes once; `GetAttribute` and `GetIndices` then read from that mesh and number
 * the points alike. Memory is charged to the file ahead of decoding, and values are copied only
 * after their place has been checked.
 */
#include "Loaders/Models/Gltf/GltfDraco.h"

#include <draco/compression/mesh/mesh_edgebreaker_decoder.h>
#include <draco/compression/mesh/mesh_sequential_decoder.h>
#include <draco/core/varint_decoding.h>

namespace Corvane::Gltf
{

namespace
{

// Types that glTF accessors do not have, such as doubles and 64-bit integers, are refused.
Component GetComponent(const draco::PointAttribute& attribute)
{
    switch (attribute.data_type())
    {
    case draco::DT_INT8: return BYTE;
    case draco::DT_UINT8: return UNSIGNED_BYTE;
    case draco::DT_INT16: return SHORT;
    case draco::DT_UINT16: return UNSIGNED_SHORT;
    case draco::DT_INT32: return INT;
    case draco::DT_UINT32: return UNSIGNED_INT;
    case draco::DT_FLOAT32: return FLOAT;
    default: RefuseModel("a Draco attribute has an unknown type");
    }
}

/// Draco reserves memory for what the data claims, and a few bytes can stand for millions of faces. This one charges
/// the file first, by size: a scan has millions of corners, each with half a dozen attributes.
template<class Decoder>
class CappedDecoder : public Decoder
{
public:
    explicit CappedDecoder(File& file) : file(file) {}

protected:
    bool DecodeConnectivity() override
    {
        file.Charge(CountCorners(*this->buffer()));
        return Decoder::DecodeConnectivity();
    }

    bool DecodeAllAttributes() override
    {
        const draco::PointCloud& cloud = *this->point_cloud();
        // Each started group of four components counts half a unit a point: 1000 points with 3
        // components cost 500, with 5 components 1000.
        for (int i = 0; i < cloud.num_attributes(); i++)
            file.Charge(uint64_t(cloud.num_points()) * ((cloud.attribute(i)->num_components() + 3) / 4) / 2);
        return Decoder::DecodeAllAttributes();
    }

private:
    /// As the decoder is about to read it. In one of its kinds, counts of vertices stand before that of the faces, and
    /// behind it how often the corners are stored once more, as mere numbers. Older versions do not pack theirs.
    uint64_t CountCorners(draco::DecoderBuffer ahead) const
    {
        // `ahead` is a copy, so reading here leaves the decoder's own position alone.
        constexpr bool edgebreaker = std::is_same_v<Decoder, draco::MeshEdgebreakerDecoder>;
        const bool current = this->bitstream_version() >= DRACO_BITSTREAM_VERSION(2, 2);
        const bool packed = edgebreaker ? this->bitstream_version() >= DRACO_BITSTREAM_VERSION(2, 0) : current;
        uint32_t faces = 0;
        uint8_t copies = 0;
        // Each round overwrites `faces`, so the count read last remains. A failed read charges 0,
        // and the decoder then meets the same bytes itself.
        for (int before = !edgebreaker ? 0 : current ? 1 : 2; before >= 0; before--)
            if (!(packed ? draco::DecodeVarint(&faces, &ahead) : ahead.Decode(&faces))) return 0;
        if (edgebreaker) ahead.Decode(&copies);
        // Widened first, since three corners a face can exceed 32 bits. 1000 faces with 2 copies
        // cost 3000 * 10 / 8 = 3750.
        return uint64_t(faces) * 3 * (8 + copies) / 8;
    }

    File& file;
};

// Gives null on failure, which the constructor refuses together with an unknown method.
template<class Decoder>
std::shared_ptr<draco::Mesh> Decode(File& file, draco::DecoderBuffer& buffer)
{
    auto mesh = std::make_shared<draco::Mesh>();
    return CappedDecoder<Decoder>(file).Decode({}, &buffer, mesh.get()).ok() ? mesh : nullptr;
}

/// Points may share values, and damaged data often decodes: each one is looked up and checked.
void Gather(const draco::PointAttribute& attribute, Accessor& accessor)
{
    const size_t size = accessor.GetElementSize(), stored = attribute.buffer() ? attribute.buffer()->data_size() : 0;
    // With an identity mapping, points index the values directly, so the stored bytes set the
    // limit; otherwise the map must have an entry for each point.
    const size_t mapped = attribute.is_mapping_identity() ? stored / size : attribute.indices_map_size();
    if (mapped < accessor.count) RefuseModel("a Draco attribute is too short");
    char* const target = accessor.Allocate();
    for (uint32_t point = 0; point < accessor.count; point++)
    {
        const uint64_t place = attribute.GetBytePos(attribute.mapped_index(draco::PointIndex(point)));
        // Subtracting avoids an overflow in `place + size`: with 20 bytes stored, 12 at place 10
        // are refused because just 10 remain.
        if (place > stored || size > stored - place) RefuseModel("a Draco attribute is too short");
        std::memcpy(target + point * size, attribute.buffer()->data() + place, size);
    }
}

}

DracoPrimitive::DracoPrimitive(File& file, const json& primitive) : file(file), primitive(primitive)
{
    const std::string_view bytes = file.GetView(GetExtension(primitive, DRACO_EXTENSION));
    draco::DecoderBuffer buffer;
    buffer.Init(bytes.data(), bytes.size());
    // The header is read from a copy, because `Decode` reads it again from the start.
    draco::DecoderBuffer ahead = buffer;
    draco::DracoHeader header;
    if (!draco::PointCloudDecoder::DecodeHeader(&ahead, &header).ok()) RefuseModel("its Draco data is damaged");
    if (header.encoder_method == draco::MESH_EDGEBREAKER_ENCODING)
        mesh = Decode<draco::MeshEdgebreakerDecoder>(file, buffer);
    if (header.encoder_method == draco::MESH_SEQUENTIAL_ENCODING)
        mesh = Decode<draco::MeshSequentialDecoder>(file, buffer);
    if (!mesh) RefuseModel("its Draco data is damaged");
}

Accessor DracoPrimitive::GetAttribute(const char* name, int leastwidth, int mostwidth) const
{
    Accessor accessor;
    const auto id = GetIndex(GetObject(GetExtension(primitive, DRACO_EXTENSION), "attributes"), name, UINT32_MAX);
    // An attribute missing from the extension gives an accessor that tests false.
    if (!id) return accessor;
    const draco::PointAttribute* const attribute = mesh->GetAttributeByUniqueId(static_cast<uint32_t>(*id));
    if (!attribute || attribute->num_components() < leastwidth || attribute->num_components() > mostwidth)
        RefuseModel("its Draco data does not hold \"" + std::string(name) + "\"");

    // Set before `Gather`, which sizes and fills the memory by count, width and component.
    accessor.count = mesh->num_points();
    accessor.width = attribute->num_components();
    accessor.component = GetComponent(*attribute);
    accessor.normalized = GetFlag(file.GetEntry(GetObject(primitive, "attributes"), name, "accessors"), "normalized");
    Gather(*attribute, accessor);
    return accessor;
}

// Indices name mesh points, the same numbering in which `Gather` writes elements, so they fit the
// accessors of `GetAttribute`.
std::vector<uint32_t> DracoPrimitive::GetIndices() const
{
    std::vector<uint32_t> indices;
    indices.reserve(size_t(mesh->num_faces()) * 3);
    for (draco::FaceIndex face(0); face < mesh->num_faces(); ++face)
        for (const draco::PointIndex& corner : mesh->face(face)) indices.push_back(corner.value());
    return indices;
}

}
