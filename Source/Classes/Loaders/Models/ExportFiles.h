#pragma once

#include "Files/FileTransaction.h"

#include <map>

namespace Corvane
{

class Entity;
class Texture;

namespace Core
{

/// All but the tiles of a terrain, whose meshes are flat without its shaders.
std::vector<Entity*> GetExportedKids(const Entity& entity);

/// The files that make up one exported model. All of them take the places of the old ones, or none does.
///
///     ExportFiles files(path);
///     const WString image = files.AddImage(*texture, SLOT_BASE);
///     return files.Add(StripDir(path), { text }) && files.Commit();
///
/// Names count from the model's folder. Two pictures never get the same one.
class ExportFiles
{
public:
    explicit ExportFiles(const WString& modelpath);

    bool Add(const WString& name, std::initializer_list<std::string_view> pieces);
    bool Commit() { return files.Commit(); }

    /// Keeps others from the name of a texture that lies in the folder already. For all of them, before any is added.
    void Reserve(const Texture& texture);

    WString GetName(const WString& path) const; ///< as the model names a file that the export leaves alone

    // These give the name of a file that shows the texture, or nothing when there can be none.
    WString AddImage(const Texture& texture, int slot); ///< PNG or JPEG
    WString AddOriginal(const Texture& texture);        ///< its own file, copied unless it lies below the folder
    WString AddCopy(const Texture& texture);            ///< its own file, in the folder itself

private:
    WString GetNameInside(const Texture& texture) const;
    bool Reuse(const WString& name, const Texture& texture);
    WString Place(const WString& stem, const WString& extension, const std::shared_ptr<Buffer>& content,
                  const Texture& texture);

    const WString folder;
    FileTransaction files;
    std::map<std::u16string, WString> owners; // by name in lower case: the texture's path, if it has one
    std::map<std::pair<const Texture*, std::u16string>, WString> placed; // by texture and extension
};

/// Empty for a texture from memory, and for one whose path is that of the material file which holds it.
WString GetOwnFile(const Texture& texture);

/// The texture as a PNG file; empty when it has neither a file nor pixels of its own.
std::shared_ptr<Buffer> EncodePng(const Texture& texture);

bool IsJpeg(const WString& path); ///< by its extension

std::string_view GetBytes(Buffer& buffer);

}

}
