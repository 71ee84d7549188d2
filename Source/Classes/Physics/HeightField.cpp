/*
 * Keeps the heights of ground as half floats, with a grid of hole marks beside them, and turns the
 * cells under a box into triangles. Both grids share one lock: a write takes it alone, lookups
 * share it. Read takes no lock, so whoever calls it has to hold one.
 */
#include "Physics/HeightField.h"

#include "Math/Math.h"
#include "PluginSDK/half.h"
#include "Terrain/TerrainGrid.h"

#include <algorithm>
#include <mutex>

namespace Corvane::Physics
{

constexpr float HIGHEST_HALF = 65504;

HeightField::HeightField(int columns, int rows) : columns(columns), rows(rows) {}

template<class T>
T HeightField::Read(const std::vector<T>& samples, int x, int z) const
{
    if (samples.empty()) return 0;
    return samples[size_t(std::clamp(z, 0, rows - 1)) * columns + std::clamp(x, 0, columns - 1)];
}

template<class T>
void HeightField::Write(std::vector<T>& samples, const iVec2& corner, const iVec2& extent, std::span<const T> values)
{
    if (extent.x <= 0 || extent.y <= 0 || values.size() < size_t(extent.x) * extent.y) return;
    // In 64 bits, since corner plus extent may exceed an int. With corner.x = -2, extent.x = 5 and
    // 10 columns, left is 0 and right is 3, so each row copies 3 values from its third on.
    const int64_t left = std::max(corner.x, 0), right = std::min<int64_t>(int64_t(corner.x) + extent.x, columns);
    const int64_t top = std::max(corner.y, 0), bottom = std::min<int64_t>(int64_t(corner.y) + extent.y, rows);
    std::unique_lock guard(lock);
    // The first write makes a full grid of zeros; later ones leave the size as it is.
    samples.resize(size_t(columns) * rows);
    for (int64_t z = top; z < bottom && left < right; ++z)
        std::copy_n(&values[(z - corner.y) * extent.x + left - corner.x], right - left, &samples[z * columns + left]);
}

void HeightField::SetElevations(const iVec2& corner, const iVec2& extent, std::span<const uint16_t> halves)
{
    Write(elevations, corner, extent, halves);
}

void HeightField::SetHoles(const iVec2& corner, const iVec2& extent, std::span<const uint8_t> attributes)
{
    Write(holes, corner, extent, attributes);
}

float HeightField::GetElevation(int x, int z) const
{
    std::shared_lock guard(lock);
    return HalfToFloat(Read(elevations, x, z));
}

Aabb HeightField::GetBounds(const Vec3& scale) const
{
    // With 5 columns x runs from -2 to 3 before scaling. A negative scale swaps the corners, hence
    // Min and Max.
    const Vec3 a = Vec3(-(columns / 2), -HIGHEST_HALF, -(rows / 2)) * scale;
    const Vec3 b = Vec3(columns - columns / 2, HIGHEST_HALF, rows - rows / 2) * scale;
    return { Min(a, b), Max(a, b) };
}

void HeightField::FindTriangles(const Aabb& box, const Vec3& scale, const TriangleSource::Visitor& visit) const
{
    const Vec3 middle(columns / 2, 0, rows / 2), a = box.min / scale + middle, b = box.max / scale + middle;
    const Vec3 low = Min(a, b), high = Max(a, b);
    // Rounding down matters below 0: a box that ends at -0.5 gives -1 and meets no cell, where
    // truncation alone would give cell 0.
    const auto cell = [](float coordinate) { return Truncate(std::floor(coordinate)); };

    // Held while the visitor runs, so a visitor must not write to this field.
    std::shared_lock guard(lock);
    for (int z = std::max(cell(low.z), 0); z <= std::min(cell(high.z), rows - 1); ++z)
    {
        for (int x = std::max(cell(low.x), 0); x <= std::min(cell(high.x), columns - 1); ++x)
        {
            if (Read(holes, x, z)) continue;
            for (const auto& triangle : TerrainGrid::CELL_TRIANGLES)
            {
                std::array<Vec3, 3> corners;
                for (int n = 0; n < 3; ++n)
                {
                    const int cx = x + triangle[n][0], cz = z + triangle[n][1];
                    corners[n] = (Vec3(cx, HalfToFloat(Read(elevations, cx, cz)), cz) - middle) * scale;
                }
                const auto [bottom, top] = std::minmax({ corners[0].y, corners[1].y, corners[2].y });
                // A half can be infinite or NaN, and one such height spoils the sum, which drops
                // the triangle.
                const bool finite = std::isfinite(corners[0].y + corners[1].y + corners[2].y);
                if (finite && top >= box.min.y && bottom <= box.max.y) visit(corners, 0);
            }
        }
    }
}

}
