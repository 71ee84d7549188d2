#include "Physics/Simulation/PhysicsPlayer.h"

#include "Math/Math.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <ranges>

namespace Corvane::Physics
{

namespace
{

constexpr int SUBSTEPS = 4;
constexpr float LARGEST_PUSH = 0.05f;   // out of one contact
constexpr float YIELDING_SHARE = 0.75f; // of a push, when the other can move too
constexpr float AIR_CONTROL = 0.05f;
constexpr float RISE_SHARE = 0.75f; // of a step up that is taken at once
constexpr float RESTING_SPEED = 0.01f;
constexpr float GRAZE = 0.01f; // an overlap that does not keep it from standing up
constexpr size_t MOST_CONTACTS = 10, MOST_GROUND_HITS = 100;
constexpr Vec3 UP(0, 1, 0);

Vec3 Flat(const Vec3& v)
{
    return { v.x, 0, v.z };
}

/// Zero for one that stands upright, whatever rounding has left of it.
Vec3 FlatDirection(const Vec3& normal)
{
    return Flat(normal).Length() > 0.001f ? Flat(normal).Normalize() : Vec3();
}

std::shared_ptr<PhysicsShape> CreateCylinder(float radius, float bottom, float top)
{
    auto shape = std::make_shared<PhysicsShape>(COLLIDER_CYLINDER);
    shape->size = { 2 * radius, top - bottom, 2 * radius };
    shape->offset = { 0, (bottom + top) / 2, 0 };
    return shape;
}

Placed Place(const Solid& cylinder, const Vec3& position)
{
    return { cylinder, Translation(ToBullet(position)) };
}

Placed Place(const Obstacle& obstacle)
{
    return { *obstacle.solid, ToBullet(obstacle.matrix) };
}

}

struct PhysicsPlayer::Ground
{
    const Obstacle* obstacle;
    Contact contact;
};

/// What the contacts with the things nearby ask for.
struct PhysicsPlayer::PushOut
{
    const Vec3 center, velocity; // of the character, before any of them
    Vec3 least = {}, most = {};  // of one obstacle: several contacts with one wall push only once
};

PhysicsPlayer::~PhysicsPlayer()
{
    PhysicsPlayer::DestroyBody();
}

void PhysicsPlayer::CreateBody()
{
    if (body) return;
    standingbody = CreateCylinder(radius, stepheight, height)->GetCollision(Vec3(1));
    crouchedbody = CreateCylinder(radius, stepheight, height / 2)->GetCollision(Vec3(1));
    feet = CreateCylinder(radius * 0.9f, 0, stepheight)->GetCollision(Vec3(1));
    shape = CreateCylinder(radius, 0, height);
    scale = Vec3(1);
    PhysicsNode::CreateBody();
    if (!body) return;
    position = startposition = matrix.GetTranslation();
    PlaceCylinders();
    world->players.push_back(this);
}

void PhysicsPlayer::DestroyBody()
{
    if (body) std::erase(world->players, this);
    PhysicsNode::DestroyBody();
}

void PhysicsPlayer::UpdateMass()
{
    body->setCollisionFlags(btCollisionObject::CF_KINEMATIC_OBJECT);
    Wake();
}

void PhysicsPlayer::PlaceCylinders()
{
    if (!body) return;
    Mat4 upright;
    upright.MakeTranslation(position);
    PlaceBody(upright);
    body->setLinearVelocity(ToBullet(resting ? Vec3() : velocity));
    body->forceActivationState(resting ? ISLAND_SLEEPING : DISABLE_DEACTIVATION);
}

void PhysicsPlayer::SetMatrix(const Mat4& pose, const Vec3&)
{
    if (!IsUsable(pose.GetTranslation())) return;
    WakeNeighbours();
    position = startposition = pose.GetTranslation();
    matrix.t = Vec4(position, 1);
    PlaceCylinders();
    WakeNeighbours();
}

void PhysicsPlayer::Sync()
{
    startposition = position;
    PlaceCylinders();
}

void PhysicsPlayer::SetVelocity(const Vec3& value)
{
    if (!IsUsable(value)) return;
    velocity = value;
    if (value != Vec3()) Wake();
}

void PhysicsPlayer::AddImpulse(const Vec3& impulse)
{
    if (mass > 0) SetVelocity(velocity + impulse / mass);
}

bool PhysicsPlayer::HasInput() const
{
    return input.strafe != 0 || input.move != 0 || input.jump != 0;
}

void PhysicsPlayer::SetInput(const ControllerInput& value)
{
    if (!IsUsable({ value.strafe, value.jump, value.move }) ||
        !IsFinite(Vec3(value.angle, value.maxaccel, value.maxdecel)))
        return;
    const bool wascrouched = input.crouch;
    input = value;
    if (wascrouched && !input.crouch) input.crouch = !HasRoomToStand();
    if (HasInput() || input.crouch != wascrouched) Wake();
}

bool PhysicsPlayer::HasRoomToStand()
{
    if (!body) return true;
    const TestedNode tested(this);
    GatherNearby({});
    const auto blocks = [&](const Obstacle& obstacle)
    {
        if (obstacle.response != COLLISION_COLLIDE) return false;
        const std::vector<Contact> contacts = FindContacts(Place(*standingbody, position), Place(obstacle), 1);
        return !contacts.empty() && contacts[0].depth > GRAZE;
    };
    return std::ranges::none_of(std::exchange(nearby, {}), blocks);
}

bool PhysicsPlayer::IsWalkable(const Vec3& normal) const
{
    return 90 - ASin(std::clamp(normal.y, -1.f, 1.f)) <= maxslope;
}

void PhysicsPlayer::GatherNearby(const Vec3& motion)
{
    const Vec3 low = Min(position, position + motion) - Vec3(radius, 0, radius) - LARGEST_PUSH;
    const Vec3 high = Max(position, position + motion) + Vec3(radius, height, radius) + LARGEST_PUSH;
    const Aabb box(low, high);
    for (PhysicsNode* node : world->dynamics->FindNodes(ToBullet(low), ToBullet(high)))
        if (node != this) node->CollectObstacles(box, *this, nearby);
}

void PhysicsPlayer::Update(float timescale)
{
    if (resting && !HasInput()) return;
    restless = false;
    if (mass > 0)
    {
        Steer(timescale);
        velocity += GetGravity() * (timescale / 60);
        if (input.jump > 0) velocity.y = input.jump + platformvelocity.y;
        FollowSlope();
        Move(timescale);
    }
    if (position.y > matrix.t.y) position.y = Mix(matrix.t.y, position.y, RISE_SHARE);
    matrix.t = Vec4(position, 1);
    startposition = position;
    resting = !restless && !airborne && velocity.Length() < RESTING_SPEED;
    PlaceCylinders();
    world->AddMovedNode(*this);
}

void PhysicsPlayer::Steer(float timescale)
{
    const float sine = std::sin(input.angle * SIMD_RADS_PER_DEG), cosine = std::cos(input.angle * SIMD_RADS_PER_DEG);
    const Vec3 current = Flat(velocity);
    Vec3 desired(input.move * sine + input.strafe * cosine, 0, input.move * cosine - input.strafe * sine);
    desired += Flat(platformvelocity);
    if (airborne)
    {
        desired = Mix(current, desired, AIR_CONTROL); // what the platform gave is in the current velocity already
        platformvelocity = {};
    }

    const float acceleration = input.maxaccel / 60 * timescale, deceleration = input.maxdecel / 60 * timescale;
    const float wanted = desired.Length();
    const float limit =
        wanted < current.Length() ? (airborne ? 0 : deceleration) : acceleration * (airborne ? 0.25f : 1);
    const Vec3 difference = desired - current;
    Vec3 steered = current + difference.Normalize() * std::min(difference.Length(), limit);

    // With somewhere to go, it heads there at once, and no more than one step's acceleration off the speed.
    if (wanted > 0)
    {
        const float reach = std::abs(acceleration);
        steered = desired * (std::clamp(steered.Length(), wanted - reach, wanted + reach) / wanted);
    }
    velocity = steered + UP * velocity.y;
}

void PhysicsPlayer::FollowSlope()
{
    if (airborne || groundnormal == Vec3()) return;
    const btQuaternion tilt = shortestArcQuat(ToBullet(UP), ToBullet(groundnormal.Normalize()));
    const Vec3 tilted = ToVec3(quatRotate(tilt, ToBullet(Flat(velocity))));
    velocity = { tilted.x, velocity.y + std::max(tilted.y, 0.f), tilted.z };
}

void PhysicsPlayer::Move(float timescale)
{
    const bool jumps = std::exchange(input.jump, 0) > 0;
    const Vec3 motion = velocity * (timescale / 60);
    if (!IsUsable(position + motion)) return void(velocity = {});

    const TestedNode tested(this);
    world->dynamics->BeginPass();
    GatherNearby(motion);
    airborne = true;
    footing = nullptr;
    startposition = position;
    topspeed = Flat(velocity).Length();
    for (int substep = 0, contacts = 0; substep < SUBSTEPS; ++substep)
    {
        position += motion / SUBSTEPS;
        ProbeGround();
        contacts += ResolveContacts();
        if (jumps && contacts == 0) airborne = true;
    }
    nearby.clear();
    reports.clear();

    velocity = (position - startposition) * (60 / timescale);
    const float speed = Flat(velocity).Length();
    restless |= std::max(speed, platformvelocity.Length()) >= RESTING_SPEED;
    if (speed > topspeed) velocity = Flat(velocity) * (topspeed / speed) + UP * velocity.y; // a push-out is no throw
    if (!airborne) velocity.y = std::min(velocity.y, platformvelocity.y);
    if (jumps) velocity.y = std::min(velocity.y, motion.y * (60 / timescale)); // a step up adds nothing to a jump
}

void PhysicsPlayer::ProbeGround()
{
    const Vec3 from(position.x, std::max(position.y, startposition.y) + stepheight, position.z);
    if (const std::optional<Ground> ground = SweepFeet(from, position)) Land(*ground);
}

void PhysicsPlayer::Land(const Ground& ground)
{
    PhysicsNode& node = *ground.obstacle->node;
    const Contact& contact = ground.contact;
    airborne = false;
    footing = &node;
    restless |= node.IsCharacter();
    groundnormal = contact.normal;
    platformvelocity = node.GetPointVelocity(contact.point);
    position.y = contact.point.y;

    const float fall = std::exchange(velocity.y, platformvelocity.y);
    if (node.IsDynamic() && fall < 0) node.AddPointForce(UP * (mass * fall / 60), position, true);
    const float speed = std::max(fall - platformvelocity.y, 0.f) * contact.normal.y;
    ReportContact(node, contact.point, contact.normal, speed, std::max(contact.attributeB, 0));
}

std::optional<PhysicsPlayer::Ground> PhysicsPlayer::SweepFeet(const Vec3& from, const Vec3& to) const
{
    std::optional<Ground> highest;
    const auto offer = [&](const Obstacle& obstacle, const Contact& hit)
    {
        const float best = highest ? highest->contact.point.y : to.y;
        if (hit.point.y > best && hit.point.y <= from.y && IsWalkable(hit.normal)) highest = { &obstacle, hit };
    };
    auto solids = nearby | std::views::filter([](const Obstacle& o) { return o.response == COLLISION_COLLIDE; });
    for (const Obstacle& obstacle : solids)
        for (const Contact& hit :
             Sweep(Place(*feet, from), { ToBullet(to - from) }, Place(obstacle), {}, MOST_GROUND_HITS))
            offer(obstacle, hit);

    if (highest)
    {
        // At an edge the sweep's normal leans by chance, and the character would hop as if from a ramp.
        Contact& contact = highest->contact;
        const Vec3 inward = contact.point - Flat(contact.normal) * 0.01f;
        const std::optional<Contact> face =
            CastRay(Place(*highest->obstacle), inward + UP * 0.05f, inward - UP * 0.05f);
        contact.normal = face && IsWalkable(face->normal) ? face->normal : UP;
        return highest;
    }
    for (const Obstacle& obstacle : solids)
        if (const std::optional<Contact> hit = CastRay(Place(obstacle), from, to)) offer(obstacle, *hit);
    return highest;
}

int PhysicsPlayer::ResolveContacts()
{
    const Solid& torso = input.crouch ? *crouchedbody : *standingbody;
    PushOut push{ position + UP * (height / 2), velocity };
    int count = 0;
    for (const Obstacle& obstacle : nearby)
    {
        if (obstacle.response == COLLISION_DETECT)
        {
            Detect(obstacle, torso);
            continue;
        }
        const Vec3 tested = position;
        for (const Solid* cylinder : { &torso, feet.get() })
            for (const Contact& contact : FindContacts(Place(*cylinder, tested), Place(obstacle), MOST_CONTACTS))
                count += ResolveContact(obstacle, contact, cylinder == feet.get(), push);
        position += std::exchange(push.least, {}) + std::exchange(push.most, {});
    }
    return count;
}

bool PhysicsPlayer::ResolveContact(const Obstacle& obstacle, const Contact& contact, bool offeet, PushOut& push)
{
    PhysicsNode& node = *obstacle.node;
    const Vec3& point = contact.point;
    if ((push.center - point).Dot(contact.normal) < 0) return false;

    // Up to the height of a step, everything is either floor or wall.
    const bool walkable = IsWalkable(contact.normal), high = point.y > position.y + stepheight;
    Vec3 normal = high ? contact.normal : walkable ? UP * contact.normal.y : Flat(contact.normal);
    float depth = std::min(contact.depth, LARGEST_PUSH);
    const bool yields = node.IsDynamic() || (node.IsCharacter() && node.GetMass() > 0);
    if (yields) node.AddPointForce(normal * (-depth * node.GetMass()), point, true);
    if (!offeet && high && walkable) return false; // that is for the ground probe

    if (walkable && node.IsHeightField())
    {
        depth *= normal.y;
        normal = UP;
    }
    if (!walkable && normal.y >= 0.001f && (!offeet || node.IsHeightField())) // a steep slope lifts nobody
    {
        depth *= Flat(normal).Length();
        normal = FlatDirection(normal);
    }
    if (normal == Vec3()) return false;
    if (normal.y < 0 && point.y < position.y + height * 0.9f)
        normal = FlatDirection(normal); // only the head is pushed down

    if (offeet && walkable)
    {
        airborne = false;
        groundnormal = normal;
        normal = UP;
        velocity.y = node.GetPointVelocity(point).y;
        position.y = point.y;
    }
    else
    {
        const Vec3 correction = normal * (depth * (yields ? YIELDING_SHARE : 1));
        push.least = Min(push.least, correction);
        push.most = Max(push.most, correction);
        topspeed = std::max(topspeed, node.GetPointVelocity(point).Dot(FlatDirection(normal)));
    }
    normal = normal.Normalize();
    ReportContact(node, point, normal, std::max((node.GetPointVelocity(point) - push.velocity).Dot(normal), 0.f), 0);
    return true;
}

void PhysicsPlayer::Detect(const Obstacle& obstacle, const Solid& torso)
{
    if (FindContacts(Place(torso, position), Place(obstacle), 1).empty()) return;
    restless = true;
    ReportContact(*obstacle.node, {}, {}, 0, 0);
}

void PhysicsPlayer::ReportContact(const PhysicsNode& node, const Vec3& point, const Vec3& normal, float speed,
                                  int attribute)
{
    const auto same = [&](const Report& report)
    { return report.node == &node && report.normal.DistanceToPoint(normal) < 0.5f; };
    if (std::ranges::any_of(reports, same) || !world->dynamics->ClaimPair(*this, node)) return;
    reports.push_back({ &node, normal });
    world->AddCollision(*this, node, point, normal, speed, attribute);
}

}
