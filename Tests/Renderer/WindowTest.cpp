/*
 * Opens real windows and follows them from their first picture to their end, also when several are
 * drawn in turn, one is hidden, or another process destroys it. The evidence is pixels read from
 * the screen, pictures captured from a framebuffer, and weak pointers that tell when something is
 * freed. Drawing happens on another thread, so many checks run frames until a condition holds.
 * Several tests end by drawing in the fixture's window once more, to show that it still works.
 */
#include "Entities/Cameras/Tile.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Files/System.h"
#include "Platform/Desktop.h"
#include "Platform/Process.h"
#include "Tests/Input.h"
#include "Tests/Platform/OtherProgram.h"
#include "Tests/Renderer/Props.h"

#include <malloc.h>

#include <cstdlib>
#include <fstream>

using namespace Corvane;
using namespace Colors;

namespace
{

using Windows = Stage;

// Reads what the desktop shows, so a window in front counts too, unlike in a capture, which comes
// from the framebuffer. Bytes are divided by 255 to match colours from 0 to 1.
bool IsOnScreen(const std::shared_ptr<Window>& window, const iVec2& point, const Vec3& color)
{
    const iVec2 place = TransformCoord(point, window, nullptr);
    const Input::Color pixel = Input::GetPixel(place.x, place.y);
    return IsNear(Vec3(pixel.r, pixel.g, pixel.b) / 255.0f, color);
}

}

TEST_F(Windows, ThePictureIsOnTheScreenAndInputPassesThroughIt)
{
    camera->SetClearColor(0, 0, 1, 0);
    // At z = 3 a unit is 40 pixels, so from the centre (160, 120) the card lies at 160 - 120 = 40
    // and 120 - 80 = 40. The far corner (319, 239) shows the background.
    const auto card = CreateCard(world, RED, { -3, 2, 3 });
    ASSERT_TRUE(RunUntil([&] { return IsOnScreen(window, { 40, 40 }, RED); }));
    EXPECT_TRUE(IsOnScreen(window, { 319, 239 }, BLUE));

    const iVec2 place = TransformCoord(30, 50, window, nullptr);
    Input::Click(place.x, place.y);
    bool clicked = false;
    while (PeekEvent())
    {
        const Event event = WaitEvent();
        EXPECT_NE(event.id, EVENT_MOUSELEAVE);
        clicked |= event.id == EVENT_MOUSEDOWN && event.source == window && event.position == iVec2(30, 50);
    }
    EXPECT_TRUE(clicked);
}

TEST_F(Windows, ANewOneIsBlackUntilItsFirstPicture)
{
    camera->SetClearColor(1, 0, 0);
    ASSERT_TRUE(RunUntil([&] { return IsOnScreen(window, { 40, 40 }, RED); }));
    Viewer next; // in front of it
    next.camera->SetClearColor(0, 0, 1);
    const auto shows = [&](const Vec3& color) { return IsOnScreen(next.window, { 40, 40 }, color); };
    // Waits up to a second without running a frame of the new window, so the black is no picture
    // of its own.
    for (int i = 0; i < 100 && !shows(BLACK); ++i) Sleep(10);
    EXPECT_TRUE(shows(BLACK));
    bool clean = true;
    // The comma lets blue decide when to stop, while `clean` remembers any red, which would come
    // from the window behind.
    ASSERT_TRUE(next.RunUntil([&] { return clean &= !shows(RED), shows(BLUE); }));
    EXPECT_TRUE(clean);
}

