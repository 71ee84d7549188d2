#include "Navigation/NavMesh.h"

#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Models/Model.h"
#include "Navigation/NavTile.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

void Navigation::NavTile::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(debugmodel);
}

void NavMesh::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(world, facematerial, linematerial, tiles, dirtytiles, buildingtiles);
}

void NavMesh::BindClass(lua_State* L)
{
    LuaClass<NavMesh, Object>(L, "NavMeshClass")
        .Overload("IntersectsPoint", LuaDefaults(&NavMesh::IntersectsPoint, 0.0f, 0.35f))
        .Method("RandomPoint", &NavMesh::RandomPoint)
        .Method("Build", [](NavMesh& self) { self.Build(); })
        .Method("SetDebugging", &NavMesh::SetDebugging)
        .Overload("SetRotation", LuaAs<const Vec3&>(&NavMesh::SetRotation),
                  LuaAs<float, float, float>(&NavMesh::SetRotation))
        .Overload("SetPosition", LuaAs<const Vec3&>(&NavMesh::SetPosition),
                  LuaAs<float, float, float>(&NavMesh::SetPosition))
        .Overload("PlotPath", LuaDefaults(&NavMesh::PlotPath, 100, 1.0f))
        .Field("name", &NavMesh::name);

    const auto create = [](LuaCast<World> world, float height, int tilecountx, int tilecounty, int tileresolution,
                           float voxelsize, float agentradius, float agentheight, float stepheight, float maxslope)
    {
        return CreateNavMesh(world, height, tilecountx, tilecounty, tileresolution, voxelsize, agentradius, agentheight,
                             stepheight, maxslope);
    };
    LuaGlobalOverload(L, "CreateNavMesh", LuaDefaults(create, 32, 0.25f, 0.4f, 1.8f, 0.501f, 45.01f));
    LuaGlobal(L, "NavMesh", [](LuaCast<NavMesh> navmesh) { return navmesh.object; });
}

}
