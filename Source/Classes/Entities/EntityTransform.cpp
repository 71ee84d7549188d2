#include "Entities/Decomposition.h"
#include "Entities/Pivot.h"
#include "Math/Math.h"
#include "Math/RotationFunctions.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"

#include <optional>

namespace Corvane
{

namespace
{

Mat4 ToMatrix(const Quat& rotation)
{
    return Mat4(Vec3(), rotation, Vec3(1));
}

/// A rotation whose axis points along a unit vector. Another axis than 0, 1 and 2 has none: it gets `present`.
Mat4 GetAlignedBasis(const Vec3& n, int axis, const Mat4& present)
{
    const Vec3 side = -n.Cross(std::abs(n.y) < 0.5f ? Vec3(0, 1, 0) : Vec3(1, 0, 0)).Normalize();
    const Vec3 forward = side.z < 0 ? -side : side;
    switch (axis)
    {
    case 0: return Mat4(n, -n.Cross(forward).Normalize(), forward, Vec3());
    case 1: return Mat4(n.Cross(forward).Normalize(), n, forward, Vec3());
    case 2: return Mat4(side, n.Cross(side).Normalize(), n, Vec3());
    default: return present;
    }
}

Mat4 GetRoll(int axis, float angle)
{
    Mat4 roll;
    if (axis == 0) roll.RotationX(angle);
    if (axis == 1) roll.RotationY(angle);
    if (axis == 2) roll.RotationZ(angle);
    return roll;
}

/// None below a parent of scale 0, where no local value gives a global one. The entity then keeps those that it has.
std::optional<Mat4> GetWorldToParent(const Entity& parent)
{
    const Mat4 inverse = parent.matrix.Inverse();
    return IsFinite(inverse) ? std::optional(inverse) : std::nullopt;
}

/// The local rotation with which `GetQuaternion(true)` gives this one. Below an unevenly scaled parent only one axis
/// can point exactly where it is to.
Quat ToLocalRotation(const Entity& entity, const Quat& global, int axis = 2)
{
    if (!entity.parent) return global;
    const auto inverse = GetWorldToParent(*entity.parent);
    if (!inverse) return entity.quaternion;
    Vec3 signs = Decomposition::GetSigns(entity.scale);
    if (entity.parent->matrix.Determinant() < 0) signs.x = -signs.x;
    const bool known = axis == 0 || axis == 1;
    return Decomposition(*inverse * Mat4(Vec3(), global, signs), entity.scale, known ? axis : 2).rotation;
}

/// The others, such as sprites, would shrink without their scale. So would what a pivot stands in for.
bool CanBakeScale(const Entity& entity)
{
    const auto* const pivot = dynamic_cast<const Pivot*>(&entity);
    return pivot ? !pivot->lost : dynamic_cast<const Model*>(&entity) != nullptr;
}

/// Asks for the memory that a move touches. Down a chain, the processor cannot guess where the next entity lies.
void Prefetch(const Entity& entity)
{
    constexpr int CACHE_LINE = 64;
    const auto* const end = reinterpret_cast<const char*>(&entity.octreenode);
    for (auto* line = reinterpret_cast<const char*>(&entity); line < end; line += CACHE_LINE) __builtin_prefetch(line);
    __builtin_prefetch(&entity.mass);
}

/// Lets x or y change places with z. Doing it twice gives the rotation back.
Mat4 SwapWithZ(const Mat4& m, int axis)
{
    if (axis == 0) return Mat4(m.k.xyz(), -m.j.xyz(), m.i.xyz(), Vec3());
    if (axis == 1) return Mat4(-m.i.xyz(), m.k.xyz(), m.j.xyz(), Vec3());
    return m;
}

}

void Entity::Refresh()
{
    unapplied = true;
    if (updatelock == 0) Start();
}

void Entity::Start()
{
    if (isstatic) return StayInPlace();
    if (!kids.empty()) Prefetch(*kids.front());
    QueueShadowUpdate();
    UpdateMatrix();
    PropagateMove();
}

void Entity::StartKids()
{
    for (size_t i = 0; i < kids.size(); i++)
    {
        const auto kid = kids[i];
        if (kid->mass == 0 || kid->physicsmode == PHYSICS_DISABLED)
            kid->Start();
        else
            kid->StayInPlace(); // physics moves it
    }
}

void Entity::StayInPlace()
{
    if (!parent || unapplied) return;
    const Vec3 exactscale = scale;
    UpdateLocalTransform();
    if (scale.DistanceToPoint(exactscale) <= 1e-5f * exactscale.Length()) // rounding must not add up over the frames
        scale = exactscale;
}

/// Tells all that depend on the global matrix. The boxes of the kids are merged while those are still in the cache;
/// the ancestors' are only marked.
void Entity::PropagateMove()
{
    StartKids();
    InvalidateRecursiveBounds();
    if (kids.empty())
        recursivebounds = bounds;
    else
        GetRecursiveBounds();
    if (!parent) UpdateOctree();
    if (navobstacle) UpdateNavObstacle();
    if (!components.empty()) NotifyComponents();
}

void Entity::UpdateMatrix(bool recursive)
{
    const Mat4 local(position, quaternion, scale);
    const Mat4 place = parent ? parent->matrix * local : local;
    if (isstatic && sentstatic && place != matrix) // by a new parent or a load: else its mirror would not follow
        Post(rendernode, &Render::RenderNode::SetStatic, sentstatic = false);
    matrix = place;
    unapplied = false;
    UpdateBounds(BOUNDS_GLOBAL);
    QueueRenderUpdate();
    if (physicsnode) SyncPhysicsMatrix();
    if (!recursive) return;
    for (const auto& kid : kids) kid->UpdateMatrix(true);
}

void Entity::UpdateLocalTransform()
{
    if (!parent) return StoreLocalMatrix(matrix);
    if (const auto inverse = GetWorldToParent(*parent)) StoreLocalMatrix(*inverse * matrix);
}

void Entity::StoreLocalMatrix(const Mat4& local)
{
    const Decomposition parts(local, scale);
    unapplied = false;
    position = local.GetTranslation();
    scale = parts.scale;
    if (parts.HasRotation()) StoreRotation(parts.rotation);
}

void Entity::StoreGlobalPosition(const Vec3& global)
{
    if (!parent)
        position = global;
    else if (const auto inverse = GetWorldToParent(*parent))
        position = *inverse * global;
}

void Entity::StoreRotation(const Quat& local)
{
    quaternion = local;
    rotation = local.ToEuler();
}

void Entity::StoreGlobalRotation(const Quat& global)
{
    StoreRotation(ToLocalRotation(*this, global));
}

void Entity::SetMatrix(const Mat4& value, bool global)
{
    if (isstatic) return;
    QueueShadowUpdate();
    if (global)
    {
        matrix = value;
        UpdateLocalTransform();
        UpdateBounds(BOUNDS_GLOBAL);
        QueueRenderUpdate();
        if (physicsnode) SyncPhysicsMatrix();
    }
    else
    {
        StoreLocalMatrix(value);
        UpdateMatrix();
    }
    PropagateMove();
}

// Position

void Entity::SetPosition(const Vec3& value, bool global)
{
    if (isstatic || value == GetPosition(global)) return;
    if (global)
        StoreGlobalPosition(value);
    else
        position = value;
    Refresh();
}

void Entity::Translate(const Vec3& offset, bool global)
{
    if (offset != Vec3()) SetPosition(GetPosition(global) + offset, global);
}

void Entity::Move(const Vec3& offset)
{
    if (isstatic || offset == Vec3()) return;
    Vec3 direction = (matrix * Vec4(offset, 0)).xyz();
    if (direction == Vec3()) direction = ToMatrix(GetQuaternion(true)) * offset; // along an axis of scale 0
    StoreGlobalPosition(matrix.GetTranslation() + direction.Normalize() * offset.Length());
    Start();
}

float Entity::GetDistance(const std::shared_ptr<Entity>& other) const
{
    return other ? GetDistance(other->GetPosition(true)) : 0;
}

// Rotation

void Entity::SetRotation(float pitch, float yaw, float roll, bool global)
{
    SetRotation(Vec3(pitch, yaw, roll), global);
}

void Entity::SetRotation(const Vec3& angles, bool global)
{
    if (global && parent) return SetRotation(Quat(angles), true);
    if (isstatic || (!global && angles == rotation)) return;
    rotation = angles;
    quaternion = Quat(angles);
    Refresh();
}

void Entity::SetRotation(const Quat& value, bool global)
{
    if (isstatic) return;
    if (global && parent)
        StoreGlobalRotation(value);
    else if (value != quaternion)
        StoreRotation(value);
    else
        return;
    Refresh();
}

Vec3 Entity::GetRotation(bool global) const
{
    return global && parent ? GetQuaternion(true).ToEuler() : rotation;
}

Quat Entity::GetQuaternion(bool global) const
{
    if (!global) return quaternion;
    if (const Decomposition parts(matrix, scale); parts.HasRotation()) return parts.rotation;
    return parent ? quaternion * parent->GetQuaternion(true) : quaternion;
}

void Entity::Turn(const Vec3& angles, bool global)
{
    if (isstatic || angles == Vec3()) return;
    if (global)
        StoreGlobalRotation(((parent ? GetQuaternion(true) : quaternion) * Quat(angles)).Normalize());
    else
        StoreRotation((Quat(angles) * quaternion).Normalize());
    Refresh();
}

void Entity::AlignToVector(float x, float y, float z, int axis, float rate, float roll)
{
    AlignToVector(Vec3(x, y, z), axis, rate, roll);
}

void Entity::AlignToVector(const Vec3& direction, int axis, float rate, float roll)
{
    if (isstatic || direction.Length() == 0) return;
    const Quat start = GetQuaternion(true);
    const Mat4 aligned = GetAlignedBasis(direction.Normalize(), axis, ToMatrix(start));
    Quat target = (aligned * GetRoll(axis, roll)).GetQuaternion();
    if (rate != 1) target = start.Slerp(target, rate);
    SetRotation(ToLocalRotation(*this, target, axis));
}

void Entity::Point(float x, float y, float z, int axis, float rate, float roll)
{
    Point(Vec3(x, y, z), axis, rate, roll);
}

void Entity::Point(const std::shared_ptr<Entity>& target, int axis, float rate, float roll)
{
    if (target) Point(target->GetPosition(true), axis, rate, roll);
}

void Entity::Point(const Vec3& target, int axis, float rate, float roll)
{
    if (isstatic) return;
    const Vec3 v = (target - GetPosition(true)).Normalize();
    const Vec3 angles(-std::atan2(v.y, std::hypot(v.x, v.z)) * Rotation::degrees<float>,
                      std::atan2(v.x, v.z) * Rotation::degrees<float>, roll);
    if (rate == 1 && axis == 2) return SetRotation(angles, true);

    // The chosen axis plays the part of z for the turn.
    const Quat present = SwapWithZ(ToMatrix(GetQuaternion(true)), axis).GetQuaternion();
    Mat4 turned = SwapWithZ(ToMatrix(present.Slerp(Quat(angles), rate)), axis);
    if (axis == 0 && turned.k.z < 0) turned = Mat4(turned.i.xyz(), -turned.j.xyz(), -turned.k.xyz(), Vec3());
    SetRotation(ToLocalRotation(*this, turned.GetQuaternion(), axis));
}

// Scale

void Entity::SetScale(float x, float y, float z)
{
    if (isstatic) return;
    scale = Vec3(x, y, z);
    Refresh();
}

void Entity::BakeScale()
{
    if (isstatic || !CanBakeScale(*this) || (parent && !GetWorldToParent(*parent))) return;
    if (updatelock > 0) Start();
    const Mat4 before = matrix;
    std::vector<std::pair<std::shared_ptr<Entity>, Mat4>> places;
    for (const auto& kid : kids) places.emplace_back(kid, kid->matrix);

    scale = Vec3(1);
    Start();
    if (collider && matrix != before) SetCollider(CreateCompoundCollider({ collider }, { TakeOut(matrix, before) }));
    for (const auto& [kid, place] : places)
    {
        if (matrix != before) kid->SetMatrix(place, true);
        kid->BakeScale();
    }
}

}
