#pragma once

#include "Rendering/NodeRecords.h"

namespace Corvane
{

/// Where a terrain's material has the maps. "Shaders/Terrain/Grid.glsl" finds each on the unit of that number.
enum TerrainSlot : int32_t
{
    TERRAINSLOT_HOLES = 3,
    TERRAINSLOT_HEIGHTS = 4,
    TERRAINSLOT_NORMALS = 5,
    TERRAINSLOT_LAYERS = 6,
    TERRAINSLOT_WEIGHTS = 7,
    TERRAINSLOT_SPARE_NORMALS = 8, // no shader of the engine reads it
};

}

namespace Corvane::Render
{

/// 256 of these follow a terrain's node record.
struct TerrainLayerRecord
{
    uint32_t material = 0;
    float texturescale = 1;
    uint32_t unused = 0;
    uint32_t mapping = 0;
};

static_assert(sizeof(TerrainLayerRecord) == 16 && offsetof(TerrainLayerRecord, mapping) == 12);

}
