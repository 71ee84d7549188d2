/*
 * Turns the culled batches of a view into draw calls. For each batch that a pass accepts, it finds
 * a linked program by the batch's settings, its materials' maps and the camera's features, sets
 * state and uniforms, and draws the records in few indirect calls, or one by one where the shader
 * family has no bindless textures. A depth pass run first lets the colour pass test for equal
 * depth. Mesh layers, gathered by CullMeshLayers before Draw, come between opaque and blended
 * batches. Hooks run before the batches and may disturb bindings, so the shared buffers are bound
 * again after them.
 */
#include "Rendering/OpenGL/Passes/ScenePass.h"

#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderTerrain.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderContext.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Rendering/ShaderFeatures.h"

#include <bit>

namespace Corvane::Render
{

using Culling::DrawRecord;
using Culling::ShaderBatch;

namespace
{

constexpr int CLIP_DISTANCES = 5; // the camera's plane and the sides of a sprite's region
constexpr uint32_t PLACING_FEATURES = FEATURE_CLIPPING | FEATURE_TURNING_SPRITES | FEATURE_ORTHOGRAPHIC;

bool IsDepthOnly(ScenePass::Kind kind)
{
    return kind == ScenePass::SHADOW || kind == ScenePass::DEPTH;
}

bool IsTessellated(const RenderPipelineSettings& settings)
{
    return settings.tessellation && settings.primitiveSize >= 3;
}

/// Depth needs them only where they cut holes or move points.
bool ReadsTextures(ScenePass::Kind kind, const RenderPipelineSettings& settings)
{
    return !IsDepthOnly(kind) || settings.alphaMask || IsTessellated(settings);
}

std::array<const RenderMaterial*, RenderMesh::MATERIAL_SLOTS> GetMaterials(const Culling::VisibilityList& list,
                                                                           uint32_t record, int count)
{
    if (count == 1) return { list.materials[record].get() };
    const auto& slots = list.meshes[record]->materials;
    return { list.materials[record].get(), slots[1].get(), slots[2].get(), slots[3].get() };
}

/// A software driver shades vertices on the calling thread, and its other threads begin with the pixels only at a
/// flush. One after each such draw lets both work at once; for less it costs more than it gains.
bool IsLong(const DrawRecord& record)
{
    constexpr uint64_t INDICES = 1 << 16;
    // 6000 indices in 11 instances make 66000, which is past the 65536 here. The cast comes first
    // because the product may not fit into 32 bits.
    return uint64_t(record.count) * record.instanceCount >= INDICES;
}

void SetClipping(bool enabled)
{
    for (int i = 0; i < CLIP_DISTANCES; ++i) SetEnabled(GL_CLIP_DISTANCE0 + i, enabled);
}

void SetColorMask(bool enabled)
{
    glColorMask(enabled, enabled, enabled, enabled);
}

}

void ScenePass::Draw(Kind kind, const std::vector<ShaderBatch>& batches) const
{
    SetColorMask(!IsDepthOnly(kind));
    SetClipping(features & FEATURE_CLIPPING);
    CallHooks(kind);

    bool begun = false, lit = false; // the texture units are laid out, and for lights
    // A transparency pass counts the opaque part as done from the start, so the mesh layers are
    // not drawn a second time in it.
    bool opaquedone = kind == TRANSPARENCY;
    for (const ShaderBatch& batch : batches)
    {
        // True once, at the first blended batch, which relies on the opaque ones coming first in
        // the list. It stands before Takes, so the layers get their turn here even if this pass
        // skips the blended batch.
        if (batch.settings.blend && !std::exchange(opaquedone, true))
        {
            DrawMeshLayers(kind);
            // The layers have laid out the texture units for themselves and set their own state,
            // so both are begun again.
            begun = false;
            CallHooks(kind);
        }
        if (!Takes(kind, batch.settings)) continue;

        const bool sky = IsSky(batch.firstRecord);
        if (sky && !frame.world.HasBackground()) continue; // it has gone since the list was made

        // The sky's cube needs a unit that probes may hold.
        const bool needslights = !IsDepthOnly(kind) && !sky;
        // The units are laid out anew only when the need for lights changes: mesh, sky, mesh makes
        // three layouts, and two mesh batches in a row make one.
        if (!std::exchange(begun, true) || lit != needslights) BeginTextures(lit = needslights);
        DrawBatch(kind, batch);
    }
    if (!opaquedone) DrawMeshLayers(kind);
    canvas->SelectDrawBuffers();
    RestoreState();
}

void ScenePass::RestoreState()
{
    // This mask and the depth mask matter to whoever clears next, since glClear leaves alone what
    // they shut off. The depth test and face culling stay as the last draw had them;
    // PostEffectPass turns both off itself.
    SetColorMask(true);
    SetClipping(false);
    glDepthMask(GL_TRUE);
    glDepthFunc(GL_LEQUAL);
    glDisable(GL_BLEND);
    glBlendEquation(GL_FUNC_ADD);
    glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    glDisable(GL_POLYGON_OFFSET_FILL);
}

bool ScenePass::IsSky(uint32_t record) const
{
    return frame.list.meshes[record] == frame.world.skyBox;
}

bool ScenePass::Takes(Kind kind, const RenderPipelineSettings& settings) const
{
    switch (kind)
    {
    // What tests depth without writing it still casts a shadow, and SetState turns writing on for
    // it.
    case SHADOW: return !settings.blend && settings.depthTest;
    case DEPTH: return !settings.blend && settings.depthTest && settings.depthWrite;
    case COLOR: return !settings.blend || !transparencypass;
    case TRANSPARENCY: return settings.blend;
    }
    return false;
}

void ScenePass::CallHooks(Kind kind) const
{
    RenderingThreadManager& manager = RenderingThreadManager::Get();
    const RenderCamera& camera = *view.camera;
    OpenGLRenderer& info = *manager.frameinfo;
    info.framebuffer = canvas->GetFramebuffer();
    info.viewport = viewport;
    info.nodeid = camera.id;
    info.cameramatrix = camera.matrix;
    info.frustumplanes = camera.frustumPlanes;
    info.projectionview = camera.projectionView;
    // A transparency pass has no value of its own here: it is reported like the colour pass, by
    // whether there is a pre-pass.
    info.passkind = kind == SHADOW  ? OpenGLRenderer::SHADOW_PASS
                    : kind == DEPTH ? OpenGLRenderer::DEPTH_PASS
                    : prepass       ? OpenGLRenderer::COLOR_PASS
                                    : OpenGLRenderer::ONLY_PASS;

    const bool depthknown = info.passkind == OpenGLRenderer::COLOR_PASS;
    glEnable(GL_DEPTH_TEST);
    glDepthMask(!depthknown);
    glDepthFunc(depthknown ? GL_EQUAL : GL_LEQUAL);
    frame.world.CallHooks(OpenGLRenderer::PASS_HOOK, manager.frameinfo);
    manager.BindSharedBuffers();
}

/// Any pixel may meet any light, probe or decal of the view.
void ScenePass::BeginTextures(bool lit) const
{
    TexturePools& pools = TexturePools::Get();
    pools.BeginPass();
    // Where all textures fit there is nothing to choose. Otherwise the lights' maps are pinned, as
    // they must stay at hand while DrawTogether takes the materials' textures in portions.
    if (!lit || pools.HasRoomForAll()) return;
    for (const auto& entry : view.visibleLights)
    {
        const auto light = entry.lock();
        if (!light) continue;
        for (RenderTexture* map : { light->shadowMap.get(), light->probeDiffuse.get(), light->probeSpecular.get() })
            if (map) pools.Pin(map->GetHandle());
        if (light->decalMaterial) pools.Pin(*light->decalMaterial);
    }
}

/// On a software driver a mesh would pay for the textures of all others in its call, so unlike ones are drawn apart.
void ScenePass::DrawBatch(Kind kind, const ShaderBatch& batch) const
{
    const uint32_t end = batch.firstRecord + batch.recordCount;
    Run run{ batch.settings, batch.firstRecord, end };
    if (!TexturePools::Get().IsSoftware()) return DrawRun(kind, run);
    for (; run.first < end; run.first = run.end)
    {
        const uint32_t shared = GetFeatures(kind, run.settings, run.first);
        bool flush = false;
        // A run ends where the features change or just after a long draw. With features A, A, B, B
        // and a long first record, the runs are 0 to 1, 1 to 2 and 2 to 4, with a flush after the
        // first. The first record matches itself, so each run holds at least one and the outer
        // loop moves on.
        for (run.end = run.first; run.end < end && !flush; ++run.end)
        {
            if (GetFeatures(kind, run.settings, run.end) != shared) break;
            flush = !IsDepthOnly(kind) && IsLong(frame.list.drawRecords[run.end]);
        }
        DrawRun(kind, run);
        if (flush) glFlush();
    }
}

void ScenePass::DrawRun(Kind kind, const Run& run) const
{
    const RenderPipelineSettings& settings = run.settings;
    RenderShader* const shader = FindShader(kind, run);
    if (!shader) return;
    if (kind == SHADOW && shader->IsForeign()) static_cast<RenderLight&>(*view.camera).KeepAwake();
    // Equal depth is asked for only if the pre-pass had a program for this run too. Without one it
    // wrote nothing here, and the test would throw the pixels away.
    SetState(kind, settings, FollowsPrepass(kind, settings) && FindShader(DEPTH, run));
    shader->Use();
    SetUniforms(*shader, kind, settings.blend);

    // After a pre-pass the sky need only be shaded where the depth is still as it was cleared.
    const bool gapsonly = kind == COLOR && prepass && IsSky(run.first) && view.camera->clearMode & CLEAR_DEPTH;
    if (gapsonly)
    {
        glEnable(GL_DEPTH_TEST);
        // Everything lands at depth 1, so the test passes only where no mesh has written a nearer
        // value. The test is switched on for this in case the sky's own settings leave it off.
        glDepthRange(1, 1);
    }
    SharedBuffers& buffers = RenderingThreadManager::Get().buffers;
    // The welded indices are read with the same offsets and counts as the normal ones. They may
    // stand in only where nothing but positions is read, because merged corners lose their own
    // normals and texture coordinates.
    const bool welded = buffers.weldedindices.GetHandle() && shader->ReadsOnlyPositions();
    if (welded) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers.weldedindices.GetHandle());

