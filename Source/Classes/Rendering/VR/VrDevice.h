#pragma once

#include "Core/String.h"
#include "Core/WString.h"
#include "Core/Object.h"
#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <vector>

namespace Corvane
{

class Entity;
class Model;

/// Something that the VR runtime tracks: the headset or a hand's controller.
///
///     if (hand->Connected()) marker->SetPosition(hand->GetPosition());
///     torch->Attach(hand);
///
/// Its pose is in the world, and that of the last frame which `World::Render` has heard of.
class VrDevice : public Object
{
public:
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L); ///< with both kinds

    bool Connected() const { return connected; }
    Vec3 GetPosition() const { return pose.GetTranslation(); }
    Vec3 GetRotation() const { return pose.GetRotation(); }
    Quat GetQuaternion() const { return pose.GetQuaternion(); }
    Mat4 GetMatrix() const { return pose; }

    // For `Entity::Attach` and `Detach`.
    void AddEntity(const std::shared_ptr<Entity>& entity); ///< its present matrix becomes its offset
    void RemoveEntity(const Entity& entity);

    const int index;              // 0 the left hand, 1 the right one, 2 the headset
    std::shared_ptr<Model> model; // of a controller, some frames after it was first seen
    WString name;

protected:
    explicit VrDevice(int index) : index(index) {}

    void Track(const std::string& reportedname, bool present, const Mat4& matrix);

private:
    struct Attachment
    {
        std::weak_ptr<Entity> entity;
        Mat4 offset;
    };

    Mat4 pose;
    bool connected = false;
    std::vector<Attachment> attachments;
};

}
