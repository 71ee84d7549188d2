#include "Physics/Simulation/PhysicsMeshLayer.h"

#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"
#include "Physics/HeightField.h"
#include "Physics/Simulation/Bullet.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Physics/Simulation/ShapeGeometry.h"

namespace Corvane::Physics
{

namespace
{

constexpr MeshLayerAlignment UNANNOUNCED{ 1 }; // such a variation is solid only for types that another one lets near

std::span<const uint8_t> GetBytes(const Pixmap& map)
{
    return { reinterpret_cast<const uint8_t*>(map.pixels->Data()), map.pixels->GetSize() };
}

Aabb Carry(const Aabb& box, const Mat4& matrix)
{
    const auto span = [](const Vec4& axis) { return Max(axis.xyz(), -axis.xyz()); };
    const Vec3 half = (span(matrix.i) * box.size.x + span(matrix.j) * box.size.y + span(matrix.k) * box.size.z) / 2;
    const Vec3 center = matrix * box.center;
    return { center - half, center + half };
}

bool Overlaps(const Aabb& box, const Vec3& low, const Vec3& high)
{
    return low.x <= box.max.x && low.y <= box.max.y && low.z <= box.max.z && high.x >= box.min.x &&
           high.y >= box.min.y && high.z >= box.min.z;
}

}

/// Only the layer's own body has it, so it is never asked once the layer is gone.
class PhysicsMeshLayer::Source : public TriangleSource
{
public:
    explicit Source(const PhysicsMeshLayer& layer) : layer(layer) {}