    const GLenum mode = IsTessellated(settings) ? GL_PATCHES : GetPrimitiveMode(settings.primitiveSize);
    if (settings.shaderFamily.lock()->bindlesstextures)
        DrawTogether(mode, run, ReadsTextures(kind, settings));
    else
        DrawOneByOne(mode, run, *shader);

    if (welded) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers.indices.GetHandle());
    if (gapsonly) glDepthRange(0, 1);
}

/// Linked, or null.
RenderShader* ScenePass::FindShader(Kind kind, const Run& run) const
{
    const RenderPipelineSettings& settings = run.settings;
    return FindShader(kind, settings, settings.GetVertexVariant(), GetFeatures(kind, settings, run.first));
}

RenderShader* ScenePass::FindShader(Kind kind, const RenderPipelineSettings& settings, VertexVariant vertex,
                                    uint32_t maps) const
{
    const auto family = settings.shaderFamily.lock();
    if (!family) return nullptr;
    const ShaderVariant variant{
        .masked = settings.alphaMask,
        .primitive = settings.primitiveSize,
        .pass = IsDepthOnly(kind) ? ShaderPass::DEPTH : ShaderPass::BASE,
        .vertex = vertex,
        .fragment = settings.variant - 1,
    };
    RenderShader* const general = family->ChooseShader(variant, IsTessellated(settings));
    if (!general) return nullptr;
    const uint32_t others =
        IsDepthOnly(kind) ? features & PLACING_FEATURES : features | (settings.blend ? uint32_t(FEATURE_BLENDED) : 0);
    RenderShader& shader = general->GetVariant(maps | others);
    // Callers take null as a sign to skip the draw, so a program that fails to link costs only its
    // own meshes.
    return shader.Link() ? &shader : nullptr;
}

