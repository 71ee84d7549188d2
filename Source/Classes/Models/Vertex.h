#pragma once

#include "Math/Vectors/Vec4.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace Corvane
{

/// One vertex of a mesh. Maps store these records as they lie in memory, so the layout is a file format.
struct Vertex
{
    Vec3 position;
    Vec3 normal;    // zero for none
    Vec4 texcoords; // x, y: set 0; z, w: set 1
    Vec4 color{ 1, 1, 1, 1 };
    float displacement = 1;
    float uvscale = 1; // length in space of one unit of texture space
    Vec3 tangent, bitangent;
    std::array<float, 4> boneweights{};
    std::array<uint8_t, 4> boneindices{};
    Vec3 altnormal; // the direction of displacement; the normal stands in for one that is shorter than 0.01
    Vec4 params;    // each 0 to 1; y, z and w reach the shaders

    constexpr Vertex() = default;
    constexpr Vertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords, float displacement)
        : position(position), normal(normal), texcoords(texcoords.x, texcoords.y, 0, 0), displacement(displacement)
    {
    }

    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

static_assert(std::is_trivially_copyable_v<Vertex> && sizeof(Vertex) == 136);
static_assert(offsetof(Vertex, position) == 0 && offsetof(Vertex, normal) == 12 && offsetof(Vertex, texcoords) == 24);
static_assert(offsetof(Vertex, color) == 40 && offsetof(Vertex, displacement) == 56 && offsetof(Vertex, uvscale) == 60);
static_assert(offsetof(Vertex, tangent) == 64 && offsetof(Vertex, bitangent) == 76);
static_assert(offsetof(Vertex, boneweights) == 88 && offsetof(Vertex, boneindices) == 104);
static_assert(offsetof(Vertex, altnormal) == 108 && offsetof(Vertex, params) == 120);

}
