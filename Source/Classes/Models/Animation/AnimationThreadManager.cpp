/*
 * Runs animation steps on a worker thread. StartStep queues a range of skeletons, Update runs it
 * and posts the result, and WaitStep hands that to the caller. opensteps counts the steps of all
 * managers together, and WaitUntilIdle waits for it to reach zero.
 */
#include "Models/Animation/AnimationThreadManager.h"

#include "Models/Animation/AnimSkeleton.h"

#include <chrono>
#include <utility>

namespace Corvane::Animation
{

namespace
{

constinit std::atomic<int> opensteps = 0;

}

/// Counts a step from its start until it has run, has failed or was dropped.
class AnimationThreadManager::Activity
{
public:
    Activity() { opensteps++; }
    Activity(const Activity&) = delete;
    ~Activity()
    {
        if (--opensteps == 0) opensteps.notify_all();
    }
};

void AnimationThreadManager::WaitUntilIdle()
{
    // Read anew after each wait, as another step may have begun or ended meanwhile.
    for (int count = opensteps; count != 0; count = opensteps) opensteps.wait(count);
}

void AnimationThreadManager::StartStep(std::shared_ptr<const SkeletonList> skeletons, size_t start, size_t count,
                                       uint64_t time)
{
    // Activity is made here and not on the worker, so WaitUntilIdle counts the step from this call
    // on.
    AddCommand([this, step = Step{ std::move(skeletons), start, count, time, std::make_shared<Activity>() }]() mutable
               { next = std::move(step); });
    Submit();
}

std::shared_ptr<AnimationThreadResult> AnimationThreadManager::WaitStep()
{
    return std::dynamic_pointer_cast<AnimationThreadResult>(WaitResult());
}

bool AnimationThreadManager::Update(bool wait)
{
    const bool running = ThreadManager::Update(wait);
    // Taken out even when the thread is not to go on, so that the step is dropped and its Activity
    // ends.
    std::optional<Step> step = std::exchange(next, std::nullopt);
    if (!running || !step) return running;
    const auto result = Run(std::move(*step)); // lets go of the skeletons before the owner hears of it
    PostResult(result);
    return true;
}

std::shared_ptr<AnimationThreadResult> AnimationThreadManager::Run(Step step)
{
    if (!step.skeletons || step.skeletons->empty()) return nullptr;
    const auto begin = std::chrono::steady_clock::now();
    const SkeletonList& list = *step.skeletons;
    // With 10 skeletons, start 8 and count 5 leave 2; a start beyond the end leaves none.
    const size_t first = std::min(step.start, list.size()), count = std::min(step.count, list.size() - first);

    const auto result = std::make_shared<AnimationThreadResult>();
    result->skeletons.reserve(count);
    for (size_t i = first; i < first + count; i++)
        result->skeletons.push_back({ list[i]->skeleton, list[i]->Step(step.time, result->hooks) });
    result->time = std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - begin).count();
    return result;
}

}
