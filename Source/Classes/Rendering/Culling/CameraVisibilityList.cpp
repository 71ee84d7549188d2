/*
 * Collects what one view draws, then packs it by batch. Each add appends an entry that pairs a
 * batch with half a node id, opening a batch where none fits. `Finish` sorts the entries and gives
 * each batch its range of `instances`, so adding must be over by then.
 */
#include "Rendering/Culling/CameraVisibilityList.h"

#include "Files/System.h"
#include "Rendering/Culling/CullingMaterial.h"
#include "Rendering/Culling/CullingNode.h"
#include "Rendering/Culling/CullingSurface.h"

#include <atomic>

namespace Corvane::Culling
{

namespace
{

std::atomic<uint64_t> lastSerial = 0;

/// Instances carry half of a node's id in 16 bits.
bool FitsInstance(uint32_t id)
{
    static std::atomic_flag reported;
    if (id % 2 != 0) RuntimeError(u"Expecting even instance ID");
    // Ids up to 131070 fit: half of that is 65535.
    if (id / 2 <= UINT16_MAX) return true;
    if (!reported.test_and_set()) Print("Error: There are too many entities and particles. Some are not drawn.");
    return false;
}

/// Keeps the order of equals.
template<class T, class GetByte>
void SortByByte(const std::vector<T>& from, std::vector<T>& to, GetByte getbyte)
{
    // `places` holds counts first, then the next free index for each byte: counts 2, 0, 3 become
    // starts 0, 2, 2. `to` must already be as long as `from`, as it is written by index.
    std::array<uint32_t, 256> places = {};
    for (const T& element : from) places[getbyte(element)]++;
    uint32_t end = 0;
    for (uint32_t& place : places) place = std::exchange(end, end + place);
    for (const T& element : from) to[places[getbyte(element)]++] = element;
}

bool IsDrawn(const CullingSurface& surface)
{
    return surface.ready && !(surface.materials[0] && surface.materials[0]->IsInvisible());
}

}

CameraVisibilityList::CameraVisibilityList() : serial(++lastSerial) {}

void CameraVisibilityList::AddInstance(CullingSurface& surface, const CullingNode& node, int pass)
{
    if (!IsDrawn(surface) || !FitsInstance(node.id)) return;
    // The surface remembers its batches for one list at a time. Under another list's serial they
    // are stale and would index the wrong `surfaceBatches`.
    if (std::exchange(surface.batchList, serial) != serial) surface.batches.fill(-1);
    int32_t& batch = surface.batches[2 * pass + node.mirrored];
    if (batch == -1)
    {
        batch = AddBatch(surface, node);
        surfaceBatches.back().pass = pass;
    }
    entries.push_back({ static_cast<uint32_t>(batch), static_cast<uint16_t>(node.id / 2) });
}

void CameraVisibilityList::AddSortedInstance(const CullingSurface& surface, const CullingNode& node, float depth)
{
    if (!IsDrawn(surface) || !FitsInstance(node.id)) return;
    // A batch for each instance, so that each keeps its own depth.
    const int32_t batch = AddBatch(surface, node);
    surfaceBatches.back().sorted = true;
    surfaceBatches.back().depth = depth;
    surfaceBatches.back().serial = node.serial;
    entries.push_back({ static_cast<uint32_t>(batch), static_cast<uint16_t>(node.id / 2) });
}

int32_t CameraVisibilityList::AddBatch(const CullingSurface& surface, const CullingNode& node)
{
    SurfaceBatch& batch = surfaceBatches.emplace_back();
    batch.mesh = surface.mesh;
    batch.mirrored = node.mirrored;
    batch.order = static_cast<int32_t>(node.extra);
    batch.serial = surface.serial;
    return static_cast<int32_t>(surfaceBatches.size()) - 1;
}

// A radix sort: by the low byte of the instance, by its high byte, then by batch.
void CameraVisibilityList::Finish()
{
    // Both passes are stable, so the second keeps the low-byte order among equal high bytes:
    // 0x0102, 0x0201 becomes 0x0201, 0x0102, then 0x0102, 0x0201.
    std::vector<Entry> scratch(entries.size());
    SortByByte(entries, scratch, [](const Entry& entry) { return entry.instance & 0xFF; });
    SortByByte(scratch, entries, [](const Entry& entry) { return entry.instance >> 8; });

    for (const Entry& entry : entries) surfaceBatches[entry.batch].count++;
    uint32_t end = 0;
    // Counts 3 and 2 give `first` 0 and 3. The counts restart at 0 to serve as write positions
    // below, and end at their old values. A second `Finish` would leave them at 0.
    for (SurfaceBatch& batch : surfaceBatches) batch.first = std::exchange(end, end + std::exchange(batch.count, 0));
    instances.resize(end);
    for (const Entry& entry : entries)
    {
        SurfaceBatch& batch = surfaceBatches[entry.batch];
        instances[batch.first + batch.count++] = entry.instance;
    }
    entries = std::vector<Entry>();
}

}
