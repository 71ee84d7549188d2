/*
 * Registers the boxes as Lua globals, with defaults for the arguments that a script leaves out.
 */
#include "Files/Dialogs.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void BindDialogs(lua_State* L)
{
    LuaGlobalOverload(L, "Notify", LuaDefaults(&Notify, "", false));
    LuaGlobalOverload(L, "Confirm", LuaDefaults(&Confirm, "", false));
    LuaGlobalOverload(L, "Proceed", LuaDefaults(&Proceed, "", false));
    LuaGlobalOverload(L, "RequestDir", LuaDefaults(&RequestDir, "Open Folder", ""));
    // Scripts count filter groups from 1 and RequestFile from 0, so the default 1 becomes 0 and
    // leaves the order alone.
    LuaGlobalOverload(L, "RequestFile",
                      LuaDefaults([](const WString& title, const WString& file, const WString& filter, int number,
                                     bool save) { return RequestFile(title, file, filter, number - 1, save); },
                                  "Open File", "", "All Files:*", 1, false));
}

}
