/*
 * Computes one box around the skin for the poses that a skeleton can take. The bones become limbs,
 * each with the box of the vertices it moves, and reaches are summed from the leaves up. Each
 * animation is then stepped through, and AddFrame adds the moved boxes to a common extent. Bones
 * posed by other means have no known frames, so a sphere from their reach stands in for them and
 * those below. Throughout, a parent has to come before its kids.
 */
#include "Models/Animation/PoseBounds.h"

#include "Math/Math.h"
#include "Math/MatrixFunctions.h"
#include "Models/Animation/Bone.h"
#include "Models/Mesh.h"

#include <algorithm>
#include <unordered_map>

namespace Corvane::Animation
{

namespace
{

constexpr size_t MOST_FRAMES = 256; // of an animation, that are looked at

struct Extent
{
    void Add(const Vec3& least, const Vec3& most)
    {
        min = Min(min, least);
        max = Max(max, most);
    }
    bool IsEmpty() const { return min.x > max.x; }

    // Inverted at first, so that the first Add replaces both ends and IsEmpty needs to look at one
    // axis only.
    Vec3 min{ INFINITY }, max{ -INFINITY };
};

/// A bone, and in its space the part of the skin that it moves.
struct Limb
{
    const Bone* bone;
    int parent = -1;
    Extent skin;
    float reach = 0;     // of the skin from the bone, with that of all bones below, however those turn
    bool swings = false; // the bone or one above is posed by others than animations
    Mat4 matrix{};       // in the frame that is looked at
};

std::vector<Limb> MakeLimbs(const std::vector<Bone*>& bones)
{
    std::vector<Limb> limbs;
    std::unordered_map<const Bone*, int> places;
    for (const Bone* bone : bones)
    {
        // A parent that is not in the list, or comes later, is not found, and the limb counts as a
        // root.
        const auto above = places.find(bone->GetParent().get());
        places[bone] = static_cast<int>(limbs.size());
        limbs.push_back({ bone, above == places.end() ? -1 : above->second, {} });
    }
    return limbs;
}

void AddSkin(std::vector<Limb>& limbs, const Mesh& mesh)
{
    // Holds pointers into limbs, so that vector must not grow while this is in use. Bones with an
    // id from 256 on are left out.
    std::array<Limb*, 256> byid = {};
    for (Limb& limb : limbs)
        if (limb.bone->id >= 0 && limb.bone->id < std::ssize(byid)) byid[limb.bone->id] = &limb;
    for (const Vertex& vertex : mesh.vertices)
    {
        for (size_t i = 0; i < vertex.boneweights.size(); i++)
        {
            Limb* const limb = vertex.boneweights[i] > 0 ? byid[vertex.boneindices[i]] : nullptr;
            if (!limb) continue;
            const Vec3 point = limb->bone->inversebindmatrix * vertex.position;
            limb->skin.Add(point, point);
        }
    }
}

void AddReaches(std::vector<Limb>& limbs)
{
    // Backwards, so that a limb's reach is complete before its parent takes it. A bone 3 away with
    // reach 2 and scale 1.5 gives its parent 3 + 2 * 1.5 = 6.
    for (size_t i = limbs.size(); i-- > 0;)
    {
        Limb& limb = limbs[i];
        // The farthest corner: a box from (-3, -1, 0) to (2, 4, 0) gives (3, 4, 0), so 5.
        if (!limb.skin.IsEmpty()) limb.reach = std::max(limb.reach, Max(-limb.skin.min, limb.skin.max).Length());
        if (limb.parent < 0) continue;
        const float length = std::max(limb.bone->position.Length(), limb.bone->farthest);
        const float size = std::max(limb.bone->scale, limb.bone->largest);
        limbs[limb.parent].reach = std::max(limbs[limb.parent].reach, length + limb.reach * size);
    }
}

/// The sphere around the place above that a posed bone and all below it never leave.
void AddSwing(Extent& all, const Limb& limb, const Mat4& above)
{
    const Vec3 lengths = above.GetScale();
    const float reach = (limb.bone->farthest + limb.reach * limb.bone->largest) *
                        std::max({ std::abs(lengths.x), std::abs(lengths.y), std::abs(lengths.z) });
    const Vec3 center = above.GetTranslation();
    if (limb.reach > 0 && IsFinite(center) && std::isfinite(reach)) all.Add(center - reach, center + reach);
}

/// Of what a sequence lacks the bone keeps its own.
Mat4 GetLocalMatrix(const Bone& bone, size_t animation, double share)
{
    KeyFrame pose{ bone.position, bone.scale, bone.quaternion };
    const Sequence* const sequence = animation < bone.animations.size() ? bone.animations[animation].get() : nullptr;
    if (sequence && !sequence->keyframes.empty())
    {
        const auto last = static_cast<double>(sequence->keyframes.size() - 1);
        // Bones with different numbers of key frames are read at the same share of their length:
        // 0.5 is frame 5 of 11 and frame 10 of 21.
        const KeyFrame& frame = sequence->keyframes[std::lround(share * last)];
        if (sequence->flags & Sequence::POSITION) pose.position = frame.position;
        if (sequence->flags & Sequence::ROTATION) pose.rotation = frame.rotation;
        if (sequence->flags & Sequence::SCALE) pose.scale = frame.scale;
    }
    return Matrix::Transform<Mat4>(pose.position, pose.rotation, Vec3(pose.scale));
}

void AddFrame(Extent& all, std::vector<Limb>& limbs, size_t animation, double share)
{
    for (Limb& limb : limbs)
    {
        const Limb* const above = limb.parent < 0 ? nullptr : &limbs[limb.parent];
        limb.swings = limb.bone->IsPosed() || (above && above->swings);
        if (limb.swings)
        {
            // One sphere at the topmost posed bone covers all below. Swinging limbs get no matrix
            // for the frame, so the one above is read only when it does not swing.
            if (!above || !above->swings) AddSwing(all, limb, above ? above->matrix : Mat4());
            continue;
        }
        limb.matrix = GetLocalMatrix(*limb.bone, animation, share);
        if (above) limb.matrix = above->matrix * limb.matrix;
        if (limb.skin.IsEmpty()) continue;
        const Vec3 center = limb.matrix * ((limb.skin.min + limb.skin.max) / 2);
        const Vec3 half = (limb.skin.max - limb.skin.min) / 2;
        // Adds up the absolute half axes to get an upright box around the turned one. Half sizes
        // (2, 1, 0) turned by 90 degrees about z become (1, 2, 0).
        Vec3 reach;
        for (const Vec3& side :
             { limb.matrix.i.xyz() * half.x, limb.matrix.j.xyz() * half.y, limb.matrix.k.xyz() * half.z })
            reach += Max(side, -side);
        if (IsFinite(center) && IsFinite(reach)) all.Add(center - reach, center + reach);
    }
}

}

std::optional<Aabb> GetPoseBounds(const std::vector<Bone*>& bones, const std::vector<std::shared_ptr<Mesh>>& meshes)
{
    std::vector<Limb> limbs = MakeLimbs(bones);
    for (const auto& mesh : meshes)
        if (mesh->GetSkinned()) AddSkin(limbs, *mesh);
    if (std::ranges::all_of(limbs, [](const Limb& limb) { return limb.skin.IsEmpty(); })) return std::nullopt;

    AddReaches(limbs);
    Extent all;
    // No list has an entry SIZE_MAX, so the bones keep their own pose here.
    if (std::ranges::any_of(bones, &Bone::IsPosed)) AddFrame(all, limbs, SIZE_MAX, 0); // also without an animation
    for (size_t animation = 0; !bones.empty() && animation < bones[0]->animations.size(); animation++)
    {
        size_t frames = 1;
        for (const Bone* bone : bones)
            if (animation < bone->animations.size())
                frames = std::max(frames, bone->animations[animation]->keyframes.size());
        // Longer animations are sampled evenly, with the first and last key frame included, as the
        // share runs from 0 to 1. A single frame takes share 0, which avoids dividing by 0.
        frames = std::min(frames, MOST_FRAMES);
        for (size_t frame = 0; frame < frames; frame++)
            AddFrame(all, limbs, animation, frames == 1 ? 0 : double(frame) / double(frames - 1));
    }
    if (all.IsEmpty()) return std::nullopt;
    return Aabb(all.min, all.max);
}

}
