#pragma once

#include "Math/Mat4.h"

#include <btBulletDynamicsCommon.h>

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

}
