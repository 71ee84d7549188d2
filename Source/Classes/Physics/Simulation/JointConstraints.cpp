#include "Physics/Simulation/JointConstraints.h"

#include <algorithm>
#include <cmath>

namespace Corvane::Physics
{

namespace
{

constexpr float ARRIVAL_GAP = 0.001f;
constexpr float WEAKEST_SPRING = 1e-12f;
constexpr float FOLDED_COSINE = -0.95f;

enum AxisRow
{
    SPRING,
    MOTOR, // or friction
    LOWER_LIMIT,
    UPPER_LIMIT,
    AXIS_ROWS,
};

std::optional<float> When(bool condition, float value)
{
    return condition ? std::optional(value) : std::nullopt;
}

void Store(btScalar* destination, const btVector3& vector)
{
    std::copy_n(static_cast<const btScalar*>(vector), 3, destination);
}

}

void AxisLock::getInfo1(btConstraintInfo1* info)
{
    btGeneric6DofSpring2Constraint::getInfo1(info);
    rows = info->m_numConstraintRows;
}

void AxisLock::getInfo2(btConstraintInfo2* info)
{
    btGeneric6DofSpring2Constraint::getInfo2(info);
    const btVector3 arm = getCalculatedTransformB().getOrigin() - m_rbA.getCenterOfMassPosition();
    for (int at = 0; at < rows * info->rowskip; at += info->rowskip)
    {
        const btScalar* const push = info->m_J1linearAxis + at;
        const btVector3 axis(push[0], push[1], push[2]);
        if (!axis.isZero()) Store(info->m_J1angularAxis + at, arm.cross(axis));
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

/// A body may arrive at a limit within the step; one that is beyond it comes back gently.
void RowConstraint::SetLimit(btConstraintInfo2& info, int row, const Push& push, std::optional<float> room) const
{
    const float speed = room ? -*room * info.fps * (*room < 0 ? correction : 1) : 0;
    SetRow(info, row, push, speed, 0, room ? INFINITY : 0);
}

float RowConstraint::GetMobility(const Push& push) const
{
    const auto of = [](const btRigidBody& body, const Push& p)
    { return body.getInvMass() * p.linear.length2() + p.angular.dot(body.getInvInertiaTensorWorld() * p.angular); };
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

    // The spring's force at the end of the step is stable at any stiffness, but wears the swing out. That of the start
    // keeps it, and serves as long as the step is a small part of it.
    const float swing = settings.stiffness * GetMobility(push) * seconds * seconds;
    const float late = std::clamp(swing * swing, 1e-4f, 1.f);
    const float resistance = settings.stiffness > 0 ? settings.stiffness * seconds * late + settings.damping : 0;
    const float give = resistance > WEAKEST_SPRING ? 1 / resistance : 0, pull = give > 0 ? INFINITY : 0;
    SetRow(*info, SPRING, push, -offset * (settings.stiffness * give), -pull, pull);
    info->cfm[SPRING * info->rowskip] = give * rate;

    float speed = 0;
    if (settings.motor && settings.speed > 0) // without speed it is a brake, and may sleep
    {
        const float target = settings.limited ? std::clamp(settings.target, lower, upper) : settings.target;
        speed = std::clamp(Approach(push, target - offset, settings.strength, rate), -settings.speed, settings.speed);
    }
    const float impulse = (settings.motor ? settings.strength : settings.friction) * seconds;
    SetRow(*info, MOTOR, push, speed, -impulse, impulse);

    SetLimit(*info, LOWER_LIMIT, push, When(settings.limited, offset - lower));
    SetLimit(*info, UPPER_LIMIT, { -push.linear, -push.angular }, When(settings.limited, upper - offset));
}

BallLimits::BallLimits(btRigidBody& first, btRigidBody& second, const btTransform& firstframe,
                       const btTransform& secondframe, const Vec2& limits)
    : RowConstraint(first, second, 3), firstaxes(firstframe.getBasis()), secondaxes(secondframe.getBasis()),
      limits(limits)
{
}

void BallLimits::getInfo2(btConstraintInfo2* info)
{
    const btMatrix3x3 first = m_rbA.getWorldTransform().getBasis() * firstaxes;
    const btMatrix3x3 second = m_rbB.getWorldTransform().getBasis() * secondaxes;
    const btVector3 a = first.getColumn(0), b = second.getColumn(0), none(0, 0, 0);
    const float cone = std::abs(limits.x) * SIMD_RADS_PER_DEG, widest = std::abs(limits.y) * SIMD_RADS_PER_DEG;

    const float swing = std::atan2(a.cross(b).length(), a.dot(b));
    SetLimit(*info, 0, { none, b.cross(a).safeNormalize() }, When(cone > 0, cone - swing));

    // Folded right back, a limb has no twist to speak of.
    const btMatrix3x3 between = first.transposeTimes(second);
    const float twist = std::atan2(between[2][1] - between[1][2], between[1][1] + between[2][2]);
    const bool limited = widest < SIMD_PI && a.dot(b) > FOLDED_COSINE;
    const btVector3 pin = limited ? (a + b) / (1 + a.dot(b)) : a;
    SetLimit(*info, 1, { none, pin }, When(limited, widest + twist));
    SetLimit(*info, 2, { none, -pin }, When(limited, widest - twist));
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
