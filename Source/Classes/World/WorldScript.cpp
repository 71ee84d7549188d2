/*
 * Connects worlds with Lua: it registers the class and its constants, and lets script functions
 * serve as filters and visitors in spatial queries. A script's function travels through a query as
 * a `ScriptCallback`, passed as the plain object that queries hand to their C++ callback, which
 * casts it back and calls the function. Small free functions stand between the binding and
 * `World::Pick` or `World::Render` where a script's arguments differ from those in C++. The
 * world's lists of held objects and of debug values are here too.
 */
#include "World/World.h"

#include "Core/Holdings.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Entity.h"
#include "Entities/Tween.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Mesh.h"
#include "Rendering/Statistics.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

namespace
{

/// A script's function on its way through a query, with what it gets behind each entity.
struct ScriptCallback : Object
{
    explicit ScriptCallback(LuaFunction function) : function(std::move(function)) {}
    ScriptCallback(LuaFunction function, const LuaObject& extra) : function(std::move(function)), extra(extra) {}

    /// Only a plain false turns a candidate down.
    static bool Filter(std::shared_ptr<Entity> entity, std::shared_ptr<Object> object)
    {
        // The cast is unchecked, so `Filter` and `Visit` may only be handed to a query together
        // with a `ScriptCallback`.
        const auto& callback = static_cast<const ScriptCallback&>(*object);
        lua_State* L = GetLuaState();
        std::vector<LuaObject> arguments{ LuaWrap(L, entity) }, results;
        if (callback.extra) arguments.push_back(*callback.extra);
        // A function that fails or returns nothing accepts the entity, so a broken filter makes a
        // pick find more, not less.
        if (!TryLuaFunction(callback.function, arguments, &results) || results.empty()) return true;
        return LuaRead<bool>(L, results[0]).value_or(true);
    }

    // The function's result is dropped, so a script cannot end the walk by returning false.
    static void Visit(std::shared_ptr<Entity> entity, std::shared_ptr<Object> object)
    {
        Filter(std::move(entity), std::move(object));
    }

    const LuaFunction function;
    // Empty means that the function gets the entity alone; a wrapped null still counts as a second
    // argument.
    const std::optional<LuaObject> extra;
};

PickInfo PickAll(World& world, const Vec3& p0, const Vec3& p1, float radius, bool closest)
{
    return world.Pick(p0, p1, radius, closest);
}

// The query runs the filter before it returns, and `callback` holds the script's function until
// then.
PickInfo PickFiltered(World& world, const Vec3& p0, const Vec3& p1, float radius, bool closest, LuaFunction filter)
{
    const auto callback = std::make_shared<ScriptCallback>(std::move(filter));
    return world.Pick(p0, p1, radius, closest, ScriptCallback::Filter, callback);
}

PickInfo PickWithExtra(World& world, const Vec3& p0, const Vec3& p1, float radius, bool closest, LuaFunction filter,
                       LuaObject extra)
{
    const auto callback = std::make_shared<ScriptCallback>(std::move(filter), std::move(extra));
    return world.Pick(p0, p1, radius, closest, ScriptCallback::Filter, callback);
}

void RenderFrame(World& world, LuaCast<Framebuffer> framebuffer, bool vsync, int maxframerate)
{
    world.Render(framebuffer, vsync, maxframerate);
}

}

void World::ForEachEntityInArea(const Aabb& area, const LuaFunction& function, std::shared_ptr<Object> extra)
{
    // The extra is wrapped even when it is null, so the function gets two arguments each time. The
    // call below picks the overload that takes a C++ callback, which brings the octree up to date
    // and checks the area.
    const auto callback = std::make_shared<ScriptCallback>(function, LuaWrap(GetLuaState(), extra));
    ForEachEntityInArea(area, ScriptCallback::Visit, callback);
}

void World::ListHoldings(Holdings& holdings) const
{
    // The base class adds its own first. Lists with weak entries, such as `movedentities`, keep
    // nothing alive and are not named here.
    Object::ListHoldings(holdings);
    holdings.Add(tweens, cameradefaults.posteffects, environmentmaps, skymaterial, eyecameras, skyquad, skybox, cube,
                 sphere);
}

