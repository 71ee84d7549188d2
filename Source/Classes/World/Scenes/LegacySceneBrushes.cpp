// The brushes of an old map, and how they are merged into a few models.

#include "Brushes/Brush.h"
#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Model.h"
#include "World/Scenes/LegacyReader.h"
#include "World/Scenes/LegacyScene.h"
#include "World/Scenes/MapFile.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>

namespace Corvane::Core
{

namespace
{

constexpr float MAPPING_UNIT = 156.25f;
constexpr float REFERENCE_TEXTURE_SIZE = 1024;
constexpr int SMALLEST_FACE = 44; // bytes

struct Corner
{
    int32_t vertex;
    float texcoords[2]; // the mapping gives them anew
};

/// A file gives the length that a texture of the reference size covers, or before version 26 the face's own texture.
/// A face wants texels for each unit.
void SetMappingScale(Face& face, const Vec2& stored, int version)
{
    Vec2 texels(REFERENCE_TEXTURE_SIZE, REFERENCE_TEXTURE_SIZE);
    if (const auto material = face.GetMaterial(); material && version < 26)
        texels = Vec2(material->GetTextureSize().x, material->GetTextureSize().y);
    for (const int which : { 0, 1 })
        if (const float scale = texels[which] / (stored[which] * MAPPING_UNIT); std::isnormal(scale))
            face.mappingscale[which] = scale;
}

/// As a fan of triangles in world space.
void AppendFace(const Brush& brush, const Face& face, Mesh& mesh)
{
    const Vec3 normal = TransformNormal(face.plane.GetNormal(), brush.matrix, Mat4());
    const auto& [u, v] = face.texturemappingplane;
    const uint32_t first = mesh.CountVertices(), end = first + face.CountIndices();
    for (const int vertex : face.indices)
    {
        const Vec3 point = brush.matrix * brush.GetVertexPosition(vertex);
        mesh.AddVertex(point, normal, Vec2(u.DistanceToPoint(point), v.DistanceToPoint(point)));
    }
    const bool mirrored = brush.matrix.Determinant() < 0;
    for (uint32_t k = first + 2; k < end; k++) mesh.AddPrimitive(first, mirrored ? k : k - 1, mirrored ? k - 1 : k);
}

/// The faces of one mesh. They are counted first: to let so large a mesh grow would cost more than to fill it.
struct MeshContent
{
    void Add(const Brush& brush, const Face& face)
    {
        faces.emplace_back(&brush, &face);
        corners += face.indices.size();
    }

    void Fill(Mesh& mesh) const
    {
        mesh.vertices.Edit().reserve(corners);
        mesh.indices.Edit().reserve((corners - 2 * faces.size()) * 3);
        for (const auto& [brush, face] : faces) AppendFace(*brush, *face, mesh);
        mesh.UpdateBounds();
        mesh.UpdateTangents();
    }

    std::vector<std::pair<const Brush*, const Face*>> faces;
    size_t corners = 0;
};

/// Gathers the faces of brushes: a model for each set of settings, in it a mesh for each material.
class BrushMerger
{
public:
    BrushMerger()
    {
        unseen->SetColor(1, 1, 1, 0);
        unseen->SetAlphaMask(true);
        unseen->SetShadow(false);
    }

    /// The brush is left with its collider. It must live until `Finish`.
    void Merge(Brush& brush)
    {
        brush.BuildUnseen();
        const auto isfinite = [&](const Vec3& vertex) { return IsFinite(brush.matrix * vertex); };
        if (std::ranges::all_of(brush.hull->vertices, isfinite))
            for (const auto& face : brush.faces)
                if (IsDrawn(*face)) contents[&GetMesh(GetCollapseModel(brush), face->materials[0])].Add(brush, *face);
        brush.SetMaterial(unseen);
        brush.SetPickMode(PICK_NONE);
    }

    const std::vector<std::shared_ptr<Model>>& Finish()
    {
        for (const auto& model : models)
        {
            for (const auto& mesh : model->lods[0]->meshes) contents[mesh.get()].Fill(*mesh);
            model->UpdateBounds();
            model->UpdateOctree();
            model->QueueShadowUpdate();
        }
        return models;
    }

private:
    using Settings = std::tuple<int, bool, bool, bool, std::array<uint32_t, 4>>; // bits: not-a-number has no order

    bool IsDrawn(const Face& face)
    {
        if (face.hidden || !face.HasPlane()) return false;
        const Material* const material = face.materials[0].get();
        if (!material) return true;
        const auto [entry, isnew] = drawn.try_emplace(face.materials[0]);
        if (isnew) entry->second = StripDir(material->path).Lower() != u"caulk.mat";
        return entry->second;
    }

