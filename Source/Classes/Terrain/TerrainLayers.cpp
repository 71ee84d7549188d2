/*
 * Keeps a terrain's list of material layers and the paint that blends them. Each grid point has
 * four layer numbers in the material map and four weights in the alpha map, matched channel by
 * channel. Points and rows are painted through Paint, after GetPaintLimit has capped the weight by
 * slope and height; fills and loaded maps replace the paint as a whole. The changed cells go to
 * MarkPaint. UpdateLayerMaps derives the paint of cells from that of points. Layer 0 also fills
 * unused channels, so a 0 there means something only together with its weight.
 */
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Terrain/TerrainGround.h"

namespace Corvane
{

namespace
{

constexpr int CHANNELS = 4;
constexpr int CHECKED_TEXTURES = 5;

uint8_t ToByte(float weight)
{
    // Adding 0.5 rounds to the nearest step: 0.5 becomes 127.5 + 0.5 = 128.
    return static_cast<uint8_t>(std::clamp(weight, 0.0f, 1.0f) * 255 + 0.5f);
}

/// 4 when none holds the value.
int FindChannel(const LayerTexel& texel, int value)
{
    // Returns the first match, so layer 0 is found in the first unused channel when it has no
    // paint: in {2, 5, 0, 0} it is channel 2. A value outside of 0 to 255 matches nothing.
    return static_cast<int>(std::ranges::find(texel, value) - texel.begin());
}

/// 1 between the limits, falling to 0 over the bands outside of them; none beyond those.
std::optional<float> Fade(float value, const Vec3& constraints)
{
    // With limits 10 and 30 and a band of 10, the value 35 gives 1 - 5 / 10 = 0.5, 40 gives 0 and
    // 41 gives none. The last two differ for the caller: a limit of 0 still lets it lower existing
    // paint, none leaves the point alone.
    float share = 1;
    for (const float excess : { constraints.x - value, value - constraints.y })
    {
        // Written as a negation so that a NaN limit counts as no limit on that side.
        if (!(excess > 0)) continue;
        // A band of 0 ends here for any excess, which keeps the division below from dividing by
        // zero.
        if (!(excess <= constraints.z)) return std::nullopt;
        share *= 1 - excess / constraints.z;
    }
    return share;
}

bool LimitsSlope(const TerrainLayer& layer)
{
    return layer.slopeconstraints.x > 0 || layer.slopeconstraints.y < 90;
}

bool LimitsHeight(const TerrainLayer& layer)
{
    return !std::isnan(layer.heightconstraints.x) || !std::isnan(layer.heightconstraints.y);
}

/// Shrinks all weights but one until they add up to no more than `room`.
void MakeRoom(LayerTexel& weights, int kept, float room)
{
    // Where the others exceed `room` they are above 0, so dividing by them is fine. Painting 0.6
    // over a single full layer leaves a room of 0.4: the other goes from 255 to 102, beside the
    // new 153.
    const float others = float(weights[0] + weights[1] + weights[2] + weights[3] - weights[kept]) / 255;
    if (others <= room) return;
    for (int k = 0; k < CHANNELS; ++k)
        if (k != kept) weights[k] = std::min(weights[k], ToByte(room * (weights[k] / 255.0f) / others));
}

/// False when it leaves the point as it is.
bool Paint(LayerTexel& layers, LayerTexel& weights, uint8_t layer, float weight, bool normalize)
{
    const uint8_t amount = ToByte(weight);
    // Full weight leaves no room for others, so the point is reset to this layer alone, with the
    // remaining channels back at layer 0 and weight 0.
    if (normalize && amount == 255)
    {
        const LayerTexel alone{ layer }, full{ 255 };
        const bool changed = layers != alone || weights != full;
        layers = alone;
        weights = full;
        return changed;
    }

    int channel = FindChannel(layers, layer);
    // Present with the same amount, or absent and painted with nothing: both leave the point
    // untouched, and the caller need not mark it.
    if (channel < CHANNELS ? weights[channel] == amount : amount == 0) return false;
    // A point holds four layers at most. A new one takes the channel with the least weight, which
    // is an unused one if there is any, and otherwise drives out the weakest layer.
    if (channel == CHANNELS) channel = FindChannel(weights, std::ranges::min(weights));
    layers[channel] = layer;
    // If the amount equals what the channel held before, perhaps for another layer, the total is
    // unchanged and the others can stay.
    if (std::exchange(weights[channel], amount) != amount && normalize) MakeRoom(weights, channel, 1 - weight);
    return true;
}

/// The paint at the corners of a cell, x outer. One beyond the grid has none.
struct CellPaint
{
    bool operator==(const CellPaint&) const = default;