uint32_t ScenePass::GetFeatures(Kind kind, const RenderPipelineSettings& settings, uint32_t record) const
{
    uint32_t maps = 0;
    for (const RenderMaterial* material : GetMaterials(frame.list, record, settings.variant))
        if (material) maps |= material->GetFeatures();
    // Without the material bits, opaque meshes with different maps can share one depth program,
    // and on a software driver they form longer runs.
    return ReadsTextures(kind, settings) ? maps : maps & ~FEATURE_MATERIAL;
}

/// See Tessellation.glsl.
iVec3 ScenePass::GetSplitView() const
{
    const RenderCamera& camera = *view.camera;
    // A light that follows a camera passes on that camera's id, height and projection, so surfaces
    // are split for their shadow as they are in its picture.
    const auto owner = camera.IsLight() ? static_cast<const RenderLight&>(camera).followCamera.lock() : nullptr;
    if (!owner) return { camera.id, viewport.w, camera.projectionMode };
    const RenderBuffer& target = owner->renderTarget ? *owner->renderTarget : frame.context;
    return { owner->id, owner->viewportSet ? owner->viewport.w : target.size.y, owner->projectionMode };
}

void ScenePass::SetUniforms(RenderShader& shader, Kind kind, bool blended) const
{
    const RenderCamera& camera = *view.camera;
    const RenderWorld& world = frame.world;
    uint32_t batchflags = flags;
    if (kind == SHADOW) batchflags |= RENDERFLAG_SHADOW;
    if (blended) batchflags |= RENDERFLAG_BLENDED;
    // SetState leaves just the first draw buffer open in this case, so the extra images would have
    // nowhere to go.
    if (blended && kind == COLOR) batchflags &= ~RENDERFLAG_EXTRA_IMAGES;

    shader.SetUniform("RenderFlags", batchflags);
    shader.SetUniform("CameraID", camera.id);
    shader.SetUniform("CameraProjectionMode", static_cast<int32_t>(camera.projectionMode));
    shader.SetUniform("CameraTessellation", view.tessellation);
    shader.SetUniform("SplitView", GetSplitView());
    shader.SetUniform("PassIndex", face);
    shader.SetUniform("ProjectionView", camera.projectionView[face]);
    shader.SetUniform("DepthLine", kind == SHADOW ? camera.GetDepthLine() : Vec2());
    shader.SetUniform("BufferSize", iVec2(viewport.z, viewport.w));
    shader.SetUniform("DrawViewport", viewport);
    shader.SetUniform("LightGridOffset", view.lightIndexOffset);
    shader.SetUniform("PaintBrushPosition", world.paintBrushPosition);
    shader.SetUniform("ShaderQuality", world.shaderQuality);
    shader.SetUniform("ShadowScale", world.shadowQuality);
    if (kind != SHADOW) shader.SetUniform("InverseGammaLevel", 1 / camera.gamma);

    // Two 64-bit handles travel as four 32-bit words. The type is checked because a program may
    // lack the uniform or declare it differently.
    const auto words = std::bit_cast<std::array<uint32_t, 4>>(reflectionhandles);
    const int location = shader.GetUniformLocation("ReflectionMapHandles");
    if (shader.GetUniformType(location) == GL_UNSIGNED_INT_VEC4) glUniform4uiv(location, 1, words.data());
}

