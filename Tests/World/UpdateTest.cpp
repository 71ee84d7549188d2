/*
 * Checks what an update of a world runs, in which order, and how its clock advances. A journal
 * shared by a hook, a stepped entity and a component records that order. Other tests let
 * components change, drop or break the world while it is being updated, and look entities up after
 * others have died. The last ones compare world time and particle ages with pauses and update
 * frequencies.
 */
#include "Core/Timer.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Tween.h"
#include "Tests/World/Fixture.h"

using namespace Corvane;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

struct Journal : Object
{
    std::vector<std::string> lines;
};

// Notes its step in the journal; `journal` must be set before the first update, as the hook uses
// it unchecked.
struct Stepper : Pivot
{
    void StepHook() override { journal->lines.push_back("step"); }

    std::shared_ptr<Journal> journal;
};

}

TEST_F(WorldTest, FindsLivingEntitiesByAgeUuidAndTag)
{
    auto first = CreatePivot(world), second = CreatePivot(world), third = CreatePivot(world);
    const String uuid = second->GetUuid();
    second->AddTag(u"Door");
    third->AddTag(u"dOOR");
    EXPECT_THAT(world->GetEntities(), ElementsAre(first, second, third));
    EXPECT_THAT(world->GetTaggedEntities(u"DOOR"), ElementsAre(second, third));
    EXPECT_EQ(world->GetEntity(uuid), second);

    for (int i = 0; i < 500; i++) // enough for the indexes to look for dead entries
    {
        // Dies at the end of the round, so 500 uuids and tags pass by while `second` has to stay
        // findable.
        const auto passing = CreatePivot(world);
        passing->GetUuid();
        passing->AddTag(WString(i));
    }
    EXPECT_EQ(world->GetEntity(uuid), second);

    // The test held the last owner, so the entity is gone from every lookup; the world does not
    // keep it alive.
    second = nullptr;
    EXPECT_THAT(world->GetEntities(), ElementsAre(first, third));
    EXPECT_THAT(world->GetTaggedEntities(u"door"), ElementsAre(third));
    EXPECT_EQ(world->GetEntity(uuid), nullptr);
    third->RemoveTag(u"dOOR");
    EXPECT_THAT(world->GetTaggedEntities(u"door"), IsEmpty());
}

TEST_F(WorldTest, RunsHooksEvenWhenPausedOrGivenBadArguments)
{
    const auto journal = std::make_shared<Journal>();
    const auto note = [](std::shared_ptr<Object>, std::shared_ptr<Object> extra)
    { static_cast<Journal&>(*extra).lines.push_back("hook"); };
    world->AddHook(HOOK_UPDATE, note, journal);
    const auto stepper = std::make_shared<Stepper>();
    stepper->journal = journal;
    stepper->AddToWorld(world);
    world->stepentities.Insert(stepper);
    AddBehaviour(stepper, [&] { journal->lines.push_back("component"); });

    world->Update(30);
    // The exchange empties the journal, so the next check sees the lines of its own update.
    EXPECT_THAT(std::exchange(journal->lines, {}), ElementsAre("hook", "step", "component"));
    world->Pause();
    world->Update(30);
    EXPECT_THAT(std::exchange(journal->lines, {}), ElementsAre("hook"));
    world->Resume();

    // The numbers are frequency, threads, iterations and substeps. Each row mends the mistake
    // reported by the row before and leaves the later ones, which fixes the order of the checks:
    // frequency comes last.
    const std::pair<std::array<int, 4>, const char*> mistakes[] = {
        { { 0, -1, -1, 0 }, "Threads must be zero or greater." },
        { { 0, 0, -1, 0 }, "Iterations must be zero or greater." },
        { { 0, 0, 0, 0 }, "Substeps must be one or greater." },
        { { 0, 0, 0, 1 }, "Frequency must be greater than zero." },
    };
    for (const auto& [numbers, message] : mistakes)
    {
        EXPECT_THROW(world->Update(numbers[0], numbers[1], numbers[2], numbers[3]), RuntimeException);
        EXPECT_EQ(log.Count(message), 1);
        EXPECT_THAT(std::exchange(journal->lines, {}), ElementsAre("hook"));
        // A rejected update keeps the speed of the last good one, 60 / 30 = 2, although its hook
        // has already run.
        EXPECT_EQ(world->GetSpeed(), 2);
    }
}

