#pragma once

#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Rendering/Culling/Batches.h"
#include "Rendering/OpenGL/Nodes/RenderMeshLayer.h"
#include "Rendering/OpenGL/Passes/Frame.h"
#include "Rendering/ShaderVariant.h"

#include <array>

namespace Corvane::Render
{

class RenderBuffer;
class RenderShader;

/// The bits of the shaders' uniform "RenderFlags".
enum RenderFlags : uint32_t
{
    RENDERFLAG_NO_PROBES = 0x001,
    RENDERFLAG_NO_EFFECTS = 0x002,
    RENDERFLAG_NORMALS = 0x004, // the first of four, one for each ExtraImage up to the z-position
    RENDERFLAG_EXTRA_IMAGES = 0x03C,
    RENDERFLAG_NO_LIGHT_GRID = 0x080,
    RENDERFLAG_NO_LIGHTS = 0x100,
    RENDERFLAG_REFLECTION = 0x200,
    RENDERFLAG_MODE_WITHOUT_8 = 0x400,
    RENDERFLAG_BLENDED = 0x800,
    RENDERFLAG_FLIPPED = 0x1000, // the picture is a texture's
    RENDERFLAG_SHADOW = 0x2000,
};

/// Draws the batches of one view into one buffer, each with its program, its state and its textures.
///
///     ScenePass pass{ .frame = frame, .view = view, .canvas = &buffer, .viewport = viewport };
///     pass.Draw(ScenePass::DEPTH, view.shaderBatches[0]);
///     pass.Draw(ScenePass::COLOR, view.shaderBatches[0]);
///
/// The caller binds the canvas, sets OpenGL's viewport and clears.
struct ScenePass
{
    enum Kind
    {
        SHADOW,
        DEPTH,
        COLOR,
        TRANSPARENCY,
    };

    void CullMeshLayers(); ///< for its camera and face; every later `Draw` has them too
    void Draw(Kind kind, const std::vector<Culling::ShaderBatch>& batches) const;
    static void RestoreState(); ///< as it is between passes

    const Frame& frame;
    const Culling::CameraVisibilityList& view;
    RenderBuffer* canvas = nullptr;
    iVec4 viewport{};              // in the camera's target, from its top left
    uint32_t flags = 0;            // RenderFlags
    uint32_t features = 0;         // the camera's ShaderFeatures
    int face = 0;                  // of a point light
    bool prepass = false;          // a DEPTH pass comes before the COLOR pass
    bool transparencypass = false; // a TRANSPARENCY pass comes after it, for all that is blended
    std::array<uint64_t, 2> reflectionhandles{};
    std::vector<const RenderMeshLayer*> meshlayers{};

private:
    /// Neighbouring draw records of a batch that take the same program.
    struct Run
    {
        const RenderPipelineSettings& settings;
        uint32_t first, end;
    };

    bool IsSky(uint32_t record) const;
    bool Takes(Kind kind, const RenderPipelineSettings& settings) const;
    void CallHooks(Kind kind) const;
    void BeginTextures(bool lit) const;
    void DrawBatch(Kind kind, const Culling::ShaderBatch& batch) const;
    void DrawRun(Kind kind, const Run& run) const;
    RenderShader* FindShader(Kind kind, const Run& run) const;
    RenderShader* FindShader(Kind kind, const RenderPipelineSettings& settings, VertexVariant vertex,
                             uint32_t maps) const;
    uint32_t GetFeatures(Kind kind, const RenderPipelineSettings& settings, uint32_t record) const; ///< its materials'
    iVec3 GetSplitView() const;
    void SetUniforms(RenderShader& shader, Kind kind, bool blended) const;
    void SetState(Kind kind, const RenderPipelineSettings& settings, bool depthknown) const;
    bool FollowsPrepass(Kind kind, const RenderPipelineSettings& settings) const;
    void DrawTogether(uint32_t mode, const Run& run, bool textured) const;
    void DrawOneByOne(uint32_t mode, const Run& run, RenderShader& shader) const;
    void DrawMeshLayers(Kind kind) const;
    void DrawGroup(Kind kind, const RenderMeshLayer& layer, const RenderMeshLayer::Group& group) const;
};

}