bool ScenePass::FollowsPrepass(Kind kind, const RenderPipelineSettings& settings) const
{
    return kind == COLOR && prepass && Takes(DEPTH, settings);
}

void ScenePass::SetState(Kind kind, const RenderPipelineSettings& settings, bool depthknown) const
{
    SetEnabled(GL_DEPTH_TEST, settings.depthTest);
    glDepthFunc(depthknown ? GL_EQUAL : GL_LEQUAL);
    // Shadows write in any case. In other passes blended faces do not, nor do those whose depth is
    // there from the pre-pass.
    glDepthMask(kind == SHADOW || (settings.depthWrite && !settings.blend && !depthknown));

    // Each mirroring turns the winding round, so two cancel out. In a flipped picture from an
    // ordinary camera, a plain mesh has its front counter-clockwise and a mirrored one clockwise.
    const bool flipped = bool(flags & RENDERFLAG_FLIPPED) != view.camera->mirrored;
    glFrontFace(flipped != settings.IsMirrored() ? GL_CCW : GL_CW);
    SetEnabled(GL_CULL_FACE, settings.cullBackFaces);
    glPolygonMode(GL_FRONT_AND_BACK, view.camera->wireframe && !settings.forceFill ? GL_LINE : GL_FILL);
    SetEnabled(GL_POLYGON_OFFSET_FILL, view.showsColliders); // faces step back behind the outlines that lie on them
    if (view.showsColliders) glPolygonOffset(2, 8);
    if (IsTessellated(settings)) glPatchParameteri(GL_PATCH_VERTICES, settings.primitiveSize);

    SetEnabled(GL_BLEND, settings.blend);
    if (settings.blend)
    {
        // These factors expect colours that are multiplied by alpha already.
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        // GL_MAX ignores the factors: alpha 0.5 drawn over 0.25 leaves 0.5, where the sum in a
        // transparency pass gives 0.625.
        glBlendEquationSeparatei(0, GL_FUNC_ADD, kind == TRANSPARENCY ? GL_FUNC_ADD : GL_MAX);
    }
    if (kind == COLOR && canvas->CountColorAttachments() > 1)
        canvas->SelectDrawBuffers(settings.blend ? 1 : RenderBuffer::MAX_COLOR_ATTACHMENTS);
}

