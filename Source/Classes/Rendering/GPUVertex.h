#pragma once

#include <cstddef>
#include <cstdint>

namespace Corvane::Render
{

/// A vertex as the shaders read it. All meshes lie back to back in one buffer of these.
struct GPUVertex
{
    float position[3];
    float texcoords[4];      // two pairs
    uint16_t frame[4];       // the tangent frame: a quaternion of half floats whose w is negative when it is mirrored
    uint8_t color[4];        // of a skinned mesh: its four bones
    uint8_t boneweights[3];  // the fourth is what these leave
    uint8_t displacement[2]; // a half float, low byte first
    uint8_t materialweights[3]; // of the slots 1 to 3
};

static_assert(sizeof(GPUVertex) == 48);
static_assert(offsetof(GPUVertex, texcoords) == 12 && offsetof(GPUVertex, frame) == 28);
static_assert(offsetof(GPUVertex, color) == 36 && offsetof(GPUVertex, boneweights) == 40);
static_assert(offsetof(GPUVertex, displacement) == 43 && offsetof(GPUVertex, materialweights) == 45);

}
