#pragma once

#include "Core/SharedList.h"
#include "Core/WString.h"
#include "Core/WeakSet.h"
#include "Core/Weight.h"
#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"
#include "Models/Vertex.h"

#include <nlohmann/json_fwd.hpp>
#include <span>
#include <vector>

namespace Corvane
{

class Entity;
class Material;
class MeshCollider;
class Scene;
class Stream;
struct dMat4;
struct PickInfo;

namespace Render
{
class RenderMesh;
}

/// Corners of a primitive.
enum MeshPrimitives : int32_t
{
    MESH_POINTS = 1,
    MESH_LINES = 2,
    MESH_TRIANGLES = 3,
    MESH_QUADS = 4,
};

/// What the tessellation shaders are told about a primitive's edges. A type of its own, so that it is never taken for
/// a corner.
enum class EdgeFlags : uint8_t
{
    ALL = 15,
};

/// A piece of geometry: vertices, indices and materials. Any number of models may share it.
///
///     auto mesh = CreateMesh(MESH_TRIANGLES);
///     const int a = mesh->AddVertex(0, 0, 0), b = mesh->AddVertex(0, 1, 0), c = mesh->AddVertex(1, 0, 0);
///     mesh->AddPrimitive(a, b, c);
///     mesh->UpdateNormals();
///
/// Edits only mark the mesh; the next frame sends it to the renderer, once. Who edits the lists directly calls
/// `MarkModified`, and `ClearCollider` too after changing positions or indices. Copies and equal shapes share their
/// lists until then.
///
/// Without indices the vertices are the corners, in their order. Indices may come before their vertices: a primitive
/// that names a missing one is passed over. Triangles face where (b - a) x (c - a) points, quads the other way.
class Mesh : public Object
{
public:
    static constexpr int MATERIAL_SLOTS = 4;

    explicit Mesh(int type = MESH_TRIANGLES); ///< see CreateMesh
    Mesh(const Mesh&) = delete;
    ~Mesh() override;

    std::shared_ptr<Mesh> Copy() const; ///< without name, extra, render layers and tessellation
    bool Validate() const;              ///< prints what is wrong

    // Vertices. Only AddVertex and SetVertices move the bounds.
    int CountVertices() const { return static_cast<int>(vertices.size()); }
    int AddVertex(const Vec3& position, const Vec3& normal = {}, const Vec2& texcoords = {}, float displacement = 1);
    int AddVertex(float x, float y, float z, float nx = 0, float ny = 0, float nz = 0, float u = 0, float v = 0,
                  float displacement = 1);
    int FindOrAddVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords);
    void SetVertices(const std::vector<Vertex>& records); ///< over the first ones; the mesh never grows

    void SetVertexPosition(int vertex, const Vec3& position);
    void SetVertexPosition(int vertex, float x, float y, float z) { SetVertexPosition(vertex, Vec3(x, y, z)); }
    void SetVertexNormal(int vertex, const Vec3& normal);
    void SetVertexNormal(int vertex, float x, float y, float z) { SetVertexNormal(vertex, Vec3(x, y, z)); }
    void SetVertexAltNormal(int vertex, const Vec3& normal);
    void SetVertexAltNormal(int vertex, float x, float y, float z) { SetVertexAltNormal(vertex, Vec3(x, y, z)); }
    void SetVertexTexCoords(int vertex, const Vec2& texcoords, int set = 0);
    void SetVertexTexCoords(int vertex, float u, float v, int set = 0) { SetVertexTexCoords(vertex, Vec2(u, v), set); }
    void SetVertexColor(int vertex, const Vec4& color);
    void SetVertexColor(int vertex, float r, float g, float b, float a = 1) { SetVertexColor(vertex, { r, g, b, a }); }
    void SetVertexDisplacement(int vertex, float displacement);
    void SetVertexUVScale(int vertex, float scale);
    void SetVertexParam(int vertex, int param, float value);

