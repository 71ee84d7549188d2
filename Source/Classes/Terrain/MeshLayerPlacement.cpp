/*
 * Works out where the instances of a mesh layer stand, which model each has and whether it shows.
 * Transforms are drawn from seed, spacing and scale range, variations are dealt by weight, and
 * both patterns repeat over the grid, while visibility has a bit for each cell. Setters rebuild
 * the maps that depend on them, pass them to the renderer and raise flags in `changes` for the
 * next `Update`. Matrices are computed when asked for, from the pattern, the terrain's present
 * scale and its heights.
 */
#include "Terrain/MeshLayer.h"

#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderMeshLayer.h"
#include "Terrain/TerrainGround.h"

#include <random>

namespace Corvane
{

using Render::RenderMeshLayer;

namespace
{

constexpr int PERIOD = InstanceGrid::VARIATION_PERIOD;
using Pattern = std::array<uint8_t, PERIOD * PERIOD>;

/// Maps hold the seed alone, so the order of the draws is a file format. The last column carries the quaternion.
Mat4 DrawTransform(float spacing, const Vec2& scalerange)
{
    // Each draw is a statement of its own, because the order in which the arguments of one call
    // are evaluated is not fixed.
    const float pitch = Random(-5, 5);
    const float yaw = Random(0, 360);
    // At most half a cell in any direction: with a spacing of 8, up to 4 units.
    const float offset = Random(0, 1) * spacing * 0.5f;
    const float direction = Random(0, 360) * 0.017453292f;
    // In steps of a tenth: 0.87 becomes 0.9.
    const float scale = Round(Random(scalerange.x, scalerange.y) * 10) * 0.1f;

    Mat4 turn;
    turn.SetRotation(Quat(Vec3(pitch, yaw, 0)));
    const Quat q = turn.GetQuaternion();
    // The first three parts of the quaternion are multiplied by the scale along with their
    // columns, `q.w` is not. The height stays 0, as the ground supplies it.
    return { Vec4(turn.i.xyz(), q.x) * scale, Vec4(turn.j.xyz(), q.y) * scale, Vec4(turn.k.xyz(), q.z) * scale,
             Vec4(std::cos(direction) * offset, 0, std::sin(direction) * offset, q.w) };
}

/// Written out, since the standard library's distributions differ from one library to the next.
uint32_t DrawBelow(std::mt19937& generator, uint32_t limit)
{
    for (;;)
    {
        const uint32_t value = generator();
        // Values of the last, incomplete run of `limit` numbers are drawn again, or small results
        // would come up more often. For a limit of 3 only 4294967295 is refused; for 4 the last
        // run is complete and nothing is.
        if (value / limit < UINT32_MAX / limit || UINT32_MAX % limit == limit - 1) return value % limit;
    }
}

/// Each variation as often as its weight says, in random order.
Pattern DealVariations(const std::vector<MeshSubLayer>& variations, int seed)
{
    // Zeroed, so without any positive weight each cell gets variation 0.
    Pattern pattern{};
    auto next = pattern.begin();
    for (size_t index = 0; index < variations.size(); ++index)
    {
        if (!(variations[index].normalizedweight > 0)) continue;
        std::fill(next, pattern.end(), static_cast<uint8_t>(index)); // the last one takes all that is left
        // Rounded shares may add up to more than the pattern, so the step stops at its end. Of 100
        // cells, three equal weights take 33, 33 and 34.
        next += std::min<ptrdiff_t>(Round(pattern.size() * variations[index].normalizedweight), pattern.end() - next);
    }
    std::mt19937 generator(static_cast<uint32_t>(seed));
    // Swaps each cell with one at or before it, itself included, which favours no order. The
    // standard fixes the output of mt19937, so a seed deals alike everywhere.
    for (uint32_t k = 1; k < pattern.size(); ++k) std::swap(pattern[k], pattern[DrawBelow(generator, k + 1)]);
    return pattern;
}

// The texels are indices or packed bits, and a blend of two neighbours would mean nothing, hence
// the nearest filter.
std::shared_ptr<Texture> CreateMapTexture(const std::shared_ptr<Pixmap>& map)
{
    return CreateTexture(TEXTURE_2D, map->size.x, map->size.y, map->format, { map }, 1, TEXTURE_DEFAULT,
                         TEXTUREFILTER_NEAREST);
}

// `x` counts cells, not bytes: cell 19 is bit 3 of byte 2.
uint8_t& GetByte(const Pixmap& map, int x, int z)
{
    return GetTexels<uint8_t>(map)[size_t(z) * map.size.x + x / 8];
}

/// Each bit takes the value of the nearest one.
void ResampleBits(const Pixmap& source, Pixmap& target)
{
    // Compares the middles of the places. From 4 to 8 places, 0 to 7 take 0, 0, 1, 1, 2, 2, 3, 3.
    const auto nearest = [](int place, int from, int to) { return (2 * place + 1) * from / (2 * to); };
    for (int z = 0; z < target.size.y; ++z)
    {
        const std::span row(&GetByte(source, 0, nearest(z, source.size.y, target.size.y)), source.size.x);
        if (std::ranges::count(row, 0) == source.size.x) continue;
        for (int x = 0; x < target.size.x * 8; ++x)
        {
            // The widths are in bytes but `x` is in bits, which works because only their ratio
            // counts.
            const int bit = nearest(x, source.size.x, target.size.x);
            // Bits are only added, so the target has to come in zeroed.
            GetByte(target, x, z) |= (row[bit / 8] >> bit % 8 & 1) << x % 8;
        }
    }
}

// Both tests are negated so that a limit that is not a number lets everything through.
bool IsWithin(float value, const Vec2& limits)
{
    return !(value < limits.x) && !(value > limits.y);
}

}

// Scale and resolution are taken from the terrain at each call, so code that depends on them
// should get the grid here. The counts stay as `SetSpacing` left them.
const InstanceGrid& MeshLayer::GetGrid(const Terrain& owner) const
{
    grid.resolution = owner.resolution;
    grid.scale = owner.matrix.GetScale();
    return grid;
}

void MeshLayer::SetSpacing(float spacing)
{
    if (!(spacing > 0)) return Print(u"Error: Mesh layer density must be greater than 0.0");
    const auto owner = terrain.lock();
    spacing = std::min(spacing, std::numeric_limits<float>::max());
    if (!owner || spacing == grid.spacing) return;

    const Vec3 scale = owner->matrix.GetScale();
    const Vec2 cells = Vec2(owner->resolution.x * scale.x, owner->resolution.y * scale.z) / spacing;
    // Tested before the conversion to int, and with half a cell to spare because the counts are
    // rounded. A terrain 1024 units wide with a spacing of 8 has 128 cells.
    if (!(cells.x < InstanceGrid::MOST_CELLS + 0.5f && cells.y < InstanceGrid::MOST_CELLS + 0.5f))
        return Print(u"Error: Mesh layer density is too small for this terrain");

    grid.spacing = spacing;
    grid.counts = iVec2(Round(cells.x), Round(cells.y));
    // The offsets are proportional to the spacing, so the transforms are drawn again.
    UpdateNoiseMap();

    const auto map = CreateVisibilityMap();
    if (map && visibilitymap) ResampleBits(*visibilitymap, *map);
    SetVisibilityMap(map);
}

void MeshLayer::SetSeed(int value)
{
    seed = value;
    UpdateNoiseMap();
    UpdateVariationMap();
}

void MeshLayer::SetScaleRange(float minimum, float maximum)
{
    if (!IsFinite(Vec2(minimum, maximum))) return;
    scalerange = { minimum, maximum };
    UpdateNoiseMap();
}

void MeshLayer::UpdateNoiseMap()
{
    Seed(seed);
    std::vector<Mat4> transforms(grid.GetNoise().size());
    for (Mat4& transform : transforms) transform = DrawTransform(grid.spacing, scalerange);
    SetNoiseMap(std::move(transforms));
}

// Shared by drawn and loaded patterns, so both reach the renderer and the terrain's bounds in the
// same way.
void MeshLayer::SetNoiseMap(std::vector<Mat4> transforms)
{
    grid.SetNoise(std::move(transforms));
    Post(render, &RenderMeshLayer::SetGrid, grid);
    changes |= CHANGED_GRID;
    InvalidateTerrainBounds();
}

void MeshLayer::UpdateVariationMap()
{
    // Has to come first, as the deal reads the normalized weights.
    NormalizeWeights();
    const Pattern pattern = DealVariations(variations, seed);
    if (!variationmap) variationmap = CreatePixmap(PERIOD, PERIOD, TEXTURE_R8_UINT);
    for (int x = 0; x < PERIOD; ++x)
        for (int y = 0; y < PERIOD; ++y) GetTexels<uint8_t>(*variationmap)[y * PERIOD + x] = pattern[x * PERIOD + y];
    variationmap->Invalidate();
    changes |= CHANGED_VARIATIONS;

    // The size never changes, so the renderer gets the texture once and later only its pixels are
    // replaced.
    if (variationtexture) return variationtexture->SetPixels(variationmap);
    variationtexture = CreateMapTexture(variationmap);
    Post(render, &RenderMeshLayer::SetVariationTexture, variationtexture->render);
}

int MeshLayer::GetVariation(int x, int z) const
{
    // Gives -1 without variations and 0 for a single one, with no need of the map.
    if (variations.size() < 2) return CountVariations() - 1;
    return GetTexels<uint8_t>(*variationmap)[Mod(z, PERIOD) * PERIOD + Mod(x, PERIOD)];
}

Mat4 MeshLayer::GetFrame() const
{
    const auto owner = terrain.lock();
    return owner ? InstanceGrid::GetFrame(owner->matrix) : Mat4();
}

Mat4 MeshLayer::GetInstanceMatrix(int x, int z) const
{
    const int index = GetVariation(x, z);
    if (index < 0) return {};
    const auto owner = terrain.lock();
    if (!owner) return Mat4(0);
    if (!grid.Contains(x, z)) return Mat4(1);
    const bool leaning = variations[index].alignment == InstanceGrid::LEANING;
    return GetGrid(*owner).GetMatrix(x, z, leaning, owner->GetGround().GetHeights());
}

Mat4 MeshLayer::GetColliderMatrix(int x, int z) const
{
    const int index = GetVariation(x, z);
    // Applied from right to left: from the collider to the instance's model, to the layer's frame,
    // to the world.
    return index < 0 ? Mat4() : GetFrame() * GetInstanceMatrix(x, z) * variations[index].collidermatrix;
}

std::shared_ptr<Pixmap> MeshLayer::CreateVisibilityMap() const
{
    if (grid.counts.x < 1 || grid.counts.y < 1) return nullptr;
    // Rounded up to whole bytes: 13 cells take 2 bytes, and 3 bits are spare.
    return CreatePixmap((grid.counts.x + 7) / 8, grid.counts.y, TEXTURE_R8_UINT);
}

// Makes a new texture, since the map may have another size. `SendVisibility` serves for new
// contents in the same map, which must exist.
void MeshLayer::SetVisibilityMap(std::shared_ptr<Pixmap> map)
{
    visibilitymap = std::move(map);
    visibilitytexture = visibilitymap ? CreateMapTexture(visibilitymap) : nullptr;
    Post(render, &RenderMeshLayer::SetVisibilityTexture, visibilitytexture ? visibilitytexture->render : nullptr);
    changes |= CHANGED_VISIBILITY;
}

void MeshLayer::SendVisibility()
{
    visibilitymap->Invalidate();
    visibilitytexture->SetPixels(visibilitymap);
    changes |= CHANGED_VISIBILITY;
}

bool MeshLayer::GetInstanceVisible(int x, int z) const
{
    return visibilitymap && InstanceGrid::IsPlanted(GetTexels<uint8_t>(*visibilitymap), visibilitymap->size.x, x, z);
}

void MeshLayer::SetInstanceVisible(int x, int z, bool visible)
{
    // The signs are tested separately because -3 / 8 is 0 and would pass for the first byte.
    if (!visibilitymap || x < 0 || z < 0 || x / 8 >= visibilitymap->size.x || z >= visibilitymap->size.y) return;
    if (visible == GetInstanceVisible(x, z)) return;
    // Flipping is enough, as the bit is known to differ by now.
    GetByte(*visibilitymap, x, z) ^= 1 << x % 8;
    visibilitymap->Invalidate();
    visibilitytexture->SetSubPixels(visibilitymap, x / 8, z, 1, 1, x / 8, z);
    const Vec2 place = grid.GetPlace(x, z);
    // Marks just this spot, where `Fill` and `Clear` report the whole map as changed.
    Disturb(place, place);
    changes |= CHANGED_CELLS;
}

void MeshLayer::Clear()
{
    if (!visibilitymap) return;
    std::ranges::fill(GetTexels<uint8_t>(*visibilitymap), 0);
    SendVisibility();
}

void MeshLayer::Fill()
{
    const auto owner = terrain.lock();
    if (!owner || !visibilitymap) return;
    // Slopes lie between 0 and 90 degrees, so limits that admit both ends admit them all, and no
    // normals need to be computed.
    const bool anyslope = IsWithin(0, slopeconstraints) && IsWithin(90, slopeconstraints);
    const bool anywhere = anyslope && std::isnan(heightconstraints.x) && std::isnan(heightconstraints.y);
    std::ranges::fill(GetTexels<uint8_t>(*visibilitymap), anywhere ? 255 : 0);
    if (!anywhere) PlantWithinConstraints(*owner, anyslope);
    // After the planting, which takes no notice of holes.
    if (owner->GetGround().visibilitymap) ClearHoles(*owner);
    SendVisibility();
}

void MeshLayer::ClearHoles(const Terrain& owner)
{
    const InstanceGrid& cells = GetGrid(owner);
    for (int z = 0; z < cells.counts.y; ++z)
    {
        for (int x = 0; x < cells.counts.x; ++x)
        {
            const Vec2 point = cells.GetTerrainPoint(cells.GetPlace(x, z));
            if (owner.GetGround().IsHidden(int(point.x), int(point.y))) GetByte(*visibilitymap, x, z) &= ~(1 << x % 8);
        }
    }
}

// Only sets bits, so it relies on `Fill` having cleared the map.
void MeshLayer::PlantWithinConstraints(const Terrain& owner, bool anyslope)
{
    using namespace TerrainGrid;
    const InstanceGrid& cells = GetGrid(owner);
    const TerrainHeights heights = owner.GetGround().GetHeights();
    const auto allows = [&](const Vec2& point)
    {
        const int x = static_cast<int>(point.x), y = static_cast<int>(point.y);
        // The whole part picks the square of the ground and the rest the place in it: 10.3, 4.8 is
        // square 10, 4 at 0.3, 0.8.
        const Facet facet = GetFacet(heights, x, y, point.x - x, point.y - y);
        // The height includes the terrain's scale but not its position, so the limits count from
        // the terrain's own origin.
        return IsWithin(float(facet.GetHeight(point.x - x, point.y - y)) * cells.scale.y, heightconstraints) &&
               (anyslope || IsWithin(SlopeFromNormal(NormalFromFacet(facet, cells.scale)), slopeconstraints));
    };

    for (int z = 0; z < cells.counts.y; ++z)
        for (int x = 0; x < cells.counts.x; ++x)
            if (allows(cells.GetTerrainPoint(cells.GetPlace(x, z)))) GetByte(*visibilitymap, x, z) |= 1 << x % 8;
}

}
