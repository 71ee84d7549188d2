/*
 * Opens the camera to Lua scripts, and lists its state for debugging and the objects it holds.
 * `BindClass` creates the Lua class and passes it through three helpers, for the view, the picture
 * and the post-effects, before it adds the globals. Small static functions stand between where a
 * C++ signature does not suit a script: they supply default arguments, wrap Lua filters and shift
 * the post-effect index by one.
 */
#include "Entities/Cameras/Camera.h"

#include "Brushes/ConvexHull.h"
#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

using CameraClass = LuaClass<Camera, Entity, Object>;
using Target = const std::shared_ptr<Framebuffer>&;

LuaObject Camera::Debug(lua_State* L) const
{
    // Starts from the entity's table and adds the camera's own fields. The viewport is the raw
    // field, so it can differ from `GetViewport`, which gives zeros while none is set.
    return LuaTable(L, Entity::Debug(L))
        .Set("zoom", zoom)
        .Set("range", range)
        .Set("gamma", gamma)
        .Set("viewport", viewport)
        .Set("fogrange", fogrange)
        .Set("fogangle", fogangle)
        .Set("fogcolor", fogcolor)
        .Set("fogmode", drawsfog);
}

// A pointer to a member function carries no default arguments, so this shorter form leaves out the
// filter and its extra value. `BindView` supplies the defaults for the radius and `closest`.
static PickInfo PickAt(Camera& camera, Target target, float x, float y, float radius, bool closest)
{
    return camera.Pick(target, x, y, radius, closest);
}

static PickInfo PickAtPoint(Camera& camera, Target target, const Vec2& point, float radius, bool closest)
{
    return camera.Pick(target, point, radius, closest);
}

static PickInfo FilterAt(const std::shared_ptr<Camera>& camera, Target target, float x, float y, float radius,
                         bool closest, const LuaFunction& filter, const LuaObject& extra)
{
    using Wrapper = PickInfo::SolPickWrapper;
    // The Lua function and the script's extra value travel together in one wrapper, handed over as
    // the pick's extra object, and `Wrapper::Filter` is the C++ filter that goes with it. The
    // temporary pointer keeps the wrapper alive until the pick returns.
    return camera->Pick(target, x, y, radius, closest, Wrapper::Filter, std::make_shared<Wrapper>(filter, extra));
}

static PickInfo FilterAtPoint(const std::shared_ptr<Camera>& camera, Target target, const Vec2& point, float radius,
                              bool closest, const LuaFunction& filter, const LuaObject& extra)
{
    return FilterAt(camera, target, point.x, point.y, radius, closest, filter, extra);
}

// `LuaAs` names the parameter types to choose one of several C++ overloads, whose address would
// otherwise be ambiguous. `Pick` takes a point or separate x and y. Without a filter the radius
// and `closest` may be dropped and become 0 and false; with one, both must be given, as the extra
// value alone has a default.
static void BindView(CameraClass& camera)
{
    camera.Property("fov", &Camera::GetFov, &Camera::SetFov)
        .Property("zoom", &Camera::GetZoom, &Camera::SetZoom)
        .Method("SetFov", &Camera::SetFov)
        .Method("GetFov", &Camera::GetFov)
        .Method("SetZoom", &Camera::SetZoom)
        .Method("GetZoom", &Camera::GetZoom)
        .Method("SetProjectionMode", &Camera::SetProjectionMode)
        .Overload("SetRange", LuaAs<float, float>(&Camera::SetRange), LuaAs<const Vec2&>(&Camera::SetRange))
        .Method("GetRange", &Camera::GetRange)
        .Method("SetViewport", LuaAs<int, int, int, int>(&Camera::SetViewport))
        .Method("Project", &Camera::Project)
        .Method("Unproject", &Camera::Unproject)
        .Overload("Pick", LuaDefaults(&PickAtPoint, 0.0f, false), LuaDefaults(&FilterAtPoint, nullptr),
                  LuaDefaults(&PickAt, 0.0f, false), LuaDefaults(&FilterAt, nullptr));
}

