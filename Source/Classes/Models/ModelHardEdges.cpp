#include "Math/Math.h"
#include "Models/Model.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <unordered_set>
#include <utility>

namespace Corvane
{

namespace
{

constexpr uint8_t FLAT_FLAG = 16;

/// Of the edge that starts at this corner.
uint8_t GetEdgeFlag(int type, int corner)
{
    constexpr uint8_t triangle[] = { 4, 1, 2 }, quad[] = { 5, 10, 5, 10 };
    return type == MESH_QUADS ? quad[corner] : triangle[corner];
}

bool IsHard(const Vertex& vertex)
{
    return vertex.altnormal != Vec3();
}

/// Gives the vertices of hard edges their own normal as the alternate one, and the primitives the flags of these edges.
void FindHardEdges(Mesh& mesh, float tolerance)
{
    std::vector<Vertex>& vertices = mesh.vertices.Edit();
    for (Vertex& vertex : vertices) vertex.altnormal = Vec3();
    mesh.edgeflags.resize(mesh.CountPrimitives(), static_cast<uint8_t>(EdgeFlags::ALL));
    Mesh::Corners corners{};
    for (int p = 0; p < mesh.CountPrimitives(); p++)
    {
        if (!mesh.GetCorners(p, corners)) continue;
        for (int k = 0; k < mesh.type; k++) vertices[corners[k]].altnormal = Vec3();
        mesh.edgeflags[p] = 0;
        for (int k = 0; k < mesh.type; k++)
        {
            const uint32_t a = corners[k], b = corners[(k + 1) % mesh.type];
            if (!mesh.IsHardEdge(a, b, tolerance)) continue;
            mesh.edgeflags[p] += GetEdgeFlag(mesh.type, k);
            for (const uint32_t end : { a, b }) vertices[end].altnormal = vertices[end].normal;
        }
    }
}

/// Flags the primitives whose alternate normals all lie in their plane.
void FlagFlatPrimitives(Mesh& mesh, float tolerance)
{
    Mesh::Corners corners{};
    for (int p = 0; p < mesh.CountPrimitives(); p++)
    {
        if (!mesh.GetCorners(p, corners)) continue;
        const Vec3 normal = mesh.GetPrimitiveNormal(p);
        const auto inplane = [&](uint32_t v) { return std::abs(mesh.vertices[v].altnormal.Dot(normal)) < tolerance; };
        if (std::all_of(corners.begin(), corners.begin() + mesh.type, inplane)) mesh.edgeflags[p] |= FLAT_FLAG;
    }
    mesh.MarkModified();
}

struct Edge
{
    Mesh* mesh;
    Vertex* vertices; // the mesh's
    int primitive, corner;
    std::array<uint32_t, 2> ends;

    Vertex& operator[](int end) const { return vertices[ends[end]]; }
};

std::vector<Edge> CollectEdges(const std::vector<Mesh*>& meshes)
{
    std::vector<Edge> edges;
    edges.reserve(std::accumulate(meshes.begin(), meshes.end(), size_t(0),
                                  [](size_t sum, const Mesh* mesh) { return sum + mesh->indices.size(); }));
    Mesh::Corners corners{};
    for (Mesh* mesh : meshes)
    {
        Vertex* const vertices = mesh->vertices.Edit().data();
        for (int p = 0; p < mesh->CountEdges() / mesh->type; p++)
        {
            if (!mesh->GetCorners(p, corners)) continue;
            for (int k = 0; k < mesh->type; k++)
            {
                const Edge edge{ mesh, vertices, p, k, { corners[k], corners[(k + 1) % mesh->type] } };
                if (IsFinite(edge[0].position) && IsFinite(edge[1].position)) edges.push_back(edge);
            }
        }
    }
    return edges;
}

/// Finds the edges that lie on each other. Their middles are no farther apart than their ends, so a hashed grid of the
/// middles tells where to look.
class EdgeGrid
{
public:
    EdgeGrid(const std::vector<Edge>& edges, float welddistance) : edges(edges), welddistance(welddistance)
    {
        double extent = 0;
        for (const Edge& edge : edges)
            for (const double coordinate : GetMiddle(edge)) extent = std::max(extent, std::abs(coordinate));
        reach = std::min(welddistance * 1.001, 1e39) + 1e-20; // beyond the rounding of the distances
        cellsize = std::max(8 * reach, extent * 1e-9);

        firstinbucket.assign(std::bit_ceil(edges.size() + 1), NONE);
        links.reserve(edges.size());
        for (const Edge& edge : edges) links.push_back({ Hash(GetCell(edge, 0)), NONE });
        for (uint32_t i = 0; i < links.size(); i++)
            links[i].next = std::exchange(firstinbucket[GetBucket(links[i].hash)], i);
    }

