#include "Navigation/NavSettings.h"

#include <algorithm>
#include <cmath>

namespace Corvane::Navigation
{

bool NavSettings::IsValid() const
{
    for (const float value : { height, voxelsize, agentradius, agentheight, stepheight, maxslope })
        if (!std::isfinite(value)) return false;
    if (height <= 0 || voxelsize <= 0 || tileresolution < 1 || tilecount.x < 1 || tilecount.y < 1) return false;
    if (agentradius < 0 || agentheight < 0 || stepheight < 0) return false;
    if (int64_t{ tilecount.x } * tilecount.y > MAX_TILES) return false;
    if (tileresolution + 2.0 * GetBorderCells() > MAX_CELLS) return false;
    return std::isnormal(GetCellHeight()) && std::isfinite(GetTileWidth() * std::max(tilecount.x, tilecount.y));
}

Aabb NavSettings::GetRegion() const
{
    const Vec3 half = Vec3(tilecount.x * GetTileWidth(), height, tilecount.y * GetTileWidth()) * 0.5f;
    return { -half, half };
}

Aabb NavSettings::GetTileBounds(int x, int y) const
{
    const auto edge = [this](int index, int count) { return (index - 0.5f * count) * GetTileWidth(); };
    return { Vec3(edge(x, tilecount.x), -height / 2, edge(y, tilecount.y)),
             Vec3(edge(x + 1, tilecount.x), height / 2, edge(y + 1, tilecount.y)) };
}

int NavSettings::GetRadiusCells() const
{
    return static_cast<int>(std::min<float>(std::ceil(agentradius / voxelsize), MAX_CELLS));
}

Aabb NavSettings::GrowByReach(const Aabb& box) const
{
    // Where the ground ends, one cell is lost as a ledge and the radius after it. With less, tiles would not join.
    const float reach = std::max(2 * agentradius, (GetRadiusCells() + 1) * voxelsize);
    const Vec3 margin(reach, 0, reach);
    return { box.min - margin, box.max + margin };
}

}
