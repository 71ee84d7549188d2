/*
 * Sorts lights into the cells of a camera's view and packs the result into words. The constructor
 * places the walls between cells in the world; AssignToClusters finds the slices, columns and rows
 * that a light reaches, and AssignToSlice enters it in the cells that pass a closer test. All
 * places of one light must be entered before the next light, since a cell remembers only its last
 * one. GetIndices turns the entries into lists.
 */
#include "Rendering/Culling/LightGrid.h"

#include "Rendering/Culling/LightShape.h"

#include <algorithm>
#include <bit>

namespace Corvane::Culling
{

namespace
{

/// How far something reaches to both sides of a wall.
struct Extent
{
    float least, most;
};

/// Calls `visit` with the number of each set bit.
template<class Visit>
void ForEachBit(uint32_t bits, Visit visit)
{
    for (; bits != 0; bits &= bits - 1) visit(std::countr_zero(bits));
}

/// A bit for each space between two walls that something may touch.
template<size_t Walls, class Measure>
uint32_t GetSpaces(const std::array<Plane, Walls>& walls, bool open, Measure measure)
{
    // Space n is touched by what reaches above wall n and below wall n + 1. With walls at 0 to 4
    // and something from 1.5 to 2.5, above is 00111 and below 11100; shifted and combined they
    // give 00110, spaces 1 and 2.
    uint32_t above = 0, below = 0; // a bit for each wall
    for (size_t n = 0; n < Walls; n++)
    {
        const Extent extent = measure(walls[n]);
        above |= static_cast<uint32_t>(extent.most >= 0) << n;
        below |= static_cast<uint32_t>(extent.least <= 0) << n;
    }
    if (open)
    {
        // Opens the outer walls, so what lies wholly beyond one still falls into the space beside
        // it.
        above |= 1;
        below |= 1u << (Walls - 1);
    }
    return above & (below >> 1);
}

auto MeasureSphere(const Vec3& center, float radius)
{
    return [center, radius](const Plane& wall)
    {
        const float distance = wall.DistanceToPoint(center);
        return Extent{ distance - radius, distance + radius };
    };
}

auto MeasureVolume(const Volume& volume)
{
    return [corners = volume.GetCorners()](const Plane& wall)
    {
        Extent extent{ INFINITY, -INFINITY };
        for (const Vec3& corner : corners)
        {
            const float distance = wall.DistanceToPoint(corner);
            extent = { std::min(extent.least, distance), std::max(extent.most, distance) };
        }
        return extent;
    };
}

/// From -1 at the first wall to 1 at the last.
constexpr float GetSide(int wall, int spaces)
{
    return 2 * static_cast<float>(wall) / static_cast<float>(spaces) - 1;
}

}

LightGrid::LightGrid(const Lens& lens, const Mat4& matrix, bool open) : lens(lens), matrix(matrix), open(open)
{
    latest.fill(NO_LIGHTS);
    const Mat4 inverse = matrix.Inverse();
    // The half size grows evenly with depth: base is 0 in perspective, slope is 0 in an
    // orthographic view. So each wall is one plane, x = side * (slope * depth + base).
    const Vec2 base = lens.GetHalfSize(0), slope = lens.GetHalfSize(1) - base;
    for (int n = 0; n <= COLUMNS; n++)
    {
        const float side = GetSide(n, COLUMNS);
        columnWalls[n] = PlacePlane(Plane(1, 0, -side * slope.x, -side * base.x), inverse);
    }
    for (int n = 0; n <= ROWS; n++)
    {
        const float side = GetSide(n, ROWS);
        rowWalls[n] = PlacePlane(Plane(0, 1, -side * slope.y, -side * base.y), inverse);
    }
    depths[0] = std::min(lens.range.x, 0.0f); // an orthographic camera may see behind itself
    // Undoes the warp: slice 12 of 24 starts at 0.5 ^ (1 / 0.55), about 28% of the far distance.
    for (int n = 1; n <= SLICES; n++)
        depths[n] = lens.range.y * std::pow(static_cast<float>(n) / SLICES, 1 / DEPTH_WARP);
    for (int n = 0; n <= SLICES; n++) sliceWalls[n] = PlacePlane(Plane(0, 0, 1, -depths[n]), inverse);
}

void LightGrid::AssignToClusters(const Core::LightDescriptor& light, const Volume* volume)
{
    const bool round = HasSphere(light.type);
    if (!round && !volume) return;
    const Vec3 center = light.matrix.GetTranslation();

    uint32_t slices = ~0u;
    Mask mask{ ~0u, ~0u };
    if (round) slices = GetSpaces(sliceWalls, open, MeasureSphere(center, light.range.y));
    if (volume)
    {
        const auto measure = MeasureVolume(*volume);
        slices &= GetSpaces(sliceWalls, open, measure);
        mask = { GetSpaces(columnWalls, open, measure), GetSpaces(rowWalls, open, measure) };
    }
    ForEachBit(slices,
               [&](int slice)
               {
                   const Mask cut = round ? GetSphereMask(center, light.range.y, slice) : mask;
                   AssignToSlice(light.index, slice, { mask.columns & cut.columns, mask.rows & cut.rows }, volume);
               });
}

void LightGrid::AssignNextPlaces(const Core::LightDescriptor& light, std::span<const Mat4> places)
{
    if (places.empty()) return;
    Core::LightDescriptor next = light;
    for (const Mat4& place : places)
    {
        next.matrix = place;
        const auto volume = GetLightVolume(next, place);
        AssignToClusters(next, volume ? &*volume : nullptr);
    }
}

// A slice beside the centre holds only a cap of the sphere, which fits into the smaller sphere around its rim.
LightGrid::Mask LightGrid::GetSphereMask(const Vec3& center, float radius, int slice) const
{
    const Plane &front = sliceWalls[slice], &back = sliceWalls[slice + 1];
    // The offset is how far the centre lies outside the slice, negative before it. At radius 5 and
    // offset -3 the rim is sqrt(8 * 2) = 4, and the centre moves onto the front wall. The border
    // slices have no outer wall here, as they also take what lies beyond.
    const float before = slice == 0 ? 0 : std::min(front.DistanceToPoint(center), 0.0f);
    const float behind = slice == SLICES - 1 ? 0 : std::max(back.DistanceToPoint(center), 0.0f);
    const float offset = before + behind;
    const float rim = std::sqrt(std::max((radius - offset) * (radius + offset), 0.0f));
    const auto measure = MeasureSphere(center - front.GetNormal() * offset, rim);
    return { GetSpaces(columnWalls, open, measure), GetSpaces(rowWalls, open, measure) };
}

void LightGrid::AssignToSlice(uint32_t light, int slice, Mask mask, const Volume* volume)
{
    ForEachBit(mask.rows,
               [&](int row)
               {
                   ForEachBit(mask.columns,
                              [&](int column)
                              {
                                  const uint32_t cell = column + (row + slice * ROWS) * COLUMNS;
                                  if (latest[cell] == light) return;
                                  if (volume && !MayTouch(*volume, column, row, slice)) return;
                                  // Marked only on entry, so a cell refused for one place of a
                                  // light can still take it for another.
                                  latest[cell] = light;
                                  entries.push_back({ cell, light });
                              });
               });
}

bool LightGrid::MayTouch(const Volume& volume, int column, int row, int slice) const
{
    const auto isouter = [](int index, int count) { return index == 0 || index == count - 1; };
    // Border cells reach without end when open, so a test of their corners would exclude too much.
    if (open && (isouter(column, COLUMNS) || isouter(row, ROWS) || isouter(slice, SLICES))) return true;

    std::array<Vec3, 8> corners;
    for (int n = 0; n < 8; n++)
    {
        // The bits of n choose the corner: 1 the right side, 2 the upper, 4 the far one. In
        // perspective the near corners of slice 0 all fall on the eye.
        const float depth = depths[slice + n / 4];
        const Vec2 half = lens.GetHalfSize(depth);
        corners[n] =
            matrix * Vec3(GetSide(column + n % 2, COLUMNS) * half.x, GetSide(row + n / 2 % 2, ROWS) * half.y, depth);
    }
    return !volume.Excludes(corners);
}

Mat4 LightGrid::GetProjection() const
{
    const Vec2 size = lens.GetHalfSize(1) * 2;
    // Puts the depth into w for perspective, while w stays 1 otherwise; z is not to be divided by
    // it.
    const float slope = lens.IsPerspective() ? 1.0f : 0.0f;
    const Mat4 projection(Vec4(1 / size.x, 0, 0, 0), Vec4(0, 1 / size.y, 0, 0), Vec4(0, 0, 1 / lens.range.y, slope),
                          Vec4(0, 0, 0, 1 - slope));
    return projection * matrix.Inverse();
}

std::vector<uint32_t> LightGrid::GetIndices(std::span<const uint32_t> directional) const
{
    std::vector<uint32_t> words(1 + CELLS);
    const auto cell = [&words](uint32_t number) -> uint32_t& { return words[1 + number]; };
    for (const Entry& entry : entries) cell(entry.cell)++;

    uint32_t end = 1 + CELLS;
    for (uint32_t number = 0; number < CELLS; number++)
    {
        const uint32_t count = std::exchange(cell(number), NO_LIGHTS);
        // Counts become list positions. Cell lists start at word 3073, each a count and its
        // lights, so two lights in the first put the next list at 3076. Empty cells keep
        // NO_LIGHTS.
        if (count != 0) cell(number) = std::exchange(end, end + 1 + count);
    }
    words[0] = end;
    // The added words are 0, which the counting below relies on.
    words.resize((end + 1 + directional.size() + 3) / 4 * 4);

    for (const Entry& entry : entries)
    {
        const uint32_t list = cell(entry.cell);
        const uint32_t count = ++words[list];
        words[list + count] = entry.light;
    }
    words[end] = static_cast<uint32_t>(directional.size());
    std::ranges::copy(directional, words.begin() + end + 1);
    return words;
}

}
