#pragma once

#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Math/Vectors/Vec2.h"
#include "PluginSDK/half.h"
#include "Terrain/Terrain.h"
#include "Terrain/TerrainGrid.h"

#include <span>

namespace Corvane
{

/// A map's texels, row by row. Who writes them calls the pixmap's `Invalidate`.
template<class Texel>
std::span<Texel> GetTexels(const Pixmap& map)
{
    return { reinterpret_cast<Texel*>(map.pixels->Data()), size_t(map.size.x) * map.size.y };
}

/// The four layers of a point or a cell, or their weights.
using LayerTexel = std::array<uint8_t, 4>;

/// Reads raw heights, clamped to the grid. Without a map all are 0.
class TerrainHeights
{
public:
    explicit TerrainHeights(const Pixmap* map)
        : halves(map ? GetTexels<uint16_t>(*map).data() : &level), size(map ? map->size : iVec2(1, 1))
    {
    }

    float operator()(int x, int y) const
    {
        return HalfToFloat(halves[size_t(std::clamp(y, 0, size.y - 1)) * size.x + std::clamp(x, 0, size.x - 1)]);
    }

private:
    static constexpr uint16_t level = 0;

    const uint16_t* halves;
    iVec2 size;
};

/// All that a terrain shares with its instances: the maps, the layers, the materials, and what of them has changed
/// since the last update. Only `Terrain` writes here; others may read.
///
/// A map that exists has the size and the format that are named. The two maps of the paint come and go together.
struct TerrainGround : Object
{
    void ListHoldings(Holdings& holdings) const override;

    bool Contains(int x, int y) const { return x >= 0 && y >= 0 && x < resolution.x && y < resolution.y; }
    size_t GetIndex(int x, int y) const { return size_t(y) * resolution.x + x; }
    size_t GetTileIndex(int tilex, int tiley) const { return size_t(tilex) * tilecount.y + tiley; }
    TerrainRegion GetWhole() const { return { 0, 0, resolution.x - 1, resolution.y - 1 }; }
    TerrainHeights GetHeights() const { return TerrainHeights(heightmap.get()); }
    bool IsHidden(int x, int y) const { return visibilitymap && GetTexels<uint8_t>(*visibilitymap)[GetIndex(x, y)]; }

    iVec2 resolution, tilecount;
    std::vector<Terrain*> users; // oldest first; they leave when they die

    std::shared_ptr<Pixmap> heightmap;     // TEXTURE_R16: half floats, all finite
    std::shared_ptr<Pixmap> normalmap;     // TEXTURE_RGBA: see `TerrainGrid::EncodeNormal`
    std::shared_ptr<Pixmap> visibilitymap; // TEXTURE_LUMINANCE: not 0 is a hole
    std::shared_ptr<Pixmap> materialmap;   // TEXTURE_RGBA8_UINT: up to four layers of a point
    std::shared_ptr<Pixmap> alphamap;      // TEXTURE_RGBA: their weights; a channel with 0 is free
    std::shared_ptr<Pixmap> layermap;      // TEXTURE_RGBA8_UINT: the four strongest layers of a cell
    std::shared_ptr<Pixmap> weightmap;     // TEXTURE_RGBA, twice as wide and high: their weights at its corners

    float lowest = 0, highest = 0; // hold all heights; single edits only widen them
    float relief = 0;              // how far the layers' height maps may move the ground, in the world
    Vec3 normalscale{ 1 };         // that the normal map is made for: its oldest user's
    std::vector<TerrainLayer> layers;
    std::shared_ptr<Material> material, maskedmaterial;
    std::vector<std::shared_ptr<Mesh>> patches; // a grid of quads and a patch of triangles for each level

    // For each tile.
    std::vector<int> tilehiddencounts;
    std::vector<Vec2> tileheights; // lowest and highest
    std::vector<bool> tiledirty;

    // What the next update has to do.
    std::vector<iVec2> dirtytiles;
    TerrainRegions heightregions, paintregions, visibilityregions;
    bool layersdirty = false;
};

/// Derives the cells of `layermap` and `weightmap` from the paint of their corners.
void UpdateLayerMaps(TerrainGround& ground, const TerrainRegion& cells);

}
