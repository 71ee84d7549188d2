#include "Physics/Simulation/Solid.h"

#include "Math/Math.h"
#include "Physics/HeightField.h"
#include "Physics/Simulation/BroadPhase.h"
#include "Physics/Simulation/ShapeGeometry.h"

#include <BulletCollision/CollisionShapes/btScaledBvhTriangleMeshShape.h>

#include <algorithm>

namespace Corvane::Physics
{

namespace
{

constexpr float MARGIN = 0.01f;          // by which Bullet rounds edges off
constexpr size_t MOST_SKIN_FACES = 1024; // each is looked at in every step of a contact

float GetSmallest(const btVector3& v)
{
    return v[v.minAxis()];
}

btMatrix3x3 Outer(const btVector3& a, const btVector3& b)
{
    return { b * a.x(), b * a.y(), b * a.z() };
}

/// The inertia of a mass of 1 at a point.
btMatrix3x3 GetPointInertia(const btVector3& point)
{
    return btMatrix3x3::getIdentity() * point.length2() - Outer(point, point);
}

/// The axes about which a body turns without wobbling, and its inertia about each.
btMatrix3x3 FindAxes(btMatrix3x3 tensor, btVector3& inertia)
{
    const float trace = tensor[0][0] + tensor[1][1] + tensor[2][2];
    const float skew = std::abs(tensor[0][1]) + std::abs(tensor[0][2]) + std::abs(tensor[1][2]);
    btMatrix3x3 axes = btMatrix3x3::getIdentity();
    if (skew > 1e-4f * trace) tensor.diagonalize(axes, 1e-6f, 20);
    inertia = { tensor[0][0], tensor[1][1], tensor[2][2] };
    return axes;
}

void WeighBox(Part& part, const btVector3& size)
{
    const btVector3 square = size * size;
    part.volume = size.x() * size.y() * size.z();
    part.inertia = btVector3(square.y() + square.z(), square.x() + square.z(), square.x() + square.y()) / 12;
}

void WeighRound(Part& part, float volume, float upright, float across)
{
    part.volume = volume;
    part.inertia = { across, upright, across };
}

void SetSkin(Part& part, const std::vector<Polygon>& faces, const Vec3& scale = Vec3(1))
{
    size_t count = 0; // each scale has its own, so they are not to waste any
    for (const Polygon& face : faces) count += std::max<size_t>(face.size(), 2) - 2;
    part.skin.reserve(count);
    const bool mirrored = scale.x * scale.y * scale.z < 0;
    const auto add = [&](const std::array<Vec3, 3>& corners)
    {
        const auto& [a, b, c] = corners;
        part.skin.push_back({ a * scale, (mirrored ? c : b) * scale, (mirrored ? b : c) * scale });
    };
    for (const Polygon& face : faces) ForEachTriangle(face, add);
}

void BuildCapsule(Part& part, float r, float height)
{
    const float length = std::max(height - 2 * r, 0.f), tube = length, caps = r * 4 / 3; // volumes, in discs
    const float upright = (tube / 2 + caps * 0.4f) * r * r;
    const float across =
        tube * (r * r / 4 + length * length / 12) + caps * (0.4f * r * r + length * length / 4 + 0.375f * r * length);
    part.shape = std::make_unique<btCapsuleShape>(r, length);
    WeighRound(part, SIMD_PI * r * r * (tube + caps), upright / (tube + caps), across / (tube + caps));
}

std::shared_ptr<Part> BuildPrimitive(const Primitive& primitive)
{
    auto part = std::make_shared<Part>();
    const btVector3 size = ToBullet(primitive.size);
    const float r = size.x() / 2, h = size.y(), margin = std::min(MARGIN, GetSmallest(size) / 10);
    part->place = ToBullet(primitive.place);
    part->innerradius = GetSmallest(size) / 2;
    switch (primitive.kind)
    {
    case COLLIDER_BOX:
        part->shape = std::make_unique<btBoxShape>(size / 2);
        part->shape->setMargin(margin);
        WeighBox(*part, size);
        SetSkin(*part, Primitive{ COLLIDER_BOX, primitive.size, {} }.GetFaces());
        break;
    case COLLIDER_SPHERE:
        part->shape = std::make_unique<btSphereShape>(r);
        WeighRound(*part, SIMD_PI * r * r * r * 4 / 3, 0.4f * r * r, 0.4f * r * r);
        break;
    case COLLIDER_CAPSULE: BuildCapsule(*part, r, h); break;
    case COLLIDER_CONE:
        part->shape = std::make_unique<btConeShape>(r - margin, h - 2 * margin); // its margin lies outside
        part->shape->setMargin(margin);
        part->center = { 0, -h / 4, 0 };
        part->innerradius = std::min(h / 4, 0.75f * h * r / std::hypot(r, h));
        WeighRound(*part, SIMD_PI * r * r * h / 3, 0.3f * r * r, 0.15f * r * r + 0.0375f * h * h);
        break;
    default: // a chamfer cylinder is a cylinder that is all margin
        part->shape = std::make_unique<btCylinderShape>(size / 2);
        part->shape->setMargin(primitive.kind == COLLIDER_CYLINDER ? margin : h / 2);
        WeighRound(*part, SIMD_PI * r * r * h, r * r / 2, r * r / 4 + h * h / 12);
    }
    return part;
}

/// Sums the tetrahedra between the skin and the middle of its box, in units of the box's radius.
void WeighHull(Part& part, const Aabb& bounds)
{
    const float unit = std::max(bounds.radius, 0.001f);
    float volume = 0;
    btVector3 center(0, 0, 0);
    btMatrix3x3 spread = btMatrix3x3::getIdentity() * 0;
    for (const auto& triangle : part.skin)
    {
        const auto corner = [&](int n) { return ToBullet(triangle[n] - bounds.center) / unit; };
        const btVector3 a = corner(0), b = corner(1), c = corner(2), sum = a + b + c;
        const float share = a.triple(b, c) / 6;
        volume += share;
        center += sum * share / 4;
        spread += (Outer(a, a) + Outer(b, b) + Outer(c, c) + Outer(sum, sum)) * (share / 20);
    }
    part.place = Translation(ToBullet(bounds.center));
    if (volume < 1e-4f) return WeighBox(part, ToBullet(Max(bounds.size, Vec3(unit / 100)))); // it is flat

    center /= volume;
    spread = spread * (1 / volume) - Outer(center, center);
    const btMatrix3x3 tensor = btMatrix3x3::getIdentity() * (spread[0][0] + spread[1][1] + spread[2][2]) - spread;
    part.place = btTransform(FindAxes(tensor, part.inertia), part.place.getOrigin() + center * unit);
    part.inertia *= unit * unit;
    part.volume = volume * unit * unit * unit;
}

/// Of the sphere around a point that stays inside. The skin surrounds the origin.
float FindInnerRadius(const std::vector<std::array<Vec3, 3>>& skin, const Vec3& point = {})
{
    float radius = skin.empty() ? 0 : BT_LARGE_FLOAT;
    for (const auto& [a, b, c] : skin)
        if (const Vec3 normal = (b - a).Cross(c - a).Normalize(); normal != Vec3())
            radius = std::min(radius, std::abs(normal.Dot(a)) - normal.Dot(point) * (normal.Dot(a) < 0 ? -1 : 1));
    return radius < BT_LARGE_FLOAT ? radius : 0;
}

std::shared_ptr<Part> BuildHull(const PhysicsShape& shape, const Vec3& scale)
{
    std::vector<Vec3> points = shape.points;
    for (Vec3& point : points) point = point * scale;
    if (points.empty() || !std::ranges::all_of(points, IsUsable)) return nullptr;
    const Aabb bounds = *GetBounds(points);

    auto part = std::make_shared<Part>();
    SetSkin(*part, shape.polygons, scale);
    WeighHull(*part, bounds);
    for (auto& triangle : part->skin)
        for (Vec3& corner : triangle) corner = ToVec3(part->place.invXform(ToBullet(corner)));

    // A hull's margin lies outside, so the points move in by as much. What is all margin has no faces that others could
    // lie on, so a thin one gets less. A flat one needs it for its thickness.
    constexpr float FLAT = 0.001f;
    const float inner = FindInnerRadius(part->skin), usual = std::clamp(bounds.radius / 10, 0.0001f, MARGIN);
    const float margin = inner > FLAT ? std::min(inner / 2, usual) : usual;
    const Vec3 shrink = Max(bounds.size - 2 * margin, Vec3()) / Max(bounds.size, Vec3(margin));
    auto hull = std::make_unique<btConvexHullShape>();
    for (const Vec3& point : points)
        hull->addPoint(part->place.invXform(ToBullet(bounds.center + (point - bounds.center) * shrink)), false);
    hull->setMargin(margin);
    hull->recalcLocalAabb();
    part->shape = std::move(hull);
    part->innerradius = std::max(inner, margin);
    if (part->skin.size() > MOST_SKIN_FACES) part->skin.clear(), part->skin.shrink_to_fit();
    return part;
}

/// Shows a `TriangleSource` to Bullet.
class SourceShape : public btConcaveShape
{
public:
    explicit SourceShape(std::shared_ptr<const TriangleSource> source) : source(std::move(source))
    {
        m_shapeType = FAST_CONCAVE_MESH_PROXYTYPE; // CUSTOM_CONCAVE_SHAPE_TYPE is taken for a distance field
    }

