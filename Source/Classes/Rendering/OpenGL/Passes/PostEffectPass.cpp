/*
 * Lets each subpass of the effects read one buffer and draw another. `current` marks the buffer
 * with the latest picture and moves on only once a subpass has drawn a new one, so a subpass that
 * cannot run is passed over. A multisampled picture is resolved before the first effect, and from
 * then on the two ping-pong buffers take turns. The last subpass may draw straight into the
 * target; otherwise a final blit brings the picture there.
 */
#include "Rendering/OpenGL/Passes/PostEffectPass.h"

#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/OpenGL/Passes/ScenePass.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

// For samplers that get their texture as a uniform.
constexpr int FIRST_SPARE_UNIT = 8, LAST_SPARE_UNIT = TexturePools::FIRST_IMAGE_UNIT - 1;

bool IsBlendFactor(int factor)
{
    // GL_ZERO does not count, so a subpass with a 0 in its pair is drawn without blending.
    return factor == GL_ONE || (factor >= GL_SRC_COLOR && factor <= GL_SRC_ALPHA_SATURATE) ||
           (factor >= GL_CONSTANT_COLOR && factor <= GL_ONE_MINUS_CONSTANT_ALPHA);
}

/// Null when the textures cannot be drawn into.
RenderBuffer* GetOwnTarget(const RenderPostEffect& effect, PostEffectSubpass& subpass)
{
    if (!subpass.target)
    {
        // The target is made at the first draw and kept in the subpass. Its mip level is held
        // within what the texture has: level 9 of 5 levels becomes 4. The inner max keeps the
        // clamp's bounds in order.
        const auto first = effect.textures.at(subpass.colorattachments[0]).texture;
        const int level = std::clamp(subpass.miplevel, 0, std::max(first->GetMipLevels() - 1, 0));
        const iVec3 size = first->GetLevelSize(level);
        subpass.target = CreateRenderBuffer(iVec2(size.x, size.y));
        for (int index = 0; index < std::ssize(subpass.colorattachments) && subpass.colorattachments[index] >= 0;
             ++index)
            subpass.target->SetColorAttachment(effect.textures.at(subpass.colorattachments[index]).texture, index, 0,
                                               level);
    }
    return subpass.target->IsComplete() ? subpass.target.get() : nullptr;
}

/// Gives one uniform its value, by the kind of that.
struct UniformSetter
{
    void operator()(const UniformValue::Numbers& numbers) const
    {
        const GLenum type = shader.GetUniformType(location);
        // A mat4 with 4 components takes 4 rows of them, so 16 numbers, and a vec4 just its 4.
        const int rows = type == GL_FLOAT_MAT3 || type == GL_FLOAT_MAT4 ? numbers.components : 1;
        shader.SetUniform(location, std::span(numbers.values), rows * numbers.components);
    }

    void operator()(const std::shared_ptr<RenderTexture>& texture) const
    {
        // A unit is used up only when SetTexture succeeds. Textures past the last spare unit are
        // left out, as the pools' images begin there.
        if (unit <= LAST_SPARE_UNIT && shader.SetTexture(location, texture.get(), unit)) ++unit;
    }

    void operator()(const std::shared_ptr<RenderMaterial>& material) const
    {
        if (!material) return shader.SetUniform(location, 0);
        shader.SetUniform(location, *material);
        TexturePools::Get().Pin(*material);
    }

    void operator()(const std::weak_ptr<RenderNode>& entity) const
    {
        const auto node = entity.lock();
        shader.SetUniform(location, node ? int32_t(node->id) : -1);
    }

    RenderShader& shader;
    int location;
    int& unit; // the next free one
};

}

PostEffectPass::PostEffectPass(const RenderCamera& camera, CameraBuffers& buffers, RenderBuffer& target,
                               const iVec4& region, const iVec4& rows)
    : camera(camera), buffers(buffers), target(target), region(region), rows(rows), current(buffers.working.get())
{
}

void PostEffectPass::Draw()
{
    if (!buffers.effects.empty()) PreparePicture();
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    for (Link* link : buffers.effects)
    {
        for (PostEffectSubpass& subpass : link->effect.subpasses)
            DrawSubpass(*link, subpass, &subpass == &buffers.effects.back()->effect.subpasses.back());
    }
    if (current == &target) return;
    // OpenGL cannot scale while it resolves samples, so they are resolved first and the blit to
    // the region works on plain pixels.
    if (target.GetSamples() <= 1) current = &current->ResolvePicture();
    current->BlitRegion(target, rows, region, true, false);
}