/// In one call, unless the textures need more units than there are.
void ScenePass::DrawTogether(uint32_t mode, const Run& run, bool textured) const
{
    TexturePools& pools = TexturePools::Get();
    uint32_t first = run.first;
    const auto drawupto = [&](uint32_t end)
    {
        pools.Bind();
        glMultiDrawElementsIndirect(mode, GL_UNSIGNED_INT, ToBufferOffset(first * sizeof(DrawRecord)), end - first,
                                    sizeof(DrawRecord));
        ++RenderingThreadManager::Get().drawcalls;
        first = end;
    };

    // Records are gathered until the textures of one no longer fit. In a run from 10 to 20 where
    // only record 14 fails, the first call draws 10 to 13 and the second 14 to 19. Draws that read
    // no textures skip the loop and take one call.
    for (uint32_t record = first; textured && !pools.HasRoomForAll() && record < run.end; ++record)
    {
        const auto materials = GetMaterials(frame.list, record, run.settings.variant);
        if (pools.Add(materials)) continue;
        drawupto(record);
        pools.Add(materials);
    }
    drawupto(run.end);
}

void ScenePass::DrawOneByOne(uint32_t mode, const Run& run, RenderShader& shader) const
{
    TexturePools::Get().Bind();
    for (uint32_t index = run.first; index < run.end; ++index)
    {
        const DrawRecord& record = frame.list.drawRecords[index];
        if (!frame.list.materials[index]) continue;
        frame.list.materials[index]->BindTextures();
        if (frame.list.materials[index]->terrain) frame.list.materials[index]->BindTerrain(shader);
        glDrawElementsInstancedBaseVertexBaseInstance(mode, record.count, GL_UNSIGNED_INT,
                                                      ToBufferOffset(record.firstIndex * sizeof(uint32_t)),
                                                      record.instanceCount, record.baseVertex, record.baseInstance);
        ++RenderingThreadManager::Get().drawcalls;
    }
}

void ScenePass::CullMeshLayers()
{
    // Each call replaces the list, as it fits one camera and face only. It holds bare pointers to
    // layers that belong to the terrains, so it must not outlive them.
    meshlayers.clear();
    if (!frame.world.meshLayerShader) return;
    for (const auto& entry : frame.world.terrains)
    {
        const auto terrain = entry.lock();
        if (!terrain || terrain->IsHidden()) continue;
        for (const auto& layer : terrain->meshLayers)
            if (layer->Cull(*frame.world.meshLayerShader, *view.camera, face, *terrain))
                meshlayers.push_back(layer.get());
    }
}

/// Their blended meshes are in no order, and never wait for the transparency pass.
void ScenePass::DrawMeshLayers(Kind kind) const
{
    if (meshlayers.empty()) return;
    BeginTextures(!IsDepthOnly(kind));
    for (const RenderMeshLayer* layer : meshlayers)
        for (const RenderMeshLayer::Group& group : layer->GetGroups())
            if (kind == COLOR || Takes(kind, group.settings)) DrawGroup(kind, *layer, group);
    RenderingThreadManager::Get().BindSharedBuffers();
}

void ScenePass::DrawGroup(Kind kind, const RenderMeshLayer& layer, const RenderMeshLayer::Group& group) const
{
    const RenderPipelineSettings& settings = group.settings;
    uint32_t maps = 0;
    // The materials of a group must not be null, unlike those of a record, as they are read
    // unchecked.
    for (const RenderMaterial* material : group.materials) maps |= material->GetFeatures();
    const auto find = [&](Kind pass)
    { return FindShader(pass, settings, VertexVariant::MESHLAYER, ReadsTextures(pass, settings) ? maps : 0); };

    RenderShader* const shader = find(kind);
    if (!shader) return;
    // The depth program is looked up with the maps a depth pass would use, so the answer matches
    // what the pre-pass found.
    SetState(kind, settings, FollowsPrepass(kind, settings) && find(DEPTH));
    shader->Use();
    SetUniforms(*shader, kind, settings.blend);
    layer.Draw(*shader, group, ReadsTextures(kind, settings));
}

}
