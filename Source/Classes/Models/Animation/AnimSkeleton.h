#pragma once

#include "Models/Animation/AnimationManager.h"
#include "Models/Animation/PackedBone.h"

namespace Corvane::Animation
{

/// A bone on the animation side.
struct AnimBone
{
    /// What only a bone has that was animated on its own.
    struct OwnPlayback
    {
        AnimationManager manager;
        std::map<int, uint64_t> endtimes; // when each layer last ran out
    };

    KeyFrame pose;
    KeyFrame beneath; // each step begins with it, so it shows through what has not blended in yet
    Mat4 matrix;
    Mat4 inversebindmatrix;
    int id = -1;
    int parent = -1;
    int end = 0;      // the bones below this one reach up to here
    float weight = 0; // of the sample that is being taken
    std::vector<std::shared_ptr<Sequence>> animations;
    std::unique_ptr<OwnPlayback> own;
};

/// A skeleton on the animation side: its bones in one array, depth first, and what plays on them.
///
/// During a step it belongs to one worker. Between two steps it belongs to the main thread, which runs the requests
/// and reads the pose.
class AnimSkeleton
{
public:
    static constexpr int FADE_BACK_TIME = 250; // milliseconds, after a bone's own animation has ended

    // Requests. Bone 0 is the root, which plays for the whole skeleton.
    void SetBones(std::vector<AnimBone> list, size_t entries, int version);
    void SetAnimations(int bone, std::vector<std::shared_ptr<Sequence>> list);
    void RemoveSequence(int sequence); ///< from what plays and from the hooks
    void Animate(const PlayRequest& request, int bone = 0);
    void StopAnimation(int layer) { StopLayer(manager, 0, layer); }
    void StopAnimations() { StopLayers(manager, 0); }
    void StopBoneAnimation(int bone, int layer);
    void StopBoneAnimations(int bone);
    void AddFrameHook(FrameHook hook) { hooks.push_back(std::move(hook)); }

    /// Moves the playback on to that world time, poses the bones and packs them. False when nothing plays.
    bool Step(uint64_t time, std::vector<FrameHook>& fired);

    /// Blends a track's present position into the pose of the bones from `top` down.
    void Sample(int top, const AnimationManager::Track& track, float weight, int layer, uint64_t time);

    std::weak_ptr<Skeleton> skeleton; // a worker never locks it: it might become the last owner
    std::vector<AnimBone> bones;
    int version = 0; // of the bones
    std::vector<PackedBone> bonedata;
    AnimationManager manager;
    std::vector<FrameHook> hooks;
    bool settling = false; // an animation has yet to blend in, or to come to its end

private:
    AnimBone::OwnPlayback* FindOwnPlayback(int bone);
    void TakeShownPose(int top);
    void StopLayer(AnimationManager& from, int top, int layer);
    void StopLayers(AnimationManager& from, int top);
    bool StepOwnPlayback(uint64_t time, std::vector<FrameHook>& fired);
    void WriteBoneData();

    bool anyownplayback = false;
    uint64_t steptime = 0; // of the last step
};

}
