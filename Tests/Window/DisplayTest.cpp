#include "GUI/Display.h"

#include <gtest/gtest.h>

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
    EXPECT_EQ(GetDisplayAtPoint(1600, 0), nullptr);
    EXPECT_EQ(GetDisplayAtPoint(0, -1), nullptr);
}

TEST(Display, OffersWideModesOnce)
{
    const char* modes[] = { "a 20 600 610 620 640 800 810 820 830", // higher than wide
                            "b 20 640 650 660 680 480 490 500 510", "c 20 640 650 660 680 480 490 500 510" };
    for (const std::string mode : modes)
        ASSERT_EQ(std::system(("xrandr --newmode " + mode + " && xrandr --addmode screen " + mode[0]).c_str()), 0);
    const auto& offered = GetDisplays()[0]->graphicsmodes;
    ASSERT_GE(offered.size(), 2u);
    EXPECT_EQ(std::count_if(offered.begin(), offered.end(), [](const iVec3& mode) { return mode.x == 640; }), 1);
    for (const iVec3& mode : offered) EXPECT_GT(mode.x, mode.y);
    EXPECT_TRUE(std::is_sorted(offered.begin(), offered.end()));
}
