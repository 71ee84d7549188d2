#include "Files/FileTransaction.h"

#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Platform/FileSystem.h"

#include <utility>

namespace Corvane
{

FileTransaction::FileTransaction() = default;
FileTransaction::~FileTransaction() = default;

bool FileTransaction::Add(const WString& path, std::initializer_list<std::string_view> pieces)
{
    auto file = std::make_unique<Platform::FileReplacement>(Core::GetPathToWrite(path));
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

bool FileTransaction::Commit()
{
    const auto staged = std::exchange(files, {});
    size_t done = 0;
    while (done < staged.size() && staged[done]->CommitRevocably()) done++;
    if (done == staged.size()) return true;
    while (done > 0) staged[--done]->Revoke();
    return false;
}

}
