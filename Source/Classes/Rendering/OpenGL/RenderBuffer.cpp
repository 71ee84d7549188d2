/*
 * Keeps colour and depth textures as a target to draw into, and builds a framebuffer object from
 * them for each context that asks. GetFramebuffer leads there: it drops the cached objects if a
 * texture's revision has risen, then returns the entry of the current context or makes one. A
 * changed attachment empties the cache too, and the old names go to the released list with their
 * contexts. Copies out of multisampled pictures may take a detour through a resolve buffer of the
 * same size, which is made when first needed and then kept.
 */
#include "Rendering/OpenGL/RenderBuffer.h"

#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/OpenGL/GL.h"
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

constexpr GLenum DRAW_BUFFERS[RenderBuffer::MAX_COLOR_ATTACHMENTS] = {
    GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1, GL_COLOR_ATTACHMENT2, GL_COLOR_ATTACHMENT3,
    GL_COLOR_ATTACHMENT4, GL_COLOR_ATTACHMENT5, GL_COLOR_ATTACHMENT6, GL_COLOR_ATTACHMENT7,
};

bool HasPlace(const RenderTexture& texture, int layer, int level)
{
    // A texture that reports no mip levels still has level 0. The layer is checked against the
    // size of the chosen level, not of the first one.
    return level >= 0 && level < std::max(texture.GetMipLevels(), 1) && layer >= 0 &&
           layer < texture.GetLevelSize(level).z;
}

std::shared_ptr<RenderTexture> CreateShadowMap(const iVec2& size)
{
    auto map = std::make_shared<RenderTexture>();
    map->Initialize(TEXTURE_2D, TEXTURE_DEPTH, size.x, size.y, 1, 1, false, TEXTURE_SHADOW, TEXTUREFILTER_LINEAR, 1);
    map->SetClampMode(TEXTURECLAMP_UV);
    return map;
}

}

std::shared_ptr<RenderTexture> CreateImage(TextureFormat format, const iVec2& size, int samples, int levels)
{
    const int filter = format == TEXTURE_DEPTH ? TEXTUREFILTER_NEAREST : TEXTUREFILTER_LINEAR;
    auto image = std::make_shared<RenderTexture>();
    image->Initialize(TEXTURE_2D, format, size.x, size.y, 1, samples, levels != 1, 0, filter, levels);
    image->SetClampMode(TEXTURECLAMP_UV);
    // Storage grows with the samples: an image with four of them weighs four times as much as a
    // plain one, and 0 samples count as one.
    image->weight.Set(TextureMemorySize(size.x, size.y, 1, format) * std::max(samples, 1));
    return image;
}

std::shared_ptr<RenderBuffer> CreateRenderBuffer(const iVec2& size)
{
    auto buffer = std::make_shared<RenderBuffer>();
    buffer->size = size;
    return buffer;
}

RenderBuffer::~RenderBuffer()
{
    ReleaseFramebuffers();
}

void RenderBuffer::Initialize(TextureFormat format, int width, int height, int colors, bool withdepth, int samples,
                              bool compare)
{
    size = iVec2(width, height);
    culling = std::make_shared<Culling::CullingBuffer>();
    culling->SetSize(size); // nobody else knows it yet

    for (int i = 0; i < std::min(colors, MAX_COLOR_ATTACHMENTS); ++i) color[i] = { CreateImage(format, size, samples) };
    if (withdepth) depth = { compare ? CreateShadowMap(size) : CreateImage(TEXTURE_DEPTH, size, samples) };
    // Framebuffers made before this still have the replaced textures attached.
    ReleaseFramebuffers();
}

