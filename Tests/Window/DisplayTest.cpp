/*
 * Checks displays against a real X screen of 1600 by 1200, which the tests rearrange with xrandr.
 * Monitors and modes belong to the server and not to the test, so what one test changes there is
 * seen by those after it unless it is undone.
 */
#include "Tests/Window/Fixture.h"

#include "GUI/Display.h"

#include <algorithm>
#include <cstdlib>

using namespace Corvane;

TEST(Display, ShowsTheScreen)
{
    const auto displays = GetDisplays();
    ASSERT_EQ(displays.size(), 1u);
    const auto& display = displays[0];
    const iVec2 size = display->GetSize();
    EXPECT_EQ(size, iVec2(1600, 1200));
    EXPECT_EQ(display->GetScale(), 1);
    EXPECT_EQ(display->ClientArea(), iVec4(0, 0, 1600, 1200));
    EXPECT_EQ(GetDesktopRect(), iVec4(0, 0, 1600, 1200));
    EXPECT_EQ(GetDisplays()[0], display);

    EXPECT_EQ(GetDisplayAtPoint(0, 0), display);
    EXPECT_EQ(GetDisplayAtPoint(1599, 1199), display);
    // The right and lower edges are outside: 1599 is the last column.
    EXPECT_EQ(GetDisplayAtPoint(1600, 0), nullptr);
    EXPECT_EQ(GetDisplayAtPoint(0, -1), nullptr);
}

TEST(Display, FollowsTheMonitors)
{
    ASSERT_EQ(std::system("xrandr --setmonitor left 800/200x1100/300+0+0 screen >/dev/null &&"
                          "xrandr --setmonitor '*right' 800/200x1200/300+800+0 none"),
              0);
    const auto displays = GetDisplays();
    const auto window = CreateWindow(u"", 10, 20, 100, 100, displays[0], 0);
    ASSERT_EQ(displays.size(), 2u);
    // It comes first in the list though it was set up second and lies to the right.
    EXPECT_EQ(displays[0]->GetPosition(), iVec2(800, 0)); // the primary one
    EXPECT_EQ(displays[1]->GetSize(), iVec2(800, 1100));
    EXPECT_EQ(GetDisplayAtPoint(800, 0), displays[0]);
    EXPECT_EQ(GetDisplayAtPoint(799, 0), displays[1]);
    // The left monitor has 1100 lines, so this point is on no display, though the desktop's
    // rectangle covers it.
    EXPECT_EQ(GetDisplayAtPoint(799, 1100), nullptr);
    EXPECT_EQ(GetDesktopRect(), iVec4(0, 0, 1600, 1200));

    // CreateWindow counts from the display's corner, 800 + 10, while SetShape below takes desktop
    // coordinates and so moves the window to the left display.
    EXPECT_EQ(window->GetPosition(), iVec2(810, 20));
    EXPECT_EQ(window->display, displays[0]);
    window->SetShape(10, 20, 100, 100);
    EXPECT_EQ(window->display, displays[1]);

    ASSERT_EQ(std::system("xrandr --delmonitor left && xrandr --delmonitor right"), 0);
    EXPECT_EQ(GetDisplays().size(), 1u);
}

TEST(Display, OffersWideModesOnce)
{
    // 600 by 800 is higher than wide and must be left out. The other two are both 640 by 480 and
    // must appear as one.
    AddMode("high", "20 600 610 620 640 800 810 820 830");
    AddMode("wide", "20 640 650 660 680 480 490 500 510");
    AddMode("same", "20 640 650 660 680 480 490 500 510");
    const auto& offered = GetDisplays()[0]->graphicsmodes;
    ASSERT_GE(offered.size(), 2u);
    EXPECT_EQ(std::count_if(offered.begin(), offered.end(), [](const iVec3& mode) { return mode.x == 640; }), 1);
    for (const iVec3& mode : offered) EXPECT_GT(mode.x, mode.y);
    EXPECT_TRUE(std::is_sorted(offered.begin(), offered.end()));
}
