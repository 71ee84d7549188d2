/*
 * Holds the main thread's copy of a controller. `Update` brings it up to date from the rendering
 * thread's state, and queries answer from that copy without asking the runtime. Rumbling and
 * models go the other way, as commands posted to the rendering thread.
 */
#include "Rendering/VR/VrController.h"

#include "Models/Model.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/VR/VRSystem.h"

namespace Corvane
{

using namespace Render;

namespace
{

bool IsSet(const std::bitset<VR_BUTTONS>& flags, int button)
{
    return button >= 0 && button < VR_BUTTONS && flags[button];
}

bool IsAxis(int axis)
{
    return axis >= 0 && axis < VR_AXES;
}

}

bool VrController::ButtonDown(int button) const
{
    return IsSet(down, button);
}

bool VrController::ButtonHit(int button)
{
    if (!IsSet(hit, button)) return false;
    // A hit is used up by the first caller who asks, so a second one in the same frame gets false.
    hit.reset(button);
    return true;
}

bool VrController::ButtonTouched(int button) const
{
    return IsSet(touched, button);
}

Vec2 VrController::GetAxis(int axis) const
{
    return IsAxis(axis) ? axes[axis] : Vec2(0, 0);
}

void VrController::Rumble(VrControllerAxis axis, int duration)
{
    if (IsAxis(axis)) Post(RenderingThreadManager::Get().vr, &VRSystem::Rumble, index, axis, duration);
}

void VrController::SetModel(std::shared_ptr<Model> body, std::vector<std::shared_ptr<Model>> parts)
{
    model = std::move(body);
    components = std::move(parts);
    std::vector<std::shared_ptr<RenderNode>> nodes;
    // Empty components stay in the list as null, since their places are the runtime's numbers. The
    // body itself must not be null.
    for (const auto& component : components) nodes.push_back(component ? component->rendernode : nullptr);
    Post(model->rendernode, &RenderNode::SetVrDeviceModel, index, std::move(nodes));
}

void VrController::Update(const VrControllerState& state)
{
    // Hits are added up until somebody asks for them; the other flags are simply replaced.
    hit |= state.pressed;
    touched = state.touched;
    down = state.down;
    axes = state.axes;
    Track(state.name, state.connected, state.pose);

    if (model) model->SetMatrix(state.pose);
    // The two lists may differ in length until the rendering thread has received the model.
    for (size_t i = 0; i < std::min(components.size(), state.components.size()); ++i)
        if (components[i]) components[i]->SetMatrix(state.pose * state.components[i]);
}

}
