/*
 * Registers the space-changing functions as Lua globals, in single precision. Scripts may name
 * each space by an entity or by a matrix. For the entity forms, small lambdas turn both spaces
 * into matrices through GetMatrix and call the same C++ functions that the matrix forms bind
 * directly. Boxes differ: their entity form hands over the entities themselves.
 */
#include "Entities/Entity.h"
#include "Entities/EntitySpaces.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

/// What scripts name in place of a matrix: an entity, or anything else for the world itself.
using Space = LuaCast<Entity>;

Mat4 GetMatrix(const Space& space)
{
    // What is not an entity becomes the identity matrix, so a wrong argument is taken for the
    // world without an error.
    return space ? space->matrix : Mat4();
}

Aabb TransformBox(const Aabb& box, Space source, Space destination, bool exact)
{
    // Calls the overload that takes objects in place of matrices, so GetMatrix has no part in it.
    return TransformAabb(box, source.object, destination.object, exact);
}

}

void BindTransformFunctions(lua_State* L)
{
    // The matrix forms need entries of their own, because a matrix read as a Space would count as
    // the world. LuaAs names the parameter types to choose one overload of TransformPoint.
    LuaGlobalOverload(
        L, "TransformPoint",
        [](const Vec3& value, Space a, Space b) { return TransformPoint(value, GetMatrix(a), GetMatrix(b)); },
        [](float x, float y, float z, Space a, Space b) { return TransformPoint(x, y, z, GetMatrix(a), GetMatrix(b)); },
        LuaAs<const Vec3&, const Mat4&, const Mat4&>(&TransformPoint),
        LuaAs<float, float, float, const Mat4&, const Mat4&>(&TransformPoint));
    LuaGlobalOverload(
        L, "TransformVector",
        [](const Vec3& value, Space a, Space b) { return TransformVector(value, GetMatrix(a), GetMatrix(b)); },
        [](float x, float y, float z, Space a, Space b)
        { return TransformVector(x, y, z, GetMatrix(a), GetMatrix(b)); },
        LuaAs<const Vec3&, const Mat4&, const Mat4&>(&TransformVector),
        LuaAs<float, float, float, const Mat4&, const Mat4&>(&TransformVector));
    LuaGlobalOverload(
        L, "TransformNormal",
        [](const Vec3& value, Space a, Space b) { return TransformNormal(value, GetMatrix(a), GetMatrix(b)); },
        [](float x, float y, float z, Space a, Space b)
        { return TransformNormal(x, y, z, GetMatrix(a), GetMatrix(b)); },
        LuaAs<const Vec3&, const Mat4&, const Mat4&>(&TransformNormal),
        LuaAs<float, float, float, const Mat4&, const Mat4&>(&TransformNormal));
    // The result follows the input: a Quat gives a Quat, while a Vec3 or three numbers are Euler
    // angles and give a Vec3.
    LuaGlobalOverload(
        L, "TransformRotation",
        [](const Vec3& value, Space a, Space b) { return TransformRotation(value, GetMatrix(a), GetMatrix(b)); },
        [](const Quat& value, Space a, Space b) { return TransformRotation(value, GetMatrix(a), GetMatrix(b)); },
        [](float x, float y, float z, Space a, Space b)
        { return TransformRotation(x, y, z, GetMatrix(a), GetMatrix(b)); },
        LuaAs<const Vec3&, const Mat4&, const Mat4&>(&TransformRotation),
        LuaAs<const Quat&, const Mat4&, const Mat4&>(&TransformRotation),
        LuaAs<float, float, float, const Mat4&, const Mat4&>(&TransformRotation));
    // The four loose numbers are the plane's x, y, z and d, in that order.
    LuaGlobalOverload(
        L, "TransformPlane",
        [](const Plane& value, Space a, Space b) { return TransformPlane(value, GetMatrix(a), GetMatrix(b)); },
        [](float x, float y, float z, float d, Space a, Space b)
        { return TransformPlane(x, y, z, d, GetMatrix(a), GetMatrix(b)); },
        LuaAs<const Plane&, const Mat4&, const Mat4&>(&TransformPlane),
        LuaAs<float, float, float, float, const Mat4&, const Mat4&>(&TransformPlane));
    // Default arguments are not part of a function's type, so false is repeated for the binding. A
    // script that leaves out the last argument gets the cheaper cube, not the exact box.
    LuaGlobalOverload(L, "TransformAabb",
                      LuaDefaults(LuaAs<const Aabb&, const Mat4&, const Mat4&, bool>(&TransformAabb), false),
                      LuaDefaults(&TransformBox, false));
}

}