bool RenderBuffer::SetColorAttachment(std::shared_ptr<RenderTexture> texture, int index, int layer, int level)
{
    if (index < 0 || index >= MAX_COLOR_ATTACHMENTS) return false;
    if (texture)
    {
        // With two attachments set, index 2 is the next free place, while index 3 would leave a
        // gap and is refused.
        if (index > CountColorAttachments() || !HasPlace(*texture, layer, level)) return false;
        const iVec3 extent = texture->GetLevelSize(level);
        if (extent.x != size.x || extent.y != size.y) return false;
    }
    const Attachment attachment{ std::move(texture), layer, level };
    // Setting the same texture, layer and level again keeps the framebuffers.
    if (std::exchange(color[index], attachment) != attachment) ReleaseFramebuffers();
    return true;
}

bool RenderBuffer::SetDepthAttachment(std::shared_ptr<RenderTexture> texture, int layer, int level)
{
    if (texture && !HasPlace(*texture, layer, level)) return false;
    const Attachment attachment{ std::move(texture), layer, level };
    if (std::exchange(depth, attachment) != attachment) ReleaseFramebuffers();
    return true;
}

std::shared_ptr<RenderTexture> RenderBuffer::GetColorAttachment(int index) const
{
    return index >= 0 && index < MAX_COLOR_ATTACHMENTS ? color[index].texture : nullptr;
}

int RenderBuffer::CountColorAttachments() const
{
    // Counts up to the first empty place: with 0 and 2 filled but not 1 the result is 1, and the
    // framebuffer gets attachment 0 alone.
    return static_cast<int>(std::ranges::find(color, nullptr, &Attachment::texture) - color.begin());
}

int RenderBuffer::GetSamples() const
{
    // The first colour texture speaks for the whole buffer, and the depth texture does so when
    // there is no colour.
    const auto& texture = color[0].texture ? color[0].texture : depth.texture;
    return texture ? std::max(texture->samples, 1) : 1;
}

void RenderBuffer::FollowTextures()
{
    const uint64_t sum = SumRevisions();
    if (std::exchange(revisions, sum) != sum) ReleaseFramebuffers();
}

uint32_t RenderBuffer::GetFramebuffer()
{
    FollowTextures();
    const GraphicsDevice& device = RenderingThreadManager::Get().device;
    // A stored 0 counts as known as well, so an incomplete set is not built again on each call,
    // but only after an attachment or a revision has changed.
    if (const auto known = framebuffers.find(device.GetCurrent()); known != framebuffers.end()) return known->second;
    // Framebuffer objects die with their context, so entries of contexts that the device no longer
    // finds are forgotten without a release.
    std::erase_if(framebuffers, [&device](const auto& entry) { return !device.Find(entry.first); });
    // Unlike shared_from_this, this gives null instead of throwing when no shared pointer owns the
    // buffer.
    TexturePools::Get().drawn.Insert(std::static_pointer_cast<RenderBuffer>(weak_from_this().lock()));
    return framebuffers[device.GetCurrent()] = CreateFramebuffer();
}

/// Revisions only rise, so the sum changes with each of them.
uint64_t RenderBuffer::SumRevisions() const
{
    uint64_t sum = depth.texture ? depth.texture->GetRevision() : 0;
    for (const Attachment& attachment : color) sum += attachment.texture ? attachment.texture->GetRevision() : 0;
    return sum;
}

