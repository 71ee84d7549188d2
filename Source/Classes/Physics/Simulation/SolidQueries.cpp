#include "Physics/Simulation/SolidQueries.h"

#include "Physics/CollisionGeometry.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>

#include <algorithm>

namespace Corvane::Physics
{

namespace
{

constexpr float TOUCH_DISTANCE = 0.0001f;
constexpr float TRIANGLE_MARGIN = 0.001f; // for two triangles, which have no depth by themselves
constexpr int MOST_ADVANCES = 200;

/// A box that moves along a line.
struct Swath
{
    btVector3 from, to, reach;

    Swath Into(const btTransform& space) const
    {
        return { space.invXform(from), space.invXform(to), reach * space.getBasis().absolute() };
    }

    void GetBounds(btVector3& low, btVector3& high) const
    {
        low = high = from;
        low.setMin(to);
        high.setMax(to);
        low -= reach;
        high += reach;
    }
};

btVector3 Cube(float reach)
{
    return { reach, reach, reach };
}

Swath Around(const btCollisionShape& shape, const btTransform& place)
{
    btVector3 low, high;
    shape.getAabb(place, low, high);
    return { (low + high) / 2, (low + high) / 2, (high - low) / 2 + Cube(TRIANGLE_MARGIN) };
}

Swath Around(const Placed& placed)
{
    return Around(*placed.solid.shape, placed.pose * placed.solid.frame);
}

/// A convex part, or one triangle of a surface.
struct Piece
{
    const btConvexShape& shape;
    const Part& part;
    btTransform place; // global
    int attribute = -1;

    const btTriangleShape* AsTriangle() const
    {
        return &shape == part.shape.get() ? nullptr : static_cast<const btTriangleShape*>(&shape);
    }
};

template<class Visit>
class TriangleVisitor : public btTriangleCallback
{
public:
    TriangleVisitor(const Part& part, const btTransform& place, const Swath& swath, Visit& visit)
        : part(part), place(place), visit(visit)
    {
        swath.GetBounds(low, high);
    }

    void processTriangle(btVector3* corners, int, int index) override
    {
        if (!TestTriangleAgainstAabb2(corners, low, high)) return;
        btTriangleShape triangle(corners[0], corners[1], corners[2]);
        triangle.setMargin(0);
        visit(Piece{ triangle, part, place, part.GetAttribute(index) });
    }

    btVector3 low, high;

private:
    const Part& part;
    const btTransform& place;
    Visit& visit;
};

/// Shows the triangles of an unscaled mesh at the scale of a part.
class ScalingVisitor : public btTriangleCallback
{
public:
    ScalingVisitor(btTriangleCallback& visitor, const btVector3& scale) : visitor(visitor), scale(scale) {}

    void processTriangle(btVector3* corners, int part, int index) override
    {
        btVector3 scaled[] = { corners[0] * scale, corners[1] * scale, corners[2] * scale };
        visitor.processTriangle(scaled, part, index);
    }

private:
    btTriangleCallback& visitor;
    const btVector3 scale;
};

/// Follows the swath, where its box would hold far more.
void VisitAlong(const Part& part, const Swath& swath, btTriangleCallback& visitor)
{
    const Part& mesh = part.unscaled ? *part.unscaled : part;
    const btVector3 scale = part.shape->getLocalScaling(), reach = swath.reach / scale.absolute();
    ScalingVisitor scaling(visitor, scale);
    static_cast<btBvhTriangleMeshShape&>(*mesh.shape)
        .performConvexcast(&scaling, swath.from / scale, swath.to / scale, -reach, reach);
}

/// Visits at least those that reach into the swath.
template<class Visit>
void ForEachPiece(const Placed& placed, const Swath& swath, Visit visit)
{
    const auto visitpart = [&](const Part& part, const btTransform& place)
    {
        const Swath local = swath.Into(place);
        if (part.shape->isConvex())
        {
            btVector3 low, high, partlow, parthigh;
            local.GetBounds(low, high);
            part.shape->getAabb(btTransform::getIdentity(), partlow, parthigh); // a slope fills only half of its box
            if (TestAabbAgainstAabb2(low, high, partlow, parthigh))
                visit(Piece{ static_cast<const btConvexShape&>(*part.shape), part, place });
            return;
        }
        TriangleVisitor visitor(part, place, local, visit);
        if ((part.triangles || part.unscaled) && local.from.distance2(local.to) > local.reach.length2())
            VisitAlong(part, local, visitor);
        else
            static_cast<const btConcaveShape&>(*part.shape).processAllTriangles(&visitor, visitor.low, visitor.high);
    };
    btVector3 low, high;
    swath.GetBounds(low, high);
    placed.solid.ForEachPartIn(low, high, placed.pose, visitpart);
}

/// A convex shape that goes along with a pose.
struct Mover
{
    const btConvexShape& shape;
    const btTransform& place;
    const btVector3& pivot;
    const Motion& motion;

