/*
 * Works out the pose of a skeleton's bones from what plays on them. Step starts from the poses
 * beneath, lets single bones with their own playback go first and then the manager of the whole
 * skeleton; both blend their tracks in through Sample, and WriteBoneData packs the outcome. The
 * loops over branches rely on bones lying parent first, with end closing a branch. Animate, the
 * Stop functions and RemoveSequence change what plays between two steps.
 */
#include "Models/Animation/AnimSkeleton.h"

#include "Math/Math.h"
#include "Math/MatrixFunctions.h"
#include "Math/RotationFunctions.h"
#include "Models/Animation/Skeleton.h"

#include <algorithm>

namespace Corvane::Animation
{

namespace
{

/// Two key frames, and how far a position lies from the first towards the second.
struct Interval
{
    size_t first = 0, second = 0;
    float fraction = 0;
};

/// A sequence spans the way from its first key frame to its last, which in a loop is the first again.
Interval Locate(double position, bool wrap, size_t count, float length)
{
    const auto last = static_cast<double>(count - 1);
    // With 5 key frames over 2 seconds, position 750 lies at 750 / 2000 * 4 = 1.5, halfway from
    // key frame 1 to 2.
    double frame = position / (length * 1000.0) * last;
    // A length of zero makes the frame infinite or NaN, which must not reach the cast to an
    // integer; the first key frame is used instead.
    if (count < 2 || !std::isfinite(frame)) return {};
    // floor covers positions before the start too: with last = 4, 5 becomes 1 and -1 becomes 3.
    if (wrap) frame -= last * std::floor(frame / last);
    frame = std::clamp(frame, 0.0, last);
    const auto first = static_cast<size_t>(frame);
    return { first, std::min(first + 1, count - 1), static_cast<float>(frame - static_cast<double>(first)) };
}

KeyFrame Interpolate(const KeyFrame& a, const KeyFrame& b, float t)
{
    return { Mix(a.position, b.position, t), Mix(a.scale, b.scale, t), Rotation::Slerp(a.rotation, b.rotation, t) };
}

void Apply(AnimBone& bone, const Sequence& sequence, const Interval& interval)
{
    KeyFrame target =
        Interpolate(sequence.keyframes[interval.first], sequence.keyframes[interval.second], interval.fraction);
    // At full weight nothing under the track shows, so the parts it sets also go into beneath and
    // stay there once the track is dropped.
    const bool hides = bone.weight >= 1;
    if (!hides) target = Interpolate(bone.pose, target, bone.weight);
    const auto set = [&](auto KeyFrame::*part)
    {
        bone.pose.*part = target.*part;
        if (hides) bone.beneath.*part = target.*part;
    };
    if (sequence.flags & Sequence::POSITION) set(&KeyFrame::position);
    if (sequence.flags & Sequence::ROTATION) set(&KeyFrame::rotation);
    if (sequence.flags & Sequence::SCALE) set(&KeyFrame::scale);
}

/// How much of a layer shows again after the bone's own animation on it has ended.
float GetFadeBack(const AnimBone::OwnPlayback& own, int layer, uint64_t time)
{
    const auto end = own.endtimes.find(layer);
    // An earlier time must leave here, as the unsigned difference below would wrap. An animation
    // that ended 100 ms ago gives 100 / 250 = 0.4.
    if (end == own.endtimes.end() || time < end->second) return 1;
    return std::min(static_cast<float>(time - end->second) / AnimSkeleton::FADE_BACK_TIME, 1.0f);
}

}

void AnimSkeleton::SetBones(std::vector<AnimBone> list, size_t entries, int newversion)
{
    bones = std::move(list);
    bonedata.assign(entries, PackedBone());
    version = newversion;
    anyownplayback = false;
}

void AnimSkeleton::SetAnimations(int bone, std::vector<std::shared_ptr<Sequence>> list)
{
    if (bone >= 0 && bone < std::ssize(bones)) bones[bone].animations = std::move(list);
}

void AnimSkeleton::RemoveSequence(int sequence)
{
    manager.RemoveSequence(sequence);
    for (const AnimBone& bone : bones)
        if (bone.own) bone.own->manager.RemoveSequence(sequence);
    std::erase_if(hooks, [&](const FrameHook& hook) { return hook.sequence == sequence; });
    // Sequences behind the removed one move down: when 2 goes, a hook on 3 now means 2.
    for (FrameHook& hook : hooks) hook.sequence -= hook.sequence > sequence;
}

void AnimSkeleton::Animate(const PlayRequest& request, int bone)
{
    if (bone < 0 || bone >= std::ssize(bones)) return;
    if (request.sequence == -1) return bone == 0 ? StopAnimations() : StopBoneAnimations(bone);
    const auto& known = bones[0].animations;
    if (request.sequence < 0 || request.sequence >= std::ssize(known)) return;
    std::unique_ptr<AnimBone::OwnPlayback>& own = bones[bone].own;
    if (bone != 0 && !own) own = std::make_unique<AnimBone::OwnPlayback>();
    anyownplayback |= bone != 0;
    AnimationManager& player = bone == 0 ? manager : own->manager;
    // Has to come before the track is added, since IsPlaying would be true from then on.
    if (!player.IsPlaying()) TakeShownPose(bone);
    settling |= player.Animate(request, *known[request.sequence]);
}

/// Where nothing has played, a script may have posed the bones meanwhile.
void AnimSkeleton::TakeShownPose(int top)
{
    const auto owner = skeleton.lock();
    for (int i = top; owner && i < bones[top].end; i++)
    {
        // A branch that still plays its own animations keeps its poses beneath, so the loop jumps
        // to its last bone.
        if (i != top && bones[i].own && bones[i].own->manager.IsPlaying())
            i = bones[i].end - 1;
        else if (const Bone* shown = owner->FindSentBone(i))
            bones[i].beneath = { shown->position, shown->scale, shown->quaternion };
    }
}

/// What it showed stays, beneath all that still plays.
void AnimSkeleton::StopLayer(AnimationManager& from, int top, int layer)
{
    const auto stopped = from.layers.extract(layer);
    if (!stopped) return;
    // pose is scratch space here; the next Step fills it again from beneath. Tracks are laid over
    // it with their weight of the last step, so one added since then has weight 0 and changes
    // nothing.
    for (int i = top; i < bones[top].end; i++) bones[i].pose = bones[i].beneath;
    for (const AnimationManager::Track& track : stopped.mapped()) Sample(top, track, track.weight, layer, steptime);
    for (int i = top; i < bones[top].end; i++) bones[i].beneath = bones[i].pose;
}

// The lowest layer goes first, so higher ones are laid over it as in a step. StopLayer takes the
// layer out of the map, which ends the loop.
void AnimSkeleton::StopLayers(AnimationManager& from, int top)
{
    while (!from.layers.empty()) StopLayer(from, top, from.layers.begin()->first);
}

AnimBone::OwnPlayback* AnimSkeleton::FindOwnPlayback(int bone)
{
    return bone >= 0 && bone < std::ssize(bones) ? bones[bone].own.get() : nullptr;
}

void AnimSkeleton::StopBoneAnimation(int bone, int layer)
{
    if (const auto own = FindOwnPlayback(bone)) StopLayer(own->manager, bone, layer);
}

void AnimSkeleton::StopBoneAnimations(int bone)
{
    if (const auto own = FindOwnPlayback(bone)) StopLayers(own->manager, bone);
}

bool AnimSkeleton::Step(uint64_t time, std::vector<FrameHook>& fired)
{
    if (bones.empty()) return false;
    steptime = time;
    settling = false;
    // Without this, a track at weight 0.5 would blend into its own result of the last step and
    // creep towards full weight.
    for (AnimBone& bone : bones) bone.pose = bone.beneath;
    bool animated = anyownplayback && StepOwnPlayback(time, fired);
    animated |= manager.Update(*this, 0, time, fired);
    if (animated) WriteBoneData();
    return animated;
}

/// Of several bones on one branch that have animations of their own, the topmost plays.
bool AnimSkeleton::StepOwnPlayback(uint64_t time, std::vector<FrameHook>& fired)
{
    bool animated = false;
    for (int i = 1; i < std::ssize(bones);)
    {
        AnimBone::OwnPlayback* own = bones[i].own.get();
        if (!own || own->manager.layers.empty())
        {
            i++;
            continue;
        }
        animated |= own->manager.Update(*this, i, time, fired);
        // Noted before the empty layers are erased. The skeleton's manager runs later in the same
        // step, finds the layer free and starts to fade back in from weight 0.
        for (const auto& [layer, tracks] : own->manager.layers)
            if (tracks.empty()) own->endtimes[layer] = time;
        std::erase_if(own->manager.layers, [](const auto& layer) { return layer.second.empty(); });
        i = bones[i].end;
    }
    return animated;
}

void AnimSkeleton::Sample(int top, const AnimationManager::Track& track, float weight, int layer, uint64_t time)
{
    const bool once = track.mode == ANIMATION_ONCE;
    const double position = once ? std::min(track.position, track.duration) : track.position;
    Interval interval;
    const Sequence* located = nullptr; // the interval holds for all sequences of its size

    for (int i = top; i < bones[top].end; i++)
    {
        AnimBone& bone = bones[i];
        // A child takes over its parent's weight with any fade already in it. The weight is set
        // even on bones without this sequence, since those below read it.
        bone.weight = i == top ? weight : bones[bone.parent].weight;
        // Only a layer of the same number keeps the track off this branch; tracks on other layers
        // still blend in.
        if (bone.own && i != top && bone.own->manager.layers.contains(layer))
        {
            i = bone.end - 1;
            continue;
        }
        if (bone.own) bone.weight *= GetFadeBack(*bone.own, layer, time);
        if (track.sequence >= std::ssize(bone.animations) || bone.weight <= 0) continue;

        const Sequence& sequence = *bone.animations[track.sequence];
        if (sequence.keyframes.empty()) continue;
        if (!located || located->keyframes.size() != sequence.keyframes.size() || located->length != sequence.length)
        {
            interval = Locate(position, !once, sequence.keyframes.size(), sequence.length);
            located = &sequence;
        }
        Apply(bone, sequence, interval);
    }
}

void AnimSkeleton::WriteBoneData()
{
    for (AnimBone& bone : bones)
    {
        const Mat4 local = Matrix::Transform<Mat4>(bone.pose.position, bone.pose.rotation, Vec3(bone.pose.scale));
        bone.matrix = bone.parent < 0 ? local : bones[bone.parent].matrix * local;
        // A bone whose id has no entry is not packed, but those below it still need its matrix.
        if (bone.id >= 0 && bone.id < std::ssize(bonedata))
            bonedata[bone.id] = PackedBone(bone.matrix * bone.inversebindmatrix);
    }
}

}
