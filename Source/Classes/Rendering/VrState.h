#pragma once

#include "Math/Mat4.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/iVec2.h"
#include "PluginSDK/VrRuntime.h"

#include <array>
#include <bitset>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Corvane::Render
{

constexpr int VR_HANDS = 2;   // the devices 0, left, and 1, right
constexpr int VR_HEADSET = 2; // its number as a device
constexpr int VR_BUTTONS = 64, VR_AXES = 5;

/// The shape of a controller. It points into the runtime, whose data never change. What is missing has no vertices.
struct VrDeviceModel
{
    VrModel body = {};
    std::vector<VrModel> components;
};

/// Where an eye shows what lies at a place of the even view: stretched, then shifted, in halves of the picture with y
/// upwards.
struct VrLens
{
    Vec2 stretch{ 1, 1 }, shift;
};

struct VrControllerState
{
    std::string name;
    bool connected = false;
    Mat4 pose;
    std::array<Vec2, VR_AXES> axes;
    std::bitset<VR_BUTTONS> touched, down;
    std::bitset<VR_BUTTONS> pressed;            // since the last snapshot
    std::shared_ptr<const VrDeviceModel> model; // once it is loaded
    std::vector<Mat4> components;               // relative to the pose
};

/// A snapshot of headset and hands. Poses are in the world, with scale and offset.
struct VrState
{
    std::string name;
    bool connected = false;
    Mat4 pose;
    iVec2 targetsize; // of one eye; 0 when the runtime's cannot be drawn
    std::array<Mat4, 2> eyes;
    float zoom = 1; // of an even view that holds all that either eye sees
    std::array<VrLens, 2> lenses;
    std::array<VrControllerState, VR_HANDS> controllers;
    std::map<int, VrTexture> textures; // by their numbers: those that were loaded since the last snapshot
};

}
