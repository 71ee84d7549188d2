#include "Navigation/PathSearch.h"

#include <algorithm>

namespace Corvane::Navigation
{

namespace
{

constexpr size_t MAX_NODES = 1 << 14;

/// Seen from above: below 0 when the point is to the left of the way from a corner to an end of an edge.
float GetSide(const Vec3& corner, const Vec3& end, const Vec3& point)
{
    return (point.x - corner.x) * (end.z - corner.z) - (end.x - corner.x) * (point.z - corner.z);
}

float GetDistance(const Vec3& a, const Vec3& b)
{
    return (b.xz() - a.xz()).Length();
}

Vec3 Mix(const Vec3& a, const Vec3& b, float share)
{
    return a + (b - a) * share;
}

/// Where the shortest way from a point to another one touches an edge.
Vec3 GetCrossing(const Vec3& from, const Vec3& to, const Vec3& left, const Vec3& right)
{
    const Vec2 along = right.xz() - left.xz();
    const float square = along.Dot(along);
    if (square == 0) return left;
    const auto place = [&](const Vec3& point) { return (point.xz() - left.xz()).Dot(along) / square; };
    const float a = std::abs(GetSide(left, right, from)), b = std::abs(GetSide(left, right, to));
    const float share = a + b > 0 ? (place(from) * b + place(to) * a) / (a + b) : place(from);
    return Mix(left, right, std::clamp(share, 0.0f, 1.0f));
}

}

int PathSearch::Find(const End& from, const End& to, float cell, float below, std::span<dtPolyRef> polygons)
{
    if (GetDistance(from.point, to.point) >= below) return 0;
    nodes.clear();
    open.clear();
    corners = {}; // to clear what a long way has left takes long
    cellwidth = cell;
    target = to.point;
    limit = below;
    nodes.push_back({ from.polygon, -1, 1, { from.point, from.point, from.point, false, false }, from.point, 0, 0 });
    for (int index = 0; nodes[index].polygon != to.polygon;)
    {
        Expand(index);
        if (open.empty() || nodes.size() > MAX_NODES) return 0;
        std::ranges::pop_heap(open);
        index = open.back().second;
        open.pop_back();
        if (nodes[index].polygon == to.polygon)
        {
            const int count = nodes[index].count;
            if (count > std::ssize(polygons)) return 0;
            for (int place = count; place > 0; index = nodes[index].previous) polygons[--place] = nodes[index].polygon;
            return count;
        }
    }
    if (polygons.empty()) return 0;
    polygons[0] = from.polygon;
    return 1;
}

void PathSearch::Expand(int index)
{
    const Node node = nodes[index];
    if (node.length > 0 && GetCorner(node.view.corner).length < node.length) return;
    const dtPolyRef before = node.previous >= 0 ? nodes[node.previous].polygon : 0;
    const dtMeshTile* tile = nullptr;
    const dtPoly* polygon = nullptr;
    query.getAttachedNavMesh()->getTileAndPolyByRefUnsafe(node.polygon, &tile, &polygon);
    for (unsigned next = polygon->firstLink; next != DT_NULL_LINK; next = tile->links[next].next)
    {
        const dtLink& link = tile->links[next];
        if (!link.ref || link.ref == before || !query.isValidPolyRef(link.ref, &filter)) continue;
        const auto corner = [&](int number)
        {
            const float* place = tile->verts + 3 * polygon->verts[number % polygon->vertCount];
            return Vec3(place[0], place[1], place[2]);
        };
        const Vec3 left = corner(link.edge), right = corner(link.edge + 1);
        const bool shared = link.side != 0xff; // with the next tile, whose edge may be shorter
        const float first = shared ? link.bmin / 255.0f : 0, last = shared ? link.bmax / 255.0f : 1;
        Leave(index, { node.view.corner, Mix(left, right, first), Mix(left, right, last), true, true }, link.ref);
    }
}

/// Through the part of an edge that is in sight, and round the ends of the last edge through what is not.
void PathSearch::Leave(int index, const View& edge, dtPolyRef into)
{
    const Node& node = nodes[index];
    if (node.previous < 0) return Add(index, edge, into, 0, 0);

    const View view = node.view;
    const auto side = [&](const Vec3& end, const Vec3& point)
    { return GetDistance(view.corner, end) < cellwidth / 4 ? 0 : GetSide(view.corner, end, point); };
    const auto cut = [](float from, float to) { return std::clamp(from / (from - to), 0.0f, 1.0f); };
    const float a = side(view.left, edge.left), b = side(view.left, edge.right);
    const float c = side(view.right, edge.left), d = side(view.right, edge.right);
    const float first = b < 0 || (b == 0 && a < 0) ? 1 : a >= 0 ? 0 : cut(a, b);
    const float last = c > 0 || (c == 0 && d > 0) ? 0 : d <= 0 ? 1 : cut(c, d);
    const Vec3 left = Mix(edge.left, edge.right, first), right = Mix(edge.left, edge.right, last);

    if (first < last) Add(index, { view.corner, left, right, first == 0, last == 1 }, into, node.length, node.climb);
    if (first > 0 && view.leftend) Turn(index, { view.left, edge.left, left, true, first == 1 }, into, view.left);
    if (last < 1 && view.rightend) Turn(index, { view.right, right, edge.right, last == 0, true }, into, view.right);
}

void PathSearch::Turn(int index, const View& view, dtPolyRef into, const Vec3& point)
{
    const Node& node = nodes[index];
    const float length = node.length + node.climb + GetDistance(node.view.corner, point);
    const Vec3 crossing = GetCrossing(point, target, view.left, view.right);
    if (length + GetDistance(point, crossing) + GetDistance(crossing, target) >= limit) return;
    Corner& corner = GetCorner(point);
    if (corner.length < length || !IsSolid(corner, point, node.polygon)) return;
    corner.length = length;
    Add(index, view, into, length, 0);
}

void PathSearch::Add(int index, const View& view, dtPolyRef into, float length, float climb)
{
    const Node& node = nodes[index];
    const Vec3 crossing = GetCrossing(view.corner, target, view.left, view.right);
    climb += node.crossing.DistanceToPoint(crossing) - GetDistance(node.crossing, crossing);
    const float total = length + climb + GetDistance(view.corner, crossing) + GetDistance(crossing, target);
    if (total >= limit) return;
    const int count = node.count + 1;
    nodes.push_back({ into, index, count, view, crossing, length, climb });
    open.emplace_back(-total, static_cast<int>(nodes.size()) - 1);
    std::ranges::push_heap(open);
}

PathSearch::Corner& PathSearch::GetCorner(const Vec3& point)
{
    const Vec3 place = point * Vec3(4, 1, 4) / cellwidth; // corners lie on a grid, or half a cell beside it
    const auto number = [](float steps) { return static_cast<uint64_t>(std::lround(steps)) & 0x1fffff; };
    return corners[number(place.x) << 42 | number(place.y) << 21 | number(place.z)];
}

/// Whether there is a wall. In the midst of open ground no way turns.
bool PathSearch::IsSolid(Corner& corner, const Vec3& point, dtPolyRef reference)
{
    if (std::exchange(corner.known, true)) return corner.solid;
    const float reach = cellwidth / 2;
    const dtMeshTile* tile = nullptr;
    const dtPoly* polygon = nullptr;
    query.getAttachedNavMesh()->getTileAndPolyByRefUnsafe(reference, &tile, &polygon);
    const auto touches = [&](int number)
    {
        const float* place = tile->verts + 3 * polygon->verts[number % polygon->vertCount];
        return std::abs(place[0] - point.x) + std::abs(place[2] - point.z) < reach / 2;
    };
    for (int edge = 0; edge < polygon->vertCount; ++edge)
        if (polygon->neis[edge] == 0 && (touches(edge) || touches(edge + 1))) return corner.solid = true;

    float distance = 0; // the wall may be at the polygon behind
    Vec3 place, normal;
    query.findDistanceToWall(reference, &point.x, reach, &filter, &distance, &place.x, &normal.x);
    return corner.solid = distance < 0.99f * reach;
}

}
