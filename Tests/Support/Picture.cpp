/*
 * Reads and compares the pixels of a captured frame. The colour measurements go through At, so
 * they share its answer of black when there is no pixmap.
 */
#include "Tests/Support/Picture.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace Corvane
{

Vec3 Picture::At(int x, int y) const
{
    if (!pixmap) return Vec3();
    const Vec4 color = pixmap->Sample(iVec2(x, y));
    return Vec3(color.x, color.y, color.z);
}

float Picture::Brightness(int x, int y) const
{
    const Vec3 color = At(x, y);
    return (color.x + color.y + color.z) / 3;
}

Vec3 Picture::Average(int x, int y, int width, int height) const
{
    // The sum is divided by the area, so width and height must both be above zero.
    Vec3 sum;
    for (int row = y; row < y + height; row++)
        for (int column = x; column < x + width; column++) sum += At(column, row);
    return sum / static_cast<float>(width * height);
}

float Picture::Compare(const Picture& other) const
{
    constexpr int PARTS = 12; // in each direction
    const auto average = [](const Picture& picture, int column, int row)
    {
        // Multiplying before dividing makes each part end where the next begins. At a width of
        // 320, column 1 runs from 26 to 53 and column 2 starts at 53. A picture needs at least 12
        // pixels in each direction, or some parts would be empty.
        const iVec2 size = picture.GetSize(), from = size * iVec2(column, row) / PARTS;
        const iVec2 to = size * iVec2(column + 1, row + 1) / PARTS;
        return picture.Average(from.x, from.y, to.x - from.x, to.y - from.y);
    };
    float most = 0;
    for (int i = 0; i < PARTS * PARTS; i++)
    {
        const Vec3 off = average(*this, i % PARTS, i / PARTS) - average(other, i % PARTS, i / PARTS);
        most = std::max({ most, std::abs(off.x), std::abs(off.y), std::abs(off.z) });
    }
    return most;
}

int Picture::Count(const std::function<bool(const Vec3& color)>& matches) const
{
    const iVec2 size = GetSize();
    int count = 0;
    for (int y = 0; y < size.y; y++)
        for (int x = 0; x < size.x; x++) count += matches(At(x, y));
    return count;
}

void Picture::Save(const std::string& name) const
{
    const char* folder = std::getenv("CORVANE_SHOTS");
    // Nothing is written without a pixmap, or when the variable is unset or empty.
    if (pixmap && folder && *folder) pixmap->SaveImage(std::string(folder) + "/" + name + ".png", SAVE_QUIET);
}

bool IsNear(const Vec3& color, const Vec3& expected, float tolerance)
{
    const Vec3 off = color - expected;
    return std::abs(off.x) <= tolerance && std::abs(off.y) <= tolerance && std::abs(off.z) <= tolerance;
}

}
