#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

/// When a shadow map is drawn again: the whole story. It takes place on two threads, and each keeps its half here.
///
/// A map shows the casters of one list, and stays until somebody says that one of them or the light has changed. For
/// entities and lights the main thread does, with `RenderLight::InvalidateShadow`; for materials, of which no entity
/// hears, the culling thread tells the lights that have met them. Then
///
/// 1. the rendering thread calls the map outdated, and passes the request on,
/// 2. the culling thread lists the casters as soon as a camera sees the light, and for some frames more
///    (`CullingLight::CullShadow`),
/// 3. the rendering thread draws the map from each of these lists (`RenderingThreadManager::PrepareShadows`). What goes
///    without having been drawn is asked for again.
///
/// Once all rests, lists leave the casters out, and the light keeps the last ones that it had. The next change finds
/// them there (`RenderingThreadManager::RecallCasters`): until a list comes that knows of it, what moves would lie in
/// the shadow that it has cast from where it was.
///
/// *Lamps* wait for nothing else. Each frame that brings another change draws them again from the same list, or a floor
/// that sinks would lie in the shadow that it has cast from above. Casters that change without a word, by a scrolling
/// mask or by the distance of a camera, keep the request open.
///
/// A *static lamp* draws its static casters into a cache, and copies that. From then on lists leave them out. They
/// count them all the same, each with a number that is another one after every change to its shadow: when the sum
/// differs, the cache is forgotten and everything is listed.
///
/// The *cascades* of a sun move with their camera and show all that moves. The finest is listed always and drawn
/// whenever something has changed; the others take turns, one in each frame. None waits when
///
/// - something may have moved farther than its shadow may lag behind, or has changed its shape,
/// - something that casts a shadow has come or gone,
/// - the camera has cut, or the map was left out. Where a camera sees nothing a cascade shades nothing, and has no map.

namespace Corvane::Culling
{

/// The culling thread's half: whether a list names a light's casters.
class CasterRequest
{
public:
    void Ask(int64_t step) { open = true, asked = step; } ///< by a command of that step
    void KeepOpen() { open = true; }                      ///< until the next list
    bool IsOpen() const { return open; }

    /// For each camera that sees the light: whether the casters are to be added to the list now. They follow in some
    /// more, for what has moved may move on: as long as the main thread is busy with its next frame, no list tells that
    /// it rests. `always` is for the finest cascade.
    bool Answer(uint64_t list, int64_t step, uint64_t frame, bool due, bool always)
    {
        constexpr int LISTS = 4;
        const int passed = std::exchange(lastframe, frame) != frame ? 1 : 0;
        following = due ? LISTS : std::max(following - passed, 0);
        if (!due && following == 0 && !always) return false;
        if (std::exchange(lastlist, list) == list) return false; // another camera sees the light too
        open = asked == step;
        return true;
    }

    std::optional<uint64_t> cached; // the sum of the static casters that the cache shows

private:
    bool open = true;
    int64_t asked = -1;
    int following = 0; // lists that know of a new frame
    uint64_t lastframe = 0;
    uint64_t lastlist = 0;
};

}

namespace Corvane::Render
{

/// The rendering thread's half: how old a light's map is, and how long it may wait.
class MapAge
{
public:
    void Expire() { outdated = true; }
    void AddWay(float way) { lag += way; } ///< that something may have gone since the last frame
    void Hurry(int views) { urgent = std::max(urgent, views); }
    void HurryOnce() { ++urgent; } ///< more than before
    void TakeTurn() { urgent = std::max(urgent - 1, 0); }
    void Renew() { outdated = false, lag = 0; }

    /// Of a cascade; true when that is new.
    bool LeaveOut(bool value)
    {
        if (std::exchange(leftout, value) == value) return false;
        if (value) Hurry(1);
        return true;
    }

    bool IsOutdated() const { return outdated; }
    bool IsUrgent() const { return urgent > 0; } ///< its next view does not wait for its turn
    bool IsLeftOut() const { return leftout; }

    /// Whether a shadow may lie beside what casts it.
    bool IsOutpaced(float texel) const
    {
        constexpr float MOST_TEXELS = 2;
        return lag > MOST_TEXELS * texel;
    }

    /// What the cache of a static lamp shows.
    struct Cache
    {
        uint64_t casters;   // their sum
        float tessellation; // how finely they were split
    };
    std::optional<Cache> cache;

private:
    bool outdated = true;
    float lag = 0;
    int urgent = 0; // views
    bool leftout = false;
};

}
