/*
 * Turns a convex hull of vertices, edges and faces into meshes, bounds and a collider. Changing
 * the hull only marks what is outdated; Build then updates the hull, makes the meshes, projects
 * the textures and settles the brush in its world, in that order, since each step reads what the
 * one before has made. The hull and the `faces` list refer to the same face objects, while a face
 * knows its mesh only weakly and `meshes` keeps it alive. Copies rebuild their meshes from a
 * copied hull and then take over the texture coordinates.
 */
#include "Brushes/Brush.h"

#include "Brushes/BrushMeshBuilder.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Models/RequireIndex.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderModel.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

namespace Corvane
{

using Render::RenderModel;
using Render::RenderNode;

namespace
{

/// The box around the points that a list gives. Those that are not finite stay out: the octree could not place them.
template<class List, class ToPoint>
std::optional<Aabb> Enclose(const List& list, ToPoint topoint)
{
    // The box starts inside out, so the first finite point sets both ends. Without such a point
    // min.x stays above max.x and there is no box. The points (1, 2, 3) and (4, 0, 5) give (1, 0,
    // 3) to (4, 2, 5).
    Vec3 min(std::numeric_limits<float>::infinity()), max = -min;
    for (const auto& entry : list)
    {
        const Vec3 point = topoint(entry);
        if (!IsFinite(point)) continue;
        min = Min(min, point);
        max = Max(max, point);
    }
    return min.x <= max.x ? std::optional(Aabb(min, max)) : std::nullopt;
}

void SetFlag(std::vector<uint8_t>& flags, int count, int index, uint8_t flag)
{
    RequireIndex(index, count);
    // The list grows at the first flag that is set. Entries added here are automatic, earlier ones
    // keep their value.
    flags.resize(count, BORDER_AUTOMATIC);
    flags[index] = flag;
}

uint8_t GetFlag(const std::vector<uint8_t>& flags, int index)
{
    // An empty or short list is normal, as nothing fills it before a flag is set; what it lacks
    // counts as automatic.
    return index >= 0 && index < std::ssize(flags) ? flags[index] : uint8_t(BORDER_AUTOMATIC);
}

}

std::shared_ptr<Brush> CreateBrush(std::shared_ptr<World> world)
{
    auto brush = std::make_shared<Brush>();
    brush->AddToWorld(world);
    return brush;
}

std::shared_ptr<Brush> CreateBoxBrush(std::shared_ptr<World> world, float width, float height, float depth)
{
    // Numbers of the corners below: 0 to 3 lie at +y, 4 to 7 under them at -y. The sides do not
    // all run the same way round; Build has the hull orient them.
    constexpr int SIDES[6][4] = { { 0, 1, 2, 3 }, { 4, 5, 6, 7 }, { 0, 1, 5, 4 },
                                  { 2, 3, 7, 6 }, { 1, 2, 6, 5 }, { 0, 3, 7, 4 } };
    // The box is centred on the origin: a width of 2 puts the corners at x = 1 and x = -1.
    const float x = width / 2, y = height / 2, z = depth / 2;
    auto brush = CreateBrush(std::move(world));
    brush->hull->vertices = { { x, y, z },  { -x, y, z },  { -x, y, -z },  { x, y, -z },
                              { x, -y, z }, { -x, -y, z }, { -x, -y, -z }, { x, -y, -z } };
    for (const auto& corners : SIDES) brush->AddFace()->indices.assign(std::begin(corners), std::end(corners));
    brush->Build();
    return brush;
}

Brush::Brush() : hull(Core::CreateConvexHull())
{
    castshadows = true;
    pickmode = PICK_COLLIDER;
    collisiontype = COLLISION_SCENE;
    navobstacle = true;
    renderablecount = 1;
    rendernode = std::make_shared<RenderModel>();
    Post(rendernode, &RenderNode::SetCameraFlag, true);
    Post(rendernode, &RenderNode::SetRenderableCount, renderablecount);
    Post(rendernode, &RenderNode::SetShadows, castshadows);
}

Brush::~Brush()
{
    ClearMeshes();
}

std::shared_ptr<RenderModel> Brush::GetRenderModel() const
{
    // The cast is unchecked and relies on the constructor, which makes the node a RenderModel.
    return std::static_pointer_cast<RenderModel>(rendernode);
}

// Geometry

void Brush::VerticesChanged()
{
    // CopyTo looks at `collideroutdated` to decide whether the copy can share the collider;
    // UpdateCollider clears it.
    pickcollider = nullptr;
    collideroutdated = true;
}

int Brush::AddVertex(float x, float y, float z)
{
    VerticesChanged();
    return hull->AddVertex(x, y, z);
}

int Brush::FindOrAddVertex(const Vec3& position, float tolerance)
{
    VerticesChanged();
    return hull->AddVertex(position.x, position.y, position.z, tolerance);
}

void Brush::SetVertexPosition(int vertex, const Vec3& point)
{
    RequireIndex(vertex, CountVertices());
    VerticesChanged();
    hull->SetVertex(vertex, point, true);
    QueueShadowUpdate();
}

bool Brush::HasFiniteVertices() const
{
    return std::ranges::all_of(hull->vertices, IsFinite<Vec3>);
}

std::shared_ptr<Face> Brush::AddFace(std::shared_ptr<Material> material)
{
    // The meshes no longer match the faces, so the brush shows nothing until it is built again.
    ClearMeshes();
    const auto face = hull->AddFace();
    face->brush = std::static_pointer_cast<Brush>(Self());
    // Its place in `faces`, so it has to be read before the face is added.
    face->index = static_cast<int>(faces.size());
    face->scalevalue = facescalevalue;
    face->SetMaterial(std::move(material));
    return faces.emplace_back(face);
}

int Brush::FindEdgeIndex(int a, int b) const
{
    // Searches edge by edge and compares keys, -1 when no edge joins the two. The number holds
    // only until the hull is updated.
    for (int i = 0; i < CountEdges(); i++)
        if (hull->edges[i]->GetKey() == Core::Edge::GetKey(a, b)) return i;
    return -1;
}

int Brush::GetEdgeVertex(int edge, int end) const
{
    RequireIndex(edge, CountEdges(), u"Index out of range.");
    RequireIndex(end, 2, u"Index out of range.");
    return hull->edges[edge]->indices[end];
}

void Brush::SetVertexFlag(int vertex, uint8_t flag)
{
    SetFlag(vertexflags, CountVertices(), vertex, flag);
}

uint8_t Brush::GetVertexFlag(int vertex) const
{
    return GetFlag(vertexflags, vertex);
}

void Brush::SetEdgeFlag(int edge, uint8_t flag)
{
    SetFlag(edgeflags, CountEdges(), edge, flag);
}

uint8_t Brush::GetEdgeFlag(int edge) const
{
    return GetFlag(edgeflags, edge);
}

void Brush::Clear()
{
    ClearMeshes();
    // A caller may still hold a face that AddFace returned; it must not refer to this brush any
    // longer.
    for (const auto& face : faces) face->brush.reset();
    faces.clear();
    vertexflags.clear();
    edgeflags.clear();
    hull = Core::CreateConvexHull();
}

void Brush::AddMesh(std::shared_ptr<Mesh> mesh)
{
    // Posted first, because the next line moves the mesh away.
    Post(GetRenderModel(), &RenderModel::AddMesh, mesh->rendermesh, 0);
    meshes.push_back(std::move(mesh));
}

void Brush::ClearMeshes()
{
    pickcollider = nullptr;
    if (!meshes.empty()) Post(GetRenderModel(), &RenderModel::ClearMeshes);
    meshes.clear();
    materialmeshes.clear();
}

void Brush::Orphan()
{
    ClearMeshes();
    Entity::Orphan();
}

// Building

bool Brush::Build()
{
    // False when no mesh came out of it: without faces, with too many vertices or with a vertex
    // that is not finite. Bounds and collider are updated even then.
    RebuildMeshes(matrix);
    Settle();
    return !meshes.empty();
}

void Brush::BuildUnseen()
{
    // For a brush that needs its shape but no picture: hull, mapping, bounds and collider are
    // brought up to date and no mesh is made.
    ClearMeshes();
    UpdateHull();
    ProjectTextures(matrix);
    Settle();
}

/// The textures are projected as if the brush stood in that space.
void Brush::RebuildMeshes(const Mat4& space)
{
    // Faces refer to their meshes weakly, so without this list ClearMeshes could free them before
    // BuildMeshes has read them.
    const auto previous = meshes; // the new ones take their painted values
    ClearMeshes();
    UpdateHull();
    BuildMeshes();
    ProjectTextures(space);
    for (const auto& mesh : meshes)
    {
        // Tangents follow from the texture coordinates, so they come after the projection.
        mesh->UpdateTangents();
        mesh->UpdateBounds();
    }
}

/// Edges that are found anew get other numbers, so their flags go by their vertices.
void Brush::UpdateHull()
{
    // Say the edge between vertices 2 and 5 has number 7 before the update and 4 after it: its
    // flag is stored under the key of the two vertices and lands at 4.
    std::unordered_map<uint64_t, uint8_t> flagged;
    for (int i = 0; i < CountEdges(); i++)
        if (GetEdgeFlag(i) != BORDER_AUTOMATIC) flagged[hull->edges[i]->GetKey()] = GetEdgeFlag(i);

    hull->Update();
    hull->OrientFaces();

    if (edgeflags.empty()) return;
    edgeflags.clear();
    // One entry per edge, in the new order. An edge without a stored flag gets 0 from operator[].
    for (const auto& edge : hull->edges) edgeflags.push_back(flagged[edge->GetKey()]);
}

void Brush::BuildMeshes()
{
    // A double, as the sum over heavily subdivided faces could exceed an int.
    double count = 0;
    for (const auto& face : faces) count += BrushMeshBuilder::CountVertices(*face);
    if (count > MAX_MESH_VERTICES) Print("Error: The brush's subdivisions make too many vertices.");

    // Exactly MAX_MESH_VERTICES is still built. Otherwise the faces drop their old meshes, so that
    // none is taken for current.
    if (count <= MAX_MESH_VERTICES && HasFiniteVertices())
        BrushMeshBuilder(*this).Build();
    else
        for (const auto& face : faces) face->mesh.reset();
}

/// The space whose textures it shows.
const Mat4& Brush::GetMappedSpace() const
{
    // A brush that was moved after its last projection still shows the textures of the earlier
    // matrix, and a copy has to look the same.
    return meshes.empty() ? matrix : mappedmatrix;
}

void Brush::UpdateTextureCoordinates()
{
    // Fits the textures to where the brush stands now, on the meshes it has, without a rebuild.
    ProjectTextures(matrix);
}

void Brush::ProjectTextures(const Mat4& space)
{
    mappedmatrix = space;
    for (const auto& face : faces)
    {
        if (!face->HasPlane()) continue;
        face->UpdateTextureMapping(space);
        const auto& [u, v] = face->texturemappingplane;
        // The inverse length of the u normal: 0.5 gives a span of 2. A normal of length 0 gives
        // infinity, for which the vertices get 1 instead.
        const float span = 1 / u.GetNormal().Length();
        for (Vertex& vertex : face->GetPatch())
        {
            const Vec3 point = space * vertex.position;
            vertex.texcoords.x = u.DistanceToPoint(point);
            vertex.texcoords.y = v.DistanceToPoint(point);
            vertex.uvscale = IsFinite(span) ? span : 1;
        }
        if (const auto mesh = face->mesh.lock()) mesh->MarkModified();
    }
}

void Brush::Settle()
{
    QueueShadowUpdate(); // with the box that it leaves
    // Ahead of the octree, which is to get the new box and not the old one.
    UpdateBounds();
    UpdateOctree();
    UpdateCollider();
}

bool Brush::UpdateCollider()
{
    collideroutdated = false;
    // Asked before SetCollider changes both. A brush that gets its first collider does not count,
    // so there physics may come on.
    const bool iscarried = collider && physicsmode == PHYSICS_DISABLED;
    // A vertex that is not finite takes the collider away, and the result is false.
    SetCollider(HasFiniteVertices() ? CreateConvexHullCollider(hull->vertices, 0.001f) : nullptr);
    if (iscarried) SetPhysicsMode(PHYSICS_DISABLED); // a collider switches physics on
    return collider != nullptr;
}

void Brush::UpdateBounds(int flags)
{
    const std::vector<Vec3>& points = hull->vertices;
    // Each flag that is dealt with here is cleared, and the rest goes to Entity::UpdateBounds,
    // also when no vertex is finite.
    if (const auto box = flags & BOUNDS_LOCAL ? Enclose(points, std::identity()) : std::nullopt)
    {
        localbounds = hull->bounds = *box;
        for (const auto& face : faces)
            face->bounds = Enclose(face->indices, [&](int vertex) { return points[vertex]; }).value_or(Aabb());
        QueueBounds(BOUNDS_LOCAL);
        flags &= ~BOUNDS_LOCAL;
    }
    const auto toworld = [&](const Vec3& point) { return matrix * point; };
    // Encloses the transformed vertices, not the transformed local box, which would be larger. A
    // flat diamond with corners at 1 and -1 on x and z, turned by 45 degrees about y, reaches
    // 0.71; its local box would reach 1.41.
    if (const auto box = flags & BOUNDS_GLOBAL ? Enclose(points, toworld) : std::nullopt)
    {
        bounds = *box;
        QueueBounds(BOUNDS_GLOBAL);
        InvalidateRecursiveBounds();
        if (navobstacle) UpdateNavObstacle();
        flags &= ~BOUNDS_GLOBAL;
    }
    Entity::UpdateBounds(flags);
}

// Copies

/// The texture to whose size the coordinates were fitted may be missing by now, or be another one.
static void KeepCoordinates(const Face& source, const Face& copy)
{
    const std::span<Vertex> from = source.GetPatch(), to = copy.GetPatch();
    // Coordinates are carried over only when both patches have the same points in the same order;
    // else the copy keeps what was projected for it.
    if (!std::ranges::equal(from, to, {}, &Vertex::position, &Vertex::position)) return;
    for (size_t i = 0; i < to.size(); i++)
    {
        to[i].texcoords = from[i].texcoords;
        to[i].uvscale = from[i].uvscale;
    }
    if (const auto mesh = copy.mesh.lock()) mesh->MarkModified();
}

void Brush::CopyTo(const std::shared_ptr<Brush>& target)
{
    // Copying onto itself would clear the hull before it is read.
    if (!target || target.get() == this) return;
    target->Clear();
    target->hull = hull->Copy();
    target->faces = target->hull->faces;
    target->vertexflags = vertexflags;
    target->edgeflags = edgeflags;
    for (int i = 0; i < CountFaces(); i++)
    {
        Face& face = *target->faces[i];
        face.brush = target;
        face.index = i;
        face.mesh = faces[i]->mesh; // for its painted values
    }
    // Uses the space of the last projection, which differs from `matrix` when the brush has moved
    // since.
    target->RebuildMeshes(GetMappedSpace());
    // Has to follow the rebuild, whose projection writes the same coordinates.
    for (int i = 0; i < CountFaces(); i++) KeepCoordinates(*faces[i], *target->faces[i]);
    CopyProperties(target);
    target->collideroutdated = false;
    // Without a current collider of its own, the source has none to share, so the target makes one
    // from its copied hull.
    if (!collider || collideroutdated) // else the two share one
    {
        target->UpdateCollider();
        target->SetPhysicsMode(physicsmode); // a collider switches physics on
    }
    target->QueueShadowUpdate();
}

std::shared_ptr<Entity> Brush::Duplicate(std::shared_ptr<World> target, CopyMode mode, bool recursive, bool start)
{
    const auto copy = CreateBrush(std::move(target));
    CopyTo(copy);
    return FinishCopy(copy, mode, recursive, start);
}

std::shared_ptr<Entity> Brush::Copy(std::shared_ptr<World> target, bool recursive, bool start)
{
    return Duplicate(std::move(target), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Brush::Instantiate(std::shared_ptr<World> target, bool recursive, bool start)
{
    return Duplicate(std::move(target), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Brush::ConvertToModel(std::shared_ptr<World> target, bool recursive)
{
    // A brush whose meshes were never made, as after BuildUnseen, gets them now; else the model
    // would be empty.
    if (meshes.empty()) Build();
    const auto model = std::static_pointer_cast<Model>(Entity::ConvertToModel(std::move(target), recursive));
    for (const auto& mesh : meshes)
        if (mesh->type != MESH_LINES) model->AddMesh(mesh);
    // After the meshes are added, so that the bounds take them in.
    model->UpdateBounds();
    return model;
}

}
