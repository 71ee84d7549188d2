/*
 * Folds the results of later frames into one that is still waiting: reports are matched by world
 * and overwritten, lists are appended in order, and the VR state is replaced except for what must
 * not be lost. Afterwards the later result is empty.
 */
#include "Rendering/RenderThreadResult.h"

#include <algorithm>
#include <utility>

namespace Corvane::Render
{

namespace
{

template<class T>
void MoveBehind(std::vector<T>& from, std::vector<T>& to)
{
    to.insert(to.end(), std::make_move_iterator(from.begin()), std::make_move_iterator(from.end()));
    from.clear();
}

/// The later one holds, but no press and no texture is lost.
void Merge(std::optional<VrState>& earlier, VrState later)
{
    if (earlier)
    {
        later.textures.merge(earlier->textures);
        for (int hand = 0; hand < VR_HANDS; ++hand)
            later.controllers[hand].pressed |= earlier->controllers[hand].pressed;
    }
    earlier = std::move(later);
}

}

void RenderThreadResult::Append(RenderThreadResult&& later)
{
    std::erase_if(worlds, [](const WorldReport& report) { return report.world.expired(); });
    for (WorldReport& report : later.worlds)
    {
        // When neither pointer orders before the other, both share one owner. This tells expired
        // worlds apart too, where lock() would give null for each.
        const auto earlier = std::ranges::find_if(
            worlds, [&](const WorldReport& other)
            { return !other.world.owner_before(report.world) && !report.world.owner_before(other.world); });
        if (earlier == worlds.end())
        {
            worlds.push_back(std::move(report));
            continue;
        }
        earlier->stats = report.stats;
        // Without a new culling the earlier list of skeletons still holds, so it stays.
        if (report.visibleskeletons) earlier->visibleskeletons = std::move(report.visibleskeletons);
    }
    later.worlds.clear();

    MoveBehind(later.errors, errors);
    MoveBehind(later.events, events);
    MoveBehind(later.captures, captures);
    MoveBehind(later.buffers, buffers);
    // Moving from an optional leaves it engaged; the exchange empties it.
    if (later.vr) Merge(vr, *std::exchange(later.vr, std::nullopt));
}

bool RenderThreadResult::IsEmpty() const
{
    return worlds.empty() && errors.empty() && events.empty() && captures.empty() && buffers.empty() && !vr;
}

}
