#pragma once

#include "Core/WString.h"

#include <vector>

/// Paths, and what can be done with files and folders as a whole.
///
/// "/" separates, "\" is accepted, relative paths start at `CurrentDir`. A name that differs from the disk only in the
/// case of A to Z is found, the exact one first; this holds for writing too:
///
///     if (FileType(u"Maps\\START.map") == 1) CopyFile(u"maps/start.map", u"Backup/start.map");
namespace Corvane
{

WString CurrentDir();                ///< no slash at the end
bool ChangeDir(const WString& path); ///< a web address becomes the base of relative paths until the next change
WString AppDir();                    ///< folder of the running program
WString AppPath();

WString RealPath(const WString& path);  ///< absolute, "." and ".." resolved; web addresses come back unchanged
WString CasedPath(const WString& path); ///< as spelt on disk or in a loaded package; empty when it exists nowhere

/// What follows the base folder, which is the current one when empty. Outside of it: the real path.
WString RelativePath(const WString& path, const WString& base = WString());

WString AssetKey(const WString& path); ///< under which the asset cache knows a file
bool IsUrl(const WString& path);

/// In quotes, for messages. A web address ends before its query, which may hold a token.
WString QuotePath(const WString& path);

/// Full path of a file of this name anywhere below the base folder, which is the current one when empty.
WString FindFile(const WString& name, const WString& base = WString());

/// A file of the engine's own, such as a shader: as given when it exists there, else below `AppDir` when it does.
WString FindEngineFile(const WString& path);
WString NameEngineFile(const WString& path); ///< by which it is found on any machine; else the relative path

WString ExtractDir(const WString& path); ///< "a/b.c" gives "a"
WString ExtractExt(const WString& path); ///< "c"
WString StripDir(const WString& path);   ///< "b.c"
WString StripExt(const WString& path);   ///< "a/b"
WString StripAll(const WString& path);   ///< "b"
String ExtractDir(const std::string& path);
String ExtractExt(const std::string& path);
String StripDir(const std::string& path);
String StripExt(const std::string& path);
String StripAll(const std::string& path);

enum SpecialPath : int32_t
{
    PATH_DESKTOP = 0,
    PATH_DOCUMENTS = 1,
    PATH_PROGRAMDATA = 2,
};

WString GetPath(int kind); ///< one of the user's folders; created when missing, no slash at the end

// The flag 1 searches the loaded packages too.
int FileType(const WString& path, int flags = 1);                 ///< 0 missing, 1 file, 2 folder
int64_t FileSize(const WString& path, bool packages = true);      ///< -1 when missing
uint64_t FileTime(const WString& path, int flags = 1);            ///< seconds since 1970 UTC, 0 when missing
std::vector<WString> LoadDir(const WString& path, int flags = 1); ///< names only, sorted without regard to case
void SetFileTime(const WString& path, uint64_t time);

bool CreateFile(const WString& path); ///< empties an existing one
bool DeleteFile(const WString& path); ///< true when no file is left
bool RenameFile(const WString& from, const WString& to);
bool CopyFile(const WString& from, const WString& to);
bool CreateDir(const WString& path, bool recursive = false);
bool DeleteDir(const WString& path, bool recursive = false);
bool CopyDir(const WString& from, const WString& to, bool recursive = false);

bool FileHidden(const WString& path); ///< by a dot in front, or by the folder's ".hidden" list
bool HideFile(const WString& path);
bool ShowFile(const WString& path);

/// The functions of this header for scripts.
void BindPaths(lua_State* L);

namespace Core
{
void SetCurrentAddress(const WString& address); ///< stands in for the current folder; an empty one ends that
}

}
