/*
 * Manages the mesh layers of a terrain and finds where a segment hits them. The list here is the
 * master copy: whenever it changes, SendMeshLayers posts all render mirrors anew, in the same
 * order. Picking cuts the segment to the terrain's bounds, takes it into the frame of the instance
 * grid, and walks it in steps through PickLayers until one step hits. Saving and loading go layer
 * by layer and stop at the first failure.
 */
#include "Terrain/Terrain.h"

#include "Files/System.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderTerrain.h"
#include "Terrain/MeshLayer.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

namespace
{

/// The shares of a segment at which it enters and leaves a box.
std::optional<Vec2> Clip(const Vec3& p0, const Vec3& p1, const Vec3& low, const Vec3& high)
{
    // Each axis narrows the interval: going from 0 to 10 through a box from 2 to 4 leaves 0.2 to
    // 0.4. If the axes leave nothing in common, the start ends up behind the end.
    Vec2 inside(0, 1);
    for (int axis = 0; axis < 3; ++axis)
    {
        const float way = p1[axis] - p0[axis];
        // Without movement on an axis there is nothing to divide by; the segment is either between
        // these two planes all the way or misses the box.
        if (way == 0 && (p0[axis] < low[axis] || p0[axis] > high[axis])) return {};
        if (way == 0) continue;
        const float a = (low[axis] - p0[axis]) / way, b = (high[axis] - p0[axis]) / way;
        inside = Vec2(std::max(inside.x, std::min(a, b)), std::min(inside.y, std::max(a, b)));
    }
    return inside.x <= inside.y ? std::optional(inside) : std::nullopt;
}

/// The index of the layer that was hit, or -1.
int PickLayers(const std::vector<std::shared_ptr<MeshLayer>>& layers, const Vec3& p0, Vec3 p1, PickInfo& pick,
               float radius, bool closest)
{
    int hit = -1;
    for (int index = 0; index < std::ssize(layers) && (closest || hit < 0); ++index)
    {
        if (!layers[index]->Pick(p0, p1, pick, radius, closest)) continue;
        hit = index;
        // Shortens the segment to the hit, so that a later layer can win just by being nearer.
        p1 = pick.position;
    }
    return hit;
}

}

std::shared_ptr<MeshLayer> Terrain::AddMeshLayer(std::shared_ptr<Model> model, float spacing)
{
    const auto layer = std::make_shared<MeshLayer>();
    // Attached before it enters the list, so a failure leaves the terrain unchanged.
    if (!layer->Attach(GetShared(), spacing)) return nullptr;
    meshlayers.push_back(layer);
    if (model) layer->AddVariation(std::move(model));
    SendMeshLayers();
    return layer;
}

void Terrain::RemoveMeshLayer(std::shared_ptr<MeshLayer> layer)
{
    if (std::erase(meshlayers, layer) == 0) return Print(u"Error: Mesh layer not found in Terrain::RemoveMeshLayer");
    // The renderer is sent the list without this layer before the layer's mirrors are released.
    // ClearMeshLayers keeps the same order.
    SendMeshLayers();
    layer->ReleaseMirrors();
    InvalidateRecursiveBounds();
}

void Terrain::ClearMeshLayers()
{
    if (meshlayers.empty()) return;
    const auto leaving = std::exchange(meshlayers, {});
    SendMeshLayers();
    for (const auto& layer : leaving) layer->ReleaseMirrors();
}

void Terrain::SendMeshLayers()
{
    std::vector<std::shared_ptr<Render::RenderMeshLayer>> mirrors;
    std::ranges::transform(meshlayers, std::back_inserter(mirrors), &MeshLayer::render);
    Post(GetRenderTerrain(), &Render::RenderTerrain::SetMeshLayers, std::move(mirrors));
}

float Terrain::GetMeshLayerReach() const
{
    float reach = 0;
    for (const auto& layer : meshlayers) reach = std::max(reach, layer->GetOverhang());
    return reach;
}

/// In short steps, for a layer looks at all cells under the box of a segment.
bool Terrain::PickMeshLayers(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest)
{
    constexpr float STEP = 16, MOST_STEPS = 16384;
    if (std::ranges::none_of(meshlayers, &MeshLayer::IsPickable)) return false;
    const Aabb& box = GetRecursiveBounds();
    // The box grows by the radius, as a thick segment can touch what its middle line misses.
    const std::optional<Vec2> inside = Clip(p0, p1, box.min - std::max(0.0f, radius), box.max + std::max(0.0f, radius));
    if (!inside) return false;

    const Mat4 frame = InstanceGrid::GetFrame(matrix), inverse = frame.Inverse();
    const Vec3 start = inverse * Mix(p0, p1, inside->x), end = inverse * Mix(p0, p1, inside->y);
    // A matrix without a usable inverse, for instance from a scale of 0, can give values that are
    // not finite.
    if (!IsFinite(start) || !IsFinite(end)) return false;

    // Only the way over the ground leads to other cells. Steps shorter than the reach would meet the same ones again.
    float stride = STEP;
    for (const auto& layer : meshlayers) stride = std::max(stride, layer->GetReach() + radius);
    const float way = std::hypot(end.x - start.x, end.z - start.z);
    // A way of 100 with a stride of 16 takes 6 steps. A vertical segment has no way over the
    // ground and still needs one; beyond the maximum the steps get longer instead.
    const float steps = std::max(1.0f, std::min(std::round(way / stride), MOST_STEPS));
    int layer = -1;
    for (float step = 0; step < steps && layer < 0; ++step)
        layer = PickLayers(meshlayers, Mix(start, end, step / steps), Mix(start, end, (step + 1) / steps), pick, radius,
                           closest);
    if (layer < 0) return false;

    pick.position = frame * pick.position;
    // With 0 as fourth component the normal is turned but not moved.
    pick.normal = (frame * Vec4(pick.normal, 0)).xyz().Normalize();
    pick.mesh = nullptr;
    pick.primitive = -1;
    pick.layer = layer;
    return true;
}

bool Terrain::SaveMeshLayers(nlohmann::json& object, const std::shared_ptr<Stream>& stream) const
{
    // The key is created by the first layer that is saved, so a terrain without layers writes
    // none. LoadMeshLayers accepts that as an empty list.
    return std::ranges::all_of(meshlayers,
                               [&](const auto& layer) { return layer->Save(object["meshlayers"], stream); });
}

bool Terrain::LoadMeshLayers(const nlohmann::json& object, BlockReader& reader)
{
    ClearMeshLayers();
    const auto list = object.find("meshlayers");
    if (list == object.end() || !list->is_array()) return true;
    for (const nlohmann::json& entry : *list)
    {
        if (!entry.is_object()) continue;
        // A provisional spacing that grows with the terrain: 10 up to a radius of 10000, then 20
        // at 20000.
        const auto layer = AddMeshLayer(nullptr, std::max(10.0f, bounds.radius / 1000)); // until it has read its own
        if (!layer || !layer->Load(entry, reader)) return false;
    }
    return true;
}

}
