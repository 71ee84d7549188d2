/*
 * Connects bones to Lua and to the bookkeeping of held objects. BindClass registers the fields and
 * methods that scripts may use, Debug puts a bone's state in a table, and ListHoldings names the
 * objects that it keeps alive.
 */
#include "Models/Animation/Bone.h"

#include "Core/Holdings.h"
#include "Models/Animation/Sequence.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Bone::Debug(lua_State* L) const
{
    LuaTable kidlist(L), animationlist(L);
    for (const auto& kid : kids) kidlist.Add(kid);
    for (const auto& sequence : animations) animationlist.Add(sequence);
    return LuaTable(L, Object::Debug(L))
        .Set("matrix", matrix)
        .Set("position", position)
        .Set("rotation", GetRotation())
        .Set("quaternion", quaternion)
        .Set("scale", scale)
        .Set("kids", kidlist)
        .Set("id", id)
        .Set("animations", animationlist);
}

void Bone::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    // The parent, the skeleton and the attachments are weak pointers, hence not listed.
    holdings.Add(kids, storedobject, animations);
}

void Bone::BindClass(lua_State* L)
{
    // These pick one C++ overload by its argument types, since a bare &Bone::SetPosition would be
    // ambiguous. A member pointer carries no default arguments, so LuaDefaults states them again:
    // AlignToVector with just a vector gets axis 2, rate 1 and roll 0.
    constexpr auto& numbers = LuaAs<float, float, float, bool>;
    constexpr auto& vector = LuaAs<const Vec3&, bool>;
    LuaClass<Bone, Object>(L, "BoneClass")
        .Field("name", &Bone::name)
        .ReadField("id", &Bone::id)
        .ReadField("kids", &Bone::kids)
        .Overload("SetPosition", LuaDefaults(numbers(&Bone::SetPosition), false),
                  LuaDefaults(vector(&Bone::SetPosition), false))
        .Overload("SetRotation", LuaDefaults(numbers(&Bone::SetRotation), false),
                  LuaDefaults(vector(&Bone::SetRotation), false))
        .Method("SetScale", &Bone::SetScale)
        .Overload("GetPosition", LuaDefaults(&Bone::GetPosition, false))
        .Overload("GetRotation", LuaDefaults(&Bone::GetRotation, false))
        .Method("GetScale", &Bone::GetScale)
        .Overload("Turn", LuaDefaults(numbers(&Bone::Turn), false), LuaDefaults(vector(&Bone::Turn), false))
        .Overload("AlignToVector", LuaDefaults(LuaAs<const Vec3&, int, float, float>(&Bone::AlignToVector), 2, 1, 0),
                  LuaDefaults(LuaAs<float, float, float, int, float, float>(&Bone::AlignToVector), 2, 1, 0));
}

}
