#pragma once

#include "Physics/Simulation/Solid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

/// What a body may stand on, roll over or run into, triangle by triangle. For the source files of `Physics` only.
namespace Corvane::Physics
{

constexpr float SEAM_WIDTH = 0.002f;
constexpr float LOW_STEP = 0.01f; // between two pieces, that stops nothing large

const Part& GetPart(const btCollisionShape& shape);
bool IsCylinder(const btCollisionShape& shape);

/// How a part lies as a shape sees it. On wide ground, `place` alone tells heights wrong by hundredths of a millimetre,
/// and each wheel of a car would bear another load.
struct Bearing
{
    Bearing(const btTransform& shape, const btTransform& part)
        : place(shape.inverseTimes(part)), origin(part.invXform(shape.getOrigin()))
    {
    }

    btTransform place;
    btVector3 origin; // of the shape, in the part's space
};

/// All here is in the space of the convex shape.
struct Face
{
    /// `part` are the corners in the space of theirs.
    Face(const btVector3* part, const Bearing& bearing, int attribute)
        : corners{ bearing.place(part[0]), bearing.place(part[1]), bearing.place(part[2]) }, attribute(attribute)
    {
        const btVector3 up = (part[1] - part[0]).cross(part[2] - part[0]).normalized(), way = bearing.origin - part[0];
        normal = bearing.place.getBasis() * up;
        level = double(up.x()) * way.x() + double(up.y()) * way.y() + double(up.z()) * way.z();
    }

    std::array<btVector3, 3> corners;
    btVector3 normal; // toward the shape
    float level;      // of the shape's origin above it
    int attribute;
    float clearance = 0; // of the shape above it
    bool hidden = false; // behind others, or away from where the shape is

    bool LiesUnder(const btVector3& point, float border) const
    {
        const auto square = [](btScalar distance) { return distance * std::abs(distance); }; // roots would cost more
        for (int edge = 0; edge < 3; ++edge)
        {
            const btVector3 across = normal.cross(corners[(edge + 1) % 3] - corners[edge]);
            const btScalar distance = across.dot(point - corners[edge]);
            if (square(distance) < square(border) * across.length2()) return false;
        }
        return true;
    }

    /// A quick look, for points in its plane.
    bool IsNear(const btVector3& point) const
    {
        btVector3 low = corners[0], high = corners[0];
        Widen(low, high);
        return TestAabbAgainstAabb2(low, high, point, point);
    }

    /// A box, so that all points near it are inside.
    void Widen(btVector3& low, btVector3& high) const
    {
        const btVector3 margin(2 * LOW_STEP, 2 * LOW_STEP, 2 * LOW_STEP);
        for (const btVector3& corner : corners) low.setMin(corner - margin), high.setMax(corner + margin);
    }

    float GetHeight(const btVector3& point) const { return normal.dot(point) + level; }

    void Turn()
    {
        std::swap(corners[1], corners[2]); // they go round the normal
        normal = -normal;
        level = -level;
    }
};

/// The corners of a polygon, an edge or a point.
struct Outline
{
    std::array<btVector3, 16> corners;
    size_t count = 0;

    void Add(const btVector3& corner)
    {
        if (count < corners.size() && (count == 0 || corner != corners[count - 1])) corners[count++] = corner;
    }

    bool Has(const btVector3& corner) const
    {
        const auto end = corners.begin() + count;
        return std::find(corners.begin(), end, corner) != end;
    }

    Outline Clip(const btVector3& origin, const btVector3& inward) const
    {
        Outline kept;
        for (size_t n = 0; n < count; ++n)
        {
            const btVector3 &from = corners[n], &to = corners[(n + 1) % count];
            const float a = inward.dot(from - origin), b = inward.dot(to - origin);
            if (a >= 0) kept.Add(from);
            if ((a >= 0) != (b >= 0)) kept.Add(from.lerp(to, a / (a - b)));
        }
        return kept;
    }
};

/// Finds the faces of parts that a shape may touch.
class FaceFinder : btTriangleCallback
{
public:
    /// `reach` is the widest gap that counts. A ball also finds what it meets on its way in this step: it would get
    /// into that, and be jammed in a groove, if it is not met `alone`. Other shapes may turn before.
    FaceFinder(const btConvexShape& shape, float reach, const btVector3& way, bool alone = false)
        : shape(shape), reach(reach), way(way), ahead(IsBall(shape) && !alone ? way : btVector3(0, 0, 0))
    {
        shape.getAabb(btTransform::getIdentity(), shapelow, shapehigh);
    }

    static bool IsBall(const btConvexShape& shape) { return shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE; }

    std::vector<Face> FindFaces(const Part& target, const Bearing& bearing);

    /// Those within the shape's reach that a box in the space of their part comes near.
    std::vector<Face> FindFaces(const Part& target, const Bearing& bearing, const btVector3& from, const btVector3& to,
                                float margin);

    btVector3 GetLowest(const btVector3& up, const btVector3& tilt = { 0, 0, 0 }) const
    {
        return shape.localGetSupportingVertexWithoutMargin(tilt - up) - up * shape.getMargin();
    }

protected:
    float GetClearance(const Face& face) const { return face.GetHeight(GetLowest(face.normal)); }

    bool IsInReach(const Face& face) const
    {
        return face.clearance <= std::max<btScalar>(reach, -ahead.dot(face.normal));
    }

    /// The widest gap that the shape closes in this step, or that counts anyway.
    float GetFarthest(const btVector3& up) const { return std::max<btScalar>(reach, -way.dot(up)); }

    const btConvexShape& shape;
    const float reach;
    const btVector3 way, ahead;
    btVector3 shapelow, shapehigh;

private:
    bool GetsTo(const Face& face) const;
    void processTriangle(btVector3* corners, int, int index) override;

    // Of the search that runs.
    const Part* searched = nullptr;
    const Bearing* searchedbearing = nullptr;
    btVector3 low, high;
    std::vector<Face> found;
};

/// All faces that a shape may touch, piece by piece.
struct Surroundings
{
    struct Piece
    {
        const Part* part;
        btVector3 origin;
        size_t first, end;
        btVector3 low, high; // around them
    };

    /// Pieces that are near each other.
    struct Group
    {
        size_t first, end;
        btVector3 low, high;
    };

    static constexpr size_t GROUP_SIZE = 16;

    void AddGroups()
    {
        for (size_t first = 0; first < pieces.size(); first += GROUP_SIZE)
        {
            const size_t end = std::min(first + GROUP_SIZE, pieces.size());
            Group& group = groups.emplace_back(first, end, pieces[first].low, pieces[first].high);
            for (size_t n = first + 1; n < end; ++n) group.low.setMin(pieces[n].low), group.high.setMax(pieces[n].high);
        }
    }

    const Piece* FindPiece(const Part& part, const btVector3& origin) const
    {
        const auto is = [&](const Piece& piece)
        { return piece.part == &part && piece.origin.distance(origin) < SEAM_WIDTH; };
        const auto found = std::ranges::find_if(pieces, is);
        return found == pieces.end() ? nullptr : &*found;
    }

    std::span<const Face> GetFaces(const Piece& piece) const
    {
        return std::span(faces).subspan(piece.first, piece.end - piece.first);
    }

    /// Those of all pieces but one.
    std::array<std::span<const Face>, 2> GetOthers(const Piece* piece) const
    {
        const std::span<const Face> all(faces);
        if (!piece) return { all, {} };
        return { all.first(piece->first), all.subspan(piece->end) };
    }

    std::vector<Piece> pieces;
    std::vector<Group> groups;
    std::vector<Face> faces;
};

}
