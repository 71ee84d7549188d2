/*
 * Plain records of numbers, each of which can register itself as a script class and put values
 * into a Lua table for debugging.
 */
#pragma once

#include "Scripting/Binding/LuaObject.h"

#include <cstdint>

namespace Corvane
{

// What a world reports once it records statistics. Times are whole milliseconds.

struct AnimationStats
{
    // Assigns a new record that carries over the smoothed time alone, so a field added later is
    // cleared without a change here.
    void Reset() { *this = { .smoothedtime = smoothedtime }; }

    LuaObject Debug(lua_State* L) const;
    static void BindClass(lua_State* L);

    float smoothedtime = 0; // of a step
    int time = 0;
    int threads = 0;
    int skeletons = 0;
    int bones = 0;
};

struct PhysicsStats
{
    LuaObject Debug(lua_State* L) const;
    static void BindClass(lua_State* L);

    int physicstime = 0;
    int substeps = 0;
    int iterations = 0;
    int collisions = 0;
    int activebodies = 0;
    int activejoints = 0;
    int particletime = 0;
    int particles = 0;
    int threads = 0;
};

struct RenderStats
{
    LuaObject Debug(lua_State* L) const;
    static void BindClass(lua_State* L);

    int cameras = 0;
    int meshbatches = 0;
    int pipelines = 0;
    int polygons = 0;
    int vertices = 0;
    int instances = 0;
    int shadows = 0;
    int shadowpolygons = 0;
    int cullingtime = 0;
    int rendertime = 0;
    // A rate and not an amount: it outlives a reset, and two reports are not added up here.
    int framerate = 0;
    int lights = 0;
};

}
