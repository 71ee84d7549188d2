#pragma once

#include "Math/Scalar.h"
#include "Scripting/Binding/LuaBind.h"

/// What the script registrations of the math types share.
namespace Corvane
{

/// "Vec2: 0x55d0c8e3a2f8": tells values apart without showing them.
template<class T>
LuaForm AddressText(const char* name)
{
    const auto call = [](lua_State* L, const LuaForm& form)
    {
        const auto address = reinterpret_cast<uintptr_t>(&LuaConvert<T>::Get(L, 1));
        return LuaConvert<String>::Push(L, String(form.GetTarget<const char*>()) + ": " + Hex(address));
    };
    return LuaForm(call, LuaInvoke<String, T>::GetParameters(), 1, name);
}

/// The components that a name such as "zx" or "bgr" picks.
struct Swizzle
{
    int8_t count = 0, indices[3] = {};

    Swizzle() = default;
    explicit Swizzle(const char* name)
    {
        constexpr std::string_view letters = "xrygzb";
        for (; name[count]; ++count) indices[count] = static_cast<int8_t>(letters.find(name[count]) / 2);
    }
};

inline constexpr std::initializer_list<const char*> PAIRS = { "xy", "xz", "yx", "yz", "zx", "zy" };
inline constexpr std::initializer_list<const char*> COLOR_PAIRS = { "rg", "rb", "gr", "gb", "br", "bg" };
inline constexpr std::initializer_list<const char*> TRIPLES = { "xyz", "xzy", "yxz", "yzx", "zxy", "zyx" };
inline constexpr std::initializer_list<const char*> COLOR_TRIPLES = { "rgb", "rbg", "grb", "gbr", "brg", "bgr" };

/// Properties that read and write some components of a V as a smaller or reordered vector, a W.
template<class W, class V>
void AddSwizzles(LuaClass<V>& type, std::initializer_list<const char*> names)
{
    const auto get = [](lua_State* L, const LuaForm& form)
    {
        const auto swizzle = form.GetTarget<Swizzle>();
        const V& vector = LuaConvert<V>::Get(L, 1);
        W picked;
        for (int n = 0; n < swizzle.count; ++n) picked[n] = vector[swizzle.indices[n]];
        return LuaConvert<W>::Push(L, picked);
    };
    const auto set = [](lua_State* L, const LuaForm& form)
    {
        const auto swizzle = form.GetTarget<Swizzle>();
        V& vector = LuaConvert<V>::Get(L, 1);
        const W value = LuaConvert<W>::Get(L, 2); // a copy: it may be the vector itself
        for (int n = 0; n < swizzle.count; ++n) vector[swizzle.indices[n]] = value[n];
        return 0;
    };
    for (const char* name : names)
        type.Property(name, LuaForm(get, LuaInvoke<W, V>::GetParameters(), 1, Swizzle(name)),
                      LuaForm(set, LuaInvoke<void, V, W>::GetParameters(), 2, Swizzle(name)));
}

/// Operators that take a value of the same type on the right.
template<class V>
void AddSums(LuaClass<V>& type)
{
    type.Meta("__unm", [](const V& a) { return -a; })
        .Meta("__add", [](const V& a, const V& b) { return a + b; })
        .Meta("__sub", [](const V& a, const V& b) { return a - b; });
}

/// Operators that also take a number, of single precision, for all components. Types differ in how they divide by it.
template<class V>
void AddArithmetic(LuaClass<V>& type, V (*divide)(const V& vector, float divisor))
{
    type.Meta("__unm", [](const V& a) { return -a; })
        .Meta(
            "__add", [](const V& a, const V& b) { return a + b; }, [](const V& a, float s) { return a + V(s); })
        .Meta(
            "__sub", [](const V& a, const V& b) { return a - b; }, [](const V& a, float s) { return a - V(s); })
        .Meta(
            "__mul", [](const V& a, const V& b) { return a * b; }, [](const V& a, float s) { return a * V(s); })
        .Meta(
            "__div", [](const V& a, const V& b) { return a / b; }, divide);
}

/// Integer keys for vectors, from 0 to below count.
template<int count, class V>
void AddIndex(LuaClass<V>& type)
{
    static constexpr auto check = [](int index)
    {
        if (index < 0 || index >= count) IndexError();
        return index;
    };
    type.Index([](const V& vector, int index) { return vector[check(index)]; },
               [](V& vector, int index, Scalar<V> value) { vector[check(index)] = value; });
}

/// Integer keys for matrices: a row by its number. A number written goes to every component of the row.
template<int rows, class M>
void AddRows(LuaClass<M>& type)
{
    using V = decltype(M::i);
    type.Index([](const M& matrix, unsigned row) { return row < rows ? matrix[static_cast<int>(row)] : V(); },
               [](M& matrix, unsigned row, float value)
               {
                   if (row < rows) matrix[static_cast<int>(row)] = V(value);
               });
}

/// The rows of a matrix under the keys 0, 1, 2, ...
template<class V>
LuaObject RowTable(lua_State* L, std::initializer_list<V> rows)
{
    lua_newtable(L);
    lua_Integer key = 0;
    for (const V& row : rows)
    {
        LuaConvert<V>::Push(L, row);
        lua_rawseti(L, -2, key++);
    }
    LuaObject table(L, -1);
    lua_pop(L, 1);
    return table;
}

}
