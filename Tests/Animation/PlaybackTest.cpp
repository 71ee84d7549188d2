/*
 * Checks which pose comes out at a given time, for modes, speeds, blends, layers, single bones,
 * hooks and worker threads, and then whether it reaches the screen. The Rig tests set the clock
 * themselves: after Animate, Step sends the animation data, samples at its time and hands the pose
 * to the bones, whose x tells which key was used. Nothing updates their world, so Animate starts
 * at 0 and the time given to Step is the age of the animation in milliseconds. The Stage tests
 * render frames and look at pixels.
 */
#include "Core/GameEngine.h"
#include "Entities/Pivot.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Tests/Animation/Rig.h"
#include "Tests/Support/Stage.h"

using namespace Corvane;
using namespace Corvane::Animation;

namespace
{

using AnimationStage = Stage;

// Goes into AddHook as the extra object. The cast in Count holds only if the hook was added with a
// Counter.
struct Counter : Object
{
    static void Count(std::shared_ptr<Skeleton>, std::shared_ptr<Object> self) { static_cast<Counter&>(*self).count++; }

    int count = 0;
};

}

TEST_F(Rig, ModesSpeedsAndBlends)
{
    constexpr float INTERVALS = 59.0f / 60; // of the walk for each of its frames
    // A step moves a loop by `speed` frames: 30 + 20 * 2 = 70 wraps to frame 10, and -15 to 45. A
    // one-shot goes by time and ignores the start frame: 250 of 1000 ms give 0.25 * 59 = 14.75.
    // Mode 77 stays on the first key, here blended in by a quarter from -10 after 100 of 400 ms.
    const struct
    {
        int sequence, mode;
        float speed;
        int blendtime, startframe, steps, time;
        float x;
        bool ends;
    } cases[] = {
        { WALK, ANIMATION_LOOP, 1, 0, 0, 30, 5, 30 * INTERVALS, false }, // steps count, not time
        { WALK, ANIMATION_LOOP, 2, 0, 30, 20, 0, 10 * INTERVALS, false },
        { WALK, ANIMATION_LOOP, -1, -5, 0, 15, 0, 45 * INTERVALS, false },
        { WALK, ANIMATION_LOOP, NAN, 0, 0, 3, 0, 0, false },
        { WALK, ANIMATION_ONCE, 1, 0, 30, 1, 250, 14.75f, false },
        { WALK, ANIMATION_ONCE, 2, 9000, 0, 1, 501, 59, true },
        { WALK, ANIMATION_ONCE, -1, 0, 0, 1, 700, 0, false },
        { WALK, ANIMATION_ONCE, INFINITY, 0, 0, 1, 700, 0, false },
        { WALK, ANIMATION_STOP, 1, 0, 30, 1, 0, 29.5f, true },
        { WAVE, 77, 1, 400, 0, 1, 100, -10 * 0.75f + 100 * 0.25f, false },
        { STILL, ANIMATION_LOOP, 3, 0, 5, 4, 0, 200, false },
        { STILL, ANIMATION_ONCE, 1, 0, 0, 1, 17, 200, true },
        { EMPTY, ANIMATION_LOOP, 1, 0, 5, 1, 0, -10, false },
    };
    for (const auto& c : cases)
    {
        SCOPED_TRACE(&c - cases);
        arm->SetPosition(-10, 0, 0);
        // Each case plays on its own copy, so no pose or track reaches the next case. Step works
        // on the member `skeleton`, hence the swap, while `arm` stays a bone of the original.
        const auto saved = std::exchange(skeleton, skeleton->Copy(world));
        model->SetSkeleton(skeleton);
        model->Animate(c.sequence, c.speed, c.blendtime, c.mode, c.startframe);
        for (int i = 0; i < c.steps; i++) EXPECT_TRUE(Step(c.time));
        EXPECT_NEAR(skeleton->GetBone(1)->position.x, c.x, 0.001);
        // One more step at the same time tells whether the last one finished the animation.
        EXPECT_EQ(Step(c.time), !c.ends);
        skeleton = saved;
    }
}

