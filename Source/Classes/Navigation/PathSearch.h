#pragma once

#include "Math/Vectors/Vec3.h"

#include <recastnavigation/DetourNavMeshQuery.h>

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

/// For the source files of this folder only.
namespace Corvane::Navigation
{

/// Finds the polygons that the shortest way crosses.
///
/// Detour's own search measures a way from the middle of an edge to the middle of the next one. Where polygons are
/// large, that takes the long way round a wall for the shorter one. This one looks through the edges, from the last
/// corner that the way has turned round, and so measures it as it will be walked.
class PathSearch
{
public:
    struct End
    {
        dtPolyRef polygon;
        Vec3 point;
    };

    PathSearch(const dtNavMeshQuery& query, const dtQueryFilter& filter) : query(query), filter(filter) {}

    /// How many there are. 0 when no way is shorter than `below`, or they don't fit into the list or into the search.
    int Find(const End& from, const End& to, float cellwidth, float below, std::span<dtPolyRef> polygons);

private:
    /// What the way sees of an edge from its last corner.
    struct View
    {
        Vec3 corner, left, right;
        bool leftend, rightend; // where the edge itself ends; the way may turn there
    };

    struct Node
    {
        dtPolyRef polygon; // that the edge leads into
        int previous, count;
        View view;
        Vec3 crossing;
        float length; // up to the corner
        float climb;  // by which hills have made the way longer since
    };

    struct Corner
    {
        float length = INFINITY; // of the shortest way there
        bool known = false, solid = false;
    };

    void Expand(int index);
    void Leave(int index, const View& edge, dtPolyRef into);
    void Turn(int index, const View& view, dtPolyRef into, const Vec3& point);
    void Add(int index, const View& view, dtPolyRef into, float length, float climb);
    Corner& GetCorner(const Vec3& point);
    bool IsSolid(Corner& corner, const Vec3& point, dtPolyRef reference);

    const dtNavMeshQuery& query;
    const dtQueryFilter& filter;

    Vec3 target;
    float cellwidth = 0, limit = 0;
    std::vector<Node> nodes;
    std::vector<std::pair<float, int>> open; // a heap of the least that a way can come to, negated
    std::unordered_map<uint64_t, Corner> corners;
};

}
