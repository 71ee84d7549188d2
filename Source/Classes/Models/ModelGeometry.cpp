#include "Entities/Decomposition.h"
#include "Models/Model.h"
#include "World/Scenes/PrefabParts.h"

#include <unordered_map>

namespace Corvane
{

namespace
{

using Levels = std::vector<std::shared_ptr<Lod>>;

/// What some meshes need when they are merged.
struct Room
{
    void Add(const Mesh& mesh)
    {
        vertices += mesh.vertices.size();
        indices += mesh.indices.size();
    }

    void Reserve(Mesh& mesh) const
    {
        mesh.vertices.Edit().reserve(vertices);
        mesh.indices.Edit().reserve(indices);
    }

    size_t vertices = 0, indices = 0;
};

/// Those of all models below an entity, depth first.
void CollectLevels(const Entity& entity, std::vector<const Levels*>& found)
{
    for (const auto& kid : entity.kids)
    {
        if (const auto model = dynamic_cast<const Model*>(kid.get())) found.push_back(&model->lods);
        CollectLevels(*kid, found);
    }
}

/// With all that `Mesh::Copy` leaves out.
std::shared_ptr<Mesh> CopyWhole(const Mesh& mesh)
{
    auto copy = mesh.Copy();
    copy->name = mesh.name;
    copy->extra = mesh.extra;
    copy->SetRenderLayers(mesh.GetRenderLayers());
    copy->SetTessellation(mesh.GetTessellation());
    return copy;
}

}

/// The mesh of that level into which the source's geometry belongs; a new one when there is none yet.
std::shared_ptr<Mesh> Model::GetMergeTarget(const Mesh& source, int lod)
{
    if (auto mesh = FindMesh(source.materials[0], lod, source.type, source.GetSkinned())) return mesh;
    const auto mesh = CreateMesh(source.type);
    mesh->SetMaterial(source.materials[0]);
    mesh->guessedname = source.guessedname;
    mesh->SetSkinned(source.GetSkinned());
    AppendMesh(mesh, lod);
    return mesh;
}

void Model::Collapse()
{
    const auto levels = lods;
    Clear();

    // Room first: a merged mesh that grew piece by piece would be moved again and again.
    std::vector<const Levels*> sources{ &levels };
    CollectLevels(*this, sources);
    std::unordered_map<Mesh*, Room> rooms;
    for (const Levels* source : sources)
        for (int lod = 0; lod < std::ssize(*source); lod++)
            for (const auto& mesh : (*source)[lod]->meshes) rooms[GetMergeTarget(*mesh, lod).get()].Add(*mesh);
    for (const auto& [target, room] : rooms) room.Reserve(*target);

    for (int lod = 0; lod < std::ssize(levels); lod++)
        for (const auto& mesh : levels[lod]->meshes) mesh->AppendTo(GetMergeTarget(*mesh, lod));
    Entity::RecurseKids(Self());

    mergedlimbs = ListLimbs();
    const auto leaving = kids;
    for (auto kid = leaving.rbegin(); kid != leaving.rend(); ++kid)
    {
        PrefabParts::Free(**kid); // or the instance would lack what it shows
        (*kid)->SetParent(nullptr, true);
    }
    MeshesMoved();
}

void Model::RecurseKids(std::shared_ptr<Object> target)
{
    const auto model = std::dynamic_pointer_cast<Model>(target);
    if (model && model.get() != this)
    {
        const Mat4 relative = model->matrix.Inverse() * matrix;
        for (int lod = 0; lod < std::ssize(lods); lod++)
            for (const auto& mesh : lods[lod]->meshes) mesh->AppendTo(model->GetMergeTarget(*mesh, lod), relative);
    }
    Entity::RecurseKids(std::move(target));
}

void Model::ConvertMeshes(int type, bool recursive)
{
    const auto levels = lods;
    Clear();
    for (int lod = 0; lod < std::ssize(levels); lod++)
        for (const auto& mesh : levels[lod]->meshes) AddMesh(mesh->Convert(type), lod);
    if (!recursive) return;
    for (const auto& kid : GetModelKids()) kid->ConvertMeshes(type, true);
}

/// Each by one other, wherever it stands.
template<class Function>
void Model::ReplaceMeshes(const Function& replace)
{
    const auto levels = lods;
    Clear();
    std::unordered_map<const Mesh*, std::shared_ptr<Mesh>> replacements;
    for (int lod = 0; lod < std::ssize(levels); lod++)
    {
        for (const auto& mesh : levels[lod]->meshes)
        {
            auto& replacement = replacements[mesh.get()];
            if (!replacement) replacement = replace(mesh);
            AddMesh(replacement, lod);
        }
    }
}

void Model::BorrowMeshes()
{
    borrowing = true;
    for (Mesh* mesh : GetAllMeshes()) mesh->lent = true;
}

void Model::TakeOwnMeshes()
{
    if (!borrowing || IsProvidedByFile()) return;
    borrowing = false;
    ReplaceMeshes([](const std::shared_ptr<Mesh>& mesh) { return CopyWhole(*mesh); });
}

/// No change reaches a model that has only borrowed them, nor goes out from one.
std::vector<Mesh*> Model::GetMeshesToChange()
{
    TakeOwnMeshes();
    const auto meshes = GetAllMeshes();
    for (Mesh* mesh : meshes)
    {
        if (!std::exchange(mesh->lent, false)) continue; // as all are that thousands of instances share
        for (const auto& user : mesh->users.Lock())
        {
            const auto model = std::dynamic_pointer_cast<Model>(user);
            if (!model) continue;
            model->TakeOwnMeshes();
            mesh->lent |= model->borrowing;
        }
    }
    return meshes;
}

void Model::MeshesMoved()
{
    QueueShadowUpdate(); // with the box that it had
    UpdateBounds(BOUNDS_ALL);
    UpdateOctree(false);
}

void Model::TranslateMeshes(float x, float y, float z)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->Translate(x, y, z);
    MeshesMoved();
}

void Model::RotateMeshes(float pitch, float yaw, float roll)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->Rotate(pitch, yaw, roll);
    MeshesMoved();
}

void Model::ScaleMeshes(float x, float y, float z)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->Scale(x, y, z);
    MeshesMoved();
}

void Model::BakeScale()
{
    if (skeleton) return; // its bones would keep their places
    if (updatelock > 0) Start();
    const Mat4 before = matrix;
    Entity::BakeScale();
    if (matrix == before) return;

    TakeOwnMeshes();
    ReplaceMeshes(
        [&](const std::shared_ptr<Mesh>& mesh)
        {
            const auto own = mesh->users.Lock().empty() ? mesh : CopyWhole(*mesh);
            own->BakeMatrix(TakeOut(matrix, before));
            return own;
        });
    MeshesMoved();
}

void Model::FlipFaces()
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->FlipFaces();
}

void Model::UpdateNormals(bool recursive)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->UpdateNormals();
    if (!recursive) return;
    for (const auto& kid : GetModelKids()) kid->UpdateNormals(true);
}

void Model::UpdateTangents(bool recursive)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->UpdateTangents();
    if (!recursive) return;
    for (const auto& kid : GetModelKids()) kid->UpdateTangents(true);
}

void Model::BuildMeshColliders()
{
    for (const auto& mesh : lods[0]->meshes)
        if (!mesh->collider && mesh->type >= MESH_TRIANGLES) mesh->BuildCollider();
    for (const auto& kid : GetModelKids()) kid->BuildMeshColliders();
}

}
