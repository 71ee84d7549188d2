#pragma once

#include "Brushes/ConvexHull.h"
#include "Entities/Entity.h"

namespace Corvane
{

namespace Render
{
class RenderModel;
}

/// Whether displacement may move the vertices of a face's corner or side.
enum BrushBorder : uint8_t
{
    BORDER_AUTOMATIC = 0, // fixed where another visible face meets it, so that no crack opens
    BORDER_FREE = 1,
    BORDER_FIXED = 2,
};

/// What `Brush::AdjustTextureMapping` follows.
enum MappingAdjustment : int32_t
{
    MAPPING_MOVE = 0,
    MAPPING_TURNX = 1,
    MAPPING_TURNY = 2, // its angle counts against an entity's yaw
    MAPPING_TURNZ = 3,
};

/// A convex solid of level geometry: textured face by face, drawn, solid and pickable.
///
///     auto wall = CreateBoxBrush(world, 8, 3, 0.25f);
///     wall->SetMaterial(bricks);
///     wall->Build();
///
///     auto left = CreateBrush(world), right = CreateBrush(world);
///     wall->Slice(Plane(1, 0, 0, 0), left, right, wall->GetFace(0));
///
/// Any other shape is made with `AddVertex`, `AddFace` and `Face::AddIndice`, in either winding. Meshes, texture
/// coordinates and the collider follow an edit only in `Build`. Vertices are in the brush's own space, textures are
/// projected in the world's.
class Brush : public Entity
{
public:
    static constexpr int MAX_MESH_VERTICES = 1 << 24; // of all faces together

    Brush(); ///< see CreateBrush
    ~Brush() override;

    // Geometry.
    int AddVertex(const Vec3& position) { return AddVertex(position.x, position.y, position.z); }
    int AddVertex(float x, float y, float z);
    int FindOrAddVertex(const Vec3& position, float tolerance);
    int CountVertices() const { return static_cast<int>(hull->vertices.size()); }
    void SetVertexPosition(int vertex, const Vec3& position);
    void SetVertexPosition(int vertex, float x, float y, float z) { SetVertexPosition(vertex, Vec3(x, y, z)); }
    Vec3 GetVertexPosition(int vertex) const { return hull->vertices[vertex]; }

    std::shared_ptr<Face> AddFace(std::shared_ptr<Material> material = nullptr);
    int CountFaces() const { return hull->CountFaces(); }
    std::shared_ptr<Face> GetFace(int index) const { return hull->GetFace(index); }

    // Edges are found by `Build`.
    int CountEdges() const { return static_cast<int>(hull->edges.size()); }
    std::shared_ptr<Core::Edge> FindEdge(int a, int b) const { return hull->FindEdge(a, b); }
    int FindEdgeIndex(int a, int b) const; ///< in either direction; -1 when there is none
    int GetEdgeVertex(int edge, int end) const;

    // Each a `BrushBorder`.
    void SetVertexFlag(int vertex, uint8_t flag);
    uint8_t GetVertexFlag(int vertex) const;
    void SetEdgeFlag(int edge, uint8_t flag);
    uint8_t GetEdgeFlag(int edge) const;

    void Clear();
    void AddMesh(std::shared_ptr<Mesh> mesh); ///< drawn until the next `Build`
    void ClearMeshes();
    void Orphan() override;

    // Building.
    bool Build();       ///< false when nothing is left to draw
    void BuildUnseen(); ///< all but the meshes: planes, mapping, boxes and the collider
    void BuildMeshes();
    void UpdateTextureCoordinates();
    bool UpdateCollider();
    void UpdateBounds(int flags = BOUNDS_ALL) override;

    // Appearance.
    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    std::shared_ptr<Material> GetMaterial() const override; ///< of all its faces; empty when they differ
    void FitTo(const Material& material);                   ///< whose texture has another size now
    void SetFaceScaleValue(float value);
    void ResetTextureMapping(); ///< the next update chooses all base planes anew
    void TransformMappingPlanes(const Mat4& from, const Mat4& to);

    /// Makes the textures follow a move or a turn, in degrees, about a point of the world or else about the brush.
    void AdjustTextureMapping(float x, float y, float z, int kind, bool aboutpivot = false, float px = 0, float py = 0,
                              float pz = 0);

    /// Averages the normals of the faces' own meshes within their smoothing groups, also with brushes that touch this
    /// one. It clears the meshes that are drawn.
    void UpdateSmoothing();
    uint32_t GetSmoothGroups() const; ///< of all faces together
    std::shared_ptr<Mesh> GetMaterialMesh(const std::shared_ptr<Material>& material);