    Vec3 GetVertexPosition(int vertex) const;
    Vec3 GetVertexNormal(int vertex) const;
    Vec2 GetVertexTexCoords(int vertex, int set = 0) const;
    Vec4 GetVertexColor(int vertex) const;
    float GetVertexDisplacement(int vertex) const;
    float GetVertexUVScale(int vertex) const;
    Vec3 GetVertexTangent(int vertex) const;
    Vec3 GetVertexBitangent(int vertex) const;
    float GetVertexParam(int vertex, int param) const;

    // Primitives. AddPrimitive gives -1 when two corners are the same.
    int CountPrimitives() const { return static_cast<int>(CountCorners() / type); }
    int AddPrimitive(uint32_t a, uint32_t b, EdgeFlags edges = EdgeFlags::ALL);
    int AddPrimitive(uint32_t a, uint32_t b, uint32_t c, EdgeFlags edges = EdgeFlags::ALL);
    int AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t d, EdgeFlags edges = EdgeFlags::ALL);
    int GetPrimitiveVertex(int primitive, int corner) const;
    void SetPrimitiveVertex(int primitive, int corner, uint32_t vertex);
    void SetPrimitiveEdges(int primitive, int edges);
    int GetPrimitiveEdges(int primitive) const; ///< raises on a mesh that has never had other flags than 15
    int CountEdges() const;                     ///< one for each index of triangles and quads
    int GetEdgeVertex(int edge, int end) const;

    // Single indices. Only SetIndices marks the mesh.
    int AddIndice(uint32_t vertex);
    void SetIndice(int position, uint32_t vertex);
    void SetTriangleVertex(int triangle, int corner, uint32_t vertex);
    void SetIndices(const std::vector<uint32_t>& list); ///< the rest becomes 0; the mesh never grows

    /// The vertex numbers of a primitive's corners. False when there is no such primitive or a vertex is missing.
    using Corners = std::array<uint32_t, 4>;
    bool GetCorners(size_t primitive, Corners& corners) const;

    /// The corners of all primitives whose vertices exist, also of a mesh without indices.
    std::vector<uint32_t> GetUsableIndices() const;

    // Drawing.
    void SetMaterial(std::shared_ptr<Material> material, int slot = 0);
    std::shared_ptr<Material> GetMaterial(int slot = 0) const;
    void SetRenderLayers(int layers);
    int GetRenderLayers() const { return renderlayers; }
    void SetSkinned(bool mode);
    bool GetSkinned() const { return skinned; }
    void SetTessellation(bool mode);
    bool GetTessellation() const { return tessellation; }
    void MarkModified();
    void ShareWithEqual(); ///< for one that may well have a twin: they are one in memory and on the card until an edit
    void Submit(); ///< sends the mesh to the renderer now, with fresh bounds and tangents; it is unmarked afterwards
    void SendChanges(); ///< since the last frame

    // What follows from the geometry.
    Aabb GetBounds() const { return bounds; }
    void UpdateBounds();
    static void UpdateSharers(); ///< for who is about to look at the boxes of models: see `TellSharers`
    void UpdateNormals();        ///< the present normals take part in the average
    bool UpdateTangents();
    void UpdateDisplacement(); ///< 0 on open borders, 1 elsewhere
    void UpdateUVScale(bool uniform);
    void Rebuild(); ///< bounds, tangents and displacement

    void Transform(const Mat4& matrix);
    void Translate(float x, float y, float z);
    void Rotate(float pitch, float yaw, float roll);
    void Scale(float x, float y, float z);
    void Recenter(bool x, bool y, bool z);
    void FlipFaces();
    void BakeMatrix(const Mat4& matrix); ///< it looks as in a model with that matrix, also when that mirrors

    /// Adds this geometry to a mesh of the same type, which may be this one. The forms with two spaces and with doubles
    /// leave colour, texture-space scale, alternate normal and parameters behind, unless the spaces are equal.
    void AppendTo(const std::shared_ptr<Mesh>& target) const;
    void AppendTo(const std::shared_ptr<Mesh>& target, const Mat4& matrix) const;
    void AppendTo(const std::shared_ptr<Mesh>& target, const Mat4& source, const Mat4& destination) const;
    void AppendTo(const std::shared_ptr<Mesh>& target, const dMat4& matrix) const;
    void AppendTo(const std::shared_ptr<Mesh>& target, const dMat4& source, const dMat4& destination) const;

    /// Quads from pairs of triangles, or triangles from quads; empty for anything else.
    std::shared_ptr<Mesh> Convert(int type) const;

    // Shape.
    Vec3 GetPrimitiveNormal(int primitive, int half = 0) const;
    float GetAverageEdgeLength() const;
    bool IsPrimitiveFlat(int primitive, float tolerance) const;
    bool IsPrimitiveCurved(int primitive, float tolerance) const;
    bool IsPrimitiveAltFlat(int primitive) const;
    bool IsVertexCurved(int vertex, float tolerance) const;
    bool IsHardEdge(int a, int b, float tolerance) const;

    // Picking, in the mesh's space, or in the one in which a matrix places it.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, const Mat4& matrix = Mat4());
    bool BuildCollider();
    void ClearCollider();

    /// A mesh object of a map. With a stream the arrays go there as they lie in memory. Loading keeps the type; a
    /// damaged object gives false and changes nothing.
    bool SaveJson(nlohmann::json& object, const std::shared_ptr<Stream>& stream, Scene& scene, int flags = 0) const;
    bool LoadJson(const nlohmann::json& object, const std::shared_ptr<Stream>& stream, Scene& scene);

    LuaObject Debug(lua_State* L) const override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    const int type; // a MeshPrimitives
    Core::SharedList<Vertex> vertices;
    Core::SharedList<uint32_t> indices;
    std::vector<uint8_t> edgeflags; // for each primitive; what is missing at the end counts as 15
    Aabb bounds;                    // of the vertices, as the last frame or `UpdateBounds` found them
    std::array<std::shared_ptr<Material>, MATERIAL_SLOTS> materials; // written by SetMaterial alone
    WString guessedname; // of the first one, which was found by its last part alone: a save keeps the name and the file
    WString name;
    std::shared_ptr<Object> extra;
    std::shared_ptr<MeshCollider> collider; // made by the first pick after the geometry has changed
    std::shared_ptr<Render::RenderMesh> rendermesh;
    Core::WeakSet<Entity> users; // the models and sprites that draw it
    bool submitted = false;      // ever
    bool lent = false;           // perhaps one of those has only borrowed it

