#pragma once

#include "Math/Vectors/Vec3.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

/// The rules by which a height map becomes ground, for every thread. "Shaders/Terrain/Grid.glsl" is their twin.
///
/// Point (x, y) owns the cell that reaches to (x + 1, y + 1), and takes it away when it is hidden. A position lies in
/// the cell of its rounded-down coordinates. Beyond the last row and column their heights repeat.
namespace Corvane::TerrainGrid
{

constexpr int TILE_SIZE = 64; // cells along a tile's side
constexpr float HIGHEST = 65504;
constexpr uint32_t LEVEL_NORMAL = 0x80808080; // as a texel of the normal map

/// The two triangles of a cell, as steps from its point. They face up and share the diagonal from (0, 0) to (1, 1).
inline constexpr int CELL_TRIANGLES[2][3][2] = { { { 0, 0 }, { 0, 1 }, { 1, 1 } }, { { 0, 0 }, { 1, 1 }, { 1, 0 } } };

/// The plane of one of those triangles, over the position within the cell.
struct Facet
{
    double GetHeight(double dx, double dy) const { return base + alongx * dx + alongy * dy; }

    double base, alongx, alongy;
};

/// The triangle of cell (x, y) under the place (dx, dy) within it. `height(x, y)` must clamp to the grid.
template<class Heights>
Facet GetFacet(const Heights& height, int x, int y, double dx, double dy)
{
    const double first = height(x, y), last = height(x + 1, y + 1);
    const double side = dx >= dy ? height(x + 1, y) : height(x, y + 1);
    return dx >= dy ? Facet{ first, side - first, last - side } : Facet{ first, last - side, side - first };
}

/// The height of the surface at grid coordinates, which must be finite.
template<class Heights>
float Interpolate(const Heights& height, double x, double y)
{
    const double cellx = std::floor(x), celly = std::floor(y), dx = x - cellx, dy = y - celly;
    return static_cast<float>(GetFacet(height, int(cellx), int(celly), dx, dy).GetHeight(dx, dy));
}

/// The unit normal of ground that rises by so much for each unit along x and along z.
inline Vec3 NormalFromRise(float x, float z)
{
    const float y = 1 / std::sqrt(x * x + z * z + 1);
    return { -x * y, y, -z * y };
}

/// The normal of a triangle on a terrain of that scale, which must not be 0.
inline Vec3 NormalFromFacet(const Facet& facet, const Vec3& scale)
{
    return NormalFromRise(float(facet.alongx) * scale.y / scale.x, float(facet.alongy) * scale.y / scale.z);
}

/// In degrees.
inline float SlopeFromNormal(const Vec3& normal)
{
    return std::acos(std::min(normal.y, 1.0f)) * 57.29578f;
}

/// The normal at a point, from the raw heights of its four neighbours and the terrain's scale, which must not be 0.
inline Vec3 NormalFromHeights(float left, float right, float back, float front, const Vec3& scale)
{
    return NormalFromRise((right - left) * (0.5f * scale.y / scale.x), (front - back) * (0.5f * scale.y / scale.z));
}

/// A texel of the normal map: x in red, z in green.
inline uint32_t EncodeNormal(const Vec3& normal)
{
    const auto encode = [](float value) { return uint32_t(std::min(255.0f, std::max(0.0f, value * 127.5f + 128))); };
    return encode(normal.x) | encode(normal.z) << 8 | 0x80800000;
}

/// No byte stands for exactly 0, yet level ground must have no slope.
inline Vec3 DecodeNormal(uint32_t texel)
{
    if (texel == LEVEL_NORMAL) return { 0, 1, 0 };
    const float x = float(texel & 0xFF) * 0.003921569f * 2 - 1, z = float(texel >> 8 & 0xFF) * 0.003921569f * 2 - 1;
    return { x, std::sqrt(std::max(0.0f, 1 - x * x - z * z)), z };
}

}
