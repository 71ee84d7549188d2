/*
 * Packs a skinning matrix into half floats as a position, one scale and a rotation.
 */
#include "Models/Animation/PackedBone.h"

#include "Math/Quat.h"
#include "Math/RotationFunctions.h"
#include "PluginSDK/half.h"

namespace Corvane::Animation
{

PackedBone::PackedBone(const Mat4& skinning)
{
    const Vec3 i = skinning.i.xyz(), j = skinning.j.xyz(), k = skinning.k.xyz();
    const float x = i.Length(), y = j.Length(), z = k.Length();
    // The axes are divided by their lengths to leave pure rotation; an axis of length 0 cannot be,
    // so the matrix's own conversion steps in.
    const Quat q = x > 0 && y > 0 && z > 0 ? Rotation::FromRows<Quat>(i / x, j / y, k / z) : skinning.GetQuaternion();
    position = { FloatToHalf(skinning.t.x), FloatToHalf(skinning.t.y), FloatToHalf(skinning.t.z) };
    scale = FloatToHalf((x + y + z) * (1.0f / 3));
    rotation = { FloatToHalf(q.x), FloatToHalf(q.y), FloatToHalf(q.z), FloatToHalf(q.w) };
}

}
