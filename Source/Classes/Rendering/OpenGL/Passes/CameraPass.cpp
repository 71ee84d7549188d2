/*
 * Draws one camera's view: the scene goes straight into the target or into the camera's own
 * buffers, from which effects and copies bring it to the target, and tiles come last. The
 * constructor works out the rectangles; Draw then prepares the buffers before it derives flags and
 * features, which depend on them. The ScenePass member carries settings and the current canvas
 * from step to step. CameraBuffers stays with the camera between frames, which lets a frame
 * reflect the one before.
 */
#include "Rendering/OpenGL/Passes/CameraPass.h"

#include "Math/Math.h"
#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/OpenGL/Passes/CameraBuffers.h"
#include "Rendering/OpenGL/Passes/PostEffectPass.h"
#include "Rendering/OpenGL/Passes/TilePass.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Rendering/ShaderFeatures.h"

namespace Corvane::Render
{

namespace
{

constexpr int DIFFUSE_MAP = 1, SPECULAR_MAP = 2, BRDF_TABLE = 3; // among a world's environment maps
constexpr int FIRST_REFLECTION_UNIT = 8;
constexpr int LARGEST_COORDINATE = 1 << 24; // of a viewport: sums of them do not overflow

CameraBuffers& GetBuffers(RenderCamera& camera)
{
    if (!camera.buffers) camera.buffers = std::make_shared<CameraBuffers>();
    return *camera.buffers;
}

uint32_t GetLightFeatures(const RenderLight& light)
{
    // Tested before the type: a cascade adds only the shadow feature, and only if it has a map.
    if (light.descriptor.isCascade) return light.shadowMap ? uint32_t(FEATURE_SUN_SHADOWS) : 0;
    switch (light.descriptor.type)
    {
    case LIGHT_DECAL: return FEATURE_DECALS;
    case LIGHT_PROBE: return FEATURE_PROBES;
    case LIGHT_DIRECTIONAL: return FEATURE_SUNS;
    default: break;
    }
    // For the types not handled above. A point light with shadows gives FEATURE_LAMPS and
    // FEATURE_LAMP_SHADOWS; any other type left here adds FEATURE_AIMED_LAMPS.
    uint32_t features = FEATURE_LAMPS;
    if (light.descriptor.type != LIGHT_POINT) features |= FEATURE_AIMED_LAMPS;
    if (light.castShadows) features |= FEATURE_LAMP_SHADOWS;
    return features;
}

bool IsSound(const iVec4& viewport)
{
    // Offsets may be negative, for a viewport that begins outside the target, but width and height
    // must be at least 1.
    const auto within = [](int value, int least) { return value >= least && value <= LARGEST_COORDINATE; };
    return within(viewport.x, -LARGEST_COORDINATE) && within(viewport.y, -LARGEST_COORDINATE) &&
           within(viewport.z, 1) && within(viewport.w, 1);
}

void ClearColor(RenderBuffer& buffer, int attachment, const Vec4& color)
{
    glClearNamedFramebufferfv(buffer.GetFramebuffer(), GL_COLOR, attachment, &color.x);
}

/// A software driver shades vertices on the calling thread. With more of them than pixels a pre-pass costs more than
/// the hidden pixels that it saves.
bool IsCrowded(const Frame& frame, const Culling::CameraVisibilityList& view, const iVec2& size)
{
    if (!TexturePools::Get().IsSoftware()) return false;
    int64_t vertices = 0;
    // Summed in 64 bits, for 100000 vertices in 50000 instances already make 5 billion. At 640 x
    // 360 the pre-pass is given up above 230400 vertices.
    for (const Culling::ShaderBatch& batch : view.shaderBatches[0])
        for (const auto& record : std::span(frame.list.drawRecords).subspan(batch.firstRecord, batch.recordCount))
            vertices += int64_t(record.count) * record.instanceCount;
    return vertices > int64_t(size.x) * size.y;
}

}

// GetBuffers uses the member `camera`, which must therefore stay declared before `buffers` in the
// class.
CameraPass::CameraPass(const Frame& frame, const Culling::CameraVisibilityList& view, RenderBuffer& target)
    : frame(frame), view(view), camera(*view.camera), buffers(GetBuffers(camera)),
      target(target), pass{ .frame = frame, .view = view }
{
    region = pass.viewport = camera.viewportSet ? camera.viewport : iVec4(0, 0, target.size.x, target.size.y);
    // A window's viewport counts from the top, OpenGL from the bottom: in a window 1080 high, y =
    // 0 with height 270 becomes 810. pass.viewport keeps the camera's own numbers.
    if (target.IsWindow()) region.y = target.size.y - region.y - region.w;
    rows = whole = iVec4(0, 0, region.z, region.w);
    // The same rows named from the other end: a height of 270 becomes a start at 270 and a height
    // of -270, which turns the picture over as it is copied.
    if (camera.DrawsUpwards(target.IsWindow()) != target.IsWindow()) rows = iVec4(0, region.w, region.z, -region.w);
}

void CameraPass::Draw()
{
    if (!IsSound(pass.viewport) || !target.IsComplete()) return;
    buffers.Prepare(camera, iVec2(region.z, region.w), view.refractionNeeded, target);
    pass.flags = GetFlags();
    // GetFeatures reads pass.flags, so the flags come first. Light features met in earlier frames
    // are added and stored again, while the mask keeps the others from sticking.
    pass.features = GetFeatures() | buffers.features;
    buffers.features = pass.features & FEATURE_LOCAL_LIGHTS;
    pass.prepass = camera.depthPrepass && !IsCrowded(frame, view, iVec2(region.z, region.w));
    pass.transparencypass = buffers.transparencypass;

    DrawScene();
    if (buffers.offscreen)
    {
        if (buffers.reflection) KeepForReflections();
        CopyOut();
    }
    DrawTiles(camera.renderRects, target, region);
    // Lets later draws read from textures what this pass has rendered into them.
    glTextureBarrier();
}

uint32_t CameraPass::GetFlags() const
{
    const std::pair<bool, uint32_t> conditions[] = {
        { !(view.renderMode & RENDERMODE_PROBES), RENDERFLAG_NO_PROBES },
        { !(view.renderMode & RENDERMODE_LIGHTS), RENDERFLAG_NO_LIGHTS | RENDERFLAG_NO_LIGHT_GRID },
        { !(view.renderMode & 8), RENDERFLAG_MODE_WITHOUT_8 },
        { view.lightIndices.empty(), RENDERFLAG_NO_LIGHT_GRID },
        { buffers.effects.empty(), RENDERFLAG_NO_EFFECTS },
        { buffers.Has(IMAGE_REFLECTIONSOURCE), RENDERFLAG_REFLECTION },
        { !camera.DrawsUpwards(target.IsWindow()), RENDERFLAG_FLIPPED },
    };
    uint32_t flags = 0;
    for (const auto& [holds, flag] : conditions) flags |= holds ? flag : 0;
    // Relies on consecutive flag bits in the order of ExtraImage: IMAGE_ALBEDO is 2, so its flag
    // is RENDERFLAG_NORMALS << 2. The reflection source has its own flag in the table above.
    for (int image = IMAGE_NORMAL; image <= IMAGE_ZPOSITION; ++image)
        flags |= buffers.Has(ExtraImage(image)) ? RENDERFLAG_NORMALS << image : 0;
    return flags;
}

uint32_t CameraPass::GetFeatures() const
{
    const auto& maps = frame.world.environmentMaps;
    const std::pair<bool, uint32_t> conditions[] = {
        { maps[DIFFUSE_MAP] || maps[SPECULAR_MAP], FEATURE_ENVIRONMENT },
        { pass.flags & RENDERFLAG_REFLECTION, FEATURE_REFLECTION },
        { pass.flags & (RENDERFLAG_EXTRA_IMAGES | RENDERFLAG_REFLECTION), FEATURE_EXTRA_IMAGES },
        { camera.HasFog(), FEATURE_FOG },
        { camera.projectionMode == PROJECTION_ORTHOGRAPHIC, FEATURE_ORTHOGRAPHIC },
        { camera.HasClipPlane() || frame.world.hasClipRegions, FEATURE_CLIPPING },
        { frame.world.hasTurningSprites, FEATURE_TURNING_SPRITES },
    };
    uint32_t features = 0;
    for (const auto& [holds, feature] : conditions) features |= holds ? feature : 0;
    // The entries are weak, so a light that has gone since culling adds nothing.
    for (const auto& entry : view.visibleLights)
        if (const auto light = entry.lock()) features |= GetLightFeatures(*light);
    return features;
}

/// What surfaces reflect: the world's maps and the last frame.
void CameraPass::BindSurroundings()
{
    TexturePools& pools = TexturePools::Get();
    const auto& maps = frame.world.environmentMaps;
    pools.BindEnvironment(maps[BRDF_TABLE].get(), maps[DIFFUSE_MAP].get(), maps[SPECULAR_MAP].get());
    if (!buffers.Has(IMAGE_REFLECTIONSOURCE)) return;

    const RenderBuffer& last = *buffers.reflection;
    // Colour goes to unit 8 and depth to unit 9.
    for (int i = 0; const auto& image : { last.GetColorAttachment(0), last.GetDepthAttachment() })
    {
        image->Bind(FIRST_REFLECTION_UNIT + i);
        pass.reflectionhandles[i++] = pools.IsBindless() ? image->GetHandle() : 1; // a handle would move it into a pool
    }
}

void CameraPass::Begin(RenderBuffer& canvas)
{
    // The target is used at the viewport's place in it; the camera's own buffers have just the
    // viewport's size and start at 0, 0.
    const iVec4& area = &canvas == &target ? region : whole;
    pass.canvas = &canvas;
    glBindFramebuffer(GL_FRAMEBUFFER, canvas.GetFramebuffer());
    glViewport(area.x, area.y, area.z, area.w);
    glScissor(area.x, area.y, area.z, area.w);
    // Clear depends on this: framebuffer clears ignore the viewport but respect the scissor, so
    // the rest of a shared target stays as it is.
    glEnable(GL_SCISSOR_TEST);
}

void CameraPass::Clear()
{
    constexpr float FAR = 1;
    RenderBuffer& canvas = *pass.canvas;
    // If the target has no depth, TakeOver has none to copy, so an offscreen depth is cleared
    // whatever the camera's mode says.
    if (camera.clearMode & CLEAR_DEPTH || (buffers.offscreen && !target.GetDepthBuffer()))
        glClearNamedFramebufferfv(canvas.GetFramebuffer(), GL_DEPTH, 0, &FAR);

    const Vec4 color = IsFinite(camera.clearColor) ? camera.clearColor : Vec4(0, 0, 0, 0);
    for (int i = 0; i < std::max(canvas.CountColorAttachments(), 1); ++i)
    {
        // Extra images start from zero even if the camera keeps the colour, or they would still
        // show the last frame.
        if (buffers.offscreen && i > 0)
            ClearColor(canvas, i, Vec4(0, 0, 0, 0));
        else if (camera.clearMode & CLEAR_COLOR)
            ClearColor(canvas, i, color);
    }
}

/// Copies what other cameras have drawn and this one does not clear.
void CameraPass::TakeOver()
{
    // Reads `region` of the target and writes `rows` of the working buffer; CopyOut passes the two
    // the other way round.
    if (!(camera.clearMode & CLEAR_COLOR) && (target.IsWindow() || target.CountColorAttachments() > 0))
        target.BlitRegion(*buffers.working, region, rows, true, false);
    RenderBuffer* const depth = target.GetDepthBuffer();
    if (!(camera.clearMode & CLEAR_DEPTH) && depth) depth->BlitRegion(*buffers.working, region, rows, false, true);
}

void CameraPass::DrawScene()
{
    // Must come before Begin, because blits are cut by the scissor, and before Clear, which leaves
    // alone what was taken over.
    if (buffers.offscreen) TakeOver();
    pass.CullMeshLayers();
    BindSurroundings();
    Begin(buffers.offscreen ? *buffers.working : target);
    Clear();
    if (pass.prepass) pass.Draw(ScenePass::DEPTH, view.shaderBatches[0]);
    pass.Draw(ScenePass::COLOR, view.shaderBatches[0]);
    if (pass.transparencypass) DrawTransparency();

    frame.world.RunCallbacks(OpenGLRenderer::DRAWN_CALLBACK);
    ScenePass::RestoreState();
    // KeepForReflections and CopyOut blit next, and the rectangle set here need not fit the
    // target.
    glDisable(GL_SCISSOR_TEST);
}

void CameraPass::DrawTransparency()
{
    Begin(*buffers.transparency);
    for (const int own : { 0, 1 }) ClearColor(*buffers.transparency, own, Vec4(0, 0, 0, 0)); // the others are shared
    pass.Draw(ScenePass::TRANSPARENCY, view.shaderBatches[0]);
    // The callbacks that DrawScene runs next thus find the scene's own canvas bound.
    Begin(*buffers.working);
}

void CameraPass::KeepForReflections()
{
    buffers.reflectionsource->Blit(*buffers.reflection, true, true);
    // The blit fills only the first level, so the blurred ones are rebuilt from it each time.
    buffers.reflection->GetColorAttachment(0)->GenerateMipmaps();
}

void CameraPass::CopyOut()
{
    PostEffectPass(camera, buffers, target, region, rows).Draw();
    // Cameras that draw later into this target without clearing its depth go on from here.
    if (RenderBuffer* const depth = target.GetDepthBuffer())
        buffers.working->BlitRegion(*depth, rows, region, false, true);
}

}
