#include "Platform/Library.h"
#include "Platform/Linux/Utf.h"

#include <dlfcn.h>

#include <filesystem>
#include <utility>
#include <vector>

namespace Corvane::Platform
{

namespace
{

constexpr char Ending[] = ".so";

std::vector<std::filesystem::path> GetCandidates(const std::filesystem::path& path)
{
    const std::string ending = path.extension().string();
    std::filesystem::path own = path;
    own.replace_extension(Ending);
    if (ending.empty()) return { own };
    if (ending == ".dll" || ending == ".DLL" || ending == ".dylib") return { path, own };
    return { path };
}

}

Library::Library(Library&& other) noexcept : handle(std::exchange(other.handle, nullptr)), error(std::move(other.error))
{
}

Library& Library::operator=(Library&& other) noexcept
{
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
        handle = dlopen(candidate.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (handle)
        {
            error.clear();
            return true;
        }
        const char* const reason = dlerror();
        std::error_code ignored;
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
