/*
 * Repeats the window tests with the engine on one thread and adds one of its own: the first frame
 * captured after a new window shape or sample count must already have it.
 */
#include "Tests/Renderer/WindowTest.cpp" // all of it holds in this mode too

// The choice is made once for a process.
static const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

TEST_F(Windows, TheVeryNextFrameShowsAChangeAndANewSize)
{
    window = CreateWindow(u"Resizable", 0, 0, 100, 100, window->display, WINDOW_RESIZABLE | WINDOW_CLIENTCOORDS);
    framebuffer = CreateFramebuffer(window);
    camera->SetClearColor(0, 0, 1);
    const auto card = CreateCard(world, RED, { 0, 0, 3 });
    EXPECT_TRUE(IsNear(Capture().Center(), RED));

    for (const iVec2& size : { iVec2(400, 300), iVec2(60, 90), iVec2(500, 120) })
    {
        // Only the size 60 x 90 uses four samples, so the framebuffer changes its samples twice
        // along with its size.
        camera->SetMsaa(size.y == 90 ? 4 : 1);
        window->SetShape(iVec2(0, 0), size);
        ASSERT_EQ(Capture().GetSize(), window->ClientSize());
        EXPECT_TRUE(IsNear(picture.Center(), RED));
        EXPECT_TRUE(IsNear(picture.At(size.x - 1, 0), BLUE));
        EXPECT_TRUE(RunUntil([&] { return IsOnScreen(window, size - iVec2(1, 1), BLUE); }));
    }
}
