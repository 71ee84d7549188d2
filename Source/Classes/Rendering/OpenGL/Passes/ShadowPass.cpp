/*
 * Fills the shadow map of a light face by face. Static casters come either from a cached map,
 * which is copied in, or from a fresh draw over cleared depth; moving casters and mesh layers are
 * then drawn on top. The copy or the clear has to come before those, as it overwrites the whole
 * face.
 */
#include "Rendering/OpenGL/Passes/ShadowPass.h"

#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/OpenGL/Passes/ScenePass.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/ShaderFeatures.h"

namespace Corvane::Render
{

namespace
{

using View = Culling::CameraVisibilityList;

bool Begin(ScenePass& pass, RenderBuffer* buffer)
{
    // On false the pass still points at the canvas it had before, so the caller must not draw.
    if (!buffer || !buffer->IsComplete()) return false;
    pass.canvas = buffer;
    pass.viewport = iVec4(0, 0, buffer->size.x, buffer->size.y);
    glBindFramebuffer(GL_FRAMEBUFFER, buffer->GetFramebuffer());
    glViewport(0, 0, buffer->size.x, buffer->size.y);
    return true;
}

void DrawStaticCasters(const ScenePass& pass)
{
    constexpr float FAR = 1;
    glClearNamedFramebufferfv(pass.canvas->GetFramebuffer(), GL_DEPTH, 0, &FAR);
    pass.Draw(ScenePass::SHADOW, pass.view.shaderBatches[View::STATIC_PASS]);
}

void CopyCache(const RenderLight& light, int face)
{
    const iVec3 corner(0, 0, face), extent(light.shadowMap->size.x, light.shadowMap->size.y, 1);
    light.staticShadowMap->CopyTo(*light.shadowMap, corner, extent, corner);
}

}

void DrawShadow(const Frame& frame, const View& view)
{
    auto& light = static_cast<RenderLight&>(*view.camera);
    // The cache holds for as long as the view names the same static casters. It is filled again
    // only if the view really holds them; otherwise the one at hand is used, if there is one.
    const bool known = light.age.cache && light.age.cache->casters == view.staticCasters;
    const bool fillcache = light.staticShadowMap && view.holdsStaticCasters && !known;
    const bool usecache = fillcache || light.age.cache;

    ScenePass pass{ .frame = frame, .view = view };
    pass.flags = RENDERFLAG_NO_PROBES | RENDERFLAG_NO_EFFECTS | RENDERFLAG_NO_LIGHT_GRID | RENDERFLAG_FLIPPED;
    if (frame.world.hasTurningSprites) pass.features = FEATURE_TURNING_SPRITES;
    if (light.projectionMode == PROJECTION_ORTHOGRAPHIC) pass.features |= FEATURE_ORTHOGRAPHIC;
    SetEnabled(GL_DEPTH_CLAMP, light.descriptor.isCascade); // its map is less deep than what casts into it
    for (; pass.face < light.CountFaces(); ++pass.face)
    {
        // Filling comes first, because the same turn of the loop copies this face from the cache.
        if (fillcache && Begin(pass, light.staticShadowBuffers[pass.face].get())) DrawStaticCasters(pass);
        if (!Begin(pass, light.shadowBuffers[pass.face].get())) continue;
        if (usecache)
            CopyCache(light, pass.face);
        else
            DrawStaticCasters(pass);
        pass.CullMeshLayers();
        pass.Draw(ScenePass::SHADOW, view.shaderBatches[0]);
        if (!pass.meshlayers.empty() || frame.world.hasHooks) light.KeepAwake();
        pass.meshlayers.clear(); // they never go into the cache
        frame.world.RunCallbacks(OpenGLRenderer::DRAWN_CALLBACK);
    }
    glDisable(GL_DEPTH_CLAMP);
    // Marked only after the loop, since the mark speaks for all faces at once.
    if (fillcache) light.MarkStaticCacheDrawn(view);
}

}
