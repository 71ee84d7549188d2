#pragma once

#include <cstdint>

// What the engine needs of a VR runtime. A shared library named "openvr_api" in the program's folder fills the table
// and exports `GetVrRuntime`.
//
// Matrices are row-major, for column vectors, in a right-handed space that looks along -z. Eye 0 is the left one.
// Devices count from 0 to 63. All calls come from the rendering thread; texts and data stay valid while the library is
// loaded.

struct VrPose
{
    float matrix[3][4];
    int32_t valid;
};

struct VrEvent
{
    int32_t type; // a button is 200 pressed, 201 released, 202 touched, 203 no longer touched; 306: an axis has moved
    int32_t device;
    int32_t number; // the button, or 32 + the axis
    float x, y;
};

struct VrVertex
{
    float position[3], normal[3], texcoords[2];
};

struct VrModel
{
    const VrVertex* vertices;
    const uint16_t* indices;
    uint32_t vertexcount, trianglecount;
    int32_t texture; // negative: none
};

struct VrTexture
{
    const void* pixels;
    uint16_t width, height;
    int32_t format; // 0 RGBA of 8 bits, 1 BC2, 2 BC4, 3 BC7, 4 BC7 sRGB, 5 RGBA of 16-bit floats
};

struct VrRuntime
{
    int32_t (*IsHmdPresent)();
    int32_t (*Start)(); // 0 when it worked
    void (*GetTargetSize)(uint32_t* width, uint32_t* height);
    void (*GetProjection)(int32_t eye, float near, float far, float matrix[4][4]); // as glFrustum makes it
    void (*GetTangents)(int32_t eye, float tangents[4]);                           // left, right, bottom, top
    void (*GetEyeToHead)(int32_t eye, float matrix[3][4]);
    void (*WaitPoses)(VrPose poses[64]);
    int32_t (*GetClass)(int32_t device);                      // 1 headset, 2 controller
    int32_t (*GetHand)(int32_t device);                       // 1 left, 2 right
    const char* (*GetText)(int32_t device, int32_t property); // 1001 its name, 1003 its model's; may be null
    int32_t (*PollEvent)(VrEvent* event);                     // 0 when there is none
    int32_t (*GetAxes)(int32_t device, float axes[5][2]);     // 0 when it fails
    void (*Pulse)(int32_t device, int32_t axis, uint16_t duration);
    int32_t (*LoadModel)(const char* name, VrModel* model);     // 0 when it is ready, else ask again
    int32_t (*LoadTexture)(int32_t number, VrTexture* texture); // the same
    int32_t (*CountComponents)(const char* model);
    const char* (*GetComponentModel)(const char* model, int32_t index);              // null when it has none
    int32_t (*GetComponentState)(int32_t device, int32_t index, float matrix[3][4]); // 0 when it is not visible

    /// A GL_TEXTURE_2D of the current context. The bounds are u0, v0, u1, v1.
    void (*Submit)(int32_t eye, uint32_t texture, const float bounds[4]);
};

/// The version is 1. Null when it is not offered.
extern "C" __attribute__((visibility("default"))) const VrRuntime* GetVrRuntime(int32_t version);
