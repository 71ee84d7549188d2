#include "Models/Mesh.h"

#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/RequireIndex.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace Corvane
{

using Render::RenderMesh;

namespace
{

constexpr auto ALL_EDGES = static_cast<uint8_t>(EdgeFlags::ALL);
constexpr const char16_t* VERTEX_OUT_OF_RANGE = u"Vertex index out of range";

const Vertex& GetVertex(const Mesh& mesh, int vertex)
{
    RequireIndex(vertex, mesh.vertices.size());
    return mesh.vertices[vertex];
}

bool HasRepeats(std::span<const uint32_t> corners)
{
    for (size_t a = 1; a < corners.size(); a++)
        for (size_t b = 0; b < a; b++)
            if (corners[a] == corners[b]) return true;
    return false;
}

bool Refuse(const char* line)
{
    Print(line);
    return false;
}

}

std::shared_ptr<Mesh> CreateMesh(int type, std::vector<Vertex> vertices, std::vector<uint32_t> indices)
{
    if (type < MESH_POINTS || type > MESH_QUADS || indices.size() % type != 0) return nullptr;
    if (std::ranges::any_of(indices, [&](uint32_t index) { return index >= vertices.size(); })) return nullptr;

    auto mesh = std::make_shared<Mesh>(type);
    mesh->vertices = std::move(vertices);
    mesh->indices = std::move(indices);
    mesh->UpdateBounds();
    return mesh;
}

Mesh::Mesh(int type) : type(type), rendermesh(std::make_shared<RenderMesh>(type))
{
    Post(rendermesh, &RenderMesh::Initialize);
}

Mesh::~Mesh()
{
    RenderMesh::GetManager().Post(std::move(rendermesh), &RenderMesh::Release);
}

std::shared_ptr<Mesh> Mesh::Copy() const
{
    auto copy = CreateMesh(type);
    copy->vertices = vertices;
    copy->indices = indices;
    copy->edgeflags = edgeflags;
    copy->bounds = bounds;
    copy->SetSkinned(skinned);
    for (int slot = 0; slot < MATERIAL_SLOTS; slot++) copy->SetMaterial(materials[slot], slot);
    copy->guessedname = guessedname;
    copy->rendermesh->common = true;
    copy->MarkModified();
    return copy;
}

bool Mesh::Validate() const
{
    if (indices.size() % type != 0) return Refuse("Error: Invalid mesh indices array size.");
    Corners corners;
    for (size_t p = 0; p < indices.size() / type; p++)
    {
        if (!GetCorners(p, corners)) return Refuse("Error: Indice out of range.");
        if (HasRepeats(std::span(corners).first(type))) return Refuse("Error: Polygon uses vertex more than once.");
    }
    return true;
}

/// In powers of two, as the lists grow.
void Mesh::Weigh()
{
    weight.Set(std::bit_ceil(vertices.size() * sizeof(Vertex) + indices.size() * sizeof(uint32_t)));
}

void Mesh::MarkModified()
{
    Weigh();
    if (modified) return;
    GameEngine::Get()->modifiedmeshes.Insert(std::static_pointer_cast<Mesh>(Self()));
    modified = true;
    RefreshShadows();
}

/// A lamp keeps its shadow map until something near it changes.
void Mesh::RefreshShadows()
{
    for (const auto& user : users.Lock())
    {
        user->QueueShadowUpdate();
        Post(user->rendernode, &Render::RenderNode::Deform, INFINITY);
    }
}

/// Thousands of instances may share the mesh, and each be given a material: the next frame tells them all, once.
void Mesh::LookChanged()
{
    if (std::exchange(lookchanged, true)) return;
    GameEngine::Get()->modifiedmeshes.Insert(std::static_pointer_cast<Mesh>(Self()));
}

void Mesh::GeometryChanged()
{
    ClearCollider();
    MarkModified();
}

void Mesh::ClearCollider()
{
    if (collider) collider = nullptr;
}

int Mesh::AddVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords, float displacement)
{
    const int index = CountVertices();
    if (type == MESH_POINTS)
    {
        ListCorners();
        indices.Edit().push_back(index);
    }
    const Vec3 point = vertices.Edit().emplace_back(position, normal, texcoords, displacement).position;
    if (index == 0)
        bounds = Aabb(point, point);
    else if (point.x < bounds.min.x || point.y < bounds.min.y || point.z < bounds.min.z || point.x > bounds.max.x ||
             point.y > bounds.max.y || point.z > bounds.max.z)
        bounds.Merge(point);
    GeometryChanged();
    return index;
}

int Mesh::AddVertex(float x, float y, float z, float nx, float ny, float nz, float u, float v, float displacement)
{
    return AddVertex(Vec3(x, y, z), Vec3(nx, ny, nz), Vec2(u, v), displacement);
}

