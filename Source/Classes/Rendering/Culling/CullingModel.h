#pragma once

#include "Rendering/Culling/CullingNode.h"

namespace Corvane::Culling
{

/// The twin of whatever has meshes. For each view it chooses a level of detail and lists that level's surfaces.
class CullingModel : public CullingNode
{
public:
    // Commands.
    void AddSurface(const std::shared_ptr<CullingSurface>& surface, int lod);
    void ClearLod(int lod);
    void ClearSurfaces(); ///< leaves one empty level
    void SetLodDistances(const Vec3& distances) { lodDistances = { distances.x, distances.y, distances.z }; }

    void Collect(View& view, bool testfrustum) override;
    void Register(CellRegistrations& registrations) override;

    float GetScreenSize(const CullingCamera& camera) const; ///< its radius in pixels, as of that camera's last cull

private:
    using Level = std::vector<std::shared_ptr<CullingSurface>>;

    bool IsStill(const Level& level) const;
    uint64_t GetShapeNumber(const Level& level, uint32_t layers) const; ///< of what is in one of the layers
    size_t ChooseLod(const View& view) const;
    void CollectSurfaces(View& view) const;
    float GetSortDepth(const CullingCamera& camera) const;

    std::vector<Level> lods = std::vector<Level>(1);
    std::array<float, 3> lodDistances = { 16, 32, 64 }; // beyond which levels 1, 2 and 3 are used, at zoom 1
};

}
