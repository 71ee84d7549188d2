#include "Loaders/Models/ExportFiles.h"

#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Platform/FileSystem.h"

#include <algorithm>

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
    if (!texture.mipchain.empty() && texture.mipchain[0]) return texture.mipchain[0];
    return texture.path.empty() ? nullptr : LoadPixmap(texture.path, LOAD_UNMANAGED | LOAD_QUIET);
}

bool Holds(const WString& path, Buffer& content)
{
    const auto present = FileSize(path, false) == int64_t(content.GetSize()) ? LoadBuffer(path) : nullptr;
    return present && GetBytes(*present) == GetBytes(content);
}

}

std::string_view GetBytes(Buffer& buffer)
{
    return { buffer.Data(), buffer.GetSize() };
}

bool IsJpeg(const WString& path)
{
    const WString extension = ExtractExt(path).Lower();
    return extension == "jpg" || extension == "jpeg";
}

std::shared_ptr<Buffer> EncodePng(const Texture& texture)
{
    if (IsPng(texture.path)) return LoadBuffer(texture.path);
    std::shared_ptr<Pixmap> pixmap = GetPixels(texture);
    if (!pixmap) return nullptr;

    const TextureFormat format = pixmap->format;
    if (format != TEXTURE_RGBA && format != TEXTURE_RGB) pixmap = pixmap->Convert(TEXTURE_RGBA);
    if (!pixmap) return nullptr;
    if (format == TEXTURE_BC5 || format == TEXTURE_BC5_SNORM) pixmap->CompleteNormalMap();
    const auto stream = CreateBufferStream(nullptr, u"image.png");
    return pixmap->SaveImage(stream) ? stream->data : nullptr;
}

ExportFiles::ExportFiles(const WString& modelpath) : folder(ExtractDir(RealPath(modelpath)) + u"/") {}

ExportFiles::~ExportFiles() = default;

bool ExportFiles::Add(const WString& name, std::initializer_list<std::string_view> pieces)
{
    if (FileType(folder + name, ON_DISK) == 2) return false;
    auto file = std::make_unique<Platform::FileReplacement>(GetPathToWrite(folder + name));
    for (const std::string_view piece : pieces)
        if (!file->Write(piece.data(), piece.size())) return false;
    replacements.push_back(std::move(file));
    return true;
}

bool ExportFiles::Commit()
{
    return std::ranges::all_of(replacements, [](const auto& file) { return file->Commit(); });
}

WString ExportFiles::GetNameInside(const Texture& texture) const
{
    if (texture.path.empty() || FileType(texture.path, ON_DISK) != 1) return {};
    const WString name = RelativePath(texture.path, folder);
    return name.starts_with(u'/') || IsUrl(name) ? WString() : name;
}

void ExportFiles::Reserve(const Texture& texture)
{
    if (const WString name = GetNameInside(texture); !name.empty()) owners.emplace(name.Lower(), texture.path);
}

/// A file that bears the name of the texture's own counts as its picture, unless another texture has taken it.
bool ExportFiles::Reuse(const WString& name, const Texture& texture)
{
    if (texture.path.empty() || FileType(folder + name, ON_DISK) != 1) return false;
    return owners.emplace(name.Lower(), texture.path).first->second == texture.path;
}

WString ExportFiles::Place(const WString& stem, const WString& extension, const std::shared_ptr<Buffer>& content,
                           const Texture& texture)
{
    if (!content) return {};
    for (int number = 1;; number++)
    {
        const WString name = stem + (number > 1 ? u"_" + WString(number) : WString()) + u"." + extension;
        const bool exists = FileType(folder + name, ON_DISK) != 0;
        if (owners.contains(name.Lower()) || (exists && !Holds(folder + name, *content))) continue;
        if (!exists && !Add(name, { GetBytes(*content) })) return {};
        owners.emplace(name.Lower(), texture.path);
        return placed[{ &texture, extension }] = name;
    }
}

WString ExportFiles::AddImage(const Texture& texture, int slot)
{
    if (const auto known = placed.find({ &texture, u"png" }); known != placed.end()) return known->second;
    const WString inside = GetNameInside(texture);
    if (IsPng(inside) || IsJpeg(inside)) return inside;

    const WString stem = texture.path.empty() ? u"texture" + WString(slot)
                         : inside.empty()     ? StripAll(texture.path)
                                              : StripExt(inside);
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
