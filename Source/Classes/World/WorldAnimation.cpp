/*
 * Runs a world's animation step on the worker threads and brings the poses back.
 * `SendAnimationData` splits the list of animated skeletons among the workers;
 * `ReceiveAnimationData` waits for them, hands each pose to its skeleton and then calls the frame
 * hooks. The workers are shared, so `running` holds one step at most, and a step that is in
 * another world's way is ended early and parked in `finished` until its own world collects it.
 * Animation requests run only while neither place holds a step of their world.
 */
#include "World/World.h"

#include "Core/GameEngine.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Models/Animation/Skeleton.h"
#include "Rendering/Statistics.h"

#include <algorithm>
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

/// One whose world has not asked for it yet.
struct FinishedStep
{
    std::weak_ptr<World> world;
    std::vector<std::shared_ptr<Animation::AnimationThreadResult>> results = {};
    float time = 0; // milliseconds
    int workers = 0;
};

constinit Step running;
constinit std::vector<FinishedStep> finished;

/// Afterwards all workers are at rest.
void FinishStep()
{
    const Step step = std::exchange(running, {});
    FinishedStep done{ .world = step.world, .workers = step.workers };
    for (int i = 0; i < step.workers; i++)
    {
        auto result = GameEngine::Get()->animationmanagers[i]->WaitStep();
        if (!result) continue;
        // The sum is the work of all threads, not the time that passed, so `CountWorkers` can
        // divide it by the budget of a frame.
        done.time += result->time;
        done.results.push_back(std::move(result));
    }
    // Nobody would ever collect the step of a world that is gone.
    std::erase_if(finished, [](const FinishedStep& other) { return other.world.expired(); });
    finished.push_back(std::move(done));
}

auto FindFinishedStep(const std::shared_ptr<World>& world)
{
    return std::ranges::find_if(finished, [&](const FinishedStep& step) { return step.world.lock() == world; });
}

/// As many as bring the step within a frame.
int CountWorkers(const AnimationStats& stats, int frequency)
{
    constexpr float MARGIN = 2, LEAST_BUDGET = 1; // milliseconds

    if (stats.time <= 0) return 1;
    // At 60 frames a second the budget is 16.7 - 2 = 14.7 ms, so 30 ms of work ask for three
    // workers. At 500 nothing would be left, and the least budget of 1 ms holds.
    const float budget = std::max(LEAST_BUDGET, 1000.0f / frequency - MARGIN);
    const int available = std::min<int>(GameEngine::Get()->animationmanagers.size(), MaxThreads() - 1);
    return std::max(1, static_cast<int>(std::min<float>(std::ceil(stats.smoothedtime / budget), available)));
}

void RecordStep(AnimationStats& stats, float time, int threads)
{
    stats.Reset();
    stats.time = static_cast<int>(std::lround(time));
    stats.threads = threads;
    // After 8 ms, a step of 16 ms gives 0.75 * 8 + 0.25 * 16 = 10, so one slow step does not
    // change the number of workers at once.
    stats.smoothedtime = stats.smoothedtime == 0 ? time : 0.75f * stats.smoothedtime + 0.25f * time;
}

}

void World::SetAnimatedSkeletons(SkeletonList skeletons)
{
    animatedskeletons = skeletons.empty() ? nullptr : std::make_shared<const SkeletonList>(std::move(skeletons));
}

bool World::RunAnimationRequests()
{
    const auto self = GetShared();
    if (running.workers > 0 && running.world.lock() != self) FinishStep();
    if (running.workers > 0 || FindFinishedStep(self) != finished.end()) return false;
    // The list is swapped out first, so a request that adds another leaves it for the next time.
    for (const Core::Command& request : std::exchange(animationrequests, {})) request();
    return true;
}

void World::SendAnimationData()
{
    if (animationrequests.empty() && !animatedskeletons) return;
    // Requests run even while the world is paused; only the step is held back.
    if (!RunAnimationRequests() || !animatedskeletons || GetPaused()) return;

    running = { GetShared(), CountWorkers(animationstats, frequency) };
    // Ten skeletons and three workers make 3, 3 and 4: the last one takes the rest.
    const size_t total = animatedskeletons->size(), share = total / running.workers;
    for (int i = 0; i < running.workers; i++)
    {
        const size_t start = i * share, count = i + 1 < running.workers ? share : total - start;
        GameEngine::Get()->animationmanagers[i]->StartStep(animatedskeletons, start, count, GetTime());
    }
}

void World::PoseUnseenSkeletons()
{
    if (requestedskeletons.Empty() || GetPaused() || !RunAnimationRequests()) return;
    std::vector<Animation::FrameHook> hooks;
    for (const auto& skeleton : requestedskeletons.Lock())
    {
        const auto& side = skeleton->animskeleton;
        if (!side->settling)
            requestedskeletons.Erase(skeleton.get());
        else if (!animatedskeletons || std::ranges::count(*animatedskeletons, side) == 0)
            skeleton->ReceivePose(side->Step(GetTime(), hooks));
    }
    for (const Animation::FrameHook& hook : hooks) hook.Call();
}

void World::ReceiveAnimationData()
{
    const auto self = GetShared(); // a frame hook may drop it
    // Another world's step is waited for as well, as figures of two worlds may share a skeleton.
    if (running.workers > 0 && (running.world.lock() == self || FindFinishedStep(self) != finished.end())) FinishStep();
    const auto place = FindFinishedStep(self);
    if (place == finished.end()) return;
    const FinishedStep step = std::move(*place); // a script may start the next one
    finished.erase(place);

    RecordStep(animationstats, step.time, statsenabled ? step.workers : 0);
    // All poses are in before the first hook runs.
    for (const auto& result : step.results)
        for (const auto& entry : result->skeletons)
            if (const auto skeleton = entry.skeleton.lock()) skeleton->ReceivePose(entry.sampled);
    for (const auto& result : step.results)
        for (const auto& hook : result->hooks) hook.Call();
}

}
