// The terrain of an old map: heights of 16 bits, sixteen layers, and four images with a layer's weights in each
// channel.

#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Terrain/Terrain.h"
#include "World/Scenes/LegacyReader.h"
#include "World/Scenes/LegacyScene.h"

namespace Corvane::Core
{

namespace
{

constexpr int LAYERS = 16, CHANNELS = 4;
constexpr float HEIGHT_STEP = 1.5259022e-05f, WEIGHT_STEP = 0.003921569f;
constexpr float UNPAINTED = std::numeric_limits<float>::quiet_NaN();

struct Constraint
{
    float min, max, transition;
};

struct Layer
{
    Constraint slope{}, height{};
    int id = -1; // among the terrain's layers
};

using Layers = std::array<Layer, LAYERS>;
using AlphaMaps = std::array<std::vector<std::array<uint8_t, CHANNELS>>, LAYERS / CHANNELS>; // absent ones are empty

void ReadHeights(LegacyReader& file, Terrain& terrain)
{
    const Vec3 size = file.version >= 18 ? file.Read<Vec3>() : Vec3(1, 300, 1); // of a cell, and of the highest sample
    terrain.SetScale(size.x, 1, size.z);
    for (int z = 0; z < terrain.resolution.y; z++)
    {
        const auto row = file.ReadArray<uint16_t>(terrain.resolution.x);
        for (int x = 0; x < terrain.resolution.x; x++) terrain.SetHeight(x, z, row[x] * HEIGHT_STEP * size.y);
    }
}

/// The material file that is named like the base texture, else one made of the textures. Empty without either.
std::shared_ptr<Material> ReadLayerMaterial(LegacyReader& file)
{
    constexpr std::array SLOTS = { SLOT_BASE, SLOT_NORMAL, SLOT_DISPLACEMENT };
    std::array<WString, SLOTS.size()> paths;
    for (WString& path : paths)
    {
        path = file.ReadLine();
        file.SkipWordsSince(24, 2);
    }
    if (paths[0].empty()) return nullptr;
    if (const WString path = StripExt(paths[0]) + u".mat"; FileType(path) == 1)
        if (auto material = LoadMaterial(path)) return material;

    const auto material = CreateMaterial();
    material->name = StripAll(paths[0]);
    for (size_t i = 0; i < paths.size(); i++)
        if (!paths[i].empty()) material->SetTexture(LoadTexture(paths[i]), SLOTS[i]);
    return material->GetTexture() ? material : nullptr;
}

Layer ReadLayer(LegacyReader& file, Terrain& terrain, bool constrained)
{
    Layer layer;
    file.SkipWords(1);
    layer.slope = file.Read<Constraint>();
    layer.height = file.Read<Constraint>();
    file.SkipWordsSince(36, 1);
    file.SkipWordsSince(37, 2);
    if (const auto material = ReadLayerMaterial(file)) layer.id = terrain.AddLayer(material);
    if (layer.id >= 0 && constrained)
    {
        terrain.SetLayerSlopeConstraints(layer.id, layer.slope.min, layer.slope.max, layer.slope.transition);
        terrain.SetLayerHeightConstraints(layer.id, layer.height.min, layer.height.max, layer.height.transition);
    }
    return layer;
}

void SkipVegetation(LegacyReader& file, uint64_t samples)
{
    constexpr int WORDS = 11;
    const int count = file.ReadCount(1 + WORDS * 4);
    for (int i = 0; i < count; i++)
    {
        file.ReadLine();
        file.SkipWords(WORDS);
    }
    if (count > 0) file.Skip(samples, 4);
}

/// The old editor's rule. It is not symmetric: paint fades out before the upper limits, but not after the lower ones.
float GetWeight(const Layer& layer, uint8_t alpha, float slope, float elevation)
{
    const Constraint &s = layer.slope, &h = layer.height;
    if (slope < s.min - s.transition || slope > s.max + s.transition) return UNPAINTED;
    if (elevation < h.min || elevation > h.max) return UNPAINTED;

    const auto ramp = [](float distance, float width) { return std::clamp(distance / width, 0.0f, 1.0f); };
    float weight = alpha * WEIGHT_STEP;
    if (h.transition > 0)
        weight = ramp(elevation - h.min + h.transition, h.transition) * weight * ramp(h.max - elevation, h.transition);
    if (!(s.transition > 0)) return weight;
    weight =
        ramp(slope - s.min + s.transition, s.transition) * weight * ramp(s.max - slope - s.transition, s.transition);
    return weight < WEIGHT_STEP ? UNPAINTED : weight;
}

/// Row by row, so that a slope is found once for all layers.
void PaintTerrainLayers(Terrain& terrain, const Layers& layers, const AlphaMaps& maps)
{
    const int width = terrain.resolution.x;
    std::vector<float> slopes(width), elevations(width), weights(width);
    for (int z = 0; z < terrain.resolution.y; z++)
    {
        for (int x = 0; x < width; x++)
        {
            slopes[x] = terrain.GetSlope(x, z);
            elevations[x] = terrain.GetElevation(x, z);
        }
        for (int n = 0; n < LAYERS; n++)
        {
            const auto& map = maps[n / CHANNELS];
            if (map.empty() || layers[n].id < 0) continue;
            for (int x = 0; x < width; x++)
            {
                const uint8_t alpha = map[size_t(z) * width + x][n % CHANNELS];
                weights[x] = n == 0 ? 1 : alpha ? GetWeight(layers[n], alpha, slopes[x], elevations[x]) : UNPAINTED;
            }
            terrain.PaintRow(layers[n].id, z, weights);
        }
    }
}

}

void LegacyScene::ReadTerrain(Reading& reading)
{
    LegacyReader& file = reading.file;
    file.Seek(file.sections.terrain);
    const int resolution = file.ReadInt();
    if (resolution <= 0) return;
    if (!Terrain::IsValidSide(resolution))
        return Print("Error: Terrain resolution " + std::to_string(resolution) + " is not supported.");

    const uint64_t samples = uint64_t(resolution) * resolution;
    file.RequireBytes(samples, sizeof(uint16_t)); // before so much is allocated
    const auto terrain = CreateTerrain(reading.world, resolution);
    if (!terrain) return;
    terrain->name = u"terrain";
    entities.push_back(terrain);
    ReadHeights(file, *terrain);

    Layers layers;
    for (int n = 0; n < LAYERS; n++) layers[n] = ReadLayer(file, *terrain, n > 0);
    if (file.version >= 40) SkipVegetation(file, samples);
    AlphaMaps maps;
    for (auto& map : maps)
        if (file.ReadBool()) map = file.ReadArray<std::array<uint8_t, CHANNELS>>(samples);
    PaintTerrainLayers(*terrain, layers, maps);
}

}
