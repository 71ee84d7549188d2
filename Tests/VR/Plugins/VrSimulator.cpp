// A VR runtime without hardware. It answers from a `Simulation`, which a test fills and reads.

#include "Tests/VR/Simulation.h"

#include <GL/glcorearb.h>
#include <dlfcn.h>

#include <cstring>

namespace
{

Simulation& sim = *new Simulation; // the rendering thread outlives static objects

/// Makes an entry of the table from a function that needs the lock.
template<auto function, class Result, class... Arguments>
Result Locked(Arguments... arguments)
{
    // The functions below rely on this lock and take none themselves; calling one through the
    // table from another would deadlock.
    const std::lock_guard guard(sim.lock);
    return function(arguments...);
}

template<class Function>
Function FindInOpenGL(const char* name)
{
    // Looks in the libraries the program has already loaded, so the simulator needs no OpenGL of
    // its own.
    const auto find = reinterpret_cast<void* (*)(const char*)>(dlsym(RTLD_DEFAULT, "glXGetProcAddressARB"));
    return reinterpret_cast<Function>(find(name));
}

template<class Loads, class Key, class Data>
int32_t Fetch(Loads& loads, const Key& key, Data* data)
{
    const auto load = loads.find(key);
    // A delay of 3 refuses three requests and grants the fourth, as well as those after it. An
    // unknown key is refused each time, so a caller cannot tell it from one still loading.
    if (load == loads.end() || load->second.delay-- > 0) return 1;
    *data = load->second.data;
    return 0;
}

int32_t IsHmdPresent()
{
    return sim.present;
}

int32_t Start()
{
    return sim.starterror;
}

void GetTargetSize(uint32_t* width, uint32_t* height)
{
    *width = sim.width;
    *height = sim.height;
}

void GetProjection(int32_t eye, float near, float far, float matrix[4][4])
{
    const auto [left, right, bottom, top] = sim.tangents[eye];
    // Written in rows, for a view along negative z with depths from -1 to 1. The left eye's
    // tangents -2 and 0.9 give 2 / 2.9 = 0.69 as scale and -1.1 / 2.9 = -0.38 as shift.
    const float frustum[4][4] = { { 2 / (right - left), 0, (right + left) / (right - left), 0 },
                                  { 0, 2 / (top - bottom), (top + bottom) / (top - bottom), 0 },
                                  { 0, 0, (far + near) / (near - far), 2 * far * near / (near - far) },
                                  { 0, 0, -1, 0 } };
    std::memcpy(matrix, frustum, sizeof(frustum));
}

void GetTangents(int32_t eye, float tangents[4])
{
    std::memcpy(tangents, sim.tangents[eye], sizeof(sim.tangents[eye]));
}

void GetEyeToHead(int32_t eye, float matrix[3][4])
{
    // Half the eye distance to either side: -0.032 for eye 0 and 0.032 for eye 1.
    const float shift[3][4] = { { 1, 0, 0, (eye - 0.5f) * sim.eyedistance }, { 0, 1, 0, 0 }, { 0, 0, 1, 0 } };
    std::memcpy(matrix, shift, sizeof(shift));
}

void WaitPoses(VrPose poses[64])
{
    ++sim.frames;
    // Fills all 64 places, one for each device number, whether or not a device is set up there.
    for (const auto& device : sim.devices) *poses++ = device.pose;
}

int32_t GetClass(int32_t device)
{
    return sim.devices.at(device).kind;
}

int32_t GetHand(int32_t device)
{
    return sim.devices.at(device).hand;
}

const char* GetText(int32_t device, int32_t property)
{
    // Returns the simulator's own pointer, used after the lock is released, so a test has to give
    // names that stay alive, such as literals.
    return property == 1001 ? sim.devices.at(device).name : property == 1003 ? sim.devices.at(device).model : nullptr;
}

int32_t PollEvent(VrEvent* event)
{
    // Events leave in the order the test added them, one for each call; 0 means none is left and
    // the event is untouched.
    if (sim.events.empty()) return 0;
    *event = sim.events.front();
    sim.events.pop_front();
    return 1;
}

int32_t GetAxes(int32_t device, float axes[5][2])
{
    const auto& held = sim.devices.at(device);
    // The axes are copied even when the result says that there are none.
    std::memcpy(axes, held.axes, sizeof(held.axes));
    return held.hasaxes;
}

void Pulse(int32_t device, int32_t axis, uint16_t duration)
{
    sim.pulses.push_back({ device, axis, duration });
}

int32_t LoadModel(const char* name, VrModel* model)
{
    return Fetch(sim.models, name, model);
}

int32_t LoadTexture(int32_t number, VrTexture* texture)
{
    return Fetch(sim.textures, number, texture);
}

int32_t CountComponents(const char* model)
{
    const auto list = sim.components.find(model);
    return list == sim.components.end() ? 0 : static_cast<int32_t>(list->second.size());
}

const char* GetComponentModel(const char* model, int32_t index)
{
    // Needs a model that CountComponents knows and an index below its count; only the index is
    // checked, by at().
    return sim.components.find(model)->second.at(index).model;
}

int32_t GetComponentState(int32_t device, int32_t index, float matrix[3][4])
{
    // Finds the component through the device's current model, so a device that changes its model
    // changes its components too.
    const VrPose& pose = sim.components.find(sim.devices.at(device).model)->second.at(index).pose;
    std::memcpy(matrix, pose.matrix, sizeof(pose.matrix));
    return pose.valid;
}

void Submit(int32_t eye, uint32_t texture, const float bounds[4])
{
    // Lets a test do without the copy back from the graphics card.
    if (!sim.readsback) return;
    GLint target = 0;
    FindInOpenGL<PFNGLGETTEXTUREPARAMETERIVPROC>("glGetTextureParameteriv")(texture, GL_TEXTURE_TARGET, &target);
    // Other kinds of texture, such as multisampled ones, leave the eye's picture as it was.
    if (target != GL_TEXTURE_2D) return;

    const size_t row = sim.width * 4;
    std::vector<uint8_t> pixels(row * sim.height);
    // Needs a current OpenGL context on the calling thread. The buffer holds four bytes for each
    // pixel, so the texture has to match the simulator's width and height.
    FindInOpenGL<PFNGLGETTEXTUREIMAGEPROC>("glGetTextureImage")(texture, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                                                static_cast<GLsizei>(pixels.size()), pixels.data());
    // Only the order of the two vertical bounds matters. If the first is greater, the rows already
    // start at the top; otherwise they are reversed, and of 200 rows, row 0 comes from row 199.
    const bool topfirst = bounds[1] > bounds[3];
    sim.pictures.at(eye).resize(pixels.size());
    for (size_t y = 0; y < sim.height; ++y)
        std::memcpy(&sim.pictures[eye][y * row], &pixels[(topfirst ? y : sim.height - 1 - y) * row], row);
}

// Filled by position, so the entries must keep the order of the fields in VrRuntime.
const VrRuntime runtime = {
    Locked<IsHmdPresent>,
    Locked<Start>,
    Locked<GetTargetSize>,
    Locked<GetProjection>,
    Locked<GetTangents>,
    Locked<GetEyeToHead>,
    Locked<WaitPoses>,
    Locked<GetClass>,
    Locked<GetHand>,
    Locked<GetText>,
    Locked<PollEvent>,
    Locked<GetAxes>,
    Locked<Pulse>,
    Locked<LoadModel>,
    Locked<LoadTexture>,
    Locked<CountComponents>,
    Locked<GetComponentModel>,
    Locked<GetComponentState>,
    Locked<Submit>,
};

}

const VrRuntime* GetVrRuntime(int32_t version)
{
    // Not part of the table, so it takes the lock itself.
    const std::lock_guard guard(sim.lock);
    return version == 1 && sim.offered ? &runtime : nullptr;
}

Simulation* GetSimulation()
{
    // Hands out the state without the lock; the caller takes it before touching anything.
    return &sim;
}