    // Editing.
    void TranslateVertices(float x, float y, float z);
    void ScaleVertices(float x, float y, float z); ///< about the brush's origin
    void ScaleHull(float x, float y, float z);     ///< about the centre of its box
    void CenterPivot();                            ///< the shape stays where it is; builds
    void ApplyTransform();                         ///< the vertices take the matrix over; does not build

    /// Adds what lies behind a plane of the world to `back` and the rest to `front`, closes and builds them. One of
    /// them may be empty. The new faces on the cut look like `cap`. False when the plane does not part the brush.
    bool Slice(const Plane& plane, const std::shared_ptr<Brush>& back, const std::shared_ptr<Brush>& front,
               const std::shared_ptr<Face>& cap = nullptr, float tolerance = 0.001f);

    /// Gives the target a face from those of its vertices, which lie on the plane in any order.
    static bool AddCapFace(const Plane& plane, const std::vector<int>& indices, const std::shared_ptr<Brush>& target,
                           const std::shared_ptr<Face>& pattern = nullptr);

    // Queries. Points are in world space.
    bool IntersectsPoint(const Vec3& point, float radius = 0) const;
    bool ContainsBrush(const std::shared_ptr<Brush>& other, float radius = 0) const;
    bool IntersectsModel(const std::shared_ptr<Model>& model) const;

    /// With a face of the other brush, only that face counts.
    bool IntersectsBrush(const std::shared_ptr<Brush>& other, const std::shared_ptr<Face>& face = nullptr,
                         float tolerance = 0) const;

    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius = 0, bool closest = false,
              bool recursive = true, PickFilter filter = nullptr, std::shared_ptr<Object> extra = nullptr) override;

    // Copies and files.
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;
    void CopyTo(const std::shared_ptr<Brush>& target);
    std::shared_ptr<Entity> ConvertToModel(std::shared_ptr<World> world, bool recursive = true) override;

    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override; ///< a damaged brush gives one error line and false
    bool SaveGltfNodes(nlohmann::json& document, int flags, std::shared_ptr<Stream> stream,
                       nlohmann::json& data) override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    std::shared_ptr<Core::ConvexHull> hull;            // never empty
    std::vector<std::shared_ptr<Face>> faces;          // the same as the hull's
    std::vector<std::shared_ptr<Mesh>> meshes;         // one for each kind of primitive and set of materials
    std::vector<std::shared_ptr<Mesh>> materialmeshes; // of GetMaterialMesh
    std::shared_ptr<Collider> pickcollider;            // made by the first pick after vertices or meshes have changed
    std::vector<uint8_t> vertexflags, edgeflags;       // what is missing at the end is automatic
    float facescalevalue = 400;
    float smoothingangle = 45;
    bool collapse = true; // the loader of old maps may merge it into a model

private:
    std::shared_ptr<Render::RenderModel> GetRenderModel() const;
    bool HasFiniteVertices() const;
    void VerticesChanged();
    void UpdateHull();
    void RebuildMeshes(const Mat4& space);
    void AdoptMeshes();
    void ProjectTextures(const Mat4& space);
    const Mat4& GetMappedSpace() const;
    void Settle(); ///< bounds, place, collider and shadows, once the meshes stand
    void MoveVertices(const Vec3& scale, const Vec3& offset);
    bool IntersectsFace(const Brush& other, const Face& face, float tolerance) const;
    bool PickFaces(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius);
    std::shared_ptr<Entity> Duplicate(std::shared_ptr<World> world, CopyMode mode, bool recursive, bool start);

    // Where it stood when its texture coordinates were made. Those also depend on its vertices and on its faces'
    // mapping, both of which `Build` follows, and on the size of the faces' textures, which they follow at once.
    Mat4 mappedmatrix;
    bool collideroutdated = false; // vertices have changed since it was made
};

std::shared_ptr<Brush> CreateBrush(std::shared_ptr<World> world);

/// Centred on its origin, and built.
std::shared_ptr<Brush> CreateBoxBrush(std::shared_ptr<World> world, float width = 1, float height = 1, float depth = 1);

/// Whether two mapping planes are so alike that a texture runs on from one to the other.
bool PlanesMatch(const Plane& a, const Plane& b);

/// Appends the brushes among an entity and its descendants whose boxes meet a box of the world.
void CollectBrushesInBox(const std::shared_ptr<Entity>& entity, const Aabb& box, const std::shared_ptr<Entity>& except,
                         std::vector<std::shared_ptr<Brush>>& brushes);

}