int Mesh::FindOrAddVertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords)
{
    const auto matches = [&](const Vertex& vertex)
    {
        return vertex.position.DistanceToPoint(position) <= 0.01f && vertex.normal.Dot(normal) >= 0.99f &&
               (vertex.texcoords.xy() - texcoords).Length() <= 0.01f;
    };
    const auto found = std::ranges::find_if(vertices, matches);
    return found != vertices.end() ? static_cast<int>(found - vertices.begin())
                                   : AddVertex(position, normal, texcoords);
}

void Mesh::SetVertices(const std::vector<Vertex>& records)
{
    if (records.size() > vertices.size()) RuntimeError(u"Vertex array too big");
    std::vector<Vertex>& edited = vertices.Edit();
    if (&records != &edited) std::ranges::copy(records, edited.begin());
    ComputeBounds();
    GeometryChanged();
}

Vertex& Mesh::EditVertex(int vertex)
{
    RequireIndex(vertex, vertices.size());
    MarkModified();
    return vertices.Edit()[vertex];
}

void Mesh::SetVertexPosition(int vertex, const Vec3& position)
{
    EditVertex(vertex).position = position;
    ClearCollider();
}

void Mesh::SetVertexNormal(int vertex, const Vec3& normal)
{
    EditVertex(vertex).normal = normal;
}

void Mesh::SetVertexAltNormal(int vertex, const Vec3& normal)
{
    EditVertex(vertex).altnormal = normal;
}

void Mesh::SetVertexTexCoords(int vertex, const Vec2& texcoords, int set)
{
    RequireIndex(set, 2);
    Vec4& both = EditVertex(vertex).texcoords;
    both[2 * set] = texcoords.x;
    both[2 * set + 1] = texcoords.y;
}

void Mesh::SetVertexColor(int vertex, const Vec4& color)
{
    EditVertex(vertex).color = color;
}

void Mesh::SetVertexDisplacement(int vertex, float displacement)
{
    EditVertex(vertex).displacement = displacement;
}

void Mesh::SetVertexUVScale(int vertex, float scale)
{
    EditVertex(vertex).uvscale = scale;
}

void Mesh::SetVertexParam(int vertex, int param, float value)
{
    RequireIndex(param, 4);
    EditVertex(vertex).params[param] = std::clamp(value, 0.0f, 1.0f);
}

Vec3 Mesh::GetVertexPosition(int vertex) const
{
    RequireIndex(vertex, vertices.size(), VERTEX_OUT_OF_RANGE);
    return vertices[vertex].position;
}

Vec3 Mesh::GetVertexNormal(int vertex) const
{
    return GetVertex(*this, vertex).normal;
}

Vec2 Mesh::GetVertexTexCoords(int vertex, int set) const
{
    RequireIndex(set, 2);
    const Vec4& both = GetVertex(*this, vertex).texcoords;
    return { both[2 * set], both[2 * set + 1] };
}

Vec4 Mesh::GetVertexColor(int vertex) const
{
    return GetVertex(*this, vertex).color;
}

float Mesh::GetVertexDisplacement(int vertex) const
{
    RequireIndex(vertex, vertices.size(), VERTEX_OUT_OF_RANGE);
    return vertices[vertex].displacement;
}

float Mesh::GetVertexUVScale(int vertex) const
{
    return GetVertex(*this, vertex).uvscale;
}

Vec3 Mesh::GetVertexTangent(int vertex) const
{
    return GetVertex(*this, vertex).tangent;
}

Vec3 Mesh::GetVertexBitangent(int vertex) const
{
    return GetVertex(*this, vertex).bitangent;
}

float Mesh::GetVertexParam(int vertex, int param) const
{
    RequireIndex(param, 4);
    return GetVertex(*this, vertex).params[param];
}

int Mesh::AddCorners(std::span<const uint32_t> corners, EdgeFlags edges)
{
    if (static_cast<int>(corners.size()) != type) RuntimeError(u"Wrong number of primtive indices.");
    if (HasRepeats(corners))
    {
        Print("Error: Primtive uses same vertex multiple times");
        return -1;
    }
    std::vector<uint32_t>& edited = indices.Edit();
    edited.insert(edited.end(), corners.begin(), corners.end());
    const size_t count = indices.size() / corners.size();
    if (!edgeflags.empty() || edges != EdgeFlags::ALL)
    {
        edgeflags.resize(count, ALL_EDGES);
        edgeflags.back() = static_cast<uint8_t>(edges);
    }
    GeometryChanged();
    return static_cast<int>(count) - 1;
}

int Mesh::AddPrimitive(uint32_t a, uint32_t b, EdgeFlags edges)
{
    return AddCorners(std::array{ a, b }, edges);
}

int Mesh::AddPrimitive(uint32_t a, uint32_t b, uint32_t c, EdgeFlags edges)
{
    return AddCorners(std::array{ a, b, c }, edges);
}

int Mesh::AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t d, EdgeFlags edges)
{
    return AddCorners(std::array{ a, b, c, d }, edges);
}

