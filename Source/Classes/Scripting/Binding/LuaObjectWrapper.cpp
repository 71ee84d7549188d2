#include "Scripting/Binding/LuaObjectWrapper.h"

#include "Core/Holdings.h"
#include "Scripting/Binding/LuaConvert.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

std::shared_ptr<Object> LuaObjectWrapper::Wrap(LuaObject value)
{
    return value ? std::make_shared<LuaObjectWrapper>(std::move(value)) : nullptr;
}

std::shared_ptr<Object> LuaObjectWrapper::Wrap(const std::shared_ptr<Object>& object)
{
    return object ? Wrap(LuaWrap(GetLuaState(), object)) : nullptr;
}

LuaObject LuaObjectWrapper::Unwrap(lua_State* L, const std::shared_ptr<Object>& object)
{
    const auto* wrapper = dynamic_cast<const LuaObjectWrapper*>(object.get());
    return wrapper ? wrapper->value : LuaWrap(L, object);
}

void LuaObjectWrapper::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(value);
}
}
