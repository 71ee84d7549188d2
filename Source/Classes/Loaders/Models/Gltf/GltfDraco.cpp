#include "Loaders/Models/Gltf/GltfDraco.h"

#include <draco/compression/decode.h>

namespace Corvane::Gltf
{

namespace
{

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

/// Points may share values, and damaged data often decodes: each one is looked up and checked.
void Gather(const draco::PointAttribute& attribute, Accessor& accessor)
{
    const size_t size = accessor.GetElementSize(), stored = attribute.buffer() ? attribute.buffer()->data_size() : 0;
    const size_t mapped = attribute.is_mapping_identity() ? stored / size : attribute.indices_map_size();
    if (mapped < accessor.count) RefuseModel("a Draco attribute is too short");
    char* const target = accessor.Allocate();
    for (uint32_t point = 0; point < accessor.count; point++)
    {
        const uint64_t place = attribute.GetBytePos(attribute.mapped_index(draco::PointIndex(point)));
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
    auto decoded = draco::Decoder().DecodeMeshFromBuffer(&buffer);
    if (!decoded.ok()) RefuseModel("its Draco data is damaged");
    mesh = std::move(decoded).value();
    file.Charge(std::max<uint64_t>(uint64_t(mesh->num_faces()) * 3, mesh->num_points()));
}

Accessor DracoPrimitive::GetAttribute(const char* name, int leastwidth, int mostwidth) const
{
    Accessor accessor;
    const auto id = GetIndex(GetObject(GetExtension(primitive, DRACO_EXTENSION), "attributes"), name, UINT32_MAX);
    if (!id) return accessor;
    const draco::PointAttribute* const attribute = mesh->GetAttributeByUniqueId(static_cast<uint32_t>(*id));
    if (!attribute || attribute->num_components() < leastwidth || attribute->num_components() > mostwidth)
        RefuseModel("its Draco data does not hold \"" + std::string(name) + "\"");

    accessor.count = mesh->num_points();
    accessor.width = attribute->num_components();
    accessor.component = GetComponent(*attribute);
    accessor.normalized = GetFlag(file.GetEntry(GetObject(primitive, "attributes"), name, "accessors"), "normalized");
    Gather(*attribute, accessor);
    return accessor;
}

std::vector<uint32_t> DracoPrimitive::GetIndices() const
{
    std::vector<uint32_t> indices;
    indices.reserve(size_t(mesh->num_faces()) * 3);
    for (draco::FaceIndex face(0); face < mesh->num_faces(); ++face)
        for (const draco::PointIndex& corner : mesh->face(face)) indices.push_back(corner.value());
    return indices;
}

}