void PostEffectPass::PreparePicture()
{
    if (buffers.GetSamples() > 1)
    {
        // With the picture in the second buffer, ChooseNextPicture offers the first one to the
        // first subpass.
        current->ResolvePicture(*buffers.pingpong[1]);
        current = buffers.pingpong[1].get();
    }
    if (buffers.luminance)
    {
        current->Blit(*buffers.luminance, true, false);
        buffers.luminance->GetColorAttachment(0)->GenerateMipmaps();
    }
}

void PostEffectPass::DrawSubpass(const Link& link, PostEffectSubpass& subpass, bool last)
{
    const auto& quad = RenderingThreadManager::Get().screenquad;
    const bool multisampled = buffers.GetSamples() > 1 && subpass.programs[1];
    RenderShader* const shader = subpass.programs[multisampled].get();
    // Each early return leaves `current` as it is, so the next subpass reads what this one would
    // have read.
    if (!quad || !shader || !shader->Link()) return;

    const bool own = subpass.colorattachments[0] >= 0;
    RenderBuffer* const canvas = own ? GetOwnTarget(link.effect, subpass) : &ChooseNextPicture(last);
    if (!canvas || !canvas->IsComplete()) return;
    const bool blended = std::ranges::all_of(subpass.blend, IsBlendFactor);
    // The canvas is another buffer than the current one, so blending needs the picture copied
    // beneath it first. An effect's own textures are blended onto what they hold already.
    if (blended && !own) current->Blit(*canvas, true, false);

    BindSamplers(link.effect, subpass, multisampled);
    shader->Use();
    SetUniforms(*shader, link, canvas->size);
    glBindFramebuffer(GL_FRAMEBUFFER, canvas->GetFramebuffer());
    glViewport(0, 0, canvas->size.x, canvas->size.y);
    if (blended) glBlendFunc(subpass.blend[0], subpass.blend[1]);
    SetEnabled(GL_BLEND, blended);
    // Makes what earlier draws wrote visible to the texture reads of this one, since a subpass may
    // sample textures drawn a moment ago.
    glTextureBarrier();
    quad->Draw();
    for (const auto& [name, value] : link.uniforms) shader->ResetUniform(shader->GetUniformLocation(name));
    glDisable(GL_BLEND);
    if (!own) current = canvas;
}

/// The target itself only where its pixels are those of the camera's own pictures.
RenderBuffer& PostEffectPass::ChooseNextPicture(bool last)
{
    const iVec4 whole(0, 0, target.size.x, target.size.y);
    // A subpass fills its canvas from corner to corner, so a region that is only part of the
    // target has to wait for the final blit.
    if (last && region == whole && rows == whole && target.CountColorAttachments() <= 1) return target;
    // The index is 1 while the first buffer is current and 0 otherwise, so a subpass never draws
    // into the picture it reads.
    return *buffers.pingpong[current == buffers.pingpong[0].get()];
}

void PostEffectPass::BindSamplers(const RenderPostEffect& effect, const PostEffectSubpass& subpass, bool multisampled)
{
    for (int unit = 0; const int source : subpass.samplers)
    {
        const auto texture = source >= 0                  ? effect.textures.at(source).texture
                             : source == SAMPLER_PREVPASS ? current->GetColorAttachment(0)
                                                          : buffers.GetImage(SamplerSource(source), multisampled);
        // The unit follows the place in the list, even past a missing image. Unbinding first keeps
        // the texture of an earlier draw from showing up there.
        RenderTexture::Unbind(unit);
        if (texture) texture->Bind(unit);
        ++unit;
    }
}

void PostEffectPass::SetUniforms(RenderShader& shader, const Link& link, const iVec2& size) const
{
    shader.SetUniform("CameraID", camera.id);
    shader.SetUniform("CameraProjectionMode", static_cast<int32_t>(camera.projectionMode));
    shader.SetUniform("DrawViewport", iVec4(0, 0, size.x, size.y));
    shader.SetUniform("BufferSize", size);
    shader.SetUniform("GammaLevel", camera.gamma);
    shader.SetUniform("RenderFlags", camera.DrawsUpwards(target.IsWindow()) ? 0 : uint32_t(RENDERFLAG_FLIPPED));

    TexturePools& pools = TexturePools::Get();
    pools.BeginPass();
    for (int unit = FIRST_SPARE_UNIT; const auto& [name, value] : link.uniforms)
        std::visit(UniformSetter{ shader, shader.GetUniformLocation(name), unit }, value.content);
    pools.BindImages();
}

}
