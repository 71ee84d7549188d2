#include "Entities/PickInfo.h"

#include "Brushes/Face.h"
#include "Core/Holdings.h"
#include "Entities/Entity.h"
#include "Models/Mesh.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

bool PickInfo::SolPickWrapper::Filter(std::shared_ptr<Entity> entity, std::shared_ptr<Object> wrapper)
{
    const auto& filter = dynamic_cast<const SolPickWrapper&>(*wrapper);
    lua_State* L = GetLuaState();
    std::vector<LuaObject> results;
    if (!TryLuaFunction(filter.function, { LuaWrap(L, entity), filter.extra }, &results)) return false;

    const auto answer = results.empty() ? std::nullopt : LuaRead<bool>(L, results[0]);
    if (!answer) ReportLuaError("A pick filter must return true or false.");
    return answer.value_or(false);
}

void PickInfo::ListHoldings(Holdings& holdings) const
{
    holdings.Add(entity, mesh);
}

void PickInfo::BindClass(lua_State* L)
{
    LuaClass<PickInfo>(L, "PickInfoClass")
        .Field("success", &PickInfo::success)
        .Field("entity", &PickInfo::entity)
        .Field("position", &PickInfo::position)
        .Field("normal", &PickInfo::normal)
        .Field("texcoords", &PickInfo::texcoords)
        .Field("mesh", &PickInfo::mesh)
        .Property("face", &PickInfo::GetFace);
    LuaGlobal(L, "PickInfo", [] { return PickInfo(); });
}

}
