/*
 * Works out for each frame which pictures a camera needs between its scene and its target, then
 * creates, keeps or drops them. Prepare picks the effects first, derives from their samplers which
 * extra images the scene must write, and only then allocates, so its steps cannot be reordered
 * freely. The working buffer precedes the transparency and reflection source buffers, which borrow
 * its depth. Once the scene is drawn, GetImage finds pictures by sampler source and resolves a
 * multisampled one at most once per Prepare.
 */
#include "Rendering/OpenGL/Passes/CameraBuffers.h"

#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Corvane::Render
{

namespace
{

constexpr TextureFormat EXTRA_FORMATS[IMAGE_COUNT] = { TEXTURE_RGBA16, TEXTURE_RGBA, TEXTURE_RGBA, TEXTURE_R32,
                                                       TEXTURE_RGBA16 };
constexpr int REFLECTION_LEVELS = 6;
constexpr int LUMINANCE_SIZE = 512;

std::shared_ptr<RenderBuffer> CreateBuffer(const std::shared_ptr<RenderTexture>& color,
                                           const std::shared_ptr<RenderTexture>& depth = nullptr)
{
    // Either picture may be null, but not both, since the size comes from the one that is there.
    const iVec3& size = (color ? color : depth)->size;
    auto buffer = CreateRenderBuffer(iVec2(size.x, size.y));
    buffer->SetColorAttachment(color, 0, 0, 0);
    buffer->SetDepthAttachment(depth, 0, 0);
    return buffer;
}

/// For what may be read before it has been drawn into. It has no more levels than its size allows.
std::shared_ptr<RenderTexture> CreateBlackImage(TextureFormat format, const iVec2& size, int levels)
{
    // Halving the longer side down to 1 takes bit_width levels: 640 x 360 gives 10, so a request
    // for 12 is cut to 10 and one for 0 is raised to 1.
    const int most = std::bit_width(static_cast<unsigned>(std::max(size.x, size.y)));
    auto image = CreateImage(format, size, 1, std::clamp(levels, 1, most));
    // A null data pointer makes glClearTexImage fill a level with zeros. It does not accept
    // compressed textures, so block formats are left out.
    for (int level = 0; image->GetName() && !IsBlockFormat(format) && level < image->GetMipLevels(); ++level)
        glClearTexImage(image->GetName(), level, image->GetPixelFormat(), image->GetPixelType(), nullptr);
    return image;
}

int ScaleSide(int side, float part)
{
    const float scaled = std::round(side * part);
    // NaN fails this comparison as well and gives 1, like zero and negative parts. The upper bound
    // keeps the cast to int defined. A side of 1080 with part 0.25 gives 270; a side of 3 with
    // part 0.1 rounds to 0 and gives 1.
    return scaled >= 1 ? static_cast<int>(std::min(scaled, 1e6f)) : 1;
}

void DropTextures(RenderPostEffect& effect)
{
    for (PostEffectTexture& definition : effect.textures) definition.texture = nullptr;
    for (PostEffectSubpass& subpass : effect.subpasses) subpass.target = nullptr;
}

bool CanRun(const RenderPostEffect* effect)
{
    if (!effect || effect->subpasses.empty()) return false;
    const auto& program = effect->subpasses.front().programs[0];
    return program && program->Link();
}

}

void CameraBuffers::Prepare(RenderCamera& camera, const iVec2& newsize, bool refracts, RenderBuffer& target)
{
    const int newsamples = std::max(camera.msaaSamples, 1);
    // Compared before the members are overwritten. The luminance buffer survives a change, because
    // its size does not depend on the viewport.
    if (newsize != size || newsamples != samples) DropImages(camera.effects);
    size = newsize;
    samples = newsamples;

    ChooseEffects(camera, refracts);
    // The exchange stores the new format and returns the old one. The transparency and reflection
    // source buffers go along with the working buffer because they hold its depth attachment; the
    // reflection has a fixed format and can stay.
    if (const TextureFormat next = ChooseFormat(target); std::exchange(format, next) != next)
        working = transparency = reflectionsource = nullptr;
    // Listed in the order of ExtraImage. A transparency pass asks for normals even if no effect
    // samples them.
    needed = { IsSampled(SAMPLER_NORMAL) || IsSampled(SAMPLER_TRANSPARENCY_NORMAL) || transparencypass,
               IsSampled(SAMPLER_METALLICROUGHNESS), IsSampled(SAMPLER_ALBEDO), IsSampled(SAMPLER_ZPOSITION),
               camera.ssr };
    // With this gone, reflections that are switched on again start from black instead of an
    // outdated frame.
    if (!camera.ssr) reflection = reflectionsource = nullptr;
    if (!IsSampled(SAMPLER_AVGLUMINANCE)) luminance = nullptr;
    // The copies stay allocated, but the scene is about to change, so each is filled again when
    // first asked for.
    for (auto& [source, image] : resolved) image.current = false;

    const bool sharesdepth = target.IsWindow() && target.GetDepthBuffer(); // what is drawn must be copied
    offscreen = sharesdepth || !effects.empty() || samples > 1 || camera.ssr;
    if (!offscreen) return;
    PrepareWorkingBuffer();
    if (!working->IsComplete()) // the driver has refused: the plain picture is better than none
    {
        // Has checks offscreen too, so it answers false from here on although `needed` keeps its
        // entries.
        offscreen = transparencypass = false;
        return effects.clear();
    }
    if (transparencypass) PrepareTransparencyBuffer();
    if (camera.ssr) PrepareReflectionBuffers();
    if (!effects.empty()) PrepareEffectBuffers();
}

void CameraBuffers::DropImages(PostEffectChain& chain)
{
    working = transparency = reflection = reflectionsource = nullptr;
    pingpong = {};
    images = {};
    resolved.clear();
    for (PostEffectChain::Link& link : chain.links) DropTextures(link.effect);
    DropTextures(refraction.effect);
}

void CameraBuffers::ChooseEffects(RenderCamera& camera, bool refracts)
{
    effects.clear();
    const RenderPostEffect* const glass = RenderingThreadManager::Get().refractioneffect.get();
    transparencypass = refracts && camera.refraction && CanRun(glass);
    if (transparencypass)
    {
        // The camera works on a copy, whose textures can have this viewport's size.
        refraction.Follow(*glass);
        effects.push_back(&refraction); // before the camera's own, which change the glass too
    }
    // These pointers lead into the chain's vector and are valid only until it is resized, so they
    // are collected anew in each Prepare.
    for (PostEffectChain::Link& link : camera.effects.links)
        if (link.Runs()) effects.push_back(&link);
}

/// Only effects and targets of floats take more than white. Elsewhere each sample ends there, as it would in a plain
/// picture: else one that lies in a highlight would turn its whole pixel white.
TextureFormat CameraBuffers::ChooseFormat(const RenderBuffer& target) const
{
    const auto image = target.IsWindow() ? nullptr : target.GetColorAttachment(0);
    // The refraction effect does not count against a plain picture. Four samples into a window
    // with no other effect give TEXTURE_RGBA; a single sample or one effect of the camera's own
    // gives TEXTURE_RGBA16.
    const bool plain = (!image || image->format == TEXTURE_RGBA) &&
                       std::ranges::all_of(effects, [&](const auto* link) { return link == &refraction; });
    return samples > 1 && plain ? TEXTURE_RGBA : TEXTURE_RGBA16;
}

// Looks at the effects chosen for this frame, so ChooseEffects must have run. Disabled effects
// request nothing.
bool CameraBuffers::IsSampled(SamplerSource source) const
{
    for (const PostEffectChain::Link* link : effects)
        for (const PostEffectSubpass& subpass : link->effect.subpasses)
            if (std::ranges::count(subpass.samplers, source) > 0) return true;
    return false;
}

void CameraBuffers::PrepareWorkingBuffer()
{
    if (!working) working = CreateBuffer(CreateImage(format, size, samples), CreateImage(TEXTURE_DEPTH, size, samples));

    // Attachment 0 is the colour. If only normals and z-position are needed, they take attachments
    // 1 and 2.
    int attachment = 1;
    for (int image = 0; image < IMAGE_COUNT; ++image)
    {
        if (!needed[image])
            images[image] = nullptr;
        else if (!images[image])
            images[image] = CreateImage(EXTRA_FORMATS[image], size, samples);
        if (needed[image]) working->SetColorAttachment(images[image], attachment++, 0, 0);
    }
    // An earlier frame may have used more attachments; the rest are detached so that dropped
    // images do not stay bound here.
    for (; attachment <= IMAGE_COUNT; ++attachment) working->SetColorAttachment(nullptr, attachment, 0, 0);
}

void CameraBuffers::PrepareTransparencyBuffer()
{
    if (!transparency)
    {
        transparency = CreateBuffer(CreateImage(format, size, samples), working->GetDepthAttachment());
        transparency->SetColorAttachment(CreateImage(TEXTURE_RGBA16, size, samples), 1, 0, 0);
    }
    // Repeated in each frame, because the needed images may have changed. Attachment 1 can be the
    // buffer's own: normals are always needed with this pass, so that is the place they hold in
    // the working buffer.
    for (int attachment = 2; attachment <= IMAGE_COUNT; ++attachment)
        transparency->SetColorAttachment(working->GetColorAttachment(attachment), attachment, 0, 0);
}

void CameraBuffers::PrepareReflectionBuffers()
{
    if (!reflection)
    {
        constexpr float FAR = 1;
        reflection =
            CreateBuffer(CreateBlackImage(TEXTURE_RGBA16, size, REFLECTION_LEVELS), CreateImage(TEXTURE_DEPTH, size));
        if (reflection->IsComplete()) glClearNamedFramebufferfv(reflection->GetFramebuffer(), GL_DEPTH, 0, &FAR);
    }
    // Wraps the very image that the scene writes as an extra attachment. It exists by now, since
    // camera.ssr marks it as needed and PrepareWorkingBuffer has created it.
    if (!reflectionsource)
        reflectionsource = CreateBuffer(images[IMAGE_REFLECTIONSOURCE], working->GetDepthAttachment());
}

void CameraBuffers::PrepareEffectBuffers()
{
    for (auto& buffer : pingpong)
        if (!buffer) buffer = CreateBuffer(CreateImage(TEXTURE_RGBA16, size));
    if (!luminance && IsSampled(SAMPLER_AVGLUMINANCE))
        luminance = CreateBuffer(CreateImage(TEXTURE_RGBA16, iVec2(LUMINANCE_SIZE, LUMINANCE_SIZE), 1, 0));

    for (PostEffectChain::Link* link : effects)
    {
        // Bound by reference, so a new texture is stored in the effect and kept until
        // DropTextures. Parts of 0.5 by 0.5 in a viewport of 1920 x 1080 give 960 x 540.
        for (auto& [part, levels, format, texture] : link->effect.textures)
            if (!texture)
                texture = CreateBlackImage(format, iVec2(ScaleSide(size.x, part.x), ScaleSide(size.y, part.y)), levels);
    }
}

std::shared_ptr<RenderTexture> CameraBuffers::FindImage(SamplerSource source) const
{
    switch (source)
    {
    case SAMPLER_NORMAL: return images[IMAGE_NORMAL];
    case SAMPLER_METALLICROUGHNESS: return images[IMAGE_METALLICROUGHNESS];
    case SAMPLER_ALBEDO: return images[IMAGE_ALBEDO];
    case SAMPLER_ZPOSITION: return images[IMAGE_ZPOSITION];
    // Holds only for offscreen frames, in which Prepare has created the working buffer.
    case SAMPLER_DEPTH: return working->GetDepthAttachment();
    // The flag is tested rather than the buffer, which may be left from an earlier frame.
    case SAMPLER_TRANSPARENCY: return transparencypass ? transparency->GetColorAttachment(0) : nullptr;
    case SAMPLER_TRANSPARENCY_NORMAL: return transparencypass ? transparency->GetColorAttachment(1) : nullptr;
    case SAMPLER_AVGLUMINANCE: return luminance ? luminance->GetColorAttachment(0) : nullptr;
    default: return nullptr;
    }
}

std::shared_ptr<RenderTexture> CameraBuffers::GetImage(SamplerSource source, bool multisampled)
{
    const auto image = FindImage(source);
    if (!image || image->samples <= 1 || multisampled) return image;

    const bool depth = source == SAMPLER_DEPTH;
    const auto wrap = [depth](const auto& texture)
    { return depth ? CreateBuffer(nullptr, texture) : CreateBuffer(texture); };
    const auto unwrap = [depth](const RenderBuffer& buffer)
    { return depth ? buffer.GetDepthAttachment() : buffer.GetColorAttachment(0); };

    Resolved& entry = resolved[source];
    // The source image may have been replaced since the last call. The assignment also resets
    // `current`, so a new copy is filled right away.
    if (!entry.source || unwrap(*entry.source) != image)
        entry = { wrap(image), wrap(CreateImage(image->format, size)) };
    if (!std::exchange(entry.current, true))
        source == SAMPLER_TRANSPARENCY ? entry.source->ResolvePicture(*entry.copy)
                                       : entry.source->Blit(*entry.copy, !depth, depth);
    return unwrap(*entry.copy);
}

}
