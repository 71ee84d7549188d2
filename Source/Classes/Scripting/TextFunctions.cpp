#include "Scripting/Bindings.h"

#include "Scripting/Binding/LuaBind.h"

#include <cmath>

namespace Corvane
{

/// Text functions see the characters of a wide text: positions count its units from 0.
void BindTextFunctions(lua_State* L)
{
    LuaGlobalOverload(L, "Len", &WString::GetSize);
    LuaGlobalOverload(L, "Left", &WString::Left);
    LuaGlobalOverload(L, "Right", &WString::Right);
    LuaGlobalOverload(L, "Mid", &WString::Mid);
    LuaGlobalOverload(L, "Find", [](const WString& text, const WString& what) { return text.Find(what); });
    LuaGlobalOverload(L, "StartsWith", &WString::StartsWith);
    LuaGlobalOverload(L, "Match", &WString::Match);
    LuaGlobalOverload(L, "Replace", &WString::Replace);
    LuaGlobalOverload(L, "Split", &WString::Split);
    LuaGlobalOverload(L, "Lower", &WString::Lower);
    LuaGlobalOverload(L, "Upper", &WString::Upper);
    LuaGlobalOverload(L, "Trim", &WString::Trim);
    LuaGlobalOverload(L, "Xor", &WString::Xor);

    // These work on the bytes.
    LuaGlobalOverload(L, "Chr", [](int code) { return std::string(1, static_cast<char>(code)); });
    LuaGlobalOverload(L, "Asc",
                      [](const std::string& text) { return text.empty() ? 0 : static_cast<unsigned char>(text[0]); });
    LuaGlobalOverload(L, "Dec", &Dec);
    LuaGlobalOverload(L, "Hex",
                      [](double number, lua_State* state) // the state tells integers that no double can hold
                      {
                          if (!lua_isinteger(state, 1)) lua_pushnumber(state, std::trunc(number));
                          return Hex(LuaToWhole<uint64_t>(state, lua_isinteger(state, 1) ? 1 : -1));
                      });
}

}
