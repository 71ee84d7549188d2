#include "Files/Process.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void FileSystemWatcher::BindClass(lua_State* L)
{
    LuaClass<FileSystemWatcher, Object>(L, "FileSystemWatcherClass");
    LuaGlobalOverload(L, "CreateFileSystemWatcher", LuaDefaults(&CreateFileSystemWatcher, true));
}

void Process::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(readstream, writestream, errorstream);
}

void Process::BindClass(lua_State* L)
{
    LuaClass<Process, Object>(L, "ProcessClass")
        .Overload("Wait", &Process::Wait)
        .Overload("Close", &Process::Close)
        .Overload("GetStatus", &Process::GetStatus)
        .Property("readstream", [](Process& process) { return std::shared_ptr<Stream>(process.readstream); })
        .Property("errorstream", [](Process& process) { return std::shared_ptr<Stream>(process.errorstream); })
        .Property("writestream", [](Process& process) { return std::shared_ptr<Stream>(process.writestream); });
    LuaGlobalOverload(L, "CreateProcess", LuaDefaults(&CreateProcess, ""));
    LuaConstants(L, { { "PROCESS_RUNNING", PROCESS_RUNNING }, { "PROCESS_FINISHED", PROCESS_FINISHED } });
}

}
