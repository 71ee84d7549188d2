#pragma once

#include "Rendering/OpenGL/Nodes/RenderModel.h"

namespace Corvane::Render
{

class RenderMaterial;
class RenderMeshLayer;

/// The mirror of a terrain. Its tiles are drawn as its children and name its record, in which the shaders find the
/// table of its layers.
class RenderTerrain : public RenderModel
{
public:
    static constexpr int LAYER_COUNT = 256;

    struct Layer
    {
        std::shared_ptr<RenderMaterial> material; // empty: the default one
        float scale = 1;                          // the record holds its inverse
        uint32_t mapping = 0;
    };

    RenderTerrain(const iVec2& resolution, std::shared_ptr<RenderMaterial> material);

    // Commands.
    void SetWorld(const std::shared_ptr<RenderWorld>& world) override;
    void Release() override;
    void SetLayers(std::vector<Layer> layers);
    void SetMeshLayers(std::vector<std::shared_ptr<RenderMeshLayer>> list);

    void BuildRecord(std::byte* record) override;

    const iVec2 resolution;
    const std::shared_ptr<RenderMaterial> material; // has the maps as its textures: see TerrainSlot
    std::vector<std::shared_ptr<RenderMeshLayer>> meshLayers;

private:
    std::vector<Layer> layers;
};

}
