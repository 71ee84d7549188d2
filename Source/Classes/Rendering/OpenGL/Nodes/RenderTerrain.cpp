#include "Rendering/OpenGL/Nodes/RenderTerrain.h"

#include "Rendering/Culling/CullingTerrain.h"
#include "Rendering/OpenGL/Nodes/RecordValues.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/TerrainRecords.h"

namespace Corvane::Render
{

namespace
{

struct TerrainRecord
{
    NodeRecord node;
    std::array<TerrainLayerRecord, RenderTerrain::LAYER_COUNT> layers;
};

static_assert(sizeof(TerrainRecord) == 66 * NODE_SLOT_SIZE);

uint32_t GetIndex(const std::shared_ptr<RenderMaterial>& material, uint32_t fallback)
{
    return material && material->GetIndex() >= 0 ? material->GetIndex() : fallback;
}

}

RenderTerrain::RenderTerrain(const iVec2& resolution, std::shared_ptr<RenderMaterial> material)
    : RenderModel(std::make_shared<Culling::CullingTerrain>()), resolution(resolution), material(std::move(material))
{
    recordSlots = sizeof(TerrainRecord) / NODE_SLOT_SIZE;
}

void RenderTerrain::SetWorld(const std::shared_ptr<RenderWorld>& newworld)
{
    RenderModel::SetWorld(newworld);
    if (!newworld) return;
    std::erase_if(newworld->terrains, [](const auto& terrain) { return terrain.expired(); });
    newworld->terrains.push_back(SelfAs<RenderTerrain>());
}

void RenderTerrain::Release()
{
    SetMeshLayers({});
    RenderModel::Release();
    layers.clear();
}

void RenderTerrain::SetLayers(std::vector<Layer> newlayers)
{
    layers = std::move(newlayers);
    Changed();
}

void RenderTerrain::SetMeshLayers(std::vector<std::shared_ptr<RenderMeshLayer>> list)
{
    meshLayers = std::move(list);
    Post(std::static_pointer_cast<Culling::CullingTerrain>(culling), &Culling::CullingTerrain::SetOvergrown,
         !meshLayers.empty());
}

void RenderTerrain::BuildRecord(std::byte* destination)
{
    TerrainRecord record{ MakeNodeRecord(), {} };
    record.node.flags |= NODEFLAG_TERRAIN | NODEFLAG_CAMERA;

    const uint32_t fallback = GetIndex(RenderingThreadManager::Get().defaultmaterial, 0);
    record.layers.fill({ .material = fallback });
    for (size_t i = 0; i < std::min(layers.size(), record.layers.size()); ++i)
        record.layers[i] = { .material = GetIndex(layers[i].material, fallback),
                             .texturescale = FiniteOr(1 / layers[i].scale),
                             .mapping = layers[i].mapping };
    WriteRecord(destination, GetRecordSize(), record);
}

}
