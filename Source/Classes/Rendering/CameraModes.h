#pragma once

#include <cstdint>

namespace Corvane
{

enum CameraProjectionMode : int32_t
{
    PROJECTION_NONE = 0,
    PROJECTION_ORTHOGRAPHIC = 1, ///< the zoom is pixels per unit
    PROJECTION_PERSPECTIVE = 2,  ///< the zoom is 1 / tan(vertical field of view / 2)
};

enum ClearMode : int32_t
{
    CLEAR_COLOR = 1,
    CLEAR_DEPTH = 2,
};

/// What takes part in a camera's picture.
enum RenderMode : int32_t
{
    RENDERMODE_LIGHTS = 2,
    RENDERMODE_PROBES = 4,
    RENDERMODE_DEFAULT = 15,
};

constexpr ClearMode operator|(ClearMode a, ClearMode b)
{
    return static_cast<ClearMode>(static_cast<int32_t>(a) | static_cast<int32_t>(b));
}

constexpr RenderMode operator|(RenderMode a, RenderMode b)
{
    return static_cast<RenderMode>(static_cast<int32_t>(a) | static_cast<int32_t>(b));
}

/// How a sprite turns to the camera: not at all, freely, or about one axis.
enum SpriteViewMode : int32_t
{
    SPRITEVIEW_DEFAULT = 0,
    SPRITEVIEW_BILLBOARD = 1,
    SPRITEVIEW_XROTATION = 2,
    SPRITEVIEW_YROTATION = 3,
    SPRITEVIEW_ZROTATION = 4,
};

enum ParticleViewMode : int32_t
{
    PARTICLES_BILLBOARD = 0, ///< quads face the camera
    PARTICLES_VELOCITY = 1,  ///< quads lie along their way
};

}