TEST_F(Windows, APausedWorldRestsWhileItIsHidden)
{
    const auto card = CreateCard(world, RED, { 0, 0, 3 });
    ASSERT_TRUE(RunUntil([&] { return IsOnScreen(window, { 160, 120 }, RED); }));
    const auto countlists = [&]
    {
        uint64_t count = 0;
        const auto& renderer = GameEngine::Get()->renderingmanager;
        EXPECT_TRUE(OnRenderingThread(*this, [&] { count = renderer->CountListRequests(); }));
        return count;
    };
    world->Pause();
    window->SetHidden(true);
    // Five frames let requests from before the pause run out, so the 30 that follow must add none.
    for (int i = 0; i < 5; ++i) Frame();
    const uint64_t before = countlists();
    for (int i = 0; i < 30; ++i) Frame();
    EXPECT_EQ(countlists(), before);

    card->GetMesh(0)->GetMaterial()->SetColor(0, 1, 0);
    EXPECT_TRUE(ShowsColor(160, 120, GREEN)); // to who asks for a picture
    const auto target = CreateTextureBuffer(64, 64);
    const auto drawer = CreateCamera(world);
    drawer->SetRenderTarget(target);
    EXPECT_TRUE(IsNear(CaptureTexture(*this, *target).Center(), GREEN));
    drawer->SetRenderTarget(nullptr);
    drawer->SetHidden(true);
    card->GetMesh(0)->GetMaterial()->SetColor(0, 0, 1);
    for (int i = 0; i < 5; ++i) Frame();
    window->SetHidden(false);
    EXPECT_TRUE(RunUntil([&] { return IsOnScreen(window, { 160, 120 }, BLUE); }));
}

TEST_F(Windows, EachShowsItsOwnWorld)
{
    Viewer other(100, 60, 4);
    other.window->SetShape(0, 0, 100, 60);
    other.camera->SetClearColor(0, 0, 1);
    const auto red = CreateCard(world, RED, { 0, 0, 3 }), green = CreateCard(other.world, GREEN, { 0, 0, 3 });

    int reds = 0, greens = 0;
    ASSERT_TRUE(RunUntil(
        [&]
        {
            // The worlds differ in background and card, so a mix-up shows at the corner or at the
            // centre. The other world is rendered by hand, as RunUntil belongs to the fixture's
            // viewer. A turn may bring no capture or several, so the loop goes on until each has
            // five.
            framebuffer->Capture();
            other.framebuffer->Capture();
            other.world->Render(other.framebuffer, false);
            for (const auto& pixels : framebuffer->GetCaptures())
            {
                EXPECT_TRUE(IsNear(Picture(pixels).At(0, 0), BLACK));
                reds += IsNear(Picture(pixels).Center(), RED);
            }
            for (const auto& pixels : other.framebuffer->GetCaptures())
            {
                EXPECT_TRUE(IsNear(Picture(pixels).At(0, 0), BLUE));
                greens += IsNear(Picture(pixels).Center(), GREEN);
            }
            return reds >= 5 && greens >= 5;
        }));
}

/// Nothing but a tile is drawn in each, so that a frame begins with the program that was used last.
TEST_F(Windows, SeveralOutliveTheProgramsThatTheyShared)
{
    Viewer next;
    const auto tiles = { CreateTile(camera, 9, 9), CreateTile(next.camera, 9, 9) };
    for (int round = 0; round < 4; ++round)
    {
        std::vector<std::shared_ptr<Entity>> cards;
        const auto material = CreateMaterial();
        material->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam", LOAD_UNMANAGED));
        for (const auto& place : { world, next.world })
        {
            cards.push_back(CreateCard(place, RED, { 0, 0, 3 }));
            cards.back()->SetMaterial(material);
        }
        for (int i = 0; i < 80; ++i)
        {
            // Halfway through, the cards and the material's family go, while the material and the
            // tiles stay. The 40 frames left in each window have to do without them.
            if (i == 40) cards.clear();
            if (i == 40) material->SetShaderFamily(nullptr);
            Frame();
            next.Frame();
        }
    }
}

TEST_F(Windows, APictureThatIsAskedForShowsTheWorldThatIsRenderedNext)
{
    const auto first = std::pair(world, camera);
    for (int level = 0; level < 6; level++)
    {
        const Vec3 color = level % 2 ? GREEN : RED;
        const auto former = std::pair(world, camera); // stays until its follower is shown
        world = CreateWorld();
        camera = CreateCamera(world);
        camera->SetClearColor(color.x, color.y, color.z);
        EXPECT_EQ(Capture().Center(), color) << level;
    }
    // Asked for while the last world was current, this capture has to arrive though that world is
    // released and the first one is drawn.
    framebuffer->Capture();
    world = nullptr; // before it is rendered again
    std::tie(world, camera) = first;
    EXPECT_TRUE(RunUntil([&] { return !framebuffer->captures.empty(); }));
}

