#pragma once

#include "Core/Object.h"
#include "Math/Quat.h"

namespace Corvane
{

class Entity;

namespace Core
{
class ThreadManager;
}

namespace Physics
{
class PhysicsJoint;
}

/// Ties an entity to another one, or to the world, for as long as it has a mass.
///
///     auto hinge = CreateHingeJoint(post, Vec3(0, 1, 0), nullptr, door);
///     hinge->SetLimits(0, 90);
///     hinge->SetMaxTorque(100);   // switches the motor on
///     hinge->SetPose(90);
///
/// Angles are degrees. The two entities do not collide with each other; only a character stands on what a slider or a
/// plane joint ties to it. When somebody puts one of them elsewhere, the other comes along. A joint lasts while
/// somebody owns it and both entities exist, whenever their bodies come and go; a setting that its kind does not have
/// changes nothing.
class Joint : public Object
{
public:
    ~Joint() override;
    static void BindClass(lua_State* L);

    void Break();
    void JoinBodies(); ///< those that the two entities have now

    void SetPose(float value);                                ///< where a hinge's or slider's motor goes
    void SetPose(const Vec3& position, const Quat& rotation); ///< where a kinematic joint leads its entity
    void SetPose(const Vec3& position, const Vec3& rotation);

    /// (0, 0) for none. Of a ball and socket: its cone (0 for none), then its twist (360 for none).
    void SetLimits(float lower, float upper);
    void SetMotorSpeed(float speed);
    void SetMaxForce(float force);   ///< of a slider's motor, which is off at 0, or of a kinematic joint
    void SetMaxTorque(float torque); ///< of a hinge's motor, which is off at 0, or of a kinematic joint
    void SetFriction(float friction);
    void SetSpring(float relaxation, float stiffness, float damping); ///< toward offset 0; the first has no effect

    Vec2 GetLimits() const { return limits; }
    float GetOffset() const { return offset; }
    float GetMaxForce() const { return maxforce; }
    std::shared_ptr<Entity> GetParent() const { return parent.lock(); }
    std::shared_ptr<Entity> GetChild() const { return child.lock(); }

    float offset = 0; // a hinge's angle or a slider's travel: as the last step measured it, or as it was last asked for

private:
    friend struct JointFactory;

    template<class Operation, class... Arguments>
    void Send(Operation operation, Arguments... arguments);
    float Clamp(float value) const;

    std::shared_ptr<Physics::PhysicsJoint> twin;
    std::weak_ptr<Core::ThreadManager> manager; // the twin's thread, which outlives the child
    std::weak_ptr<Entity> parent, child;
    Vec2 limits;
    float maxforce = 1;
};

// Positions and pins are global. Empty when there is no child, the parent is the child or lives in another world, or
// the pin has no length.
std::shared_ptr<Joint> CreateBallAndSocketJoint(const Vec3& position, const std::shared_ptr<Entity>& parent,
                                                const std::shared_ptr<Entity>& child);
std::shared_ptr<Joint> CreateHingeJoint(const Vec3& position, const Vec3& pin, const std::shared_ptr<Entity>& parent,
                                        const std::shared_ptr<Entity>& child);
std::shared_ptr<Joint> CreateSliderJoint(const Vec3& position, const Vec3& pin, const std::shared_ptr<Entity>& parent,
                                         const std::shared_ptr<Entity>& child);

/// The child slides in the plane through its own position, and turns about the normal only.
std::shared_ptr<Joint> CreatePlaneJoint(const Vec3& position, const Vec3& normal, const std::shared_ptr<Entity>& parent,
                                        const std::shared_ptr<Entity>& child);

/// Holds the entity by its origin.
std::shared_ptr<Joint> CreateKinematicJoint(const Vec3& position, const std::shared_ptr<Entity>& entity);

}
