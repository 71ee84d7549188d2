#pragma once

#include "Math/Geometry/Aabb.h"
#include "Rendering/InstanceGrid.h"
#include "Rendering/Mirror.h"
#include "Rendering/OpenGL/GPUBuffer.h"
#include "Rendering/RenderPipelineSettings.h"

namespace Corvane::Render
{

class RenderCamera;
class RenderMaterial;
class RenderMesh;
class RenderShader;
class RenderTerrain;
class RenderTexture;

/// How one variation of a mesh layer is drawn.
struct SubLayer
{
    MeshLayerAlignment alignment{};
    bool shadow = false;
    Vec3 lodRange;
    float viewDistance = 0;
    std::vector<std::vector<std::shared_ptr<RenderMesh>>> lods; // at most four
};

/// The mirror of a mesh layer. A compute pass finds the instances that a view sees and counts them into draw records,
/// so the CPU does the same work for a million of them as for one.
///
///     if (layer->Cull(program, camera, face, terrain))
///         for (const auto& group : layer->GetGroups()) layer->Draw(UseProgramFor(group.settings), group, true);
///
/// The buffers hold one view at a time: draw it before the next one is culled.
class RenderMeshLayer : public Mirror
{
public:
    /// The instances of one mesh. The first five words are OpenGL's command. "Shaders/MeshLayer/Placement.glsl" has
    /// the same layout.
    struct Record
    {
        uint32_t count = 0; // of indices
        uint32_t instanceCount = 0;
        uint32_t firstIndex = 0;
        int32_t baseVertex = 0;
        uint32_t baseInstance = 0; // where the cells of its variation's level begin
        uint32_t materialId = 0;
        uint32_t reserved[4] = {};
        MeshLayerAlignment alignment{};
    };

    /// Consecutive records that are drawn with one state.
    struct Group
    {
        RenderPipelineSettings settings;
        uint32_t firstRecord = 0;
        std::vector<const RenderMaterial*> materials; // one for each record
    };

    // Commands.
    void SetSubLayers(std::vector<SubLayer> list) { subLayers = std::move(list); }
    void ClearSubLayers() { subLayers.clear(); }
    void SetBounds(const Aabb& box) { bounds = box; }
    void SetGrid(InstanceGrid grid);
    void SetVariationTexture(std::shared_ptr<RenderTexture> texture) { layerTexture = std::move(texture); }
    void SetVisibilityTexture(std::shared_ptr<RenderTexture> texture) { visibilityTexture = std::move(texture); }
    void SetRenderLayers(uint32_t layers) { renderLayers = layers; }

    // For the rendering thread.
    bool Cull(RenderShader& program, const RenderCamera& camera, int face,
              const RenderTerrain& terrain); ///< false: none
    const std::vector<Group>& GetGroups() const { return groups; }
    void Draw(RenderShader& shader, const Group& group, bool textured) const; ///< with the program that is in use
    std::vector<Record> ReadRecords() const; ///< with the counts of the last `Cull`; waits for the GPU

private:
    float GetMaxViewDistance(bool light) const;
    void BuildBatches(const RenderCamera& camera, uint32_t cells);
    bool PrepareBuffers(uint64_t cells);
    void Bind(RenderShader& shader) const;
    void Dispatch(RenderShader& program, const InstanceGrid::Cells& window);

    std::vector<SubLayer> subLayers;
    Aabb bounds;
    InstanceGrid grid;
    std::shared_ptr<RenderTexture> layerTexture, visibilityTexture;
    uint32_t renderLayers = 1;

    // Of the view that was culled last.
    std::shared_ptr<RenderTexture> heightTexture;
    int32_t terrainId = -1;
    std::vector<Group> groups;
    std::vector<Record> drawRecords;
    std::vector<uint32_t> table; // 16 words for each variation, then the numbers of its levels' records
    GPUBuffer recordBuffer, visibilityBuffer, tableBuffer, transformBuffer;
};

}
