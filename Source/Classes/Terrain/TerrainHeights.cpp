/*
 * Answers questions about heights, normals and slopes, and edits the height map and the holes.
 * Heights are stored unscaled in the ground that instances share; an elevation is such a height
 * times the length of the terrain's vertical axis. An edit writes its map first, then marks the
 * changed region for the next update and passes new bounds or hidden tiles to every user of the
 * ground. Heights can be read back at once, while normals are computed afresh near edits that the
 * normal map does not show yet.
 */
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Terrain/TerrainGround.h"
#include "Terrain/TerrainTile.h"

namespace Corvane
{

using namespace TerrainGrid;

namespace
{

constexpr Vec3 UP(0, 1, 0);
// The number of holes at which a tile has nothing left to show: 64 * 64 = 4096.
constexpr int TILE_POINTS = TILE_SIZE * TILE_SIZE;

uint16_t ToHeight(float value)
{
    // Keeps the promise that all stored heights are finite. NaN would pass through the clamp, and
    // 65504 is the largest finite half, so 1e6 is stored as 65504.
    return std::isnan(value) ? 0 : FloatToHalf(std::clamp(value, -HIGHEST, HIGHEST));
}

/// The mean direction of the two edges that meet at a point, as steps across and up. At the border there is only one.
Vec2 GetTangent(float spacing, float before, float here, float after, bool first, bool last)
{
    // Each edge is brought to length 1 first, so a steep one does not outweigh a flat one. With
    // spacing 1 and heights 0, 0, 1 the sum is about (1.71, 0.71), a rise of 22.5 degrees, midway
    // between 0 and 45.
    const Vec2 in = Vec2(spacing, here - before).Normalize(), out = Vec2(spacing, after - here).Normalize();
    return first ? out : last ? in : in + out;
}

}

// Reading

float Terrain::GetHeight(int x, int y) const
{
    return ground->GetHeights()(x, y);
}

float Terrain::GetElevation(int x, int y) const
{
    return GetHeight(x, y) * matrix.j.xyz().Length();
}

/// In grid coordinates; none beside the terrain.
std::optional<Vec2> Terrain::Locate(const Vec3& point) const
{
    const Vec3 local = matrix.Inverse() * point;
    // The origin lies in the middle of the grid. With a resolution of 512, local -256 to 256
    // becomes 0 to 512, one step beyond the last point, where heights repeat.
    const Vec2 half(resolution.x / 2, resolution.y / 2);
    // The negated form also turns away NaN, which `Interpolate` could not take.
    if (!(std::abs(local.x) <= half.x && std::abs(local.z) <= half.y)) return std::nullopt;
    return Vec2(local.x, local.z) + half;
}

float Terrain::GetElevation(const Vec3& point) const
{
    const std::optional<Vec2> place = Locate(point);
    return place ? Interpolate(ground->GetHeights(), place->x, place->y) * matrix.j.xyz().Length() : 0;
}

/// The size of the terrain's axes, such that one can divide by it.
Vec3 Terrain::GetNormalScale() const
{
    // NaN fails the comparison and gives 1; 0 becomes 1e-6 and infinity 1e6.
    const auto usable = [](float size) { return size >= 0 ? std::clamp(size, 1e-6f, 1e6f) : 1; };
    return { usable(matrix.i.xyz().Length()), usable(matrix.j.xyz().Length()), usable(matrix.k.xyz().Length()) };
}

/// A turn changes the lengths of the axes by rounding; that does not count.
bool Terrain::FitsNormalMap() const
{
    // Compares ratios, so the tolerance is relative: 2.0001 against 2 still fits, 2.001 does not.
    return (GetNormalScale() / ground->normalscale - 1).Length() < 1e-4f;
}

Vec3 Terrain::GetNormal(int x, int y) const
{
    if (!ground->Contains(x, y)) return UP;
    // A normal depends on the neighbouring heights, so an edit at (10, 10) outdates the points
    // from 9 to 11 both ways.
    const auto touches = [&](const TerrainRegion& edit)
    { return x >= edit.x0 - 1 && x <= edit.x1 + 1 && y >= edit.y0 - 1 && y <= edit.y1 + 1; };
    // The map serves only a terrain with the scale it was made for. An instance with another scale
    // computes its normals.
    const bool mapped = ground->normalmap && FitsNormalMap() && std::ranges::none_of(ground->heightregions, touches);
    return mapped ? DecodeNormal(GetTexels<uint32_t>(*ground->normalmap)[ground->GetIndex(x, y)]) : ComputeNormal(x, y);
}

Vec3 Terrain::ComputeNormal(int x, int y) const
{
    const Vec3 size = GetNormalScale();
    const auto e = [&, heights = ground->GetHeights()](int dx, int dy) { return heights(x + dx, y + dy) * size.y; };
    // Reads beyond the border repeat the border's height. The two flags keep that false level edge
    // out of the tangent.
    const Vec2 alongx = GetTangent(size.x, e(-1, 0), e(0, 0), e(1, 0), x == 0, x == resolution.x - 1);
    const Vec2 alongz = GetTangent(size.z, e(0, -1), e(0, 0), e(0, 1), y == 0, y == resolution.y - 1);
    // The order of the factors matters: z cross x points up, the reverse would point down.
    return Vec3(0, alongz.y, alongz.x).Cross(Vec3(alongx.x, alongx.y, 0)).Normalize();
}

Vec3 Terrain::GetNormal(const Vec3& point) const
{
    const std::optional<Vec2> place = Locate(point);
    if (!place) return UP;
    // A place on the far edge belongs to the last cell, with a fraction of 1. The result is the
    // flat normal of one triangle, unlike the blended one at a grid point.
    const int x = std::min(int(place->x), resolution.x - 1), y = std::min(int(place->y), resolution.y - 1);
    return NormalFromFacet(GetFacet(ground->GetHeights(), x, y, place->x - x, place->y - y), GetNormalScale());
}

float Terrain::GetSlope(int x, int y) const
{
    return SlopeFromNormal(GetNormal(x, y));
}

float Terrain::GetSlope(const Vec3& point) const
{
    return SlopeFromNormal(GetNormal(point));
}

std::shared_ptr<Mesh> Terrain::ExtractMesh(const Aabb& box) const
{
    const auto span = [](float low, float high, int side)
    {
        // Covers at least one cell, even for a box without width: with side 512 and both limits at
        // 3, the cells run from 259 up to but not including 260.
        const float first = std::floor(side * 0.5f + low), end = std::max(first + 1, std::ceil(side * 0.5f + high));
        // Clips before the conversion, since an infinite or huge float has no int. NaN becomes 0.
        const auto clip = [side](float place) { return int(std::min(float(side), std::max(0.0f, place))); };
        return std::pair(clip(first), clip(end));
    };
    const auto [x0, x1] = span(box.min.x, box.max.x, resolution.x);
    const auto [y0, y1] = span(box.min.z, box.max.z, resolution.y);
    if (x0 >= x1 || y0 >= y1) return nullptr;

    const TerrainHeights heights = ground->GetHeights();
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    vertices.reserve(size_t(x1 - x0) * (y1 - y0) * 4);
    for (int x = x0; x < x1; ++x)
    {
        for (int y = y0; y < y1; ++y)
        {
            if (ground->IsHidden(x, y)) continue;
            // Must run before the corners are added, as the present vertex count is the index of
            // the first. Both triangles share the diagonal from corner 0 to corner 2, as in
            // `CELL_TRIANGLES`, so the mesh matches the heights that `Interpolate` gives.
            for (const uint32_t corner : { 2, 1, 0, 0, 3, 2 }) indices.push_back(uint32_t(vertices.size()) + corner);
            for (const auto& [i, j] : { std::pair(x, y), { x + 1, y }, { x + 1, y + 1 }, { x, y + 1 } })
                vertices.emplace_back(Vec3(i - resolution.x / 2, heights(i, j), j - resolution.y / 2), Vec3(), Vec2(),
                                      1);
        }
    }
    return indices.empty() ? nullptr : CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
}

// Sculpting

void Terrain::SetHeight(int x, int y, float height)
{
    if (isstatic || !ground->Contains(x, y) || std::isnan(height)) return;
    if (!ground->heightmap && height <= 0) return;
    if (!ground->heightmap) ground->heightmap = CreatePixmap(resolution, TEXTURE_R16);

    const uint16_t half = ToHeight(height);
    // Compared as halves: near 1000 they are 0.5 apart, so setting 1000.1 over 1000 changes
    // nothing and marks nothing.
    if (std::exchange(GetTexels<uint16_t>(*ground->heightmap)[ground->GetIndex(x, y)], half) == half) return;
    height = HalfToFloat(half);
    // Lowering the highest point leaves the range too wide, which is harmless to its rule and
    // spares a scan of the map.
    SetHeightRange(std::min(ground->lowest, height), std::max(ground->highest, height));
    MarkHeights({ x, y, x, y });
}

void Terrain::SetHeightRange(float lowest, float highest)
{
    if (lowest == ground->lowest && highest == ground->highest) return;
    ground->lowest = lowest;
    ground->highest = highest;
    for (Terrain* user : ground->users) user->FitBoundsToHeights();
}

bool Terrain::LoadHeightmap(const WString& path, const Vec2& range, int flags)
{
    auto image = isstatic || tiles.empty() ? nullptr : LoadPixmap(path, flags);
    // Compressed blocks have no single texels that could be scaled and read.
    if (image && image->blocksize != 1) image = image->Convert(TEXTURE_RGBA);
    if (!image || !image->pixels) return false;

    // Through floats: an enlarged image of bytes gives slopes and no terraces, and what is too high stays a number.
    const auto values = CreatePixmap(resolution, TEXTURE_R32);
    image->Blit(0, 0, image->size.x, image->size.y, values, 0, 0, resolution.x, resolution.y, TEXTUREFILTER_LINEAR);
    const bool ranged = !std::isnan(range.x) && !std::isnan(range.y);
    if (!ground->heightmap) ground->heightmap = CreatePixmap(resolution, TEXTURE_R16);
    // With a range of -50 to 150, a value of 0.25 becomes 0. If either limit is NaN, the values
    // are taken as heights directly.
    std::ranges::transform(GetTexels<float>(*values), GetTexels<uint16_t>(*ground->heightmap).begin(),
                           [&](float value)
                           { return ToHeight(ranged ? range.x + (range.y - range.x) * value : value); });
    HeightsReplaced();
    return true;
}

void Terrain::ClearHeightmap()
{
    if (isstatic || !ground->heightmap) return;
    ground->heightmap = nullptr;
    SetHeightRange(0, 0);
    MarkHeights(ground->GetWhole());
}

/// The map may hold any bits.
void Terrain::HeightsReplaced(float factor)
{
    // Starts inside out, so that the first height sets both limits.
    float lowest = HIGHEST, highest = -HIGHEST;
    for (uint16_t& half : GetTexels<uint16_t>(*ground->heightmap))
    {
        // Runs even with a factor of 1, because it also replaces infinities and NaN. The range is
        // then taken from the stored halves, after rounding and clamping.
        half = ToHeight(HalfToFloat(half) * factor);
        lowest = std::min(lowest, HalfToFloat(half));
        highest = std::max(highest, HalfToFloat(half));
    }
    SetHeightRange(lowest, highest);
    MarkHeights(ground->GetWhole());
}

// Holes

bool Terrain::GetTileHidden(int x, int y) const
{
    return ground->Contains(x, y) && ground->IsHidden(x, y);
}

void Terrain::SetTileHidden(int x, int y, bool hide)
{
    if (isstatic || !ground->Contains(x, y) || hide == ground->IsHidden(x, y)) return;
    if (!ground->visibilitymap) ground->visibilitymap = CreatePixmap(resolution, TEXTURE_LUMINANCE);
    GetTexels<uint8_t>(*ground->visibilitymap)[ground->GetIndex(x, y)] = hide ? 255 : 0;
    MarkVisibility({ x, y, x, y });

    const size_t tile = ground->GetTileIndex(x / TILE_SIZE, y / TILE_SIZE);
    // Counting spares a scan of the tile at each edit. It relies on the early return above, which
    // lets only real changes through.
    const int count = ground->tilehiddencounts[tile] += hide ? 1 : -1;
    for (Terrain* user : ground->users) user->tiles[tile]->SetHidden(count == TILE_POINTS);
}

void Terrain::HolesReplaced()
{
    // Counts anew from the map, which must exist, as no earlier count holds after a replacement.
    std::vector<int>& counts = ground->tilehiddencounts;
    std::ranges::fill(counts, 0);
    uint8_t* hole = GetTexels<uint8_t>(*ground->visibilitymap).data();
    for (int y = 0; y < resolution.y; ++y)
    {
        for (int x = 0; x < resolution.x; ++x, ++hole)
        {
            if (!*hole) continue;
            *hole = 255;
            ++counts[ground->GetTileIndex(x / TILE_SIZE, y / TILE_SIZE)];
        }
    }
    for (Terrain* user : ground->users)
        for (size_t tile = 0; tile < counts.size(); ++tile) user->tiles[tile]->SetHidden(counts[tile] == TILE_POINTS);
    MarkVisibility(ground->GetWhole());
}

void Terrain::ClearHoles()
{
    if (!ground->visibilitymap) return;
    // Emptied before it is dropped: `HolesReplaced` reads the map to reset the counts and show the
    // tiles again.
    std::ranges::fill(GetTexels<uint8_t>(*ground->visibilitymap), 0);
    HolesReplaced();
    ground->visibilitymap = nullptr;
}

}
