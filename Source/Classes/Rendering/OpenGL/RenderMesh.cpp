/*
 * Keeps a mesh's vertices, indices and primitive values in ranges of shared buffers, and remembers
 * where they start so that a draw can name them. Modify writes new data into the ranges, while
 * Adopt takes over those of another mesh without copying. A range with a second holder is not
 * overwritten: Modify moves the mesh to a new one. The counts decide through HasGeometry whether
 * anything is drawn, and the culling surface hears of changes through Post.
 */
#include "Rendering/OpenGL/RenderMesh.h"

#include "Rendering/Culling/CullingSurface.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace Corvane::Render
{

using Culling::CullingSurface;

namespace
{

/// Which elements of the shared buffers are taken.
struct Allocators
{
    Allocators() { primitives->Allocate(); } // a draw record's 0 says that there are no values

    const std::shared_ptr<Core::IDSystem> vertices = Core::CreateIDSystem();
    const std::shared_ptr<Core::IDSystem> indices = Core::CreateIDSystem();
    const std::shared_ptr<Core::IDSystem> primitives = Core::CreateIDSystem();
};

Allocators& GetAllocators()
{
    static Allocators& allocators = *new Allocators;
    return allocators;
}

/// Writes the elements into their range, or into a new one when they have outgrown it. Gives its start, or -1.
template<class T>
int Store(const std::vector<T>& elements, std::shared_ptr<Core::IDHandle>& range, Core::IDSystem& allocator,
          GPUBuffer& buffer)
{
    if (elements.empty()) return -1;
    // A second holder, such as a mesh that adopted the range, still draws from it, so it is left
    // untouched. A range of 100 elements is kept for 80 new ones and replaced for 120.
    if (!range || range.use_count() > 1 || range->GetCount() < std::ssize(elements))
    {
        RenderingThreadManager::Get().released.Hold(std::move(range));
        range = allocator.CreateHandle(static_cast<int>(elements.size()));
    }
    if (!range) return -1;
    buffer.Write(uint64_t(range->GetID()) * sizeof(T), std::as_bytes(std::span(elements)));
    return range->GetID();
}

/// For each vertex the first one that has its position.
std::vector<uint32_t> FindFirstAtPosition(const std::vector<GPUVertex>& vertices)
{
    constexpr uint32_t EMPTY = UINT32_MAX;
    // Positions are compared byte by byte, without any tolerance.
    const auto placeof = [&](uint32_t vertex)
    { return std::string_view(reinterpret_cast<const char*>(vertices[vertex].position), sizeof(GPUVertex::position)); };

    // The table has at least twice as many entries as there are vertices, so a search always
    // reaches an empty one, and a power of two lets a mask wrap around. Three vertices give
    // bit_ceil(6) = 8 entries and the mask 7.
    std::vector<uint32_t> firsts(vertices.size()), table(std::bit_ceil(2 * vertices.size()), EMPTY);
    for (uint32_t vertex = 0; vertex < vertices.size(); ++vertex)
    {
        size_t entry = std::hash<std::string_view>()(placeof(vertex)) & (table.size() - 1);
        while (table[entry] != EMPTY && placeof(table[entry]) != placeof(vertex))
            entry = (entry + 1) & (table.size() - 1);
        // No earlier vertex has this position, so this one stands for it: positions A, B, A give
        // 0, 1, 0.
        if (table[entry] == EMPTY) table[entry] = vertex;
        firsts[vertex] = table[entry];
    }
    return firsts;
}

// Vertices at one position get one index here. The result takes the same elements of its buffer as
// the ordinary indices do in theirs, so one start serves both.
void StoreWelded(std::vector<uint32_t> indices, int start, const std::vector<uint32_t>& firsts, GPUBuffer& buffer)
{
    if (start < 0) return;
    for (uint32_t& index : indices)
        if (index < firsts.size()) index = firsts[index];
    buffer.Write(uint64_t(start) * sizeof(uint32_t), std::as_bytes(std::span(indices)));
}

/// The list that is being drawn still asks for as many indices as before: the surplus becomes empty primitives.
void PadIndices(std::vector<uint32_t>& indices, int before)
{
    // After 12 indices, 6 new ones are followed by 6 copies of the last, which make triangles
    // without area. An empty list has no index to repeat.
    if (!indices.empty() && std::ssize(indices) < before) indices.resize(before, indices.back());
}

}

RenderMesh::RenderMesh(int primitivesize) : surface(std::make_shared<CullingSurface>()), primitivesize(primitivesize) {}

void RenderMesh::Initialize()
{
    // The reference is weak because the mesh owns the surface; a strong one would keep both alive
    // forever.
    Post(surface, &CullingSurface::SetMesh, std::weak_ptr(std::static_pointer_cast<RenderMesh>(Self())));
}

void RenderMesh::Modify(std::vector<GPUVertex> vertices, std::vector<uint32_t> indices,
                        std::vector<uint32_t> secondindices, Vec3 min, Vec3 max, std::vector<uint32_t> primitivedata)
{
    vertexcount = static_cast<int>(vertices.size());
    // The new count is stored before the padding is added, so `indexcount` is the real number
    // while the range may hold more.
    PadIndices(indices, std::exchange(indexcount, static_cast<int>(indices.size())));
    PadIndices(secondindices, std::exchange(secondindexcount, static_cast<int>(secondindices.size())));

    if (HasGeometry())
    {
        Allocators& free = GetAllocators();
        SharedBuffers& buffers = RenderingThreadManager::Get().buffers;
        vertexstart = Store(vertices, vertexrange, *free.vertices, buffers.vertices);
        indexstart = Store(indices, indexrange, *free.indices, buffers.indices);
        secondindexstart = Store(secondindices, secondindexrange, *free.indices, buffers.indices);
        if (TexturePools::Get().IsSoftware())
        {
            const std::vector<uint32_t> firsts = FindFirstAtPosition(vertices);
            StoreWelded(std::move(indices), indexstart, firsts, buffers.weldedindices);
            StoreWelded(std::move(secondindices), secondindexstart, firsts, buffers.weldedindices);
        }
        primitivedatastart =
            Store(primitivedata, primitiverange, *free.primitives, buffers.storage[STORAGE_PRIMITIVES]);
        boundsmin = min;
        boundsmax = max;
        // Store has moved the written data off the shared ranges by now, so the original is no
        // longer needed.
        original = nullptr;
    }
    Post(surface, &CullingSurface::SetReady, HasGeometry());
}

void RenderMesh::Adopt(std::shared_ptr<RenderMesh> original)
{
    vertexrange = original->vertexrange;
    indexrange = original->indexrange;
    secondindexrange = original->secondindexrange;
    primitiverange = original->primitiverange;
    vertexstart = original->vertexstart;
    indexstart = original->indexstart;
    secondindexstart = original->secondindexstart;
    primitivedatastart = original->primitivedatastart;
    vertexcount = original->vertexcount;
    indexcount = original->indexcount;
    secondindexcount = original->secondindexcount;
    boundsmin = original->boundsmin;
    boundsmax = original->boundsmax;
    this->original = std::move(original);
    Post(surface, &CullingSurface::SetReady, HasGeometry());
}

void RenderMesh::SetMaterial(std::shared_ptr<RenderMaterial> material, int slot)
{
    if (slot < 0 || slot >= MATERIAL_SLOTS || material == materials[slot]) return;
    // Posted before the move below, which leaves `material` empty.
    Post(surface, &CullingSurface::SetMaterial, material ? material->twin : nullptr, slot);
    materials[slot] = std::move(material);
}

void RenderMesh::SetRenderLayers(int layers)
{
    renderlayers = layers;
    Post(surface, &CullingSurface::SetRenderLayers, static_cast<uint32_t>(layers));
}

void RenderMesh::SetSurfaceFlags(uint32_t value)
{
    flags = value;
}

void RenderMesh::SetSkinned(bool value)
{
    skinned = value;
}

void RenderMesh::SetTessellated(bool value)
{
    Post(surface, &CullingSurface::SetSwitch, tessellated = value);
    // Bit 0 follows the switch and the other bits stay: flags of 6 become 7 when it is on, and 6
    // again when off.
    SetSurfaceFlags(value ? flags | 1u : flags & ~1u);
}

void RenderMesh::SetTerrainValue(int value)
{
    terrainvalue = value;
}

int RenderMesh::CountMaterials() const
{
    int count = MATERIAL_SLOTS;
    while (count > 1 && !materials[count - 1]) --count;
    return count;
}

bool RenderMesh::UsesTessellation() const
{
    return tessellated || std::ranges::any_of(materials, [](const auto& material)
                                              { return material && material->settings.tessellation; });
}

void RenderMesh::Draw() const
{
    const bool quads = primitivesize == 4;
    const int count = quads ? secondindexcount : indexcount, start = quads ? secondindexstart : indexstart;
    if (!HasGeometry() || start < 0) return;
    // The indices count from the mesh's own first vertex and OpenGL adds `vertexstart` to each:
    // with a start of 500, index 2 reads vertex 502.
    glDrawElementsBaseVertex(GetPrimitiveMode(primitivesize), count, GL_UNSIGNED_INT,
                             ToBufferOffset(start * sizeof(uint32_t)), vertexstart);
}

}