TEST_F(WorldTest, ComponentsMayChangeTheWorldThatWalksThem)
{
    int calls = 0, victimcalls = 0, newcomercalls = 0;
    auto meddler = CreatePivot(world), victim = CreatePivot(world);
    std::vector<std::shared_ptr<Entity>> newcomers;
    AddBehaviour(meddler,
                 [&]
                 {
                     calls++;
                     // A nested update must not run components again, or this one would call
                     // itself without end; `calls` rises by one per outer update.
                     world->Update();
                     victim = nullptr;
                     while (newcomers.size() < 100)
                         AddBehaviour(newcomers.emplace_back(CreatePivot(world)), [&] { newcomercalls++; });
                 });
    AddBehaviour(victim, [&] { victimcalls++; });

    world->Update();
    // The victim died before its turn, and the newcomers wait for the next update, where each of
    // the 100 is called once.
    EXPECT_EQ(std::tuple(calls, victimcalls, newcomercalls), std::tuple(1, 0, 0));
    world->Update();
    EXPECT_EQ(std::tuple(calls, victimcalls, newcomercalls), std::tuple(2, 0, 100));
}

TEST_F(WorldTest, AComponentMayDropTheWorld)
{
    const std::weak_ptr<World> weak = world;
    const auto box = MakeBox(Vec3(), 1);
    // Drops the fixture's pointer while `Update` is still running on that world. It has to finish
    // its work first and be gone afterwards.
    AddBehaviour(box, [&] { world = nullptr; });
    world->Update();
    EXPECT_TRUE(weak.expired());
}

TEST_F(WorldTest, GoesOnAfterAComponentHasFailed)
{
    const auto box = MakeBox(Vec3(), 1);
    bool fail = false;
    AddBehaviour(box, [&] { fail ? throw std::runtime_error("broken") : void(); });
    Step(2);
    fail = true;
    EXPECT_THROW(world->Update(), std::runtime_error);
    fail = false;
    // The box has mass and falls, so a lower position shows that physics still runs after the
    // exception left `Update` halfway.
    const float height = box->position.y;
    Step(2);
    EXPECT_LT(box->position.y, height);
}

TEST_F(WorldTest, TimeCountsFromTheFirstFrameAndLeavesOutPauses)
{
    const auto lamp = CreatePivot(world);
    CreateTween(lamp, 60000, TWEEN_COLOR, Vec4(0, 0, 0, 1));
    // Neither this wait nor the steps after it may count, as no frame has been drawn yet.
    SpinWait(50);
    Step(2);
    const double start = PreciseMillisecs();
    Frame();
    EXPECT_EQ(world->GetTime(), 0u);

    for (int i = 0; i < 6; i++) Frame();
    const uint64_t time = world->GetTime();
    EXPECT_GE(time, 100u); // six frames at 60 a second

    constexpr double PAUSE = 200;
    world->Pause();
    SpinWait(PAUSE);
    Frame();
    world->Resume();
    Step(2);
    // Steps alone do not move the clock; the pause has been left out and the next frame takes time
    // further.
    EXPECT_EQ(world->GetTime(), time);

    Frame();
    EXPECT_GE(world->GetTime(), time);
    // `start` was read before the first frame, so real time less the pause is an upper limit; the
    // 1 allows for whole milliseconds.
    EXPECT_LE(world->GetTime(), PreciseMillisecs() - start - PAUSE + 1);
    // The tween follows world time: after 120 ms, red has gone from 1 to 0.998.
    EXPECT_NEAR(lamp->color.x, 1 - world->GetTime() / 60000.0, 1e-5);
}

TEST_F(WorldTest, ParticlesGoOnDuringAPauseAtTheFrequencyOfTheLastUpdate)
{
    const auto emitter = CreateParticleEmitter(world, 100);
    emitter->SetEmissionFrequency(0);
    world->Pause();
    world->Update(10);
    const Particle& first = emitter->GetParticles()[0];
    ASSERT_TRUE(first.active);
    const float life = first.life;
    world->Update(50);
    // The update at 50 ages the particle by 1 / 10 = 0.1, the step of the update before it, and
    // not by 1 / 50 = 0.02.
    EXPECT_NEAR(first.life - life, 0.1f, 1e-5f);
}

TEST_F(WorldTest, AFireBurnsOnDuringAPause)
{
    const auto fire = CreateParticleEmitter(world, 10);
    fire->SetEmissionFrequency(50);
    world->Pause();
    for (int step = 0; step < 120; step++) world->Update(60); // four times as long as a particle lives
    // 120 steps at 60 a second are two seconds, so the ten particles must have been emitted anew;
    // two may be waiting for their turn.
    EXPECT_GE(std::ranges::count(fire->GetParticles(), true, &Particle::active), 8);
}
