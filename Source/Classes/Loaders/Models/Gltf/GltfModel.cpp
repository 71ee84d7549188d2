/*
 * Builds a Model from a glTF file that has been opened. Nodes that no bone carries become a tree
 * of models, made from the root down. Meshes that bones move are gathered on the root afterwards,
 * and the skeleton with its animations comes last. The nodes, the rig and the materials are shared
 * by these steps through the reader, which lives for a single call.
 */
#include "Loaders/Models/Gltf/GltfModel.h"

#include "Loaders/Models/Gltf/GltfAnimations.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"

namespace Corvane::Gltf
{

namespace
{

using Meshes = std::vector<std::shared_ptr<Mesh>>;

void SetPose(Model& model, const Pose& pose)
{
    model.position = pose.position;
    model.quaternion = pose.rotation;
    // An identity rotation gives exact zeros without going through the conversion.
    model.rotation = pose.rotation == Quat() ? Vec3() : pose.rotation.ToEuler();
    model.scale = pose.scale;
}

void ReadProperties(Model& model, const json& node)
{
    model.name = GetString(node, "name");
    if (const json& own = GetExtra(node, "corvane"); !own.is_null()) model.ApplyProperties(own);
    if (const json& user = GetExtra(node, "user"); !user.is_null()) model.properties = quillmere::table::FromJson(user);
}

class ModelReader
{
public:
    explicit ModelReader(File& file) : file(file), nodes(file), rig(file, nodes), materials(file) {}

    std::shared_ptr<Model> Read();

private:
    std::vector<Geometry> ReadMesh(const Node& node);
    const Meshes& GetSharedMeshes(const Node& node);
    void FillModel(const std::shared_ptr<Model>& model, const Node& node);
    void AddKids(const std::shared_ptr<Model>& model, const std::vector<Node*>& kids);
    void AddMeshesOfBones(Model& root);
    void AddSkeleton(Model& root);

    File& file;
    // Declared before the rig, which is constructed from it: members are made in the order of
    // their declaration.
    Nodes nodes;
    Rig rig;
    Materials materials;
    std::map<size_t, Meshes> meshes;
};

std::vector<Geometry> ModelReader::ReadMesh(const Node& node)
{
    return ReadGeometry(file, materials, file.GetAll("meshes")[*node.mesh], node.skin.has_value());
}

const Meshes& ModelReader::GetSharedMeshes(const Node& node)
{
    // Nodes that show the same mesh without a skin get the same Mesh objects, read at the first
    // use.
    const auto [entry, added] = meshes.try_emplace(*node.mesh);
    if (added)
        for (Geometry& geometry : ReadMesh(node)) entry->second.push_back(geometry.TakeMesh());
    return entry->second;
}

void ModelReader::FillModel(const std::shared_ptr<Model>& model, const Node& node)
{
    // A skinned mesh is left to AddMeshesOfBones, which puts it on the root.
    if (node.mesh && !node.skin)
        for (const auto& mesh : GetSharedMeshes(node)) model->AddMesh(mesh);
    ReadProperties(*model, *node.object);
    AddKids(model, node.kids);
}

/// From the top down, so that no subtree is moved twice.
void ModelReader::AddKids(const std::shared_ptr<Model>& model, const std::vector<Node*>& kids)
{
    for (const Node* node : kids)
    {
        // A carried node gets no model, and this walk does not enter its kids. AddMeshesOfBones
        // picks up the meshes.
        if (rig.Carries(*node)) continue;
        const auto kid = CreateModel(nullptr);
        SetPose(*kid, node->pose);
        kid->SetParent(model, false);
        FillModel(kid, *node);
    }
}

/// They belong to the root, which has the skeleton. The place of a skinned mesh's own node does not count.
void ModelReader::AddMeshesOfBones(Model& root)
{
    // Pairs of mesh and skin. Two nodes with mesh 2 and skin 0 would put the same thing in the
    // same place, so the second is passed over; mesh 2 with skin 1 is still added.
    std::set<std::pair<size_t, size_t>> skinned;
    for (const Node* node : nodes.shown)
    {
        if (!node->mesh) continue;
        // An unskinned mesh goes on only when a bone carries its node, as FillModel has dealt with
        // the others.
        if (node->skin ? !skinned.emplace(*node->mesh, *node->skin).second : !rig.Carries(*node)) continue;
        // Read anew instead of shared, because the rig works on this geometry for one skin or one
        // node.
        for (Geometry& geometry : ReadMesh(*node))
        {
            if (node->skin)
                rig.ApplySkin(geometry, *node->skin);
            else
                rig.Attach(geometry, *node);
            const auto mesh = geometry.TakeMesh();
            mesh->SetSkinned(rig.IsAnimated());
            root.AddMesh(mesh);
        }
    }
}

void ModelReader::AddSkeleton(Model& root)
{
    for (int id = 0; id < std::ssize(rig.bones); id++)
    {
        const Rig::PlannedBone& planned = rig.bones[id];
        // The parent is looked up among the bones made so far, so the rig must list parents before
        // their kids.
        const auto bone = Core::MakeBone(root, planned.parent < 0 ? nullptr : root.skeleton->bones[planned.parent], id);
        bone->inversebindmatrix = *planned.inversebind;
        // A bone without a node keeps the name and pose it was made with.
        if (!planned.node) continue;
        const KeyFrame pose = rig.ToKeyFrame(planned.node->pose, id);
        bone->name = GetString(*planned.node->object, "name");
        bone->position = pose.position;
        bone->quaternion = pose.rotation;
        bone->scale = pose.scale;
    }
    // The bones must exist by now, and the skeleton is finished after the animations. Without
    // bones there may be no skeleton at all.
    ReadAnimations(file, nodes, rig, root.skeleton.get());
    if (root.skeleton) Core::FinishSkeleton(*root.skeleton, Core::BindPose::GIVEN);
}

std::shared_ptr<Model> ModelReader::Read()
{
    const auto root = CreateModel(nullptr);
    // A single top node becomes the model itself. Otherwise the model is an extra parent above the
    // top nodes.
    if (nodes.root)
    {
        SetPose(*root, nodes.root->pose);
        // The root's matrix has to be up to date before kids are attached below it.
        root->UpdateMatrix();
        FillModel(root, *nodes.root);
    }
    else
        AddKids(root, nodes.roots);
    AddMeshesOfBones(*root);
    AddSkeleton(*root);
    return root;
}

}

std::shared_ptr<Model> ReadModel(File& file)
{
    return ModelReader(file).Read();
}

}
