#pragma once

#include "PluginSDK/VrRuntime.h"

#include <array>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// All that the simulated runtime knows and has heard. Whoever touches it holds `lock`.
struct Simulation
{
    static constexpr int HEAD = 0, LEFT = 5, RIGHT = 3; // devices

    struct Device
    {
        int kind = 0, hand = 0;
        const char *name = nullptr, *model = nullptr;
        VrPose pose = { { { 1, 0, 0, 0 }, { 0, 1, 0, 0 }, { 0, 0, 1, 0 } }, 1 };
        bool hasaxes = true;
        float axes[5][2] = {};
    };

    struct Component
    {
        const char* model = nullptr;
        VrPose pose = Device().pose; // not valid: not visible
    };

    template<class Data>
    struct Load
    {
        Data data = {};
        int delay = 3; // requests that are turned down first
    };

    struct Pulse
    {
        bool operator==(const Pulse&) const = default;

        int device, axis, duration;
    };

    Simulation()
    {
        devices[HEAD] = { .kind = 1, .name = "Visor" };
        devices[LEFT] = { .kind = 2, .hand = 1, .name = "Left wand" };
        devices[RIGHT] = { .kind = 2, .hand = 2, .name = "Right wand" };
    }

    std::mutex lock;

    bool offered = true, present = true;
    int starterror = 0;
    uint32_t width = 240, height = 200;
    float tangents[2][4] = { { -2.0f, 0.9f, -1.2f, 0.7f }, { -0.9f, 2.0f, -1.2f, 0.7f } };
    float eyedistance = 0.064f;
    std::array<Device, 64> devices;
    std::deque<VrEvent> events;
    std::map<std::string, Load<VrModel>, std::less<>> models;
    std::map<std::string, std::vector<Component>, std::less<>> components; // by the names of models
    std::map<int, Load<VrTexture>> textures;

    uint64_t frames = 0;
    std::vector<Pulse> pulses;
    bool readsback = true;
    std::array<std::vector<uint8_t>, 2> pictures; // RGBA as the user sees them, from the top; empty before the first
};

extern "C" __attribute__((visibility("default"))) Simulation* GetSimulation();
