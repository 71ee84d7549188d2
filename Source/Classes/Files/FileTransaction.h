#pragma once

#include "Core/WString.h"

#include <functional>
#include <initializer_list>
#include <map>
#include <set>
#include <string_view>
#include <vector>

namespace Corvane
{

class Buffer;

namespace Platform
{
class FileReplacement;
}

/// Files that belong together: all of them take the places of the old ones, or none does.
///
///     FileTransaction files(u"car.gltf");
///     return files.Add(u"car.bin", *vertices) && files.Add(u"car.gltf", { text }) && files.Commit();
///
/// Each is written beside its place at once. What is not committed leaves no trace. Only the target is a file that the
/// caller has named, and may be a link to it. In the place of any other one a link gives way to the file.
class FileTransaction
{
public:
    explicit FileTransaction(const WString& target = WString());
    FileTransaction(FileTransaction&&);
    FileTransaction& operator=(FileTransaction&&);
    ~FileTransaction();

    /// Whether the file lies below the target's folder or the current one, also when links to folders are followed.
    bool Reaches(const WString& path) const;

    bool Add(const WString& path, std::initializer_list<std::string_view> pieces);
    bool Add(const WString& path, Buffer& content);

    /// For files that the rest can do without: when the function fails, those that it has added are dropped.
    bool Attempt(const std::function<bool()>& add);

    /// For a file that stays as it is, but that those being written refer to.
    void Reserve(const WString& path);

    /// Whether the path has been neither added nor reserved, in any letter case.
    bool IsFree(const WString& path) const;

    /// The same for a file beside `owner`, which is to name it. One that exists is free only when the old version of
    /// the owner names it: else it is somebody else's.
    bool IsFree(const WString& path, const WString& owner);

    /// Whether the caller has chosen the name: it is the target's, perhaps with a number.
    bool IsOfTarget(const WString& path) const;

    /// In the order of `Add`: the file that names the others should come last. When one cannot take its place, the old
    /// ones are put back.
    bool Commit();

private:
    std::vector<std::unique_ptr<Platform::FileReplacement>> files;
    std::set<std::u16string> taken;                           // real paths in lower case
    std::map<std::u16string, std::shared_ptr<Buffer>> owners; // their old versions
    WString target;
};

}
