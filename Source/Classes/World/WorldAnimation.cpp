#include "World/World.h"

#include "Core/GameEngine.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Models/Animation/Skeleton.h"

#include <cmath>
#include <utility>

namespace Corvane
{

namespace
{

/// The animation step that is under way. All worlds share the workers.
struct Step
{
    std::weak_ptr<World> world;
    int workers = 0; // 0 between two steps
};

constinit Step running;

/// As many as bring the step within a frame.
int CountWorkers(const AnimationStats& stats, int frequency)
{
    constexpr float MARGIN = 2, LEAST_BUDGET = 1; // milliseconds

    if (stats.time <= 0) return 1;
    const float budget = std::max(LEAST_BUDGET, 1000.0f / frequency - MARGIN);
    const int available = std::min<int>(GameEngine::Get()->animationmanagers.size(), MaxThreads() - 1);
    return std::max(1, static_cast<int>(std::min<float>(std::ceil(stats.smoothedtime / budget), available)));
}

void RecordStep(AnimationStats& stats, float time, int threads)
{
    stats.Reset();
    stats.time = static_cast<int>(std::lround(time));
    stats.threads = threads;
    stats.smoothedtime = stats.smoothedtime == 0 ? time : 0.75f * stats.smoothedtime + 0.25f * time;
}

}

void World::SetAnimatedSkeletons(SkeletonList skeletons)
{
    animatedskeletons = skeletons.empty() ? nullptr : std::make_shared<const SkeletonList>(std::move(skeletons));
}

void World::SendAnimationData()
{
    if (animationrequests.empty() && !animatedskeletons) return;
    const auto self = GetShared(); // another world's frame hook may drop this one
    if (running.workers > 0 && running.world.lock() != self) ReceiveAnimationData();
    if (running.workers > 0) return;

    for (const Core::Command& request : std::exchange(animationrequests, {})) request();
    if (!animatedskeletons) return;

    running = { self, CountWorkers(animationstats, frequency) };
    const size_t total = animatedskeletons->size(), share = total / running.workers;
    for (int i = 0; i < running.workers; i++)
    {
        const size_t start = i * share, count = i + 1 < running.workers ? share : total - start;
        GameEngine::Get()->animationmanagers[i]->StartStep(animatedskeletons, start, count, GetTime());
    }
}

void World::ReceiveAnimationData()
{
    if (running.workers == 0) return;
    const Step step = std::exchange(running, {});

    // All workers are at rest before any script runs: it may start the next step.
    std::vector<std::shared_ptr<Animation::AnimationThreadResult>> results;
    float time = 0;
    for (int i = 0; i < step.workers; i++)
    {
        auto result = GameEngine::Get()->animationmanagers[i]->WaitStep();
        if (!result) continue;
        time += result->time;
        results.push_back(std::move(result));
    }
    if (const auto sender = step.world.lock())
        RecordStep(sender->animationstats, time, sender->statsenabled ? step.workers : 0);

    for (const auto& result : results)
        for (const auto& entry : result->skeletons)
            if (const auto skeleton = entry.skeleton.lock()) skeleton->ReceivePose(entry.sampled);
    for (const auto& result : results)
        for (const auto& hook : result->hooks) hook.Call();
}

}
