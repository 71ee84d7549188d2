/*
 * Gives Lua access to what assets have in common, with defaults for the flags that a script leaves
 * out. It also adds the path to the debug table and the extra object to the holdings.
 */
#include "Core/Asset.h"

#include "Core/Holdings.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/Binding/LuaObjectWrapper.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

LuaObject Asset::Debug(lua_State* L) const
{
    return LuaTable(L, Object::Debug(L)).Set("path", path);
}

void Asset::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(extra);
}

// The path can only be read as a property; changing it goes through SetPath, which keeps the cache
// entry in step. The extra value is wrapped when stored and unwrapped when read, so a script gets
// back what it put in.
void Asset::BindClass(lua_State* L)
{
    LuaClass<Asset, Object>(L, "AssetClass")
        .Property("path", [](const Asset& asset) { return asset.path; })
        .Property(
            "name", [](const Asset& asset) { return asset.name; },
            [](Asset& asset, const WString& name) { asset.name = name; })
        .Property(
            "extra", [](const Asset& asset) { return LuaObjectWrapper::Unwrap(GetLuaState(), asset.extra); },
            [](Asset& asset, const std::shared_ptr<Object>& extra) { asset.extra = LuaObjectWrapper::Wrap(extra); })
        .Property(
            "properties",
            [](Asset& asset)
            {
                if (asset.properties.IsNil()) asset.properties = quillmere::table(); // or what is written would be lost
                return asset.properties;
            },
            [](Asset& asset, const quillmere::table& properties) { asset.properties = properties; })
        .Overload("Reload", LuaDefaults(&Asset::Reload, LOAD_DEFAULT))
        .Overload("SetPath", LuaDefaults(&Asset::SetPath, ""))
        .Method("Copy", &Asset::Copy)
        .Overload("Save", LuaDefaults(&Asset::Save, SAVE_DEFAULT));
    // A global function, since there is no asset yet to call it on.
    LuaGlobal(L, "FindCachedAsset", &FindCachedAsset);
}

}
