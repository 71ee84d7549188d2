#include "Rendering/VR/VrDevice.h"

#include "Entities/Entity.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"

namespace Corvane
{

using Render::RenderNode;

void VrDevice::AddEntity(const std::shared_ptr<Entity>& entity)
{
    if (attachments.size() == attachments.capacity())
        std::erase_if(attachments, [](const Attachment& entry) { return entry.entity.expired(); });
    attachments.push_back({ entity, entity->matrix });
    Post(entity->rendernode, &RenderNode::AttachToVrDevice, index, entity->matrix);
}

void VrDevice::RemoveEntity(const Entity& entity)
{
    std::erase_if(attachments, [&](const Attachment& entry)
                  { return entry.entity.expired() || entry.entity.lock().get() == &entity; });
    Post(entity.rendernode, &RenderNode::AttachToVrDevice, -1, entity.matrix);
}

/// The renderer places what is attached by itself. Bounds, picks, sounds and scripts go by the entities.
void VrDevice::Track(const std::string& reportedname, bool present, const Mat4& matrix)
{
    name = WString(reportedname);
    connected = present;
    pose = matrix;
    for (const Attachment& entry : std::vector(attachments)) // a component that hears of the move may change them
        if (const auto entity = entry.entity.lock(); entity && entity->GetTrackedDevice().get() == this)
            entity->SetMatrix(pose * entry.offset);
}

}
