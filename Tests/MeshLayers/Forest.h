/*
 * Shared ground for the mesh layer tests: places to put a terrain, a hilly terrain, a simple tree
 * and plain loops over a layer's cells. The loops ask about one cell at a time, so tests can hold
 * the layer's own queries against them.
 */
#pragma once

#include "Models/Primitives.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/World.h"

#include <functional>

namespace Corvane
{

/// A place for a terrain.
struct Site
{
    const char* name;
    Vec3 position, rotation, scale;

    void Take(Entity& terrain) const
    {
        terrain.SetPosition(position);
        terrain.SetRotation(rotation);
        terrain.SetScale(scale);
    }
};

// Tests pick the second entry by its index, so the order matters. The negative x scale of the last
// one mirrors the terrain.
inline const Site SITES[] = {
    { "plain", Vec3(0), Vec3(0), Vec3(1) },
    { "moved, turned and scaled", Vec3(30, 5, -20), Vec3(0, 40, 0), Vec3(2, 1.5f, 1.25f) },
    { "mirrored", Vec3(-7, 0, 3), Vec3(0, -110, 0), Vec3(-1, 1, 1) },
};

inline std::shared_ptr<Terrain> CreateHills(const std::shared_ptr<World>& world, float height, int size = 64)
{
    const auto terrain = CreateTerrain(world, size);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) terrain->SetHeight(x, y, height * std::sin(x * 0.13f) * std::cos(y * 0.09f));
    return terrain;
}

/// A box that stands on its origin.
inline std::shared_ptr<Model> CreatePillar(float width, float height)
{
    const auto pillar = CreateBox(nullptr, width, height, width);
    pillar->SetPosition(0, height / 2, 0);
    return pillar;
}

// Lists cells by x, then z. Tests compare whole vectors with query results, so this order must
// stay the same as theirs.
inline std::vector<iVec2> FindCells(const MeshLayer& layer, const std::function<bool(int x, int z)>& matches)
{
    std::vector<iVec2> cells;
    for (int x = 0; x < layer.GetInstanceCounts().x; ++x)
        for (int z = 0; z < layer.GetInstanceCounts().y; ++z)
            if (matches(x, z)) cells.emplace_back(x, z);
    return cells;
}

inline std::vector<iVec2> FindVisible(const MeshLayer& layer)
{
    return FindCells(layer, [&](int x, int z) { return layer.GetInstanceVisible(x, z); });
}

/// In the world, so high up an unscaled instance.
inline Vec3 GetPoint(const MeshLayer& layer, const iVec2& cell, float height)
{
    // Applied from right to left: the instance matrix first, then the layer's frame.
    return layer.GetFrame() * layer.GetInstanceMatrix(cell.x, cell.y) * Vec3(0, height, 0);
}

}
