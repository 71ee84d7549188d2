#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace Corvane::Render
{

/// One particle as the shaders read it. The 16-bit values are half floats; "previous" is the update before.
struct GPUParticle
{
    std::array<float, 3> position = {};
    std::array<uint16_t, 2> size = {}; // zero for a particle that is not alive
    std::array<float, 3> previousposition = {};
    std::array<uint16_t, 2> previoussize = {};
    std::array<uint16_t, 4> color = {};
    std::array<uint16_t, 4> previouscolor = {};
    std::array<uint16_t, 3> velocity = {};
    uint16_t rotation = 0; // degrees
    std::array<uint16_t, 3> previousvelocity = {};
    uint16_t previousrotation = 0;
};

static_assert(sizeof(GPUParticle) == 64 && std::is_trivially_copyable_v<GPUParticle>);
static_assert(offsetof(GPUParticle, size) == 12 && offsetof(GPUParticle, previousposition) == 16);
static_assert(offsetof(GPUParticle, previoussize) == 28 && offsetof(GPUParticle, color) == 32);
static_assert(offsetof(GPUParticle, previouscolor) == 40 && offsetof(GPUParticle, velocity) == 48);
static_assert(offsetof(GPUParticle, rotation) == 54 && offsetof(GPUParticle, previousvelocity) == 56);

}
