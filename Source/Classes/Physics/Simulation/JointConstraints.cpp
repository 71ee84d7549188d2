#include "Physics/Simulation/JointConstraints.h"

#include <algorithm>

namespace Corvane::Physics
{

namespace
{

constexpr float ARRIVAL_GAP = 0.001f;

enum AxisRow
{
    SPRING,
    MOTOR, // or friction
    LOWER_LIMIT,
    UPPER_LIMIT,
    AXIS_ROWS,
};

void Store(btScalar* destination, const btVector3& vector)
{
    std::copy_n(static_cast<const btScalar*>(vector), 3, destination);
}

}

RowConstraint::RowConstraint(btRigidBody& first, btRigidBody& second, int rows)
    : btTypedConstraint(D6_CONSTRAINT_TYPE, first, second), rows(rows)
{
}

RowConstraint::Push RowConstraint::GetReaction(const Push& push) const
{
    const btVector3 arm = m_rbB.getCenterOfMassPosition() - m_rbA.getCenterOfMassPosition();
    return { -push.linear, -push.angular - arm.cross(push.linear) };
}

void RowConstraint::SetRow(btConstraintInfo2& info, int row, const Push& push, float speed, float lower,
                           float upper) const
{
    const int at = row * info.rowskip;
    const Push reaction = GetReaction(push);
    Store(info.m_J1linearAxis + at, reaction.linear);
    Store(info.m_J1angularAxis + at, reaction.angular);
    Store(info.m_J2linearAxis + at, push.linear);
    Store(info.m_J2angularAxis + at, push.angular);
    info.m_constraintError[at] = speed;
    info.m_lowerLimit[at] = lower;
    info.m_upperLimit[at] = upper;
}

float RowConstraint::GetMobility(const Push& push) const
{
    const auto of = [](const btRigidBody& body, const Push& p)
    { return body.getInvMass() * p.linear.length2() + p.angular.dot(body.getInvInertiaTensorWorld() * p.angular); };
    return of(m_rbA, GetReaction(push)) + of(m_rbB, push);
}

float RowConstraint::GetSpeed(const Push& push, float seconds) const
{
    const auto of = [=](const btRigidBody& body, const Push& p)
    {
        return p.linear.dot(body.getLinearVelocity() + body.getTotalForce() * body.getInvMass() * seconds) +
               p.angular.dot(body.getAngularVelocity() +
                             body.getInvInertiaTensorWorld() * body.getTotalTorque() * seconds);
    };
    return of(m_rbA, GetReaction(push)) + of(m_rbB, push);
}

float RowConstraint::Approach(const Push& push, float gap, float strength, float rate)
{
    if (strength > 0 && std::abs(gap) > ARRIVAL_GAP) m_rbB.setDeactivationTime(0); // however slowly it gets there
    const float stoppable = std::sqrt(strength * GetMobility(push) * std::abs(gap));
    return std::clamp(gap * rate * correction, -stoppable, stoppable);
}

AxisDrive::AxisDrive(btRigidBody& first, btRigidBody& second, const btTransform& firstframe,
                     const btTransform& secondframe, bool turns, AxisSettings& settings)
    : RowConstraint(first, second, AXIS_ROWS), firstframe(firstframe), secondframe(secondframe), turns(turns),
      settings(settings)
{
}

void AxisDrive::Measure()
{
    const btTransform between =
        (m_rbA.getWorldTransform() * firstframe).inverseTimes(m_rbB.getWorldTransform() * secondframe);
    const float angle = std::atan2(between.getBasis()[2][1], between.getBasis()[1][1]);
    const float offset =
        turns ? angle + SIMD_2_PI * std::round((settings.offset - angle) / SIMD_2_PI) : between.getOrigin().x();
    if (std::isfinite(offset)) settings.offset = offset;
}

/// A bare torque would turn a door about its own middle, and the solver would need many rounds to make that a turn
/// about the pin. This push has the same moment about the pin, and gives that turn at once.
AxisDrive::Push AxisDrive::GetPush() const
{
    const btTransform pivot = m_rbA.getWorldTransform() * firstframe;
    const btVector3 pin = pivot.getBasis().getColumn(0), none(0, 0, 0);
    if (!turns) return { pin, none };
    if (m_rbB.getInvMass() == 0) return { none, pin };

    const btMatrix3x3& axes = m_rbB.getWorldTransform().getBasis();
    const btVector3 path = pin.cross(m_rbB.getCenterOfMassPosition() - pivot.getOrigin());
    const btVector3 momentum = path * m_rbB.getMass(), spin = axes * (m_rbB.getLocalInertia() * (pin * axes));
    const float inertia = momentum.dot(path) + spin.dot(pin);
    return { momentum / inertia, spin / inertia };
}

void AxisDrive::getInfo2(btConstraintInfo2* info)
{
    Measure();
    const Push push = GetPush();
    const float rate = info->fps, seconds = 1 / rate, offset = settings.offset;
    const auto [lower, upper] = std::minmax(settings.lower, settings.upper);

    // The spring's force at the end of the step: stable at any stiffness.
    const float resistance = settings.stiffness > 0 ? settings.stiffness * seconds + settings.damping : 0;
    const float pull = -seconds * (settings.stiffness * offset + resistance * GetSpeed(push, seconds)) /
                       (1 + seconds * resistance * GetMobility(push));
    SetRow(*info, SPRING, push, 0, pull, pull);

    float speed = 0;
    if (settings.motor)
    {
        const float target = settings.limited ? std::clamp(settings.target, lower, upper) : settings.target;
        speed = std::clamp(Approach(push, target - offset, settings.strength, rate), -settings.speed, settings.speed);
    }
    const float impulse = (settings.motor ? settings.strength : settings.friction) * seconds;
    SetRow(*info, MOTOR, push, speed, -impulse, impulse);

    // A body may arrive at a limit within the step; one that is beyond it comes back gently.
    const auto allowed = [&](float room) { return room * rate * (room < 0 ? correction : 1); };
    const float any = settings.limited ? SIMD_INFINITY : 0;
    SetRow(*info, LOWER_LIMIT, push, -allowed(offset - lower), 0, any);
    SetRow(*info, UPPER_LIMIT, push, allowed(upper - offset), -any, 0);
}

Lead::Lead(btRigidBody& anchor, btRigidBody& body, const btTransform& frame, const LeadSettings& settings)
    : RowConstraint(anchor, body, 6), frame(frame), settings(settings)
{
}

void Lead::getInfo2(btConstraintInfo2* info)
{
    const btTransform held = m_rbB.getWorldTransform() * frame;
    const btTransform target = ToBullet(Mat4(settings.position, settings.rotation, Vec3(1)));
    btQuaternion turn = target.getRotation() * held.getRotation().inverse();
    if (turn.w() < 0) turn = -turn;
    const btVector3 half(turn.x(), turn.y(), turn.z());
    const float sine = half.length();
    const btVector3 angles = sine > 0 ? half * (2 * std::atan2(sine, turn.w()) / sine) : half;
    const btVector3 shift = target.getOrigin() - held.getOrigin();
    const btVector3 arm = held.getOrigin() - m_rbB.getCenterOfMassPosition();

    const auto lead = [&](int row, const Push& push, float gap, float strength) {
        SetRow(*info, row, push, Approach(push, gap, strength, info->fps), -strength / info->fps, strength / info->fps);
    };
    for (int n = 0; n < 3; ++n)
    {
        const btVector3& axis = btMatrix3x3::getIdentity()[n];
        lead(n, { axis, arm.cross(axis) }, shift[n], settings.maxforce);
        lead(n + 3, { { 0, 0, 0 }, axis }, angles[n], settings.maxtorque);
    }
}

}