// Colours come as a vector or as three or four numbers, where a missing alpha becomes 1:
// `SetClearColor(1, 0, 0)` is an opaque red. The clear colour also takes a single number as its
// brightness.
static void BindPicture(CameraClass& camera)
{
    camera.Property("gamma", &Camera::GetGamma, &Camera::SetGamma)
        .Method("SetGamma", &Camera::SetGamma)
        .Method("GetGamma", &Camera::GetGamma)
        .Overload("SetClearColor", LuaDefaults(LuaAs<float, float, float, float>(&Camera::SetClearColor), 1.0f),
                  LuaAs<const Vec4&>(&Camera::SetClearColor),
                  [](Camera& camera, float brightness) { camera.SetClearColor(Vec4(brightness)); })
        .Method("SetClearMode", &Camera::SetClearMode)
        .Method("GetClearMode", &Camera::GetClearMode)
        .Method("SetSkybox", &Camera::SetSkybox)
        .Method("SetDebugPhysicsMode", &Camera::SetDebugPhysicsMode)
        .Method("GetDebugPhysicsMode", &Camera::GetDebugPhysicsMode)
        .Method("SetSweptCulling", &Camera::SetSweptCulling)
        .Method("SetMsaa", &Camera::SetMsaa)
        .Method("GetMsaa", &Camera::GetMsaa)
        .Method("SetSsr", &Camera::SetSsr)
        .Method("SetDepthPrepass", &Camera::SetDepthPrepass)
        .Method("GetDepthPrepass", &Camera::GetDepthPrepass)
        .Method("SetRefraction", &Camera::SetRefraction)
        .Method("GetRefraction", &Camera::GetRefraction)
        .Method("SetTessellation", &Camera::SetTessellation)
        .Method("SetWireframe", &Camera::SetWireframe)
        .Method("GetWireframe", &Camera::GetWireframe)
        .Method("SetFog", &Camera::SetFog)
        .Method("GetFog", &Camera::GetFog)
        .Overload("SetFogColor", LuaAs<const Vec4&>(&Camera::SetFogColor),
                  LuaDefaults(LuaAs<float, float, float, float>(&Camera::SetFogColor), 1.0f))
        .Method("GetFogColor", &Camera::GetFogColor)
        .Method("SetFogRange", &Camera::SetFogRange)
        .Method("GetFogRange", &Camera::GetFogRange)
        .Method("SetFogAngle", &Camera::SetFogAngle)
        .Method("GetFogAngle", &Camera::GetFogAngle)
        .Method("SetRenderTarget",
                [](Camera& camera, LuaCast<TextureBuffer> target) { camera.SetRenderTarget(target); })
        .Method("GetRenderTarget", &Camera::GetRenderTarget)
        .Method("SetOrder", &Camera::SetOrder)
        .Method("GetOrder", &Camera::GetOrder)
        .Method("SetRealtime", &Camera::SetRealtime)
        .Method("GetRealtime", &Camera::GetRealtime)
        .Method("Render", &Camera::Render);
}

// Scripts count post-effects from 1.

template<class Value>
static void SetUniform(Camera& camera, int effect, const WString& name, const Value& value)
{
    // Effect 1 of a script is index 0 here. A script's 0 becomes -1, which `CheckPostEffect` turns
    // down.
    camera.SetUniform(effect - 1, name, value);
}

static void ClearUniform(Camera& camera, int effect, const WString& name, std::nullptr_t)
{
    // Lua's nil arrives here. A bare `nullptr` would fit the texture, material and entity
    // overloads equally well, so the empty pointer needs a type.
    camera.SetUniform(effect - 1, name, std::shared_ptr<Texture>());
}

// The index goes up by one on its way out and down by one on its way in, so the first effect added
// returns 1, and 1 then enables, disables or sets uniforms on it. Numbers from a script are bound
// as float; there is no int or matrix form.
static void BindEffects(CameraClass& camera)
{
    camera
        .Method("AddPostEffect", [](Camera& camera, PostEffect& effect)
                { return camera.AddPostEffect(std::static_pointer_cast<PostEffect>(effect.Self())) + 1; })
        .Method("ClearPostEffects", &Camera::ClearPostEffects)
        .Method("EnablePostEffect", [](Camera& camera, int effect) { camera.EnablePostEffect(effect - 1); })
        .Method("DisablePostEffect", [](Camera& camera, int effect) { camera.DisablePostEffect(effect - 1); })
        .Overload("SetUniform", &SetUniform<float>, &SetUniform<Vec2>, &SetUniform<Vec3>, &SetUniform<Vec4>,
                  &SetUniform<iVec2>, &SetUniform<iVec3>, &SetUniform<iVec4>, &ClearUniform,
                  &SetUniform<std::shared_ptr<Texture>>, &SetUniform<std::shared_ptr<Material>>,
                  &SetUniform<std::shared_ptr<Entity>>);
}

// Lists what the camera owns through shared pointers. Tiles and GUI roots are missing because it
// refers to them weakly. A new shared pointer in the class belongs here as well.
void Camera::ListHoldings(Holdings& holdings) const
{
    Entity::ListHoldings(holdings);
    holdings.Add(rendertarget, frustum);
    for (const Effect& entry : posteffects) holdings.Add(entry.effect);
}

void Camera::BindClass(lua_State* L)
{
    CameraClass camera(L, "CameraClass");
    // Without a constructor, scripts get their cameras from `CreateCamera`, which ties each one to
    // a world.
    camera.Remove("new");
    BindView(camera);
    BindPicture(camera);
    BindEffects(camera);
    LuaGlobalOverload(L, "CreateCamera",
                      LuaDefaults([](LuaCast<World> world, CameraProjectionMode mode)
                                  { return CreateCamera(world, mode); },
                                  PROJECTION_PERSPECTIVE));
    LuaConstants(L, { { "CLEAR_DEPTH", CLEAR_DEPTH }, { "CLEAR_COLOR", CLEAR_COLOR } });
    // A cast and not a constructor: it returns the same object as a camera, or an empty pointer
    // for an entity of another kind. The class itself is registered as "CameraClass", which leaves
    // this name free.
    LuaGlobal(L, "Camera",
              [](const std::shared_ptr<Entity>& entity) { return std::dynamic_pointer_cast<Camera>(entity); });
}

}
