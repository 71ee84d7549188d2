/*
 * Connects the rendering thread to the VR runtime and turns what the runtime reports into one
 * `state`, by which nodes are placed. `Initialize` has to succeed before `Update` may run, since
 * the reading methods call through `runtime` unchecked. In each frame the readings in the
 * runtime's room are gathered first, then brought into the world by scale and offset, then given
 * to models and attached nodes. `GetState` hands a copy to whoever asks, while commands such as
 * `Rumble` and `Attach` leave their data here for the next `Update`.
 */
#include "Rendering/VR/VRSystem.h"

#include "Files/Path.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

constexpr int INTERFACE_VERSION = 1;
constexpr int DEVICES = 64;
constexpr int HEADSET_CLASS = 1, CONTROLLER_CLASS = 2;
constexpr int NAME_PROPERTY = 1001;
// In an axis event, number 32 stands for axis 0 and 33 for axis 1. Movements with a lower number
// are ignored.
constexpr int FIRST_AXIS_NUMBER = 32;

enum EventType
{
    BUTTON_PRESSED = 200,
    BUTTON_RELEASED = 201,
    BUTTON_TOUCHED = 202,
    BUTTON_UNTOUCHED = 203,
    AXIS_MOVED = 306,
};

// A value that is not finite leaves the last good one in place. Callers must not pass a negative
// axis, as only the upper end is checked.
void SetAxis(VrControllerState& controller, int axis, const Vec2& value)
{
    if (axis < VR_AXES && IsFinite(value)) controller.axes[axis] = value;
}

void ApplyEvent(VrControllerState& controller, const VrEvent& event)
{
    const int number = event.number;
    // The number indexes the bitsets below, so this has to come before the switch.
    if (number < 0 || number >= VR_BUTTONS) return;
    switch (event.type)
    {
    case BUTTON_PRESSED:
        // Only a change from up to down counts as a press. `pressed` outlives the release, so a
        // tap that begins and ends between two frames is still told.
        if (!controller.down[number]) controller.pressed.set(number);
        controller.down.set(number);
        break;
    case BUTTON_RELEASED: controller.down.reset(number); break;
    case BUTTON_TOUCHED: controller.touched.set(number); break;
    case BUTTON_UNTOUCHED: controller.touched.reset(number); break;
    case AXIS_MOVED:
        if (number >= FIRST_AXIS_NUMBER) SetAxis(controller, number - FIRST_AXIS_NUMBER, Vec2(event.x, event.y));
        break;
    }
}

}

WString VRSystem::GetLibraryPath()
{
    for (const char16_t* name : { u"/openvr_api.dll", u"/openvr_api.so" })
        if (const WString path = AppDir() + name; FileType(path) == 1) return path;
    return {};
}

bool VRSystem::Initialize()
{
    // `tried` is set before anything can fail, so a failed attempt is not repeated and later calls
    // return the first one's outcome.
    if (std::exchange(tried, true)) return IsActive();
    const WString path = GetLibraryPath();
    if (path.empty() || !library.Open(path)) return false;

    const auto entry = library.Find<decltype(&GetVrRuntime)>("GetVrRuntime");
    const VrRuntime* const offered = entry ? entry(INTERFACE_VERSION) : nullptr;
    if (!offered || !offered->IsHmdPresent() || offered->Start() != 0) return false;
    // Set only after the start has succeeded, because `IsActive` goes by this pointer.
    // `ReadTargetSize` already needs it.
    runtime = offered;
    ReadTargetSize();
    return true;
}

void VRSystem::Rumble(int hand, int axis, int duration)
{
    // Pulses wait here until `ReadController` plays them. A duration of 70000 becomes 65535 and
    // one of -5 becomes 0, where a plain cast would wrap around.
    if (IsActive()) hands[hand].pulses.push_back({ axis, static_cast<uint16_t>(std::clamp(duration, 0, UINT16_MAX)) });
}

void VRSystem::Attach(const std::shared_ptr<RenderNode>& node, int device, const Mat4& nodeoffset)
{
    // The sweep is made only when the vector would have to grow, so most attachments cost no
    // search.
    if (attachments.size() == attachments.capacity()) Detach(*node); // for the room of those that are gone
    attachments.push_back({ node, device, nodeoffset });
}