    void getAabb(const btTransform& place, btVector3& low, btVector3& high) const override
    {
        const Aabb bounds = source->GetBounds();
        btTransformAabb(ToBullet(bounds.min), ToBullet(bounds.max), 0, place, low, high);
    }

    void processAllTriangles(btTriangleCallback* callback, const btVector3& low, const btVector3& high) const override
    {
        const auto visit = [&](const std::array<Vec3, 3>& triangle, int attribute)
        {
            btVector3 corners[] = { ToBullet(triangle[0]), ToBullet(triangle[1]), ToBullet(triangle[2]) };
            callback->processTriangle(corners, 0, attribute);
        };
        source->FindTriangles(Aabb(ToVec3(low), ToVec3(high)), TestedNode::Get(), visit);
    }

    void setLocalScaling(const btVector3&) override {}
    const btVector3& getLocalScaling() const override { return unscaled; }
    void calculateLocalInertia(btScalar, btVector3& inertia) const override { inertia.setZero(); }
    const char* getName() const override { return "TriangleSource"; }

private:
    const std::shared_ptr<const TriangleSource> source;
    const btVector3 unscaled{ 1, 1, 1 };
};

class ScaledField : public TriangleSource
{
public:
    ScaledField(std::shared_ptr<const HeightField> field, const Vec3& scale) : field(std::move(field)), scale(scale) {}

