#pragma once

#include "Rendering/RenderPipelineSettings.h"

#include <vector>

namespace Corvane::Render
{
class RenderMaterial;
class RenderMesh;
}

namespace Corvane::Culling
{

/// The instances of one mesh in one view. What it looks like is asked of the mesh itself when the list is built: it may
/// have changed since, and new textures in an old state would flash.
struct SurfaceBatch
{
    std::weak_ptr<Render::RenderMesh> mesh;
    bool mirrored = false;
    bool sorted = false;
    int pass = 0;
    int32_t order = 0;
    float depth = 0;
    uint64_t serial = 0; // of the mesh, or of the node where it is sorted

    // Its part of the view's instances.
    uint32_t first = 0;
    uint32_t count = 0;
};

/// All that is drawn with one state: consecutive draw records, one call.
struct ShaderBatch
{
    Render::RenderPipelineSettings settings;        // with the default family where the material has none
    std::weak_ptr<Render::RenderMaterial> material; // of its last mesh
    uint32_t firstRecord = 0;                       // in the list's `drawRecords`, `meshes` and `materials`
    uint32_t recordCount = 0;                       // never 0
};

}
