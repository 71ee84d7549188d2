/*
 * Keeps a bone's local pose and its matrix in the skeleton's space in agreement, and passes
 * changes on. A local setter writes its field and calls PoseChanged, which computes the matrix
 * from the pose; a global one ends in SetMatrix, which takes the matrix as given and derives the
 * pose from it. Both paths then go through the bones below, parents first, and refresh the
 * skeleton's bone data and the attached entities. The parent's matrix has to be current before
 * either path starts.
 */
#include "Models/Animation/Bone.h"

#include "Entities/Entity.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Animation/Skeleton.h"

namespace Corvane
{

namespace
{

Mat4 WithRotation(const Mat4& matrix, const Quat& rotation)
{
    return Mat4(matrix.GetTranslation(), rotation, matrix.GetScale());
}

/// A rotation that takes one axis to a direction of length 1, with the others as an entity has them.
Mat4 GetAlignment(const Vec3& direction, int axis)
{
    // The helper axis changes at |y| = 0.5 so that it never comes near parallel to the direction,
    // where the cross product would vanish. For axis 2 and direction (0, 0, 1), side is (-1, 0, 0)
    // and the result is the identity.
    Vec3 side = direction.Cross(std::abs(direction.y) >= 0.5f ? Vec3(1, 0, 0) : Vec3(0, 1, 0)).Normalize();
    if (axis == 2) return { -side, side.Cross(direction), direction, Vec3() };
    if (side.z < 0) side = -side;
    if (axis == 1) return { direction.Cross(side), direction, side, Vec3() };
    return { direction, side.Cross(direction), side, Vec3() };
}

Mat4 GetRoll(int axis, float angle)
{
    constexpr void (Mat4::*rotations[])(float) = { &Mat4::RotationX, &Mat4::RotationY, &Mat4::RotationZ };
    Mat4 roll;
    (roll.*rotations[axis])(angle);
    return roll;
}

}

Bone::Bone(const std::shared_ptr<Bone>& parent, const std::shared_ptr<Skeleton>& skeleton)
    : parent(parent), skeleton(skeleton)
{
}

std::vector<Bone*> Bone::GetSubtree()
{
    std::vector<Bone*> subtree, waiting{ this };
    while (!waiting.empty())
    {
        Bone* bone = subtree.emplace_back(waiting.back());
        waiting.pop_back();
        // Pushed in reverse, so that the first kid is popped first: kids A and B, with A1 below A,
        // give this, A, A1, B. UpdateMatrix and UpdateKids need a parent in front of its kids.
        for (auto kid = bone->kids.rbegin(); kid != bone->kids.rend(); ++kid) waiting.push_back(kid->get());
    }
    return subtree;
}

void Bone::CopyState(const Bone& source)
{
    name = source.name;
    position = source.position;
    scale = source.scale;
    quaternion = source.quaternion;
    givenangles = source.givenangles;
    matrix = source.matrix;
    inversebindmatrix = source.inversebindmatrix;
    restpose = source.restpose;
    restmatrix = source.restmatrix;
    farthest = source.farthest;
    largest = source.largest;
    animations = source.animations;
}

void Bone::ComputeMatrix()
{
    const auto above = GetParent();
    matrix = above ? above->matrix * GetMatrix(false) : GetMatrix(false);
}

void Bone::UpdateMatrix(bool recursive)
{
    for (Bone* bone : recursive ? GetSubtree() : std::vector{ this }) bone->ComputeMatrix();
    if (const auto owner = GetSkeleton()) owner->NotifyModels();
}

void Bone::UpdateLocal()
{
    position = matrix.GetTranslation();
    quaternion = matrix.GetQuaternion();
    if (const auto above = GetParent())
    {
        position = TransformPoint(position, Mat4(), above->matrix);
        quaternion = TransformRotation(quaternion, Mat4(), above->matrix);
        scale = 1;
    }
    if (const auto owner = GetSkeleton()) owner->NotifyModels();
}

void Bone::UpdateKids()
{
    const std::vector<Bone*> subtree = GetSubtree();
    // The matrices are finished before the first UpdateSkin, because that moves attached entities,
    // and whatever reacts to them may read other bones. Index 0 is this bone, which is left to the
    // caller.
    for (size_t i = 1; i < subtree.size(); i++) subtree[i]->ComputeMatrix();
    for (size_t i = 1; i < subtree.size(); i++) subtree[i]->UpdateSkin();
}

void Bone::UpdateSkin()
{
    UpdateAttachments();
    const auto owner = GetSkeleton();
    if (id < 0 || !owner) return;
    if (std::ssize(owner->bonedata) <= id) owner->bonedata.resize(id + size_t(1));
    owner->bonedata[id] = Animation::PackedBone(matrix * inversebindmatrix);
    owner->QueueBoneData();
}

bool Bone::UpdateAttachments(bool always)
{
    if (attachments.empty()) return false;
    std::erase_if(attachments,
                  [](const Attachment& record) { return record.model.expired() || record.entity.expired(); });
    bool moved = false;
    for (size_t i = 0; i < attachments.size(); i++) // a component that hears of the move may change the list
    {
        const auto model = attachments[i].model.lock(), entity = attachments[i].entity.lock();
        if (!model || !entity) continue;
        const Mat4 place = (model->matrix * matrix).Normalize() * attachments[i].offset;
        if (!always && entity->matrix == place) continue;
        entity->SetMatrix(place, true);
        moved = true;
    }
    return moved;
}

/// A model's box holds all ways in which its posed bones may turn, so that it changes seldom.
void Bone::WidenBounds()
{
    const float length = position.Length();
    // farthest starts at -1, so the first length gets through. A length of 4 stores 5, and later
    // lengths up to 5 need no new bounds while the scale keeps to its own limit.
    if (!(length > farthest || scale > largest)) return;
    farthest = std::max(length * 1.25f, farthest);
    largest = std::max(scale * 1.25f, largest);
    if (const auto owner = GetSkeleton()) owner->BoundsChanged();
}

/// After a change of the local pose.
void Bone::PoseChanged()
{
    WidenBounds();
    UpdateMatrix(false);
    UpdateKids();
    UpdateSkin();
}

void Bone::SetMatrix(const Mat4& value, bool global)
{
    if (!global)
    {
        const Vec3 lengths = value.GetScale();
        position = value.GetTranslation();
        quaternion = value.GetQuaternion();
        // The pose has a single scale: lengths of 2, 2 and 5 become 3.
        scale = (lengths.x + lengths.y + lengths.z) / 3;
        return PoseChanged();
    }
    // PoseChanged would compute the matrix from the pose again and lose unequal axis scales, so
    // the steps run here one by one. UpdateLocal precedes WidenBounds, which reads the position
    // and scale that it sets.
    matrix = value;
    UpdateLocal();
    WidenBounds();
    UpdateKids();
    UpdateSkin();
}

void Bone::SetPosition(const Vec3& value, bool global)
{
    if (global) return SetMatrix({ matrix.i, matrix.j, matrix.k, Vec4(value, 1) }, true);
    position = value;
    PoseChanged();
}

void Bone::SetRotation(const Quat& rotation, bool global)
{
    if (global) return SetMatrix(WithRotation(matrix, rotation), true);
    quaternion = rotation;
    givenangles.reset();
    PoseChanged();
}

void Bone::SetRotation(const Vec3& rotation, bool global)
{
    if (global) return SetRotation(Quat(rotation), true);
    quaternion = Quat(rotation);
    givenangles = { rotation, quaternion };
    PoseChanged();
}

Vec3 Bone::GetRotation(bool global) const
{
    if (global) return matrix.GetRotation();
    // The comparison is needed because SetMatrix and ApplySample change the quaternion without
    // clearing the given angles.
    return givenangles && givenangles->quaternion == quaternion ? givenangles->angles : quaternion.ToEuler();
}

void Bone::SetScale(float value)
{
    scale = value;
    PoseChanged();
}

void Bone::Turn(const Vec3& angles, bool global)
{
    if (!Differs(angles, Vec3())) return;
    const Quat present = matrix.GetQuaternion(), turn(angles);
    const Quat turned = (global ? present * turn : turn * present).Normalize();
    const auto above = GetParent();
    // Set as a local rotation to keep position and scale; the global path runs UpdateLocal, which
    // gives a bone with a parent the scale 1.
    SetRotation(above ? TransformRotation(turned, Mat4(), above->matrix) : turned);
}

void Bone::AlignToVector(const Vec3& direction, int axis, float rate, float roll)
{
    const Vec3 unit = direction.Normalize();
    // The negated test also turns away NaN, besides a direction without length.
    if (axis < 0 || axis > 2 || !(unit.Dot(unit) > 0.5f)) return;
    const Quat aligned = (GetAlignment(unit, axis) * GetRoll(axis, roll)).GetQuaternion();
    // A rate of 0.1 goes a tenth of the way in each call: 90 degrees left become 81, then 72.9.
    SetRotation(matrix.GetQuaternion().Slerp(aligned, rate), true);
}

void Bone::AlignToVector(float x, float y, float z, int axis, float rate, float roll)
{
    AlignToVector(Vec3(x, y, z), axis, rate, roll);
}

}
