#pragma once

#include <cstdint>

namespace Corvane::Render
{

/// What a draw may need of the scene's shaders; "Shaders/Include/Features.glsl" has the same bits.
///
/// A software driver pays for every branch of a shader, taken or not. There a program is compiled anew for each set of
/// features that is asked for, with the others left out. Too many bits cost time, too few spoil the picture.
enum ShaderFeature : uint32_t
{
    // Of a draw: bit n, for n up to 6, says that one of its materials has a texture in slot n.
    FEATURE_MAPS = 0x7F,
    FEATURE_BLENDED = 0x80,
    FEATURE_FINISH = 0x800000, // emission, occlusion, specular, saturation, scrolling or a lighting mode is set
    FEATURE_MATERIAL = FEATURE_MAPS | FEATURE_FINISH,

    // Of a camera.
    FEATURE_SUNS = 0x100,
    FEATURE_SUN_SHADOWS = 0x200,
    FEATURE_LAMPS = 0x400, // point, spot and box lights
    FEATURE_LAMP_SHADOWS = 0x800,
    FEATURE_DECALS = 0x1000,
    FEATURE_PROBES = 0x2000,
    FEATURE_ENVIRONMENT = 0x4000, // the world's diffuse or specular map
    FEATURE_REFLECTION = 0x8000,
    FEATURE_FOG = 0x10000,
    FEATURE_EXTRA_IMAGES = 0x20000, // more is drawn into than the colour
    FEATURE_CLIPPING = 0x40000,     // a clip plane, or a sprite with a clip region
    FEATURE_TURNING_SPRITES = 0x80000,
    FEATURE_ORTHOGRAPHIC = 0x200000,
    FEATURE_AIMED_LAMPS = 0x400000, // spot and box lights

    // Of a terrain.
    FEATURE_HOLES = 0x100000,

    // Those that come and go as a camera moves.
    FEATURE_LOCAL_LIGHTS = FEATURE_LAMPS | FEATURE_AIMED_LAMPS | FEATURE_LAMP_SHADOWS | FEATURE_DECALS | FEATURE_PROBES,

    FEATURE_ALL = 0xFFFFFF,
};

}