    btTransform At(float time) const
    {
        const float angle = motion.turn.length();
        if (angle == 0) return btTransform(place.getBasis(), place.getOrigin() + motion.shift * time);
        const btMatrix3x3 turn(btQuaternion(motion.turn / angle, angle * time));
        return btTransform(turn * place.getBasis(), pivot + turn * (place.getOrigin() - pivot) + motion.shift * time);
    }

    /// No point of it moves faster through turning.
    float GetRimSpeed() const
    {
        if (motion.turn.isZero()) return 0;
        const Swath box = Around(shape, place);
        return motion.turn.length() * (box.from.distance(pivot) + box.reach.length());
    }
};

/// Advances by as much as cannot close the gap, until there is none.
std::optional<Contact> FindFirstTouch(const Mover& a, const Mover& b)
{
    const Vec3 approach = ToVec3(b.motion.shift - a.motion.shift);
    const float rimspeed = a.GetRimSpeed() + b.GetRimSpeed();
    float time = 0;
    for (int advance = 0; advance < MOST_ADVANCES && time <= 1; ++advance)
    {
        std::optional<Contact> contact = Measure(a.shape, a.At(time), b.shape, b.At(time));
        if (!contact) break;
        contact->time = time;
        const float gap = -std::exchange(contact->depth, std::max(contact->depth, 0.f));
        if (gap <= TOUCH_DISTANCE) return contact;
        const float speed = approach.Dot(contact->normal) + rimspeed;
        if (speed <= 0) break;
        const float next = time + gap / speed;
        if (next == time) return contact; // as near as the numbers can get
        time = next;
    }
    return std::nullopt;
}

/// Whether a shape passes a triangle on a straight way, beside the way of its own box or on one side of the triangle's
/// plane. That is seen sooner than how near they are.
bool StaysBeside(const Piece& shape, const btVector3& way, const Piece& other)
{
    const btTriangleShape* const triangle = other.AsTriangle();
    if (!triangle) return false;
    const btTransform place = shape.place.inverseTimes(other.place); // all here is in the shape's space
    const btVector3 corners[] = { place(triangle->m_vertices1[0]), place(triangle->m_vertices1[1]),
                                  place(triangle->m_vertices1[2]) };
    Swath swath = Around(shape.shape, btTransform::getIdentity());
    swath.to += way * shape.place.getBasis();
    btVector3 low, high;
    swath.GetBounds(low, high);
    if (!TestTriangleAgainstAabb2(corners, low, high)) return true;

    btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]);
    if (normal.fuzzyZero()) return false;
    normal.normalize();
    if (normal.dot(corners[0]) > 0) normal = -normal;
    const btVector3 lowest = shape.shape.localGetSupportingVertex(-normal);
    return normal.dot(lowest - corners[0]) + std::min<btScalar>(normal.dot(swath.to - swath.from), 0) >
           2 * TOUCH_DISTANCE;
}

/// Where a box can get to, seen from another thing that moves too.
Swath GetRelativeSwath(Swath box, const Placed& own, const Motion& motion, const Placed& other,
                       const Motion& othermotion)
{
    const auto swing = [&](const Motion& turning, const btVector3& pivot)
    {
        const float arm = std::max(box.from.distance(pivot), box.to.distance(pivot)) + box.reach.length();
        if (!turning.turn.isZero()) box.reach += Cube(std::min<btScalar>(turning.turn.length(), 2) * arm);
    };
    swing(motion, own.pose.getOrigin());
    box.to += motion.shift - othermotion.shift;
    swing(othermotion, other.pose.getOrigin());
    return box;
}

/// A convex shape that a matrix stretches or skews. At Bullet's own scales what is round stays round.
class DeformedShape : public btConvexInternalShape
{
public:
    DeformedShape(const btConvexShape& shape, const btMatrix3x3& matrix) : shape(shape), matrix(matrix)
    {
        m_shapeType = CUSTOM_CONVEX_SHAPE_TYPE;
        setMargin(0);
    }

