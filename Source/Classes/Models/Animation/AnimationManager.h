#pragma once

#include "Models/Animation/Sequence.h"

#include <map>

namespace Corvane
{
class Skeleton;
}

namespace Corvane::Animation
{

class AnimSkeleton;

/// A function that waits for a frame of an animation.
struct FrameHook
{
    /// On the main thread. Does nothing once the skeleton, or an extra object that it needs, is gone.
    void Call() const;

    void (*callback)(std::shared_ptr<Skeleton> skeleton, std::shared_ptr<Object> extra) = nullptr;
    int frame = 0;
    int sequence = 0;
    std::weak_ptr<Object> extra;
    bool needsextra = false;
    std::weak_ptr<Skeleton> skeleton;
};

/// The start of an animation. Times are milliseconds.
struct PlayRequest
{
    uint64_t time = 0; // of the world
    int sequence = 0;  // -1 stops all layers
    float speed = 1;
    int blendtime = 0;
    int mode = ANIMATION_LOOP;
    int offset = 0; // where a loop starts, or the position that is held
    int layer = 0;
};

/// The animations that play on a skeleton, or on one bone and those below it.
///
/// Layers are applied in the order of their numbers. On one layer a new animation blends in over the older ones, which
/// are dropped when it hides them.
class AnimationManager
{
public:
    bool Animate(const PlayRequest& request, const Sequence& rootsequence); ///< false when it only goes on
    void RemoveSequence(int sequence);                                      ///< those behind it move down
    bool IsPlaying() const;

    /// One step for the bones from `top` down. False when nothing plays.
    bool Update(AnimSkeleton& skeleton, int top, uint64_t time, std::vector<FrameHook>& fired);

    /// An animation that is playing. Times are milliseconds.
    struct Track
    {
        uint32_t start = 0; // the world's time, which wraps here
        int blendtime = 0;
        int sequence = 0;
        int framecount = 0;
        double duration = 0;
        float speed = 1;
        int mode = ANIMATION_LOOP;
        bool finished = false;
        double position = 0;
        float weight = 0; // as of the last step
    };

    std::map<int, std::vector<Track>> layers; // each with its oldest track first
};

}