    std::array<LayerTexel, 4> layers{}, weights{};
};

/// The strongest ones, of equals the first. The terrain's first layer is never chosen: it stands in the channels that
/// are left over.
LayerTexel ChooseLayers(const CellPaint& paint)
{
    // Four corners with four channels each give at most 16 different layers.
    uint8_t candidates[16], strengths[16] = {};
    int count = 0;
    for (int corner = 0; corner < 4; ++corner)
    {
        for (int k = 0; k < CHANNELS; ++k)
        {
            const uint8_t layer = paint.layers[corner][k], weight = paint.weights[corner][k];
            if (layer == 0 || weight == 0) continue;
            const auto place = std::find(candidates, candidates + count, layer) - candidates;
            if (place == count) candidates[count++] = layer;
            // A layer counts by its strongest corner, not by its sum over the corners.
            strengths[place] = std::max(strengths[place], weight);
        }
    }

    LayerTexel chosen{};
    for (int k = 0; k < std::min(count, CHANNELS); ++k)
    {
        // Clearing the strength after each choice keeps a layer from being chosen twice. The loop
        // ends at `count`, so a cleared one is not reached again.
        uint8_t* const strongest = std::max_element(strengths, strengths + count);
        chosen[k] = candidates[strongest - strengths];
        *strongest = 0;
    }
    return chosen;
}

/// A point's weights in the order of a cell's layers, adding up to 255.
LayerTexel ArrangeWeights(const LayerTexel& layers, const LayerTexel& weights, const LayerTexel& chosen)
{
    // Layers that were not chosen drop out and the rest is scaled up: 100 and 60, left after
    // losing a third layer, become 159 and 96. The test of the weight matters for layer 0, as an
    // unused channel would otherwise overwrite its real weight with 0. A point without any chosen
    // paint keeps four zeros.
    LayerTexel arranged{};
    for (int k = 0; k < CHANNELS; ++k)
        if (const int place = FindChannel(chosen, layers[k]); weights[k] && place < CHANNELS)
            arranged[place] = weights[k];
    if (const int sum = arranged[0] + arranged[1] + arranged[2] + arranged[3])
        for (uint8_t& weight : arranged) weight = static_cast<uint8_t>((weight * 255 + sum / 2) / sum);
    return arranged;
}

}

// The range includes its last row and column. All four maps must exist, with two texels per cell
// in each direction in the weight map.
void UpdateLayerMaps(TerrainGround& ground, const TerrainRegion& cells)
{
    const auto layers = GetTexels<LayerTexel>(*ground.materialmap), weights = GetTexels<LayerTexel>(*ground.alphamap);
    const auto celllayers = GetTexels<LayerTexel>(*ground.layermap);
    const auto cellweights = GetTexels<LayerTexel>(*ground.weightmap);

    // An empty `last` agrees with the zeros in `chosen` and `arranged`, so they are already right
    // if the first cell has no paint.
    CellPaint last; // most cells are painted as their neighbour is
    LayerTexel chosen{};
    std::array<LayerTexel, 4> arranged{};
    for (int y = cells.y0; y <= cells.y1; ++y)
    {
        for (int x = cells.x0; x <= cells.x1; ++x)
        {
            CellPaint paint;
            for (int corner = 0; corner < 4; ++corner)
            {
                const int i = x + corner / 2, j = y + corner % 2;
                if (!ground.Contains(i, j)) continue;
                paint.layers[corner] = layers[ground.GetIndex(i, j)];
                paint.weights[corner] = weights[ground.GetIndex(i, j)];
            }
            if (paint != last)
            {
                chosen = ChooseLayers(last = paint);
                for (int corner = 0; corner < 4; ++corner)
                    arranged[corner] = ArrangeWeights(paint.layers[corner], paint.weights[corner], chosen);
            }
            celllayers[ground.GetIndex(x, y)] = chosen;
            // The corners of a cell form a 2 x 2 block. On a terrain 64 wide, corner 3 of cell (3,
            // 2) lies in row 5 and column 7, at 5 * 128 + 7 = 647.
            for (int corner = 0; corner < 4; ++corner)
                cellweights[size_t(2 * y + corner % 2) * 2 * ground.resolution.x + 2 * x + corner / 2] =
                    arranged[corner];
        }
    }
}

// The list

TerrainLayer& Terrain::FindLayer(int layer) const
{
    // The list belongs to the ground behind a pointer, which is why a const method can hand out a
    // record that may be changed.
    if (layer < 0 || layer >= CountLayers()) RuntimeError(u"Index out of range.");
    return ground->layers[layer];
}

int Terrain::CountLayers() const
{
    return static_cast<int>(ground->layers.size());
}

int Terrain::GetLayer(const std::shared_ptr<Material>& material) const
{
    // Searches from the end: of several layers with the same material the last one is returned,
    // and -1 if there is none.
    int layer = CountLayers() - 1;
    while (layer >= 0 && ground->layers[layer].material != material) --layer;
    return layer;
}

int Terrain::AddLayer(std::shared_ptr<Material> material)
{
    const int layer = CountLayers();
    // The number is stored in one byte per channel, so the list must stay bounded.
    if (layer == MAX_LAYERS) return -1;
    ground->layers.push_back({ .material = std::move(material) });
    AdoptLayerMaterial(layer);
    return layer;
}

// Taking away the last one keeps the numbers of all others, which the material map refers to.
void Terrain::RemoveLastLayer()
{
    if (ground->layers.empty()) return;
    ground->layers.pop_back();
    InvalidateLayers();
}

std::shared_ptr<Material> Terrain::GetLayerMaterial(int layer) const
{
    return HideLost(FindLayer(layer).material);
}

void Terrain::SetLayerMaterial(int layer, std::shared_ptr<Material> material)
{
    if (layer < 0 || layer >= CountLayers()) RuntimeError(u"Index out of range");
    // The material is copied into the record, not moved, because it is still compared with the
    // previous one.
    if (std::exchange(ground->layers[layer].material, material) != material) AdoptLayerMaterial(layer);
}

void Terrain::AdoptLayerMaterial(int layer)
{
    // Comes before the test for null, as taking a material away changes the look as well.
    InvalidateLayers();
    const auto& material = ground->layers[layer].material;
    if (!material) return;
    // Several terrains can share a ground, and the material has to know each of them.
    for (Terrain* user : ground->users) material->terrains.Insert(user->GetShared());
    for (int slot = 0; slot < CHECKED_TEXTURES; ++slot)
    {
        const auto& texture = material->textures[slot];
        if (texture && texture->type != TEXTURE_2D && texture->size != iVec3(texturesize, texturesize, 1))
            Print("Error: Texture " + std::to_string(slot) + " must be 2D");
    }
}

void Terrain::SetLayerScale(int layer, float value)
{
    if (!Differs(FindLayer(layer).scale, value)) return;
    FindLayer(layer).scale = value;
    InvalidateLayers();
}

void Terrain::SetLayerTextureMapping(int layer, int mode)
{
    if (std::exchange(FindLayer(layer).mapping, TerrainMappingMode(mode)) != mode) InvalidateLayers();
}

void Terrain::SetLayerSlopeConstraints(int layer, float min, float max, float falloff)
{
    // Does not touch existing paint: GetPaintLimit reads the constraints at the next painting.
    FindLayer(layer).slopeconstraints = Vec3(min, max, falloff);
}

void Terrain::SetLayerHeightConstraints(int layer, float min, float max, float falloff)
{
    FindLayer(layer).heightconstraints = Vec3(min, max, falloff);
}

std::shared_ptr<Material> Terrain::GetMaterial() const
{
    // With several layers there is no single material to name, so the answer is null, as it is
    // without layers.
    return ground->layers.size() == 1 ? ground->layers[0].material : nullptr;
}

void Terrain::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    if (isstatic) return;
    ground->layers.clear();
    InvalidateLayers();
    // A copy is passed, since the material is needed again below. It becomes layer 0, which the
    // fill then paints everywhere; null leaves every point without weight.
    if (material) AddLayer(material);
    Entity::SetMaterial(material, recursive);
    if (tiles.empty()) return;

