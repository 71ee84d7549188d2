#pragma once

#include "Rendering/VR/VrDevice.h"
#include "Rendering/VrState.h"

namespace Corvane
{

enum VrControllerAxis : int
{
    VRAXIS_TOUCHPAD = 0,
    VRAXIS_TRIGGER = 1,
};

enum VrControllerButton : int
{
    VRBUTTON_B = 1,
    VRBUTTON_A = 2,
    VRBUTTON_GRIP = 2,
    VRBUTTON_TOUCHPAD = 32,
    VRBUTTON_TRIGGER = 33,
};

/// What a hand holds. The headset has two, whether they are connected or not.
///
///     const auto hand = hmd->controllers[1];
///     if (hand->ButtonHit(VRBUTTON_TRIGGER)) hand->Rumble(VRAXIS_TOUCHPAD, 2000);
///
/// Buttons count from 0 to 63 and axes from 0 to 4; others are at rest.
class VrController : public VrDevice
{
public:
    explicit VrController(int hand) : VrDevice(hand) {}

    void ListHoldings(Holdings& holdings) const override;

    bool ButtonDown(int button) const;
    bool ButtonHit(int button); ///< whether it was pressed since the last call
    bool ButtonTouched(int button) const;
    Vec2 GetAxis(int axis) const;
    void Rumble(VrControllerAxis axis, int duration = 1000); ///< the duration is held within 0 and 65535

private:
    friend class Hmd;

    void SetModel(std::shared_ptr<Model> body, std::vector<std::shared_ptr<Model>> parts);
    void Update(const Render::VrControllerState& state);

    std::array<Vec2, Render::VR_AXES> axes;
    std::bitset<Render::VR_BUTTONS> hit, touched, down;
    std::vector<std::shared_ptr<Model>> components; // by the runtime's numbers; empty for those without a mesh
};

}
