/*
 * Registers the number and angle functions as Lua globals. Many work in double, and some are
 * written out here because Math.h offers them just for float. Where a name is overloaded, `LuaAs`
 * picks one form by its argument types. The trigonometric functions speak degrees to scripts and
 * convert around the standard calls, which need radians.
 */
#include "Math/Math.h"
#include "Math/RotationFunctions.h"
#include "Scripting/Binding/LuaBind.h"

#include <algorithm>

namespace Corvane
{

namespace
{

constexpr double radians = Rotation::radians<double>, degrees = Rotation::degrees<double>;

void BindNumbers(lua_State* L)
{
    LuaGlobal(L, "Abs", [](float x) { return std::abs(x); });
    // The Ceil of Math.h takes a float, which cannot hold 16777217; staying in double keeps such
    // integers, and Round then yields an int64_t.
    LuaGlobal(L, "Ceil", [](double x) { return Round(std::ceil(x)); });
    LuaGlobal(L, "Floor", [](double x) { return Round(std::floor(x)); });
    LuaGlobal(L, "Round", LuaAs<double>(&Round));
    LuaGlobal(L, "Sign", &Sign);
    LuaGlobal(L, "Min", [](double a, double b) { return std::min(a, b); });
    LuaGlobal(L, "Max", [](double a, double b) { return std::max(a, b); });
    // The upper limit is applied last, so it wins when the limits are crossed: Clamp(5, 10, 3) is
    // 3.
    LuaGlobal(L, "Clamp", [](double x, double low, double high) { return std::min(std::max(x, low), high); });
    LuaGlobal(L, "Mod", LuaAs<double, double>(&Mod));
    LuaGlobal(L, "Pow2", &Pow2);
    LuaGlobal(L, "MoveTowards", LuaAs<double, double, double>(&MoveTowards));
    LuaGlobal(L, "CurveValue", LuaAs<double, double, double>(&CurveValue));
    LuaGlobalOverload(L, "Mix", &Mix<double>, &Mix<Vec2>, &Mix<Vec3>, &Mix<Vec4>, &Mix<dVec2>, &Mix<dVec3>,
                      &Mix<dVec4>);
    LuaGlobalOverload(L, "Random", LuaDefaults(LuaAs<float>(&Random), 1), LuaAs<float, float>(&Random));
    LuaGlobal(L, "Seed", &Seed);
}

void BindAngles(lua_State* L)
{
    LuaGlobal(L, "Radians", [](double angle) { return angle * radians; });
    LuaGlobal(L, "Degrees", [](double angle) { return angle * degrees; });
    LuaGlobal(L, "Sin", [](double angle) { return std::sin(angle * radians); });
    LuaGlobal(L, "Cos", [](double angle) { return std::cos(angle * radians); });
    LuaGlobal(L, "Tan", [](double angle) { return std::tan(angle * radians); });
    LuaGlobal(L, "ASin", [](double x) { return std::asin(x) * degrees; });
    LuaGlobal(L, "ACos", [](double x) { return std::acos(x) * degrees; });
    // The two-argument form takes y first and respects the quadrant: ATan(1, -1) is 135, while
    // ATan(-1) is -45.
    LuaGlobalOverload(
        L, "ATan", [](double x) { return std::atan(x) * degrees; },
        [](double y, double x) { return std::atan2(y, x) * degrees; });
    LuaGlobal(L, "DeltaAngle", LuaAs<float, float>(&DeltaAngle));
    LuaGlobal(L, "MoveAngle", &MoveAngle);
    LuaGlobal(L, "MixAngle", LuaAs<double, double, double>(&MixAngle));
    // The double form turns a toward b and the float form b toward a, so choosing float here would
    // reverse the turn for scripts.
    LuaGlobal(L, "CurveAngle", LuaAs<double, double, double>(&CurveAngle));
}

}

void BindMathFunctions(lua_State* L)
{
    BindNumbers(L);
    BindAngles(L);
}

}