    FillPaintMaps(0, material ? 255 : 0);
    for (const auto& own : { ground->material, ground->maskedmaterial })
        own->SetTessellation(material && material->GetTessellation());
}

// Paint

float Terrain::GetLayerWeight(int layer, int x, int y) const
{
    if (!ground->materialmap || !ground->Contains(x, y)) return 0;
    const size_t point = ground->GetIndex(x, y);
    const int channel = FindChannel(GetTexels<LayerTexel>(*ground->materialmap)[point], layer);
    return channel < CHANNELS ? GetTexels<LayerTexel>(*ground->alphamap)[point][channel] / 255.0f : 0;
}

std::vector<int> Terrain::GetLayers(int x, int y) const
{
    if (!ground->materialmap) return {};
    // Read first, because the index into the material map below is not checked.
    const auto weights = std::bit_cast<LayerTexel>(ground->alphamap->ReadPixel(x, y)); // raises beside the grid
    const LayerTexel& layers = GetTexels<LayerTexel>(*ground->materialmap)[ground->GetIndex(x, y)];
    std::vector<int> present;
    for (int k = 0; k < CHANNELS; ++k)
        if (layers[k] && weights[k]) present.push_back(layers[k]);
    // Layer 0 is left out of the loop, where it can't be told from an unused channel by its
    // number, and is reported where no other layer has weight.
    if (present.empty() && GetLayerWeight(0, x, y) > 0) return { 0 };
    return present;
}

