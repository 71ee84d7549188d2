/*
 * Times the step of 1000 skeletons of 60 bones, once on the calling thread against a hand-written
 * loop and once shared among worker threads, and sets the cost of receiving poses against that of
 * the step. Crowd builds one prototype, copies it into a world and gathers the animated side of
 * each copy in a list, which either Step walks through or the workers split by ranges.
 */
#include "Benchmarks/Allocations.h"
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Models/Animation/Skeleton.h"
#include "PluginSDK/half.h"
#include "World/World.h"

#include <glm/gtc/quaternion.hpp>

#include <span>

// One step of a crowd, against the same arithmetic as a plain loop with GLM.
namespace
{

using namespace Corvane;
using namespace Corvane::Animation;

constexpr int SKELETONS = 1000, BONES = 60, FRAMES = 60;

int GetParent(int bone)
{
    // A binary tree: bones 1 and 2 hang from 0, bones 3 and 4 from 1. A parent's number is lower
    // than its child's, so going up by number meets parents first. Bone 0 would get itself, hence
    // the callers test for it.
    return (bone - 1) / 2;
}

KeyFrame GetKeyFrame(int bone, int frame)
{
    // Differs by bone and frame, so that there is something to blend: bone 5 at frame 10 gets
    // position (0, 0.1, 0.1) and angles (5, 30, 10).
    return { Vec3(0, 0.1f, 0.01f * float(frame)), 1, Quat(Vec3(float(bone), 3.0f * float(frame), 10)) };
}

struct Crowd
{
    Crowd()
    {
        const auto prototype = CreateSkeleton(nullptr);
        for (int id = 0; id < BONES; id++)
        {
            std::vector<KeyFrame> frames;
            for (int frame = 0; frame < FRAMES; frame++) frames.push_back(GetKeyFrame(id, frame));
            const auto bone = CreateBone(prototype, id > 0 ? prototype->bones[GetParent(id)] : nullptr, id);
            bone->AddAnimation(CreateSequence(u"walk", 1, frames));
        }
        prototype->SetBindPose();
        for (int i = 0; i < SKELETONS; i++)
        {
            skeletons.push_back(prototype->Copy(world));
            // The last argument goes from 0 to 59 and begins again, so that the copies are not all
            // alike.
            skeletons[i]->root->Animate(0, 1, 0, ANIMATION_LOOP, i % FRAMES);
            list->push_back(skeletons[i]->animskeleton);
        }
        world->SendAnimationData();
    }

    void Step()
    {
        // Takes the hooks that the step reports. They are dropped on return.
        std::vector<FrameHook> fired;
        for (const auto& skeleton : *list) skeleton->Step(0, fired);
    }

    std::shared_ptr<World> world = CreateWorld();
    std::vector<std::shared_ptr<Skeleton>> skeletons;
    std::shared_ptr<SkeletonList> list = std::make_shared<SkeletonList>();
};

void StepAgainstGlm(benchmark::State& state)
{
    struct Key
    {
        glm::vec3 position;
        float scale;
        glm::quat rotation;
    };
    // Bone after bone, each with all its frames: bone 2 at frame 5 is key 125.
    std::vector<Key> keys;
    for (int i = 0; i < BONES * FRAMES; i++)
    {
        const auto [p, scale, q] = GetKeyFrame(i / FRAMES, i % FRAMES);
        // GLM's constructor takes w first. The negated x, y and z make it the inverse rotation.
        keys.push_back({ { p.x, p.y, p.z }, scale, { q.w, -q.x, -q.y, -q.z } });
    }
    const std::vector<glm::mat4> inversebind(BONES, glm::mat4(1));
    std::vector<glm::mat4> matrices(SKELETONS * BONES);
    std::vector<std::array<uint16_t, 8>> packed(SKELETONS * BONES);

    float time = 0;
    const auto plainloop = [&]
    {
        // No whole number, so the blend factor changes from round to round.
        time += 0.983f;
        for (int s = 0; s < SKELETONS; s++)
        {
            // The remainder stays below 59, so the key after it exists and belongs to the same
            // bone. In the first round skeleton 100 comes to 100.983, which leaves 41.983: keys 41
            // and 42, blended at 0.983.
            const float frame = std::fmod(time + float(s), float(FRAMES - 1)), t = frame - std::floor(frame);
            for (int b = 0; b < BONES; b++)
            {
                const Key &from = keys[b * FRAMES + int(frame)], &to = (&from)[1];
                glm::mat4 local(glm::mat3_cast(glm::slerp(from.rotation, to.rotation, t)) *
                                glm::mix(from.scale, to.scale, t));
                local[3] = glm::vec4(glm::mix(from.position, to.position, t), 1);
                // The parent's matrix was written earlier in this same pass, thanks to the order
                // of GetParent.
                const glm::mat4& world = matrices[s * BONES + b] =
                    b > 0 ? matrices[s * BONES + GetParent(b)] * local : local;
                const glm::mat4 m = world * inversebind[b];
                // The lengths of the axes are the scale. They have to be divided out, since
                // quat_cast expects a pure rotation.
                const glm::vec3 i(m[0]), j(m[1]), k(m[2]), size(glm::length(i), glm::length(j), glm::length(k));
                const glm::quat q = glm::quat_cast(glm::mat3(i / size.x, j / size.y, k / size.z));
                // Position, mean scale and rotation: eight halves, 16 bytes in place of the 64 of
                // a matrix.
                const float numbers[] = { m[3].x, m[3].y, m[3].z, (size.x + size.y + size.z) / 3, q.x, q.y, q.z, q.w };
                std::ranges::transform(numbers, packed[s * BONES + b].begin(), FloatToHalf);
            }
        }
        // Nothing reads the results, so without these two the compiler might drop the work.
        benchmark::DoNotOptimize(packed.data());
        benchmark::ClobberMemory();
    };
    Crowd crowd;
    Compare(
        state, 1.5, [&] { crowd.Step(); }, plainloop);

    // Counted after the comparison, when the crowd has already been stepped many times.
    const int64_t before = allocations;
    crowd.Step();
    state.counters["allocations"] = static_cast<double>(allocations - before);
}

/// On as many workers as the argument says.
void StepOnWorkers(benchmark::State& state)
{
    Crowd crowd;
    // There must be at least as many managers as the argument asks for, which is 4 at most below.
    const auto managers = std::span(GameEngine::Get()->animationmanagers).first(state.range(0));
    // Has to divide evenly, as 1 and 4 do. Three workers would get 333 each and leave the last
    // skeleton out.
    const size_t share = SKELETONS / managers.size();
    for (auto _ : state)
    {
        // All are started before the first wait. In a single loop they would work one after
        // another.
        for (const auto& manager : managers) manager->StartStep(crowd.list, manager->index * share, share, 0);
        for (const auto& manager : managers) manager->WaitStep();
    }
}

void ReceivingPosesAgainstTheirStep(benchmark::State& state)
{
    Crowd crowd;
    const auto receive = [&]
    {
        for (const auto& skeleton : crowd.skeletons) skeleton->ReceivePose(true);
    };
    Compare(state, 0.5, receive, [&] { crowd.Step(); });
}

BENCHMARK(StepAgainstGlm)->Iterations(50);
// Processor time includes that of the workers, while the wall clock decides how long to run.
BENCHMARK(StepOnWorkers)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK(ReceivingPosesAgainstTheirStep)->Iterations(50);

}
