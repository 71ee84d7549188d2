#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfGeometry.h"
#include "Loaders/Models/Gltf/GltfNodes.h"
#include "Models/Animation/Sequence.h"

namespace Corvane::Gltf
{

/// Folds all skins of a file into the one skeleton that a model can have.
///
/// The bones are the joints and their ancestors. A bone has one inverse bind matrix, so a joint that is bound in
/// several ways gets a child bone for each further one. A bone has one scale, so it cannot mirror: where its node does,
/// its x axis is turned round, and turned back for its kids and its vertices.
class Rig
{
public:
    struct PlannedBone
    {
        const Node* node = nullptr; // none for a further binding of its parent
        int parent = -1;
        bool mirrored = false;
        Mat4 rest = {}; // as the skeleton will have it, with even scales
        std::optional<Mat4> inversebind = {};
    };

    /// Chooses the root of the nodes too, since no joint can be it.
    Rig(File& file, Nodes& nodes);

    /// False without skins, and for more bones than a skeleton has: skins are then frozen as they rest.
    bool IsAnimated() const { return !bones.empty(); }

    /// Whether it is a joint or lies below one. Such a node makes no model; its meshes follow a bone.
    bool Carries(const Node& node) const;

    void ApplySkin(Geometry& geometry, size_t skin) const;
    void Attach(Geometry& geometry, const Node& carried) const;

    /// The pose of a bone's node as the bone takes it.
    KeyFrame ToKeyFrame(const Pose& pose, int bone);
    std::optional<int> FindBone(const Node& node) const;

    std::vector<PlannedBone> bones; // by id; parents come first

private:
    struct Skin
    {
        std::vector<const Node*> joints;
        std::vector<Mat4> inversebinds;
        Mat4 placement; // moves its vertices to where they rest
        std::vector<int> bones;
    };

    struct Attachment
    {
        Mat4 placement;
        int bone;
    };

    Skin ReadSkin(const json& object);
    void FindJoints();
    void AddBones(const Node& node, int parent, const std::set<const Node*>& needed);
    void PlanBones();
    int Bind(int bone, const Mat4& inversebind);
    void BindSkin(Skin& skin);
    void BindCarried(const Node& node);
    void Freeze(Geometry& geometry, const Skin& skin) const;

    File& file;
    Nodes& nodes;
    std::map<size_t, Skin> skins; // that are in use
    std::set<const Node*> joints;
    std::map<const Node*, int> ids;
    std::map<const Node*, Attachment> attachments;
};

}