TEST_F(Windows, ATextureIsDrawnThroughOneContextAfterAnother)
{
    const auto target = CreateTextureBuffer(16, 16);
    const auto spy = CreateCamera(world);
    spy->SetRenderTarget(target);
    for (const Vec3& color : { RED, GREEN, BLUE })
    {
        framebuffer = CreateFramebuffer(CreateWindow(u"Next", 0, 0, 64, 64));
        spy->SetClearColor(color.x, color.y, color.z);
        EXPECT_TRUE(RunUntil([&] { return IsNear(CaptureTexture(*this, *target).Center(), color); }));
    }
}

TEST_F(Windows, AWindowAndItsParentLiveUntilNothingDrawsIntoThem)
{
    camera->SetClearColor(0, 1, 0);
    auto parent = CreateWindow(u"Parent", 0, 0, 200, 200);
    const auto first =
        std::exchange(framebuffer, CreateFramebuffer(CreateWindow(u"", 10, 10, 64, 64, parent, WINDOW_CHILD)));
    // The test gives up its own pointer to the parent, so from here on it relies on the child to
    // keep the parent alive.
    const std::weak_ptr<Window> child = framebuffer->window, holder = std::exchange(parent, nullptr);
    ASSERT_TRUE(ShowsColor(5, 5, GREEN));
    // The size proves that the picture came from the child. The point (300, 200) further down lies
    // outside 64 by 64, so only the first window can answer there.
    EXPECT_EQ(picture.GetSize(), iVec2(64, 64));
    EXPECT_FALSE(holder.expired());

    framebuffer = first;
    EXPECT_TRUE(RunUntil([&] { return child.expired() && holder.expired(); }));
    EXPECT_TRUE(ShowsColor(300, 200, GREEN));
}

TEST_F(Windows, ThatAnotherProgramDestroysCountAsClosed)
{
    for (const bool drawn : { true, false })
    {
        Viewer viewer(100, 60);
        if (drawn) viewer.Capture();
        OtherProgram::Destroy(viewer.window->GetHandle());
        EXPECT_TRUE(viewer.RunUntil([&] { return viewer.window->Closed(); })) << drawn;
        for (int i = 0; i < 20; i++) viewer.Frame(), Frame();
    }
    camera->SetClearColor(0, 1, 0);
    EXPECT_TRUE(ShowsColor(5, 5, GREEN));
}

// STAND_IN has to be set, as a null from getenv can't be joined to the name. A file that isn't
// there reads as empty text, so a caller can poll for it.
static std::string ReadStandIn(const std::string& name)
{
    std::ifstream file(std::getenv("STAND_IN") + ("/" + name));
    return { std::istreambuf_iterator(file), {} };
}

// Meant for the process that the next test starts, where Mesa reports OpenGL 4.4; an ordinary run
// skips it.
TEST(OldDriver, DISABLED_FillsNoWindow)
{
    Viewer viewer;
    viewer.patience = 20000;
    EXPECT_TRUE(viewer.RunUntil([] { return ReadStandIn("zenity.log").find("OpenGL 4.5") != std::string::npos; }));
    EXPECT_EQ(ReadStandIn("closed"), "") << "the frame has waited for the box";
}

TEST_F(Windows, ADriverThatIsTooOldIsToldInABoxThatNobodyWaitsFor)
{
    const std::string answer = std::string(std::getenv("STAND_IN")) + "/zenity.sh";
    // The shell expands STAND_IN when the script runs. `closed` is written only after ten seconds,
    // which lets the other process tell a box that is still open from one it has waited for.
    std::ofstream(answer) << "sleep 10; echo yes >\"$STAND_IN/closed\"";
    const auto other =
        Platform::ChildProcess::Start({ { "env", "MESA_GL_VERSION_OVERRIDE=4.4", Platform::GetProgramPath(),
                                          "--gtest_also_run_disabled_tests", "--gtest_filter=OldDriver.*" },
                                        "" },
                                      {});
    ASSERT_TRUE(other);
    EXPECT_EQ(other->Wait(60000), 0);
    std::remove(answer.c_str());
}

