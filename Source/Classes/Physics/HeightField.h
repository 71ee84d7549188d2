#pragma once

#include "Math/Vectors/iVec2.h"
#include "Physics/TriangleSource.h"

#include <shared_mutex>
#include <span>
#include <vector>

namespace Corvane::Physics
{

/// The heights and holes of ground with one sample for each cell. Any thread may use it.
///
/// Sample (x, z) lies at (x - columns / 2, z - rows / 2), and its cell reaches to (x + 1, z + 1). Beyond the last row
/// and column their heights repeat.
class HeightField
{
public:
    HeightField(int columns, int rows);

    // Rectangles, row by row. What lies outside the grid is passed over.
    void SetElevations(const iVec2& corner, const iVec2& extent, std::span<const uint16_t> halves);
    void SetHoles(const iVec2& corner, const iVec2& extent, std::span<const uint8_t> attributes);

    float GetElevation(int x, int z) const; ///< of the nearest sample

    Aabb GetBounds(const Vec3& scale) const; ///< whatever the heights will be
    void FindTriangles(const Aabb& box, const Vec3& scale, const TriangleSource::Visitor& visit) const;

    const int columns, rows;

private:
    template<class T>
    void Write(std::vector<T>& samples, const iVec2& corner, const iVec2& extent, std::span<const T> values);
    template<class T>
    T Read(const std::vector<T>& samples, int x, int z) const;

    mutable std::shared_mutex lock;
    std::vector<uint16_t> elevations; // both empty, and all 0, until they are first written
    std::vector<uint8_t> holes;
};

}
