/*
 * Collects the files of an exported model and finds a name in its folder for each texture. The
 * adding methods first look for a file that can serve as it is; failing that, Place picks a free
 * name and hands the bytes to the FileTransaction. Two maps tie this together: owners tells whose
 * picture a name stands for, and placed lets a texture that is asked for again get the same
 * answer.
 */
#include "Loaders/Models/ExportFiles.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Terrain/TerrainTile.h"

namespace Corvane::Core
{

namespace
{

constexpr int ON_DISK = 0; // for FileType: what lies in a package is of no use to another program

bool IsPng(const WString& path)
{
    return ExtractExt(path).Lower() == "png";
}

std::shared_ptr<Pixmap> GetPixels(const Texture& texture)
{
    // Pixels in memory come before the file, which is loaded only when there are none.
    if (!texture.mipchain.empty() && texture.mipchain[0]) return texture.mipchain[0];
    const WString file = GetOwnFile(texture);
    return file.empty() ? nullptr : LoadPixmap(file, LOAD_UNMANAGED | LOAD_QUIET);
}

bool Holds(const WString& path, Buffer& content)
{
    // A file of another length is ruled out without being loaded.
    const auto present = FileSize(path, false) == int64_t(content.GetSize()) ? LoadBuffer(path) : nullptr;
    return present && GetBytes(*present) == GetBytes(content);
}

}

// The pointers do not own the kids and last only as long as the entity keeps them.
std::vector<Entity*> GetExportedKids(const Entity& entity)
{
    std::vector<Entity*> kids;
    for (const auto& kid : entity.kids)
        if (!dynamic_cast<const TerrainTile*>(kid.get())) kids.push_back(kid.get());
    return kids;
}

std::string_view GetBytes(Buffer& buffer)
{
    return { buffer.Data(), buffer.GetSize() };
}

WString GetOwnFile(const Texture& texture)
{
    return texture.embedded ? WString() : texture.path;
}

bool IsJpeg(const WString& path)
{
    const WString extension = ExtractExt(path).Lower();
    return extension == "jpg" || extension == "jpeg";
}

std::shared_ptr<Buffer> EncodePng(const Texture& texture)
{
    // What is a PNG by its extension and its first bytes is passed on unchanged, without decoding
    // it.
    if (const WString file = GetOwnFile(texture); IsPng(file))
        if (const auto bytes = LoadBuffer(file); bytes && GetBytes(*bytes).starts_with("\x89PNG")) return bytes;
    std::shared_ptr<Pixmap> pixmap = GetPixels(texture);
    if (!pixmap) return nullptr;

    // The format is remembered because the conversion replaces the pixmap, while the check for BC5
    // needs the original one: BC5 stores only two channels, so the third of a normal map has to be
    // completed.
    const TextureFormat format = pixmap->format;
    if (format != TEXTURE_RGBA && format != TEXTURE_RGB) pixmap = pixmap->Convert(TEXTURE_RGBA);
    if (!pixmap) return nullptr;
    if (format == TEXTURE_BC5 || format == TEXTURE_BC5_SNORM) pixmap->CompleteNormalMap();
    const auto stream = CreateBufferStream(nullptr, u"image.png");
    return pixmap->SaveImage(stream) ? stream->data : nullptr;
}

ExportFiles::ExportFiles(const WString& modelpath) : folder(ExtractDir(RealPath(modelpath)) + u"/"), files(modelpath) {}

bool ExportFiles::Add(const WString& name, std::initializer_list<std::string_view> pieces)
{
    return files.Add(folder + name, pieces);
}

WString ExportFiles::GetNameInside(const Texture& texture) const
{
    const WString file = GetOwnFile(texture);
    if (file.empty() || FileType(file, ON_DISK) != 1) return {};
    const WString name = GetName(file);
    return name.starts_with(u'/') || IsUrl(name) ? WString() : name;
}

WString ExportFiles::GetName(const WString& path) const
{
    return RelativePath(path, folder);
}

void ExportFiles::Reserve(const Texture& texture)
{
    // An entry that exists is not replaced, so the first texture keeps the name. In lower case,
    // "Brick.png" and "brick.png" count as one name.
    if (const WString name = GetNameInside(texture); !name.empty()) owners.emplace(name.Lower(), GetOwnFile(texture));
}

/// A file that bears the name of the texture's own counts as its picture, unless another texture has taken it.
bool ExportFiles::Reuse(const WString& name, const Texture& texture)
{
    const WString file = GetOwnFile(texture);
    if (file.empty() || FileType(folder + name, ON_DISK) != 1) return false;
    // This claims a free name and otherwise compares its owner, so textures with the same path can
    // share a file.
    return owners.emplace(name.Lower(), file).first->second == file;
}

WString ExportFiles::Place(const WString& stem, const WString& extension, const std::shared_ptr<Buffer>& content,
                           const Texture& texture)
{
    if (!content) return {};
    for (int number = 1;; number++)
    {
        // The stem "wall" is tried as "wall.png", then "wall_2.png", then "wall_3.png".
        const WString name = stem + (number > 1 ? u"_" + WString(number) : WString()) + u"." + extension;
        const bool exists = FileType(folder + name, ON_DISK) != 0;
        // A file with the same bytes is adopted without writing it; one with other bytes is left
        // alone, and the next number is tried.
        if (owners.contains(name.Lower()) || (exists && !Holds(folder + name, *content))) continue;
        if (!exists && !Add(name, { GetBytes(*content) })) return {};
        // A texture without a file is entered with an empty path, which Reuse never matches.
        owners.emplace(name.Lower(), GetOwnFile(texture));
        return placed[{ &texture, extension }] = name;
    }
}

WString ExportFiles::AddImage(const Texture& texture, int slot)
{
    if (const auto known = placed.find({ &texture, u"png" }); known != placed.end()) return known->second;
    const WString file = GetOwnFile(texture), inside = GetNameInside(texture);
    if (IsPng(inside) || IsJpeg(inside)) return inside;

    // A texture from memory is named after its slot, as in "texture0". One outside the folder
    // gives its bare name, and one below it keeps its subfolder: "maps/brick.dds" gives
    // "maps/brick".
    const WString stem = file.empty() ? u"texture" + WString(slot) : inside.empty() ? StripAll(file) : StripExt(inside);
    for (const char16_t* ending : { u".png", u".jpeg", u".jpg" })
        if (Reuse(stem + ending, texture)) return stem + ending;
    return Place(stem, u"png", EncodePng(texture), texture);
}

WString ExportFiles::AddOriginal(const Texture& texture)
{
    const WString inside = GetNameInside(texture);
    return inside.empty() ? AddCopy(texture) : inside;
}

WString ExportFiles::AddCopy(const Texture& texture)
{
    const WString name = StripDir(texture.path), extension = ExtractExt(name);
    if (const auto known = placed.find({ &texture, extension }); known != placed.end()) return known->second;
    if (Reuse(name, texture)) return name;
    const WString copy = Place(StripExt(name), extension, LoadBuffer(texture.path), texture);
    if (copy.empty()) Print(u"Error: Failed to copy file " + QuotePath(folder + name) + u".");
    return copy;
}

}