    /// The other edges whose ends are near this one's, in the order of the list.
    void FindMatches(const Edge& edge, std::vector<const Edge*>& matches) const
    {
        matches.clear();
        FetchAhead(&edge - edges.data());
        const Cell low = GetCell(edge, -reach), high = GetCell(edge, reach);
        for (int64_t x = low[0]; x <= high[0]; x++)
            for (int64_t y = low[1]; y <= high[1]; y++)
                for (int64_t z = low[2]; z <= high[2]; z++) SearchCell(Hash({ x, y, z }), edge, matches);
        std::ranges::sort(matches);
        matches.erase(std::unique(matches.begin(), matches.end()), matches.end());
    }

private:
    using Cell = std::array<int64_t, 3>;
    static constexpr uint32_t NONE = ~0u;

    struct Link
    {
        uint32_t hash; // of the edge's cell
        uint32_t next; // in its bucket
    };

    static std::array<double, 3> GetMiddle(const Edge& edge)
    {
        const Vec3 &a = edge[0].position, &b = edge[1].position;
        return { (double(a.x) + b.x) / 2, (double(a.y) + b.y) / 2, (double(a.z) + b.z) / 2 };
    }

    Cell GetCell(const Edge& edge, double offset) const
    {
        Cell cell;
        const auto locate = [&](double value) { return std::llround((value + offset) / cellsize); };
        std::ranges::transform(GetMiddle(edge), cell.begin(), locate);
        return cell;
    }

    static uint32_t Hash(const Cell& cell)
    {
        uint64_t hash = 0;
        for (const int64_t coordinate : cell) hash = (hash ^ hash >> 29 ^ coordinate) * 0x9E3779B97F4A7C15u;
        return static_cast<uint32_t>(hash >> 32);
    }

    size_t GetBucket(uint32_t hash) const { return hash & (firstinbucket.size() - 1); }

    /// Edges are asked for in their order. The buckets of a large grid lie far apart and would each miss the cache.
    [[gnu::always_inline]] void FetchAhead(size_t edge) const
    {
        constexpr size_t LEAD = 6;
        if (edge + 3 * LEAD >= links.size()) return;
        const auto first = [&](size_t ahead) { return &firstinbucket[GetBucket(links[edge + ahead].hash)]; };
        __builtin_prefetch(first(3 * LEAD));
        __builtin_prefetch(&links[*first(2 * LEAD)]);
        if (const uint32_t second = links[*first(LEAD)].next; second != NONE) __builtin_prefetch(&links[second]);
    }

    void SearchCell(uint32_t hash, const Edge& edge, std::vector<const Edge*>& matches) const
    {
        for (uint32_t i = firstinbucket[GetBucket(hash)]; i != NONE; i = links[i].next)
            if (links[i].hash == hash && &edges[i] != &edge && Match(edge, edges[i])) matches.push_back(&edges[i]);
    }

    bool Match(const Edge& a, const Edge& b) const
    {
        const auto meet = [&](int i, int j) { return a[i].position.DistanceToPoint(b[j].position) < welddistance; };
        return (meet(0, 0) && meet(1, 1)) || (meet(0, 1) && meet(1, 0));
    }

    const std::vector<Edge>& edges;
    const float welddistance;
    double reach = 0, cellsize = 0;
    std::vector<uint32_t> firstinbucket;
    std::vector<Link> links; // for each edge
};

/// Makes the surfaces on both sides of the seams of one level move together.
class SeamWelder
{
public:
    SeamWelder(const std::vector<Mesh*>& meshes, float welddistance, float tolerance)
        : welddistance(welddistance), tolerance(tolerance), edges(CollectEdges(meshes)), grid(edges, welddistance)
    {
    }

