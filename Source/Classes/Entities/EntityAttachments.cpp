#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "Models/Animation/Bone.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Navigation/NavAgent.h"
#include "Rendering/VR/Hmd.h"

#include <algorithm>

namespace Corvane
{

bool Entity::Attach(const std::shared_ptr<VrController>& controller)
{
    return AttachToDevice(controller);
}

bool Entity::Attach(const std::shared_ptr<Hmd>& headset)
{
    return AttachToDevice(headset);
}

bool Entity::AttachToDevice(const std::shared_ptr<VrDevice>& device)
{
    if (device == trackeddevice.lock()) return true;
    Detach();
    if (!device) return false;
    trackeddevice = device;
    device->AddEntity(GetSelf());
    return true;
}

bool Entity::Attach(const std::shared_ptr<Model>& model, const std::shared_ptr<Bone>& bone)
{
    Detach();
    if (!model || !model->skeleton || !bone || std::ranges::count(model->skeleton->bones, bone) == 0) return false;
    attachedbone = bone;
    bone->attachments.push_back({ model, GetSelf(), GetMatrix(false) });
    GameEngine::Get()->ladenbones.Insert(bone);
    bone->UpdateAttachments();
    return true;
}

bool Entity::Attach(const std::shared_ptr<Model>& model, const WString& bonename)
{
    return Attach(model, model && model->skeleton ? model->skeleton->FindBone(bonename, false) : nullptr);
}

bool Entity::Attach(const std::shared_ptr<NavAgent>& agent)
{
    if (agent && agent == navagent.lock()) return true;
    Detach();
    if (!agent) return false;
    agent->entities.push_back(GetSelf());
    navagent = agent;
    navoffset = GetMatrix(false);
    UpdateNavHierarchy();                       // what walks is no obstacle
    std::shared_ptr(agent)->PlaceEntity(*this); // a move runs scripts, which may drop the agent
    return true;
}

void Entity::Detach()
{
    if (const auto device = std::exchange(trackeddevice, {}).lock())
    {
        static_cast<VrDevice&>(*device).RemoveEntity(*this);
        SetMatrix(Mat4(matrix)); // the renderer has carried it further
    }
    if (const auto agent = std::exchange(navagent, {}).lock())
    {
        std::erase_if(agent->entities,
                      [this](const auto& entry) { return entry.expired() || entry.lock().get() == this; });
        UpdateNavHierarchy();
    }
    if (const auto bone = std::exchange(attachedbone, {}).lock())
        std::erase_if(bone->attachments, [this](const auto& record) { return record.entity.lock().get() == this; });
}

}
