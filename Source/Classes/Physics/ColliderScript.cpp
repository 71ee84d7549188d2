/*
 * Makes colliders usable from Lua and names the objects that a collider holds on to. BindClass
 * registers the Collide method with and without motion, then the global functions that load or
 * create colliders, with BindPrimitives and BindRound doing the simple shapes. Each overload is a
 * separate callable with its own parameter list, and LuaDefaults supplies trailing arguments that
 * a script leaves out.
 */
#include "Models/Mesh.h"
#include "Core/Holdings.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

using ColliderPointer = std::shared_ptr<Collider>;
using Colliders = std::vector<ColliderPointer>;

constexpr float DEFAULT_TOLERANCE = 0.001f;

std::vector<Collision> CollideMoving(Collider& collider, ColliderPointer other, const Mat4& matrix,
                                     const Mat4& othermatrix, const Vec3& velocity, const Vec3& omega,
                                     const Vec3& othervelocity, const Vec3& otheromega, float timestep, int maxcontacts)
{
    // Scripts give both velocities of one body before those of the other, while Collide wants the
    // two linear ones first. All four are Vec3, so a mix-up here would still compile.
    return collider.Collide(other, matrix, othermatrix, velocity, othervelocity, omega, otheromega, timestep,
                            maxcontacts);
}

template<ColliderPointer (*Create)(float, float, const Vec3&, const Vec3&)>
void BindRound(lua_State* L, const char* name)
{
    // Create is a template argument, so these lambdas capture nothing. The last entry is Create
    // itself, for a call with both offset and rotation as vectors.
    LuaGlobalOverload(
        L, name, [](float radius, float height) { return Create(radius, height, {}, {}); },
        [](float radius, float height, float x, float y, float z) {
            return Create(radius, height, { x, y, z }, {});
        },
        [](float radius, float height, float x, float y, float z, float pitch, float yaw, float roll) {
            return Create(radius, height, { x, y, z }, { pitch, yaw, roll });
        },
        [](float radius, float height, const Vec3& offset) { return Create(radius, height, offset, {}); }, Create);
}

void BindPrimitives(lua_State* L)
{
    // LuaAs picks one C++ overload of CreateBoxCollider by its parameter types; the lambdas cover
    // calls with fewer arguments.
    LuaGlobalOverload(
        L, "CreateBoxCollider",
        [](float width, float height, float depth) { return CreateBoxCollider(width, height, depth); },
        [](float width, float height, float depth, float x, float y, float z)
        { return CreateBoxCollider(width, height, depth, x, y, z); },
        LuaAs<float, float, float, float, float, float, float, float, float>(&CreateBoxCollider),
        [](const Vec3& size) { return CreateBoxCollider(size); },
        [](const Vec3& size, const Vec3& offset) { return CreateBoxCollider(size, offset); },
        LuaAs<const Vec3&, const Vec3&, const Vec3&>(&CreateBoxCollider));
    LuaGlobalOverload(
        L, "CreateSphereCollider", [](float radius) { return CreateSphereCollider(radius); },
        LuaAs<float, float, float, float>(&CreateSphereCollider), LuaAs<float, const Vec3&>(&CreateSphereCollider));
    BindRound<CreateCylinderCollider>(L, "CreateCylinderCollider");
    BindRound<CreateCapsuleCollider>(L, "CreateCapsuleCollider");
    BindRound<CreateConeCollider>(L, "CreateConeCollider");
}

template<class Source>
ColliderPointer CreateHull(const Source& source, float tolerance)
{
    return CreateConvexHullCollider(source, tolerance);
}

template<class Source, class Flag>
ColliderPointer CreateTriangles(const std::shared_ptr<Source>& source, Flag optimize)
{
    // Any number other than 0 switches optimizing on, so 2 acts like true.
    return CreateMeshCollider(source, optimize != 0);
}

}

void Collider::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(sourcemeshes, parts, debugmeshes);
}

void Collider::BindClass(lua_State* L)
{
    // Both forms ask for 1 contact by default; the moving one also assumes a time step of 1/60.
    LuaClass<Collider, Asset, Object>(L, "ColliderClass")
        .Overload("Collide",
                  LuaDefaults(LuaAs<const ColliderPointer&, const Mat4&, const Mat4&, int>(&Collider::Collide), 1),
                  LuaDefaults(&CollideMoving, 1.f / 60, 1));

    LuaGlobalOverload(L, "LoadCollider", LuaDefaults(&LoadCollider, LOAD_DEFAULT));
    BindPrimitives(L);
    LuaGlobalOverload(L, "CreateConvexHullCollider", LuaDefaults(&CreateHull<std::shared_ptr<Mesh>>, DEFAULT_TOLERANCE),
                      LuaDefaults(&CreateHull<std::shared_ptr<Model>>, DEFAULT_TOLERANCE),
                      LuaDefaults(&CreateHull<std::vector<Vec3>>, DEFAULT_TOLERANCE));
    // Only the bool forms have a default, so a call without a flag fits one function per source
    // type; the int forms serve scripts that pass a number such as 0 or 1.
    LuaGlobalOverload(L, "CreateMeshCollider", LuaDefaults(&CreateTriangles<Model, bool>, true),
                      LuaDefaults(&CreateTriangles<Mesh, bool>, true), &CreateTriangles<Model, int>,
                      &CreateTriangles<Mesh, int>);
    LuaGlobalOverload(L, "CreateCompoundCollider", LuaAs<const Colliders&>(&CreateCompoundCollider),
                      LuaAs<const Colliders&, const std::vector<Mat4>&>(&CreateCompoundCollider));
}

}
