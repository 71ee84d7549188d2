/*
 * Makes joints and passes what is asked of them on to a twin in the physics thread. The creating
 * functions go through JointFactory::Create, which checks the input, ties the joint to its
 * entities and posts the twin's first operation. From then on the setters reach the twin through
 * Send. Break posts the release and lets go of both entities, after which further settings go
 * nowhere.
 */
#include "Physics/Joint.h"

#include "Entities/Entity.h"
#include "Math/Math.h"
#include "Physics/Simulation/PhysicsJoint.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "World/World.h"

#include <algorithm>

namespace Corvane
{

using Physics::PhysicsJoint;

struct JointFactory
{
    static std::shared_ptr<Joint> Create(void (PhysicsJoint::*create)(), const Vec3& position, const Vec3& pin,
                                         const std::shared_ptr<Entity>& parent, const std::shared_ptr<Entity>& child)
    {
        if (!child || parent == child) return nullptr;
        if (parent && parent->GetWorld() != child->GetWorld()) return nullptr;
        // The squared length must be a normal number, which rules out zero, infinity, NaN and tiny
        // pins: a length of 1e-20 squares to 1e-40, below the normal range of a float.
        if (!Physics::IsUsable(position) || !std::isnormal(pin.Dot(pin))) return nullptr;

        auto joint = std::make_shared<Joint>();
        joint->parent = parent;
        joint->child = child;
        // Cone and twist both free, as SetLimits counts them for this kind; the default (0, 0)
        // means no limits for the others.
        if (create == &PhysicsJoint::CreateBallAndSocket) joint->limits = { 0, 360 };
        if (parent) Register(*parent, joint);
        Register(*child, joint);

        // A plain pivot needs a body, too, to take the other one along where it is moved.
        for (const auto& end : { parent, child })
            if (end && end->GetMass() == 0 && !end->GetCollider()) end->CreatePhysicsNode();
        // Without a world there is no thread to post to; the joint then stays without a twin, and
        // Send drops what it is given.
        const std::shared_ptr<World> world = child->GetWorld();
        if (!world) return joint;
        if (parent) parent->SendBodyPose();
        child->SendBodyPose();
        joint->manager = world->physicsmanager;
        joint->twin = std::make_shared<PhysicsJoint>();
        joint->twin->joint = joint;
        joint->twin->parent = parent ? parent->physicsnode : nullptr;
        joint->twin->child = child->physicsnode;
        joint->twin->places = { GetPlace(parent), GetPlace(child) };
        joint->twin->position = position;
        joint->twin->pin = pin.Normalize();
        // The twin is filled in before this first post; from here on it is changed only by posted
        // operations.
        joint->Send(create);
        return joint;
    }

    static Mat4 GetPlace(const std::shared_ptr<Entity>& entity) { return entity ? entity->TakeBodyPose() : Mat4(); }

