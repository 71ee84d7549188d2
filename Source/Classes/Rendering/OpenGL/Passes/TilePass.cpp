/*
 * Draws rectangles one after another into a buffer, with one shader for the whole list. That
 * shader comes from the family of the tile material; where none can be used, nothing is drawn.
 * What the tiles share is set once before the loop, then each tile sets its clip region, flags,
 * matrix and texture handle. Clip distances, blending, the scissor test and the draw buffers are
 * reset at the end, while viewport, blend function, depth test and culling stay as set here.
 */
#include "Rendering/OpenGL/Passes/TilePass.h"

#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Passes/ScenePass.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <cmath>

namespace Corvane::Render
{

namespace
{

RenderShader* FindTileShader()
{
    const RenderingThreadManager& manager = RenderingThreadManager::Get();
    const auto family = manager.tilematerial ? manager.tilematerial->family : nullptr;
    // A tile material that shares the default material's family counts as having no shader, so the
    // tiles are left out.
    if (!family || (manager.defaultmaterial && family == manager.defaultmaterial->family)) return nullptr;
    return family->ChooseShader({ .primitive = 3, .fragment = 1 }, false);
}

void SetClipping(bool enabled)
{
    for (int side = 0; side < 4; ++side) SetEnabled(GL_CLIP_DISTANCE0 + side, enabled);
}

}

void DrawTiles(std::span<const RenderRect> tiles, RenderBuffer& target, const iVec4& region)
{
    RenderShader* const shader = tiles.empty() ? nullptr : FindTileShader();
    if (!shader || !shader->Use()) return;

    glBindFramebuffer(GL_FRAMEBUFFER, target.GetFramebuffer());
    target.SelectDrawBuffers(1);
    glViewport(0, 0, target.size.x, target.size.y);
    glScissor(region.x, region.y, region.z, region.w);
    glEnable(GL_SCISSOR_TEST);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    // Expects colours already multiplied by their alpha: white at half opacity has to arrive as
    // 0.5 in all four channels.
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);

    shader->SetUniform("DrawViewport", iVec4(0, 0, target.size.x, target.size.y));
    const int clipregion = shader->GetUniformLocation("clipregion"), flags = shader->GetUniformLocation("RenderFlags"),
              texture = shader->GetUniformLocation("texturehandle"), matrix = shader->GetUniformLocation("matrix");
    const uint32_t flipped = target.IsWindow() ? 0 : uint32_t(RENDERFLAG_FLIPPED);

    TexturePools& pools = TexturePools::Get();
    // Clip distances stay on for the whole list, so a tile without a region of its own gets one
    // that cuts nothing inside the target.
    const Vec4 everywhere(0, 0, static_cast<float>(target.size.x), static_cast<float>(target.size.y));
    SetClipping(true); // some drivers clip by the distances that a shader writes even when they are off
    pools.BeginPass();
    pools.BindImages();
    for (const RenderRect& tile : tiles)
    {
        if (!tile.mesh) continue;
        // A NaN in x marks a tile that has no clip region.
        const bool clipped = !std::isnan(tile.clipregion.x), blended = tile.material && tile.material->transparent;
        const bool textured = tile.material && !(tile.material->block.flags & MaterialBlock::NO_IMAGE << SLOT_BASE);
        const uint64_t handle = textured ? tile.material->block.textures[SLOT_BASE] : 0;
        SetEnabled(GL_BLEND, blended);
        shader->SetUniform(clipregion, clipped ? tile.clipregion : everywhere);
        shader->SetUniform(flags, blended ? flipped | RENDERFLAG_BLENDED : flipped);
        shader->SetUniform(matrix, tile.matrix);
        shader->SetHandle(texture, handle);
        // Without room for all textures the pools take them as they come, so the images are bound
        // again before this tile draws.
        if (handle && !pools.HasRoomForAll())
        {
            pools.Add(handle);
            pools.BindImages();
        }
        tile.mesh->Draw();
    }

    SetClipping(false);
    glDisable(GL_BLEND);
    glDisable(GL_SCISSOR_TEST);
    target.SelectDrawBuffers();
}

}
