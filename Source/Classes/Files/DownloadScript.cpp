/*
 * Makes downloads available to Lua scripts, as global functions and as a class whose objects a
 * script polls for status and progress.
 */
#include "Files/Download.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void AsyncDownloadFileInfo::BindClass(lua_State* L)
{
    // Scripts cannot construct an object themselves, and `AsyncDownloadFile` hands them one. The
    // two paths can be read but not assigned.
    LuaClass<AsyncDownloadFileInfo, Object>(L, "AsyncDownloadFileInfoClass")
        .Remove("new")
        .Overload("GetStatus", &AsyncDownloadFileInfo::GetStatus)
        .Overload("GetProgress", &AsyncDownloadFileInfo::GetProgress)
        .ReadField("localpath", &AsyncDownloadFileInfo::localpath)
        .ReadField("remotepath", &AsyncDownloadFileInfo::remotepath);
    LuaConstants(L, { { "DOWNLOAD_FAILED", DOWNLOAD_FAILED },
                      { "DOWNLOAD_INPROGRESS", DOWNLOAD_INPROGRESS },
                      { "DOWNLOAD_FINISHED", DOWNLOAD_FINISHED } });
}

void BindDownloads(lua_State* L)
{
    // The lambda leaves out the progress callback, which is a plain function pointer.
    LuaGlobalOverload(L, "DownloadFile",
                      [](const WString& address, const WString& path) { return DownloadFile(address, path); });
    LuaGlobalOverload(L, "FetchUrl", [](const String& address) { return FetchUrl(address); });
    // Both spellings call the same function.
    for (const char* name : { "AsyncDownloadFile", "ASyncDownloadFile" })
        LuaGlobalOverload(L, name, &AsyncDownloadFile);
}

}
