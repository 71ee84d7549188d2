/*
 * Makes joints usable from Lua: the class with its settings and getters, and the five creating
 * functions as globals.
 */
#include "Entities/Entity.h"
#include "Physics/Joint.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Joint::BindClass(lua_State* L)
{
    // SetPose has three forms in C++, so each is chosen by its argument types: a number for a
    // motor, or a position with a vector or quaternion for a kinematic joint.
    LuaClass<Joint, Object>(L, "Joint")
        .Property("parent", &Joint::GetParent)
        .Property("child", &Joint::GetChild)
        .Method("GetParent", &Joint::GetParent)
        .Method("GetChild", &Joint::GetChild)
        .Method("SetMaxForce", &Joint::SetMaxForce)
        .Method("SetMaxTorque", &Joint::SetMaxTorque)
        .Method("SetMotorSpeed", &Joint::SetMotorSpeed)
        .Method("SetFriction", &Joint::SetFriction)
        .Method("SetSpring", &Joint::SetSpring)
        .Method("SetLimits", &Joint::SetLimits)
        .Method("GetLimits", &Joint::GetLimits)
        .Method("GetOffset", &Joint::GetOffset)
        .Overload("SetPose", LuaAs<float>(&Joint::SetPose), LuaAs<const Vec3&, const Vec3&>(&Joint::SetPose),
                  LuaAs<const Vec3&, const Quat&>(&Joint::SetPose));

    // A script has to keep the joint it gets, as the entities refer to it only weakly.
    LuaGlobal(L, "CreateHingeJoint", &CreateHingeJoint);
    LuaGlobal(L, "CreateSliderJoint", &CreateSliderJoint);
    LuaGlobal(L, "CreatePlaneJoint", &CreatePlaneJoint);
    LuaGlobal(L, "CreateBallAndSocketJoint", &CreateBallAndSocketJoint);
    LuaGlobal(L, "CreateKinematicJoint", &CreateKinematicJoint);
}

}
