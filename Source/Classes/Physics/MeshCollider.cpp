/*
 * Builds a mesh's triangles into a tree of boxes, sweeps spheres through it, and writes and reads
 * it. Build leaves the tree to TreeBuilder; Load takes over a stored one after checking its
 * numbers, depth and indices. Both lay the nodes out depth first, so a left child follows its
 * parent, and `first` can be filled in only once the left side is complete. Pick needs one of them
 * to have succeeded.
 */
#include "Physics/MeshCollider.h"

#include "Entities/PickInfo.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Vertex.h"
#include "Physics/CheckedReader.h"

#include <numeric>

namespace Corvane
{

namespace
{

// A node with more is split by count: 17 triangles give leaves of 8 and 9.
constexpr size_t LEAF_SIZE = 16;

/// Halves the triangles along the longest side of their box, again and again.
class TreeBuilder
{
public:
    explicit TreeBuilder(MeshColliderData& data) : data(data), boxes(data.triangles.size())
    {
        std::vector<uint32_t> list(data.triangles.size());
        std::iota(list.begin(), list.end(), 0);
        centroids.reserve(list.size());
        for (const uint32_t triangle : list)
        {
            const auto [a, b, c] = data.GetCorners(triangle);
            const Vec3 centroid = (a + b + c) * 0.33333334f;
            // NaN keys have no order and would break the sort, so such a triangle is sorted as if
            // it were at the origin.
            centroids.push_back(IsFinite(centroid) ? centroid : Vec3());
            for (const Vec3& corner : { a, b, c }) boxes[triangle].Merge(corner);
        }
        data.entries.reserve(list.size());
        if (!list.empty()) AddNode(list, -1);
        data.nodes.shrink_to_fit();
    }

private:
    // `sortedaxis` is the axis by which the list is already in order, or -1. Halving by count
    // keeps the depth near the logarithm of the triangle count, even when all of them share one
    // place.
    void AddNode(std::span<uint32_t> list, int sortedaxis)
    {
        if (list.size() <= LEAF_SIZE) return data.AddLeaf(list);

        MeshColliderBox box;
        for (const uint32_t triangle : list) box.Merge(boxes[triangle]);
        const Vec3 size = box.max - box.min;
        // On a tie y goes before z and z before x: a size of (2, 2, 1) gives y.
        const int axis = size.y >= size.x && size.y >= size.z ? 1 : size.z >= size.x ? 2 : 0;
        // Half of a sorted list is still sorted, so the same axis needs no second sort.
        if (axis != sortedaxis) Sort(list, axis);

        // An index, since the calls below grow `nodes` and may move its elements.
        const size_t index = data.nodes.size();
        data.nodes.push_back({ box });
        AddNode(list.first(list.size() / 2), axis);
        data.nodes[index].first = static_cast<uint32_t>(data.nodes.size());
        AddNode(list.subspan(list.size() / 2), axis);
    }

    void Sort(std::span<uint32_t> list, int axis)
    {
        keyed.clear();
        for (const uint32_t triangle : list) keyed.emplace_back(centroids[triangle][axis], triangle);
        std::ranges::stable_sort(keyed, [](const Keyed& a, const Keyed& b) { return a.first < b.first; });
        std::ranges::transform(keyed, list.begin(), &Keyed::second);
    }

    using Keyed = std::pair<float, uint32_t>;