    /// A hard vertex may only slide along the smooth face that it meets.
    void BendHardVertices()
    {
        const auto issmooth = [](const Edge& edge) { return !IsHard(edge[0]) && !IsHard(edge[1]); };
        ForEachPartner(true, issmooth,
                       [](const Edge&, Vertex& vertex, const Edge& other, const Vertex& partner)
                       {
                           const Vec3 normal = other.mesh->GetPrimitiveNormal(other.primitive);
                           const Vec3 tip = vertex.position + vertex.altnormal;
                           const Vec3 projected = tip - normal * normal.Dot(tip - partner.position);
                           vertex.altnormal = (projected - vertex.position).Normalize();
                       });
    }

    /// A smooth vertex follows the hard one that it meets.
    void LeadSmoothVertices()
    {
        const auto ishard = [&](const Edge& edge)
        { return IsHard(edge[0]) && IsHard(edge[1]) && edge.mesh->IsHardEdge(edge.ends[0], edge.ends[1], tolerance); };
        std::vector<std::pair<Vertex*, Vec3>> found;
        ForEachPartner(false, ishard,
                       [&](const Edge& edge, Vertex& vertex, const Edge&, const Vertex& partner)
                       {
                           found.emplace_back(&vertex, partner.altnormal);
                           edge.mesh->edgeflags[edge.primitive] |= GetEdgeFlag(edge.mesh->type, edge.corner);
                       });
        for (const auto& [vertex, altnormal] : found) vertex->altnormal = altnormal;
    }

private:
    /// For each hard or smooth end of each edge, finds the nearest end of a matching edge that is accepted; of equally
    /// near ones the last.
    template<class Accept, class Visit>
    void ForEachPartner(bool hard, Accept accept, Visit visit)
    {
        std::vector<const Edge*> matches;
        for (const Edge& edge : edges)
        {
            if (IsHard(edge[0]) != hard && IsHard(edge[1]) != hard) continue;
            grid.FindMatches(edge, matches);
            for (Vertex* vertex : { &edge[0], &edge[1] })
            {
                if (IsHard(*vertex) != hard) continue;
                const Edge* best = nullptr;
                const Vertex* partner = nullptr;
                float nearest = welddistance;
                for (const Edge* other : matches)
                {
                    const auto distance = [&](int end)
                    { return vertex->position.DistanceToPoint((*other)[end].position); };
                    const int end = distance(0) > distance(1) ? 1 : 0;
                    if (&(*other)[end] == vertex || distance(end) > nearest || !accept(*other)) continue;
                    best = other;
                    partner = &(*other)[end];
                    nearest = distance(end);
                }
                if (best) visit(edge, *vertex, *best, *partner);
            }
        }
    }

    const float welddistance, tolerance;
    const std::vector<Edge> edges;
    const EdgeGrid grid;
};

std::vector<Mesh*> GetSurfaces(const Lod& lod)
{
    std::vector<Mesh*> surfaces;
    std::unordered_set<Mesh*> seen;
    for (const auto& mesh : lod.meshes)
        if (mesh->type >= MESH_TRIANGLES && seen.insert(mesh.get()).second) surfaces.push_back(mesh.get());
    return surfaces;
}

}

void Model::UpdateHardEdges(float welddistance, float creasetolerance, bool recursive)
{
    for (Mesh* mesh : GetMeshesToChange())
        if (mesh->type >= MESH_TRIANGLES) FindHardEdges(*mesh, creasetolerance);
    for (const auto& lod : lods)
    {
        const std::vector<Mesh*> surfaces = GetSurfaces(*lod);
        if (welddistance > 0)
        {
            SeamWelder welder(surfaces, welddistance, creasetolerance);
            welder.BendHardVertices();
            welder.LeadSmoothVertices();
        }
        for (Mesh* mesh : surfaces) FlagFlatPrimitives(*mesh, creasetolerance);
    }
    if (!recursive) return;
    for (const auto& kid : GetModelKids()) kid->UpdateHardEdges(welddistance, creasetolerance, true);
}

void Model::ClearHardEdges(bool recursive)
{
    for (Mesh* mesh : GetMeshesToChange())
    {
        if (mesh->type < MESH_TRIANGLES) continue;
        std::ranges::fill(mesh->edgeflags, static_cast<uint8_t>(EdgeFlags::ALL));
        for (Vertex& vertex : mesh->vertices.Edit()) vertex.altnormal = Vec3();
        mesh->MarkModified();
    }
    if (!recursive) return;
    for (const auto& kid : GetModelKids()) kid->ClearHardEdges(true);
}

}
