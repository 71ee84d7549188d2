#pragma once

#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <cstdint>

/// What reading and writing glTF 2.0 share.
namespace Corvane::Gltf
{

enum Component : int
{
    BYTE = 5120,
    UNSIGNED_BYTE = 5121,
    SHORT = 5122,
    UNSIGNED_SHORT = 5123,
    INT = 5124,
    UNSIGNED_INT = 5125,
    FLOAT = 5126,
};

enum Mode : int
{
    POINTS,
    LINES,
    LINE_LOOP,
    LINE_STRIP,
    TRIANGLES,
    TRIANGLE_STRIP,
    TRIANGLE_FAN,
};

// The binary container.
constexpr uint32_t GLB_MAGIC = 0x46546C67, GLB_VERSION = 2; // "glTF"
constexpr uint32_t JSON_CHUNK = 0x4E4F534A, BINARY_CHUNK = 0x004E4942;

/// By which the loader knows the engine's own files.
constexpr const char* GENERATOR = "Corvane glTF Exporter";

constexpr const char* DRACO_EXTENSION = "KHR_draco_mesh_compression";
constexpr const char* TRANSFORM_EXTENSION = "KHR_texture_transform";
constexpr const char* DDS_EXTENSION = "MSFT_texture_dds";
constexpr const char* BASIS_EXTENSION = "KHR_texture_basisu";
constexpr const char* DISPLACEMENT_EXTENSION = "CORVANE_material_displacement";

// Between the file's right-handed space and the engine's, in either direction.
constexpr Vec3 Mirror(const Vec3& v)
{
    return { -v.x, v.y, v.z };
}

/// The engine's quaternions are the conjugates of the file's, which leaves one sign to change in place of two.
constexpr Quat Mirror(const Quat& q)
{
    return { -q.x, q.y, q.z, q.w };
}

constexpr Mat4 Mirror(const Mat4& m)
{
    return { Vec3(m.i.x, -m.i.y, -m.i.z), Mirror(m.j.xyz()), Mirror(m.k.xyz()), Mirror(m.t.xyz()) };
}

}
