#include "Physics/Simulation/SurfaceContacts.h"

#include "Physics/Simulation/BoxTouches.h"
#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsJoint.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/SolidQueries.h"
#include "Physics/Simulation/SurfaceTouches.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btConvexConcaveCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btSphereSphereCollisionAlgorithm.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

extern bool gContactCalcArea3Points; // Bullet's, which no header of it declares

namespace Corvane::Physics
{

namespace
{

constexpr size_t MOST_POINTS = 12;
constexpr float LONGEST_TIME = 1 / 60.f; // that a part of a step lasts

/// How well something serves as the surface of its pair: triangles best, then what does not yield, then the largest box
/// or plain hull.
float RateSurface(const btCollisionObjectWrapper& object)
{
    const btCollisionShape& shape = *object.getCollisionShape();
    if (shape.isConcave()) return BT_LARGE_FLOAT;
    if (!shape.isPolyhedral() && !IsCylinder(shape)) return 0;
    const Part& part = GetPart(shape);
    if (part.innerradius <= shape.getMargin()) return 0;
    const btCollisionObject& body = *object.getCollisionObject();
    if (IsCylinder(shape)) return body.isStaticObject() ? BT_LARGE_FLOAT / 2 : 0; // which a character is not
    if (!part.skin.empty() && body.isStaticOrKinematicObject()) return BT_LARGE_FLOAT / 2;
    return part.IsPlain() ? part.volume : 0;
}

/// Keeps the deepest, then always the one that adds most: far from those kept, and nearly as deep.
void Thin(std::vector<Touch>& touches, float spacing)
{
    constexpr float DEPTH_NOISE = 0.001f;
    if (touches.empty()) return;
    std::swap(touches[0], *std::ranges::min_element(touches, {}, &Touch::gap));
    std::vector<float> apart(touches.size(), BT_LARGE_FLOAT); // of each from the nearest that is kept
    size_t kept = 1;
    for (; kept < MOST_POINTS; ++kept)
    {
        const Touch& last = touches[kept - 1];
        size_t best = 0;
        float bestworth = 0;
        for (size_t n = kept; n < touches.size(); ++n)
        {
            apart[n] = std::min<btScalar>(apart[n], touches[n].point.distance(last.point) +
                                                        touches[n].normal.distance(last.normal) * 10 * spacing);
            const float worth = apart[n] / (touches[n].gap - touches[0].gap + DEPTH_NOISE);
            if (apart[n] > spacing && worth > bestworth) best = n, bestworth = worth;
        }
        if (best == 0) break;
        std::swap(touches[kept], touches[best]);
        std::swap(apart[kept], apart[best]);
    }
    touches.resize(kept);
}

/// Each contact of the last step hands what the solver found for it to the nearest of this one. It goes along with a
/// crate's corner, but stays below the middle of a wheel; `way` is that of the shape since then.
void Inherit(std::vector<btManifoldPoint>& contacts, const btManifoldPoint& old, const btVector3& way, float spacing)
{
    btManifoldPoint* heir = nullptr;
    btScalar nearest = 4 * spacing;
    for (btManifoldPoint& contact : contacts)
    {
        const btScalar apart = std::sqrt(std::min(contact.m_localPointA.distance2(old.m_localPointA),
                                                  contact.m_positionWorldOnA.distance2(old.m_positionWorldOnA + way)));
        if (apart >= nearest) continue;
        const btScalar distance = apart + contact.m_normalWorldOnB.distance(old.m_normalWorldOnB) * 10 * spacing;
        if (distance < nearest) heir = &contact, nearest = distance;
    }
    if (!heir) return;
    for (const auto force : FORCES) heir->*force += old.*force;
}

using PlacedPart = std::pair<const Part*, btTransform>;

/// Puts those side by side that are near each other.
void SortByPlace(std::span<PlacedPart> parts)
{
    if (parts.size() <= Surroundings::GROUP_SIZE) return;
    const auto middle = [](const PlacedPart& part) { return part.second(part.first->center); };
    btVector3 low = middle(parts[0]), high = low;
    for (const PlacedPart& part : parts) low.setMin(middle(part)), high.setMax(middle(part));
    const int axis = (high - low).maxAxis();
    const size_t half = std::max(parts.size() / 2 / Surroundings::GROUP_SIZE, size_t(1)) * Surroundings::GROUP_SIZE;
    std::ranges::nth_element(parts, parts.begin() + half, {},
                             [&](const PlacedPart& part) { return middle(part)[axis]; });
    SortByPlace(parts.first(half));
    SortByPlace(parts.subspan(half));
}

btVector3 GetRelativeVelocity(const btCollisionObject& a, const btCollisionObject& b)
{
    return btRigidBody::upcast(&a)->getLinearVelocity() - btRigidBody::upcast(&b)->getLinearVelocity();
}

/// What forces add to a body's way in a step.
btVector3 GetFall(const btCollisionObject& object)
{
    const btRigidBody& body = *btRigidBody::upcast(&object);
    return body.getTotalForce() * body.getInvMass() * LONGEST_TIME * LONGEST_TIME;
}

/// How far a corner gets by turning. Those of a thin card would fall through the floor in turn.
float GetTurningWay(const btCollisionObject& a, const btCollisionObject& b, const btCollisionShape& shape)
{
    const btVector3 spin =
        btRigidBody::upcast(&a)->getAngularVelocity() - btRigidBody::upcast(&b)->getAngularVelocity();
    return spin.length() * shape.getAngularMotionDisc() * LONGEST_TIME;
}

/// How far the faster one gets in a step if the other goes about the same way, as those of a tower do that falls. The
/// ground may stop the lower one in this step. Then the next one would fall into it, also in a tower that was set up
/// with the least of gaps.
float GetCommonWay(const btCollisionObject& a, const btCollisionObject& b, float seconds)
{
    constexpr float SLOWEST_LANDING = 1;
    if (a.isStaticOrKinematicObject() || b.isStaticOrKinematicObject()) return 0;
    const auto getspeed = [](const btCollisionObject& body)
    { return btRigidBody::upcast(&body)->getLinearVelocity().length(); };
    const float fastest = std::max(getspeed(a), getspeed(b));
    return GetRelativeVelocity(a, b).length() < std::max(fastest / 2, SLOWEST_LANDING) ? fastest * seconds : 0;
}

bool AreBoxes(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b)
{
    return a.getCollisionShape()->getShapeType() == BOX_SHAPE_PROXYTYPE &&
           b.getCollisionShape()->getShapeType() == BOX_SHAPE_PROXYTYPE;
}

/// Whether something reaches over the border of a box.
bool ReachesOver(const btCollisionObjectWrapper& shape, const btCollisionObjectWrapper& box)
{
    btVector3 low, high;
    shape.getCollisionShape()->getAabb(box.getWorldTransform().inverseTimes(shape.getWorldTransform()), low, high);
    const btVector3 half = static_cast<const btBoxShape&>(*box.getCollisionShape()).getHalfExtentsWithMargin();
    int over = 0;
    for (int axis = 0; axis < 3; ++axis) over += low[axis] < -half[axis] || high[axis] > half[axis];
    return over > 1;
}

/// Whether a body goes on at one of its ends in what a joint holds there, and another one reaches over both.
bool GoesOn(const btCollisionObjectWrapper& box, const btCollisionObjectWrapper& other, const btVector3& end,
            const btVector3& way)
{
    const PhysicsNode &node = NodeOf(box.getCollisionObject()), &above = NodeOf(other.getCollisionObject());
    if (node.joints.empty() || !ReachesOver(other, box)) return false;
    const btVector3& middle = node.body->getWorldTransform().getOrigin();
    const auto leadson = [&](const PhysicsJoint* joint)
    {
        const PhysicsNode* const next = joint->GetNodes()[joint->GetNodes()[0] == &node];
        if (!next || way.dot(joint->GetPoint(node) - middle) < way.dot(end - middle) / 2) return false;
        const btBroadphaseProxy *p = next->body->getBroadphaseHandle(), *q = above.body->getBroadphaseHandle();
        return p && TestAabbAgainstAabb2(p->m_aabbMin, p->m_aabbMax, q->m_aabbMin, q->m_aabbMax) &&
               next->CollidesWith(above);
    };
    return std::ranges::any_of(node.joints, leadson);
}

/// The boards of a bridge are one ground to what slides from one to the next: their ends stop it only where there is a
/// real step.
std::vector<Touch> MeetBoxes(const btCollisionObjectWrapper& first, const btCollisionObjectWrapper& second,
                             const btTransform& place, const btVector3& way, float reach)
{
    const auto& shape = static_cast<const btConvexShape&>(*first.getCollisionShape());
    const auto& surface = static_cast<const btConvexShape&>(*second.getCollisionShape());
    std::vector<Touch> touches = MeetBox(shape, surface, place, way, reach);
    if (touches.empty()) return touches;

    const btTransform& pose = first.getWorldTransform();
    const btVector3 normal = pose.getBasis() * touches[0].normal, point = pose(touches[0].point);
    const bool slides = GoesOn(second, first, point, normal);
    if (!slides && !GoesOn(first, second, point, -normal)) return touches;
    const float step = GetLowStep(slides ? shape : surface);
    return MeetBoxAside(shape, surface, place, way, reach, touches[0].normal, step).value_or(touches);
}

class SurfaceAlgorithm : public btCollisionAlgorithm
{
public:
    using btCollisionAlgorithm::btCollisionAlgorithm;

