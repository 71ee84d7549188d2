#pragma once

#include "Models/Model.h"

namespace Corvane
{

/// Draws 64 x 64 cells of a terrain. Its meshes are flat and shared: the shaders raise them. So it has no use apart
/// from its terrain, and stays out of what is done to all kids: it takes no material, and is neither picked, merged
/// nor copied.
class TerrainTile final : public Model
{
public:
    /// For the meshes, see `CreateTerrainPatches`.
    void Initialize(const std::shared_ptr<Entity>& terrain, const std::vector<std::shared_ptr<Mesh>>& patches,
                    const iVec2& cell, const iVec2& resolution);
    void SetHeightRange(const Vec2& range); ///< the lowest and the highest
    void SetRelief(float reach);            ///< how far tessellation may move it, in the world

    void UpdateBounds(int flags = BOUNDS_ALL) override;
    void SetMaterial(std::shared_ptr<Material>, bool) override {}
    void RecurseKids(std::shared_ptr<Object>) override {}
    bool Pick(const Vec3&, const Vec3&, PickInfo&, float, bool, bool, PickFilter, std::shared_ptr<Object>) override
    {
        return false;
    }
    std::shared_ptr<Entity> Copy(std::shared_ptr<World>, bool, bool) override { return nullptr; }
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World>, bool, bool) override { return nullptr; }

private:
    Vec2 heights;
    float relief = 0;
};

/// For each level of detail a grid of quads, drawn with tessellation, and a patch of triangles, drawn without.
std::vector<std::shared_ptr<Mesh>> CreateTerrainPatches(const std::shared_ptr<Material>& material);

}