/// The most weight that the constraints allow; none where they forbid painting.
std::optional<float> Terrain::GetPaintLimit(const TerrainLayer& layer, int x, int y) const
{
    // The shares multiply: 0.5 by slope and 0.5 by height allow a weight of 0.25. Slope and
    // elevation are worked out just for layers that limit them.
    const auto byslope = LimitsSlope(layer) ? Fade(GetSlope(x, y), layer.slopeconstraints) : 1;
    const auto byheight = LimitsHeight(layer) ? Fade(GetElevation(x, y), layer.heightconstraints) : 1;
    return byslope && byheight ? std::optional(*byslope * *byheight) : std::nullopt;
}

void Terrain::SetLayerWeight(int layer, int x, int y, float weight, bool normalize)
{
    const TerrainLayer& record = FindLayer(layer);
    // NaN would pass through the clamp and has no defined value as a byte.
    if (isstatic || !ground->Contains(x, y) || std::isnan(weight)) return;
    const std::optional<float> limit = GetPaintLimit(record, x, y);
    if (!limit) return;

    CreatePaintMaps();
    const size_t point = ground->GetIndex(x, y);
    if (Paint(GetTexels<LayerTexel>(*ground->materialmap)[point], GetTexels<LayerTexel>(*ground->alphamap)[point],
              static_cast<uint8_t>(layer), std::clamp(weight, 0.0f, *limit), normalize))
        MarkPaint({ std::max(x - 1, 0), std::max(y - 1, 0), x, y });
}