    ~SurfaceAlgorithm() override { Clear(); }

    void Clear()
    {
        for (btPersistentManifold* manifold : manifolds) m_dispatcher->releaseManifold(manifold);
        manifolds.clear();
    }

    void processCollision(const btCollisionObjectWrapper* convex, const btCollisionObjectWrapper* surface,
                          const btDispatcherInfo& info, btManifoldResult*) override
    {
        if (RateSurface(*convex) > RateSurface(*surface)) std::swap(convex, surface);
        const auto& shape = static_cast<const btConvexShape&>(*convex->getCollisionShape());
        const btTransform& place = convex->getWorldTransform();
        const float usual = shape.getContactBreakingThreshold(gContactBreakingThreshold);
        const TestedNode tested(static_cast<const PhysicsNode*>(convex->getCollisionObject()->getUserPointer()));

        const btCollisionObject &a = *convex->getCollisionObject(), &b = *surface->getCollisionObject();
        const bool alone = !b.isStaticOrKinematicObject();
        const bool areboxes = AreBoxes(*convex, *surface);
        const float turn = areboxes ? GetTurningWay(a, b, shape) : 0;
        const float reach = std::max({ GetCommonWay(a, b, info.m_timeStep), turn, usual });
        btVector3 way = GetRelativeVelocity(a, b) * LONGEST_TIME;
        if (FaceFinder::IsBall(shape)) way += GetFall(a); // or one that drops a little gets into a groove
        const btScalar closes = way.length() * info.m_timeStep / LONGEST_TIME;
        const Bearing bearing(place, surface->getWorldTransform());
        std::vector<Touch> touches;
        if (areboxes && (alone || !ReachesOver(*convex, *surface)))
            touches = MeetBoxes(*convex, *surface, bearing.place, way * place.getBasis(), reach);
        else if (touched || !AreApart(*convex, *surface, std::max<btScalar>(reach, closes)))
        {
            // What is not swept may be through.
            const bool enters = !touched && (NodeOf(&a).sweptcollision || NodeOf(&b).sweptcollision);
            touches = MeetSurface(shape, *surface->getCollisionShape(), bearing, way * place.getBasis(),
                                  *GetSurroundings(*convex, b, reach, way, alone), reach, alone, enters);
            Thin(touches, usual);
        }
        touched = !touches.empty();
        Renew(*convex, *surface, touches, usual);
    }