TEST_F(Rig, ANewAnimationHidesTheOldOneAndALoopOnlyChangesSpeed)
{
    const auto& tracks = skeleton->animskeleton->manager.layers[0];
    for (int i = 0; i < 5; i++) model->Animate(WALK, 0, 0);
    Step(0);
    EXPECT_EQ(tracks.size(), 1u);

    const uint64_t start = 0xFFFFFFFFull - 50; // the clock of the tracks wraps during the blend
    // Goes past the model to choose the start time. start + 100 is 2^32 + 49, or 49 in 32 bits,
    // and must still count as 100 of 200 ms, half way from 0 to 200. The walk keeps its track
    // until the blend is complete.
    skeleton->animskeleton->Animate({ .time = start, .sequence = STILL, .blendtime = 200 });
    Step(start + 100);
    EXPECT_FLOAT_EQ(arm->position.x, 100);
    EXPECT_EQ(tracks.size(), 2u);
    Step(start + 200);
    EXPECT_EQ(tracks.size(), 1u);
}

TEST_F(Rig, AOneShotThatNeverEndsDoesNotComeBack)
{
    for (const float speed : { -1.0f, 0.0f, NAN })
    {
        SCOPED_TRACE(speed);
        model->Animate(WALK, speed, 0, ANIMATION_ONCE); // shuts what the next one opens
        Step(100);
        EXPECT_EQ(arm->position.x, 0);
        model->Animate(WAVE, 1, 0, ANIMATION_ONCE);
        // The wave is over at 500 ms. The step at 700 would show x = 0 if the walk below it, which
        // never reaches its end, had survived.
        for (const int time : { 300, 600, 700 }) Step(time);
        EXPECT_EQ(arm->position.x, 129);
        EXPECT_TRUE(skeleton->animskeleton->manager.layers[0].empty());
    }
}

TEST_F(Rig, ABlendTakesTheTimeThatItWasGivenFromWhateverPose)
{
    const auto play = [&](int sequence, int mode, int blendtime, int time)
    {
        model->Animate(sequence, 1, blendtime, mode);
        for (int part = 1; part <= 5; part++) Step(time * part / 5);
    };
    // Each entry leaves the arm at the x beside it. A wave with 100 of 400 ms blended in gives 25.
    // A bone's own Animate blends over 250 ms by default, so 125 ms give half of 200. The lambdas
    // read `skeleton` and `arm` when they are called, and so act on the copy made in the loop.
    const std::pair<std::function<void()>, float> beginnings[] = {
        { [] {}, 0 },
        { [&] { play(WAVE, ANIMATION_ONCE, 0, 600); }, 129 },
        { [&] { play(STILL, ANIMATION_STOP, 100, 100); }, 200 },
        { [&] { play(WAVE, ANIMATION_STOP, 400, 100), model->StopAnimation(); }, 25 },
        { [&] { play(WAVE, ANIMATION_STOP, 400, 100), model->StopAnimation(0), model->Animate(EMPTY, 1, 0, 0, 0, 1); },
          25 },
        { [&] { play(WAVE, ANIMATION_STOP, 0, 0), arm->SetPosition(-300, 0, 0); }, -300 },
        { [&] { arm->Animate(STILL), Step(125), arm->StopAnimations(); }, 100 },
    };
    for (const auto& [begin, x] : beginnings)
    {
        SCOPED_TRACE(x);
        const auto saved = std::pair(skeleton, arm);
        skeleton = skeleton->Copy(world);
        arm = skeleton->GetBone(1);
        model->SetSkeleton(skeleton);
        begin();
        // Speed 0 keeps the wave on its first key, 100, so the blend alone moves x: from -300 it
        // gets to -100 after 500 ms. The steps start again at 0, as the animation does, whatever
        // times the beginning used.
        model->Animate(WAVE, 0, 1000);
        for (int time = 0; time <= 1000; time += 50)
        {
            Step(time);
            ASSERT_NEAR(arm->position.x, std::lerp(x, 100.0f, time / 1000.0f), 0.01) << time;
        }
        std::tie(skeleton, arm) = saved;
    }
}

