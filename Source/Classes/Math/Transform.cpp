/*
 * Carries points, directions, rotations, planes and boxes from a source space through the world
 * into a destination space. The source matrix leads to the world and the inverse of the
 * destination leads out of it, so the source is applied first. The templates in the unnamed
 * namespace do the work once for both precisions; the public functions pick the types, and those
 * that take loose numbers pack them and call the form that takes a whole value.
 */
#include "Math/Transform.h"

#include "Math/Geometry/BoxFunctions.h"

#include <algorithm>

namespace Corvane
{

namespace
{

// Each template serves both precisions; M is the matrix.

template<class M>
M WithoutTranslation(M m)
{
    // A matrix times a three-component vector adds t, so directions and rotations need it cleared.
    m.t = { 0, 0, 0, 1 };
    return m;
}

template<class M, class V>
V CarryPoint(const V& point, const M& source, const M& destination)
{
    // With the source moved by (10, 0, 0) and the destination by (4, 0, 0), the point (1, 0, 0) is
    // (11, 0, 0) in the world and comes out as (7, 0, 0).
    return destination.Inverse() * (source * point);
}

template<class M, class V>
V CarryVector(V vector, const M& source, const M& destination)
{
    // M() stands for the world, where a direction needs no change; the tests save a product here
    // and an inversion below.
    if (source != M()) vector = WithoutTranslation(source) * vector;
    if (destination != M()) vector = WithoutTranslation(destination.Inverse()) * vector;
    return vector;
}

template<class M, class Q>
Q CarryRotation(const Q& rotation, const M& source, const M& destination)
{
    M m;
    m.MakeRotation(rotation);
    // Passing through a quaternion between the two spaces keeps the scale of the source from
    // mixing with the destination's matrix.
    const Q turned = (WithoutTranslation(source) * m).GetQuaternion();
    m.MakeRotation(turned);
    return (WithoutTranslation(destination.Inverse()) * m).GetQuaternion();
}

template<class M, class V>
V CarrySurfaceNormal(const V& normal, const M& space)
{
    const V i = space.i.xyz(), j = space.j.xyz(), k = space.k.xyz();
    // The cross products of the rows are the inverse transpose times the determinant, found
    // without dividing. With scale (2, 1, 1) the normal (1, 1, 0) turns toward (1, 2, 0), at right
    // angles to the carried surface direction (2, -1, 0).
    const V carried = (j.Cross(k) * V(normal.x) + k.Cross(i) * V(normal.y) + i.Cross(j) * V(normal.z)).Normalize();
    // A mirroring space has a negative determinant, which flipped the sum above; this turns it
    // back.
    return i.Dot(j.Cross(k)) < 0 ? V() - carried : carried;
}

template<class M, class P>
P CarryPlane(const P& plane, const M& source, const M& destination)
{
    const auto normal = plane.GetNormal();
    // The point of the plane nearest the origin, given a normal of length 1: normal (0, 1, 0) with
    // d = -5 gives (0, 5, 0). Point and normal then travel by their own rules.
    const auto point = normal * decltype(normal)(-plane.d);
    return { CarryPoint(point, source, destination), CarrySurfaceNormal(normal, destination.Inverse() * source) };
}

template<class M, class B>
B CarryBox(const B& box, const M& source, const M& destination, bool exact)
{
    using V = decltype(B::size);
    const M inverse = destination.Inverse();
    if (!exact)
    {
        // A cube around the sphere that the longest diagonal reaches.
        const M both = inverse * source;
        const V center = inverse * (source * box.center), half = box.size * V(0.5f);
        const V x = both.i.xyz() * V(half.x), y = both.j.xyz() * V(half.y), z = both.k.xyz() * V(half.z);
        // Four sums are enough, as the other four half diagonals are their opposites. For an
        // unturned, unscaled cube of edge 2 the reach is about 1.73, so the result has edge 3.46
        // instead of 2.
        const V reach(
            std::max({ (x + y + z).Length(), (x + y - z).Length(), (x - y + z).Length(), (x - y - z).Length() }));
        return { center - reach, center + reach };
    }

    // Starts from a real corner, since starting from zero would pull the origin into the box. The
    // loop leaves out corner 0, so box.min must be the corner that GetCorner gives for 0.
    V min = inverse * (source * box.min), max = min;
    for (int corner = 1; corner < 8; ++corner)
    {
        const V carried = inverse * (source * Boxes::GetCorner(box, corner));
        min = Min(min, carried);
        max = Max(max, carried);
    }
    return { min, max };
}

}

Vec3 TransformPoint(const Vec3& point, const Mat4& source, const Mat4& destination)
{
    return CarryPoint(point, source, destination);
}

Vec3 TransformPoint(float x, float y, float z, const Mat4& source, const Mat4& destination)
{
    return TransformPoint(Vec3(x, y, z), source, destination);
}

dVec3 TransformPoint(const dVec3& point, const dMat4& source, const dMat4& destination)
{
    return CarryPoint(point, source, destination);
}

dVec3 TransformPoint(double x, double y, double z, const dMat4& source, const dMat4& destination)
{
    return TransformPoint(dVec3(x, y, z), source, destination);
}

Vec3 TransformVector(const Vec3& vector, const Mat4& source, const Mat4& destination)
{
    return CarryVector(vector, source, destination);
}

Vec3 TransformVector(float x, float y, float z, const Mat4& source, const Mat4& destination)
{
    return TransformVector(Vec3(x, y, z), source, destination);
}

dVec3 TransformVector(const dVec3& vector, const dMat4& source, const dMat4& destination)
{
    return CarryVector(vector, source, destination);
}

dVec3 TransformVector(double x, double y, double z, const dMat4& source, const dMat4& destination)
{
    return TransformVector(dVec3(x, y, z), source, destination);
}

Vec3 TransformNormal(const Vec3& normal, const Mat4& source, const Mat4& destination)
{
    // Length is restored after both spaces; an uneven scale still tilts the result off its
    // surface, which TransformSurfaceNormal avoids.
    return TransformVector(normal, source, destination).Normalize();
}

Vec3 TransformNormal(float x, float y, float z, const Mat4& source, const Mat4& destination)
{
    return TransformNormal(Vec3(x, y, z), source, destination);
}

Vec3 TransformSurfaceNormal(const Vec3& normal, const Mat4& space)
{
    return CarrySurfaceNormal(normal, space);
}

float TransformRadius(float radius, const Mat4& space)
{
    const Vec3 size = space.GetScale();
    // The smallest scale gives the largest radius: 6 under scale (2, 3, 6) becomes 3. Testing the
    // radius first keeps 0 at 0 even where a scale is 0.
    return radius != 0 ? radius / std::min({ size.x, size.y, size.z }) : 0;
}

Quat TransformRotation(const Quat& rotation, const Mat4& source, const Mat4& destination)
{
    return CarryRotation(rotation, source, destination);
}

Vec3 TransformRotation(const Vec3& rotation, const Mat4& source, const Mat4& destination)
{
    // The angles can come back as another triple for the same rotation: with pitch beyond 89.9
    // degrees either way, roll returns as 0 and yaw takes the whole turn.
    return CarryRotation(Quat(rotation), source, destination).ToEuler();
}

Vec3 TransformRotation(float x, float y, float z, const Mat4& source, const Mat4& destination)
{
    return TransformRotation(Vec3(x, y, z), source, destination);
}

dQuat TransformRotation(const dQuat& rotation, const dMat4& source, const dMat4& destination)
{
    return CarryRotation(rotation, source, destination);
}

dVec3 TransformRotation(const dVec3& rotation, const dMat4& source, const dMat4& destination)
{
    return CarryRotation(dQuat(rotation), source, destination).ToEuler();
}

dVec3 TransformRotation(double x, double y, double z, const dMat4& source, const dMat4& destination)
{
    return TransformRotation(dVec3(x, y, z), source, destination);
}

Plane TransformPlane(const Plane& plane, const Mat4& source, const Mat4& destination)
{
    return CarryPlane(plane, source, destination);
}

Plane TransformPlane(float x, float y, float z, float d, const Mat4& source, const Mat4& destination)
{
    return TransformPlane(Plane(x, y, z, d), source, destination);
}

dPlane TransformPlane(const dPlane& plane, const dMat4& source, const dMat4& destination)
{
    return CarryPlane(plane, source, destination);
}

dPlane TransformPlane(double x, double y, double z, double d, const dMat4& source, const dMat4& destination)
{
    return TransformPlane(dPlane(x, y, z, d), source, destination);
}

Aabb TransformAabb(const Aabb& box, const Mat4& source, const Mat4& destination, bool exact)
{
    return CarryBox(box, source, destination, exact);
}

dAabb TransformAabb(const dAabb& box, const dMat4& source, const dMat4& destination, bool exact)
{
    return CarryBox(box, source, destination, exact);
}

}
