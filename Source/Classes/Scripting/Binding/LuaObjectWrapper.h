#pragma once

#include "Core/Object.h"

namespace Corvane
{

/// Any script value on its way through code that hands on an extra `Object`.
///
///     LoadMap(world, path, flags, LuaObjectWrapper::Wrap(value));
///     CallLuaFunction(start, { self, LuaObjectWrapper::Unwrap(L, extra) });
class LuaObjectWrapper : public Object
{
public:
    explicit LuaObjectWrapper(LuaObject value) : value(std::move(value)) {}

    /// Empty for nil.
    static std::shared_ptr<Object> Wrap(LuaObject value);

    /// For a member that scripts set: circles that no script value is part of would stay for ever.
    static std::shared_ptr<Object> Wrap(const std::shared_ptr<Object>& object);

    /// The value that was wrapped; any other object as itself, none as nil.
    static LuaObject Unwrap(lua_State* L, const std::shared_ptr<Object>& object);

    void ListHoldings(Holdings& holdings) const override;

    const LuaObject value;
};

}