/// The renderer may still draw into it, or may not have begun. What it told meanwhile would keep it in a script's
/// garbage.
TEST_F(Windows, CloseAtOnce)
{
    for (const bool drawn : { true, false })
    {
        auto viewer = std::make_unique<Viewer>(100, 60);
        ASSERT_TRUE(!drawn || viewer->RenderUntil([](const Picture& picture) { return bool(picture); }));
        const std::weak_ptr<Window> shown = viewer->window;
        viewer = nullptr;
        // No frame is run in between: the window has to go together with its viewer, whether or
        // not it was drawn.
        EXPECT_TRUE(shown.expired()) << drawn;
    }
    EXPECT_TRUE(RenderUntil([](const Picture& picture) { return bool(picture); }));
}

TEST_F(Windows, LeaveNoMemoryBehind)
{
    const auto show = [this](int count)
    {
        for (int i = 0; i < count; i++)
        {
            auto viewer = std::make_unique<Viewer>(100, 60);
            const std::weak_ptr<Window> shown = viewer->window;
            std::vector<std::shared_ptr<Entity>> suns;
            while (suns.size() < 3) suns.push_back(CreateDirectionalLight(viewer->world));
            const auto card = CreateCard(viewer->world, RED, { 0, 0, 3 });
            EXPECT_TRUE(viewer->RenderUntil([](const Picture& picture) { return picture.Center().x > 0; }));
            viewer = nullptr;
            // The renderer may hold the window a little longer, and measuring before it is gone
            // would count its memory as left behind.
            EXPECT_TRUE(RunUntil([&] { return shown.expired(); }));
        }
        const auto heap = mallinfo2();
        return double(heap.uordblks + heap.hblkhd) / 1e6;
    };
    // The first viewer also pays for what is loaded once and kept. Four more may then add less
    // than 300 MB, so an average of 75 MB left by each would already fail.
    const double before = show(1);
    EXPECT_LT(show(4), before + 300);
}

TEST_F(Windows, DrawingGoesOnWhenAFramebufferGetsItsWindowBack)
{
    camera->SetClearColor(1, 0, 0);
    ASSERT_TRUE(ShowsColor(5, 5, RED));
    framebuffer->window = nullptr; // as a script may: it has no size then
    Frame();
    framebuffer->window = window;
    camera->SetClearColor(0, 1, 0);
    EXPECT_TRUE(ShowsColor(300, 200, GREEN));
}

TEST_F(Windows, KeepTheirPictureThroughUpdatesWithoutFrames)
{
    camera->SetClearColor(1, 0, 0);
    ASSERT_TRUE(ShowsColor(5, 5, RED));
    camera->SetClearColor(0, 0, 1);
    for (int step = 0; step < 300; step++)
    {
        // Each call changes the setting, 300 * 100 = 30,000 times in all. That is more than the
        // 20,000 commands allowed below, so the test fails if every call leaves one waiting.
        for (int i = 0; i < 100; i++) camera->SetFog(i % 2);
        world->Update();
    }
    EXPECT_LT(Render::RenderingThreadManager::Get().CountCommands(), 20000u);
    EXPECT_TRUE(IsOnScreen(window, { 5, 5 }, RED));
    EXPECT_TRUE(ShowsColor(5, 5, BLUE));
}

TEST_F(Windows, NothingIsCapturedOfAWorldThatIsGone)
{
    camera->SetClearColor(1, 0, 0);
    ASSERT_TRUE(ShowsColor(5, 5, RED));
    // The renderer's counterpart of the world. A weak pointer doesn't prolong its life, so it can
    // show that nothing holds the old world after the switch.
    const std::weak_ptr<Render::RenderWorld> mirror = world->renderworld;
    world = CreateWorld();
    camera = CreateCamera(world);
    camera->SetClearColor(0, 1, 0);
    EXPECT_TRUE(IsNear(Capture().Center(), GREEN));
    EXPECT_TRUE(RunUntil([&] { return mirror.expired(); }));
}
