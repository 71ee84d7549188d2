/*
 * Builds a framebuffer out of new textures and passes its attachments on to the mirror.
 * CreateTextureBuffer makes the textures first and sets up the mirror once they all exist, so a
 * size that a texture cannot have gives no half-made buffer. The setters compare with what is
 * attached, and post nothing when it stays the same.
 */
#include "Graphics/Materials/TextureBuffer.h"

#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Rendering/OpenGL/RenderBuffer.h"

namespace Corvane
{

using Render::RenderBuffer;

std::shared_ptr<TextureBuffer> CreateTextureBuffer(int width, int height, int colorattachments, bool depthattachment,
                                                   int samples)
{
    // With a depth image there may be no colour at all; without one, at least one colour is
    // needed.
    if (colorattachments < (depthattachment ? 0 : 1) || colorattachments > TextureBuffer::COLOR_SLOTS) return nullptr;
    auto buffer = std::make_shared<TextureBuffer>();
    std::vector<std::shared_ptr<Texture>> textures; // that of the depth comes last
    // The bool counts as 1: two colours with depth make three textures, the last in the depth
    // format.
    for (int i = 0; i < colorattachments + depthattachment; ++i)
    {
        const TextureFormat format = i < colorattachments ? buffer->colorformat : buffer->depthformat;
        textures.push_back(
            CreateTexture(TEXTURE_2D, width, height, format, {}, 1, TEXTURE_DEFAULT, TEXTUREFILTER_NEAREST, samples));
        if (!textures.back()) return nullptr;
        textures.back()->SetClampMode(TEXTURECLAMP_UV);
    }

    // Size and mirror must be there before the attachments: Fits compares with the one, and the
    // setters post to the other.
    buffer->size = iVec2(width, height);
    buffer->render = std::make_shared<RenderBuffer>();
    buffer->render->owner = buffer;
    Post(buffer->render, &RenderBuffer::Initialize, buffer->colorformat, width, height, 0, false, samples, false);
    for (int i = 0; i < colorattachments; ++i) buffer->SetColorAttachment(textures[i], i);
    if (depthattachment) buffer->SetDepthAttachment(textures.back());
    return buffer;
}

bool TextureBuffer::Fits(const Texture& texture) const
{
    return texture.size.x == size.x && texture.size.y == size.y;
}

bool TextureBuffer::SetColorAttachment(const std::shared_ptr<Texture>& texture, int index)
{
    if (index < 0 || index >= COLOR_SLOTS || !texture || !Fits(*texture)) return false;
    if (std::exchange(colorattachments[index], texture) != texture)
        Post(render, &RenderBuffer::SetColorAttachment, texture->render, index, 0, 0);
    return true;
}

bool TextureBuffer::SetDepthAttachment(const std::shared_ptr<Texture>& texture, int face)
{
    // The larger count bounds the face: 0 to 5 for a cube, 0 to 31 for a volume of 32 slices.
    if (texture && (!Fits(*texture) || face < 0 || face >= std::max(texture->layers, texture->size.z))) return false;
    if (depthattachment == texture && depthface == face) return true;
    depthattachment = texture;
    depthface = face;
    Post(render, &RenderBuffer::SetDepthAttachment, texture ? texture->render : nullptr, face, 0);
    return true;
}

std::shared_ptr<Texture> TextureBuffer::GetColorAttachment(int index) const
{
    if (index < 0 || index >= COLOR_SLOTS) RuntimeError(u"Index out of range.");
    return colorattachments[index];
}

}
