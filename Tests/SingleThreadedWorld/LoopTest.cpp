/*
 * Checks two things that the single-threaded engine settles within one round of the loop:
 * animation waits for Update and not for Render, and a new shadow quality reaches lights made
 * before and after it.
 */
#include "Core/GameEngine.h"
#include "Entities/Lights/PointLight.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Tests/Support/Stage.h"
#include "Tests/World/Dancer.h"

using namespace Corvane;

// The choice is made once for a process.
static const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

TEST_F(Stage, OneThreadDrawsAndUpdateAloneAnimates)
{
    ASSERT_FALSE(GameEngine::Get()->multithreaded);
    const Dancer dancer(world), unseen(world);
    dancer.model->SetPosition(0, 0, 3);
    // This one stands behind the camera, so its animation cannot depend on being drawn.
    unseen.model->SetPosition(0, 0, -30);
    ASSERT_TRUE(Shows([](const Picture& picture) { return picture.Center().x > 0.05f; }));

    for (const auto& model : { dancer.model, unseen.model }) model->Animate(0, 1, 0);
    world->Render(framebuffer);
    EXPECT_FALSE(world->animationrequests.empty());
    world->Update();
    EXPECT_TRUE(dancer.HasMoved() && unseen.HasMoved());
}

TEST_F(Stage, OneShadowQualityGivesOldAndNewLightsOneSize)
{
    const auto old = CreatePointLight(world);
    // Sizes are 1024 times the quality: 0.25 gives 256 and 2 gives 2048. One frame has to be
    // enough for both lights.
    for (const auto& [quality, size] : { std::pair(0.25f, 256), std::pair(2.0f, 2048), std::pair(1.0f, 1024) })
    {
        world->SetShadowQuality(quality);
        const auto made = CreatePointLight(world);
        Frame();
        EXPECT_EQ(old->GetRenderLight()->shadowMapSize, size);
        EXPECT_EQ(made->GetRenderLight()->shadowMapSize, size);
    }
}