    Model& GetCollapseModel(const Brush& brush)
    {
        const auto color = std::bit_cast<std::array<uint32_t, 4>>(brush.color + Vec4(0, 0, 0, 0)); // -0 becomes 0
        auto& model = bysettings[{ brush.collisiontype, brush.navobstacle, brush.castshadows, brush.hidden, color }];
        if (model) return *model;
        model = models.emplace_back(CreateModel(brush.GetWorld()));
        model->collapsedbrush = true;
        model->SetCollisionType(brush.collisiontype);
        model->SetNavObstacle(brush.navobstacle);
        model->SetShadows(brush.castshadows);
        model->SetHidden(brush.hidden);
        model->SetColor(brush.color);
        return *model;
    }

    static Mesh& GetMesh(Model& model, const std::shared_ptr<Material>& material)
    {
        auto mesh = model.FindMesh(material, 0, MESH_TRIANGLES, false);
        if (mesh) return *mesh;
        mesh = model.AddMesh(MESH_TRIANGLES);
        mesh->SetMaterial(material);
        return *mesh;
    }

    const std::shared_ptr<Material> unseen = CreateMaterial(); // for a brush that is built or saved later
    std::vector<std::shared_ptr<Model>> models;
    std::map<Settings, std::shared_ptr<Model>> bysettings;
    std::map<std::shared_ptr<Material>, bool> drawn;
    std::map<const Mesh*, MeshContent> contents;
};

/// As far as the map tells.
bool MayMove(const Entity& entity)
{
    return entity.mass > 0 || !entity.components.empty() || MapFile::FindMember(entity.scenedata, "script");
}

/// What is merged would not follow a parent that moves, nor stay hidden with one until that is shown.
bool CanMerge(const Brush& brush)
{
    if (!brush.collapse || MayMove(brush)) return false;
    for (const Entity* parent = brush.parent; parent; parent = parent->parent)
        if (parent->hidden || MayMove(*parent)) return false;
    return true;
}

/// Those of the list in its order, then those that came with prefabs.
std::vector<std::shared_ptr<Brush>> CollectBrushes(const Scene& scene)
{
    std::vector<std::shared_ptr<Brush>> brushes;
    std::unordered_set<const Brush*> known;
    for (const auto& list : { scene.entities, scene.CollectEntities() })
        for (const auto& entity : list)
            if (auto brush = std::dynamic_pointer_cast<Brush>(entity); brush && known.insert(brush.get()).second)
                brushes.push_back(std::move(brush));
    return brushes;
}

}

std::shared_ptr<Brush> LegacyScene::ReadBrush(Reading& reading)
{
    LegacyReader& file = reading.file;
    const auto brush = CreateBrush(reading.world);
    for (const Vec3& vertex : file.ReadArray<Vec3>(file.ReadCount(sizeof(Vec3)))) brush->AddVertex(vertex);
    for (int n = file.ReadCount(SMALLEST_FACE); n > 0; n--) ReadFace(reading, *brush);
    return brush;
}

/// A face with a corner that names no vertex is dropped.
void LegacyScene::ReadFace(Reading& reading, Brush& brush)
{
    LegacyReader& file = reading.file;
    const auto corners = file.ReadArray<Corner>(file.ReadCount(sizeof(Corner)));
    const bool hidden = file.ReadBool();
    const Vec2 offset = file.Read<Vec2>();
    const float angle = file.ReadFloat();
    file.SkipWords(1);
    const Vec2 scale = file.Read<Vec2>();
    const uint32_t smoothgroups = file.Read<uint32_t>();
    const auto planes = file.version >= 26 ? std::optional(file.Read<Face::MappingPlanes>()) : std::nullopt;
    file.SkipWords(1);
    file.SkipWordsSince(24, 2);
    const auto material = FindMaterial(reading, file.ReadStringRef());

    const auto exists = [&](int vertex) { return vertex >= 0 && vertex < brush.CountVertices(); };
    if (!std::ranges::all_of(corners, exists, &Corner::vertex)) return;

    const auto face = brush.AddFace(material);
    for (const Corner& corner : corners) face->AddIndice(corner.vertex);
    face->SetHidden(hidden);
    face->SetTextureMappingTranslation(offset.x, offset.y);
    face->SetTextureMappingRotation(angle);
    SetMappingScale(*face, scale, file.version);
    face->SetSmoothGroups(smoothgroups);
    if (!planes) return;
    for (const int which : { 0, 1 }) face->SetTextureMappingPlane((*planes)[which], which);
}

/// Brushes that are not merged are built.
void LegacyScene::CollapseBrushes(bool merge)
{
    BrushMerger merger;
    std::unordered_set<const Entity*> merged;
    for (const auto& brush : CollectBrushes(*this))
    {
        brush->collapse = CanMerge(*brush);
        if (!merge || !brush->collapse)
        {
            brush->Build();
            continue;
        }
        merger.Merge(*brush);
        merged.insert(brush.get());
        unlisted.push_back(brush);
    }
    std::erase_if(entities, [&](const auto& entity) { return merged.contains(entity.get()); });
    for (const auto& model : merger.Finish()) entities.push_back(model);
}

}
