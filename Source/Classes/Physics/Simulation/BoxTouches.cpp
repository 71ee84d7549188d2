#include "Physics/Simulation/BoxTouches.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr float SAME_AXIS = 0.99995f; // two boxes with one in common have no edges that cross
constexpr float SAME_SIDE = 0.99f;    // a plank that leans on another one's edge touches that along its whole width
constexpr float FLAT_BIAS = 0.001f;   // what lies nearly flat on a side is met by that
constexpr float BARRED_COSINE = 0.7f; // from there a direction counts as the barred one

struct Box
{
    Box(const btCollisionShape& shape, const btTransform& place)
        : center(place.getOrigin()), half(static_cast<const btBoxShape&>(shape).getHalfExtentsWithMargin()),
          turn(place.getBasis())
    {
    }

    btVector3 GetAxis(int axis) const { return turn.getColumn(axis); }

    /// How far it gets from its center in a direction.
    btScalar GetReach(const btVector3& way) const { return (way * turn).absolute().dot(half); }

    /// The middle of the edge along an axis that is farthest in a direction.
    btVector3 GetEdge(int along, const btVector3& way) const
    {
        btVector3 place = way * turn;
        for (int axis = 0; axis < 3; ++axis) place[axis] = axis == along ? 0 : std::copysign(half[axis], place[axis]);
        return center + turn * place;
    }

    /// The side that looks most in a direction.
    Outline GetSide(const btVector3& way) const
    {
        const btVector3 local = way * turn;
        const int facing = local.absolute().maxAxis(), first = (facing + 1) % 3, second = (facing + 2) % 3;
        Outline side;
        for (const auto& [x, y] : { std::pair(1, 1), std::pair(1, -1), std::pair(-1, -1), std::pair(-1, 1) })
        {
            btVector3 corner;
            corner[facing] = std::copysign(half[facing], local[facing]);
            corner[first] = x * half[first];
            corner[second] = y * half[second];
            side.Add(center + turn * corner);
        }
        return side;
    }

    btVector3 center, half;
    btMatrix3x3 turn;
};

class BoxMeeting
{
public:
    BoxMeeting(const btCollisionShape& first, const btCollisionShape& second, const btTransform& place,
               const btVector3& way, float reach, const btVector3& barred)
        : shape(first, btTransform::getIdentity()), surface(second, place), barred(barred)
    {
        if (!FindParting(std::max<btScalar>(reach, way.length()))) return;
        widest = std::max<btScalar>(reach, -way.dot(up));
        if (shapeaxis < 0)
            MeetSide(surface, surfaceaxis, up, shape);
        else if (surfaceaxis < 0)
            MeetSide(shape, shapeaxis, -up, surface);
        else
            MeetEdge();
    }

    bool IsDeeperThan(float depth) const { return gap < -depth; }

    std::vector<Touch> touches;

private:
    /// Finds the direction in which they are farthest apart. Returns false if they can't touch.
    bool FindParting(btScalar farthest)
    {
        int slight = 0, othersslight = 0;
        for (int axis = 0; axis < 3; ++axis) slight += Measure(surface.GetAxis(axis), axis, -1, 0) > -SEAM_WIDTH;
        for (int axis = 0; axis < 3; ++axis)
            othersslight += Measure(shape.GetAxis(axis), -1, axis, FLAT_BIAS) > -SEAM_WIDTH;
        // Where boxes lie side by side, the next one begins there, and its end would stop what slides over them.
        if (gap > farthest || slight > 1 || othersslight > 1) return false;
        for (int axis = 0; axis < 3; ++axis)
            if (const btVector3 cosines = surface.GetAxis(axis).absolute(); cosines[cosines.maxAxis()] > SAME_AXIS)
                return true;
        const btVector3 side = up;
        for (int axis = 0; axis < 3; ++axis)
            for (int other = 0; other < 3; ++other)
                if (const btVector3 way = surface.GetAxis(axis).cross(shape.GetAxis(other)).normalized();
                    std::abs(way.dot(side)) < SAME_SIDE)
                    Measure(way, axis, other, FLAT_BIAS);
        return true;
    }

    /// How far they are apart along an axis, which counts if that is more than along others by a bias.
    btScalar Measure(const btVector3& axis, int ofsurface, int ofshape, btScalar bias)
    {
        const btScalar distance = axis.dot(shape.center - surface.center);
        const btScalar apart = std::abs(distance) - surface.GetReach(axis) - shape.GetReach(axis);
        const btVector3 out = distance < 0 ? -axis : axis;
        if (apart <= gap + bias || out.dot(barred) > BARRED_COSINE) return apart;
        up = out;
        surfaceaxis = ofsurface;
        shapeaxis = ofshape;
        return gap = apart;
    }

    /// Adds the corners of what the other has over a side.
    void MeetSide(const Box& box, int axis, const btVector3& out, const Box& other)
    {
        Outline side = other.GetSide(-out);
        for (const int across : { (axis + 1) % 3, (axis + 2) % 3 })
            for (const btVector3& way : { box.GetAxis(across), -box.GetAxis(across) })
                side = side.Clip(box.center + way * (box.half[across] + SEAM_WIDTH), -way);
        touches.reserve(side.count);
        for (size_t n = 0; n < side.count; ++n)
        {
            const btScalar height = out.dot(side.corners[n] - box.center) - box.half[axis];
            Add(&box == &shape ? side.corners[n] + up * height : side.corners[n], height);
        }
    }

    /// Where two lines are nearest to each other.
    void MeetEdge()
    {
        const btVector3 edge = shape.GetEdge(shapeaxis, -up), along = shape.GetAxis(shapeaxis);
        const btVector3 way = surface.GetEdge(surfaceaxis, up) - edge, across = surface.GetAxis(surfaceaxis);
        const btScalar slant = along.dot(across);
        Add(edge + along * ((way.dot(along) - slant * way.dot(across)) / (1 - slant * slant)), gap);
    }

    void Add(const btVector3& point, float height)
    {
        if (height <= widest) touches.push_back({ point, up, height, -1 });
    }

    const Box shape, surface;
    const btVector3 barred;               // in which they do not part
    btVector3 up{ 0, 0, 0 };              // from the surface to the shape
    btScalar gap = -BT_LARGE_FLOAT;       // along that
    int surfaceaxis = -1, shapeaxis = -1; // of the side that faces the other one, or of two edges that cross
    btScalar widest = 0;                  // gap that closes in a step
};

}

std::vector<Touch> MeetBox(const btConvexShape& shape, const btCollisionShape& surface, const btTransform& place,
                           const btVector3& way, float reach)
{
    return BoxMeeting(shape, surface, place, way, reach, { 0, 0, 0 }).touches;
}

std::optional<std::vector<Touch>> MeetBoxAside(const btConvexShape& shape, const btCollisionShape& surface,
                                               const btTransform& place, const btVector3& way, float reach,
                                               const btVector3& barred, float deepest)
{
    BoxMeeting meeting(shape, surface, place, way, reach, barred);
    if (meeting.IsDeeperThan(deepest)) return std::nullopt;
    return std::move(meeting.touches);
}

}
