#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Vectors/iVec2.h"

namespace Corvane::Navigation
{

/// What a navigation mesh is made with, and the measures that follow from it. Lengths are in the mesh's space.
struct NavSettings
{
    static constexpr int MAX_TILES = 1 << 20;
    static constexpr int MAX_CELLS = 4096; // along a tile with its border

    bool IsValid() const;

    Aabb GetRegion() const; ///< centred on the origin
    Aabb GetTileBounds(int x, int y) const;
    float GetTileWidth() const { return tileresolution * voxelsize; }
    float GetCellHeight() const { return static_cast<float>(tileresolution / 128.0 * voxelsize); }
    int GetRadiusCells() const;
    int GetBorderCells() const { return GetRadiusCells() + 3; }

    /// The box, grown sideways by the distance over which geometry bears on what is walkable.
    Aabb GrowByReach(const Aabb& box) const;

    float height = 0;       // of the region
    iVec2 tilecount;        // along x and z
    int tileresolution = 0; // cells along a tile
    float voxelsize = 0;    // the width of a cell
    float agentradius = 0, agentheight = 0;
    float stepheight = 0;
    float maxslope = 0; // degrees; what is this steep is not walkable
};

}