    MeshColliderData& data;
    std::vector<MeshColliderBox> boxes;
    std::vector<Vec3> centroids;
    // Shared by all calls to Sort, each of which is done with it before the next begins.
    std::vector<Keyed> keyed;
};

// Reverses each full group of three and leaves the rest: 1 2 3 4 5 becomes 3 2 1 4 5. Doing it
// twice undoes it, so Load needs the same `flip` as Save.
void FlipEntries(std::span<uint32_t> entries)
{
    for (size_t n = 0; n + 2 < entries.size(); n += 3) std::swap(entries[n], entries[n + 2]);
}

bool AllBelow(std::span<const uint32_t> indices, size_t count)
{
    return std::ranges::all_of(indices, [=](uint32_t index) { return index < count; });
}

bool LoadNode(MeshColliderData& data, CheckedReader& reader, bool flip, int depth)
{
    MeshColliderNode node;
    // The depth limit also ends a recursion that damaged data would drive on.
    if (depth > MeshColliderData::MAX_DEPTH || !reader.Read(node.box) || !reader.Read(node.count)) return false;
    if (!IsFinite(node.box.min) || !IsFinite(node.box.max)) return false;
    // Right for a leaf, whose entries are appended next; any other node gets its right child here
    // later.
    node.first = static_cast<uint32_t>(data.entries.size());
    const size_t index = data.nodes.size();
    data.nodes.push_back(node);
    if (node.count == 0)
    {
        if (!LoadNode(data, reader, flip, depth + 1)) return false;
        data.nodes[index].first = static_cast<uint32_t>(data.nodes.size());
        return LoadNode(data, reader, flip, depth + 1);
    }
    if (!reader.Append(data.entries, node.count)) return false;
    if (flip) FlipEntries(std::span(data.entries).last(node.count));
    return AllBelow(data.GetEntries(node), data.triangles.size());
}

}

bool MeshCollider::Build(const std::vector<Vertex>& vertices, const std::vector<uint32_t>& indices, int primitive)
{
    if (data) RuntimeError(u"MeshCollider.cpp: line 148");
    if (indices.empty() || (primitive != 3 && primitive != 4) || !AllBelow(indices, vertices.size())) return false;

    data = std::make_unique<MeshColliderData>();
    data->positions.reserve(vertices.size());
    for (const Vertex& vertex : vertices) data->positions.push_back(vertex.position);
    data->triangles.reserve(indices.size() / primitive * (primitive - 2));
    // Indices that do not fill a last primitive are left out.
    for (size_t first = 0; first + primitive <= indices.size(); first += primitive)
    {
        const uint32_t* i = &indices[first];
        // A quad is cut along the diagonal from its corner 0 to 2, and both halves turn the same
        // way.
        if (primitive == 3)
            data->triangles.push_back({ i[0], i[1], i[2] });
        else
            data->triangles.insert(data->triangles.end(), { { i[0], i[2], i[1] }, { i[2], i[0], i[3] } });
    }
    TreeBuilder{ *data };
    return true;
}

bool MeshCollider::Pick(const Vec3& from, const Vec3& to, float radius, bool closest, PickInfo& pick,
                        const Mat4& matrix) const
{
    if (!data) RuntimeError(u"MeshCollider.cpp: line 122");
    const Segment segment{ from, to - from };
    MeshColliderHit hit;
    if (!(matrix == Mat4() ? SweepMesh(hit, segment, radius, *data, closest)
                           : SweepMesh(hit, segment, radius, *data, matrix, closest)))
        return false;
    pick.position = segment.At(hit.t);
    pick.normal = hit.normal;
    pick.primitive = hit.triangle;
    return true;
}

bool MeshCollider::Save(const std::shared_ptr<Stream>& stream, bool flip) const
{
    if (!data || !stream) return false;
    const auto write = [&](const void* source, uint64_t size) { return !size || stream->Write(source, size) == size; };
    const auto writelist = [&](const auto& list)
    {
        const auto count = static_cast<uint32_t>(list.size());
        return write(&count, sizeof(count)) && write(list.data(), list.size() * sizeof(list[0]));
    };
    if (!writelist(data->positions) || !writelist(data->triangles)) return false;

    std::vector<uint32_t> entries;
    // The nodes go out without their number or `first`: a count of 0 marks one with two children,
    // from which LoadNode finds the shape again.
    for (const MeshColliderNode& node : data->nodes)
    {
        entries.clear();
        if (node.count > 0) std::ranges::copy(data->GetEntries(node), std::back_inserter(entries));
        if (flip) FlipEntries(entries);
        if (!write(&node.box, sizeof(node.box)) || !writelist(entries)) return false;
    }
    return true;
}

bool MeshCollider::Load(const std::shared_ptr<Stream>& stream, bool flip)
{
    if (!stream) return false;
    CheckedReader reader(*stream);
    // Read into a new object, so that a failure leaves the collider as it was.
    auto loaded = std::make_unique<MeshColliderData>();
    uint32_t count;
    if (!reader.Read(count) || count == 0 || !reader.Append(loaded->positions, count)) return false;
    if (!reader.Read(count) || !reader.Append(loaded->triangles, count)) return false;
    if (!std::ranges::all_of(loaded->positions, IsFinite<Vec3>)) return false;
    for (const auto& triangle : loaded->triangles)
        if (!AllBelow(triangle, loaded->positions.size())) return false;
    // Without triangles no tree was written.
    if (count > 0 && !LoadNode(*loaded, reader, flip, 1)) return false;
    data = std::move(loaded);
    return true;
}

}
