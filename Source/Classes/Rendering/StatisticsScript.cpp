/*
 * Shows the statistics to Lua in two ways: a class binding gives access to single fields by name,
 * and a debug function, registered with the class, copies values into a table. The two lists are
 * written separately and differ, so a new field has to be entered in each one where it should
 * appear.
 */
#include "Rendering/Statistics.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject AnimationStats::Debug(lua_State* L) const
{
    // The table holds copies and does not follow later changes of the record. Bones and skeletons
    // are found only here, not among the bound fields.
    return LuaTable(L).Set("time", time).Set("threads", threads).Set("bones", bones).Set("skeletons", skeletons);
}

void AnimationStats::BindClass(lua_State* L)
{
    LuaClass<AnimationStats>(L, "AnimationStatsClass")
        .Field("time", &AnimationStats::time)
        .Field("threads", &AnimationStats::threads)
        .Debug(&AnimationStats::Debug);
}

LuaObject PhysicsStats::Debug(lua_State* L) const
{
    // The number of particles is not in this table; scripts read it through the bound field.
    return LuaTable(L)
        .Set("collisions", collisions)
        .Set("activebodies", activebodies)
        .Set("substeps", substeps)
        .Set("iterations", iterations)
        .Set("physicstime", physicstime)
        .Set("activejoints", activejoints)
        .Set("particletime", particletime)
        .Set("threads", threads);
}

void PhysicsStats::BindClass(lua_State* L)
{
    LuaClass<PhysicsStats>(L, "PhysicsStatsClass")
        .Field("physicstime", &PhysicsStats::physicstime)
        .Field("substeps", &PhysicsStats::substeps)
        .Field("iterations", &PhysicsStats::iterations)
        .Field("collisions", &PhysicsStats::collisions)
        .Field("activebodies", &PhysicsStats::activebodies)
        .Field("activejoints", &PhysicsStats::activejoints)
        .Field("particletime", &PhysicsStats::particletime)
        .Field("particles", &PhysicsStats::particles)
        .Field("threads", &PhysicsStats::threads)
        .Debug(&PhysicsStats::Debug);
}

LuaObject RenderStats::Debug(lua_State* L) const
{
    return LuaTable(L)
        .Set("vertices", vertices)
        .Set("polygons", polygons)
        .Set("rendertime", rendertime)
        .Set("cullingtime", cullingtime)
        .Set("meshbatches", meshbatches)
        .Set("pipelines", pipelines)
        .Set("instances", instances)
        .Set("shadows", shadows)
        .Set("shadowpolygons", shadowpolygons);
}

void RenderStats::BindClass(lua_State* L)
{
    // Vertices and pipelines appear only in the debug table, the frame rate only here, and cameras
    // and lights in neither.
    LuaClass<RenderStats>(L, "RenderStatsClass")
        .Field("meshbatches", &RenderStats::meshbatches)
        .Field("polygons", &RenderStats::polygons)
        .Field("instances", &RenderStats::instances)
        .Field("shadows", &RenderStats::shadows)
        .Field("shadowpolygons", &RenderStats::shadowpolygons)
        .Field("cullingtime", &RenderStats::cullingtime)
        .Field("rendertime", &RenderStats::rendertime)
        .Field("framerate", &RenderStats::framerate)
        .Debug(&RenderStats::Debug);
}

}
