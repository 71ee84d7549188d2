/*
 * Loads shared libraries and finds symbols in them. `Open` tries one or two file names in turn,
 * keeps the first that loads, and otherwise leaves the most useful message in `error`.
 */
#include "Platform/Library.h"

#include "Platform/FileSystem.h"
#include "Platform/Linux/Utf.h"

#include <dlfcn.h>
#include <link.h>

#include <cstring>
#include <filesystem>
#include <utility>
#include <vector>

namespace Corvane::Platform
{

namespace
{

constexpr char ENDING[] = ".so";

std::vector<std::filesystem::path> GetCandidates(const std::filesystem::path& path)
{
    const std::string ending = path.extension().string();
    std::filesystem::path own = path;
    own.replace_extension(ENDING);
    // "mixer" becomes "mixer.so"; "mixer.dll" is tried as it is, then as "mixer.so"; "mixer.so.1"
    // stays alone.
    if (ending.empty()) return { own };
    if (ending == ".dll" || ending == ".DLL" || ending == ".dylib") return { path, own };
    return { path };
}

/// Whether a file lacks what its headers name, after a copy that broke off. The system would map that all the same, and
/// crash.
bool IsCutOff(const std::filesystem::path& path)
{
    const File file(path, File::READ);
    ElfW(Ehdr) header;
    if (!file || file.Read(&header, sizeof header, 0) != sizeof header) return false;
    if (std::memcmp(header.e_ident, ELFMAG "\2", SELFMAG + 1) != 0) return false; // the system says what is wrong
    for (int i = 0; i < header.e_phnum; ++i)
    {
        ElfW(Phdr) part;
        if (file.Read(&part, sizeof part, header.e_phoff + i * sizeof part) != sizeof part) return true;
        // A part at 4096 with 8192 bytes ends at 12288, so a file of 10000 bytes is cut off.
        if (part.p_type == PT_LOAD && part.p_offset + part.p_filesz > file.GetSize()) return true;
    }
    return false;
}

}

Library::Library(Library&& other) noexcept : handle(std::exchange(other.handle, nullptr)), error(std::move(other.error))
{
}

Library& Library::operator=(Library&& other) noexcept
{
    // The library held so far is not closed here but passes to `other`.
    std::swap(handle, other.handle);
    std::swap(error, other.error);
    return *this;
}

bool Library::Open(Text path)
{
    Close();
    error.clear();
    for (const std::filesystem::path& candidate : GetCandidates(ToUtf8(path)))
    {
        const bool cutoff = IsCutOff(candidate);
        // Missing symbols make this call fail, not a later one in the middle of work.
        handle = cutoff ? nullptr : dlopen(candidate.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (handle)
        {
            error.clear();
            return true;
        }
        const char* const reason = cutoff ? "the file is cut off" : dlerror();
        std::error_code ignored;
        // The first message stays unless a later candidate exists: why a present file failed says
        // more than that another is missing.
        if (error.empty() || std::filesystem::exists(candidate, ignored)) error = reason ? reason : "";
    }
    return false;
}

void Library::Close()
{
    if (handle) dlclose(std::exchange(handle, nullptr));
}

void* Library::Find(const char* name) const
{
    return handle ? dlsym(handle, name) : nullptr;
}

}
