#include "Navigation/NavTile.h"

#include "Files/Stream.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Navigation/NavMesh.h"
#include "Navigation/TileData.h"
#include "World/Scenes/BlockReader.h"
#include "World/World.h"

#include <algorithm>

// A tile in a map is the list of its debug shapes, then the list of Detour's bytes. A shape is its corners for each
// primitive, the list of its vertices and the list of its indices. Each list begins with its 32-bit count.
namespace Corvane::Navigation
{

namespace
{

template<class T>
void WriteList(Stream& stream, const std::vector<T>& list)
{
    stream.WriteInt(static_cast<int32_t>(list.size()));
    if (!list.empty()) stream.Write(list.data(), list.size() * sizeof(T));
}

template<class T>
bool ReadList(BlockReader& block, std::vector<T>& list)
{
    const auto count = block.Read<int32_t>();
    return block.Require(count >= 0) && block.Read(list, count);
}

bool ReadShape(BlockReader& block, DebugShape& shape)
{
    shape.primitive = block.Read<int32_t>();
    return (shape.primitive == MESH_LINES || shape.primitive == MESH_TRIANGLES) && ReadList(block, shape.vertices) &&
           ReadList(block, shape.indices) && shape.indices.size() % shape.primitive == 0 &&
           std::ranges::all_of(shape.vertices, [](const Vec3& vertex) { return IsFinite(vertex); }) &&
           std::ranges::all_of(shape.indices, [&](uint32_t index) { return index < shape.vertices.size(); });
}

bool ReadBlob(BlockReader& block, std::vector<DebugShape>& shapes, std::vector<uint8_t>& data)
{
    const auto count = block.Read<int32_t>();
    if (count < 0) return false;
    for (int i = 0; i < count; i++)
        if (!ReadShape(block, shapes.emplace_back())) return false;
    return ReadList(block, data);
}

}

void NavTile::Save(const std::shared_ptr<Stream>& stream) const
{
    const auto mesh = navmesh.lock();
    if (!mesh || !stream) return;

    const size_t shapecount = debugmodel || shapesloaded ? shapes.size() : 0;
    stream->WriteInt(static_cast<int32_t>(shapecount));
    for (const DebugShape& shape : std::span(shapes).first(shapecount))
    {
        stream->WriteInt(shape.primitive);
        WriteList(*stream, shape.vertices);
        WriteList(*stream, shape.indices);
    }

    if (mesh->world) mesh->world->FlushNavObstacles();
    std::vector<uint8_t> bytes = data;
    ExchangeOutdatedMark(bytes, pending || build);
    WriteList(*stream, bytes);
}

bool NavTile::Load(const std::shared_ptr<Stream>& stream)
{
    const auto mesh = navmesh.lock();
    if (!mesh || !stream) return false;

    BlockReader block(stream, stream->GetPosition());
    std::vector<DebugShape> newshapes;
    std::vector<uint8_t> bytes;
    if (!ReadBlob(block, newshapes, bytes) || (!bytes.empty() && !IsSoundTileData(bytes, mesh->settings, x, y)))
    {
        AddTile({}, {});
        loaded = true;
        Print("Error: Navigation tile " + std::to_string(x) + ", " + std::to_string(y) + " is damaged.");
        return false;
    }

    const bool outdated = ExchangeOutdatedMark(bytes, false), blank = bytes.empty(), drawn = !newshapes.empty();
    const bool added = AddTile(std::move(bytes), std::move(newshapes));
    shapesloaded = drawn;
    loaded = !outdated;
    if (outdated) Invalidate();
    return added || blank;
}

}
