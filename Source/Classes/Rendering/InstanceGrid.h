#pragma once

#include "Math/Mat4.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/iVec2.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace Corvane
{

/// Instances with the value 2 lean with the ground; all others stand upright.
enum MeshLayerAlignment : int32_t
{
};

/// Where the instances of a mesh layer stand: the one rule for picks, physics and, through its twin
/// "Shaders/MeshLayer/Placement.glsl", the picture.
///
///     const auto heights = [&](int x, int z) { return field.GetElevation(x, z); };
///     grid.GetCells(low, high).ForEach([&](int x, int z) { Use(grid.GetMatrix(x, z, false, heights)); });
///
/// All is in the layer's *frame*: the terrain's position and rotation without its scale. `heights` gives the terrain's
/// unscaled height at one of its grid points.
class InstanceGrid
{
public:
    static constexpr int NOISE_PERIOD = 16, VARIATION_PERIOD = 37; // in cells; together they repeat after 592
    static constexpr int MOST_CELLS = 16384;                       // along an axis
    static constexpr MeshLayerAlignment LEANING{ 2 };

    /// From `first` up to, but without, `end`.
    struct Cells
    {
        iVec2 first, end;

        template<class Visit>
        void ForEach(Visit visit) const
        {
            for (int x = first.x; x < end.x; ++x)
                for (int z = first.y; z < end.y; ++z) visit(x, z);
        }
    };

    /// From the frame into the world. It mirrors when the terrain does, and is not finite for one that is scaled flat.
    static Mat4 GetFrame(const Mat4& terrainmatrix);

    /// A cell's bit in rows of so many bytes, the lowest bit first. False outside of them.
    static bool IsPlanted(std::span<const uint8_t> bits, int rowbytes, int x, int z)
    {
        const size_t index = size_t(z) * rowbytes + x / 8;
        return x >= 0 && z >= 0 && x / 8 < rowbytes && index < bits.size() && (bits[index] >> x % 8 & 1);
    }

    void SetNoise(std::vector<Mat4> transforms); ///< `NOISE_PERIOD` squared of them
    const std::vector<Mat4>& GetNoise() const { return noise; }
    float GetLargestScale() const { return largestscale; }
    float GetLargestOffset() const { return largestoffset; } ///< of an instance from its cell's point, along x or z

    bool Contains(int x, int z) const { return x >= 0 && z >= 0 && x < counts.x && z < counts.y; }

    /// At least those whose instances stand in this rectangle of x and z, and none off the grid or the terrain.
    Cells GetCells(const Vec2& low, const Vec2& high) const;

    /// Of cell 0, 0.
    Vec2 GetOrigin() const { return { -(resolution.x / 2) * scale.x, -(resolution.y / 2) * scale.z }; }
    Vec2 GetPlace(int x, int z) const;             ///< the x and z of a cell's instance
    Vec2 GetTerrainPoint(const Vec2& place) const; ///< the nearest coordinates on the terrain's grid

    template<class Heights>
    float GetHeight(const Vec2& place, const Heights& heights) const;
    template<class Heights>
    Vec3 GetNormal(const Vec2& place, const Heights& heights) const;
    template<class Heights>
    Mat4 GetMatrix(int x, int z, bool leaning, const Heights& heights) const;

    float spacing = 0;
    iVec2 counts;     // of cells
    iVec2 resolution; // the terrain's
    Vec3 scale{ 1 };  // likewise, without signs

private:
    /// None on level ground, all the way on slopes of 60 degrees and more.
    static Mat4 GetLean(const Vec3& normal);

    const Mat4& GetNoiseEntry(int x, int z) const { return noise[z % NOISE_PERIOD * NOISE_PERIOD + x % NOISE_PERIOD]; }

    std::vector<Mat4> noise = std::vector<Mat4>(NOISE_PERIOD * NOISE_PERIOD);
    float largestscale = 1, largestoffset = 0;
};

template<class Heights>
float InstanceGrid::GetHeight(const Vec2& place, const Heights& heights) const
{
    const Vec2 point = GetTerrainPoint(place);
    const float u = point.x, v = point.y;
    const int x = static_cast<int>(u), nextx = std::min(x + 1, resolution.x - 1);
    const int z = static_cast<int>(v), nextz = std::min(z + 1, resolution.y - 1);
    const auto mix = [](float a, float b, float share) { return a + (b - a) * share; };
    const auto row = [&](int at) { return mix(heights(x, at), heights(nextx, at), u - x); };
    return mix(row(z), row(nextz), v - z) * scale.y;
}

template<class Heights>
Vec3 InstanceGrid::GetNormal(const Vec2& place, const Heights& heights) const
{
    const auto fall = [&](const Vec2& step)
    { return (GetHeight(place - step, heights) - GetHeight(place + step, heights)) / (2 * (step.x + step.y)); };
    return Vec3(fall(Vec2(scale.x, 0)), 1, fall(Vec2(0, scale.z))).Normalize();
}

template<class Heights>
Mat4 InstanceGrid::GetMatrix(int x, int z, bool leaning, const Heights& heights) const
{
    const Mat4& entry = GetNoiseEntry(x, z);
    const Vec2 place = GetPlace(x, z);
    Mat4 matrix(entry.i.xyz(), entry.j.xyz(), entry.k.xyz(), Vec3());
    if (leaning) matrix = GetLean(GetNormal(place, heights)) * matrix;
    matrix.t = Vec4(place.x, GetHeight(place, heights), place.y, 1);
    return matrix;
}

}
