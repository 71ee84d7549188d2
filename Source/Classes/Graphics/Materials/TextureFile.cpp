/*
 * Fills textures from image files and plug-in data, and reads and writes the settings kept beside
 * an image. Read opens the file, and Load offers the stream to the engine's loaders and then to
 * the plug-ins. FillTexture and ReadPluginTexture bring pixmaps into a format and order that
 * Upload can pass on to the texture. Clamping and filter come from the ".meta" file, whose
 * settings also tell the variants of one image apart. After a successful Read the materials are
 * given the texture anew, because Load has replaced its mirror.
 */
#include "Graphics/Materials/TextureFile.h"

#include "Files/Buffer.h"
#include "Files/FileTransaction.h"
#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Loader.h"
#include "Loaders/Plugin.h"

#include <cstring>
#include <map>
#include <mutex>

namespace Corvane
{

namespace
{

using nlohmann::json;
using PluginSDK::TextureHeader;
using PluginSDK::TextureLevel;

json LoadMetaFile(const WString& imagepath)
{
    const WString path = imagepath + u".meta";
    // For "wall.dds" this is "wall.dds.meta". No path or no such file gives a null json instead of
    // an error.
    return !imagepath.empty() && FileType(path) == 1 ? LoadJson(path) : json();
}

const json& GetNestedMeta(const json& root)
{
    // The result may point into `root`, which the caller must therefore keep for as long as it
    // uses it.
    return GetMember(GetMember(root, "metadata"), "texture");
}

/// For plug-ins the clamping of both places counts, and the filter of the nested one alone.
TextureMeta ReadPluginMeta(const WString& imagepath)
{
    const json root = LoadMetaFile(imagepath);
    TextureMeta meta = TextureMeta::FromJson(GetNestedMeta(root));
    meta.clampmode |= TextureMeta::FromJson(root).clampmode;
    return meta;
}

void ConvertAll(Mipchain& pixmaps, TextureFormat format)
{
    // A pixmap that already has the format stays as it is, and so does one for which Convert gives
    // nothing. Empty entries are not allowed here.
    for (std::shared_ptr<Pixmap>& pixmap : pixmaps)
        if (const auto converted = pixmap->format == format ? nullptr : pixmap->Convert(format)) pixmap = converted;
}

// Drops levels with a side below 4, but keeps the first of each layer whatever its size. The
// pixmaps stand layer by layer, so the running number modulo `levels` is the level. With sides 16,
// 8, 4, 2 and 1 three levels stay; six such faces shrink from 30 pixmaps to 18, which still
// divides evenly by the layers.
void DropThinLevels(Mipchain& pixmaps, int layers)
{
    const size_t levels = pixmaps.size() / layers;
    size_t next = 0;
    std::erase_if(pixmaps,
                  [&](const auto& pixmap) { return next++ % levels && std::min(pixmap->size.x, pixmap->size.y) < 4; });
}

void Upload(Texture& texture, TextureType type, Mipchain pixmaps, int layers, int textureflags, const TextureMeta& meta,
            int flags)
{
    const TextureFormat format = pixmaps[0]->format;
    if (type == TEXTURE_3D && IsBlockFormat(format) && format <= TEXTURE_BC5_SNORM)
        ConvertAll(pixmaps, TEXTURE_RGBA); // OpenGL makes volumes only of later blocks
    // Bound after the conversion, which may put another pixmap in the first place.
    const Pixmap& first = *pixmaps[0];
    texture.type = type;
    texture.Initialize(first.size.x, first.size.y, first.format, textureflags, 0, layers,
                       meta.filter.value_or(TEXTUREFILTER_LINEAR), static_cast<int>(pixmaps.size()) / layers);
    // Initialize resets the clamping, so this comes after it.
    texture.SetClampMode(meta.clampmode);
    texture.SetMipchain(pixmaps);
    texture.mipchain = flags & LOAD_MIPCHAIN ? std::move(pixmaps) : Mipchain();
}

TextureFormat AddAlpha(TextureFormat format)
{
    switch (format)
    {
    case TEXTURE_RGB:
    case TEXTURE_BGR: return TEXTURE_RGBA;
    case TEXTURE_RGB16_UNORM: return TEXTURE_RGBA16_UNORM;
    case TEXTURE_RGB16: return TEXTURE_RGBA16;
    case TEXTURE_RGB32: return TEXTURE_RGBA32;
    default: return format;
    }
}

TextureType GetType(const TextureHeader& header)
{
    return header.type == 3 ? TEXTURE_3D : header.type == 4 ? TEXTURE_CUBE : TEXTURE_2D;
}

// The lower bounds come first, so that the later tests work with real sizes. The last test makes
// sure that there is a record for each level of each face: a cube with 3 levels needs 18. It
// multiplies as size_t, so the product does not overflow an int.
bool IsPossible(const TextureHeader& header, size_t recordbytes)
{
    const TextureType type = GetType(header);
    return std::min({ header.width, header.height, header.faces, header.mipmaps }) >= 1 &&
           std::max({ header.width, header.height, header.faces }) <= 65536 &&
           TextureBlockSize(TextureFormat(header.format)) &&
           header.mipmaps <= CountMipLevels(header.width, header.height, TEXTURE_RGBA) &&
           (type == TEXTURE_3D || header.faces == (type == TEXTURE_CUBE ? 6 : 1)) &&
           size_t(header.mipmaps) * header.faces <= recordbytes / sizeof(TextureLevel);
}

/// Empty, after an error line, when the record does not describe that level.
std::shared_ptr<Pixmap> CopyLevel(const TextureHeader& header, const char* bytes, int level)
{
    TextureLevel record;
    std::memcpy(&record, bytes, sizeof(record));
    const int width = std::max(header.width >> level, 1), height = std::max(header.height >> level, 1);
    const uint64_t expected = TextureMemorySize(width, height, 1, TextureFormat(header.format));
    // The size must match the one that follows from the header, since that many bytes are copied
    // below. A record without pixels is reported as size 0.
    if (record.size != expected || !record.pixels)
    {
        Print(u"Error: Texture reader expected mipmap to be a size of " + WString(expected) +
              u" but was given a size of " + WString(record.pixels ? record.size : 0));
        return nullptr;
    }
    const auto pixels = CreateUnfilledBuffer(expected);
    // The record merely points at its pixels; the copy makes the pixmap independent of the
    // plug-in's memory.
    std::memcpy(pixels->Data(), reinterpret_cast<const void*>(record.pixels), expected);
    return CreatePixmap(width, height, TextureFormat(header.format), pixels);
}

}

TextureMeta TextureMeta::FromJson(const json& object)
{
    TextureMeta meta;
    const json& clamp = GetMember(object, "clamp");
    // Each axis has its own bit: [true, false, true] gives 1 | 4 = 5. A shorter array leaves the
    // other axes unclamped, and a number 1 does not count as true.
    for (size_t axis = 0; clamp.is_array() && axis < std::min<size_t>(clamp.size(), 3); ++axis)
        if (clamp[axis] == true) meta.clampmode |= 1 << axis;
    if (const json& filter = GetMember(object, "filter"); filter.is_number()) meta.filter = ToInt(filter);
    return meta;
}

bool TextureMeta::Describes(const Texture& texture) const
{
    const bool sameclamp = texture.type == TEXTURE_CUBE || (texture.clampmode & TEXTURECLAMP_UVW) == clampmode;
    return sameclamp && texture.filter == filter.value_or(TEXTUREFILTER_LINEAR) && texture.gammaignored == ignoregamma;
}

void TextureMeta::ApplyTo(Texture& texture) const
{
    // The gamma setting is missing here because it works during the load: LoadTextureVariant
    // passes it on as a flag.
    if (texture.type != TEXTURE_CUBE) texture.SetClampMode(clampmode);
    texture.SetFilter(filter.value_or(TEXTUREFILTER_LINEAR));
}

void WriteMetaKeys(const Texture& texture, json& object)
{
    const int mode = texture.clampmode;
    object["clamp"] = { bool(mode & TEXTURECLAMP_U), bool(mode & TEXTURECLAMP_V), bool(mode & TEXTURECLAMP_W) };
    object["filter"] = texture.filter;
}

TextureMeta ReadTextureMeta(const WString& imagepath)
{
    const json root = LoadMetaFile(imagepath);
    const json& nested = GetNestedMeta(root);
    // The nested object replaces the outer one as a whole: if it has no filter, the outer filter
    // is not asked.
    return TextureMeta::FromJson(nested.is_object() ? nested : root);
}

bool AddTextureMeta(FileTransaction& files, const WString& imagepath, const Texture& texture)
{
    if (ReadTextureMeta(imagepath).Describes(texture)) return true;
    json root = LoadMetaFile(imagepath);
    if (!root.is_object()) root = json::object();
    // Goes to the place that ReadTextureMeta reads from, and leaves the other keys of the file
    // alone.
    WriteMetaKeys(texture, GetNestedMeta(root).is_object() ? root["metadata"]["texture"] : root);
    const auto text = CreateBufferStream();
    return WriteJson(root, text) && files.Add(imagepath + u".meta", *text->data);
}

std::shared_ptr<Texture> LoadTextureVariant(const WString& path, const TextureMeta& meta, int flags)
{
    static std::mutex mutex;
    // Several textures may share a key, each with other settings. The map holds them weakly, so it
    // keeps none alive, and it is not destroyed at exit.
    static auto& variants = *new std::multimap<std::u16string, std::weak_ptr<Texture>>;
    const WString key = AssetKey(path);
    const auto fits = [&](const std::shared_ptr<Texture>& texture) { return texture && meta.Describes(*texture); };
    if (!(flags & LOAD_UNMANAGED))
    {
        if (const auto cached = std::dynamic_pointer_cast<Texture>(FindCachedAsset(path)); fits(cached)) return cached;
        const std::lock_guard guard(mutex);
        for (auto [entry, end] = variants.equal_range(key); entry != end; ++entry)
            if (const auto variant = entry->second.lock(); fits(variant)) return variant;
    }

    // ApplyTo changes the texture, so it must be one of its own and not the shared one from the
    // cache. The mutex is free during the load; two threads may thus load the same variant, and
    // the multimap takes both.
    const auto texture = LoadTexture(path, flags | LOAD_UNMANAGED | (meta.ignoregamma ? LOAD_IGNORE_GAMMA : 0));
    if (texture) meta.ApplyTo(*texture);
    if (!texture || flags & LOAD_UNMANAGED) return texture;
    const std::lock_guard guard(mutex);
    std::erase_if(variants, [](const auto& entry) { return entry.second.expired(); });
    variants.emplace(key, texture);
    return texture;
}

void FillTexture(Texture& texture, TextureType type, Mipchain pixmaps, int layers, const TextureMeta& meta, int flags)
{
    if (IsBlockFormat(pixmaps[0]->format)) DropThinLevels(pixmaps, layers);
    ConvertAll(pixmaps, RenderFormat(pixmaps[0]->format));
    // Counted after the thin levels are gone: a 4 x 4 block image with levels 4, 2 and 1 has one
    // left and needs no mipmap flag.
    const int textureflags = pixmaps.size() > size_t(layers) ? TEXTURE_MIPMAPS : TEXTURE_DEFAULT;
    Upload(texture, type, std::move(pixmaps), layers, textureflags,
           { type == TEXTURE_CUBE ? TEXTURECLAMP_UVW : meta.clampmode, meta.filter }, flags);
}

PluginTexture ReadPluginTexture(Texture& texture, std::span<const char> data, const WString& imagepath, int flags)
{
    TextureHeader header;
    // FOREIGN tells Load that the bytes are in another form, which it passes on as no answer;
    // DAMAGED becomes a plain failure.
    if (data.size() < sizeof(header)) return PluginTexture::FOREIGN;
    std::memcpy(&header, data.data(), sizeof(header));
    if (header.version != TextureHeader().version) return PluginTexture::FOREIGN;

    const bool mipmapped = header.flags & (TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS) || header.mipmaps > 1;
    if (mipmapped && !CanHaveMipmaps(header.width, header.height))
    {
        Print("Error: Plugin uses mipmaps but image is not power-of-two sized");
        // The records run level by level, so with one level the first `faces` records are still
        // the right ones.
        header.mipmaps = 1;
    }
    if (!IsPossible(header, data.size() - sizeof(header)))
    {
        Print("Error: Plugin returned a damaged texture");
        return PluginTexture::DAMAGED;
    }

    // The records have the faces within each level, but a Mipchain wants the levels within each
    // face. With 6 faces and 3 levels, record 7 is level 1 of face 1 and goes to place 1 * 3 + 1 =
    // 4.
    Mipchain pixmaps(size_t(header.mipmaps) * header.faces);
    const char* record = data.data() + sizeof(header);
    for (int level = 0; level < header.mipmaps; ++level)
        for (int face = 0; face < header.faces; ++face, record += sizeof(TextureLevel))
            if (!(pixmaps[face * header.mipmaps + level] = CopyLevel(header, record, level)))
                return PluginTexture::DAMAGED;

    ConvertAll(pixmaps, AddAlpha(TextureFormat(header.format)));
    TextureMeta meta = ReadPluginMeta(imagepath);
    // The plug-in's own filter counts when the nested settings name none.
    if (!meta.filter) meta.filter = header.filter;
    Upload(texture, GetType(header), std::move(pixmaps), header.faces, header.flags, meta, flags);
    return PluginTexture::LOADED;
}

std::shared_ptr<Pixmap> ReadPluginImage(std::span<const char> data, int level, int face, int size)
{
    constexpr size_t SIGNATURE = offsetof(TextureHeader, width); // the magic and the version
    TextureHeader header;
    if (data.size() < sizeof(header) || std::memcmp(data.data(), &header, SIGNATURE) != 0) return nullptr;
    std::memcpy(&header, data.data(), sizeof(header));
    if (!IsPossible(header, data.size() - sizeof(header)))
    {
        Print("Error: Plugin returned a damaged texture");
        return nullptr;
    }

    // Finds the smallest level whose shorter side is still at least `size`: for 256 x 128 and 32
    // that is level 2, with 64 x 32. The test for a size above 0 also makes the loop end, as a
    // shifted side stays at 0 and would pass forever.
    if (size > 0)
        for (level = face = 0; std::min(header.width, header.height) >> (level + 1) >= size;) ++level;
    if (level < 0 || face < 0 || face >= header.faces) return nullptr;
    // A level past the last one gives the last, while a face out of range has been refused above.
    level = std::min(level, header.mipmaps - 1);
    const size_t record = size_t(level) * header.faces + face;
    const auto pixmap = CopyLevel(header, data.data() + sizeof(header) + record * sizeof(TextureLevel), level);
    if (pixmap) pixmap->header = header;
    return pixmap;
}

std::shared_ptr<Texture> LoadTexture(const WString& path, int flags)
{
    return LoadAsset<Texture>(path, flags, { nullptr, "Error: Failed to load texture", CurrentDir });
}

std::shared_ptr<Texture> LoadTexture(const std::shared_ptr<Stream>& stream, int flags)
{
    if (!stream) return nullptr;
    auto texture = std::make_shared<Texture>();
    texture->path = stream->path;
    return texture->Read(stream, flags) ? texture : nullptr;
}

bool Texture::Reload(int flags)
{
    if (path.empty()) return false;
    // A width of 0 means that nothing has been loaded yet, so there is nothing to protect.
    // Otherwise the file is loaded once on trial, because Load starts with Clear and could not go
    // back.
    if (size.x != 0) // a file that is damaged, perhaps only just now, changes nothing
    {
        const auto trial = LoadTexture(path, flags | LOAD_UNMANAGED | LOAD_QUIET);
        if (!trial) return false;
        // Without a path the destructor prints no line about deleting the trial.
        trial->path.clear();
    }
    // The flag is taken from the field here, before Clear resets it.
    return Read(nullptr, flags | (gammaignored ? LOAD_IGNORE_GAMMA : 0));
}

/// From its file when no stream is given.
bool Texture::Read(std::shared_ptr<Stream> stream, int flags)
{
    if (!path.empty() && !(flags & LOAD_QUIET)) PrintAssetLine("Loading texture", path, CurrentDir());
    if (!stream) stream = ReadFile(path);
    if (!stream)
    {
        Clear();
        return false;
    }
    filetime = FileTime(path);
    if (!Load(stream, flags)) return false;
    // Comes after the load, when the new mirror is the one to hand out.
    RefreshUsers();
    return true;
}

bool Texture::Load(std::shared_ptr<Stream> stream, int flags)
{
    Clear();
    if (!stream) return false;
    package = stream->GetPackage();
    if (!package.expired()) secondpath = stream->packagepath;
    const uint64_t start = stream->GetPosition();
    if (start >= stream->GetSize()) return false;

    const auto read = [&]
    {
        for (const std::shared_ptr<Loader>& candidate : GameEngine::Get()->textureloaders)
        {
            // A loader that refused the stream may have read from it. The start need not be 0, as
            // the image may lie behind other data.
            stream->Seek(start);
            if (!candidate->Load(stream, Self(), flags)) continue;
            // Remembers which loader took the stream.
            loader = candidate;
            return true;
        }
        stream->Seek(start);
        return Core::ImportWithPlugins(&Core::Plugin::Exports::LoadTexture, stream, stream->path,
                                       [&](std::span<const char> bytes) -> std::optional<bool>
                                       {
                                           const auto result = ReadPluginTexture(*this, bytes, stream->path, flags);
                                           if (result == PluginTexture::FOREIGN) return std::nullopt;
                                           return result == PluginTexture::LOADED;
                                       });
    };
    return LoadGuarded(*this, read);
}

/// Their mirrors still hold the mirror that `Clear` has replaced.
void Texture::RefreshUsers()
{
    const auto self = std::static_pointer_cast<Texture>(Self());
    for (const std::shared_ptr<Material>& material : users.Take())
    {
        for (int slot = 0; slot < Material::TEXTURE_SLOTS; ++slot)
        {
            if (material->textures[slot] != self) continue;
            // Emptied first, since the slot already holds this texture and setting it again alone
            // would be no change. A material may hold it in several slots, so the loop goes on.
            material->SetTexture(nullptr, slot);
            material->SetTexture(self, slot);
        }
    }
}

}
