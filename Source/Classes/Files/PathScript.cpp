#include "Files/Path.h"

#include "Files/Buffer.h"
#include "Files/Process.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void BindPaths(lua_State* L)
{
    LuaGlobalOverload(L, "CurrentDir", &CurrentDir);
    LuaGlobalOverload(L, "ChangeDir", &ChangeDir);
    LuaGlobalOverload(L, "AppDir", &AppDir);
    LuaGlobalOverload(L, "AppPath", &AppPath);
    LuaGlobalOverload(L, "RealPath", &RealPath);
    LuaGlobalOverload(L, "CasedPath", &CasedPath);
    LuaGlobalOverload(L, "RelativePath", LuaDefaults(&RelativePath, ""));
    LuaGlobalOverload(L, "StripDir", LuaAs<const WString&>(&StripDir));
    LuaGlobalOverload(L, "StripExt", LuaAs<const WString&>(&StripExt));
    LuaGlobalOverload(L, "StripAll", LuaAs<const WString&>(&StripAll));
    LuaGlobalOverload(L, "ExtractDir", LuaAs<const std::string&>(&ExtractDir));
    LuaGlobalOverload(L, "ExtractExt", LuaAs<const WString&>(&ExtractExt));
    LuaGlobalOverload(L, "GetPath", &GetPath);
    LuaConstants(L, { { "PATH_DESKTOP", PATH_DESKTOP },
                      { "PATH_DOCUMENTS", PATH_DOCUMENTS },
                      { "PATH_PROGRAMDATA", PATH_PROGRAMDATA } });

    LuaGlobalOverload(L, "FileType", LuaDefaults(&FileType, 1),
                      [](const WString& path, bool packages) { return FileType(path, packages); });
    LuaGlobalOverload(L, "FileTime", [](const WString& path) { return FileTime(path); });
    LuaGlobalOverload(L, "FileHidden", &FileHidden);
    LuaGlobalOverload(L, "HideFile", &HideFile);
    LuaGlobalOverload(L, "ShowFile", &ShowFile);
    LuaGlobalOverload(L, "CreateFile", &CreateFile);
    LuaGlobalOverload(L, "DeleteFile", &DeleteFile);
    LuaGlobalOverload(L, "RenameFile", &RenameFile);
    LuaGlobalOverload(L, "CreateDir", LuaDefaults(&CreateDir, false));
    LuaGlobalOverload(L, "DeleteDir", [](const WString& path) { return DeleteDir(path); });
    LuaGlobalOverload(L, "CopyDir", LuaDefaults(&CopyDir, false));
    LuaGlobalOverload(L, "CopyFile",
                      [](const WString& from, const WString& to)
                      {
                          const ScriptReadScope scope;
                          return CopyFile(from, to);
                      });
    LuaGlobalOverload(L, "LoadString",
                      [](const WString& path)
                      {
                          const ScriptReadScope scope;
                          return LoadString(path);
                      });
    LuaGlobalOverload(L, "OpenDir", &OpenDir);
    LuaGlobalOverload(L, "RunFile", LuaDefaults(LuaAs<const WString&, const WString&>(&RunFile), ""),
                      [](const WString& path, bool flag) { return RunFile(path, WString(flag)); });
}

}
