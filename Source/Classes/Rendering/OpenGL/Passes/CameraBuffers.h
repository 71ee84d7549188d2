#pragma once

#include "Math/Vectors/iVec2.h"
#include "Rendering/OpenGL/Passes/PostEffectChain.h"

namespace Corvane::Render
{

class RenderCamera;

/// What a colour pass can write besides the colour, in the order of the attachments.
enum ExtraImage : int
{
    IMAGE_NORMAL,
    IMAGE_METALLICROUGHNESS,
    IMAGE_ALBEDO,
    IMAGE_ZPOSITION,
    IMAGE_REFLECTIONSOURCE,
    IMAGE_COUNT,
};

/// The pictures that a camera needs on the way to its target. One that draws straight into it has none.
///
///     buffers.Prepare(camera, viewportsize, seesglass, target);
///     RenderBuffer& canvas = buffers.offscreen ? *buffers.working : target;
///
/// They are kept from frame to frame, and made anew when size, samples or the needed images change.
class CameraBuffers
{
public:
    void Prepare(RenderCamera& camera, const iVec2& size, bool refracts, RenderBuffer& target);

    bool Has(ExtraImage image) const { return offscreen && needed[image]; }
    int GetSamples() const { return samples; }

    /// One of the frame's pictures, once the scene is drawn; empty when it has no such.
    std::shared_ptr<RenderTexture> GetImage(SamplerSource source, bool multisampled);

    // For this frame.
    std::vector<PostEffectChain::Link*> effects;
    bool offscreen = false; // the scene goes into `working`
    bool transparencypass = false;

    /// The FEATURE_LOCAL_LIGHTS that the camera has met: programs are not compiled anew as lamps come and go.
    uint32_t features = 0;

    std::shared_ptr<RenderBuffer> working;          // colour, the extra images without gaps, depth
    std::shared_ptr<RenderBuffer> transparency;     // colour and shift of what is blended; the rest is `working`'s
    std::shared_ptr<RenderBuffer> reflection;       // the last frame, with blurred levels, and its depth
    std::shared_ptr<RenderBuffer> reflectionsource; // what becomes that
    std::shared_ptr<RenderBuffer> luminance;
    std::array<std::shared_ptr<RenderBuffer>, 2> pingpong;

private:
    /// A plain copy of a multisampled picture.
    struct Resolved
    {
        std::shared_ptr<RenderBuffer> source, copy;
        bool current = false;
    };

    void DropImages(PostEffectChain& chain);
    void ChooseEffects(RenderCamera& camera, bool refracts);
    TextureFormat ChooseFormat(const RenderBuffer& target) const;
    bool IsSampled(SamplerSource source) const;
    void PrepareWorkingBuffer();
    void PrepareTransparencyBuffer();
    void PrepareReflectionBuffers();
    void PrepareEffectBuffers();
    std::shared_ptr<RenderTexture> FindImage(SamplerSource source) const;

    iVec2 size;
    int samples = 1;
    TextureFormat format = TEXTURE_RGBA16; // of the scene's colours
    std::array<bool, IMAGE_COUNT> needed{};
    std::array<std::shared_ptr<RenderTexture>, IMAGE_COUNT> images;
    std::map<SamplerSource, Resolved> resolved;
    PostEffectChain::Link refraction;
};

}
