/*
 * Turns the JSON nodes of a glTF file into linked trees with poses in the engine's space. The
 * constructor reads each node and links it to its kids, then sorts out the scene, then walks the
 * trees to refuse rings and excessive depth. Rest matrices are filled in only by ChooseRoot, which
 * has to run afterwards. The nodes point at each other inside one vector that is sized once, so it
 * must not grow.
 */
#include "Loaders/Models/Gltf/GltfNodes.h"

#include "Entities/Decomposition.h"
#include "Math/Math.h"

namespace Corvane::Gltf
{

namespace
{

/// A mirror goes to x.
Pose Decompose(Mat4 matrix)
{
    // Taken before the loop, so that an axis scaled to 0 keeps scale 0 even though it is given a
    // direction.
    const Vec3 lengths = matrix.GetScale();
    for (int axis = 0; axis < 3; axis++) // one that is scaled to nothing has lost its direction
        if (matrix[axis].xyz() == Vec3())
            matrix[axis] = Vec4(matrix[(axis + 1) % 3].xyz().Cross(matrix[(axis + 2) % 3].xyz()), 0);
    const Decomposition parts(matrix, Vec3(1));
    return { matrix.GetTranslation(), IsFinite(parts.rotation) ? parts.rotation : Quat(),
             lengths * Decomposition::GetSigns(parts.scale) };
}

Pose ReadPose(const json& node)
{
    Mat4 m;
    if (GetNumbers(node, "matrix",
                   { &m.i.x, &m.i.y, &m.i.z, &m.i.w, &m.j.x, &m.j.y, &m.j.z, &m.j.w, &m.k.x, &m.k.y, &m.k.z, &m.k.w,
                     &m.t.x, &m.t.y, &m.t.z, &m.t.w }))
        return Decompose(Mirror(m));

    Vec3 position, scale(1);
    Quat rotation;
    GetNumbers(node, "translation", { &position.x, &position.y, &position.z });
    GetNumbers(node, "rotation", { &rotation.x, &rotation.y, &rotation.z, &rotation.w });
    GetNumbers(node, "scale", { &scale.x, &scale.y, &scale.z });
    return { Mirror(position), ReadRotation(rotation), scale };
}

void ListSubtree(Node& node, std::vector<Node*>& list, int depth = 1)
{
    if (depth > Core::MAX_NESTING) RefuseModel("its nodes are nested too deeply");
    list.push_back(&node);
    for (Node* kid : node.kids) ListSubtree(*kid, list, depth + 1);
}

void PlaceSubtree(Node& node, const Mat4& rest)
{
    // The pose is checked besides the product, because the chosen root rests at the identity
    // whatever its pose is.
    if (!IsFinite(rest) || !IsFinite(node.pose.GetMatrix())) RefuseModel("a node's transform is not finite");
    node.rest = rest;
    for (Node* kid : node.kids) PlaceSubtree(*kid, rest * kid->pose.GetMatrix());
}

}

Quat ReadRotation(const Quat& stored)
{
    // A squared length of 0, infinity or NaN cannot be normalized and gives no rotation.
    return std::isnormal(stored.Dot(stored)) ? Mirror(stored.Normalize()) : Quat();
}

Nodes::Nodes(File& file) : all(file.GetAll("nodes").size()), file(file)
{
    for (size_t i = 0; i < all.size(); i++) ReadNode(all[i], file.GetAll("nodes")[i]);
    ReadScene();

    std::vector<Node*> reached;
    for (Node* top : tops) ListSubtree(*top, reached);
    // Each node has at most one parent, so one that no parentless node leads to must hang on a
    // ring: with 0 > 1 > 0, none of the 2 nodes is reached.
    if (reached.size() < all.size()) RefuseModel("its nodes form a ring");
    for (Node* top : roots) ListSubtree(*top, shown);
}

void Nodes::ReadNode(Node& node, const json& object)
{
    node.object = &object;
    node.mesh = GetIndex(object, "mesh", file.GetAll("meshes").size());
    node.skin = GetIndex(object, "skin", file.GetAll("skins").size());
    node.pose = ReadPose(object);
    for (const json& index : GetList(object, "children"))
    {
        Node& kid = Get(index, "children");
        // Also catches a kid that one node lists twice.
        if (std::exchange(kid.parent, &node)) RefuseModel("a node has two parents");
        node.kids.push_back(&kid);
    }
    if (!GetValue(object, "camera").is_null()) file.Omit("cameras");
    if (!GetExtension(object, "KHR_lights_punctual").is_null()) file.Omit("lights");
}

void Nodes::ReadScene()
{
    const json& scenes = file.GetAll("scenes");
    std::set<Node*> listed;
    if (!scenes.empty())
    {
        for (const json& index : GetList(scenes[GetIndex(file.document, "scene", scenes.size()).value_or(0)], "nodes"))
        {
            Node& node = Get(index, "nodes");
            if (node.parent || !listed.insert(&node).second) RefuseModel("a node has two parents");
            tops.push_back(&node);
        }
    }
    // Copied before the nodes outside the scene join: if the scene lists 2 and node 0 has no
    // parent either, roots is {2} and tops {2, 0}.
    roots = tops;
    for (Node& node : all)
        if (!node.parent && !listed.contains(&node)) tops.push_back(&node);
    if (scenes.empty()) roots = tops;
}

void Nodes::ChooseRoot(bool allowed)
{
    // Many files turn or scale their root, and the user's own transform must not undo that.
    if (allowed && roots.size() == 1 && (file.ownexport || roots[0]->pose.GetMatrix() == Mat4())) root = roots[0];
    // Nodes outside the scene are placed too, as a skin may name them as joints.
    for (Node* top : tops) PlaceSubtree(*top, top == root ? Mat4() : top->pose.GetMatrix());
}

}
