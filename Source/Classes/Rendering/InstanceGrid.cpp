#include "Rendering/InstanceGrid.h"

#include <numbers>

namespace Corvane
{

Mat4 InstanceGrid::GetFrame(const Mat4& terrainmatrix)
{
    const auto unit = [](const Vec4& axis) { return axis.xyz() / axis.xyz().Length(); };
    return { unit(terrainmatrix.i), unit(terrainmatrix.j), unit(terrainmatrix.k), terrainmatrix.GetTranslation() };
}

void InstanceGrid::SetNoise(std::vector<Mat4> transforms)
{
    noise = std::move(transforms);
    largestscale = largestoffset = 0;
    for (const Mat4& entry : noise)
    {
        const Vec3 size = entry.GetScale();
        largestscale = std::max({ largestscale, size.x, size.y, size.z });
        largestoffset = std::max({ largestoffset, std::abs(entry.t.x), std::abs(entry.t.z) });
    }
}

InstanceGrid::Cells InstanceGrid::GetCells(const Vec2& low, const Vec2& high) const
{
    constexpr float ROUNDING = 0.01f; // of a cell
    const float margin = largestoffset + ROUNDING * spacing;
    const Vec2 first = (low - GetOrigin() - Vec2(margin)) / spacing,
               last = (high - GetOrigin() + Vec2(margin)) / spacing;
    if (!(first.x <= last.x && first.y <= last.y && spacing > 0)) return {};

    // The counts stay as they are when the terrain shrinks.
    const auto onto = [](float cell, int count) { return static_cast<int>(std::clamp<float>(cell, 0, count)); };
    const Vec2 covered = GetOrigin() / spacing * -2 + Vec2(0.5f + ROUNDING);
    const iVec2 end(onto(covered.x, counts.x), onto(covered.y, counts.y));
    return { { onto(std::ceil(first.x), end.x), onto(std::ceil(first.y), end.y) },
             { onto(last.x + 1, end.x), onto(last.y + 1, end.y) } };
}

Vec2 InstanceGrid::GetPlace(int x, int z) const
{
    const Vec4& offset = GetNoiseEntry(x, z).t;
    return Vec2(x * spacing, z * spacing) + GetOrigin() + Vec2(offset.x, offset.z);
}

Vec2 InstanceGrid::GetTerrainPoint(const Vec2& place) const
{
    const auto onto = [](float coordinate, int points) // not-a-number becomes 0
    { return std::max(0.0f, std::min(coordinate + points * 0.5f, points - 1.0f)); };
    return { onto(place.x / scale.x, resolution.x), onto(place.y / scale.z, resolution.y) };
}

/// A share of the turn that pitches up to the normal and then yaws downhill.
Mat4 InstanceGrid::GetLean(const Vec3& normal)
{
    constexpr float LEVEL = 1e-5f;
    const float steepness = std::hypot(normal.x, normal.z);
    if (!(steepness > LEVEL)) return {};

    // Towards -z both ways round are equally short, and rounding must not choose between them.
    const float yaw = std::atan2(std::abs(normal.x), normal.z) * (normal.x < -LEVEL ? -1 : 1);
    const float pitch = std::atan2(steepness, normal.y);
    const float sp = std::sin(pitch / 2), cp = std::cos(pitch / 2), sy = std::sin(yaw / 2), cy = std::cos(yaw / 2);
    const Vec3 turn(cy * sp, sy * cp, -sy * sp), axis = turn / turn.Length();
    const float share = std::acos(std::clamp(2 * normal.y - 1, 0.0f, 1.0f)) * 2 / std::numbers::pi_v<float>;
    const float angle = 2 * std::atan2(turn.Length(), cy * cp) * share;

    const float sine = std::sin(angle), cosine = std::cos(angle);
    const auto rotate = [&](const Vec3& v)
    { return v * cosine + axis.Cross(v) * sine + axis * (axis.Dot(v) * (1 - cosine)); };
    return { rotate(Vec3(1, 0, 0)), rotate(Vec3(0, 1, 0)), rotate(Vec3(0, 0, 1)), Vec3() };
}

}
