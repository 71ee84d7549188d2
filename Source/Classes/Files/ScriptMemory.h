#pragma once

#include "Scripting/Binding/LuaConvert.h"

#include <cstdint>

namespace Corvane
{

/// Memory that a script names by a pointer. The bytes of a full userdata are known by their number and checked; those
/// of a light userdata are the script's word.
struct ScriptMemory
{
    /// Throws a `LuaError` when the value at the index is no pointer to so many bytes behind the offset.
    ScriptMemory(lua_State* L, int index, int64_t offset, int64_t size);

    char* data;
    std::shared_ptr<Object> owner; // keeps a full userdata alive
};

}
