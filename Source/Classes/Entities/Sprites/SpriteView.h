#pragma once

#include "Math/Mat4.h"
#include "Rendering/CameraModes.h"

namespace Corvane
{

class Camera;

/// While it lives, picks meet sprites as a camera draws them. Other picks meet them unturned.
///
///     const SpriteView view(*camera);
///     const PickInfo pick = world->Pick(from, to);
class SpriteView
{
public:
    explicit SpriteView(const Camera& camera);
    ~SpriteView();
    SpriteView(const SpriteView&) = delete;
    SpriteView& operator=(const SpriteView&) = delete;

    /// A sprite's matrix as the latest view that is alive sees it.
    static Mat4 Turn(const Mat4& matrix, SpriteViewMode mode);

private:
    static inline const Camera* current = nullptr;
    const Camera* const outer; // a pick's filter may pick too
};

}
