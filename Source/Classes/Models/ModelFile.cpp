#include "Entities/KindObject.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Graphics/Materials/Material.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "World/Scenes/Scene.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

namespace
{

std::string GetMapPath(const WString& path)
{
    const WString cased = CasedPath(path);
    return RelativePath(cased.empty() ? path : cased).ToUtf8();
}

/// What it is an instance of in its model file, if any.
const Model* FindPrototype(const Model& model)
{
    if (model.base) return dynamic_cast<const Model*>(model.base->model.get());
    const auto* const parent = model.islimb ? dynamic_cast<const Model*>(model.parent) : nullptr;
    const Model* const above = parent ? FindPrototype(*parent) : nullptr;
    return above && model.limbindex < std::ssize(above->kids)
               ? dynamic_cast<const Model*>(above->kids[model.limbindex].get())
               : nullptr;
}

void TakeShape(Mesh& mesh, const Mesh& other)
{
    mesh.vertices = other.vertices;
    mesh.indices = other.indices;
    mesh.ClearCollider();
    mesh.MarkModified();
    mesh.UpdateBounds();
}

using MeshList = std::vector<std::shared_ptr<Mesh>>;

/// Scripts may hold the present meshes, so those stay where they can.
void RestoreLevel(Model& model, int level, const MeshList& saved)
{
    const auto fits = [](const auto& present, const auto& mesh) { return present->type == mesh->type; };
    const MeshList present = level < std::ssize(model.lods) ? model.lods[level]->meshes : MeshList();
    if (!std::ranges::equal(present, saved, fits))
    {
        model.ClearLod(level);
        for (size_t i = 0; i < saved.size(); i++)
            model.AddMesh(i < present.size() && fits(present[i], saved[i]) ? present[i] : saved[i], level);
    }
    for (size_t i = 0; i < saved.size(); i++)
    {
        Mesh& mesh = *model.lods[level]->meshes[i];
        if (mesh.vertices != saved[i]->vertices || mesh.indices != saved[i]->indices) TakeShape(mesh, *saved[i]);
        const auto& material = saved[i]->materials[0];
        if (material && mesh.materials[0]) material->TakeDrawnTextures(*mesh.materials[0]);
        mesh.SetMaterial(material);
        mesh.guessedname = saved[i]->guessedname;
    }
}

/// For a model whose meshes no file but the map provides.
void RestoreMeshes(Model& model, const nlohmann::json& levels, const Scene& scene)
{
    for (int level = 0; levels.is_array() && level < Model::MAX_LODS; level++)
    {
        MeshList saved;
        if (level < std::ssize(levels) && levels[level].is_array())
            for (const auto& number : levels[level])
                saved.push_back(number.is_number() ? scene.GetMesh(ToInt(number)) : nullptr);
        if (std::ranges::count(saved, nullptr) == 0) RestoreLevel(model, level, saved); // else the file is damaged
    }
}

}

std::vector<int> Model::ListLimbs() const
{
    std::vector<int> places = mergedlimbs;
    for (const auto& kid : kids)
        if (const auto* const limb = dynamic_cast<const Model*>(kid.get()); limb && limb->islimb && limb->IsSaved())
            places.push_back(limb->limbindex);
    return places;
}

/// Whether loading a map makes its meshes anew without the map's help.
bool Model::IsProvidedByFile() const
{
    if (prefabmember || prefab) return true;
    for (const Entity* entity = this; entity; entity = entity->islimb ? entity->parent : nullptr)
    {
        const auto model = dynamic_cast<const Model*>(entity);
        if (model && model->base && !model->base->path.empty()) return true;
    }
    return false;
}

bool Model::Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    const bool provided = IsProvidedByFile(), built = !provided && !GetAllMeshes().empty();
    nlohmann::json member = { { "islimb", islimb && provided } };
    if (const Model* const prototype = provided && !prefabmember ? FindPrototype(*this) : nullptr)
        if (const auto limbs = ListLimbs(); limbs != prototype->ListLimbs()) member["limbs"] = limbs;
    if (base && !base->path.empty())
    {
        member["path"] = GetMapPath(base->path);
        if (!base->secondpath.empty()) member["package"] = RelativePath(base->secondpath).ToUtf8().c_str();
    }
    if (built && scene && !(flags & SAVE_SKIP_MESHES))
    {
        for (const auto& lod : lods)
        {
            std::vector<int> numbers;
            for (const auto& mesh : lod->meshes)
                if (numbers.emplace_back(scene->AddMesh(mesh, stream, flags)) == 0) return false;
            member["lods"].push_back(numbers);
        }
        if (borrowing) member["borrowing"] = true; // two that have left a prefab have the same number
    }
    if (!prefabmember) member["loddistance"] = { loddistance.x, loddistance.y, loddistance.z };
    object["model"].update(member);
    if (!Entity::Save(object, std::move(stream), std::move(scene), flags, std::move(extra))) return false;
    if (const int steps = FindFigure()) object["sharedskeleton"] = steps; // clothes may be a prefab, without "model"
    return true;
}

bool Model::Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    const uint64_t position = stream ? stream->GetPosition() : 0;
    const nlohmann::json& member = KindObject::Member(object, "model");
    const nlohmann::json& distance = KindObject::Member(member, "loddistance");
    if (KindObject::IsArray(distance, 3) && std::ranges::all_of(distance, std::mem_fn(&nlohmann::json::is_number)))
        SetLodDistance(distance[0], distance[1], distance[2]); // for the limbs too, which load theirs later
    if (scene && KindObject::RestoresStandards(object, flags) && !IsProvidedByFile())
    {
        TakeOwnMeshes(); // those of a prefab that this has left stay as they are
        RestoreMeshes(*this, KindObject::Member(member, "lods"), *scene);
    }
    if (KindObject::Member(member, "borrowing") == true) BorrowMeshes();
    if (const nlohmann::json& steps = KindObject::Member(object, "sharedskeleton"); steps.is_number_integer())
        ShareSkeleton(ToInt(steps));
    const bool loaded = Entity::Load(object, stream, std::move(scene), flags, std::move(extra));
    if (stream) stream->Seek(position);
    return loaded;
}

}
