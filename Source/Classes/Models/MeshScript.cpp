/*
 * Makes meshes and vertices usable from Lua. Scripts count vertices, primitives, corners, texture
 * coordinate sets and material slots from 1 while `Mesh` counts from 0, so the lambdas here take
 * one off each such number on the way in and add one to those they return. `Mesh::BindClass`
 * creates the class and passes the same object to `BindVertices` and `BindPrimitives`, which add
 * their methods to it. The `Debug` methods build tables of a mesh's or vertex's present contents,
 * and `ListHoldings` reports the objects a mesh refers to.
 */
#include "Models/Mesh.h"

#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/Binding/LuaObjectWrapper.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

namespace
{

using MeshClass = LuaClass<Mesh>;

// The first vertex is 0 in `Mesh` and 1 in a script, so `GetVertexPosition(1)` reads vertex 0.
// Numbers are shifted but not checked here: a script's 0 reaches `Mesh` as -1. Counts and values
// such as positions or colors pass unshifted.
void BindVertices(MeshClass& type)
{
    // The result is shifted too, so that a script can hand it straight to `SetVertexColor` or
    // `AddPrimitive`.
    const auto addnumbers = [](Mesh& m, float x, float y, float z, float nx, float ny, float nz, float u, float v,
                               float d) { return m.AddVertex(x, y, z, nx, ny, nz, u, v, d) + 1; };
    const auto addvectors = [](Mesh& m, const Vec3& position, const Vec3& normal, const Vec2& uv, float d)
    { return m.AddVertex(position, normal, uv, d) + 1; };

    // The forms of `AddVertex` differ in the number and kind of their arguments: 3 numbers are a
    // position, 6 add a normal, and 8 or 9 add texture coordinates and displacement. A new form
    // must stay distinct from these.
    type.Method("CountVertices", &Mesh::CountVertices)
        .Overload(
            "AddVertex", [](Mesh& m, float x, float y, float z) { return m.AddVertex(x, y, z) + 1; },
            [](Mesh& m, float x, float y, float z, float nx, float ny, float nz)
            { return m.AddVertex(x, y, z, nx, ny, nz) + 1; },
            LuaDefaults(addnumbers, 1), [](Mesh& m, const Vec3& position) { return m.AddVertex(position) + 1; },
            [](Mesh& m, const Vec3& position, const Vec3& normal) { return m.AddVertex(position, normal) + 1; },
            LuaDefaults(addvectors, 1))
        .Method("GetVertexPosition", [](const Mesh& m, int v) { return m.GetVertexPosition(v - 1); })
        .Method("GetVertexNormal", [](const Mesh& m, int v) { return m.GetVertexNormal(v - 1); })
        .Overload("GetVertexTexCoords",
                  LuaDefaults([](const Mesh& m, int v, int set) { return m.GetVertexTexCoords(v - 1, set - 1); }, 1))
        .Method("GetVertexDisplacement", [](const Mesh& m, int v) { return m.GetVertexDisplacement(v - 1); })
        .Overload(
            "SetVertexPosition", [](Mesh& m, int v, float x, float y, float z) { m.SetVertexPosition(v - 1, x, y, z); },
            [](Mesh& m, int v, const Vec3& position) { m.SetVertexPosition(v - 1, position); })
        .Overload(
            "SetVertexNormal", [](Mesh& m, int v, float x, float y, float z) { m.SetVertexNormal(v - 1, x, y, z); },
            [](Mesh& m, int v, const Vec3& normal) { m.SetVertexNormal(v - 1, normal); })
        .Overload("SetVertexColor",
                  LuaDefaults([](Mesh& m, int v, float r, float g, float b, float a)
                              { m.SetVertexColor(v - 1, r, g, b, a); },
                              1),
                  [](Mesh& m, int v, const Vec4& color) { m.SetVertexColor(v - 1, color); })
        .Overload(
            "SetVertexTexCoords",
            LuaDefaults([](Mesh& m, int v, float s, float t, int set) { m.SetVertexTexCoords(v - 1, s, t, set - 1); },
                        1),
            LuaDefaults([](Mesh& m, int v, const Vec2& uv, int set) { m.SetVertexTexCoords(v - 1, uv, set - 1); }, 1))
        .Method("SetVertexDisplacement", [](Mesh& m, int v, float value) { m.SetVertexDisplacement(v - 1, value); });
}

// Primitive, corner and vertex are all shifted: `SetPrimitiveVertex(1, 3, 5)` sets corner 2 of
// primitive 0 to vertex 4. `GetPrimitiveVertex` adds one to its result, so that it fits the vertex
// methods.
void BindPrimitives(MeshClass& type)
{
    type.Method("CountPrimitives", &Mesh::CountPrimitives)
        .Overload(
            "AddPrimitive", [](Mesh& m, int a, int b) { return m.AddPrimitive(a - 1, b - 1) + 1; },
            [](Mesh& m, int a, int b, int c) { return m.AddPrimitive(a - 1, b - 1, c - 1) + 1; },
            [](Mesh& m, int a, int b, int c, int d) { return m.AddPrimitive(a - 1, b - 1, c - 1, d - 1) + 1; })
        .Method("GetPrimitiveVertex", [](const Mesh& m, int primitive, int corner)
                { return m.GetPrimitiveVertex(primitive - 1, corner - 1) + 1; })
        .Method("SetPrimitiveVertex", [](Mesh& m, int primitive, int corner, int v)
                { m.SetPrimitiveVertex(primitive - 1, corner - 1, v - 1); });
}

}

