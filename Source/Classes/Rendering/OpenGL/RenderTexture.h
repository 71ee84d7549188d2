#pragma once

#include "Core/WeakSet.h"
#include "Core/Weight.h"
#include "Graphics/TextureFormat.h"
#include "Math/Vectors/iVec3.h"
#include "Rendering/Mirror.h"
#include "Rendering/OpenGL/TextureStorage.h"

#include <map>

namespace Corvane
{
class Buffer;
class Pixmap;
}

namespace Corvane::Render
{

class RenderMaterial;

/// A texture on the rendering thread.
///
///     auto depth = std::make_shared<RenderTexture>();
///     depth->Initialize(TEXTURE_2D, TEXTURE_DEPTH, 512, 512, 1, 0, false, TEXTURE_SHADOW, TEXTUREFILTER_LINEAR, 1);
///     record.shadowmap = depth->GetHandle();
///
/// Shaders reach it through a unit (`Bind`) or a handle (`GetHandle`). On a driver without bindless textures the first
/// handle moves it into a pool (see `TexturePools`). That, and the growth of the pool, gives it a new GL name: whoever
/// keeps the name, as a framebuffer does, compares `GetRevision` before each use.
class RenderTexture : public Mirror
{
public:
    ~RenderTexture() override;

    /// Depth counts the slices or the layers; a cube has six whatever is given. Levels below 1 are worked out from
    /// `mipmaps`. 0 and 1 samples mean a plain texture. What the driver refuses gives one error line and no GL name.
    void Initialize(TextureType type, TextureFormat format, int width, int height, int depth, int samples, bool mipmaps,
                    int flags, int filter, int levels);
    void Retire() {} ///< its command holds the last reference
    void Free();     ///< gives up its storage at once: for one that neither a list nor a record names any more

    bool SetPixels(const std::shared_ptr<Buffer>& data, int level, int layer); ///< a level of a 3D texture: all slices
    bool SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int layer, int level); ///< the whole pixmap
    void ReleasePixels(std::vector<std::shared_ptr<Buffer>>) {} ///< they are freed here, off the main thread
    void GenerateMipmaps();

    void SetClampMode(int mode);
    void SetFilter(int filter);
    void RefreshMaterials(); ///< gives them the handle for the present clamp mode, filter and anisotropy

    /// For `Textures.glsl`; 0 for a texture that has no storage or can have no handle. It holds as long as the texture.
    uint64_t GetHandle();

    /// Itself, or of a multisampled one the copy that shaders read. `RenderBuffer::ResolveTextures` renews that.
    std::shared_ptr<RenderTexture> GetPlain();

    /// With a sampler of its clamp mode and filter. Without storage the unit becomes empty.
    void Bind(int unit);
    static void Unbind(int unit);

    /// z counts slices, layers or faces. False, with an error line, when the formats differ or the box does not fit.
    bool CopyTo(RenderTexture& destination, const iVec3& position, const iVec3& extent, const iVec3& target,
                int level = 0, int targetlevel = 0);
    bool CopyTo(RenderTexture& destination); ///< all of level 0

    /// One layer, or one slice, in the texture's format. Empty for a multisampled one.
    std::shared_ptr<Pixmap> ReadPixels(int level = 0, int layer = 0);

    uint32_t GetName() const { return storage ? storage->name : 0; }

    /// Of a pooled one its place in the pool: Mesa reads and copies through a view as if that began at layer 0.
    LayerRange GetLayers() const;

    uint64_t GetRevision() const { return storage ? storage->revision : 0; }
    uint32_t GetTarget() const { return storage ? storage->shape.target : 0; }
    uint32_t GetPixelFormat() const { return glformat.pixelformat; } ///< for glReadPixels, with `GetPixelType`
    uint32_t GetPixelType() const { return glformat.pixeltype; }
    bool HoldsFloats() const { return glformat.floats; } ///< its colours are linear as they stand
    bool IsImage() const;                                ///< neither a cube nor a shadow map
    int GetMipLevels() const { return levels; }
    iVec3 GetLevelSize(int level) const; ///< z counts slices, layers or faces

    TextureType type = TEXTURE_2D;
    TextureFormat format = TEXTURE_UNKNOWN;
    iVec3 size;      // z counts slices, layers or faces
    int samples = 0; // 0 or more than 1
    Core::WeakSet<RenderMaterial> materials;
    Core::Weight weight{ Core::Resource::MEMORY }; // of one that no `Texture` stands for

private:
    SamplerState GetSamplerState() const;
    bool Contains(int level, const iVec3& position, const iVec3& extent) const;
    bool Upload(Buffer& data, int level, const iVec3& position, const iVec3& extent);

    std::unique_ptr<TextureStorage> storage;
    std::shared_ptr<RenderTexture> plain; // of a multisampled one, once it is needed
    GLFormat glformat;
    int flags = 0, levels = 0;
    int clampmode = 0, filter = TEXTUREFILTER_LINEAR;
};

}
