/*
 * Registers iVec3 with Lua as iVec3Class, then defines the global iVec3 that constructs it. Debug
 * returns the components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/iVec3.h"

namespace Corvane
{

LuaObject iVec3::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z);
}

void iVec3::BindClass(lua_State* L)
{
    LuaClass<iVec3> type(L, "iVec3Class");
    type.Field("x", &iVec3::x)
        .Field("y", &iVec3::y)
        .Field("z", &iVec3::z)
        .Debug(&iVec3::Debug)
        .Meta("__tostring", AddressText<iVec3>("iVec3"));
    AddSwizzles<iVec2>(type, PAIRS);
    AddSwizzles<iVec3>(type, TRIPLES);
    AddIndex<3>(type);
    AddSums(type);

    // Numbers arrive as floats and lose their fraction toward zero: 1.9 gives 1 and -1.9 gives -1.
    // Above 16777216 a float cannot hold every integer.
    LuaGlobalOverload(
        L, "iVec3", [](float x, float y, float z) { return iVec3(Truncate(x), Truncate(y), Truncate(z)); },
        [](const iVec2& v) { return iVec3(v.x, v.y, 0); });
}

}
