#pragma once

#include "Core/WeakSet.h"

#include <cstdint>
#include <span>

namespace Corvane::Culling
{
class VisibilityList;
}

namespace Corvane::Render
{

class RenderLight;

/// Shares out the memory for the shadow maps of lamps. There is one, on the rendering thread.
///
/// Lamps keep their maps when they leave the view, until others need the room: then those go that were not seen for the
/// longest time. When that is not enough, the far ones in view get smaller maps. A sun's cascades are left alone.
class ShadowMaps
{
public:
    static ShadowMaps& Get();

    /// With each list that is about to be drawn, while the next one has not been asked for yet: so what gives up its
    /// map now has it drawn again with the first list that shows it.
    void Share(const Culling::VisibilityList& list);

    uint64_t room = 448 << 20; // bytes. One pool has place for them, and for some cascades (see TexturePools.h)

private:
    void Look(const Culling::VisibilityList& list);

    Core::WeakSet<RenderLight> lamps; // that have been seen
};

}