    /// Writes down what a shape touches now.
    void Renew(const btCollisionObjectWrapper& convex, const btCollisionObjectWrapper& surface,
               const std::vector<Touch>& touches, float reach)
    {
        const btTransform& place = convex.getWorldTransform();
        const btCollisionObject &a = *convex.getCollisionObject(), &b = *surface.getCollisionObject();
        static thread_local std::vector<btManifoldPoint> contacts; // they are large, and there are many pairs
        contacts.clear();
        for (const Touch& touch : touches)
        {
            const btVector3 normal = place.getBasis() * touch.normal;
            const btVector3 ona = place(touch.point), onb = ona - normal * touch.gap;
            btManifoldPoint& contact = contacts.emplace_back(a.getWorldTransform().invXform(ona),
                                                             b.getWorldTransform().invXform(onb), normal, touch.gap);
            contact.m_positionWorldOnA = ona;
            contact.m_positionWorldOnB = onb;
            contact.*PART = convex.m_index;
            contact.*ATTRIBUTE = touch.attribute;
        }
        for (btPersistentManifold* manifold : manifolds)
        {
            for (int n = 0; n < manifold->getNumContacts(); ++n)
                Inherit(contacts, manifold->getContactPoint(n), place.getOrigin() - lastplace, reach);
            manifold->clearManifold();
        }
        lastplace = place.getOrigin();
        for (size_t n = 0; n < contacts.size(); ++n)
        {
            if (n / MANIFOLD_CACHE_SIZE == manifolds.size()) manifolds.push_back(m_dispatcher->getNewManifold(&a, &b));
            manifolds[n / MANIFOLD_CACHE_SIZE]->addManifoldPoint(contacts[n], true);
        }
    }

    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override
    {
        return 1; // the world sweeps by itself
    }