    btVector3 localGetSupportingVertexWithoutMargin(const btVector3& way) const override
    {
        return matrix * shape.localGetSupportingVertex(way * matrix);
    }

    void batchedUnitVectorGetSupportingVertexWithoutMargin(const btVector3* ways, btVector3* vertices,
                                                           int count) const override
    {
        for (int n = 0; n < count; ++n) vertices[n] = localGetSupportingVertexWithoutMargin(ways[n]);
    }

    void calculateLocalInertia(btScalar, btVector3& inertia) const override { inertia.setZero(); }
    const char* getName() const override { return "DeformedShape"; }

private:
    const btConvexShape& shape;
    const btMatrix3x3 matrix;
};

template<class Order>
std::vector<Contact> KeepFirst(std::vector<Contact> contacts, size_t limit, Order order)
{
    if (contacts.size() > 1) std::ranges::stable_sort(contacts, order);
    if (contacts.size() > limit) contacts.resize(limit);
    return contacts;
}

Vec3 GetFaceNormal(const Piece& piece)
{
    const btTriangleShape* triangle = piece.AsTriangle();
    if (!triangle) return {};
    const btVector3* corners = triangle->m_vertices1;
    const btVector3 across = (corners[1] - corners[0]).cross(corners[2] - corners[0]);
    const btVector3& scale = piece.part.shape->getLocalScaling();
    const float front = scale.x() * scale.y() * scale.z() < 0 ? -1 : 1; // of a mirrored one, the order is reversed
    return ToVec3(piece.place.getBasis() * across * front).Normalize();
}

void AddContact(std::vector<Contact>& contacts, Contact contact, const Piece& a, const Piece& b)
{
    contact.face = GetFaceNormal(b);
    contact.attributeA = a.attribute;
    contact.attributeB = b.attribute;
    contacts.push_back(contact);
}

/// A round shape has no faces, so a point is swept against it.
bool CastAtRound(MeshColliderHit& hit, const Segment& ray, const btConvexShape& shape)
{
    const btSphereShape point(0);
    const btTransform start = Translation(ToBullet(ray.origin)), &rest = btTransform::getIdentity();
    const std::optional<Contact> touch = FindFirstTouch(
        { point, start, start.getOrigin(), { ToBullet(ray.direction) } }, { shape, rest, rest.getOrigin(), {} });
    if (!touch || touch->time > hit.t || touch->normal.Dot(ray.direction) >= 0) return false;
    if (touch->time == 0 && touch->depth > TRIANGLE_MARGIN) return false; // from inside
    hit.t = touch->time;
    hit.normal = touch->normal;
    return true;
}

/// In the piece's own space.
bool CastAtPiece(MeshColliderHit& hit, const Segment& ray, const Piece& piece)
{
    if (const btTriangleShape* triangle = piece.AsTriangle())
    {
        const btVector3* corners = triangle->m_vertices1;
        const Vec3 a = ToVec3(corners[0]), b = ToVec3(corners[1]), c = ToVec3(corners[2]);
        return SweepTriangle(hit, ray, 0, { a, b, c }) || SweepTriangle(hit, ray, 0, { a, c, b });
    }
    if (piece.part.skin.empty()) return CastAtRound(hit, ray, piece.shape);
    bool accepted = false;
    for (const auto& corners : piece.part.skin) accepted |= SweepTriangle(hit, ray, 0, corners);
    return accepted;
}

}

std::optional<Contact> Measure(const btConvexShape& a, const btTransform& placea, const btConvexShape& b,
                               const btTransform& placeb)
{
    btVoronoiSimplexSolver simplex;
    btGjkEpaPenetrationDepthSolver penetration;
    const bool thin = a.getMargin() == 0 && b.getMargin() == 0;
    btGjkPairDetector detector(&a, &b, a.getShapeType(), b.getShapeType(), a.getMargin(),
                               thin ? TRIANGLE_MARGIN : b.getMargin(), &simplex, &penetration);
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = placea;
    input.m_transformB = placeb;
    btPointCollector nearest;
    detector.getClosestPoints(input, nearest, nullptr);
    if (!nearest.m_hasResult || !(nearest.m_normalOnBInWorld.length2() > 0.5f)) return std::nullopt;
    return Contact{ ToVec3(nearest.m_pointInWorld), ToVec3(nearest.m_normalOnBInWorld),
                    static_cast<float>(-nearest.m_distance) };
}

