#include "Rendering/OpenGL/Nodes/RenderWorld.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/OpenGL/Nodes/RecordValues.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Nodes/RenderOctreeNode.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"

namespace Corvane::Render
{

using Culling::CullingWorld;

namespace
{

constexpr int BACKGROUND_MAP = 0;

}

RenderWorld::RenderWorld()
    : culling(std::make_shared<CullingWorld>()), worldTime(PreciseMillisecs()), startTime(worldTime)
{
}

std::shared_ptr<RenderWorld> CreateRenderWorld()
{
    const std::shared_ptr<RenderWorld> world(new RenderWorld);
    world->culling->renderWorld = world;
    return world;
}

void RenderWorld::SetOctree(const std::shared_ptr<RenderOctreeNode>& root)
{
    Post(culling, &CullingWorld::SetOctree, root ? root->culling : nullptr);
}

void RenderWorld::SetAmbientLight(const Vec3& color)
{
    ambientLight = FiniteOr(color);
}

void RenderWorld::SetIblIntensity(float intensity)
{
    iblIntensity = FiniteOr(intensity);
}

void RenderWorld::SetExtraParameters(float value, int32_t count)
{
    extraFloat = value;
    extraInt = count;
}

void RenderWorld::SetEnvironmentMap(const std::shared_ptr<RenderTexture>& texture, int index)
{
    if (index < 0 || index >= ENVIRONMENT_MAP_COUNT || environmentMaps[index] == texture) return;
    environmentMaps[index] = texture;
    if (index == BACKGROUND_MAP) UpdateSky();
}

void RenderWorld::SetSkyBox(const std::shared_ptr<RenderMesh>& mesh)
{
    skyBox = mesh;
    UpdateSky();
}

void RenderWorld::UpdateSky()
{
    const auto material = skyBox ? skyBox->materials[0] : nullptr;
    if (!material) return;
    material->SetTexture(environmentMaps[BACKGROUND_MAP], 0);
    material->SetDepthMask(false);
    material->SetDepthTest(false);
}

bool RenderWorld::HasBackground() const
{
    return environmentMaps[BACKGROUND_MAP] != nullptr;
}

void RenderWorld::RecordStats(bool enabled)
{
    if (std::exchange(recordStats, enabled) == enabled) return;
    sampleTime = 0;
    sampleFrames = 0;
}

void RenderWorld::AddCallback(int32_t id, Callback function, const std::shared_ptr<Object>& extra, bool keep)
{
    if (function) callbacks[id].push_back({ function, extra, extra != nullptr, keep });
}

void RenderWorld::AddHook(HookID id, HookFunction callback, std::shared_ptr<Object> extra)
{
    Mirror::AddHook(id, callback, std::move(extra));
    hasHooks = true;
}

void RenderWorld::RunCallbacks(int32_t id)
{
    const auto found = callbacks.find(id);
    if (found == callbacks.end()) return;
    const std::vector<CallbackRecord> due = found->second; // they may add others
    std::erase_if(found->second, [](const CallbackRecord& record)
                  { return !record.keep || (record.hasExtra && record.extra.expired()); });
    for (const CallbackRecord& record : due)
        if (const auto extra = record.extra.lock(); extra || !record.hasExtra) record.function(Self(), extra);
}

void RenderWorld::UpdateClock()
{
    constexpr double UPDATES_PER_MILLISECOND = 0.06, LONGEST = 1.05;

    const double previous = std::exchange(worldTime, PreciseMillisecs());
    const double elapsed = std::exchange(firstFrame, false) ? 0 : worldTime - previous;
    interpolation = static_cast<float>(std::clamp(elapsed * UPDATES_PER_MILLISECOND, 0.0, LONGEST));
    if (!GameEngine::Get()->multithreaded) interpolation = 1;
}

WorldBlock RenderWorld::WriteWorldBlock()
{
    WorldBlock block;
    block.time = static_cast<int32_t>(Truncate<int64_t>(worldTime - startTime));
    block.interpolation = interpolation;
    block.ambientLight = ambientLight;
    block.frame = frameCounter++;
    block.iblIntensity = iblIntensity;
    block.extraFloat = extraFloat;
    block.extraInt = extraInt;
    return block;
}

void RenderWorld::AddChangedNode(RenderNode& node)
{
    node.changedIndex = changedNodes.size();
    changedNodes.push_back(&node);
}

void RenderWorld::RemoveChangedNode(RenderNode& node)
{
    changedNodes.back()->changedIndex = node.changedIndex;
    changedNodes[node.changedIndex] = changedNodes.back();
    changedNodes.pop_back();
}

std::vector<RenderNode*> RenderWorld::TakeChangedNodes()
{
    std::vector<RenderNode*> due;
    due.reserve(changedNodes.size());
    for (RenderNode* node : std::exchange(changedNodes, {}))
    {
        if (node->KeepsRecord())
        {
            AddChangedNode(*node);
            continue;
        }
        node->changedIndex = RenderNode::UNCHANGED;
        node->hasRecord = true;
        node->recordIsMirrored = node->isMirrored;
        node->recordLayers = node->renderLayers;
        due.push_back(node);
    }
    return due;
}

}
