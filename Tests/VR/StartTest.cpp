/*
 * Checks how the headset starts, or fails to, under various conditions of the runtime. Most tests
 * first spoil something in the simulator or its file, then call one of the fixture's expectations.
 * These put the headset on themselves, so the damage has to be done before. Whatever fails, the
 * ordinary window must go on working.
 */
#include "Audio/SoundDevice.h"
#include "Tests/VR/Headset.h"

#include <thread>

using namespace Corvane;
using namespace Colors;

namespace
{

struct Start : Headset
{
    void ExpectOrdinaryWindow()
    {
        PutOn();
        camera->SetClearColor(0, 0, 1);
        // Must do no harm even when no controller is connected.
        left->Rumble(VRAXIS_TRIGGER);
        EXPECT_TRUE(ShowsColor(10, 10, BLUE));
    }

    void ExpectNoVr()
    {
        ExpectOrdinaryWindow();
        EXPECT_FALSE(hmd->Connected() || left->Connected());
        EXPECT_EQ(world->GetEntities().size(), 1u);

        ASSERT_TRUE(InitSoundDevice());
        camera->SetPosition(10, 2, 1);
        camera->Listen();
        world->Update();
        // Without a headset, the listener is where the camera is.
        EXPECT_EQ(GetListenerPosition(), Vec3(10, 2, 1));
    }

    void ExpectTrackingAlone()
    {
        ExpectOrdinaryWindow();
        // Returns only once a controller's axes have come through, so tracking works although no
        // eye has submitted a picture.
        Settle();
        EXPECT_TRUE(hmd->Connected());
        EXPECT_FALSE(LookAt(0));
    }
};

}

// A plain test, run in the original folder and not in an installed copy.
TEST(Start, WithoutALibraryThereIsNoHeadset)
{
    const PrintLog log;
    EXPECT_FALSE(RunLua("GetHmd(nil)"));
    EXPECT_EQ(log.Count("Required library \"openvr_api.dll\" is missing."), 1);
    ResetLua();
    EXPECT_TRUE(RunLua("assert(GetHmd(nil, false) == nil)"));
    ResetLua();
}

VR_TEST(Start, ALateCallFailsEveryTime)
{
    Frame();
    for (int call = 1; call <= 2; ++call)
    {
        EXPECT_FALSE(Script("GetHmd(world)"));
        // The count rises with each call, so the error is not reported just once.
        EXPECT_EQ(log.Count("GetHmd() must be called before the first call to World::Render."), call);
        ResetLua();
    }
    EXPECT_FALSE(GetHmd(world, false));
    log.Clear();
}

VR_TEST(Start, TheRenderingThreadMayRunAlready)
{
    std::atomic<bool> running = false;
    // The flag is set by a command, which proves that the rendering thread is at work before
    // PutOn.
    GameEngine::Get()->renderingmanager->AddCommand([&] { running = true; });
    GameEngine::Get()->renderingmanager->Submit();
    while (!running) std::this_thread::yield();
    PutOn();
    EXPECT_TRUE(RunUntil([&] { return hmd->Connected(); }));
}

VR_TEST(Start, AFileThatIsNoLibrary)
{
    // Simulate cannot be used after this, as it opens the same file.
    std::filesystem::remove(GetProgramFolder() / "openvr_api.so");
    std::ofstream(GetProgramFolder() / "openvr_api.dll") << "MZ";
    ExpectNoVr();
}

VR_TEST(Start, AnotherVersion)
{
    Simulate([](Simulation& sim) { sim.offered = false; });
    ExpectNoVr();
}

VR_TEST(Start, NoHeadset)
{
    Simulate([](Simulation& sim) { sim.present = false; });
    ExpectNoVr();
}

VR_TEST(Start, ARuntimeThatFails)
{
    Simulate([](Simulation& sim) { sim.starterror = 105; });
    ExpectNoVr();
}

VR_TEST(Start, ATargetWithoutSize)
{
    Simulate([](Simulation& sim) { sim.width = 0; });
    ExpectTrackingAlone();
}

VR_TEST(Start, ATargetBeyondTheDriver)
{
    // As a signed 32-bit number this would be -2147483632.
    Simulate([](Simulation& sim) { sim.height = 0x80000010; });
    ExpectTrackingAlone();
}