void Terrain::PaintRow(int layer, int y, std::span<const float> weights)
{
    const TerrainLayer& record = FindLayer(layer);
    if (isstatic || !ground->Contains(0, y)) return;
    CreatePaintMaps();
    LayerTexel* const layers = &GetTexels<LayerTexel>(*ground->materialmap)[ground->GetIndex(0, y)];
    LayerTexel* const amounts = &GetTexels<LayerTexel>(*ground->alphamap)[ground->GetIndex(0, y)];
    // Surplus weights are ignored; with too few, the rest of the row keeps its paint. A NaN skips
    // its point.
    const int count = static_cast<int>(std::min<size_t>(weights.size(), resolution.x));
    bool changed = false;
    for (int x = 0; x < count; ++x)
        if (const auto limit = std::isnan(weights[x]) ? std::nullopt : GetPaintLimit(record, x, y))
            changed |= Paint(layers[x], amounts[x], uint8_t(layer), std::clamp(weights[x], 0.0f, *limit), true);
    // One mark serves the whole row. `changed` implies at least one point, so `count - 1` is not
    // negative here.
    if (changed) MarkPaint({ 0, std::max(y - 1, 0), count - 1, y });
}

void Terrain::Fill(int layer)
{
    const TerrainLayer& record = FindLayer(layer);
    if (isstatic || tiles.empty()) return;
    // Without constraints every point gets the same texels, so the maps can be overwritten without
    // looking at each point.
    if (!LimitsSlope(record) && !LimitsHeight(record)) return FillPaintMaps(layer, 255);
    for (int y = 0; y < resolution.y; ++y)
        for (int x = 0; x < resolution.x; ++x) SetLayerWeight(layer, x, y, 1, true);
}

// Both maps exist or neither does, as loading and clearing also see to. Other methods rely on it
// and test just one of them.
void Terrain::CreatePaintMaps()
{
    if (!ground->materialmap) ground->materialmap = CreatePixmap(resolution, TEXTURE_RGBA8_UINT);
    if (!ground->alphamap) ground->alphamap = CreatePixmap(resolution, TEXTURE_RGBA);
}

void Terrain::FillPaintMaps(int layer, int weight)
{
    CreatePaintMaps();
    std::ranges::fill(GetTexels<uint32_t>(*ground->materialmap), Rgba(layer, 0, 0, 0));
    std::ranges::fill(GetTexels<uint32_t>(*ground->alphamap), Rgba(weight, 0, 0, 0));
    MarkPaint(ground->GetWhole());
}

bool Terrain::LoadAlphamap(const WString& path, int flags)
{
    return LoadPaintMap(ground->alphamap, TEXTURE_RGBA, path, flags);
}

bool Terrain::LoadMaterialmap(const WString& path, int flags)
{
    return LoadPaintMap(ground->materialmap, TEXTURE_RGBA8_UINT, path, flags);
}

bool Terrain::LoadPaintMap(std::shared_ptr<Pixmap>& map, int format, const WString& path, int flags)
{
    const auto image = LoadPixmap(path, flags | LOAD_UNMANAGED); // it is painted on from now on
    // Both maps are indexed alike, so size and format must fit exactly. On failure the previous
    // map stays in use.
    if (!image || !image->pixels || image->format != format || image->size != resolution) return false;
    map = image;
    CreatePaintMaps();
    MarkPaint(ground->GetWhole());
    return true;
}

void Terrain::ClearLayerMaps()
{
    if (!ground->alphamap) return;
    ground->alphamap = ground->materialmap = ground->layermap = ground->weightmap = nullptr;
    MarkPaint(ground->GetWhole());
}

}