TEST_F(Rig, HigherLayersWinOnTheirChannels)
{
    arm->animations[STILL]->flags = Sequence::ROTATION | Sequence::SCALE;
    arm->animations[STILL]->SetKeyFrames({ { Vec3(200), 2, Quat(Vec3(0, 90, 0)) } });
    model->Animate(STILL, 1, 0, ANIMATION_LOOP, 0, 7);
    model->Animate(WAVE, 0, 0, ANIMATION_LOOP, 0, -1);
    Step(0);
    // The hip is at 200 from layer 7, and the arm 100 further from layer -1, since its key above
    // gives no position. The hand's 200 is doubled by the arm's scale and turned by its 90 degrees
    // into -400 on z.
    EXPECT_THAT(hand->GetPosition(true), IsAt(Vec3(300, 0, -400)));
    EXPECT_THAT(arm->GetRotation(), IsAt(Vec3(0, 90, 0)));
    EXPECT_EQ(skeleton->bonedata[3], PackedBone(hand->matrix));
    model->StopAnimation(7);
    Step(0);
    EXPECT_EQ(hand->GetPosition(true), Vec3(300, 0, 0));

    model->StopAnimation();
    arm->SetPosition(0, 5, 0);
    EXPECT_FALSE(Step(0));
    EXPECT_EQ(arm->position.y, 5); // a pose stays while nothing plays
}

TEST_F(Rig, ABoneOverridesTheSkeletonAndFadesBack)
{
    const auto poses = [&] { return Vec3(hip->position.x, arm->position.x, hand->position.x); };
    model->Animate(STILL, 1, 0);
    Step(10);
    EXPECT_EQ(poses(), Vec3(200)); // no fade at the start of a world
    arm->Animate(u"wave", 1, 0, ANIMATION_ONCE);
    Step(250);
    EXPECT_THAT(poses(), IsAt(Vec3(200, 114.5f, 114.5f)));
    Step(600);
    EXPECT_THAT(poses(), IsAt(Vec3(200, 129, 129)));
    // The fade starts at the step that finds the wave finished, 600, and not at its end at 500. It
    // takes 250 ms, so 725 is half way: (129 + 200) / 2 = 164.5.
    Step(660);
    Step(725);
    EXPECT_THAT(poses(), IsAt(Vec3(200, 164.5f, 164.5f)));
    Step(850);
    EXPECT_EQ(poses(), Vec3(200));

    hand->Animate(WALK, 0, 0);
    Step(900);
    EXPECT_EQ(poses(), Vec3(200, 200, 0));
    hand->StopAnimation(0);
    Step(901);
    EXPECT_EQ(poses(), Vec3(200));
}

TEST_F(Rig, HooksFireOnceInEachCycle)
{
    // A wave has 30 frames. At speed 0.7, 128 steps make 89.6 frames, which pass frame 29 for the
    // third time at 89 and stop short of a fourth cycle at 90. At speed 100 a step spans several
    // cycles, yet each hook fires once for it.
    const struct
    {
        int mode;
        float speed;
        int steps, expected;
    } cases[] = {
        { ANIMATION_LOOP, 1, 90, 3 }, { ANIMATION_LOOP, 0.7f, 128, 3 }, { ANIMATION_LOOP, 100, 5, 5 },
        { ANIMATION_ONCE, 1, 90, 1 }, { ANIMATION_STOP, 1, 90, 0 },
    };
    for (const auto& c : cases)
    {
        std::vector<std::shared_ptr<Counter>> counters;
        for (const int frame : { 0, 13, 29 })
            skeleton->AddHook(WAVE, frame, Counter::Count, counters.emplace_back(std::make_shared<Counter>()));
        // A loop that still runs would only change its speed and go on from its old frame.
        model->StopAnimation();
        model->Animate(WAVE, c.speed, 0, c.mode);
        for (int i = 1; i <= c.steps; i++) Step(17 * i);
        for (const auto& counter : counters) EXPECT_EQ(counter->count, c.expected) << &c - cases;
    }
}

