#pragma once

#include "Graphics/Pixmap.h"
#include "Math/Vectors/Vec3.h"

#include <functional>

namespace Corvane
{

/// A captured frame. Pixels count from the top left; colours run from 0 to 1.
///
///     EXPECT_TRUE(IsNear(picture.Center(), Vec3(1, 0, 0)));
///     EXPECT_GT(picture.Count([](const Vec3& color) { return color.x > 0.5f; }), 100);
class Picture
{
public:
    Picture() = default;
    explicit Picture(std::shared_ptr<Pixmap> pixmap) : pixmap(std::move(pixmap)) {}

    explicit operator bool() const { return pixmap != nullptr; }

    iVec2 GetSize() const { return pixmap ? pixmap->size : iVec2(0, 0); }
    Vec3 At(int x, int y) const; ///< clamped to the picture; black without one
    Vec3 Center() const { return At(GetSize().x / 2, GetSize().y / 2); }
    float Brightness(int x, int y) const; ///< the mean of the three channels
    Vec3 Average(int x, int y, int width, int height) const;

    /// How much the mean colours of their parts differ at the most: whether they look alike from afar, in any size.
    float Compare(const Picture& other) const;

    int Count(const std::function<bool(const Vec3& color)>& matches) const;

    /// As NAME.png in the folder that CORVANE_SHOTS names, if it names one.
    void Save(const std::string& name) const;

    std::shared_ptr<Pixmap> pixmap;
};

/// Whether no channel is further off than the tolerance.
bool IsNear(const Vec3& color, const Vec3& expected, float tolerance = 0.03f);

}