    Aabb GetBounds() const override { return layer.GetBounds(); }
    void FindTriangles(const Aabb& box, const PhysicsNode* other, const Visitor& visit) const override
    {
        layer.FindTriangles(box, other, visit);
    }

private:
    const PhysicsMeshLayer& layer;
};

void PhysicsMeshLayer::SetGround(InstanceGrid cells, std::shared_ptr<const HeightField> field,
                                 const Mat4& terrainmatrix)
{
    grid = std::move(cells);
    heights = std::move(field);
    const Mat4 frame = InstanceGrid::GetFrame(terrainmatrix);
    placed = IsFinite(frame);
    if (!placed) return;
    const Pose pose(frame);
    mirroring = Mat4(Vec3(), Vec3(), pose.scale);
    SetMatrix(pose.rigid, Vec3(1));
}

void PhysicsMeshLayer::SetSubLayers(std::vector<PhysicsMeshSubLayer> sublayers, std::shared_ptr<const Pixmap> map)
{
    variationMap = std::move(map);
    variations.clear();
    extent = 0;
    for (const PhysicsMeshSubLayer& sublayer : sublayers)
    {
        Variation& variation = variations.emplace_back(Variation{ sublayer, {}, {} });
        if (!sublayer.shape) continue;
        std::vector<Vec3> points;
        for (const Polygon& face : TransformPolygons(sublayer.shape->GetFaces(), sublayer.matrix))
        {
            if (!std::ranges::all_of(face, IsUsable)) continue;
            ForEachTriangle(face, [&](const auto& corners) { variation.triangles.push_back(corners); });
            points.insert(points.end(), face.begin(), face.end());
        }
        variation.bounds = Physics::GetBounds(points).value_or(Aabb());
        extent = std::max(extent, variation.bounds.center.Length() + variation.bounds.radius);
    }
}

void PhysicsMeshLayer::Rebuild()
{
    const auto hasfaces = [](const Variation& variation) { return !variation.triangles.empty(); };
    std::shared_ptr<PhysicsShape> surface;
    if (placed && heights && mask && std::ranges::any_of(variations, hasfaces) && IsUsable(GetBounds().size))
    {
        surface = std::make_shared<PhysicsShape>(COLLIDER_MESH);
        surface->source = std::make_shared<Source>(*this);
    }
    if (surface || shape) SetShape(std::move(surface));
}

bool PhysicsMeshLayer::CanCollide(int type) const
{
    const auto responds = [&](const Variation& variation)
    { return variation.mode != UNANNOUNCED && world->GetCollisionResponse(type, variation.collisionType) != 0; };
    return world && shape && std::ranges::any_of(variations, responds);
}

std::optional<int> PhysicsMeshLayer::DecideResponse(int type) const
{
    return CanCollide(type) ? COLLISION_COLLIDE : 0;
}

const PhysicsMeshLayer::Variation& PhysicsMeshLayer::GetVariation(int x, int z) const
{
    constexpr int PERIOD = InstanceGrid::VARIATION_PERIOD;
    const size_t index = variationMap ? GetBytes(*variationMap)[z % PERIOD * PERIOD + x % PERIOD] : 0;
    return variations[std::min(index, variations.size() - 1)];
}

Mat4 PhysicsMeshLayer::GetInstanceMatrix(int x, int z) const
{
    if (!heights || variations.empty()) return {};
    return grid.GetMatrix(x, z, GetVariation(x, z).mode == InstanceGrid::LEANING,
                          [this](int column, int row) { return heights->GetElevation(column, row); });
}

Aabb PhysicsMeshLayer::GetBounds() const
{
    const Aabb ground = heights->GetBounds(grid.scale);
    const Vec2 first = grid.GetOrigin(), last = first + Vec2(grid.counts.x, grid.counts.y) * grid.spacing;
    const float margin = extent * grid.GetLargestScale() + grid.GetLargestOffset();
    return Carry({ Vec3(first.x, ground.min.y, first.y) - margin, Vec3(last.x, ground.max.y, last.y) + margin },
                 mirroring);
}

/// Those whose bounds reach into a box of the body's space, with their matrices in that space and their responses.
template<class Visit>
void PhysicsMeshLayer::ForEachInstance(const Aabb& box, const PhysicsNode* other, Visit visit) const
{
    const Aabb area = Carry(box, mirroring);
    const Vec2 reach(extent * grid.GetLargestScale());
    const auto visitcell = [&](int x, int z)
    {
        if (!InstanceGrid::IsPlanted(GetBytes(*mask), mask->size.x, x, z)) return;
        const Variation& variation = GetVariation(x, z);
        const int response =
            other ? world->GetCollisionResponse(other->collisiontype, variation.collisionType) : COLLISION_COLLIDE;
        if (variation.triangles.empty() || response == 0) return;
        const Mat4 instance = mirroring * GetInstanceMatrix(x, z);
        const Aabb bounds = Carry(variation.bounds, instance);
        if (Overlaps(box, bounds.min, bounds.max)) visit(variation, instance, response);
    };
    grid.GetCells(Vec2(area.min.x, area.min.z) - reach, Vec2(area.max.x, area.max.z) + reach).ForEach(visitcell);
}

void PhysicsMeshLayer::FindTriangles(const Aabb& box, const PhysicsNode* other,
                                     const TriangleSource::Visitor& visit) const
{
    const auto visitfaces = [&](const Variation& variation, const Mat4& instance, int response)
    {
        if (response != COLLISION_COLLIDE) return;
        const Aabb near = Carry(box, instance.Inverse());
        for (const auto& [a, b, c] : variation.triangles)
            if (Overlaps(near, Min(Min(a, b), c), Max(Max(a, b), c)))
                visit({ instance * a, instance * b, instance * c }, 0);
    };
    ForEachInstance(box, other, visitfaces);
}

void PhysicsMeshLayer::CollectObstacles(const Aabb& box, const PhysicsNode& character, std::vector<Obstacle>& obstacles)
{
    if (GetResponse(character) == 0) return;
    const btTransform place = Translation(-ToBullet(character.GetOrigin())) * GetPlace();
    const auto collect = [&](const Variation& variation, const Mat4& instance, int response)
    {
        const Pose pose(instance * variation.matrix);
        obstacles.push_back({ this, variation.shape->GetCollision(pose.scale), ToMat4(place * ToBullet(pose.rigid)),
                              response == COLLISION_DETECT ? COLLISION_DETECT : COLLISION_COLLIDE });
    };
    ForEachInstance(Carry(box, matrix.Inverse()), &character, collect);
}

}
