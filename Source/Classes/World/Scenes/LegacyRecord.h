#pragma once

#include "Core/WString.h"
#include "Math/Mat4.h"
#include "Math/Quat.h"
#include "Physics/Collision.h"

#include <optional>

namespace Corvane::Core
{

class LegacyReader;

/// What an old map says of an entity of any kind. The kind's own data and the kids follow it in the file.
/// What a version lacks stays as it is here.
struct LegacyRecord
{
    enum Kind : int32_t
    {
        PIVOT = 1,
        MODEL = 2,
        CAMERA = 3,
        DIRECTIONALLIGHT = 4,
        SPOTLIGHT = 5,
        POINTLIGHT = 6,
        BRUSH = 13,
        PROBE = 31,
    };

    static constexpr int SMALLEST_SIZE = 52;  // bytes
    static constexpr int FLAG_NOCOLLAPSE = 2; // of a brush

    LegacyRecord(LegacyReader& file, bool scripts);

    Kind kind{};
    int flags = 1; // any: it casts shadows
    std::optional<WString> script;

    // Local. Up to version 20 a file has the first three, later ones have the matrix and more and more of the others.
    Vec3 position, rotation, scale;
    Quat quaternion;
    Mat4 matrix;

    // A reference places a prefab or, without a path, the next member of the instance that its parent belongs to.
    bool reference = false;
    WString prefabpath;

    // All other records.
    WString name, material;
    Vec4 color;
    float intensity = 1, floatvalue = 0;
    int physicsmode = PHYSICS_RIGIDBODY, collisiontype = 0;
    bool hidden = false, navobstacle = false, occlusionculling = false, dissolve = false;

private:
    void ReadTransform(LegacyReader& file);
    void ReadReference(LegacyReader& file);
    void ReadSettings(LegacyReader& file);
    void ReadScriptBlock(LegacyReader& file, bool scripts);
};

}
