#pragma once

#include "Core/WeakSet.h"

#include <cstdint>
#include <map>
#include <memory>

namespace Corvane::Culling
{
class CullingBuffer;
class VisibilityList;
}

namespace Corvane::Render
{

class RenderLight;
class RenderWorld;

/// Shares out the memory for the shadow maps of lamps. There is one, on the rendering thread.
///
/// Lamps keep their maps when they leave the view, until others need the room: then those go that were not seen for the
/// longest time. When that is not enough, the far ones in view get smaller maps. A sun's cascades are left alone.
///
/// The lights of a new level take over the maps of the last one, so that worlds which follow each other need no more
/// memory than one of them, nor the time that a software driver takes to clear it.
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
    void PassOn(const Culling::VisibilityList& list);
    bool IsShown(const std::shared_ptr<RenderWorld>& world) const;

    Core::WeakSet<RenderLight> lights; // that have been seen, with the cascades
    std::map<std::weak_ptr<Culling::CullingBuffer>, std::weak_ptr<RenderWorld>, std::owner_less<>> windows;
};

}
