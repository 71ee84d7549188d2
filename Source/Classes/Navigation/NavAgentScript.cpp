#include "Navigation/NavAgent.h"

#include "Core/Holdings.h"
#include "Navigation/NavMesh.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void NavAgent::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(navmesh);
}

void NavAgent::BindClass(lua_State* L)
{
    LuaClass<NavAgent, Object>(L, "NavAgentClass")
        .Method("SetRotation", &NavAgent::SetRotation)
        .Overload("GetQuaternion", LuaDefaults(&NavAgent::GetQuaternion, true))
        .Overload("GetRotation", LuaDefaults(&NavAgent::GetRotation, true))
        .Overload("GetPosition", LuaDefaults(&NavAgent::GetPosition, true))
        .Method("Stop", &NavAgent::Stop)
        .Overload("SetPosition", LuaDefaults(LuaAs<float, float, float, bool>(&NavAgent::SetPosition), true),
                  LuaDefaults(LuaAs<const Vec3&, bool>(&NavAgent::SetPosition), true))
        .Method("GetDestination", &NavAgent::GetDestination)
        .Overload("Navigate", LuaDefaults(LuaAs<float, float, float, int, float>(&NavAgent::Navigate), 100, 1.0f),
                  LuaDefaults(LuaAs<const Vec3&, int, float>(&NavAgent::Navigate), 100, 1.0f))
        .Property("velocity", &NavAgent::GetVelocity)
        .Property(
            "rotation", [](NavAgent& self) { return self.yaw; }, &NavAgent::SetRotation)
        .Property(
            "position", [](NavAgent& self) { return self.position; },
            [](NavAgent& self, const Vec3& position) { self.SetPosition(position); })
        .Method("SetMaxAcceleration", &NavAgent::SetMaxAcceleration)
        .Method("SetMaxSpeed", &NavAgent::SetMaxSpeed);
    LuaGlobalOverload(
        L, "CreateNavAgent", [](const std::shared_ptr<NavMesh>& navmesh) { return CreateNavAgent(navmesh); },
        &CreateNavAgent);
}

}
