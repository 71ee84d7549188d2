#pragma once

#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/TriangleSource.h"
#include "Rendering/InstanceGrid.h"

namespace Corvane
{
class Pixmap;
}

namespace Corvane::Physics
{

class HeightField;

/// What is solid of one variation of a mesh layer.
struct PhysicsMeshSubLayer
{
    std::shared_ptr<PhysicsShape> shape; // none: it is not solid
    Mat4 matrix;                         // of the shape within an instance
    int collisionType = COLLISION_NONE;
    MeshLayerAlignment mode{};
};

/// All instances of a mesh layer as one static body, which works out the few near another body when it is asked.
///
///     manager->Post(layer, &PhysicsMeshLayer::SetMask, bits);
///     manager->Post(layer, &PhysicsMeshLayer::Rebuild);
///
/// Bodies meet the faces of the instances' shapes, characters the shapes themselves.
class PhysicsMeshLayer : public PhysicsNode
{
public:
    // Commands. Each row of them ends in `Rebuild`; after a few bits `ShapeChanged` is enough. The maps are
    // copies that nobody changes.
    void SetGround(InstanceGrid grid, std::shared_ptr<const HeightField> heights, const Mat4& terrainmatrix);
    void SetSubLayers(std::vector<PhysicsMeshSubLayer> sublayers, std::shared_ptr<const Pixmap> variationmap);
    void SetMask(std::shared_ptr<const Pixmap> bits) { mask = std::move(bits); }
    void Rebuild(); ///< wakes what rests on it, and ends the contacts with instances as they were

    bool CanCollide(int type) const;
    Mat4 GetInstanceMatrix(int x, int z) const; ///< in the layer's frame, of a cell on the grid
    void CollectObstacles(const Aabb& box, const PhysicsNode& character, std::vector<Obstacle>& obstacles) override;

private:
    class Source;

    struct Variation : PhysicsMeshSubLayer
    {
        std::vector<std::array<Vec3, 3>> triangles; // of its shape, in the space of an instance
        Aabb bounds;                                // of those
    };

    std::optional<int> DecideResponse(int type) const override;
    const Variation& GetVariation(int x, int z) const;
    Aabb GetBounds() const;
    void FindTriangles(const Aabb& box, const PhysicsNode* other, const TriangleSource::Visitor& visit) const;

    template<class Visit>
    void ForEachInstance(const Aabb& box, const PhysicsNode* other, Visit visit) const;

    InstanceGrid grid;
    std::shared_ptr<const HeightField> heights;
    std::vector<Variation> variations;
    std::shared_ptr<const Pixmap> variationMap, mask;
    float extent = 0; // of the variations' bounds from an unscaled instance's position
    Mat4 mirroring;   // from the layer's frame into the body's space, which cannot mirror
    bool placed = false;
};

}
