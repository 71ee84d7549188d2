#include "Files/Path.h"

#include "Files/System.h"
#include "Platform/Desktop.h"
#include "Platform/FileSystem.h"

#include <algorithm>
#include <mutex>

namespace Corvane
{

using Platform::FileInfo;

namespace
{

template<class C>
constexpr C SEPARATORS[] = { '/', '\\', 0 };

template<class C>
bool IsSeparator(C character)
{
    return character == '/' || character == '\\';
}

/// Where the file name of a path begins.
template<class C>
size_t FindName(const std::basic_string<C>& path)
{
    return path.find_last_of(SEPARATORS<C>) + 1;
}

/// Where the dot of the extension stands; the end when there is none.
template<class C>
size_t FindDot(const std::basic_string<C>& path)
{
    const size_t dot = path.rfind('.');
    return dot == path.npos || dot < FindName(path) ? path.size() : dot;
}

template<class C>
std::basic_string<C> GetDir(std::basic_string<C> path)
{
    size_t length = FindName(path);
    if (length > 1) --length; // the root keeps its slash
    path.resize(length);
    std::replace(path.begin(), path.end(), C('\\'), C('/'));
    return path;
}

template<class C>
std::basic_string<C> GetExt(const std::basic_string<C>& path)
{
    const size_t dot = FindDot(path);
    return dot == path.size() ? std::basic_string<C>() : path.substr(dot + 1);
}

/// Joins the parts of a path, without doubled slashes, "." and "..".
std::u16string Normalize(std::u16string_view path)
{
    std::u16string result;
    result.reserve(path.size());
    while (!path.empty())
    {
        const size_t length = std::min(path.find_first_of(SEPARATORS<char16_t>), path.size());
        const std::u16string_view part = path.substr(0, length);
        path.remove_prefix(std::min(length + 1, path.size()));
        if (part == u"..")
            result.resize(result.empty() ? 0 : result.rfind(u'/'));
        else if (!part.empty() && part != u".")
            (result += u'/') += part;
    }
    return result;
}

/// A web address that stands in for the current directory.
class VirtualDir
{
public:
    void Set(const WString& address)
    {
        const std::lock_guard guard(mutex);
        dir = address;
    }

    WString Get()
    {
        const std::lock_guard guard(mutex);
        return dir;
    }

private:
    std::mutex mutex;
    WString dir;
};

VirtualDir& GetVirtualDir()
{
    static auto* dir = new VirtualDir;
    return *dir;
}

/// Joins a relative path to a web address; ".." does not leave the host.
WString JoinAddress(const WString& address, const WString& path)
{
    const size_t host = address.find(u"://") + 3;
    const size_t start = std::min(address.find(u'/', host), address.size());
    return address.substr(0, start) + Normalize(address.substr(start) + u"/" + path);
}

}

WString CurrentDir()
{
    if (WString address = GetVirtualDir().Get(); !address.empty()) return address;
    const std::string path = Platform::GetCurrentFolder();
    if (path.empty()) Print(u"Warning: Failed to get current directory. Check directory permissions.");
    return path;
}

void Core::SetCurrentAddress(const WString& address)
{
    GetVirtualDir().Set(address.Left(address.GetSize() - address.ends_with(u'/')));
}

WString AppPath()
{
    return Platform::GetProgramPath();
}

WString AppDir()
{
    return ExtractDir(AppPath());
}

WString RealPath(const WString& path)
{
    if (path.empty() || IsUrl(path)) return path;
    if (IsSeparator(path[0]))
    {
        WString realpath = Normalize(path);
        return realpath.empty() ? WString(u"/") : realpath;
    }
    const WString folder = CurrentDir();
    if (folder.empty()) return path;
    return IsUrl(folder) ? JoinAddress(folder, path) : RealPath(folder + u"/" + path);
}

WString RelativePath(const WString& path, const WString& base)
{
    const WString realpath = RealPath(path);
    WString folder = base.empty() ? CurrentDir() : RealPath(base);
    if (folder.empty()) return realpath;
    if (!folder.ends_with(u'/')) folder += u"/";

    const WString start = realpath.Left(folder.GetSize());
    if (start.size() == realpath.size() || start.Lower() != folder.Lower()) return realpath;
    if (start != folder)
    {
        const FileInfo one = Platform::GetFileInfo(start.ToUtf8()), other = Platform::GetFileInfo(folder.ToUtf8());
        if (one && other && !one.IsSameFile(other)) return realpath;
    }
    return realpath.substr(folder.size());
}

bool IsUrl(const WString& path)
{
    return path.starts_with(u"http://") || path.starts_with(u"https://") || path.starts_with(u"ftp://");
}

WString QuotePath(const WString& path)
{
    return u"\"" + path.substr(0, IsUrl(path) ? path.find(u'?') : WString::npos) + u"\"";
}

WString ExtractDir(const WString& path)
{
    return GetDir<char16_t>(path);
}

WString ExtractExt(const WString& path)
{
    return GetExt<char16_t>(path);
}

WString StripDir(const WString& path)
{
    return path.substr(FindName<char16_t>(path));
}

WString StripExt(const WString& path)
{
    return path.substr(0, FindDot<char16_t>(path));
}

WString StripAll(const WString& path)
{
    return StripExt(StripDir(path));
}

String ExtractDir(const std::string& path)
{
    return GetDir(path);
}

String ExtractExt(const std::string& path)
{
    return GetExt(path);
}

String StripDir(const std::string& path)
{
    return path.substr(FindName(path));
}

String StripExt(const std::string& path)
{
    return path.substr(0, FindDot(path));
}

String StripAll(const std::string& path)
{
    return StripExt(StripDir(path));
}

}
