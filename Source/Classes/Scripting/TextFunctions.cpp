#include "Scripting/Bindings.h"

#include "Scripting/Binding/LuaBind.h"

#include <cmath>

namespace Corvane
{

/// Scripts walk through long texts letter by letter, so the last one is not converted each time.
static const WString& Widen(std::string text)
{
    static thread_local std::string last;
    static thread_local WString wide;
    if (text == last) return wide;
    wide = WString(text);
    last = std::move(text);
    return wide;
}

/// Text functions see the characters of a wide text: positions count its units from 0.
void BindTextFunctions(lua_State* L)
{
    LuaGlobalOverload(L, "Len", [](std::string text) { return Widen(std::move(text)).GetSize(); });
    LuaGlobalOverload(L, "Left", [](std::string text, int count) { return Widen(std::move(text)).Left(count); });
    LuaGlobalOverload(L, "Right", [](std::string text, int count) { return Widen(std::move(text)).Right(count); });
    LuaGlobalOverload(L, "Mid",
                      [](std::string text, int start, int count) { return Widen(std::move(text)).Mid(start, count); });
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
