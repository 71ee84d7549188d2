#pragma once

#include "Graphics/Materials/Framebuffer.h"
#include "Graphics/TextureFormat.h"

#include <array>

namespace Corvane
{

class Texture;

/// A render target whose images are textures.
///
///     auto buffer = CreateTextureBuffer(512, 512);
///     camera->SetRenderTarget(buffer);
///     monitor->SetTexture(buffer->GetColorAttachment());
class TextureBuffer : public Framebuffer
{
public:
    static constexpr int COLOR_SLOTS = 6;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    /// False for a texture of another size than the buffer's.
    bool SetColorAttachment(const std::shared_ptr<Texture>& texture, int index = 0);
    bool SetDepthAttachment(const std::shared_ptr<Texture>& texture, int face = 0); ///< none takes it away

    std::shared_ptr<Texture> GetColorAttachment(int index = 0) const;
    std::shared_ptr<Texture> GetDepthAttachment() const { return depthattachment; }
    int CountColorAttachments() const { return COLOR_SLOTS; } ///< the empty ones too

    std::array<std::shared_ptr<Texture>, COLOR_SLOTS> colorattachments;
    std::shared_ptr<Texture> depthattachment;
    TextureFormat colorformat = TEXTURE_RGBA16, depthformat = TEXTURE_DEPTH;

private:
    bool Fits(const Texture& texture) const;

    int depthface = 0;
};

std::shared_ptr<TextureBuffer> CreateTextureBuffer(int width, int height, int colorattachments = 1,
                                                   bool depthattachment = true, int samples = 0);

}