TEST_F(Rig, OneAndEightWorkersGiveTheSameBytes)
{
    const auto run = [&](int workers)
    {
        RandomValues random;
        std::vector<std::shared_ptr<Model>> crowd;
        const auto list = std::make_shared<SkeletonList>();
        for (int i = 0; i < 50; i++)
        {
            crowd.push_back(std::static_pointer_cast<Model>(model->Instantiate()));
            crowd[i]->Animate(i % 2, random.Number(0, 2), 100, i % 3, i);
            list->push_back(crowd[i]->skeleton->animskeleton);
        }
        world->SendAnimationData();
        const auto managers = std::span(GameEngine::Get()->animationmanagers).first(workers);
        // One worker gets 61 places for 50 skeletons. Eight get 8 places each: index 6 starts at
        // 48 and finds two skeletons, index 7 starts at 56 and finds none.
        const size_t share = 60 / workers + 1; // the last slices reach beyond the list
        for (int step = 1; step <= 20; step++)
        {
            // All workers start before the key frames change. As the change waits for them, a step
            // samples the keys that the step before left, whatever the timing.
            for (const auto& manager : managers) manager->StartStep(list, manager->index * share, share, 17 * step);
            arm->animations[WALK]->SetKeyFrames(CreateRamp(u"", 30 + step)->keyframes); // waits for them
            for (const auto& manager : managers)
            {
                const auto result = manager->WaitStep();
                for (const auto& [weak, sampled] : result->skeletons) weak.lock()->ReceivePose(sampled);
            }
        }
        // The crowd shares its sequences with the rig, so the second run needs the old key frames
        // back. The walk of the hip still has them.
        arm->animations[WALK]->SetKeyFrames(hip->animations[WALK]->keyframes);
        std::vector<std::vector<PackedBone>> data;
        for (const auto& member : crowd) data.push_back(member->skeleton->bonedata);
        return data;
    };
    const auto alone = run(1);
    // Proves that the crowd moved at all, as equal rest poses would say nothing about the workers.
    EXPECT_NE(alone[49], skeleton->bonedata);
    EXPECT_EQ(run(8), alone);
}

TEST_F(AnimationStage, AFigureShowsHoweverAScriptPosesIt)
{
    const auto figure = CreateBox(world, 1);
    const auto skeleton = CreateSkeleton(world);
    const auto arm = CreateBone(skeleton, CreateBone(skeleton, nullptr, 0), 1), hand = CreateBone(skeleton, arm, 2);
    hand->SetPosition(0, 20, 0);
    skeleton->SetBindPose();
    // Box and hand both stand 20 above the figure, at (-20, 20, 5) and out of view. Turning the
    // arm by -90 degrees swings them to (0, 0, 5), the middle of the picture. With the figure at
    // -60, the hand has to be 60 away to get there again.
    figure->GetMesh(0)->Translate(0, 20, 0);
    for (Vertex& vertex : figure->GetMesh(0)->vertices.Edit()) vertex.boneweights[0] = 1, vertex.boneindices[0] = 2;
    figure->GetMesh(0)->SetSkinned(true);
    figure->UpdateBounds();
    figure->SetSkeleton(skeleton);
    figure->SetPosition(-20, 0, 5);
    world->SetAmbientLight(1, 1, 1);
    const auto isseen = [](const Picture& shown) { return shown.Center().x > 0.05f; };
    for (int frame = 0; frame < 10; frame++) ASSERT_FALSE(isseen(Capture()));
    arm->SetRotation(0, 0, -90);
    EXPECT_TRUE(Shows(isseen));

    figure->SetPosition(-60, 0, 5);
    for (int frame = 0; frame < 10; frame++) Capture();
    ASSERT_FALSE(isseen(picture));
    hand->SetPosition(0, 60, 0);
    EXPECT_TRUE(Shows(isseen));
}

