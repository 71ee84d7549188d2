/*
 * Plans one skeleton out of the skins in use and fits geometry to it. The constructor plans in a
 * fixed order: read skins, find joints, have the nodes choose their root and rest matrices, then
 * number the bones and bind skins and carried meshes to them. ApplySkin and Attach look up those
 * results to rewrite vertices, and ToKeyFrame converts poses to what a bone can hold. If there are
 * too many bones, the plan is dropped and skins are baked into still vertices.
 */
#include "Loaders/Models/Gltf/GltfRig.h"

#include "Entities/Decomposition.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Animation/Skeleton.h"

namespace Corvane::Gltf
{

namespace
{

constexpr Mat4 FLIP(Vec3(-1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, 1), Vec3());

// The flip is its own inverse, so the same matrix turns the x axis round and back.
Mat4 FlipIf(bool mirrored)
{
    return mirrored ? FLIP : Mat4();
}

bool HasInverse(const Mat4& matrix)
{
    return IsFinite(matrix.Inverse());
}

/// Whether they differ by no more than the rounding of the programs that wrote them.
bool IsAlike(const Mat4& a, const Mat4& b)
{
    // Relative to the length of a's x axis: at length 1 an axis may be off by 0.0001, and a
    // translation of length 10 by 0.0001 * (10 + 0.01), about 0.001.
    constexpr float TOLERANCE = 1e-4f, LEAST_DISTANCE = 0.01f;
    const auto isnear = [](const Vec4& p, const Vec4& q, float size)
    { return p.xyz().DistanceToPoint(q.xyz()) <= TOLERANCE * size; };
    const float scale = a.i.xyz().Length();
    return isnear(a.i, b.i, scale) && isnear(a.j, b.j, scale) && isnear(a.k, b.k, scale) &&
           isnear(a.t, b.t, a.t.xyz().Length() + LEAST_DISTANCE * scale);
}

std::set<const Node*> FindMovedNodes(const File& file, Nodes& nodes)
{
    std::set<const Node*> moved;
    for (const json& animation : file.GetAll("animations"))
    {
        for (const json& channel : GetList(animation, "channels"))
        {
            const json& target = GetObject(channel, "target");
            const json& index = GetValue(target, "node");
            if (!index.is_null() && GetString(target, "path") != "weights") moved.insert(&nodes.Get(index, "node"));
        }
    }
    return moved;
}

/// The vertex's joint in that place. One without weight may be any number.
size_t GetJoint(const Geometry& geometry, size_t vertex, int place, size_t count)
{
    // 0 is in range for every skin, since ReadSkin refuses one without joints.
    if (geometry.vertices[vertex].boneweights[place] == 0) return 0;
    if (geometry.joints[vertex][place] >= count) RefuseModel("a vertex names a joint that its skin does not have");
    return geometry.joints[vertex][place];
}

}

Rig::Rig(File& file, Nodes& nodes) : file(file), nodes(nodes)
{
    for (const Node* node : nodes.shown)
        if (node->mesh && node->skin && !skins.contains(*node->skin))
            skins[*node->skin] = ReadSkin(file.GetAll("skins")[*node->skin]);
    FindJoints();
    // Has to follow FindJoints, which tells whether the root is a joint, and precede PlanBones,
    // which needs the root and the rest matrices.
    nodes.ChooseRoot(nodes.roots.empty() || !joints.contains(nodes.roots[0]));
    PlanBones();
    if (bones.size() <= Skeleton::MAX_BONES) return;

    Print(u"Error: Model " + Core::DescribeModelFile(file.path) + u" has more than " + WString(Skeleton::MAX_BONES) +
          u" bones and cannot be animated.");
    // Without joints Carries is false for every node, and without bones IsAnimated is false. The
    // skins stay, since Freeze needs them.
    bones.clear();
    joints.clear();
    ids.clear();
}

Rig::Skin Rig::ReadSkin(const json& object)
{
    Skin skin;
    for (const json& index : GetList(object, "joints")) skin.joints.push_back(&nodes.Get(index, "joints"));
    if (skin.joints.empty()) RefuseModel("a skin has no joints");
    // These are identities, and stay so if the file stores no matrices.
    skin.inversebinds.resize(skin.joints.size());

    Accessor matrices = file.GetAccessor(object, "inverseBindMatrices", 16, 16);
    if (!matrices) return skin;
    if (matrices.count < skin.joints.size()) RefuseModel("a skin has too few inverse bind matrices");
    matrices.count = skin.joints.size();
    matrices.ForEach<float, 16>([&](size_t i, const auto& values) { skin.inversebinds[i] = Mirror(Mat4(&values[0])); });
    if (!std::ranges::all_of(skin.inversebinds, IsFinite<Mat4>)) RefuseModel("an inverse bind matrix is not finite");
    return skin;
}

// An ancestor counts as a joint only if an animation moves it. In a chain A > B > C with joint C
// and a moving A, joints holds A and C; B still gets a bone from PlanBones.
void Rig::FindJoints()
{
    const std::set<const Node*> moved = FindMovedNodes(file, nodes);
    for (const auto& [index, skin] : skins)
        for (const Node* joint : skin.joints)
            for (const Node* node = joint; node; node = node->parent)
                if (node == joint || moved.contains(node)) joints.insert(node);
}

bool Rig::Carries(const Node& node) const
{
    return joints.contains(&node) || (node.parent && Carries(*node.parent));
}

std::optional<int> Rig::FindBone(const Node& node) const
{
    const auto entry = ids.find(&node);
    return entry == ids.end() ? std::nullopt : std::optional(entry->second);
}

KeyFrame Rig::ToKeyFrame(const Pose& pose, int bone)
{
    const Vec3 signs = Decomposition::GetSigns(pose.scale), size = pose.scale * signs;
    // The one scale is the mean of the three sizes: (1, 1, 1.3) becomes 1.1, which is off by about
    // 0.245 and so reported, as the limit is 0.011.
    KeyFrame frame{ pose.position, (size.x + size.y + size.z) / 3, pose.rotation };
    if (size.DistanceToPoint(Vec3(frame.scale)) > 0.01f * frame.scale) file.Omit("uneven scale of a bone");

    const int parent = bones[bone].parent;
    const bool own = bones[bone].mirrored, inherited = parent >= 0 && bones[parent].mirrored;
    if (!own && !inherited && signs == Vec3(1)) return frame;
    // Undoes the parent's turned x axis and applies the bone's own. For a node's own pose the
    // mirrors cancel and leave a pure rotation: signs (-1, 1, 1) below an unmirrored parent meet
    // the bone's own flip.
    const Mat4 local = FlipIf(inherited) * Mat4(pose.position, pose.rotation, signs) * FlipIf(own);
    frame.position = local.GetTranslation();
    frame.rotation = Decomposition(local, Vec3(1)).rotation;
    return frame;
}

void Rig::AddBones(const Node& node, int parent, const std::set<const Node*>& needed)
{
    if (!needed.contains(&node)) return;
    int id = parent;
    if (&node != nodes.root)
    {
        // By the signs, since the determinant of a node that rests at scale 0 has none.
        const Vec3 signs = Decomposition::GetSigns(node.pose.scale);
        id = ids[&node] = static_cast<int>(bones.size());
        // A second mirror cancels the first, so an odd number of negative signs below a mirrored
        // parent gives false. The bone has to be in the list before ToKeyFrame looks it up by id.
        bones.push_back(
            { &node, parent, (signs.x * signs.y * signs.z < 0) != (parent >= 0 && bones[parent].mirrored) });
        const KeyFrame pose = ToKeyFrame(node.pose, id);
        bones[id].rest =
            (parent >= 0 ? bones[parent].rest : Mat4()) * Mat4(pose.position, pose.rotation, Vec3(pose.scale));
    }
    for (const Node* kid : node.kids) AddBones(*kid, id, needed);
}

void Rig::PlanBones()
{
    std::set<const Node*> needed;
    // Stops at the first ancestor already in the set, as all above it are in as well.
    for (const Node* node : joints)
        while (node && needed.insert(node).second) node = node->parent;
    // All bones with a node come before any further binding, so ids.size() marks where those
    // start, which Bind relies on.
    for (const Node* top : nodes.tops) AddBones(*top, -1, needed);

    for (auto& [index, skin] : skins) BindSkin(skin);
    for (const Node* node : nodes.shown)
        if (node->mesh && !node->skin && Carries(*node)) BindCarried(*node);
    for (PlannedBone& bone : bones)
        if (!bone.inversebind) bone.inversebind = HasInverse(bone.rest) ? bone.rest.Inverse() : Mat4();
}

/// The bone that moves like this one and has that inverse bind matrix.
int Rig::Bind(int bone, const Mat4& inversebind)
{
    if (!IsFinite(inversebind)) RefuseModel("an inverse bind matrix is not finite");
    // The first binding takes the bone itself. With 10 node bones, a second, different matrix for
    // bone 3 becomes bone 10 with parent 3, and the same matrix again finds bone 10.
    if (!bones[bone].inversebind) bones[bone].inversebind = inversebind;
    if (bones.size() > Skeleton::MAX_BONES || IsAlike(*bones[bone].inversebind, inversebind)) return bone;
    for (size_t id = ids.size(); id < bones.size(); id++)
        if (bones[id].parent == bone && IsAlike(*bones[id].inversebind, inversebind)) return static_cast<int>(id);
    bones.push_back({ .parent = bone, .rest = bones[bone].rest, .inversebind = inversebind });
    return static_cast<int>(bones.size()) - 1;
}

/// Files keep skinned vertices in any space, while bounds and picks take them as they are: so they are moved to where
/// the first joint has them at rest.
void Rig::BindSkin(Skin& skin)
{
    skin.placement = skin.joints[0]->rest * skin.inversebinds[0];
    if (!HasInverse(skin.placement)) skin.placement = Mat4();
    // Cancels the placement within each matrix, so the vertices can be moved without changing
    // where the joints take them.
    const Mat4 back = skin.placement.Inverse();
    for (size_t i = 0; i < skin.joints.size(); i++)
    {
        const int bone = ids.at(skin.joints[i]);
        const Mat4 rest = bones[bone].rest;
        // What the bone lacks: to be mirrored, or scaled unevenly.
        const Mat4 shape = HasInverse(rest) ? rest.Inverse() * skin.joints[i]->rest : FlipIf(bones[bone].mirrored);
        skin.bones.push_back(Bind(bone, shape * skin.inversebinds[i] * back));
    }
}

void Rig::BindCarried(const Node& node)
{
    Mat4 offset;
    const Node* holder = &node;
    // Ends at the joint above at the latest, since Carries held for the node and each joint has a
    // bone.
    for (; !ids.contains(holder); holder = holder->parent) offset = holder->pose.GetMatrix() * offset;
    const int bone = ids.at(holder);
    const Mat4 rest = bones[bone].rest;
    // Vertices are stored where they rest in the model, and the inverse takes them back to the
    // bone.
    if (HasInverse(rest))
        attachments[&node] = { node.rest, Bind(bone, rest.Inverse()) };
    else // it rests at scale 0, to grow in an animation
        attachments[&node] = { FlipIf(bones[bone].mirrored) * offset, Bind(bone, Mat4()) };
}

void Rig::ApplySkin(Geometry& geometry, size_t index) const
{
    const Skin& skin = skins.at(index);
    if (!IsAnimated()) return Freeze(geometry, skin);
    geometry.Transform(skin.placement);
    for (size_t i = 0; i < geometry.vertices.size(); i++)
        for (int place = 0; place < 4; place++)
            geometry.vertices[i].boneindices[place] =
                uint8_t(skin.bones[GetJoint(geometry, i, place, skin.bones.size())]);
}

// Does once on the vertices what the joints would do at rest: each is moved by the weighted sum of
// its joints' matrices. These use the nodes' own rest, so uneven scale is kept.
void Rig::Freeze(Geometry& geometry, const Skin& skin) const
{
    geometry.Transform(skin.placement);
    const Mat4 back = skin.placement.Inverse();
    std::vector<Mat4> matrices;
    for (size_t i = 0; i < skin.joints.size(); i++)
        matrices.push_back(skin.joints[i]->rest * skin.inversebinds[i] * back);

    for (size_t i = 0; i < geometry.vertices.size(); i++)
    {
        Vertex& vertex = geometry.vertices[i];
        Vec3 position, normal;
        for (int place = 0; place < 4; place++)
        {
            const Mat4& matrix = matrices[GetJoint(geometry, i, place, matrices.size())];
            position += matrix * vertex.position * vertex.boneweights[place];
            normal += TransformDirection(vertex.normal, matrix) * vertex.boneweights[place];
        }
        vertex.position = position;
        vertex.normal = normal.Normalize();
        // Cleared last, because GetJoint reads them.
        vertex.boneweights = {};
    }
}

void Rig::Attach(Geometry& geometry, const Node& carried) const
{
    // Throws for a node that BindCarried has not handled.
    const Attachment& attachment = attachments.at(&carried);
    geometry.Transform(attachment.placement);
    for (Vertex& vertex : geometry.vertices)
    {
        vertex.boneweights = { 1, 0, 0, 0 };
        vertex.boneindices[0] = static_cast<uint8_t>(attachment.bone);
    }
}

}
