#pragma once

#include "Physics/Simulation/Bullet.h"
#include "Physics/Simulation/PhysicsJoint.h"

/// What joints need and Bullet's own do not give. For the source files of `Physics` only.
namespace Corvane::Physics
{

/// Bars the closed axes. Bullet's own pushes each body at its own pivot. Along a slider or a plane these are apart, so
/// that would turn both, and they would spin faster and faster.
class AxisLock : public btGeneric6DofSpring2Constraint
{
public:
    using btGeneric6DofSpring2Constraint::btGeneric6DofSpring2Constraint;

    void getInfo1(btConstraintInfo1* info) override;
    void getInfo2(btConstraintInfo2* info) override;

private:
    int rows = 0;
};

/// A fixed number of rows for Bullet's solver. Each pushes the second body, and the first the other way.
class RowConstraint : public btTypedConstraint
{
public:
    void getInfo1(btConstraintInfo1* info) override { *info = { rows, 0 }; }
    void setParam(int, btScalar value, int) override { correction = value; }
    btScalar getParam(int, int) const override { return correction; }

protected:
    /// What an impulse of 1 does to the second body, at its centre of mass.
    struct Push
    {
        btVector3 linear, angular;
    };

    RowConstraint(btRigidBody& first, btRigidBody& second, int rows);

    /// Asks for a speed along the push, by an impulse within the bounds.
    void SetRow(btConstraintInfo2& info, int row, const Push& push, float speed, float lower, float upper) const;

    /// Lets the bodies go against the push by no more than `room`; empty for no limit.
    void SetLimit(btConstraintInfo2& info, int row, const Push& push, std::optional<float> room) const;

    /// The speed that leads to a target: never so fast that `strength` could not stop there.
    float Approach(const Push& push, float gap, float strength, float rate);

    float GetMobility(const Push& push) const; ///< the speed that an impulse of 1 gives

    float correction = 0.3f; // the share of a gap that one step closes

private:
    Push GetReaction(const Push& push) const;

    const int rows;
};

/// Limits, motor, friction and spring along the x axis of two frames, or about it. Bullet's know no whole turns.
class AxisDrive : public RowConstraint
{
public:
    AxisDrive(btRigidBody& first, btRigidBody& second, const btTransform& firstframe, const btTransform& secondframe,
              bool turns, AxisSettings& settings);

    void Measure(); ///< the settings' offset
    void getInfo2(btConstraintInfo2* info) override;

private:
    Push GetPush() const;

    const btTransform firstframe, secondframe;
    const bool turns;
    AxisSettings& settings;
};

/// How far the x axis of the second frame may swing from that of the first, and twist. Bullet's limits act only once
/// they are passed, so a limb that rests against one chatters.
class BallLimits : public RowConstraint
{
public:
    /// `limits` are the cone and the twist in degrees; 0 is no cone.
    BallLimits(btRigidBody& first, btRigidBody& second, const btTransform& firstframe, const btTransform& secondframe,
               const Vec2& limits);

    void getInfo2(btConstraintInfo2* info) override;

private:
    const btMatrix3x3 firstaxes, secondaxes;
    const Vec2& limits;
};

/// Leads a frame of a body to a pose. It measures the shortest turn; Bullet's Euler angles fail at a quarter turn.
class Lead : public RowConstraint
{
public:
    Lead(btRigidBody& anchor, btRigidBody& body, const btTransform& frame, const LeadSettings& settings);

    void getInfo2(btConstraintInfo2* info) override;

private:
    const btTransform frame;
    const LeadSettings& settings;
};

}
