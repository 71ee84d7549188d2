/*
 * Helpers that the terrain tests share: they shape a ground from a function of its sample
 * coordinates, make materials of a plain colour and compare pixmaps byte by byte.
 */
#pragma once

#include "Graphics/Materials/Material.h"
#include "Terrain/TerrainGround.h"

namespace Corvane
{

inline std::shared_ptr<Terrain> AsTerrain(const std::shared_ptr<Entity>& entity)
{
    return std::dynamic_pointer_cast<Terrain>(entity);
}

inline void Sculpt(Terrain& terrain, const std::function<float(float x, float y)>& height)
{
    for (int y = 0; y < terrain.resolution.y; ++y)
        for (int x = 0; x < terrain.resolution.x; ++x) terrain.SetHeight(x, y, height(x, y));
}

inline float RollingHills(float x, float y)
{
    return 6 * std::sin(x / 9) * std::cos(y / 7) + std::sin(x * 0.9f + y * 1.3f);
}

inline std::shared_ptr<Material> CreatePaint(const Vec3& color)
{
    const auto material = CreateMaterial();
    material->SetColor(color.x, color.y, color.z);
    return material;
}

inline bool AreEqual(const std::shared_ptr<Pixmap>& a, const std::shared_ptr<Pixmap>& b)
{
    /* The spans point into the pixmaps' own buffers, so this may run only after both pointers have
       proved to be set. Different sizes count as unequal. */
    const auto bytes = [](const Pixmap& map) { return std::span(map.pixels->Data(), map.pixels->GetSize()); };
    return a && b && std::ranges::equal(bytes(*a), bytes(*b));
}

}
