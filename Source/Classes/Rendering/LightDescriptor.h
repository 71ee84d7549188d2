#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"

#include <array>
#include <cstdint>
#include <memory>

namespace Corvane
{

class Object;

enum LightType : int32_t
{
    LIGHT_DECAL = 0,
    LIGHT_PROBE = 1,
    LIGHT_SPOT = 2,
    LIGHT_UNKNOWN = 3, ///< no entity has it
    LIGHT_BOX = 4,
    LIGHT_POINT = 5,
    LIGHT_DIRECTIONAL = 6,
};

enum LightFalloffMode : int32_t
{
    LIGHTFALLOFF_INVERSESQUARE = 0,
    LIGHTFALLOFF_LINEAR = 1,
};

namespace Render
{
class RenderLight;
}

namespace Core
{

class ConvexHull;

/// What the other threads know of a light or a decal. It travels by value: entity, mirror and twin have one each.
struct LightDescriptor
{
    Aabb bounds; // in world space
    Vec2 range = Vec2(0.1f, 5);
    Mat4 matrix;                             // written by the culling side
    std::array<float, 6> fadeDistances = {}; // of a probe, by cube face
    float cascadeDistance = 4;               // where a directional light's first cascade ends
    Vec2 shadowParameters = Vec2(400, 3);
    LightType type = LIGHT_DECAL;
    int32_t index = -1;             // what the cells of the light grid hold
    Vec2 coneAngles = Vec2(45, 35); // a spot light's outer and inner angle; the area of a box light or a decal
    LightFalloffMode falloff = LIGHTFALLOFF_LINEAR;
    int32_t shadowIndex = -1; // the render side's
    int32_t cascadeIndex = 0;
    std::weak_ptr<Render::RenderLight> renderLight; // the render side's, like the next three
    std::shared_ptr<Object> renderData;
    int32_t parameterA = 4;
    int32_t parameterB = 3;
    std::shared_ptr<ConvexHull> hull; // the volume, on the culling side
    bool isCascade = false;           // one of the four box lights of a directional light
};

}

}