    void getAllContactManifolds(btManifoldArray& all) override
    {
        for (btPersistentManifold* manifold : manifolds) all.push_back(manifold);
    }

protected:
    /// Most that do not touch are still apart along the way that parted them the last time.
    bool AreApart(const btCollisionObjectWrapper& convex, const btCollisionObjectWrapper& surface, float reach)
    {
        if (surface.getCollisionShape()->isConcave()) return false;
        const auto &a = static_cast<const btConvexShape&>(*convex.getCollisionShape()),
                   &b = static_cast<const btConvexShape&>(*surface.getCollisionShape());
        const btTransform &place = convex.getWorldTransform(), &other = surface.getWorldTransform();
        const auto part = [&]
        {
            const btVector3 low = place(a.localGetSupportingVertex(-parting * place.getBasis()));
            const btVector3 high = other(b.localGetSupportingVertex(parting * other.getBasis()));
            return parting.dot(low - high) > reach + b.getMargin(); // the faces of a hull meet in sharp edges
        };
        if (part()) return true;
        const std::optional<Contact> nearest = Measure(a, place, b, other);
        if (!nearest) return false;
        parting = ToBullet(nearest->normal);
        return part();
    }

    bool touched = false; // in the last step

private:
    /// What the shape may touch. Pieces that lie flush are to it as one, so it looks at them all but once.
    std::shared_ptr<const Surroundings> GetSurroundings(const btCollisionObjectWrapper& convex,
                                                        const btCollisionObject& other, float reach,
                                                        const btVector3& way, bool alone) const
    {
        auto& dispatcher = *static_cast<DynamicsParts::Dispatcher*>(m_dispatcher);
        if (alone) return FindSurroundings(*dispatcher.world, convex, other, reach, way);
        auto& known = dispatcher.surroundings[{ convex.getCollisionObject(), convex.getCollisionShape() }];
        if (!known) known = FindSurroundings(*dispatcher.world, convex, other, reach, way);
        return known;
    }

    static std::shared_ptr<const Surroundings> FindSurroundings(DynamicsWorld& world,
                                                                const btCollisionObjectWrapper& convex,
                                                                const btCollisionObject& other, float reach,
                                                                const btVector3& way)
    {
        btVector3 low, high;
        const btTransform& place = convex.getWorldTransform();
        const auto& shape = static_cast<const btConvexShape&>(*convex.getCollisionShape());
        shape.getAabb(place, low, high);
        const btVector3 margin(reach, reach, reach);
        const auto surroundings = std::make_shared<Surroundings>();
        FaceFinder finder(shape, reach, way * place.getBasis());
        std::vector<PlacedPart> parts =
            world.FindParts(*convex.getCollisionObject(), other, low - margin, high + margin);
        if (parts.size() < 2) return surroundings; // there is nothing beside it
        SortByPlace(parts);
        for (const auto& [part, where] : parts)
        {
            const Bearing bearing(place, where);
            const std::vector<Face> found = finder.FindFaces(*part, bearing);
            std::vector<Face>& faces = surroundings->faces;
            btVector3 from(BT_LARGE_FLOAT, BT_LARGE_FLOAT, BT_LARGE_FLOAT), to = -from;
            for (const Face& face : found) face.Widen(from, to);
            surroundings->pieces.push_back(
                { part, bearing.place.getOrigin(), faces.size(), faces.size() + found.size(), from, to });
            faces.insert(faces.end(), found.begin(), found.end());
        }
        surroundings->AddGroups();
        return surroundings;
    }

    std::vector<btPersistentManifold*> manifolds;
    btVector3 lastplace{ 0, 0, 0 }; // of the shape, in the last step
    btVector3 parting{ 0, 0, 0 };   // the way from the surface to the shape
};

/// Between round things Bullet finds one point in a step, which is too few for cans. One that stands on another touches
/// it where the rim of one is over the end of the other, and one beside it along a line. What stands on a fixed one may
/// stand on others as well, which are one ground with it.
class CanAlgorithm : public SurfaceAlgorithm
{
public:
    CanAlgorithm(const btCollisionAlgorithmConstructionInfo& info, btCollisionAlgorithm& others)
        : SurfaceAlgorithm(info), others(others)
    {
    }