uint32_t RenderBuffer::CreateFramebuffer() const
{
    GraphicsDevice& device = RenderingThreadManager::Get().device;
    const GLuint framebuffer = device.CreateFramebuffer();
    bool whole = true;
    const auto attach = [&](GLenum point, const Attachment& attachment)
    {
        const auto& [texture, layer, level] = attachment;
        // The texture may be a run of layers inside a larger one: if it starts at layer 6, its own
        // layer 2 is attached as layer 8. Plain 2D targets have no layers and need the other call.
        const auto [name, target, first] = texture->GetLayers();
        if (!name)
            whole = false;
        else if (target == GL_TEXTURE_2D || target == GL_TEXTURE_2D_MULTISAMPLE)
            glNamedFramebufferTexture(framebuffer, point, name, level);
        else
            glNamedFramebufferTextureLayer(framebuffer, point, name, level, first + layer);
    };
    const int count = CountColorAttachments();
    for (int i = 0; i < count; ++i) attach(DRAW_BUFFERS[i], color[i]);
    if (depth.texture) attach(GL_DEPTH_ATTACHMENT, depth);
    glNamedFramebufferDrawBuffers(framebuffer, count, DRAW_BUFFERS);
    // The default read buffer names a colour attachment, which would make a framebuffer with
    // nothing but depth incomplete.
    glNamedFramebufferReadBuffer(framebuffer, count > 0 ? GL_COLOR_ATTACHMENT0 : GL_NONE);

    // The status alone is not enough: a texture without a name was skipped above, and what is left
    // may still be complete.
    if (whole && glCheckNamedFramebufferStatus(framebuffer, GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE)
        return framebuffer;
    device.DeleteFramebuffers(device.GetCurrent(), { framebuffer });
    return 0;
}

void RenderBuffer::SelectDrawBuffers(int count)
{
    // The choice is stored in the framebuffer object and outlasts the draw, so callers that narrow
    // it call this again with the default count. For a window the name is 0 and nothing happens.
    if (const GLuint framebuffer = GetFramebuffer())
        glNamedFramebufferDrawBuffers(framebuffer, std::min(count, CountColorAttachments()), DRAW_BUFFERS);
}

void RenderBuffer::ReleaseFramebuffers()
{
    for (const auto& [context, name] : std::exchange(framebuffers, {}))
        RenderingThreadManager::Get().released.AddFramebuffer(context, name);
}

void RenderBuffer::Blit(RenderBuffer& target, bool colors, bool depths)
{
    BlitRegion(target, iVec4(0, 0, size.x, size.y), iVec4(0, 0, target.size.x, target.size.y), colors, depths);
}

void RenderBuffer::BlitRegion(RenderBuffer& target, const iVec4& from, const iVec4& to, bool colors, bool depths)
{
    // Rows may run backwards but columns may not: a height of -512 passes, a width of -512 ends
    // the call, and so does an empty region.
    if (std::min({ from.z, std::abs(from.w), to.z, std::abs(to.w) }) < 1 || !(colors || depths)) return;
    if (!IsComplete() || !target.IsComplete()) return;

    // Signs are left out of the comparison, so a mere flip does not count as scaling.
    const bool scaled = from.z != to.z || std::abs(from.w) != std::abs(to.w);
    if (scaled && target.GetSamples() > 1) return;
    // OpenGL cannot scale a multisampled source, nor copy between different sample counts above
    // one. Going from 4 to 8 samples resolves first, while 4 to 1 at the same size is copied
    // directly. The resolved buffer has one sample, so this calls itself just once.
    if (GetSamples() > 1 && (scaled || (target.GetSamples() > 1 && target.GetSamples() != GetSamples())))
        return Resolve(colors, depths).BlitRegion(target, from, to, colors, depths);

    const auto blit = [&](GLbitfield what, GLenum filter)
    {
        glBlitNamedFramebuffer(GetFramebuffer(), target.GetFramebuffer(), from.x, from.y, from.x + from.z,
                               from.y + from.w, to.x, to.y, to.x + to.z, to.y + to.w, what, filter);
    };
    // A colour blit writes to each selected draw buffer, so the others are switched off to keep
    // their contents.
    target.SelectDrawBuffers(1);
    if (colors) blit(GL_COLOR_BUFFER_BIT, scaled ? GL_LINEAR : GL_NEAREST);
    // OpenGL accepts no other filter than nearest for depth, even when the regions differ in size.
    if (depths) blit(GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    target.SelectDrawBuffers();
}

void RenderBuffer::ResolvePicture(RenderBuffer& target)
{
    constexpr int UNIT = 8; // of the shader's sampler: the first that no effect has bound yet
    const auto& manager = RenderingThreadManager::Get();
    const bool bright = HasBrightSamples() && manager.resolveshader && target.IsComplete();
    // Without bright samples, a complete target or a usable shader for this sample count, the
    // plain blit does the job.
    if (!bright || !manager.resolveshader->GetVariant(GetSamples()).Use()) return Blit(target, true, false);

    glBindFramebuffer(GL_FRAMEBUFFER, target.GetFramebuffer());
    glViewport(0, 0, target.size.x, target.size.y);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    color[0].texture->Bind(UNIT);
    manager.screenquad->Draw();
}

RenderBuffer& RenderBuffer::ResolvePicture()
{
    return HasBrightSamples() ? Resolve(true, false) : *this;
}

bool RenderBuffer::HasBrightSamples() const
{
    const auto& picture = color[0].texture;
    return picture && picture->samples > 1 && (picture->format == TEXTURE_RGBA16 || picture->format == TEXTURE_RGBA32);
}

void RenderBuffer::ResolveTextures()
{
    if (GetSamples() <= 1 || !IsComplete()) return;
    const GLuint framebuffer = GetFramebuffer();
    if (!resolvebuffer || resolvebuffer->size != size) resolvebuffer = CreateRenderBuffer(size);
    for (int i = CountColorAttachments(); i-- > 0;) // the first one stays for `Resolve`
    {
        // One resolve buffer serves all attachments in turn: the plain texture of each takes place
        // 0, since a blit writes there.
        resolvebuffer->SetColorAttachment(color[i].texture->GetPlain(), 0, 0, 0);
        // Blits read from the selected attachment. Counting down, as in 2, 1, 0, leaves the read
        // buffer at attachment 0, where other copies expect it.
        glNamedFramebufferReadBuffer(framebuffer, DRAW_BUFFERS[i]);
        i > 0 ? Blit(*resolvebuffer, true, false) : ResolvePicture(*resolvebuffer);
    }
    if (!depth.texture) return;
    resolvebuffer->SetDepthAttachment(depth.texture->GetPlain(), 0, 0);
    Blit(*resolvebuffer, false, true);
}

// Returns a buffer with one sample that belongs to this one. Its contents last until the next
// resolve, and the reference until a change of size replaces the buffer.
RenderBuffer& RenderBuffer::Resolve(bool colors, bool depths)
{
    if (!resolvebuffer || resolvebuffer->size != size) resolvebuffer = CreateRenderBuffer(size);
    const TextureFormat format = color[0].texture ? color[0].texture->format : TEXTURE_RGBA;
    const auto copy = resolvebuffer->GetColorAttachment(0);
    // The copy is kept between calls as long as its format fits. A buffer with depth alone gets an
    // RGBA image here all the same.
    if (!copy || copy->format != format) resolvebuffer->SetColorAttachment(CreateImage(format, size), 0, 0, 0);
    if (depths && !resolvebuffer->depth.texture)
        resolvebuffer->SetDepthAttachment(CreateImage(TEXTURE_DEPTH, size), 0, 0);
    if (colors) ResolvePicture(*resolvebuffer);
    if (depths) Blit(*resolvebuffer, false, true);
    return *resolvebuffer;
}

void RenderBuffer::Capture()
{
    if (pendingcaptures == 0) return;
    // Counted down before reading, so a request whose pixels cannot be read is used up and not
    // tried again.
    --pendingcaptures;
    if (auto pixels = ReadPixels()) RenderingThreadManager::Get().AddCapture({ std::move(pixels), owner });
}

std::shared_ptr<Pixmap> RenderBuffer::ReadPixels()
{
    const auto& [texture, layer, level] = color[0];
    if (!texture || !IsComplete()) return nullptr;
    // The resolved buffer has one sample, so the inner call reads its texture directly.
    return GetSamples() > 1 ? Resolve(true, false).ReadPixels() : texture->ReadPixels(level, layer);
}

}
