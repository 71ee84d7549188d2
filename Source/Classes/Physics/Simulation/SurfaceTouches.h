#pragma once

#include "Physics/Simulation/SurfaceFaces.h"

#include <vector>

namespace Corvane::Physics
{

constexpr float SIDE_TILT = 0.1f; // a side that leans by less faces a triangle with all its corners

/// Between two pieces, that does not stop a shape.
float GetLowStep(const btConvexShape& shape);

struct Touch
{
    btVector3 point;  // on the shape
    btVector3 normal; // toward it
    float gap;
    int attribute;
};

/// Where a shape touches the triangles of a surface, or the sides of a solid that serves as one. `bearing` is that of
/// the surface, `way` that of the shape against it in a 60th of a second. One that is met `alone` has nothing beside it
/// that counts. One that `enters` just now goes out where it has come in, which may not be the shortest way. For the
/// source files of `Physics` only.
std::vector<Touch> MeetSurface(const btConvexShape& shape, const btCollisionShape& surface, const Bearing& bearing,
                               const btVector3& way, const Surroundings& surroundings, float reach, bool alone,
                               bool enters);

}