LuaObject World::Debug(lua_State* L) const
{
    // Starts from the base class's table, so a key set here joins the entries of `Object`.
    return LuaTable(L, Object::Debug(L))
        .Set("gravity", gravity)
        .Set("statsenabled", statsenabled)
        .Set("renderstats", renderstats)
        .Set("physicsstats", physicsstats)
        .Set("animationstats", animationstats);
}

void World::BindClass(lua_State* L)
{
    // `ENVIRONMENTMAP_BRDF` is not offered to scripts; `InitRenderResources` fills that slot
    // itself.
    LuaConstants(L, { { "ENVIRONMENTMAP_BACKGROUND", ENVIRONMENTMAP_BACKGROUND },
                      { "ENVIRONMENTMAP_SPECULAR", ENVIRONMENTMAP_SPECULAR },
                      { "ENVIRONMENTMAP_DIFFUSE", ENVIRONMENTMAP_DIFFUSE } });
    LuaGlobal(L, "CreateWorld", CreateWorld);

    // Defaults fill the last parameters in order: `Update()` means frequency 60, no threads, one
    // iteration and one substep, and `Render(framebuffer)` means vsync on and a maximum frame rate
    // of 0. `Pick(p0, p1)` uses radius 0 and does not ask for the closest hit, but a script that
    // passes a filter must write out both values before it. A single number for `SetAmbientLight`
    // is used for all three channels, so 0.2 gives (0.2, 0.2, 0.2). The statistics fields return
    // references to the world's own members, so a change to their type reaches scripts as well.
    LuaClass<World, Object>(L, "World")
        .Overload("Update", LuaDefaults(&World::Update, 60, 0, 1, 1))
        .Overload("Render", LuaDefaults(RenderFrame, true, 0))
        .Method("GetTime", &World::GetTime)
        .Method("GetSpeed", &World::GetSpeed)
        .Method("Pause", &World::Pause)
        .Method("Resume", &World::Resume)
        .Method("GetPaused", &World::GetPaused)
        .Method("GetEntities", &World::GetEntities)
        .Method("GetEntity", &World::GetEntity)
        .Method("GetTaggedEntities", &World::GetTaggedEntities)
        .Method("GetEntitiesInArea", &World::GetEntitiesInArea)
        .Overload("Pick", LuaDefaults(PickAll, 0.0f, false), PickFiltered, PickWithExtra)
        .Overload("SetGravity", LuaAs<const Vec3&>(&World::SetGravity), LuaAs<float, float, float>(&World::SetGravity))
        .Method("GetGravity", &World::GetGravity)
        .Method("SetCollisionResponse", &World::SetCollisionResponse)
        .Method("GetCollisionResponse", &World::GetCollisionResponse)
        .Method("ClearCollisionResponses", &World::ClearCollisionResponses)
        .List(
            "collisions", [](const World& world) { return world.CountCollisions(); },
            [](const World& world, size_t position) { return world.GetCollision(position); })
        .Method("SetEnvironmentMap",
                [](World& world, LuaCast<Texture> texture, int index) { world.SetEnvironmentMap(texture, index); })
        .Overload("SetAmbientLight", LuaAs<const Vec3&>(&World::SetAmbientLight),
                  LuaAs<float, float, float>(&World::SetAmbientLight),
                  [](World& world, float gray) { world.SetAmbientLight(Vec3(gray)); })
        .Method("GetAmbientLight", &World::GetAmbientLight)
        .Method("SetIblIntensity", &World::SetIblIntensity)
        .Method("GetIblIntensity", &World::GetIblIntensity)
        .Method("SetShadowQuality", &World::SetShadowQuality)
        .Method("SetTessellation", &World::SetTessellation)
        .Method("RecordStats", &World::RecordStats)
        .Field(
            "renderstats", +[](World& world) -> RenderStats& { return world.renderstats; })
        .Field(
            "physicsstats", +[](World& world) -> PhysicsStats& { return world.physicsstats; })
        .Field(
            "animationstats", +[](World& world) -> AnimationStats& { return world.animationstats; });
}

}