TEST_F(AnimationStage, AFigureShowsWhereverItsAnimationTakesIt)
{
    const auto figure = CreateBox(world, 1);
    const auto skeleton = CreateSkeleton(world);
    const auto hand = CreateBone(skeleton, CreateBone(skeleton, nullptr, 0), 1);
    // The keys of the animation have y = 0 and so lower the box by this 0.5, which is why `isseen`
    // looks at y = -0.5.
    hand->SetPosition(0, 0.5f, 0);
    skeleton->SetBindPose();
    figure->SetSkeleton(skeleton);
    figure->GetMesh(0)->SetSkinned(true);
    for (Vertex& vertex : figure->GetMesh(0)->vertices.Edit()) vertex.boneweights[0] = vertex.boneindices[0] = 1;
    figure->GetMesh(0)->MarkModified();
    figure->SetPosition(-20, 0, 5);
    world->SetAmbientLight(1, 1, 1);
    const Aabb bounds = figure->GetBounds();
    const auto twin = std::static_pointer_cast<Model>(figure->Instantiate(world));
    twin->SetPosition(-18, 0, 5);

    std::vector<KeyFrame> reach(30);
    for (KeyFrame& frame : reach) frame.position.x = 20;
    for (const auto& model : { figure, twin })
    {
        model->skeleton->root->AddAnimation(CreateSequence(u"reach", 1, std::vector<KeyFrame>(30)));
        model->skeleton->GetBone(1)->AddAnimation(CreateSequence(u"", 1, reach));
        model->Animate(u"reach", 1, 0, ANIMATION_STOP);
    }
    const auto isseen = [&](const Picture& shown, float x)
    {
        const Vec3 pixel = camera->Project(Vec3(x, -0.5f, 5), framebuffer);
        return shown.Brightness(int(pixel.x), int(pixel.y)) > 0.05f;
    };
    EXPECT_TRUE(Shows([&](const Picture& shown) { return isseen(shown, 0) && isseen(shown, 2); }));
    // The box was seen 20 units from where the figure stands, and the bounds still don't follow
    // the animation.
    EXPECT_EQ(figure->GetBounds().min, bounds.min);
}

TEST_F(AnimationStage, TwoInstancesPlayTheirOwnAnimations)
{
    const auto prototype = CreateBox(nullptr, 0.5f);
    const auto skeleton = CreateSkeleton(nullptr);
    const auto bone = CreateBone(skeleton, CreateBone(skeleton, nullptr, 0), 1);
    for (const float side : { -1, 1 })
    {
        std::vector<KeyFrame> frames(10);
        for (int i = 0; i < 10; i++) frames[i].position = Vec3(side * float(i) / 9, side > 0 ? 0 : 1, 0);
        skeleton->root->AddAnimation(CreateSequence(side > 0 ? u"right" : u"left", 1, std::vector<KeyFrame>(10)));
        bone->AddAnimation(CreateSequence(u"", 1, frames));
    }
    skeleton->SetBindPose();
    prototype->SetSkeleton(skeleton);
    prototype->GetMesh(0)->SetSkinned(true);
    for (Vertex& vertex : prototype->GetMesh(0)->vertices.Edit())
    {
        vertex.boneweights[2] = 1;
        vertex.boneindices[2] = 1;
    }
    SetLuaGlobal("prototype", prototype);
    // AddHook counts sequences from 1, so this is frame 5 of left, which the later Animate call
    // names 0. Both instances stand at the same place, so only their bones can part them.
    ASSERT_TRUE(Script(R"(
        world:SetAmbientLight(1, 1, 1)
        once, looping = Model(prototype:Instantiate(world)), Model(prototype:Instantiate(world))
        once:SetPosition(0, 0, 3)
        looping:SetPosition(0, 0, 3)
        sword = CreatePivot(world)
        sword:Attach(once, once.skeleton:GetBone(2))
        counter = CreatePivot(world)
        looping.skeleton:AddHook(1, 5, function(skeleton, entity) entity:Translate(1, 0, 0) end, counter)
        once:Animate("right", 1, 0, ANIMATION_ONCE)
        looping:Animate("left")
    )"));
    const auto sword = GetLuaGlobal<std::shared_ptr<Entity>>("sword");
    const auto counter = GetLuaGlobal<std::shared_ptr<Entity>>("counter");
    ASSERT_TRUE(RunUntil([&] { return counter->position.x >= 3 && sword->GetPosition(true) == Vec3(1, 0, 3); }));

    ASSERT_TRUE(Script("looping:Animate(0, 1, 0, ANIMATION_STOP, 0)"));
    const auto covers = [&](const Picture& shown, float x, float y)
    {
        const Vec3 p = camera->Project(Vec3(x, y, 2.75f), framebuffer);
        return shown.Brightness(int(p.x), int(p.y)) > 0.05f;
    };
    // The front of a box of 0.5 at z = 3 lies at 2.75. The one-shot rests at x = 1 and covers 0.75
    // to 1.25, while the loop is held on its first key at y = 1. With one common skeleton both
    // boxes would be in the same place.
    EXPECT_TRUE(Shows([&](const Picture& p) { return covers(p, 1.2f, 0) && covers(p, 0.2f, 1) && !covers(p, 0, 0); }));
    picture.Save("animation");
}
