#pragma once

#include "Math/Mat4.h"
#include "Rendering/CameraModes.h"
#include "Rendering/Culling/Batches.h"
#include "Rendering/Culling/Volume.h"

#include <array>

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Render
{
class RenderCamera;
class RenderLight;
}

namespace Corvane::Culling
{

class CullingMaterial;
class CullingNode;
class CullingSurface;

/// What one camera sees, or what casts one light's shadow.
///
///     for (const ShaderBatch& batch : view.shaderBatches[0])
///         Draw(batch.settings, batch.firstRecord, batch.recordCount);
class CameraVisibilityList
{
public:
    static constexpr int STATIC_PASS = 1; ///< a light's static casters; all else is in pass 0

    CameraVisibilityList();

    // For the culling thread.
    void AddInstance(CullingSurface& surface, const CullingNode& node, int pass);
    void AddSortedInstance(const CullingSurface& surface, const CullingNode& node, float depth);
    void Finish(); ///< orders the instances by batch and id

    std::weak_ptr<Render::RenderCamera> renderCamera;
    std::vector<SurfaceBatch> surfaceBatches;
    std::vector<uint16_t> instances;                        // half of each node's id
    std::vector<std::shared_ptr<Core::IDHandle>> idHandles; // no other node gets these slots while the list lives
    std::vector<uint16_t> visibleSkeletons;

    // For the passes, after `VisibilityList::Build`.
    std::shared_ptr<Render::RenderCamera> camera;
    std::array<std::vector<ShaderBatch>, 2> shaderBatches; // by pass, in drawing order
    RenderMode renderMode = RENDERMODE_DEFAULT;
    Mat4 viewMatrix;            // of a camera: from the world to its light grid
    Mat4 lightMatrix;           // of a light: where its casters were looked for
    std::vector<Volume> frusta; // of a camera: all that lies in one of them is listed
    float tessellation = 0;     // the camera's factor, else the world's
    bool showsColliders = false;
    bool refractionNeeded = false;   // the camera refracts, and something blended is in view
    bool holdsStaticCasters = false; // of a static light: pass 1 is complete, so its cache can be drawn from it
    bool usesCache = false;          // or it is not listed, for the cache shows it
    uint64_t staticCasters = 0;      // another number when one comes, goes or changes
    bool everyFrame = false; // of the finest cascade: what moves is drawn in its newest place, and its shadow too
    bool restless = false;   // a caster's shadow changes without a word
    bool isDue = true;       // else it is only there for the frames in which something moves

    /// Word 0: where the directional lights stand. Then for each cell of the grid where its lights stand, or
    /// 0xFFFFFFFF. Each list is a count and as many node ids. Empty for a camera without lighting and for a light.
    std::vector<uint32_t> lightIndices;
    uint32_t lightIndexOffset = 0xFFFFFFFF; // of their copy in the whole list's; this: there is none

    /// The decals, probes and lights that those name, the directional lights' cascades too: their textures are needed.
    std::vector<std::weak_ptr<Render::RenderLight>> visibleLights;

private:
    struct Entry
    {
        uint32_t batch;
        uint16_t instance;
    };

    int32_t AddBatch(const CullingSurface& surface, const CullingNode& node);

    const uint64_t serial;
    std::vector<Entry> entries; // until Finish
};

}
