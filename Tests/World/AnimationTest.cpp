/*
 * Checks how animation steps work alongside a world's updates and frames. A test gives dancers an
 * animation or a pose, names their skeletons as seen through Show, and then alternates Frame and
 * Update in some order. The place of a bone, or of something attached to it, tells whether a
 * result arrived. Several tests change or drop worlds, lists and requests in between, because a
 * step may still be under way then.
 */
#include "Rendering/Statistics.h"
#include "Tests/World/Dancer.h"
#include "Tests/World/Fixture.h"

using namespace Corvane;

namespace
{

class WorldAnimation : public WorldTest
{
protected:
    void TearDown() override
    {
        // Comes before the base class's TearDown, so that an error logged while the last step is
        // taken in still fails the test. A new world does the receiving, whatever the test has
        // done to its own.
        CreateWorld()->ReceiveAnimationData();
        WorldTest::TearDown();
    }

    /// As though the renderer had seen them.
    static void Show(const std::vector<Dancer>& dancers)
    {
        // The whole list goes to the first dancer's world, so the dancers must share one world and
        // there must be at least one.
        World::SkeletonList list;
        for (const Dancer& dancer : dancers) list.push_back(dancer.model->skeleton->animskeleton);
        dancers[0].model->GetWorld()->SetAnimatedSkeletons(list);
    }
};

}

TEST_F(WorldAnimation, ASlowStepIsSharedOutAndNoSkeletonIsLeftOut)
{
    std::vector<Dancer> dancers;
    for (int i = 0; i < 10; i++) dancers.emplace_back(world).model->Animate(0, 1, 0);
    Show(dancers);
    world->RecordStats(true);
    world->animationstats = { .smoothedtime = 40, .time = 40 };
    Frame();
    world->Update();
    // One thread is left out and the rest are held between 1 and 3: of 8 threads 3 are used, of 2
    // threads 1, and a single thread still gives 1 instead of 0.
    EXPECT_EQ(world->animationstats.threads, std::clamp(MaxThreads() - 1, 1, 3));
    // One quick step may pull the smoothed time down from 40 by a quarter at most.
    EXPECT_GE(world->animationstats.smoothedtime, 30);
    for (const Dancer& dancer : dancers) EXPECT_TRUE(dancer.HasMoved());
}

TEST_F(WorldAnimation, TwoWorldsAnimateInEitherOrder)
{
    for (const bool interleaved : { false, true })
    {
        const std::shared_ptr<World> worlds[] = { CreateWorld(), CreateWorld() };
        const Dancer dancers[] = { Dancer(worlds[0]), Dancer(worlds[1]) };
        for (const Dancer& dancer : dancers)
        {
            dancer.model->Animate(0, 1, 0);
            Show({ dancer });
        }
        for (int round = 0; round < 2; round++)
        {
            worlds[0]->Update();
            // Without interleaving both worlds update before either draws (update 0, update 1,
            // frame 0, frame 1). With it, each world draws before the other one updates.
            interleaved ? Frame(worlds[0]) : worlds[1]->Update();
            interleaved ? worlds[1]->Update() : Frame(worlds[0]);
            Frame(worlds[1]);
        }
        EXPECT_TRUE(dancers[0].HasMoved() && dancers[1].HasMoved()) << interleaved;
    }
}

TEST_F(WorldAnimation, AWorldThatIsOnlyShownStandsStill)
{
    // The game world is shown without being updated in both rounds; in the first it is paused as
    // well.
    for (const bool paused : { true, false })
    {
        const std::shared_ptr<World> game = CreateWorld(), menu = CreateWorld();
        const Dancer hero(game), icon(menu);
        for (const Dancer& dancer : { hero, icon })
        {
            dancer.model->Animate(0, 1, 0);
            Show({ dancer });
        }
        if (paused) game->Pause();
        const auto show = [&](int frames)
        {
            for (int i = 0; i < frames; i++)
            {
                menu->Update();
                Frame(game);
                Frame(menu);
            }
        };
        show(5);
        EXPECT_TRUE(icon.HasMoved());
        EXPECT_FALSE(hero.HasMoved()) << paused;
        game->Resume();
        Frame(game);
        game->Update();
        // After the single update the place must stay exactly the same, however many frames
        // follow.
        const float place = hero.bone->position.x;
        EXPECT_TRUE(hero.HasMoved());
        show(5);
        EXPECT_EQ(hero.bone->position.x, place);
    }
}

TEST_F(WorldAnimation, APoseStaysWhileNothingPlays)
{
    const Dancer dancer(world);
    Show({ dancer });
    dancer.bone->SetPosition(0, 0, 7);
    Frame();
    world->Update();
    EXPECT_EQ(dancer.bone->position, Vec3(0, 0, 7));
}

TEST_F(WorldAnimation, WhatIsAttachedFollowsAModelThatMovesAfterTheStep)
{
    const Dancer horse(world), rider(world);
    const auto sword = CreatePivot(world);
    // A chain in which the sword hangs on the rider's bone and the rider on the horse's. No bone
    // is moved along z, so the horse's z must reach the sword unchanged.
    ASSERT_TRUE(rider.model->Attach(horse.model, horse.bone) && sword->Attach(rider.model, rider.bone));
    for (int z = 1; z < 5; z++)
    {
        if (z > 1) world->Update();
        horse.model->SetPosition(0, 0, z); // as a component does
        if (z == 3) world->Pause();
        // The rider stands before the horse it depends on, so the outcome must not rest on the
        // order of the list.
        Show({ rider, horse });
        if (z == 4) world->SetAnimatedSkeletons({}); // out of sight
        Frame();
        EXPECT_EQ(sword->GetPosition(true).z, z);
    }
}

TEST_F(WorldAnimation, AStepOutlivesItsListItsSkeletonsAndItsWorld)
{
    for (int round = 0; round < 4; round++)
    {
        world = CreateWorld();
        std::vector<Dancer> dancers;
        // Twenty dancers of 30 bones make 600 bones, which gives the step some work to be busy
        // with.
        for (int i = 0; i < 20; i++) dancers.emplace_back(world, 30).model->Animate(0, 1, 0);
        Show(dancers);
        world->SendAnimationData();
        if (round % 2) world->Pause();
        // The step just sent must manage without the list. The dancers die at the end of the round
        // and the world when the next round replaces it; the last step is left to TearDown.
        world->SetAnimatedSkeletons({});
        dancers[0].model->Animate(0, 2, 0);
        world->SendAnimationData();
        EXPECT_FALSE(world->animationrequests.empty()); // they wait for the step's end
    }
}
