/*
 * Checks what reaches the picture, and which thread and buffer take part in a frame. Most tests
 * set up a scene on the stage and wait for a condition on the picture, because changes may take
 * some frames to show. Where an old picture could satisfy the condition, the test first demands a
 * different one or changes the background. The last two tests need no picture and use the plain
 * world fixture.
 */
#include "Core/GameEngine.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Files/Buffer.h"
#include "Graphics/Materials/Texture.h"
#include "Rendering/Statistics.h"
#include "Tests/Support/Stage.h"
#include "Tests/World/Dancer.h"
#include "Tests/World/Fixture.h"

using namespace Corvane;

namespace
{

using WorldFrame = Stage;

bool IsRed(const Vec3& color)
{
    // The lower limit keeps black from counting, and the ratios keep out white and grey: (0.3,
    // 0.05, 0.05) is red, (1, 1, 1) is not.
    return color.x > 0.1f && color.x > 3 * color.y && color.x > 3 * color.z;
}

std::shared_ptr<Entity> MakeRedBox(const std::shared_ptr<World>& world, const Vec3& position)
{
    auto box = CreateBox(world);
    box->SetColor(1, 0, 0);
    box->SetPosition(position);
    return box;
}

std::shared_ptr<Texture> MakeSky(const Vec4& color)
{
    const auto face = CreatePixmap(4, 4);
    face->Fill(color);
    // The same pixmap serves as all six sides of the cube.
    return CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, std::vector(6, face), 6);
}

}

TEST_F(WorldFrame, AScriptShowsALitBoxThatFallsOnAFloorAndCastsAShadow)
{
    ASSERT_TRUE(Script(R"(
        camera:SetPosition(0, 3, -4)
        camera:SetRotation(35, 0, 0)
        sun = CreateDirectionalLight(world)
        sun:SetRotation(45, 90, 0)
        floor = CreateBox(world, 20, 1, 20)
        floor:SetPosition(0, -0.5, 0)
        box = CreateBox(world)
        box:SetColor(1, 0, 0)
        box:SetPosition(0, 4, 0)
        box:SetMass(1))"));
    // Gives the colour of the pixel on which a point of the world falls, seen from the current
    // camera.
    const auto at = [&](const Vec3& place)
    {
        const Vec3 pixel = camera->Project(place, framebuffer);
        return picture.At(pixel.x, pixel.y);
    };
    EXPECT_TRUE(Shows(
        [&](const Picture&)
        {
            // The light comes down at 45 degrees along x. The resting box is 1 high and reaches
            // from -0.5 to 0.5, so its shadow covers 0.5 to 1.5 on the floor: x = 1 lies in the
            // middle of it and x = -1 in the light. The shadow has to be darker without being
            // black.
            const float lit = at(Vec3(-1, 0, 0)).y, shaded = at(Vec3(1, 0, 0)).y;
            return IsRed(at(Vec3(0, 0.3f, -0.5f))) && shaded > 0 && shaded < 0.8f * lit;
        }));
    picture.Save("falling-box");
}

TEST_F(WorldFrame, EachWorldInTurnShowsItsOwnSkyAndBox)
{
    for (const Vec3& sky : { Vec3(0, 0, 1), Vec3(0, 1, 0) })
    {
        // Replaces the fixture's world and camera, so the second round would show it if the first
        // sky stayed behind.
        world = CreateWorld();
        camera = CreateCamera(world);
        // Full ambient light makes the box's red visible without a light source.
        world->SetAmbientLight(1, 1, 1);
        world->SetEnvironmentMap(MakeSky(Vec4(sky.x, sky.y, sky.z, 1)));
        const auto box = MakeRedBox(world, Vec3(0, 0, 3));
        EXPECT_TRUE(
            Shows([&](const Picture& picture) { return IsRed(picture.Center()) && IsNear(picture.At(5, 5), sky); }));
    }
    picture.Save("sky");
}

TEST_F(WorldFrame, EntitiesStayInThePictureWhenTheyChangeCellsOrTrees)
{
    const auto box = MakeRedBox(world, Vec3(0, 0, 3));
    const auto seen = [](const Picture& picture) { return IsRed(picture.Center()); };
    ASSERT_TRUE(Shows(seen));
    camera->SetPosition(200, 100, 0);
    ASSERT_TRUE(Shows(std::not_fn(seen)));
    // The box follows only after a picture without it was seen, so the next sighting cannot come
    // from an old picture.
    box->SetPosition(200, 100, 3);
    ASSERT_TRUE(Shows(seen));

    world->SetOctreeSize(4096);
    // The new background proves that the picture was made after the octree changed its size.
    camera->SetClearColor(0, 0, 1);
    EXPECT_TRUE(Shows([&](const Picture& picture) { return seen(picture) && picture.At(5, 5).z > 0.9f; }));
}

TEST_F(WorldFrame, WhatIsSeenIsCountedAndAnimatedInEveryWorld)
{
    Viewer second(160, 120);
    const Dancer seen(world), unseen(world), elsewhere(second.world);
    for (const Dancer& dancer : { seen, unseen, elsewhere })
    {
        // Behind the camera, which looks along positive z.
        dancer.model->SetPosition(0, 0, dancer.model == unseen.model ? -30 : 3);
        dancer.model->Animate(0, 1, 0);
    }
    world->RecordStats(true);
    EXPECT_TRUE(RunUntil(
        [&]
        {
            second.Frame();
            // The animation starts at x = 1 and adds 1/60 per key frame, so 1.3 means that it has
            // passed frame 18. Twelve polygons are one box, six sides of two triangles.
            return seen.bone->position.x > 1.3f && elsewhere.HasMoved() && world->renderstats.polygons >= 12;
        }));
    EXPECT_LT(unseen.bone->position.x, 1.1f); // it waits at the start
    // Statistics were asked for in the first world only.
    EXPECT_EQ(second.world->renderstats.polygons, 0);
}

TEST_F(WorldFrame, HooksThreeAndFourRunOnTheRenderingThreadButNoScriptDoes)
{
    struct Calls : Object
    {
        // Atomic, because the rendering thread counts while the main thread reads.
        std::atomic<int> onmain = 0, elsewhere = 0;
    };
    const auto count = [](std::shared_ptr<Object>, std::shared_ptr<Object> extra)
    {
        auto& calls = static_cast<Calls&>(*extra);
        (GameEngine::Get()->IsMainThread() ? calls.onmain : calls.elsewhere)++;
    };
    const std::array calls{ std::make_shared<Calls>(), std::make_shared<Calls>(), std::make_shared<Calls>() };
    world->AddHook(HOOK_RENDER, count, calls[0]);
    world->AddHook(HookID(3), count, calls[1]);
    world->AddHook(HookID(4), count, calls[2]);
    ASSERT_TRUE(Script("world:AddHook(3, function() called = true end)"));

    // Waits until each hook has run at least once; only then does it mean anything that the
    // script's function on hook 3 was not called.
    EXPECT_TRUE(RunUntil([&] { return calls[0]->onmain && calls[1]->elsewhere && calls[2]->elsewhere; }));
    EXPECT_EQ(calls[0]->elsewhere + calls[1]->onmain + calls[2]->onmain, 0);
    EXPECT_TRUE(Script("assert(not called)"));
}

TEST_F(WorldFrame, AWorldDiesOnTheMainThreadRightAfterItsFrame)
{
    for (int i = 0; i < 10; i++)
    {
        auto passing = CreateWorld();
        const auto eye = CreateCamera(passing);
        const auto sun = CreateDirectionalLight(passing);
        const auto box = MakeRedBox(passing, Vec3(0, 0, 3));
        passing->Update();
        passing->Render(framebuffer);
        // The temporary that takes over the world dies at the end of this statement. The camera,
        // the light and the box are still held here, so the world expires only if neither they nor
        // the frame just drawn own it.
        const std::weak_ptr<World> weak = std::exchange(passing, nullptr);
        EXPECT_TRUE(weak.expired());
    }
    // The fixture's own world must still be able to draw after the others are gone.
    camera->SetClearColor(0, 1, 0);
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0, 1, 0)));
}

