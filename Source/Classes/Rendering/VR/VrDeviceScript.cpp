/*
 * Opens the headset and its controllers to Lua, and lists what each kind of device holds.
 * `BindClass` registers the shared base and then both kinds, so one call covers them all. Numbers
 * are shifted at this border: the bound functions subtract one from buttons and readable axes, and
 * the constants have one added to match.
 */
#include "Rendering/VR/VrDevice.h"

#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Rendering/VR/Hmd.h"
#include "Rendering/VR/VrController.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

namespace
{

void BindHeadset(lua_State* L)
{
    // With a position alone, the rotation falls back to the default of `SetOffset`, so an earlier
    // rotation is not kept. The controllers are given out as a new list, and changing that list
    // does not affect the headset.
    LuaClass<Hmd, VrDevice, Object>(L, "HmdClass")
        .Overload("SetOffset", &Hmd::SetOffset, [](Hmd& self, const Vec3& position) { self.SetOffset(position); })
        .Method("SetScale", &Hmd::SetScale)
        .Method("GetScale", &Hmd::GetScale)
        .Property("controllers",
                  [](Hmd& self) { return std::vector(self.controllers.begin(), self.controllers.end()); });
    // A script that leaves out `create` asks for the headset to be made; passing false only looks
    // for one.
    LuaGlobalOverload(L, "GetHmd",
                      LuaDefaults([](LuaCast<World> world, bool create) { return GetHmd(world, create); }, true));
}

/// Scripts count buttons and axes from 1, but for `Rumble`.
void BindController(lua_State* L)
{
    // Button 1 of a script is button 0 here. A script's 0 becomes -1, which the controller treats
    // as out of range and answers with false, or with a zero vector for an axis.
    LuaClass<VrController, VrDevice, Object>(L, "VrControllerClass")
        .Method("ButtonDown", [](VrController& self, int button) { return self.ButtonDown(button - 1); })
        .Method("ButtonHit", [](VrController& self, int button) { return self.ButtonHit(button - 1); })
        .Method("ButtonTouched", [](VrController& self, int button) { return self.ButtonTouched(button - 1); })
        .Method("GetAxis", [](VrController& self, int axis) { return self.GetAxis(axis - 1); })
        .Overload("Rumble", LuaDefaults([](VrController& self, int axis, int duration)
                                        { self.Rumble(VrControllerAxis(axis), duration); },
                                        1000));

    // Several names share a number, so scripts cannot tell them apart: A and the grip are both 2,
    // and the names for particular controllers repeat the general ones.
    constexpr std::pair<const char*, int> NUMBERS[] = {
        { "VRAXIS_TRIGGER", VRAXIS_TRIGGER },
        { "VRAXIS_TOUCHPAD", VRAXIS_TOUCHPAD },
        { "VRBUTTON_A", VRBUTTON_A },
        { "VRBUTTON_GRIP", VRBUTTON_GRIP },
        { "VRBUTTON_B", VRBUTTON_B },
        { "VRBUTTON_TOUCHPAD", VRBUTTON_TOUCHPAD },
        { "VRBUTTON_TRIGGER", VRBUTTON_TRIGGER },
        { "VRBUTTON_KNUCKLES_A", VRBUTTON_A },
        { "VRBUTTON_KNUCKLES_B", VRBUTTON_B },
        { "VRBUTTON_KNUCKLES_DPAD", VRBUTTON_TOUCHPAD },
        { "VRBUTTON_KNUCKLES_TRIGGER", VRBUTTON_TRIGGER },
        { "VRBUTTON_VIVE_MENU", VRBUTTON_B },
        { "VRBUTTON_VIVE_GRIP", VRBUTTON_GRIP },
        { "VRBUTTON_VIVE_TOUCHPAD", VRBUTTON_TOUCHPAD },
        { "VRBUTTON_VIVE_TRIGGER", VRBUTTON_TRIGGER },
    };
    // The trigger's 33 reaches scripts as 34, and `ButtonDown` turns it back into 33.
    for (const auto& [name, number] : NUMBERS) LuaConstants(L, { { name, number + 1 } });
}

}

void VrDevice::ListHoldings(Holdings& holdings) const
{
    // Each override calls its base first, so what the base holds is listed for every kind of
    // device. Attached entities are held weakly and are not listed.
    Object::ListHoldings(holdings);
    holdings.Add(model);
}

void VrController::ListHoldings(Holdings& holdings) const
{
    VrDevice::ListHoldings(holdings);
    holdings.Add(components);
}

void Hmd::ListHoldings(Holdings& holdings) const
{
    VrDevice::ListHoldings(holdings);
    holdings.Add(controllers, materials, untextured);
}

void VrDevice::BindClass(lua_State* L)
{
    // The base is registered before the two kinds, which both name it as theirs.
    LuaClass<VrDevice, Object>(L, "VrDeviceClass")
        .Method("Connected", &VrDevice::Connected)
        .Method("GetPosition", &VrDevice::GetPosition)
        .Method("GetRotation", &VrDevice::GetRotation)
        .Method("GetMatrix", &VrDevice::GetMatrix)
        .ReadField("model", &VrDevice::model);
    BindHeadset(L);
    BindController(L);
}

}