// Shows more than scripts can reach as fields, such as tangents and bone weights. A new member of
// `Vertex` appears in the table only once it is set here.
LuaObject Vertex::Debug(lua_State* L) const
{
    return LuaTable(L)
        .Set("position", position)
        .Set("normal", normal)
        .Set("texcoords", texcoords)
        .Set("displacement", displacement)
        .Set("boneweights", boneweights)
        .Set("tangent", tangent)
        .Set("bitangent", bitangent)
        .Set("boneindices", boneindices);
}

// These fields are bound as member pointers, so scripts see them as they are stored, without any
// shift.
void Vertex::BindClass(lua_State* L)
{
    LuaClass<Vertex>(L, "VertexClass")
        .Field("position", &Vertex::position)
        .Field("normal", &Vertex::normal)
        .Field("texcoords", &Vertex::texcoords)
        .Debug(&Vertex::Debug);
}

// The lists are held in shared storage, so the element type is spelled out to hand them over as
// plain vectors. Of the materials only the first slot is shown.
LuaObject Mesh::Debug(lua_State* L) const
{
    return LuaTable(L)
        .Set<std::vector<Vertex>>("vertices", vertices)
        .Set<std::vector<uint32_t>>("indices", indices)
        .Set("bounds", bounds)
        .Set("material", materials[0]);
}

// Adds to what `Object` already lists. A further member of `Mesh` that refers to an object has to
// be added here to be listed.
void Mesh::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(materials, extra);
}

void Mesh::BindClass(lua_State* L)
{
    // These values are not shifted, for a mesh's type also serves as the number of corners in a
    // primitive, as in `Mesh::Append`.
    LuaConstants(L, { { "MESH_QUADS", MESH_QUADS },
                      { "MESH_LINES", MESH_LINES },
                      { "MESH_TRIANGLES", MESH_TRIANGLES },
                      { "MESH_POINTS", MESH_POINTS } });

    MeshClass type(L, "MeshClass");
    // A property with a getter alone, such as `type`, `material` or `bounds`, has no way to be
    // set; materials change through `SetMaterial`. `extra` is kept in wrapped form, so its setter
    // wraps and its getter unwraps, and both must change together.
    type.Property("type", [](const Mesh& m) { return m.type; })
        .Property(
            "extra", [](const Mesh& m) { return LuaObjectWrapper::Unwrap(GetLuaState(), m.extra); },
            [](Mesh& m, const std::shared_ptr<Object>& extra) { m.extra = LuaObjectWrapper::Wrap(extra); })
        .Field("name", &Mesh::name)
        .Property("material", [](const Mesh& m) { return m.GetMaterial(); })
        .Property("bounds", &Mesh::GetBounds)
        .Method("Copy", &Mesh::Copy)
        .Overload("GetMaterial", LuaDefaults([](const Mesh& m, int slot) { return m.GetMaterial(slot - 1); }, 1))
        .Overload(
            "SetMaterial",
            LuaDefaults([](Mesh& m, LuaCast<Material> material, int slot) { m.SetMaterial(material, slot - 1); }, 1))
        .Method("GetSkinned", &Mesh::GetSkinned)
        .Method("SetSkinned", &Mesh::SetSkinned)
        .Method("GetRenderLayers", &Mesh::GetRenderLayers)
        .Method("SetRenderLayers", &Mesh::SetRenderLayers)
        .Method("Recenter", &Mesh::Recenter)
        .Method("Rotate", &Mesh::Rotate)
        .Method("Scale", &Mesh::Scale)
        .Method("Transform", &Mesh::Transform)
        .Method("Translate", &Mesh::Translate)
        .Method("UpdateNormals", &Mesh::UpdateNormals)
        .Method("UpdateTangents", &Mesh::UpdateTangents)
        .Method("UpdateBounds", &Mesh::UpdateBounds)
        .Debug(&Mesh::Debug);
    BindVertices(type);
    BindPrimitives(type);
    // A function pointer carries no default arguments, so the call without any needs a lambda of
    // its own.
    LuaGlobalOverload(L, "CreateMesh", &CreateMesh, [] { return CreateMesh(); });
}

}
