/*
 * Stages a group of files and puts them in place together. `Add` writes and closes each
 * replacement, `Commit` then swaps them in one after another and takes the finished swaps back if
 * one fails. Every added or reserved name is kept as a real path in lower case, which the `IsFree`
 * checks consult before a new name is chosen.
 */
#include "Files/FileTransaction.h"

#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Platform/FileSystem.h"

#include <algorithm>
#include <utility>

namespace Corvane
{

FileTransaction::FileTransaction(const WString& target) : target(RealPath(target)) {}
// Defined here because the header only declares `FileReplacement`, whose full type is needed to
// destroy the list.
FileTransaction::FileTransaction(FileTransaction&&) = default;
FileTransaction& FileTransaction::operator=(FileTransaction&&) = default;
FileTransaction::~FileTransaction() = default;

bool FileTransaction::Reaches(const WString& path) const
{
    // The slash at the end keeps "/data/cars2/" from passing as part of "/data/cars/".
    const std::string place = Platform::FindPlace(ExtractDir(Core::GetPathToWrite(path))) + "/";
    const auto covers = [&](const WString& folder)
    {
        const std::string root = Platform::FindPlace(Core::GetDiskPath(folder));
        return !root.empty() && place.starts_with(root.ends_with('/') ? root : root + '/');
    };
    return covers(CurrentDir()) || (!target.empty() && covers(ExtractDir(target)));
}

bool FileTransaction::Add(const WString& path, std::initializer_list<std::string_view> pieces)
{
    using Platform::FileReplacement;
    const auto links = RealPath(path) == target ? FileReplacement::FOLLOW : FileReplacement::REPLACE;
    auto file = std::make_unique<FileReplacement>(Core::GetPathToWrite(path), links);
    for (const std::string_view piece : pieces)
        if (!file->Write(piece.data(), piece.size())) return false;
    if (!file->Close()) return false; // a save may have more files than a process can keep open
    files.push_back(std::move(file));
    Reserve(path);
    return true;
}

bool FileTransaction::Add(const WString& path, Buffer& content)
{
    return Add(path, { std::string_view(content.Data(), content.GetSize()) });
}

bool FileTransaction::Attempt(const std::function<bool()>& add)
{
    const size_t earlier = files.size();
    if (add()) return true;
    // Destroys the replacements added since, uncommitted; earlier ones stay.
    files.resize(earlier);
    return false;
}

void FileTransaction::Reserve(const WString& path)
{
    taken.insert(RealPath(path).Lower());
}

bool FileTransaction::IsFree(const WString& path) const
{
    return !taken.contains(RealPath(path).Lower());
}

bool FileTransaction::IsFree(const WString& path, const WString& owner)
{
    if (!IsFree(path)) return false;
    if (FileType(path, 0) == 0) return true;
    // The owner is read once and kept, even when there is nothing to load, so later calls compare
    // with the same old version.
    const auto [entry, isnew] = owners.try_emplace(owner);
    if (isnew && FileType(owner, 0) == 1) entry->second = LoadBuffer(owner);
    if (!entry->second) return false;
    const char *const first = entry->second->Data(), *const last = first + entry->second->GetSize();
    const auto names = [&](const WString& file)
    {
        // In "../a.png" the search for "./a.png" hits at the second dot; the dot before it gives
        // that away, and the search goes on. A hit at the very start has no byte before it to look
        // at.
        const std::string name = "./" + file.ToUtf8();
        const std::boyer_moore_horspool_searcher searcher(name.begin(), name.end());
        const char* place = std::search(first, last, searcher);
        while (place != first && place != last && place[-1] == '.') place = std::search(place + 1, last, searcher);
        return place != last; // and not "../", which is another folder's
    };
    const WString file = StripDir(path);
    return names(file) || names(file.Replace(u"\"", u"\\\"")); // as JSON has it
}

bool FileTransaction::IsOfTarget(const WString& path) const
{
    // For the target "car.gltf", "car.bin" and "car12.png" belong to it, but "car_1.png" does not.
    const WString name = StripExt(RealPath(path)), stem = StripExt(target);
    return name.starts_with(stem) && name.find_first_not_of(u"0123456789", stem.size()) == name.npos;
}

bool FileTransaction::Commit()
{
    // Leaves the transaction empty whatever the outcome. If the third of three files fails, the
    // second is revoked and then the first; the replacements are destroyed on return.
    const auto staged = std::exchange(files, {});
    size_t done = 0;
    while (done < staged.size() && staged[done]->CommitRevocably()) done++;
    if (done == staged.size()) return true;
    while (done > 0) staged[--done]->Revoke();
    return false;
}

}
