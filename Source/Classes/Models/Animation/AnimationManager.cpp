/*
 * Keeps the tracks that play on each layer and moves them on. Update advances a track, collects
 * the hooks whose frames it has passed, has the skeleton sample it and at last drops tracks that
 * newer ones hide. Animate adds a track at the end of its layer, so a later index means a newer
 * animation that blends in over the earlier ones.
 */
#include "Models/Animation/AnimationManager.h"

#include "Models/Animation/AnimSkeleton.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace Corvane::Animation
{

namespace
{

using Track = AnimationManager::Track;

constexpr double FRAME_STEP = Sequence::FRAME_TIME * 1000.0; // milliseconds

/// Moves a track on and gives its weight.
float Advance(Track& track, uint64_t time)
{
    // Both times are cut to 32 bits, so the difference holds across the wrap: start 4294967290 and
    // a time of 4 make 10.
    const auto elapsed = static_cast<int32_t>(static_cast<uint32_t>(time) - track.start);
    if (track.mode == ANIMATION_LOOP)
        track.position += track.speed * FRAME_STEP; // at any rate of steps
    else if (track.mode == ANIMATION_ONCE)
        track.position = double(elapsed) * track.speed;
    if (!std::isfinite(track.position)) track.position = 0;

    const bool once = track.mode == ANIMATION_ONCE;
    track.finished = once ? track.position >= track.duration : track.mode != ANIMATION_LOOP;
    // A one-shot shorter than its blend time counts in full at its end, which lets its last frame
    // go into the poses beneath before it is dropped.
    if (track.blendtime <= 0 || (once && track.finished)) return 1;
    return std::clamp(static_cast<float>(elapsed) / static_cast<float>(track.blendtime), 0.0f, 1.0f);
}

/// Whether the track has left the frame behind on its way from a position to where it is now.
bool HasPassed(const Track& track, double from, int frame)
{
    if (track.framecount == 0 || !(track.position > from)) return false;
    const double mark = frame * FRAME_STEP, cycle = track.framecount * FRAME_STEP;
    // The start of a step belongs to it and its end does not, so a frame on the border fires in
    // one step only.
    if (track.mode != ANIMATION_LOOP || frame < 0 || frame >= track.framecount)
        return from <= mark && mark < track.position;
    // Counts the marks before a position. For frame 3 of 10, with positions in frames, 12 gives
    // ceil(0.9) = 1 and 14 gives ceil(1.1) = 2, so the frame was passed.
    const auto countpasses = [&](double position) { return std::ceil((position - mark) / cycle); };
    return countpasses(track.position) > countpasses(from);
}

/// Whether it is a one-shot that is still on its way to its end.
bool IsUnderWay(const Track& track)
{
    return track.mode != ANIMATION_LOOP && !track.finished && track.speed > 0;
}

/// Of the first tracks only those that are under way stay.
void Prune(std::vector<Track>& tracks, size_t count)
{
    // One-shots under way stay even when hidden, and go on firing their hooks.
    const auto limit = tracks.begin() + count;
    tracks.erase(std::remove_if(tracks.begin(), limit, std::not_fn(IsUnderWay)), limit);
}

}

void FrameHook::Call() const
{
    // Both objects are held until the callback returns.
    const auto owner = skeleton.lock();
    const auto object = extra.lock();
    if (callback && owner && (object || !needsextra)) callback(owner, object);
}

bool AnimationManager::Animate(const PlayRequest& request, const Sequence& rootsequence)
{
    std::vector<Track>& tracks = layers[request.layer];
    // The same loop on top merely takes the new speed; blend time and offset of the request are
    // ignored.
    if (request.mode == ANIMATION_LOOP && !tracks.empty() && tracks.back().mode == ANIMATION_LOOP &&
        tracks.back().sequence == request.sequence)
    {
        tracks.back().speed = request.speed;
        return false;
    }
    tracks.push_back({ .start = static_cast<uint32_t>(request.time),
                       .blendtime = request.blendtime,
                       .sequence = request.sequence,
                       .framecount = static_cast<int>(rootsequence.keyframes.size()),
                       .duration = rootsequence.length * 1000.0,
                       .speed = request.speed,
                       .mode = request.mode,
                       .position = request.mode == ANIMATION_ONCE ? 0.0 : request.offset });
    return true;
}

void AnimationManager::RemoveSequence(int sequence)
{
    for (auto& [layer, tracks] : layers)
    {
        std::erase_if(tracks, [&](const Track& track) { return track.sequence == sequence; });
        for (Track& track : tracks) track.sequence -= track.sequence > sequence;
    }
}

bool AnimationManager::IsPlaying() const
{
    return std::ranges::any_of(layers, [](const auto& layer) { return !layer.second.empty(); });
}

bool AnimationManager::Update(AnimSkeleton& skeleton, int top, uint64_t time, std::vector<FrameHook>& fired)
{
    bool animated = false;
    for (auto& [layer, tracks] : layers)
    {
        size_t hidden = 0; // how many of the first tracks have no more to show
        for (size_t i = 0; i < tracks.size(); i++)
        {
            Track& track = tracks[i];
            const double before = track.position;
            const float weight = track.weight = Advance(track, time);
            for (const FrameHook& hook : skeleton.hooks)
                if (hook.sequence == track.sequence && HasPassed(track, before, hook.frame)) fired.push_back(hook);
            skeleton.Sample(top, track, weight, layer, time);
            skeleton.settling |= weight < 1 || IsUnderWay(track);
            // With weights 1, 1 and 0.4 and the second track a loop, hidden is 1 and the first may
            // go. A finished track may go as well, since Sample has just put its pose into
            // beneath.
            if (weight >= 1) hidden = track.finished ? i + 1 : i;
            animated = true;
        }
        Prune(tracks, hidden);
    }
    return animated;
}

}