    static void Register(Entity& entity, const std::shared_ptr<Joint>& joint)
    {
        // Expired joints are cleared only when the list is full, before it would have to grow.
        // With 4 places of which 3 have expired, 1 entry stays and the new one fits.
        if (entity.joints.size() == entity.joints.capacity())
            std::erase_if(entity.joints, [](const std::weak_ptr<Joint>& other) { return other.expired(); });
        entity.joints.push_back(joint);
    }
};

template<class Operation, class... Arguments>
void Joint::Send(Operation operation, Arguments... arguments)
{
    if (const auto thread = manager.lock()) thread->Post(twin, operation, arguments...);
}

Joint::~Joint()
{
    Break();
}

void Joint::Break()
{
    // Emptying `manager` first lets the destructor run after an earlier Break without a second
    // release.
    if (const auto thread = std::exchange(manager, {}).lock()) thread->Post(std::move(twin), &PhysicsJoint::Release);
    twin = nullptr;
    parent.reset();
    child.reset();
}

void Joint::JoinBodies()
{
    const auto above = parent.lock(), below = child.lock();
    // Nothing is sent once the child is gone; a missing parent is passed as null with a default
    // matrix.
    if (below)
        Send(&PhysicsJoint::Join, above ? above->physicsnode : nullptr, below->physicsnode,
             JointFactory::GetPlace(above));
}

float Joint::Clamp(float value) const
{
    // std::clamp needs its bounds in order, and limits may come reversed: with (90, 0), 120
    // becomes 90.
    const auto [lower, upper] = std::minmax(limits.x, limits.y);
    return limits == Vec2() ? value : std::clamp(value, lower, upper);
}

void Joint::SetPose(float value)
{
    if (child.expired() || !std::isfinite(value)) return;
    offset = Clamp(value);
    Send(&PhysicsJoint::SetPose, offset);
}

void Joint::SetPose(const Vec3& position, const Quat& rotation)
{
    if (child.expired() || !IsFinite(position) || !IsFinite(rotation)) return;
    Send(&PhysicsJoint::SetTargetPosition, position);
    Send(&PhysicsJoint::SetTargetRotation, rotation);
}

void Joint::SetPose(const Vec3& position, const Vec3& rotation)
{
    SetPose(position, Quat(rotation));
}

void Joint::SetLimits(float lower, float upper)
{
    const Vec2 wanted(lower, upper);
    if (child.expired() || !IsFinite(wanted) || wanted == limits) return;
    limits = wanted;
    Send(&PhysicsJoint::SetLimits, lower, upper);
    // An offset outside the new limits moves to the nearer one: 80 under limits 0 to 45 is sent
    // again as 45.
    if (Clamp(offset) != offset) SetPose(offset);
}

void Joint::SetMotorSpeed(float speed)
{
    Send(&PhysicsJoint::SetMotorSpeed, speed);
}

void Joint::SetMaxForce(float force)
{
    if (child.expired() || !std::isfinite(force)) return;
    maxforce = force;
    Send(&PhysicsJoint::SetMaxForce, force);
}

void Joint::SetMaxTorque(float torque)
{
    Send(&PhysicsJoint::SetMaxTorque, torque);
}

void Joint::SetFriction(float friction)
{
    Send(&PhysicsJoint::SetFriction, friction);
}

void Joint::SetSpring(float relaxation, float stiffness, float damping)
{
    Send(&PhysicsJoint::SetSpring, relaxation, stiffness, damping);
}

std::shared_ptr<Joint> CreateBallAndSocketJoint(const Vec3& position, const std::shared_ptr<Entity>& parent,
                                                const std::shared_ptr<Entity>& child)
{
    // The caller gives no pin, but Create refuses one without length, so the x axis is passed.
    return JointFactory::Create(&PhysicsJoint::CreateBallAndSocket, position, Vec3(1, 0, 0), parent, child);
}

std::shared_ptr<Joint> CreateHingeJoint(const Vec3& position, const Vec3& pin, const std::shared_ptr<Entity>& parent,
                                        const std::shared_ptr<Entity>& child)
{
    return JointFactory::Create(&PhysicsJoint::CreateHinge, position, pin, parent, child);
}

std::shared_ptr<Joint> CreateSliderJoint(const Vec3& position, const Vec3& pin, const std::shared_ptr<Entity>& parent,
                                         const std::shared_ptr<Entity>& child)
{
    return JointFactory::Create(&PhysicsJoint::CreateSlider, position, pin, parent, child);
}

std::shared_ptr<Joint> CreatePlaneJoint(const Vec3& position, const Vec3& normal, const std::shared_ptr<Entity>& parent,
                                        const std::shared_ptr<Entity>& child)
{
    return JointFactory::Create(&PhysicsJoint::CreatePlane, position, normal, parent, child);
}

std::shared_ptr<Joint> CreateKinematicJoint(const Vec3& position, const std::shared_ptr<Entity>& entity)
{
    // Null ties the entity, as the child, to the world.
    return JointFactory::Create(&PhysicsJoint::CreateKinematic, position, Vec3(1, 0, 0), nullptr, entity);
}

}
