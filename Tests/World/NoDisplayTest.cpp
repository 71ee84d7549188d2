/*
 * Plays a small game in a child process without a display and checks that physics, scripts and
 * picking work there and that no queue grows without limit. The child runs the script, then makes
 * many changes before the first frame, between frames and after the last one. It reports through
 * its error output, which the parent compares with a single word.
 */
#include "Core/GameEngine.h"
#include "GUI/Window.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/World/Dancer.h"
#include "Tests/World/Fixture.h"

using namespace Corvane;

namespace
{

// 180 updates are three seconds, enough for the box to fall from 2 and rest at 0.5. It then fills
// the heights 0 to 1, so the ray from above meets it before the floor, and the area from 0.8 to
// 0.9 lies inside it.
constexpr const char* GAME = R"(
    local face = CreatePixmap(4, 4)
    world:SetEnvironmentMap(CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, { face, face, face, face, face, face }, 6),
                            ENVIRONMENTMAP_BACKGROUND)
    camera, sun = CreateCamera(world), CreateDirectionalLight(world)
    floor, box = CreateBox(world, 20, 1, 20), CreateBox(world)
    floor:SetPosition(0, -0.5, 0)
    box:SetPosition(0, 2, 0)
    box:SetMass(1)
    local ear = { name = "ear", Collide = function(self, other) self.heard = other end }
    floor:AddComponent(ear)
    box:AddComponent(ear)

    for i = 1, 180 do world:Update() end
    assert(math.abs(box.position.y - 0.5) < 0.02, "it rests on the floor")
    assert(floor.ear.heard == box and box.ear.heard == floor, "both hear of it")
    assert(world:Pick(Vec3(0, 5, 0), Vec3(0, -5, 0), 0, true).entity == box, "it is picked")
    assert(#world:GetEntitiesInArea(Vec3(-0.1, 0.8, -0.1), Vec3(0.1, 0.9, 0.1)) >= 1, "it is found"))";

// Does not stop the process, so one run can report several faults. Whatever it prints spoils the
// match with "^done$".
void Require(bool condition, const char* what)
{
    if (!condition) std::cerr << what << "; ";
}

/// In a process of its own, for the display is opened once. Prints what goes wrong.
[[noreturn]] void PlayWithoutDisplay()
{
    constexpr size_t CHANGES = 500, STEPS = 100;

    // Has to come before the first world, while nothing has looked for a display yet.
    unsetenv("DISPLAY");
    PrintLog log;
    const auto world = CreateWorld();
    SetLuaGlobal("world", world);
    std::cerr << RunLua(GAME).message();

    const Dancer dancer(world);
    for (size_t step = 0; step < STEPS; step++)
    {
        // The value alternates, so each call is a real change. One command for each would make 500
        // * 100 = 50000, twice what is allowed below.
        for (size_t i = 0; i < CHANGES; i++) dancer.model->SetFog(i % 2);
        dancer.model->Animate(0, 1, 0);
        world->Update();
    }
    Require(GameEngine::Get()->renderingmanager->CountCommands() < CHANGES * STEPS / 2, "commands pile up");
    Require(world->animationrequests.empty(), "animation requests pile up");
    Require(log.GetErrors().empty(), "errors before the first frame");
    // Comes after the check for an empty log, since the refused window must add exactly one error.
    Require(!CreateWindow(u"Window", 0, 0, 64, 64) && log.GetErrors().size() == 1, "a window without a display");

    const auto target = CreateTextureBuffer(8, 8);
    while (world->GetTime() < 50) // no frame is waited for
    {
        world->Update();
        world->Render(target);
    }
    // 300 steps of 500 changes are 150000 with no frame drawn, and fewer than 50000 commands may
    // be waiting afterwards.
    for (size_t step = 0; step < 3 * STEPS; step++) // as in a window that is minimised
    {
        for (size_t i = 0; i < CHANGES; i++) dancer.model->SetFog(i % 2);
        world->Update();
    }
    Require(GameEngine::Get()->renderingmanager->CountCommands() < CHANGES * STEPS, "commands pile up between frames");
    std::cerr << "done";
    EndProcess(0);
}

}

TEST(NoDisplayDeathTest, AWorldIsCompleteAndNothingPilesUp)
{
    // In this style the child starts the test program anew instead of going on from a fork, so it
    // inherits neither threads nor a display that earlier tests have opened.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(PlayWithoutDisplay(), testing::ExitedWithCode(0), "^done$");
}