std::vector<Contact> FindContacts(const Placed& a, const Placed& b, size_t limit)
{
    std::vector<Contact> contacts;
    const auto testpiece = [&](const Piece& p)
    {
        const auto testpair = [&](const Piece& q)
        {
            const std::optional<Contact> contact = Measure(p.shape, p.place, q.shape, q.place);
            if (contact && contact->depth > 0) AddContact(contacts, *contact, p, q);
        };
        ForEachPiece(b, Around(p.shape, p.place), testpair);
    };
    ForEachPiece(a, Around(b), testpiece);
    return KeepFirst(std::move(contacts), limit, [](const Contact& p, const Contact& q) { return p.depth > q.depth; });
}

std::vector<Contact> Sweep(const Placed& a, const Motion& motiona, const Placed& b, const Motion& motionb, size_t limit)
{
    std::vector<Contact> contacts;
    const bool isstraight = motiona.turn.isZero() && motionb.turn.isZero();
    const auto sweeppiece = [&](const Piece& p)
    {
        const auto sweeppair = [&](const Piece& q)
        {
            if (isstraight && StaysBeside(p, motiona.shift - motionb.shift, q)) return;
            if (const auto contact = FindFirstTouch({ p.shape, p.place, a.pose.getOrigin(), motiona },
                                                    { q.shape, q.place, b.pose.getOrigin(), motionb }))
                AddContact(contacts, *contact, p, q);
        };
        ForEachPiece(b, GetRelativeSwath(Around(p.shape, p.place), a, motiona, b, motionb), sweeppair);
    };
    ForEachPiece(a, GetRelativeSwath(Around(b), b, motionb, a, motiona), sweeppiece);
    return KeepFirst(std::move(contacts), limit, [](const Contact& p, const Contact& q) { return p.time < q.time; });
}

std::optional<Contact> CastRay(const Placed& target, const Vec3& from, const Vec3& to)
{
    const Swath swath{ ToBullet(from), ToBullet(to), Cube(TRIANGLE_MARGIN) };
    std::optional<Contact> first;
    MeshColliderHit hit;
    const auto cast = [&](const Piece& piece)
    {
        const Swath local = swath.Into(piece.place);
        if (!CastAtPiece(hit, { ToVec3(local.from), ToVec3(local.to - local.from) }, piece)) return;
        const float time = std::max(hit.t, 0.f);
        const Vec3 normal = ToVec3(piece.place.getBasis() * ToBullet(hit.normal));
        first = Contact{ from + (to - from) * time, normal, 0, time, -1, piece.attribute, GetFaceNormal(piece) };
    };
    ForEachPiece(target, swath, cast);
    return first;
}

std::optional<Contact> SweepSphere(float radius, const Vec3& from, const Vec3& to, const Solid& solid,
                                   const Mat4& matrix)
{
    const btTransform space = ToBullet(matrix), start = Translation(ToBullet(from));
    const btMatrix3x3 back = space.getBasis().inverse();
    const auto into = [&](const Vec3& point) { return back * (ToBullet(point) - space.getOrigin()); };
    const btVector3 reach = btVector3(back[0].length(), back[1].length(), back[2].length()) * radius;
    const btSphereShape sphere(radius);
    const Mover mover{ sphere, start, start.getOrigin(), { ToBullet(to - from) } };

    std::optional<Contact> first;
    const auto sweep = [&](const Piece& piece)
    {
        const btTransform local = space * piece.place, place = Translation(local.getOrigin());
        const DeformedShape shape(piece.shape, local.getBasis());
        const std::optional<Contact> touch = FindFirstTouch(mover, { shape, place, place.getOrigin(), {} });
        if (!touch || (first && first->time <= touch->time)) return;
        first = touch;
        first->attributeB = piece.attribute;
    };
    ForEachPiece({ solid }, { into(from), into(to), reach }, sweep);
    return first;
}

Vec3 FindNearestPoint(const Placed& target, const Vec3& point)
{
    const btSphereShape probe(0);
    std::optional<Contact> nearest;
    const auto measure = [&](const Piece& piece)
    {
        const std::optional<Contact> contact = Measure(probe, Translation(ToBullet(point)), piece.shape, piece.place);
        if (contact && (!nearest || contact->depth > nearest->depth)) nearest = contact;
    };
    ForEachPiece(target, Around(target), measure);
    return nearest && nearest->depth < 0 ? nearest->point : point;
}

}
