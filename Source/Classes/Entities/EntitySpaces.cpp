#include "Entities/EntitySpaces.h"

#include "Entities/Entity.h"

namespace Corvane
{

static Mat4 MatrixOf(const EntitySpace& space)
{
    return space ? space->matrix : Mat4();
}

Vec3 TransformPoint(const Vec3& point, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPoint(point, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformPoint(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPoint(x, y, z, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformVector(const Vec3& vector, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformVector(vector, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformVector(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformVector(x, y, z, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformNormal(const Vec3& normal, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformNormal(normal, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformNormal(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformNormal(x, y, z, MatrixOf(source), MatrixOf(destination));
}

Quat TransformRotation(const Quat& rotation, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformRotation(rotation, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformRotation(const Vec3& rotation, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformRotation(rotation, MatrixOf(source), MatrixOf(destination));
}

Vec3 TransformRotation(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformRotation(x, y, z, MatrixOf(source), MatrixOf(destination));
}

Plane TransformPlane(const Plane& plane, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPlane(plane, MatrixOf(source), MatrixOf(destination));
}

Plane TransformPlane(float x, float y, float z, float d, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPlane(x, y, z, d, MatrixOf(source), MatrixOf(destination));
}

dPlane TransformPlane(const dPlane& plane, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPlane(plane, dMat4(MatrixOf(source)), dMat4(MatrixOf(destination)));
}

dPlane TransformPlane(double x, double y, double z, double d, const EntitySpace& source, const EntitySpace& destination)
{
    return TransformPlane(x, y, z, d, dMat4(MatrixOf(source)), dMat4(MatrixOf(destination)));
}

Aabb TransformAabb(const Aabb& box, const EntitySpace& source, const EntitySpace& destination, bool exact)
{
    if (!source && !destination) return Aabb(box.min, box.max);
    return TransformAabb(box, MatrixOf(source), MatrixOf(destination), exact);
}

}