int Mesh::GetPrimitiveVertex(int primitive, int corner) const
{
    RequireIndex(corner, type);
    const int64_t position = int64_t(primitive) * type + corner;
    RequireIndex(position, CountCorners());
    return static_cast<int>(indices.empty() ? position : indices[position]);
}

void Mesh::SetPrimitiveVertex(int primitive, int corner, uint32_t vertex)
{
    RequireIndex(corner, type);
    RequireIndex(primitive, indices.size() / type);
    indices.Edit()[size_t(primitive) * type + corner] = vertex;
    GeometryChanged();
}

void Mesh::SetPrimitiveEdges(int primitive, int edges)
{
    RequireIndex(primitive, CountPrimitives());
    if (edgeflags.empty() && edges == ALL_EDGES) return;
    edgeflags.resize(CountPrimitives(), ALL_EDGES);
    edgeflags[primitive] = static_cast<uint8_t>(edges);
    MarkModified();
}

int Mesh::GetPrimitiveEdges(int primitive) const
{
    RequireIndex(primitive, edgeflags.size());
    return edgeflags[primitive];
}

int Mesh::CountEdges() const
{
    return type < MESH_TRIANGLES || indices.size() < 2 ? 0 : static_cast<int>(indices.size());
}

int Mesh::GetEdgeVertex(int edge, int end) const
{
    constexpr const char16_t* message = u"Index out of range.";
    RequireIndex(end, 2, message);
    RequireIndex(edge, CountEdges(), message);
    const int position = edge - edge % type + (edge % type + end) % type;
    RequireIndex(position, indices.size(), message); // the last primitive may be unfinished
    return static_cast<int>(indices[position]);
}

int Mesh::AddIndice(uint32_t vertex)
{
    ClearCollider();
    indices.Edit().push_back(vertex);
    return static_cast<int>(indices.size()) - 1;
}

void Mesh::SetIndice(int position, uint32_t vertex)
{
    RequireIndex(position, indices.size());
    indices.Edit()[position] = vertex;
    ClearCollider();
}

void Mesh::SetTriangleVertex(int triangle, int corner, uint32_t vertex)
{
    const int64_t position = int64_t(triangle) * 3 + corner;
    RequireIndex(position, indices.size());
    SetIndice(static_cast<int>(position), vertex);
}

void Mesh::SetIndices(const std::vector<uint32_t>& list)
{
    if (list.size() > indices.size()) RuntimeError(u"Indice array too big");
    const size_t size = indices.size();
    indices = list;
    indices.Edit().resize(size, 0);
    GeometryChanged();
}

/// Gives a mesh without indices those that say the same.
void Mesh::ListCorners()
{
    if (!indices.empty()) return;
    std::vector<uint32_t>& edited = indices.Edit();
    edited.resize(vertices.size() - vertices.size() % type);
    std::iota(edited.begin(), edited.end(), 0u);
}

std::vector<uint32_t> Mesh::GetUsableIndices() const
{
    const auto exists = [count = vertices.size()](uint32_t index) { return index < count; };
    if (!indices.empty() && indices.size() % type == 0 && std::ranges::all_of(indices, exists)) return indices;

    std::vector<uint32_t> usable;
    usable.reserve(CountCorners());
    Corners corners;
    for (int p = 0, count = CountPrimitives(); p < count; p++)
        if (GetCorners(p, corners)) usable.insert(usable.end(), corners.begin(), corners.begin() + type);
    return usable;
}

void Mesh::SetMaterial(std::shared_ptr<Material> material, int slot)
{
    RequireIndex(slot, MATERIAL_SLOTS);
    if (materials[slot] == material) return;
    Post(rendermesh, &RenderMesh::SetMaterial, material ? material->render : nullptr, slot);
    materials[slot] = std::move(material);
    if (slot == 0) guessedname.clear();
    if (materials[slot] && materials[slot]->GetRelief() > 0)
        GameEngine::Get()->reshapedmeshes.Insert(std::static_pointer_cast<Mesh>(Self()));
    LookChanged();
}

std::shared_ptr<Material> Mesh::GetMaterial(int slot) const
{
    RequireIndex(slot, MATERIAL_SLOTS);
    return HideLost(materials[slot]);
}

void Mesh::SetRenderLayers(int layers)
{
    if (renderlayers == layers) return;
    renderlayers = layers;
    Post(rendermesh, &RenderMesh::SetRenderLayers, layers);
    LookChanged();
}

void Mesh::SetSkinned(bool mode)
{
    if (skinned == mode) return;
    skinned = mode;
    MarkModified();
    Post(rendermesh, &RenderMesh::SetSkinned, mode);
}

void Mesh::SetTessellation(bool mode)
{
    if (tessellation == mode) return;
    tessellation = mode;
    Post(rendermesh, &RenderMesh::SetTessellated, mode);
    LookChanged();
}

}