    Aabb GetBounds() const override { return field->GetBounds(scale); }
    void FindTriangles(const Aabb& box, const PhysicsNode*, const Visitor& visit) const override
    {
        field->FindTriangles(box, scale, visit);
    }

private:
    const std::shared_ptr<const HeightField> field;
    const Vec3 scale;
};

/// All scales of a mesh share its triangles, and the tree that finds them.
std::shared_ptr<Part> ScaleMesh(const Solid& unscaled, const Vec3& scale)
{
    if (unscaled.parts.empty() || scale.x == 0 || scale.y == 0 || scale.z == 0) return nullptr;
    auto part = std::make_shared<Part>();
    part->unscaled = unscaled.parts[0];
    part->shape = std::make_unique<btScaledBvhTriangleMeshShape>(
        static_cast<btBvhTriangleMeshShape*>(part->unscaled->shape.get()), ToBullet(scale));
    return part;
}

std::shared_ptr<Part> BuildMesh(const std::vector<Polygon>& polygons)
{
    auto part = std::make_shared<Part>();
    auto mesh = std::make_unique<btTriangleMesh>(true, false);
    for (size_t index = 0; index < polygons.size(); ++index)
    {
        const auto add = [&](const std::array<Vec3, 3>& corners)
        {
            const auto& [a, b, c] = corners;
            if (!IsUsable(a) || !IsUsable(b) || !IsUsable(c) || (b - a).Cross(c - a).Length() < 1e-9f) return;
            mesh->addTriangle(ToBullet(a), ToBullet(b), ToBullet(c));
            part->polygons.push_back(static_cast<int>(index));
        };
        ForEachTriangle(polygons[index], add);
    }
    if (part->polygons.empty()) return nullptr;
    const bool packed = part->polygons.size() < size_t(1) << (31 - MAX_NUM_PARTS_IN_BITS);
    part->shape = std::make_unique<btBvhTriangleMeshShape>(mesh.get(), packed);
    part->triangles = std::move(mesh);
    return part;
}

std::shared_ptr<Part> BuildSource(std::shared_ptr<const TriangleSource> source)
{
    auto part = std::make_shared<Part>();
    part->shape = std::make_unique<SourceShape>(std::move(source));
    return part;
}

std::shared_ptr<Part> BuildPart(PhysicsShape& shape, const Vec3& scale)
{
    if (const std::optional<Primitive> primitive = Primitive::Of(shape, scale)) return BuildPrimitive(*primitive);
    if (shape.kind == COLLIDER_CONVEXHULL) return BuildHull(shape, scale);
    if (shape.source) return BuildSource(shape.source);
    if (shape.kind == COLLIDER_MESH)
        return scale == Vec3(1) ? BuildMesh(shape.polygons) : ScaleMesh(*shape.GetCollision(Vec3(1)), scale);
    if (!shape.heightfield || scale.x == 0 || scale.z == 0) return nullptr;
    auto ground = BuildSource(std::make_shared<ScaledField>(shape.heightfield, scale));
    ground->isground = true;
    return ground;
}

}

Solid::Parts BuildParts(PhysicsShape& shape, const Vec3& scale)
{
    Solid::Parts parts;
    if (auto part = BuildPart(shape, scale))
    {
        part->shape->setUserPointer(part.get());
        parts.push_back(std::move(part));
    }
    for (const std::shared_ptr<PhysicsShape>& member : shape.parts)
    {
        const std::shared_ptr<const Solid> solid = member->GetCollision(scale);
        parts.insert(parts.end(), solid->parts.begin(), solid->parts.end());
    }
    return parts;
}

Solid BuildSphere(float radius)
{
    return Solid({ BuildPrimitive({ COLLIDER_SPHERE, Vec3(2 * radius), {} }) });
}

namespace
{

/// Bullet counts their margin twice, and would find all that the part itself touches in their box.
struct Balls : btMultiSphereShape
{
    using btMultiSphereShape::btMultiSphereShape;

