#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfAccessor.h"
#include "Loaders/Models/Gltf/GltfJson.h"

#include <map>
#include <set>

namespace Corvane::Gltf
{

/// A file that is being read: its document, and the bytes behind the document's buffers, views and accessors.
class File
{
public:
    File(const WString& path, int flags) : path(path), flags(flags) {}

    /// Takes the rest of the stream when that is meant to be glTF. Prints nothing.
    bool Accept(const std::shared_ptr<Stream>& stream);

    /// Refuses a file that is broken, of another version, or needs an extension which cannot be done without.
    void Open();

    const json& GetAll(const char* list) const { return GetList(document, list); }
    const json& GetEntry(const json& object, const char* key, const char* list) const; ///< null without the member

    std::string_view GetView(const json& object); ///< the bytes of its "bufferView"

    /// The one that the member names, if there is such a member. Refuses a width outside the range.
    Accessor GetAccessor(const json& object, const char* key, int leastwidth, int mostwidth);

    /// Counts corners or numbers that are about to be copied out of accessors, and refuses far more than the file has
    /// bytes: naming the same data again and again costs it next to nothing.
    void Charge(uint64_t elements);

    /// The name of a "uri"'s file. Some programs write it as it is: that counts when only such a file exists.
    WString FindName(const std::string& uri) const;

    void Omit(const std::string& feature) { omissions.insert(feature); }
    void ReportOmissions() const;

    const WString path;
    const int flags;
    json document;
    bool ownexport = false; // this engine wrote it

private:
    void ReadContainer();
    void CheckExtensions();
    std::string_view GetBuffer(size_t index);
    std::shared_ptr<Buffer> LoadUri(const std::string& uri) const;
    void Locate(Accessor& accessor, const json& object, uint64_t stride);
    void ApplySparse(Accessor& accessor, const json& sparse);

    std::shared_ptr<Buffer> bytes;
    bool container = false;
    std::string_view binarychunk;
    std::map<size_t, std::shared_ptr<Buffer>> buffers;
    uint64_t unbacked = 0;               // elements of accessors without a view, so far
    uint64_t charged = 0, sidebytes = 0; // so far; the second of buffers outside the file's binary chunk
    std::set<std::string> omissions;
};

/// What a "data:" text holds; empty for any other "uri".
std::shared_ptr<Buffer> DecodeDataUri(const std::string& uri);

}