void VRSystem::Detach(const RenderNode& node)
{
    std::erase_if(attachments,
                  [&](const Attachment& entry) { return entry.node.expired() || entry.node.lock().get() == &node; });
}

void VRSystem::SetDeviceModel(int hand, std::shared_ptr<RenderNode> node,
                              std::vector<std::shared_ptr<RenderNode>> components)
{
    // `ReadComponents` and `PlaceNodes` index these poses by the number of the node, so both lists
    // must have the same length.
    state.controllers[hand].components.resize(components.size());
    hands[hand].model = std::move(node);
    hands[hand].components = std::move(components);
}

// The order matters: `PlaceDevices` needs the eyes' offsets from `ReadOptics` and the poses from
// `ReadDevices`, and `PlaceNodes` needs what `PlaceDevices` has worked out. Textures come after
// the devices, as loading a controller's model is what enlists them.
void VRSystem::Update(float near, float far)
{
    PollEvents();
    ReadOptics(near, far);
    ReadDevices();
    loader.LoadTextures(*runtime, state.textures);
    PlaceDevices();
    PlaceNodes();
    // Pulses of a hand that was not found are dropped too, or they would pile up and all play when
    // it returns.
    for (Hand& hand : hands) hand.pulses.clear();
}

void VRSystem::PollEvents()
{
    // The event is emptied before each poll, so no field is left over from the one before. Events
    // of devices that are no hand are taken off the queue and dropped.
    for (VrEvent event = {}; runtime->PollEvent(&event); event = {})
        if (const int hand = GetHand(event.device); hand != -1) ApplyEvent(state.controllers[hand], event);
}

VrState VRSystem::GetState()
{
    // The copy has to come before the clearing. Buttons held, touches, axes and poses stay for the
    // next frame.
    VrState snapshot = state;
    state.textures.clear();
    for (VrControllerState& controller : state.controllers) controller.pressed.reset();
    return snapshot;
}

int VRSystem::GetHand(int device) const
{
    // Roles 1 and 2 become hands 0 and 1; role 0, or a device number out of range, gives -1.
    const int role = device >= 0 && device < DEVICES ? runtime->GetHand(device) : 0;
    return role >= 1 && role <= VR_HANDS ? role - 1 : -1;
}

void VRSystem::ReadName(int device, std::string& name) const
{
    if (const char* const text = runtime->GetText(device, NAME_PROPERTY)) name = text;
}

void VRSystem::ReadDevices()
{
    // A device counts as connected only if this frame brings a usable pose. `head` and `tracked`
    // are not cleared, so a device that is lost stays where it was last seen.
    state.connected = false;
    for (VrControllerState& controller : state.controllers) controller.connected = false;

    VrPose poses[DEVICES] = {};
    runtime->WaitPoses(poses);
    for (int device = 0; device < DEVICES; ++device)
    {
        if (!poses[device].valid) continue;
        const int kind = runtime->GetClass(device);
        const int hand = kind == CONTROLLER_CLASS ? GetHand(device) : -1;
        if (kind != HEADSET_CLASS && hand == -1) continue;
        const auto pose = ReadPose(poses[device].matrix);
        if (!pose) continue;

        if (kind == HEADSET_CLASS)
        {
            // The headset's name is read until there is one, a controller's in each frame, since
            // another device may have taken over the hand.
            if (state.name.empty()) ReadName(device, state.name);
            state.connected = true;
            head = *pose;
        }
        else
        {
            hands[hand].tracked = *pose;
            ReadController(device, hand);
        }
    }
}

void VRSystem::ReadController(int device, int hand)
{
    VrControllerState& controller = state.controllers[hand];
    controller.connected = true;
    ReadName(device, controller.name);

    for (const Pulse& pulse : hands[hand].pulses) runtime->Pulse(device, pulse.axis, pulse.duration);
    // If the runtime has no axes to give, the values from earlier frames and from events stand.
    if (float axes[VR_AXES][2] = {}; runtime->GetAxes(device, axes))
        for (int axis = 0; axis < VR_AXES; ++axis) SetAxis(controller, axis, Vec2(axes[axis][0], axes[axis][1]));

    // Asked again in each frame until the loader has a model to give, and no more after that.
    if (!controller.model) controller.model = loader.LoadModel(*runtime, device, hand);
    ReadComponents(device, hand);
}

