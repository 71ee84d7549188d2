#pragma once

#include "Files/Stream.h"
#include "Platform/FileSystem.h"

#include <vector>

/// Finds what a path stands for. Used by the functions of Path.h and Stream.h.
namespace Corvane::Core
{

/// The path for the system's functions, in UTF-8. Parts that exist only in another letter case are spelt as on disk,
/// the rest as given: good for reading and for writing. Empty for the empty path and for web addresses.
std::string GetDiskPath(const WString& path);
std::string GetPathToWrite(const WString& path); ///< the same for a file that is about to be written

/// Tells of a file or folder that was made under exactly this path, other than through `GetPathToWrite`.
void NoteSpelling(const std::string& path);
uint64_t CountNewNames(); ///< of all files and folders that the engine has made

/// The same for all names that differ only in the case of A to Z. Names that are no UTF-8 read as they do in a WString.
std::string FoldName(const std::string& name);

/// What `ReadFile` opens: a file on disk, or a stream on an entry of a package. Neither when there is nothing.
struct FoundFile
{
    Platform::File file;
    std::shared_ptr<BufferStream> entry;
    bool inplace = false; // it lies where its path says: in no overlay folder, other spelling or web cache
};

FoundFile OpenForReading(const WString& path, int flags);

/// A stream with a buffer of its own over an open file.
std::shared_ptr<Stream> CreateFileStream(Platform::File file, const WString& path, bool writable);

// The web cache keeps the document of an address in a file.
std::string GetWebCachePath(const WString& address);
std::string FetchIntoWebCache(const WString& address); ///< asks the server only when it is missing; empty on failure

}
