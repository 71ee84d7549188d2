/*
 * Holds the longer calculations of Vec3: the distance to a line or segment, and the conversion of
 * colours between RGB and HSL. Hsl and Rgb share one convention, hue in degrees and the other
 * parts from 0 to 1, so a change to one must be matched in the other.
 */
#include "Math/Vectors/Vec3.h"

#include "Core/WString.h"

#include <algorithm>

namespace Corvane
{

float Vec3::DistanceToLine(const Vec3& a, const Vec3& b, bool infinite) const
{
    const Vec3 line = b - a, toa = a - *this;
    const float square = line.Dot(line);
    if (!infinite)
    {
        // For the point (1, 3, 0), a at (0, 0, 0) and b at (4, 0, 0) this is 4 / 16 = 0.25,
        // between the ends, and the distance becomes 12 / 4 = 3.
        const float position = -toa.Dot(line) / square; // from a at 0 to b at 1
        if (position <= 0) return DistanceToPoint(a);
        // Equal ends make position 0 / 0, which fails both comparisons, so the test of square has
        // to catch them.
        if (position >= 1 || square == 0) return DistanceToPoint(b);
    }
    return toa.Cross(line).Length() / std::sqrt(square);
}

Vec3 Vec3::Hsl() const
{
    const float highest = std::max({ x, y, z }), lowest = std::min({ x, y, z }), range = highest - lowest;
    const float lightness = (highest + lowest) * 0.5f;
    // Grey has no hue; leaving here also keeps the divisions by range below from dividing by zero.
    if (range == 0) return { 0, 0, lightness };

    const float saturation = range / (lightness > 0.5f ? 2 - highest - lowest : highest + lowest);
    float turn;
    if (x == highest)
        turn = (y - z) / range * 0.16666667f;
    else if (y == highest)
        turn = (z - x) / range * 0.16666667f + 0.33333334f;
    else
        turn = (x - y) / range * 0.16666667f + 0.6666667f;
    // With red highest and more blue than green the turn is negative: (1, 0, 0.5) goes from -0.083
    // to 0.917, which is 330 degrees.
    if (turn < 0) turn += 1;
    if (turn > 1) turn -= 1;
    return { turn * 360, saturation, lightness };
}

Vec3 Vec3::Rgb() const
{
    const float saturation = y, lightness = z;
    if (saturation == 0) return Vec3(lightness);

    // q becomes the highest channel and p the lowest, with lightness halfway between: (30, 1, 0.5)
    // gives q = 1 and p = 0, and the colour (1, 0.5, 0).
    const float q = lightness < 0.5f ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
    const float p = 2 * lightness - q;
    const auto channel = [p, q](float turn)
    {
        // One turn is added or taken at most, which is enough for hues from 0 to 360 shifted by a
        // third.
        if (turn < 0) turn += 1;
        if (turn > 1) turn -= 1;
        if (6 * turn < 1) return p + (q - p) * 6 * turn;
        if (2 * turn < 1) return q;
        if (3 * turn < 2) return p + (q - p) * (0.6666667f - turn) * 6;
        return p;
    };
    const float turn = x * 0.0027777778f;
    return { channel(turn + 0.33333334f), channel(turn), channel(turn - 0.33333334f) };
}

WString Vec3::ToString() const
{
    return JoinComponents({ x, y, z });
}

}
