#pragma once

#include "Core/ThreadManager.h"
#include "Models/Animation/AnimationManager.h"

#include <optional>

namespace Corvane::Animation
{

using SkeletonList = std::vector<std::shared_ptr<AnimSkeleton>>;

/// What one worker did in one step.
class AnimationThreadResult : public Object
{
public:
    struct Entry
    {
        std::weak_ptr<Skeleton> skeleton;
        bool sampled = false; // something played on it
    };

    float time = 0;               // milliseconds that the step took
    std::vector<Entry> skeletons; // in the order of the slice
    std::vector<FrameHook> hooks; // that fired
};

/// One of the workers among which skeletons are shared out.
///
///     manager->StartStep(list, first, count, world->GetTime());
///     ...
///     if (auto result = manager->WaitStep())
///     {
///         for (const auto& [weak, sampled] : result->skeletons)
///             if (auto skeleton = weak.lock()) skeleton->ReceivePose(sampled);
///         for (const FrameHook& hook : result->hooks) hook.Call();
///     }
class AnimationThreadManager : public Core::ThreadManager
{
public:
    explicit AnimationThreadManager(int index) : index(index) { resultmode = AWAITED; }

    /// Animates a slice of a list that nobody changes any more. The slices of one step must not overlap.
    void StartStep(std::shared_ptr<const SkeletonList> skeletons, size_t start, size_t count, uint64_t time);

    /// Once for each StartStep. Empty for an empty list, and when the step failed.
    std::shared_ptr<AnimationThreadResult> WaitStep();

    /// Returns when no worker has a step before it. Their results stay where they are.
    static void WaitUntilIdle();

    bool Update(bool wait) override;

    const int index;

private:
    class Activity;

    struct Step
    {
        std::shared_ptr<const SkeletonList> skeletons;
        size_t start = 0, count = 0;
        uint64_t time = 0;
        std::shared_ptr<Activity> activity;
    };

    static std::shared_ptr<AnimationThreadResult> Run(Step step);

    std::optional<Step> next;
};

}
