/*
 * Starts and stops animations on a part of the skeleton, poses bones from key frames at once, and
 * edits the animation lists of bones. Playing is not done here: Animate and the Stop methods send
 * commands through the skeleton to its AnimSkeleton. SampleAnimation instead writes the pose on
 * the spot and then updates matrices and skin. Edits that change a list call AnimationsChanged
 * afterwards, so that the skeleton can send the new lists on.
 */
#include "Core/GameEngine.h"
#include "Math/Math.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/Skeleton.h"
#include "Models/RequireIndex.h"

#include <algorithm>
#include <unordered_set>

namespace Corvane
{

using Animation::AnimSkeleton;

namespace
{

constexpr const char16_t* OUT_OF_RANGE = u"Index out of range.";

void RequireSingleThreaded()
{
    if (GameEngine::Get()->multithreaded) RuntimeError(u"This command can only be used in single-threaded mode");
}

/// A sequence that is shorter than the range stays on its last frame.
std::vector<KeyFrame> CutFrames(const Sequence& sequence, int start, int end)
{
    std::vector<KeyFrame> frames;
    if (sequence.keyframes.empty()) return frames;
    // With 3 key frames, the range 1 to 5 gives frames 1, 2, 2, 2.
    for (int i = start; i < end; i++)
        frames.push_back(sequence.keyframes[std::min<size_t>(i, sequence.keyframes.size() - 1)]);
    return frames;
}

/// Gives the sequences their numbers from `first` on, however few the bone had.
void InsertAnimations(Bone& bone, size_t first, const std::vector<std::shared_ptr<Sequence>>& sequences)
{
    while (bone.animations.size() < first) bone.animations.push_back(std::make_shared<Sequence>());
    // A bone with 1 animation and first = 3 has got two empty sequences by now, so the new ones
    // start at 3 here too. Where a bone had more than first, its later ones move up.
    bone.animations.insert(bone.animations.begin() + first, sequences.begin(), sequences.end());
}

const Bone* FindCounterpart(const Bone& bone, size_t position, const Bone& otherparent)
{
    // A name match wins wherever the kid stands. Without one the kid at the same position is
    // taken, even if it bears another name.
    for (const auto& other : otherparent.kids)
        if (!bone.name.empty() && other->name == bone.name) return other.get();
    return position < otherparent.kids.size() ? otherparent.kids[position].get() : nullptr;
}

void TakeAnimations(Bone& bone, const Bone& source, size_t first)
{
    // The list is copied because source may be the bone itself, and a vector must not insert a
    // range of its own elements. The copy holds pointers, so both bones share the sequences.
    InsertAnimations(bone, first, std::vector(source.animations));
    for (size_t i = 0; i < bone.kids.size(); i++)
        if (const Bone* other = FindCounterpart(*bone.kids[i], i, source)) TakeAnimations(*bone.kids[i], *other, first);
}

}

void Bone::Animate(int index, float speed, int blendtime, int mode, int startframe, int layer)
{
    const auto owner = GetSkeleton();
    const auto world = owner ? owner->GetWorld() : nullptr;
    if (!world) return;
    if (const auto request = owner->MakeRequest(*world, index, speed, blendtime, mode, startframe, layer))
        owner->SendToBone(*this, [request](AnimSkeleton& side, int bone) { side.Animate(*request, bone); });
}

bool Bone::Animate(const WString& animation, float speed, int blendtime, int mode, int startframe, int layer)
{
    const auto owner = GetSkeleton();
    const int index = owner ? owner->FindAnimation(animation) : -1;
    // An unknown name is passed on as -1. The return value tells whether the name was found, not
    // whether anything plays.
    Animate(index, speed, blendtime, mode, startframe, layer);
    return index >= 0;
}

void Bone::StopAnimation(int layer)
{
    if (const auto owner = GetSkeleton())
        owner->SendToBone(*this, [layer](AnimSkeleton& side, int bone) { side.StopBoneAnimation(bone, layer); });
}

void Bone::StopAnimations()
{
    if (const auto owner = GetSkeleton()) owner->SendToBone(*this, &AnimSkeleton::StopBoneAnimations);
}

/// False when the bone has nothing to take it from.
bool Bone::ApplySample(double frame, float weight, int index)
{
    if (index < 0 || index >= std::ssize(animations) || !(weight > 0)) return false;
    const Sequence& sequence = *animations[index];
    const size_t count = sequence.keyframes.size();
    if (count == 0) return false;

    // Of 10 key frames, frame 9.25 lies a quarter of the way from key 9 to key 0. NaN and infinity
    // become 0, as they cannot be converted to an index; the remainder below keeps the index valid
    // should the wrapped value round up to the count.
    const double wrapped = std::isfinite(frame) ? Mod(frame, static_cast<double>(count)) : 0;
    const auto first = static_cast<size_t>(wrapped);
    const auto fraction = static_cast<float>(wrapped - static_cast<double>(first));
    const KeyFrame &a = sequence.keyframes[first % count], &b = sequence.keyframes[(first + 1) % count];
    weight = std::min(weight, 1.0f);
    if (sequence.flags & Sequence::POSITION) position = Mix(position, Mix(a.position, b.position, fraction), weight);
    if (sequence.flags & Sequence::ROTATION)
        quaternion = quaternion.Slerp(a.rotation.Slerp(b.rotation, fraction), weight);
    return true;
}

void Bone::SampleAnimation(double frame, float weight, int index, bool recursive)
{
    bool moved = false;
    // The poses are all written before any matrix is computed, so the subtree is updated once. The
    // |= does not short-circuit, so each bone gets its sample.
    for (Bone* bone : recursive ? GetSubtree() : std::vector{ this }) moved |= bone->ApplySample(frame, weight, index);
    if (moved) return PoseChanged();
    if (recursive) UpdateKids();
    UpdateSkin();
}

void Bone::AnimationsChanged()
{
    if (const auto owner = GetSkeleton()) owner->SendAnimationLists(*this);
}

void Bone::AddAnimation(std::shared_ptr<Sequence> sequence)
{
    if (!sequence) return;
    animations.push_back(std::move(sequence));
    AnimationsChanged();
}

void Bone::RemoveAnimation(int index)
{
    RequireIndex(index, animations.size(), OUT_OF_RANGE);
    for (Bone* bone : GetSubtree())
        if (index < std::ssize(bone->animations)) bone->animations.erase(bone->animations.begin() + index);
    AnimationsChanged();

    // Taken from the root, the animation is gone from the whole skeleton. From a lower bone it is
    // not, as others may still have it under that number.
    const auto owner = GetSkeleton();
    if (owner && owner->root.get() == this && owner->sentversion > 0)
        owner->Send(owner->GetWorld(), [index](AnimSkeleton& side) { side.RemoveSequence(index); });
}

void Bone::RequireRange(int index, int start, int end) const
{
    RequireSingleThreaded();
    RequireIndex(index, animations.size(), OUT_OF_RANGE);
    // The limit is one above the usual, since end is left out of the range: 10 key frames allow 0
    // to 10. The index has to be checked first, as it is used here.
    for (const int frame : { start, end }) RequireIndex(frame, animations[index]->keyframes.size() + 1, OUT_OF_RANGE);
}

void Bone::ExtractAnimation(int index, int start, int end)
{
    RequireRange(index, start, end);
    // Read before the loop, which lengthens this bone's own list. Each bone below gets its part
    // under this number, an empty one if it lacks the source.
    const size_t number = animations.size();
    const Sequence none;
    for (Bone* bone : GetSubtree())
    {
        const Sequence& source = index < std::ssize(bone->animations) ? *bone->animations[index] : none;
        const auto part = CreateSequence(WString(), source.speed, CutFrames(source, start, end));
        part->flags = source.flags;
        InsertAnimations(*bone, number, { part });
    }
    AnimationsChanged();
}

void Bone::CropAnimation(int index, int start, int end)
{
    RequireRange(index, start, end);
    // Each sequence must be cut once. Cropping to 10 to 20 leaves 10 frames, and a second pass
    // would fill the range with copies of the last one. The sequences change in place, so the
    // lists stay as they are.
    std::unordered_set<Sequence*> sequences; // several bones may have the same
    for (Bone* bone : GetSubtree())
        if (index < std::ssize(bone->animations)) sequences.insert(bone->animations[index].get());
    for (Sequence* sequence : sequences) sequence->SetKeyFrames(CutFrames(*sequence, start, end));
}

void Bone::AddAnimations(const std::shared_ptr<Bone>& source)
{
    RequireSingleThreaded();
    if (!source) return;
    TakeAnimations(*this, *source, animations.size());
    AnimationsChanged();
}

}
