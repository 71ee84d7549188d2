#include "Rendering/OpenGL/ShadowMaps.h"

#include "Rendering/Culling/LightShape.h"
#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"

#include <algorithm>
#include <queue>

namespace Corvane::Render
{

namespace
{

using Lamps = std::span<const std::shared_ptr<RenderLight>>;

constexpr uint64_t LONG = 30; // lists, which are a second or more
constexpr int USUAL_HALVINGS = 3;

bool HasShadow(const RenderLight& light)
{
    return light.castShadows && Culling::HasShadowMap(light.descriptor.type);
}

/// How often each map is halved for all to fit: always the one whose texels look smallest. None is halved more often
/// than usual before all the others have been.
std::vector<int> FitMaps(Lamps lamps, uint64_t room)
{
    std::vector<int> halvings(lamps.size());
    std::priority_queue<std::tuple<bool, float, size_t>> queue;
    const auto enqueue = [&](size_t i)
    {
        constexpr float INERTIA = 0.7f; // lest a step to and fro has maps drawn anew
        const RenderLight& lamp = *lamps[i];
        const float excess = lamp.sighting.distance * static_cast<float>(lamp.GetMapSize(halvings[i]));
        if (lamp.GetMapSize(halvings[i]) > 1)
            queue.emplace(halvings[i] < USUAL_HALVINGS, halvings[i] < lamp.halvings ? excess : excess * INERTIA, i);
    };

    uint64_t used = 0;
    for (size_t i = 0; i < lamps.size(); i++) used += lamps[i]->CountMapBytes(0);
    if (used <= room) return halvings;
    for (size_t i = 0; i < lamps.size(); i++) enqueue(i);
    while (used > room && !queue.empty())
    {
        const size_t i = std::get<size_t>(queue.top());
        queue.pop();
        used -= lamps[i]->CountMapBytes(halvings[i]);
        used += lamps[i]->CountMapBytes(++halvings[i]);
        enqueue(i);
    }
    return halvings;
}

}

ShadowMaps& ShadowMaps::Get()
{
    static auto maps = new ShadowMaps; // the rendering thread uses it until the process is gone
    return *maps;
}

bool ShadowMaps::IsShown(const std::shared_ptr<RenderWorld>& world) const
{
    return std::ranges::any_of(windows, [&](const auto& window) { return window.second.lock() == world; });
}

/// A lamp of another window's world stays in view, for the two may be drawn in turn.
void ShadowMaps::Look(const Culling::VisibilityList& list)
{
    const auto world = list.renderWorld.lock();
    std::erase_if(windows, [](const auto& window) { return window.first.expired() || window.second.expired(); });
    windows[list.drawBuffer] = world;
    for (const auto& light : lights.Lock())
        if (const auto own = light->world.lock(); own == world || !IsShown(own)) light->sighting.inView = false;

    for (const auto& view : list.cameras)
    {
        for (const auto& entry : view->visibleLights)
        {
            const auto light = entry.lock();
            if (!light || !HasShadow(*light)) continue;
            const float distance = (light->matrix.t - view->camera->matrix.t).Length() / light->range.y;
            RenderLight::Sighting& sighting = light->sighting;
            sighting = { list.serial, true, sighting.inView ? std::min(sighting.distance, distance) : distance };
            lights.Insert(light);
        }
    }
}

/// From lights that are gone, or in a world that no window shows any more, to those that are to be drawn first. So are
/// the cascades of cameras and suns that take turns.
void ShadowMaps::PassOn(const Culling::VisibilityList& list)
{
    std::vector<std::shared_ptr<RenderLight>> left = lights.Lock();
    std::erase_if(left,
                  [&](const auto& light)
                  {
                      const bool resting = light->descriptor.isCascade && light->sighting.list + LONG < list.serial;
                      const bool needed = light->IsValid() && IsShown(light->world.lock()) && !resting;
                      return !light->shadowMap || light->sighting.list == list.serial || needed;
                  });
    for (const auto& view : list.cameras)
    {
        if (left.empty()) return;
        if (!view->camera->IsLight()) continue;
        auto& heir = static_cast<RenderLight&>(*view->camera);
        const auto found = std::ranges::find_if(left, [&](const auto& light) { return heir.TakeMap(*light); });
        if (found != left.end()) left.erase(found);
    }
}

void ShadowMaps::Share(const Culling::VisibilityList& list)
{
    Look(list);
    PassOn(list);
    std::vector<std::shared_ptr<RenderLight>> all = lights.Lock();
    for (const auto& light : all)
        if (!light->sighting.inView && light->age.IsOutdated()) light->casters.reset(); // listed when it is seen again
    const auto isout = [](const auto& light) { return !light->shadowMap && !light->sighting.inView; };
    std::erase_if(all, [&](const auto& light) { return light->descriptor.isCascade || isout(light); });
    std::ranges::sort(all, std::greater(), [](const auto& lamp) { return lamp->sighting.list; });

    const auto waslong = [&](const auto& lamp) { return lamp->sighting.list + LONG < list.serial; };
    const auto rest =
        std::ranges::stable_partition(all, [&](const auto& lamp) { return lamp->sighting.inView && !waslong(lamp); });
    const Lamps seen(all.begin(), rest.begin());
    const std::vector<int> halvings = FitMaps(seen, room);
    const bool needed = std::ranges::any_of(seen, [](const auto& lamp) { return !lamp->shadowMap; });

    uint64_t used = 0;
    for (size_t i = 0; i < seen.size(); i++) used += seen[i]->CountMapBytes(halvings[i]);
    for (const auto& lamp : rest)
    {
        if (!lamp->shadowMap) continue;
        const uint64_t bytes = lamp->CountMapBytes(lamp->halvings);
        if (used + bytes > room || (needed && waslong(lamp)))
            lamp->GiveUpMaps();
        else
            used += bytes;
    }
    for (size_t i = 0; i < seen.size(); i++) seen[i]->SetHalvings(halvings[i]);
}

}
