#pragma once

#include "Graphics/TextureFormat.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec4.h"
#include "Rendering/Mirror.h"
#include "Rendering/OpenGL/ReleasedObjects.h"

#include <array>

namespace Corvane
{
class Framebuffer;
class Pixmap;
}

namespace Corvane::Culling
{
class CullingBuffer;
}

namespace Corvane::Render
{

class RenderTexture;

/// Something to draw into: up to eight colour textures and a depth texture of one size.
///
///     auto buffer = std::make_shared<RenderBuffer>();
///     buffer->Initialize(TEXTURE_RGBA16, 512, 512, 1, true, 1, false);
///     if (buffer->IsComplete()) glBindFramebuffer(GL_FRAMEBUFFER, buffer->GetFramebuffer());
///
/// Framebuffer objects belong to one context each, so it makes them as contexts ask, and again when a texture has
/// moved.
class RenderBuffer : public Mirror
{
public:
    static constexpr int MAX_COLOR_ATTACHMENTS = 8;

    ~RenderBuffer() override;

    /// Makes textures of its own: `colors` of the format, and one of depth, which `compare` makes a shadow map.
    void Initialize(TextureFormat format, int width, int height, int colors, bool depth, int samples, bool compare);
    virtual void Release() {}

    /// False for a texture that does not fit, or that would leave a gap before it.
    bool SetColorAttachment(std::shared_ptr<RenderTexture> texture, int index, int layer, int level);
    bool SetDepthAttachment(std::shared_ptr<RenderTexture> texture, int layer, int level);
    std::shared_ptr<RenderTexture> GetColorAttachment(int index) const;
    const std::shared_ptr<RenderTexture>& GetDepthAttachment() const { return depth.texture; }
    int CountColorAttachments() const;

    virtual uint32_t GetFramebuffer(); ///< in the current context; 0 when it is not complete
    virtual bool IsComplete() { return GetFramebuffer() != 0; }
    virtual bool IsWindow() const { return false; } ///< pictures in windows are upside down against those in textures
    virtual int GetSamples() const;                 ///< 1 without multisampling
    /// Where the depth of what is drawn here can be copied from and to; null without one.
    virtual RenderBuffer* GetDepthBuffer() { return depth.texture ? this : nullptr; }

    void SelectDrawBuffers(
        int count = MAX_COLOR_ATTACHMENTS); ///< only the first `count` colour attachments are written
    void ReleaseFramebuffers();
    void FollowTextures(); ///< releases them if a texture has moved

    /// Copies the first colour attachment or the depth. Regions count from the first row of their pictures; one with a
    /// negative height runs backwards. The scissor test must be off.
    void Blit(RenderBuffer& target, bool colors, bool depths);
    void BlitRegion(RenderBuffer& target, const iVec4& from, const iVec4& to, bool colors, bool depths);

    /// Copies the first colour attachment to a plain one of its size. No single bright sample fills its pixel there, as
    /// it would by a mean of values beyond white.
    void ResolvePicture(RenderBuffer& target);
    RenderBuffer& ResolvePicture(); ///< into a buffer of its own; itself where `Blit` does the same

    /// Renews what shaders see of multisampled textures.
    void ResolveTextures();

    void AddCapture() { ++pendingcaptures; }
    bool IsCaptured() const { return pendingcaptures > 0; }
    virtual void Capture();                       ///< sends the picture to the owner, if that has asked for one
    virtual std::shared_ptr<Pixmap> ReadPixels(); ///< of the first colour attachment

    std::weak_ptr<Framebuffer> owner;
    std::shared_ptr<Culling::CullingBuffer> culling; // from Initialize on
    iVec2 size;

protected:
    int pendingcaptures = 0;

private:
    struct Attachment
    {
        bool operator==(const Attachment&) const = default;

        std::shared_ptr<RenderTexture> texture;
        int layer = 0, level = 0;
    };

    uint32_t CreateFramebuffer() const;
    uint64_t SumRevisions() const;
    bool HasBrightSamples() const; ///< there may be more than white in them
    RenderBuffer& Resolve(bool colors, bool depths);

    std::array<Attachment, MAX_COLOR_ATTACHMENTS> color;
    Attachment depth;
    std::map<ContextId, uint32_t> framebuffers; // 0: found incomplete
    uint64_t revisions = 0;                     // of the textures when the framebuffers were made
    std::shared_ptr<RenderBuffer> resolvebuffer;
};

/// A clamped 2D texture to draw into. With 0 levels it has all.
std::shared_ptr<RenderTexture> CreateImage(TextureFormat format, const iVec2& size, int samples = 1, int levels = 1);

/// One without textures of its own.
std::shared_ptr<RenderBuffer> CreateRenderBuffer(const iVec2& size);

}
