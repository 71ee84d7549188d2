/*
 * Changes the X server's resources, monitors and modes with xrdb and xrandr, then checks that
 * GetMonitors, GetMonitorOf and the messages follow. These settings belong to the whole server and
 * outlive a test, so the tests put them back at their end.
 */
#include "Tests/Platform/WindowTest.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>

using namespace Corvane::Platform;

class MonitorTest : public WindowTest
{
protected:
    static void Shell(const std::string& command)
    {
        EXPECT_EQ(std::system(("(" + command + ") >/dev/null").c_str()), 0) << command;
    }

    static Point GetScreenSize()
    {
        const Rect area = GetMonitors().at(0).area;
        return { area.width, area.height };
    }
};

TEST_F(MonitorTest, FollowsTheDesktopsScale)
{
    const Id window = Open({ .frame = { 100, 100, 200, 100 }, .titled = true });
    EXPECT_EQ(GetMonitors().at(0).dpi, 96);
    EXPECT_EQ(GetMonitorOf(window), GetMonitors().at(0).id);
    Shell("echo 'Xft.dpi: 144' | xrdb -merge -nocpp");
    EXPECT_TRUE(UntilTold("scale:144"));
    // 144 / 96 = 1.5 turns 200 by 100 into 300 by 150, while the corner stays.
    EXPECT_EQ(messages[0].area, (Rect{ 100, 100, 300, 150 }));
    EXPECT_EQ(GetMonitors().at(0).dpi, 144);
    for (const char* value : { "nonsense", "-5", "1e30", "" })
    {
        Shell(std::string("echo 'Xft.dpi: ") + value + "' | xrdb -merge -nocpp");
        EXPECT_EQ(GetMonitors().at(0).dpi, 96) << value;
    }
    Shell("echo 'Other: 1' | xrdb -load -nocpp");
}

TEST_F(MonitorTest, TellsMonitorsApart)
{
    Shell("xrandr --setmonitor left 600/200x1200/300+0+0 screen && xrandr --setmonitor right 1000/300x1200/300+600+0 "
          "none");
    const std::vector<Monitor> monitors = GetMonitors();
    ASSERT_EQ(monitors.size(), 2u);
    // The monitors may come in either order, so this is the index of the right one, and !right is
    // the other.
    const int right = monitors[1].name == "right";
    EXPECT_EQ(monitors[right].area, (Rect{ 600, 0, 1000, 1200 }));
    EXPECT_EQ(monitors[right].area, monitors[right].workarea);

    // The larger share decides: at x 500 the window has 100 pixels left of the edge at 600 and 200
    // right of it, at x 400 the reverse. At 2000,-500 it lies on neither monitor, and the nearer
    // one counts.
    const Id window = Open({ .frame = { 500, 100, 300, 100 }, .titled = true });
    EXPECT_EQ(GetMonitorOf(window), monitors[right].id);
    SetFrame(window, { 400, 100, 300, 100 });
    EXPECT_EQ(GetMonitorOf(window), monitors[!right].id);
    SetFrame(window, { 2000, -500, 300, 100 });
    EXPECT_EQ(GetMonitorOf(window), monitors[right].id);
    Shell("xrandr --delmonitor left && xrandr --delmonitor right");
    EXPECT_EQ(GetMonitors().size(), 1u);
}

TEST_F(MonitorTest, DISABLED_ChangesModeAndCrashes)
{
    EXPECT_TRUE(SetMode(GetMonitors().at(0).id, 800, 600));
    EXPECT_EQ(GetScreenSize(), (Point{ 800, 600 }));
    // SIGKILL leaves the process no chance to clean up. After a failure SIGTERM is raised instead,
    // so that the parent's check of the exit code fails.
    std::raise(HasFailure() ? SIGTERM : SIGKILL);
}

TEST_F(MonitorTest, AlwaysRestoresModes)
{
    const Id monitor = GetMonitors().at(0).id;
    const Point before = GetScreenSize();
    EXPECT_FALSE(TestMode(monitor, 800, 600));
    EXPECT_FALSE(SetMode(monitor, 800, 600));
    // The rate follows from the clock and the totals: 40 MHz / (1056 * 628) is about 60.3, listed
    // as 60.
    Shell("xrandr --newmode small 40 800 840 968 1056 600 601 605 628 && xrandr --addmode screen small");
    const std::vector<MonitorMode> modes = GetMonitors().at(0).modes;
    EXPECT_NE(std::find(modes.begin(), modes.end(), MonitorMode{ 800, 600, 60 }), modes.end());

    EXPECT_TRUE(SetMode(monitor, 800, 600));
    EXPECT_EQ(GetScreenSize(), (Point{ 800, 600 }));
    RestoreModes();
    EXPECT_EQ(GetScreenSize(), before);

    EXPECT_EQ(Companion(Companion::Run("ChangesModeAndCrashes")).Wait(), 128 + SIGKILL);
    // The killed copy cannot restore the mode itself, so this may happen a little after its end.
    EXPECT_TRUE(Until([&] { return GetScreenSize() == before; }));
    Shell("xrandr --delmode screen small && xrandr --rmmode small");
}