    ~CanAlgorithm() override
    {
        others.~btCollisionAlgorithm();
        m_dispatcher->freeCollisionAlgorithm(&others);
    }

    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b,
                          const btDispatcherInfo& info, btManifoldResult* result) override
    {
        const float speed = GetRelativeVelocity(*a->getCollisionObject(), *b->getCollisionObject()).length();
        if (!touched && AreApart(*a, *b, std::max<btScalar>({ GetReach(*a), GetReach(*b), speed * info.m_timeStep })))
            return;
        Meet(a, b, info, result);
        btManifoldArray all;
        getAllContactManifolds(all);
        touched = false;
        for (int n = 0; n < all.size(); ++n) touched |= all[n]->getNumContacts() > 0;
    }

    void getAllContactManifolds(btManifoldArray& all) override
    {
        others.getAllContactManifolds(all);
        SurfaceAlgorithm::getAllContactManifolds(all);
    }

private:
    void Meet(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b, const btDispatcherInfo& info,
              btManifoldResult* result)
    {
        std::vector<Touch> touches;
        if (FindTouches(*a, *b, touches))
        {
            btManifoldArray manifolds;
            others.getAllContactManifolds(manifolds);
            for (int n = 0; n < manifolds.size(); ++n) manifolds[n]->clearManifold();
            Thin(touches, GetReach(*a));
            return Renew(*a, *b, touches, GetReach(*a));
        }
        Clear();
        others.processCollision(a, b, info, result);
    }

    static float GetReach(const btCollisionObjectWrapper& object)
    {
        return object.getCollisionShape()->getContactBreakingThreshold(gContactBreakingThreshold);
    }

    /// Returns whether their axes go the same way. All is in the space of the first.
    static bool FindTouches(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b,
                            std::vector<Touch>& touches)
    {
        constexpr int SAMPLES = 8;
        constexpr float MOST_LEAN = SIDE_TILT / 2; // or the lowest point would be far below the samples
        const auto getsize = [](const btCollisionObjectWrapper& can)
        { return static_cast<const btCylinderShape&>(*can.getCollisionShape()).getHalfExtentsWithMargin(); };
        const btVector3 half = getsize(a), otherhalf = getsize(b);
        const btTransform other = a.getWorldTransform().inverseTimes(b.getWorldTransform());
        const btVector3 axis = other.getBasis().getColumn(1), &center = other.getOrigin();
        if (std::abs(axis.y()) < 1 - MOST_LEAN * MOST_LEAN / 2) return false;
        const float side = center.y() > 0 ? 1 : -1, gap = std::abs(center.y()) - half.y() - otherhalf.y();
        const float overlap = half.x() + otherhalf.x() - std::hypot(center.x(), center.z());
        const bool beside = overlap <= 0 || -gap > std::min<btScalar>(overlap, half.y());
        const bool fixed = a.getCollisionObject()->isStaticObject() || b.getCollisionObject()->isStaticObject();
        if (fixed && (!beside || -gap < LOW_STEP)) return false;
        if (beside) return FindSideTouches(half, otherhalf, center, axis, GetReach(a), touches);

        const btVector3 up = axis * (axis.y() > 0 ? -side : side); // of the other's end, toward the first
        const btVector3 end = center + up * otherhalf.y();
        const auto add = [&](const btVector3& point)
        {
            const float height = up.dot(point - end);
            if (height <= GetReach(a)) touches.push_back({ point, up, height, -1 });
        };
        for (int n = 0; n < SAMPLES; ++n)
        {
            const float x = std::cos(SIMD_2_PI * n / SAMPLES), z = std::sin(SIMD_2_PI * n / SAMPLES);
            const btVector3 own(x * half.x(), side * half.y(), z * half.x());
            const btVector3 its(end.x() + x * otherhalf.x(), side * half.y(), end.z() + z * otherhalf.x());
            if (std::hypot(own.x() - end.x(), own.z() - end.z()) <= otherhalf.x() * 1.001f) add(own);
            if (std::hypot(its.x(), its.z()) < half.x() * 0.999f) add(its);
        }
        return true;
    }