void VRSystem::ReadComponents(int device, int hand)
{
    const auto& nodes = hands[hand].components;
    for (int index = 0; index < std::ssize(nodes); ++index)
    {
        // The index is the runtime's number of the component, so empty entries are skipped and not
        // removed. A component that is hidden or has no usable pose keeps its last one.
        if (!nodes[index]) continue;
        float matrix[3][4] = {};
        const bool visible = runtime->GetComponentState(device, index, matrix);
        nodes[index]->SetHidden(!visible);
        if (const auto pose = visible ? ReadPose(matrix) : std::nullopt)
            state.controllers[hand].components[index] = *pose;
    }
}

/// The scale makes the user a giant or a dwarf: the hands grow with it, while a view is only ever moved and turned.
void VRSystem::PlaceDevices()
{
    const auto place = [this](Mat4 pose)
    {
        // Only the position is scaled: at a scale of 10, a head 1.7 metres up comes to 17 units,
        // before the offset is applied.
        pose.t = Vec4(pose.GetTranslation() * scale, 1);
        return offset * pose;
    };
    state.pose = place(head);
    // The eye is joined to the head before scaling, so the distance between the eyes grows as
    // well.
    for (size_t i = 0; i < eyes.size(); ++i) state.eyes[i] = place(head * eyes[i].tohead);

    Mat4 growth;
    growth.MakeScale(Vec3(scale));
    // Multiplied from the right, the growth acts about the hand's own origin and does not move it.
    for (int i = 0; i < VR_HANDS; ++i) state.controllers[i].pose = place(hands[i].tracked) * growth;
}

void VRSystem::PlaceNodes()
{
    for (int i = 0; i < VR_HANDS; ++i)
    {
        const VrControllerState& controller = state.controllers[i];
        if (hands[i].model) hands[i].model->Carry(controller.pose);
        for (size_t index = 0; index < hands[i].components.size(); ++index)
            if (const auto& node = hands[i].components[index])
                node->Carry(controller.pose * controller.components[index]);
    }
    for (const Attachment& entry : attachments)
    {
        // What is attached to a hand takes on its growth, as that is part of the pose. The device
        // must be `VR_HEADSET` or the index of a hand.
        const Mat4& pose = entry.device == VR_HEADSET ? state.pose : state.controllers[entry.device].pose;
        if (const auto node = entry.node.lock()) node->Carry(pose * entry.offset);
    }
}

Mat4 VRSystem::ConvertMatrix34(const float (&m)[3][4])
{
    // The runtime's matrices are indexed by row first, while `Mat4` is built from columns; the
    // fourth column is the position.
    const auto column = [&](int c) { return Vec3(m[0][c], m[1][c], m[2][c]); };
    return { column(0), column(1), column(2), column(3) };
}

Mat4 VRSystem::ConvertMatrix44(const float (&m)[4][4])
{
    const auto column = [&](int c) { return Vec4(m[0][c], m[1][c], m[2][c], m[3][c]); };
    return { column(0), column(1), column(2), column(3) };
}

Mat4 VRSystem::ConvertPose(const Mat4& pose)
{
    // Turning z around in each vector alone would leave a mirrored set of axes, so the z axis is
    // negated once more. An unturned pose thus stays unturned, and a position of (1, 2, -3)
    // becomes (1, 2, 3).
    const auto mirror = [](const Vec4& v) { return Vec3(v.x, v.y, -v.z); };
    return Mat4(mirror(pose.i), mirror(pose.j), -mirror(pose.k), mirror(pose.t)).Normalize();
}

std::optional<Mat4> VRSystem::ReadPose(const float (&matrix)[3][4])
{
    const Mat4 pose = ConvertMatrix34(matrix);
    // A matrix whose determinant is zero has axes that cannot be normalized, so it is refused here
    // along with infinities and NaNs.
    if (!IsFinite(pose) || !std::isnormal(pose.Determinant())) return {};
    return ConvertPose(pose);
}

}