    void getAabb(const btTransform& place, btVector3& low, btVector3& high) const override
    {
        getNonvirtualAabb(place, low, high, 0);
    }
};

/// From one end of a convex part to the other, with round edges. Nothing of a compact one, which has no ends.
std::optional<Solid> BuildSpan(const Part& part)
{
    const auto& shape = static_cast<const btConvexShape&>(*part.shape);
    const float radius = part.innerradius;
    const int kind = shape.getShapeType();
    const bool tapers = kind == CONE_SHAPE_PROXYTYPE || kind == CONVEX_HULL_SHAPE_PROXYTYPE; // it would stick out
    const auto fits = [&](const btVector3& ball)
    { return !tapers || FindInnerRadius(part.skin, ToVec3(ball)) > radius * 0.99f; };
    std::vector<btVector3> balls{ part.center };
    for (int n = 0; n < 8; ++n)
    {
        const btVector3 corner(n & 1 ? 1 : -1, n & 2 ? 1 : -1, n & 4 ? 1 : -1);
        btVector3 way = shape.localGetSupportingVertex(corner) - part.center;
        for (int axis = 0; axis < 3; ++axis) way[axis] -= std::clamp<btScalar>(way[axis], -radius, radius);
        if (way.length() > radius / 100 && fits(part.center + way)) balls.push_back(part.center + way);
    }
    if (balls.size() == 1) return std::nullopt;
    const std::vector<btScalar> radii(balls.size(), radius / 2);
    auto span = std::make_shared<Part>();
    span->shape = std::make_unique<Balls>(balls.data(), radii.data(), static_cast<int>(balls.size()));
    span->shape->setMargin(radius / 2);
    span->place = part.place;
    return Solid({ span });
}

}

const Kernel& Part::GetKernel() const
{
    std::call_once(haskernel, [&] { kernel.reset(new Kernel{ BuildSphere(innerradius / 2), BuildSpan(*this) }); });
    return *kernel;
}

Solid::Solid(Parts list) : parts(std::move(list))
{
    FindCore();
    if (core && !hastriangles) FindFrame();
    Assemble();
    btVector3 center;
    shape->getBoundingSphere(center, radius);
}

Solid::Solid(Parts list, const btVector3& center, const btVector3& moments) : Solid(std::move(list))
{
    const btMatrix3x3 axes = frame.getBasis(), own = axes.scaled(inertia).timesTranspose(axes);
    frame.setOrigin(center);
    if (!moments.isZero())
    {
        frame.setBasis(btMatrix3x3::getIdentity());
        for (int n = 0; n < 3; ++n) inertia[n] = moments[n] > 0 ? moments[n] : own[n][n];
    }
    Assemble();
}

/// Those of many, by their tree. In their own order, as the first of several counts.
std::vector<int> Solid::FindPartsAround(const btVector3& low, const btVector3& high, const btTransform& pose) const
{
    struct Finder : btDbvt::ICollide
    {
        void Process(const btDbvtNode* leaf) override { found.push_back(leaf->dataAsInt); }
        std::vector<int> found;
    } finder;
    constexpr float ROUNDING = 0.05f;
    btVector3 ownlow, ownhigh;
    btTransformAabb(low, high, ROUNDING, (pose * frame).inverse(), ownlow, ownhigh);
    const btDbvt& tree = *static_cast<const btCompoundShape&>(*shape).getDynamicAabbTree();
    tree.collideTV(tree.m_root, btDbvtVolume::FromMM(ownlow, ownhigh), finder);
    std::ranges::sort(finder.found);
    return finder.found;
}

void Solid::FindCore()
{
    for (const auto& part : parts)
    {
        if (!part->shape->isConvex())
            hastriangles = true;
        else if (!core || part->innerradius > core->innerradius)
            core = part.get();
    }
}

void Solid::Assemble()
{
    if (parts.size() == 1 && parts[0]->place == frame)
    {
        shape = parts[0]->shape.get();
        return;
    }

    auto compound = std::make_unique<btCompoundShape>(true, static_cast<int>(parts.size()));
    for (const auto& part : parts)
    {
        compound->addChildShape(frame.inverseTimes(part->place), part->shape.get());
        Flatten(*compound->getDynamicAabbTree(), compound->getChildList()[compound->getNumChildShapes() - 1].m_node);
    }
    if (parts.empty())
        assembly = std::make_unique<btSphereShape>(0); // it has bounds, and nothing is ever tested against it
    else
        assembly = std::move(compound);
    shape = assembly.get();
}

void Solid::FindFrame()
{
    if (parts.size() == 1)
    {
        frame = parts[0]->place * Translation(parts[0]->center);
        inertia = parts[0]->inertia;
        return;
    }
    float volume = 0;
    for (const auto& part : parts) volume += part->volume;
    btVector3 center(0, 0, 0);
    for (const auto& part : parts) center += part->place(part->center) * (part->volume / volume);

    btMatrix3x3 tensor = btMatrix3x3::getIdentity() * 0;
    for (const auto& part : parts)
    {
        const btMatrix3x3& axes = part->place.getBasis();
        const btMatrix3x3 own = axes.scaled(part->inertia).timesTranspose(axes);
        tensor += (own + GetPointInertia(part->place(part->center) - center)) * (part->volume / volume);
    }
    frame = btTransform(FindAxes(tensor, inertia), center);
}

}