    /// The ends of the line along which one touches the other beside it.
    static bool FindSideTouches(const btVector3& half, const btVector3& otherhalf, const btVector3& center,
                                const btVector3& axis, float reach, std::vector<Touch>& touches)
    {
        const float lower = std::max(-half.y(), center.y() - otherhalf.y());
        const float upper = std::min(half.y(), center.y() + otherhalf.y());
        if (lower >= upper) return false;
        for (const float height : { lower, upper })
        {
            btVector3 way = center + axis * ((height - center.y()) / axis.y());
            way.setY(0);
            const float distance = way.length(), gap = distance - half.x() - otherhalf.x();
            if (distance == 0) return false;
            way /= distance;
            if (gap <= reach) touches.push_back({ way * half.x() + btVector3(0, height, 0), -way, gap, -1 });
        }
        return true;
    }

    btCollisionAlgorithm& others; // for all but that
};

/// Bullet finds the point between two balls anew in each step. What that has borne must not be lost, or piles of balls
/// would sink a little and come up again in each, and turn for ever.
class BallAlgorithm : public btSphereSphereCollisionAlgorithm
{
public:
    using btSphereSphereCollisionAlgorithm::btSphereSphereCollisionAlgorithm;

    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b,
                          const btDispatcherInfo& info, btManifoldResult* result) override
    {
        btManifoldArray manifolds;
        getAllContactManifolds(manifolds);
        btPersistentManifold& manifold = *manifolds[0];
        const btManifoldPoint last = manifold.getNumContacts() > 0 ? manifold.getContactPoint(0) : btManifoldPoint();
        btSphereSphereCollisionAlgorithm::processCollision(a, b, info, result);
        if (manifold.getNumContacts() == 0) return;
        btManifoldPoint& contact = manifold.getContactPoint(0);
        for (const auto force : FORCES) contact.*force = last.*force;
    }
};

struct BallAlgorithmFactory : btCollisionAlgorithmCreateFunc
{
    btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                   const btCollisionObjectWrapper* a,
                                                   const btCollisionObjectWrapper* b) override
    {
        return new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(BallAlgorithm)))
            BallAlgorithm(nullptr, info, a, b);
    }
};

struct SurfaceAlgorithmFactory : btCollisionAlgorithmCreateFunc
{
    btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                   const btCollisionObjectWrapper* a,
                                                   const btCollisionObjectWrapper* b) override
    {
        const btCollisionShape &first = *a->getCollisionShape(), &second = *b->getCollisionShape();
        btCollisionAlgorithm* const usual =
            RateSurface(*a) == 0 && RateSurface(*b) == 0
                ? static_cast<btCollisionDispatcher*>(info.m_dispatcher1)
                      ->getCollisionConfiguration()
                      ->getCollisionAlgorithmCreateFunc(first.getShapeType(), second.getShapeType())
                      ->CreateCollisionAlgorithm(info, a, b)
                : new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(SurfaceAlgorithm))) SurfaceAlgorithm(info);
        if (!IsCylinder(first) || !IsCylinder(second)) return usual;
        static_assert(sizeof(CanAlgorithm) <= sizeof(btConvexConcaveCollisionAlgorithm), "it must fit the pool");
        return new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(CanAlgorithm))) CanAlgorithm(info, *usual);
    }
};

}

void UseSurfaceContacts(btCollisionDispatcher& dispatcher)
{
    // Of more than four points Bullet would keep some by a rough guess, and a thin plate would tip over the others.
    [[maybe_unused]] static const bool guessed = std::exchange(gContactCalcArea3Points, false);
    static auto* const factory = new SurfaceAlgorithmFactory; // worlds may still step while the program ends
    static auto* const balls = new BallAlgorithmFactory;
    dispatcher.registerCollisionCreateFunc(SPHERE_SHAPE_PROXYTYPE, SPHERE_SHAPE_PROXYTYPE, balls);
    for (int convex = 0; btBroadphaseProxy::isConvex(convex); ++convex)
    {
        for (const int surface :
             { TRIANGLE_MESH_SHAPE_PROXYTYPE, SCALED_TRIANGLE_MESH_SHAPE_PROXYTYPE, FAST_CONCAVE_MESH_PROXYTYPE,
               BOX_SHAPE_PROXYTYPE, CONVEX_HULL_SHAPE_PROXYTYPE, CYLINDER_SHAPE_PROXYTYPE })
        {
            dispatcher.registerCollisionCreateFunc(convex, surface, factory);
            dispatcher.registerCollisionCreateFunc(surface, convex, factory);
        }
    }
}

}
