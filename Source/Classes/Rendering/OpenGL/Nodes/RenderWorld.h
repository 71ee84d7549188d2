#pragma once

#include "Rendering/Mirror.h"
#include "Rendering/NodeRecords.h"

#include <map>
#include <vector>

namespace Corvane
{
class World;
}

namespace Corvane::Culling
{
class CullingWorld;
}

namespace Corvane::Render
{

class RenderMesh;
class RenderNode;
class RenderOctreeNode;
class RenderShader;
class RenderTerrain;
class RenderTexture;

/// A world as the rendering thread knows it: its light and sky, its clock, and the nodes whose records are out of date.
///
///     world->UpdateClock();
///     Upload(0, world->WriteWorldBlock());
///     for (RenderNode* node : world->TakeChangedNodes()) node->BuildRecord(records + node->id * NODE_SLOT_SIZE);
class RenderWorld : public Mirror
{
public:
    using Callback = void (*)(std::shared_ptr<Object> world, std::shared_ptr<Object> extra);

    static constexpr int ENVIRONMENT_MAP_COUNT = 7;

    // Commands.
    void SetOctree(const std::shared_ptr<RenderOctreeNode>& root);
    void SetAmbientLight(const Vec3& color);
    void SetIblIntensity(float intensity);
    void SetEnvironmentMap(const std::shared_ptr<RenderTexture>& texture, int index);
    void SetShadowQuality(float quality) { shadowQuality = quality; }
    void SetTessellation(float factor) { tessellation = factor; }
    void SetPaintBrushPosition(const Vec4& position) { paintBrushPosition = position; }
    void SetExtraParameters(float value, int32_t count);
    void RecordStats(bool enabled);
    void SetSkyBox(const std::shared_ptr<RenderMesh>& mesh); ///< after it has been given the sky's material
    void SetSkyQuad(const std::shared_ptr<RenderMesh>& mesh) { skyQuad = mesh; }
    void SetCubeMesh(const std::shared_ptr<RenderMesh>& mesh) { cubeMesh = mesh; }
    void SetSphereMesh(const std::shared_ptr<RenderMesh>& mesh) { sphereMesh = mesh; }
    void SetMeshLayerShader(const std::shared_ptr<RenderShader>& shader) { meshLayerShader = shader; }

    /// Without `keep` it is called once. One with an extra object ends with that object.
    void AddCallback(int32_t id, Callback function, const std::shared_ptr<Object>& extra, bool keep);

    void AddHook(HookID id, HookFunction callback, std::shared_ptr<Object> extra) override;

    // For the rendering thread.
    void UpdateClock();
    WorldBlock WriteWorldBlock();                ///< counts a frame
    std::vector<RenderNode*> TakeChangedNodes(); ///< all have an id; valid until the next command runs
    void RunCallbacks(int32_t id);
    bool HasBackground() const;

    const std::shared_ptr<Culling::CullingWorld> culling;
    std::weak_ptr<World> mainWorld; // only ever locked on the main thread

    std::array<std::shared_ptr<RenderTexture>, ENVIRONMENT_MAP_COUNT> environmentMaps;
    std::shared_ptr<RenderMesh> skyBox, skyQuad, cubeMesh, sphereMesh;
    std::shared_ptr<RenderShader> meshLayerShader;
    std::vector<std::weak_ptr<RenderTerrain>> terrains;
    float shadowQuality = 1;
    int32_t shaderQuality = 1;
    float tessellation = 0;
    Vec4 paintBrushPosition;
    bool hasClipRegions = false;    // some node has had one
    bool hasTurningSprites = false; // likewise
    bool hasHooks = false;          // they may draw into any picture
    float longestStep = 0;          // that something has moved at once since the last request for a frame
    float longestWay = 0;           // that something may have moved since the last frame
    double worldTime;               // of this frame, in milliseconds

    bool recordStats = false;
    int32_t frameRate = 0;   // as last measured; 0 before
    uint64_t sampleTime = 0; // when the frames began to be counted for the frame rate
    int32_t sampleFrames = 0;

private:
    friend class RenderNode;
    friend std::shared_ptr<RenderWorld> CreateRenderWorld();

    struct CallbackRecord
    {
        Callback function;
        std::weak_ptr<Object> extra;
        bool hasExtra;
        bool keep;
    };

    RenderWorld();
    void UpdateSky();
    void AddChangedNode(RenderNode& node);
    void RemoveChangedNode(RenderNode& node);

    const double startTime;
    bool firstFrame = true;
    float interpolation = 1;
    int32_t frameCounter = 0;
    Vec3 ambientLight{ 0.25f, 0.25f, 0.25f };
    float iblIntensity = 1;
    float extraFloat = 0;
    int32_t extraInt = 8;
    std::vector<RenderNode*> changedNodes; // a node takes itself out before it dies
    std::map<int32_t, std::vector<CallbackRecord>> callbacks;
};

std::shared_ptr<RenderWorld> CreateRenderWorld();

}
