#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

#include <cstdio>

using namespace Corvane;

/// The global table `arg`: the script at 0, its arguments from 1 on, the program below 0.
static void SetArguments(int count, char** arguments)
{
    lua_State* L = GetLuaState();
    lua_createtable(L, count, 0);
    for (int i = 0; i < count; ++i)
    {
        lua_pushstring(L, arguments[i]);
        lua_rawseti(L, -2, i - 1);
    }
    lua_setglobal(L, "arg");
}

int main(int count, char** arguments)
{
    const WString path = count > 1 ? arguments[1] : "";
    const WString extension = ExtractExt(path).Lower();
    if (extension != u"lua" && extension != u"luac")
    {
        fputs("Usage: CorvaneScript FILE.lua [ARGUMENTS]\n", stderr);
        return 1;
    }
    GameEngine::Get(); // on this thread: it becomes the one that runs scripts
    SetArguments(count, arguments);
    const bool found = RunScript(path);
    Core::CloseVirtualMachine();
    EndProcess(found ? 0 : 1);
}
