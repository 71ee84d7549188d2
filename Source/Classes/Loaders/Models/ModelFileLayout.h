#pragma once

#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <array>
#include <string_view>

/// The layout of the engine's own model file, for its reader and its writer. Numbers are little-endian; a text is an
/// int32 length and UTF-8, a list an int32 count and its entries.
///
///     file  IDENTIFIER, version, NODE
///     NODE  name, properties as JSON, the JSON for `Entity::ApplyProperties`, `Node`, list of LOD_, SKEL, ATCH, ASET,
///           PHYS, KIDS list of NODE
///     LOD_  an unused float, list of MESH
///     MESH  corners, an unused float, tessellation, name, material, VERTEX_MARKER, list of `Vertex`, bytes of an
///     index,
///           list of indices, PRIM list of edge flags, MSET 0, PICK list of bytes
///     SKEL  number of bones in the file so far, 0 without a skeleton; else the root BONE
///     BONE  index in the file, name, rest `Pose`, inverse bind matrix, KIDS list of BONE
///     ATCH  index of the bone that the node follows, or -1; else the offset matrix
///     ASET  list of ANIM
///     ANIM  name, speed, frame count, and for each bone in the file so far: BONE, channels, unless 0 a `Pose` a frame
///     PHYS  size in bytes; unless 0, list of PART
///     PART  one of SHAPE_TAGS; `Shape`, or tolerance and list of points, or "optimize" and list of lists of points
namespace Corvane::Core::ModelFile
{

constexpr std::string_view IDENTIFIER("Corva Model", 12);
constexpr int32_t OLDEST_VERSION = 300, VERSION = 304;
constexpr int32_t VERTEX_MARKER = 88;
constexpr int32_t ALL_CHANNELS = 7;

/// By `ColliderShape`, from 1.
constexpr std::string_view SHAPE_TAGS[] = { "BOX_", "CYLI", "CONE", "SPHE", "CAPS", "CCYL", "HULL", "MESH" };

struct Pose
{
    Vec3 position;
    Quat rotation;
    Vec3 scale;
};

struct Node
{
    Pose pose;
    Vec4 color;
    Vec3 loddistance;
};

struct Vertex
{
    Vec3 position, normal;
    Vec4 texcoords;
    std::array<uint8_t, 4> color;
    float displacement;
    Vec3 tangent, bitangent;
    std::array<uint16_t, 4> bones; // indices in the file
    std::array<uint8_t, 4> weights;
    Vec3 altnormal;
    float uvscale;
};

struct Shape
{
    Vec3 offset;
    Quat rotation;
    Vec3 size;
};

static_assert(sizeof(Pose) == 40 && sizeof(Node) == 68 && sizeof(Vertex) == 100 && sizeof(Shape) == 40);

}