TEST_F(WorldTest, BoneDataGoesOverTwiceAfterAWrite)
{
    GameEngine& engine = *GameEngine::Get();
    const std::array<int32_t, 4> entry{ 1, 2, 3, 4 };
    Frame();
    engine.WriteAnimationBuffer(5, entry.data(), 1);
    // Two frames in a row change to another buffer and the third keeps the one it has. The entry
    // must be readable after each of them.
    for (const bool handedover : { true, true, false })
    {
        const auto before = engine.animationbuffer;
        Frame();
        EXPECT_EQ(engine.animationbuffer != before, handedover);
        // Entry 5 starts at 5 * 4096 bytes, and 12 bytes further lies its fourth number, the 4.
        EXPECT_EQ(engine.animationbuffer->PeekInt(5 * 4096 + 12), 4);
    }
}

TEST_F(WorldTest, BadRenderSettingsAreReported)
{
    EXPECT_THROW(world->Render(nullptr), RuntimeException);
    EXPECT_THROW(world->SetEnvironmentMap(nullptr, 7), RuntimeException);
    EXPECT_THROW(world->GetEnvironmentMap(-1), RuntimeException);
    // Counts the indices 7 and -1; the missing target throws with a different message.
    EXPECT_EQ(log.Count("Index out of range"), 2);

    world->SetEnvironmentMap(CreateTexture(TEXTURE_2D, 4, 4), ENVIRONMENTMAP_SPECULAR);
    world->SetShadowQuality(NAN);
    world->SetTessellation(2);
    world->SetTessellation(NAN);
    world->SetLightingMode(3);
    EXPECT_THAT(log.GetErrors(), testing::ElementsAre("Error: Environment map must be a cubemap.",
                                                      "Error: Shadow map quality must be greater than zero"));
    // The quality is still 1, the tessellation has gone from 2 to 0 instead of becoming NAN, and
    // lighting mode 3 reads back as 1. Only the quality and the flat texture were reported.
    EXPECT_EQ(std::tuple(world->GetShadowQuality(), world->GetTessellation(), world->GetLightingMode()),
              std::tuple(1, 0, 1));
    // These errors were expected; left in the log they would fail the test in TearDown.
    log.Clear();
}
