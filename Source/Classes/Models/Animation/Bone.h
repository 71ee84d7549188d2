#pragma once

#include "Math/Mat4.h"
#include "Models/Animation/Sequence.h"

#include <optional>

namespace Corvane
{

class Entity;
class Skeleton;

/// A joint of a skeleton. "Global" means the skeleton's space here, not the world's.
///
///     auto head = model->skeleton->FindBone(u"head");
///     head->AlignToVector(direction, 2, 0.1f);
///
/// The setters move the bones below, the skin and the attached entities. A reader of model files writes the pose fields
/// itself and ends with `Skeleton::UpdateBoneData`.
class Bone : public Object
{
public:
    /// An entity that follows the bone as it stands in one model.
    struct Attachment
    {
        std::weak_ptr<Entity> model, entity;
        Mat4 offset;
    };

    Bone(const std::shared_ptr<Bone>& parent, const std::shared_ptr<Skeleton>& skeleton); ///< see CreateBone

    std::shared_ptr<Bone> GetParent() const { return parent.lock(); }
    std::shared_ptr<Skeleton> GetSkeleton() const { return skeleton.lock(); }

    void SetPosition(const Vec3& position, bool global = false);
    void SetPosition(float x, float y, float z, bool global = false) { SetPosition(Vec3(x, y, z), global); }
    void SetRotation(const Quat& rotation, bool global = false);
    void SetRotation(const Vec3& rotation, bool global = false);
    void SetRotation(float x, float y, float z, bool global = false) { SetRotation(Vec3(x, y, z), global); }
    void SetScale(float scale);
    void SetMatrix(const Mat4& matrix, bool global = false);
    void Turn(const Vec3& angles, bool global = false);
    void Turn(float x, float y, float z, bool global = false) { Turn(Vec3(x, y, z), global); }
    void AlignToVector(const Vec3& direction, int axis = 2, float rate = 1, float roll = 0);
    void AlignToVector(float x, float y, float z, int axis = 2, float rate = 1, float roll = 0);

    Vec3 GetPosition(bool global = false) const { return global ? matrix.GetTranslation() : position; }
    Vec3 GetRotation(bool global = false) const;
    Quat GetQuaternion(bool global = false) const { return global ? matrix.GetQuaternion() : quaternion; }
    float GetScale() const { return scale; }
    Mat4 GetMatrix(bool global = false) const { return global ? matrix : Mat4(position, quaternion, Vec3(scale)); }

    void SetStoredObject(const std::shared_ptr<Object>& object) { storedobject = object; } ///< free for callers
    std::shared_ptr<Object> GetStoredObject() const { return storedobject; }

    void UpdateMatrix(bool recursive = true);   ///< from the local pose
    void UpdateLocal();                         ///< from the matrix
    void UpdateKids();                          ///< matrices and skin of all bones below
    void UpdateSkin();                          ///< the bone's entry of the skeleton's bone data, and its attachments
    bool UpdateAttachments(bool always = true); ///< else only those that are off their places; true when it moved any

    /// Plays on this bone and those below, in place of what the skeleton plays on that layer.
    void Animate(int index, float speed = 1, int blendtime = 250, int mode = ANIMATION_LOOP, int startframe = 0,
                 int layer = 0);
    bool Animate(const WString& name, float speed = 1, int blendtime = 250, int mode = ANIMATION_LOOP,
                 int startframe = 0, int layer = 0);
    void StopAnimation(int layer);
    void StopAnimations();

    /// Poses the bone at once. The last key frame blends into the first; their scale is not applied.
    void SampleAnimation(double frame, float weight, int index, bool recursive);

    void AddAnimation(std::shared_ptr<Sequence> sequence); ///< to this bone alone
    void RemoveAnimation(int index);

    // For single-threaded mode. Like RemoveAnimation they reach the bones below. A range leaves out its end.
    void ExtractAnimation(int index, int start, int end);
    void CropAnimation(int index, int start, int end);
    void AddAnimations(const std::shared_ptr<Bone>& source); ///< kids are matched by name, else by position

    LuaObject Debug(lua_State* L) const override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // The pose, which every animation step writes, lies together.
    Vec3 position;
    float scale = 1;
    Quat quaternion;
    Mat4 matrix; // of this pose and its parents', as `UpdateMatrix` last found it
    std::vector<Attachment> attachments;

    int id = -1; // its place in the skeleton's bones and in vertices; -1 for none
    WString name;
    std::vector<std::shared_ptr<Bone>> kids;
    std::vector<std::shared_ptr<Sequence>> animations; // the same number is the same animation on every bone
    Mat4 inversebindmatrix;
    KeyFrame restpose;
    Mat4 restmatrix; // the matrix since the last `SetBindPose`

    /// Whether something other than an animation has posed it since the skeleton's bind pose. It may do so again.
    bool IsPosed() const { return farthest >= 0; }
    float farthest = -1, largest = 0; // from its parent, and in scale, that it has been posed or soon may be

private:
    friend class Skeleton;

    /// Angles as a caller gave them. They stand for the rotation until that changes.
    struct GivenAngles
    {
        Vec3 angles;
        Quat quaternion;
    };

    std::vector<Bone*> GetSubtree(); ///< depth first, this bone in front
    void CopyState(const Bone& source);
    void ComputeMatrix();
    void PoseChanged();
    void WidenBounds();
    bool ApplySample(double frame, float weight, int index);
    void AnimationsChanged();
    void RequireRange(int index, int start, int end) const;

    std::weak_ptr<Bone> parent;
    std::weak_ptr<Skeleton> skeleton;
    std::optional<GivenAngles> givenangles;
    std::shared_ptr<Object> storedobject;
    int animationindex = -1; // among the bones of the animation side
};

/// A new last kid of the parent, or without one the skeleton's root. With an id it enters the skeleton's bones.
std::shared_ptr<Bone> CreateBone(const std::shared_ptr<Skeleton>& skeleton, const std::shared_ptr<Bone>& parent,
                                 int id = -1);

}
