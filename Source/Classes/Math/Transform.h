#pragma once

#include "Math/Geometry/dAabb.h"
#include "Math/dMat4.h"
#include "Math/dQuat.h"

/// Carries a value from one space into another. A space is the matrix that takes it to the world:
///
///     const Vec3 local = TransformPoint(point, Mat4(), door);     // from the world into the door's space
///     const Vec3 world = TransformVector(Vec3(0, 0, 1), door, Mat4());
namespace Corvane
{

Vec3 TransformPoint(const Vec3& point, const Mat4& source, const Mat4& destination);
Vec3 TransformPoint(float x, float y, float z, const Mat4& source, const Mat4& destination);
dVec3 TransformPoint(const dVec3& point, const dMat4& source, const dMat4& destination);
dVec3 TransformPoint(double x, double y, double z, const dMat4& source, const dMat4& destination);

/// A direction: turned and scaled, not moved.
Vec3 TransformVector(const Vec3& vector, const Mat4& source, const Mat4& destination);
Vec3 TransformVector(float x, float y, float z, const Mat4& source, const Mat4& destination);
dVec3 TransformVector(const dVec3& vector, const dMat4& source, const dMat4& destination);
dVec3 TransformVector(double x, double y, double z, const dMat4& source, const dMat4& destination);

/// A direction of length 1; zero stays zero.
Vec3 TransformNormal(const Vec3& normal, const Mat4& source, const Mat4& destination);
Vec3 TransformNormal(float x, float y, float z, const Mat4& source, const Mat4& destination);

/// From a space into the world. Unlike a direction it stays at right angles to its surface under any scale.
Vec3 TransformSurfaceNormal(const Vec3& normal, const Mat4& space);

/// Of a sphere, from the world into a space. Under an uneven scale it is nowhere too small.
float TransformRadius(float radius, const Mat4& space);

/// Scale does not reach a rotation. Vectors are Euler angles.
Quat TransformRotation(const Quat& rotation, const Mat4& source, const Mat4& destination);
Vec3 TransformRotation(const Vec3& rotation, const Mat4& source, const Mat4& destination);
Vec3 TransformRotation(float x, float y, float z, const Mat4& source, const Mat4& destination);
dQuat TransformRotation(const dQuat& rotation, const dMat4& source, const dMat4& destination);
dVec3 TransformRotation(const dVec3& rotation, const dMat4& source, const dMat4& destination);
dVec3 TransformRotation(double x, double y, double z, const dMat4& source, const dMat4& destination);

Plane TransformPlane(const Plane& plane, const Mat4& source, const Mat4& destination); ///< keeps its points
Plane TransformPlane(float x, float y, float z, float d, const Mat4& source, const Mat4& destination);
dPlane TransformPlane(const dPlane& plane, const dMat4& source, const dMat4& destination);
dPlane TransformPlane(double x, double y, double z, double d, const dMat4& source, const dMat4& destination);

/// The box around the carried box: exact, or a cheaper cube that holds it whole.
Aabb TransformAabb(const Aabb& box, const Mat4& source, const Mat4& destination, bool exact = false);
dAabb TransformAabb(const dAabb& box, const dMat4& source, const dMat4& destination, bool exact = false);

/// The script functions of the same names.
void BindTransformFunctions(lua_State* L);

}
