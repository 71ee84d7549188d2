#include "Physics/Simulation/SurfaceFaces.h"

#include <cmath>

namespace Corvane::Physics
{

namespace
{

/// Of a cylinder that reaches from -1 to 1, with as many sides as make it round enough for what rolls over it.
const std::vector<std::array<btVector3, 3>>& GetCylinderFaces()
{
    static const auto* const faces = [] // worlds may still step while the program ends
    {
        constexpr int SIDES = 64;
        auto* const list = new std::vector<std::array<btVector3, 3>>;
        const auto corner = [](int side, float y)
        {
            const float angle = SIMD_2_PI * side / SIDES;
            return btVector3(std::sin(angle), y, std::cos(angle));
        };
        for (int n = 0; n < SIDES; ++n)
        {
            const btVector3 a = corner(n, -1), b = corner(n + 1, -1), c = corner(n + 1, 1), d = corner(n, 1);
            const btVector3 top(0, 1, 0), bottom(0, -1, 0);
            list->insert(list->end(), { { a, b, c }, { a, c, d }, { top, d, c }, { bottom, b, a } });
        }
        return list;
    }();
    return *faces;
}

}

const Part& GetPart(const btCollisionShape& shape)
{
    return *static_cast<const Part*>(shape.getUserPointer());
}

bool IsCylinder(const btCollisionShape& shape)
{
    return shape.getShapeType() == CYLINDER_SHAPE_PROXYTYPE;
}

std::vector<Face> FaceFinder::FindFaces(const Part& target, const Bearing& bearing)
{
    btVector3 from, to;
    shape.getAabb(bearing.place.inverse(), from, to);
    from.setMin(from + ahead * bearing.place.getBasis());
    to.setMax(to + ahead * bearing.place.getBasis());
    return FindFaces(target, bearing, from, to, reach);
}

std::vector<Face> FaceFinder::FindFaces(const Part& target, const Bearing& bearing, const btVector3& from,
                                        const btVector3& to, float margin)
{
    searched = &target;
    searchedbearing = &bearing;
    low = from - btVector3(margin, margin, margin);
    high = to + btVector3(margin, margin, margin);
    if (target.shape->isConcave())
        static_cast<const btConcaveShape&>(*target.shape).processAllTriangles(this, low, high);
    for (const auto& [a, b, c] : target.skin)
    {
        btVector3 corners[] = { ToBullet(a), ToBullet(b), ToBullet(c) };
        processTriangle(corners, 0, -1);
    }
    if (IsCylinder(*target.shape))
    {
        const btVector3 half = static_cast<const btCylinderShape&>(*target.shape).getHalfExtentsWithMargin();
        for (const auto& [a, b, c] : GetCylinderFaces())
        {
            btVector3 corners[] = { a * half, b * half, c * half };
            processTriangle(corners, 0, -1);
        }
    }
    return std::exchange(found, {});
}

void FaceFinder::processTriangle(btVector3* corners, int, int index)
{
    if (!TestTriangleAgainstAabb2(corners, low, high)) return;
    const bool solid = searched->shape->isConvex();
    Face face(corners, *searchedbearing, solid ? -1 : searched->GetAttribute(index));
    if (!(face.normal.length2() > 0)) return;
    // What is put down with its middle on the ground is not meant to be in a cave.
    const float lowest = searched->isground ? -GetPart(shape).innerradius / 4 : 0;
    if (face.GetHeight(GetPart(shape).center) < lowest)
    {
        if (solid) return; // it looks away
        face.Turn();
    }
    face.clearance = GetClearance(face);
    if (IsInReach(face) && GetsTo(face)) found.push_back(face);
}

/// Whether the shape comes near the triangle itself, not only its plane. The box that this was found in holds far more
/// than a shape that is turned.
bool FaceFinder::GetsTo(const Face& face) const
{
    const float farthest = GetFarthest(face.normal);
    const btVector3 margin(farthest, farthest, farthest);
    return TestTriangleAgainstAabb2(face.corners.data(), shapelow - margin, shapehigh + margin);
}

}
