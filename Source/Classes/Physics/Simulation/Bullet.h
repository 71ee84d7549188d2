#pragma once

#include "Math/Mat4.h"

#include <btBulletDynamicsCommon.h>

#include <cmath>

/// The way to Bullet's types and back. For the source files of `Physics` only.
namespace Corvane::Physics
{

inline btVector3 ToBullet(const Vec3& v)
{
    return { v.x, v.y, v.z };
}

inline Vec3 ToVec3(const btVector3& v)
{
    return Vec3(v.x(), v.y(), v.z());
}

/// Of a matrix that neither scales nor mirrors. Its rows are Bullet's columns.
inline btTransform ToBullet(const Mat4& m)
{
    return btTransform({ m.i.x, m.j.x, m.k.x, m.i.y, m.j.y, m.k.y, m.i.z, m.j.z, m.k.z }, ToBullet(m.t.xyz()));
}

inline Mat4 ToMat4(const btTransform& transform)
{
    const btMatrix3x3& basis = transform.getBasis();
    return { ToVec3(basis.getColumn(0)), ToVec3(basis.getColumn(1)), ToVec3(basis.getColumn(2)),
             ToVec3(transform.getOrigin()) };
}

inline btTransform Translation(const btVector3& origin)
{
    return btTransform(btMatrix3x3::getIdentity(), origin);
}

/// On the way from one place to another, at a time from 0 to 1.
inline btTransform Interpolate(const btTransform& from, const btTransform& to, float time)
{
    return btTransform(from.getRotation().slerp(to.getRotation(), time), from.getOrigin().lerp(to.getOrigin(), time));
}

/// The shortest one, about its axis. Bullet's own function loses slow turns to rounding.
inline btVector3 GetTurn(const btMatrix3x3& from, const btMatrix3x3& to)
{
    btQuaternion turn;
    to.timesTranspose(from).getRotation(turn);
    const btVector3 axis = btVector3(turn.x(), turn.y(), turn.z()) * (turn.w() < 0 ? -1.f : 1.f);
    const float sine = axis.length();
    return sine > 0 ? axis * (2 * std::atan2(sine, std::abs(turn.w())) / sine) : axis;
}

}
