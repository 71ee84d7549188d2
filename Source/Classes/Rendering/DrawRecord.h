#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace Corvane::Culling
{

/// Instances of one mesh, ready for the draw-indirect buffer. The first five words are OpenGL's command.
struct DrawRecord
{
    bool operator==(const DrawRecord&) const = default;

    uint32_t count = 0; // of indices
    uint32_t instanceCount = 0;
    uint32_t firstIndex = 0;
    int32_t baseVertex = 0;
    uint32_t baseInstance = 0; // where the batch's InstanceHeader lies in the instance data
    uint32_t materialId = 0;
    uint32_t extraData = 0; // where the mesh's values for each primitive begin; 0 without any
    uint32_t primitiveCount = 0;
    uint32_t reserved0 = 0;
    uint32_t surfaceFlags = 0;
    uint32_t reserved1 = 0;
};

static_assert(sizeof(DrawRecord) == 44 && std::has_unique_object_representations_v<DrawRecord>);
static_assert(offsetof(DrawRecord, instanceCount) == 4 && offsetof(DrawRecord, firstIndex) == 8);
static_assert(offsetof(DrawRecord, baseVertex) == 12 && offsetof(DrawRecord, baseInstance) == 16);
static_assert(offsetof(DrawRecord, materialId) == 20 && offsetof(DrawRecord, extraData) == 24);
static_assert(offsetof(DrawRecord, primitiveCount) == 28 && offsetof(DrawRecord, surfaceFlags) == 36);

/// Opens a batch's block in the instance data. Half of each instance's node id follows, then zeros up to a multiple of
/// eight.
struct InstanceHeader
{
    uint16_t materialId = 0;
    uint16_t reserved0 = 0;
    uint16_t surfaceFlags = 0;
    uint16_t reserved1 = 0;
    uint32_t materialCount = 0;
    uint32_t reserved2 = 0;
    std::array<uint16_t, 4> materialIds = {};
    std::array<uint16_t, 4> reserved3 = {};
};

static_assert(sizeof(InstanceHeader) == 32 && std::has_unique_object_representations_v<InstanceHeader>);
static_assert(offsetof(InstanceHeader, surfaceFlags) == 4 && offsetof(InstanceHeader, materialCount) == 8);
static_assert(offsetof(InstanceHeader, materialIds) == 16);

}