private:
    size_t CountCorners() const { return indices.empty() ? vertices.size() : indices.size(); }
    int AddCorners(std::span<const uint32_t> corners, EdgeFlags edges);
    Vertex& EditVertex(int vertex);
    void Weigh();
    void GeometryChanged();
    void RefreshShadows();
    void LookChanged();
    void TellSharers();
    void ComputeBounds();
    void ComputeTangents();
    void ReverseCorners(size_t firstprimitive);
    size_t Append(const Mesh& source, bool mirrored);
    void FinishAppend(size_t firstvertex);
    void ListCorners();
    int FindUsablePrimitive(int number) const;

    Core::Weight weight{ Core::Resource::MEMORY };
    int renderlayers = -1;
    bool skinned = false;
    bool tessellation = false;
    bool modified = false;     // it waits in the engine's set, as with the next one
    bool lookchanged = false;  // in a way that its users' shadows show
    bool collidergaps = false; // the pick structure lacks some primitives
};

/// Empty for a type outside 1 to 4, for indices that are no whole primitives, and for one that names no vertex.
std::shared_ptr<Mesh> CreateMesh(int type = MESH_TRIANGLES, std::vector<Vertex> vertices = {},
                                 std::vector<uint32_t> indices = {});

/// A grid in the xz plane that faces up. Empty for fewer than one segment.
std::shared_ptr<Mesh> CreatePlaneMesh(float width, float height, int xsegs, int ysegs, int type = MESH_TRIANGLES);

inline bool Mesh::GetCorners(size_t primitive, Corners& corners) const
{
    const size_t first = primitive * type;
    if (primitive >= CountCorners() || first + type > CountCorners()) return false;
    for (int k = 0; k < type; k++)
    {
        corners[k] = indices.empty() ? static_cast<uint32_t>(first + k) : indices[first + k];
        if (corners[k] >= vertices.size()) return false;
    }
    return true;
}

}
