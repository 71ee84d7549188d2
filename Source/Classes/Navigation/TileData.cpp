/*
 * Checks the bytes of a finished tile before Detour relies on their counts and indices, and also
 * draws them, counts their polygons and keeps a mark in their header. Sections copies the bytes
 * into typed lists, and the checks then run from the sizes through header, vertices and polygons
 * to the tree, each relying on those before it. A single failure refuses the whole tile. Drawing
 * follows the polygons' indices without checking them, so it needs data that has passed
 * IsSoundTileData.
 */
#include "Navigation/TileData.h"

#include "Math/Math.h"
#include "Navigation/Detour.h"
#include "Navigation/NavMeshDebugger.h"

#include <algorithm>
#include <cstring>

namespace Corvane::Navigation
{

namespace
{

struct DetailTriangle
{
    uint8_t corners[3]; // the polygon's own vertices, then those of its detail
    uint8_t edgeflags;
};

/// The lists of a tile, in the order in which they follow its header.
class Sections
{
public:
    explicit Sections(std::span<const uint8_t> data) : rest(data)
    {
        // Data shorter than a header leaves the header zeroed, the lists empty and `complete`
        // false.
        if (data.size() < sizeof header) return;
        header = ReadHeader(data);
        rest = rest.subspan(sizeof header);
        // Each Read starts where the last one stopped, so the order must stay that of Detour's
        // layout. The first list that doesn't fit ends the chain and leaves the later ones empty.
        // Bytes left over at the end count as a failure too.
        complete = Read(vertices, header.vertCount) && Read(polygons, header.polyCount) &&
                   Read(links, header.maxLinkCount) && Read(details, header.detailMeshCount) &&
                   Read(detailvertices, header.detailVertCount) && Read(triangles, header.detailTriCount) &&
                   Read(tree, header.bvNodeCount) && header.offMeshConCount == 0 && rest.empty();
    }

    static dtMeshHeader ReadHeader(std::span<const uint8_t> data)
    {
        dtMeshHeader header;
        // Copied, not cast, because the bytes needn't be aligned for a header. The caller makes
        // sure that there are enough of them.
        std::memcpy(&header, data.data(), sizeof header);
        return header;
    }

    bool complete = false; // the counts add up to the size
    dtMeshHeader header{};
    std::vector<Vec3> vertices;
    std::vector<dtPoly> polygons;
    std::vector<dtLink> links;
    std::vector<dtPolyDetail> details;
    std::vector<Vec3> detailvertices;
    std::vector<DetailTriangle> triangles;
    std::vector<dtBVNode> tree;

private:
    template<class T>
    bool Read(std::vector<T>& list, int count)
    {
        static_assert(sizeof(T) % 4 == 0 && std::is_trivially_copyable_v<T>, "Detour pads its lists to four bytes");
        // Dividing what is left avoids a product that could overflow. With 12 bytes left, three
        // detail triangles of 4 bytes fit, and a count of 4 is refused.
        if (count < 0 || static_cast<size_t>(count) > rest.size() / sizeof(T)) return false;
        list.resize(count);
        // An empty vector may give a null pointer, which memcpy must not get even for zero bytes.
        if (count > 0) std::memcpy(list.data(), rest.data(), count * sizeof(T));
        rest = rest.subspan(count * sizeof(T));
        return true;
    }

