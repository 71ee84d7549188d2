#pragma once

#include "Scripting/Binding/LuaMachine.h"

#include <map>

namespace Corvane
{

/// All that the binding layer has given to an interpreter, read back from its tables.
///
///     const LuaCatalog catalog(GetLuaState());
///     for (const auto& [name, forms] : catalog.functions) Print(name);
///
/// It points into the interpreter and must not outlive it.
struct LuaCatalog
{
    using Functions = std::map<std::string, const LuaFormSet*>;

    /// Without what it inherits.
    struct Class
    {
        const LuaType* type;
        Functions methods, operators;
        std::map<std::string, const LuaMember*> properties;
    };

    explicit LuaCatalog(lua_State* L);

    Functions functions;
    std::map<std::string, Class> classes;
    std::map<std::string, lua_Integer> constants;
};

}