    std::span<const uint8_t> rest;
};

bool IsSoundHeader(const dtMeshHeader& header, int x, int y)
{
    const auto finite = [](float value) { return std::isfinite(value); };
    // Detour ends its list of free links at the last one, so there must be one. As many details as
    // polygons lets HasSoundPolygons use one index for both.
    return header.magic == DT_NAVMESH_MAGIC && header.version == DT_NAVMESH_VERSION && header.x == x && header.y == y &&
           header.layer == 0 && header.maxLinkCount > 0 && header.detailMeshCount == header.polyCount &&
           std::ranges::all_of(header.bmin, finite) && std::ranges::all_of(header.bmax, finite) &&
           finite(header.bvQuantFactor) && finite(header.walkableClimb);
}

/// Finite is not enough: Detour follows a null pointer when the square of a distance overflows.
bool HasSoundVertices(const Sections& tile, const NavSettings& settings, int x, int y)
{
    const Aabb bounds = settings.GetTileBounds(x, y);
    const float farthest = 0x10000 * std::max(settings.voxelsize, settings.GetCellHeight()); // that a cell can name
    const auto near = [&](const Vec3& vertex) { return IsFinite(vertex) && bounds.IntersectsPoint(vertex, farthest); };
    return std::ranges::all_of(tile.vertices, near) && std::ranges::all_of(tile.detailvertices, near);
}

bool HasSoundCorners(const dtPoly& polygon, const Sections& tile)
{
    // The count is checked before the corners are read, as `verts` has room for
    // DT_VERTS_PER_POLYGON only.
    return polygon.getType() == DT_POLYTYPE_GROUND && polygon.vertCount >= 3 &&
           polygon.vertCount <= DT_VERTS_PER_POLYGON &&
           std::all_of(polygon.verts, polygon.verts + polygon.vertCount,
                       [&](size_t vertex) { return vertex < tile.vertices.size(); });
}

bool HasEdge(const dtPoly& polygon, int from, int to)
{
    // The last corner joins the first: 5, 7, 9 has the edges 5-7, 7-9 and 9-5. Direction matters,
    // so 7-5 is not found.
    for (int i = 0; i < polygon.vertCount; i++)
        if (polygon.verts[i] == from && polygon.verts[(i + 1) % polygon.vertCount] == to) return true;
    return false;
}

/// A neighbour that does not share the edge could send Detour's rays round in circles for ever.
bool HasSoundNeighbours(const dtPoly& polygon, const Sections& tile)
{
    for (int i = 0; i < polygon.vertCount; i++)
    {
        const size_t neighbour = polygon.neis[i]; // counts from 1
        // 0 is an edge without a neighbour, and DT_EXT_LINK marks one on the tile's border, which
        // names a side and no polygon.
        if (neighbour == 0 || (neighbour & DT_EXT_LINK)) continue;
        if (neighbour > tile.polygons.size()) return false;
        const int from = polygon.verts[i], to = polygon.verts[(i + 1) % polygon.vertCount];
        // Neighbours wind the same way round, so the shared edge runs backwards in the other one:
        // 5-7 here must be 7-5 there.
        if (!HasEdge(tile.polygons[neighbour - 1], to, from)) return false;
    }
    return true;
}

/// Detour counts on finding an outer edge among the triangles.
bool HasSoundDetail(const dtPoly& polygon, const dtPolyDetail& detail, const Sections& tile)
{
    // In 32 bits, a base of 0xffffffff and a count of 1 would wrap to 0 and pass.
    if (uint64_t{ detail.vertBase } + detail.vertCount > tile.detailvertices.size()) return false;
    if (uint64_t{ detail.triBase } + detail.triCount > tile.triangles.size()) return false;
    // Stays false without triangles, so a polygon that has none is refused.
    bool bounded = false;
    for (const DetailTriangle& triangle : std::span(tile.triangles).subspan(detail.triBase, detail.triCount))
    {
        for (int i = 0; i < 3; i++)
        {
            // With 4 corners and 2 detail vertices, 0 to 5 are valid.
            if (triangle.corners[i] >= polygon.vertCount + detail.vertCount) return false;
            bounded = bounded || (dtGetDetailTriEdgeFlags(triangle.edgeflags, i) & DT_DETAIL_EDGE_BOUNDARY);
        }
    }
    return bounded;
}

bool HasSoundPolygons(const Sections& tile)
{
    // All corners come first, in a pass of their own, because HasSoundNeighbours also reads those
    // of other polygons.
    for (const dtPoly& polygon : tile.polygons)
        if (!HasSoundCorners(polygon, tile)) return false;
    for (size_t i = 0; i < tile.polygons.size(); i++)
        if (!HasSoundNeighbours(tile.polygons[i], tile) || !HasSoundDetail(tile.polygons[i], tile.details[i], tile))
            return false;
    return true;
}

/// A leaf names a polygon; any other node, negated, how many nodes its branch has.
bool HasSoundTree(const Sections& tile)
{
    for (int64_t node = 0; node < std::ssize(tile.tree); node++)
    {
        // A branch may end exactly where the tree does: at node 2, -5 leads to 7, which is right
        // for 7 nodes and too far for 6. 64 bits keep the subtraction from overflowing.
        const int64_t index = tile.tree[node].i;
        if (index >= 0 ? index >= std::ssize(tile.polygons) : node - index > std::ssize(tile.tree)) return false;
    }
    return true;
}

}

bool IsSoundTileData(std::span<const uint8_t> data, const NavSettings& settings, int x, int y)
{
    const Sections tile(data);
    return tile.complete && IsSoundHeader(tile.header, x, y) && HasSoundVertices(tile, settings, x, y) &&
           HasSoundPolygons(tile) && HasSoundTree(tile);
}

std::vector<DebugShape> DrawTileData(std::span<const uint8_t> data, const NavSettings& settings)
{
    constexpr float LINE_LIFT = 0.1f; // the heights are those of the library's own drawing
    const Sections tile(data);
    NavMeshDebugger recorder;
    const auto draw = [&](const dtPoly& polygon, int corner, float lift)
    {
        // The remainder brings the corner after the last back to the first, which closes the
        // outline.
        const Vec3& point = tile.vertices[polygon.verts[corner % polygon.vertCount]];
        recorder.vertex(point.x, point.y + settings.GetCellHeight() + lift, point.z, 0);
    };

    for (const dtPoly& polygon : tile.polygons)
    {
        recorder.begin(DU_DRAW_TRIS);
        // A fan around corner 0: four corners give 0, 1, 2 and 0, 2, 3.
        for (int i = 2; i < polygon.vertCount; i++)
            for (const int corner : { 0, i - 1, i }) draw(polygon, corner, 0);
        recorder.end();

        recorder.begin(DU_DRAW_LINES);
        for (int i = 0; i < polygon.vertCount; i++)
            for (const int corner : { i, i + 1 }) draw(polygon, corner, LINE_LIFT);
        recorder.end();
    }
    return recorder.Take();
}

int CountPolygons(std::span<const uint8_t> data)
{
    // Takes the header's word for it and reads no list. The data must hold at least a header.
    return Sections::ReadHeader(data).polyCount;
}

bool ExchangeOutdatedMark(std::span<uint8_t> data, bool outdated)
{
    if (data.size() < sizeof(dtMeshHeader)) return false;
    // The mark is the first byte of `userId`, changed in place, and the former one is returned.
    // The checks above don't look at this field, so marking a tile doesn't make it unsound.
    return std::exchange(data[offsetof(dtMeshHeader, userId)], outdated) != 0;
}

}
