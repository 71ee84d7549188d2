/*
 * Checks how the client starts, shows its window and ends, partly inside this process through
 * Start() and partly as a process of its own through StartProcess(). A separate client is reached
 * from outside: its window is found by title, closed with an X11 message and judged by its exit
 * code. The tests of sizes change the display's Xft.dpi and its monitors, which outlive the
 * client, and therefore put them back to 96 and the plain screen. Scale is dpi divided by 96, and
 * the expected numbers assume a screen of 1600 by 1200.
 */
#include "Tests/Client/ClientFixture.h"

#include "Client/InstallPanel.h"
#include "Client/LinkPage.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Window.h"
#include "Platform/WindowSystem.h"

#include <nlohmann/json.hpp>

#include <X11/Xlib.h>

#include <cstdlib>
#include <ctime>

using namespace Corvane;
using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

/// Asks a window to close, as its frame's button does.
void AskToClose(Platform::Id window)
{
    ::Display* display = XOpenDisplay(nullptr);
    XEvent event{};
    event.xclient = { ClientMessage, 0, True, display, window, XInternAtom(display, "WM_PROTOCOLS", False), 32, {} };
    // This asks the client to close its window by itself, so it can still save its settings and
    // return an exit code. Killing its connection would allow neither. Format 32 means that the
    // data is read from the longs in data.l.
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(display, "WM_DELETE_WINDOW", False));
    // With an empty event mask the server delivers the event to the client that created the
    // window, whatever events that client has selected.
    XSendEvent(display, window, False, NoEventMask, &event);
    // Closing also flushes the buffered request, so no XFlush() is needed before.
    XCloseDisplay(display);
}

}

class StartTest : public ClientTest
{
protected:
    /// The window of a client in another process, once it is there.
    static Platform::Id FindClient()
    {
        // Declared outside the lambda, so that the list of the last poll is still there for the
        // return. If no visible window turns up in time, the result is 0.
        std::vector<Platform::Id> windows;
        const auto isopen = [&]
        {
            windows = Platform::FindWindows(WString(ClientTitle));
            return !windows.empty() && Platform::IsVisible(windows.front());
        };
        return Await(isopen) ? windows.front() : 0;
    }

    static void ExpectTilesInside()
    {
        const iVec2 area = MainWindow->ClientSize();
        for (const auto& tile : Pages.community->tiles)
        {
            // Right and lower edges are compared with the window's client area, which is where
            // content that is too large would run out.
            const iVec2 end = tile.panel->GetPosition(true) + tile.panel->GetSize();
            EXPECT_TRUE(end.x <= area.x && end.y <= area.y) << end.x << " " << end.y;
        }
    }
};

TEST_F(StartTest, OnlySupportedVersionsGoOn)
{
    // The client goes on unless clientVersions is a list without its version. The first two rows
    // show that "25" is the entry that counts, and the number 25 does not stand for it. A reply of
    // another shape, or no JSON at all, blocks nobody.
    const struct
    {
        const char* reply;
        bool supported;
        const char* channel;
    } cases[] = {
        { R"({"appInfo": {"defaultChannel": "Beta", "clientVersions": ["24", "25"]}})", true, "Beta" },
        { R"({"appInfo": {"defaultChannel": 5, "clientVersions": ["24"]}})", false, "" },
        { R"({"appInfo": {"clientVersions": []}})", false, "" },
        { R"({"appInfo": {"clientVersions": [25]}})", false, "" },
        { R"({"appInfo": {"clientVersions": "24"}})", true, "" },
        { R"({"appInfo": ["24"]})", true, "" },
        { R"(<html>)", true, "" },
    };
    for (const auto& one : cases)
    {
        SCOPED_TRACE(one.reply);
        // This global keeps its value across Stop(), so "Beta" from the first row would otherwise
        // show up in the others.
        DefaultChannel.clear();
        service->Edit([&](ServiceContent& content) { content.appinfo = one.reply; });
        // No value means that the client goes on; a value is the exit code to end with, here 0
        // after one box.
        EXPECT_EQ(StartClient(), one.supported ? std::nullopt : std::optional(0));
        EXPECT_EQ(DefaultChannel, one.channel);
        EXPECT_THAT(TakeBoxes(), testing::SizeIs(one.supported ? 0 : 1));
        Stop();
    }
}

TEST_F(StartTest, SilentServiceDoesNotHoldTheWindow)
{
    ReplyPatience = 20;
    DefaultChannel.clear();
    // The reply is held for PATIENCE while the start waits just 20 for it, so an empty channel
    // means that Start() returned before the reply came.
    service->Edit([](ServiceContent& content) { content.faults["appinfo"] = { .delay = PATIENCE }; });
    Start();
    EXPECT_EQ(DefaultChannel, "") << "it has waited for the reply";
}

TEST_F(StartTest, AnAnswerThatComesLateCounts)
{
    ReplyPatience = 20;
    service->Edit(
        [](ServiceContent& content)
        {
            content.appinfo = R"({"appInfo": {"defaultChannel": "Beta", "clientVersions": ["24"]}})";
            content.faults["appinfo"] = { .delay = 500 };
        });
    Start();
    std::optional<int> code;
    // The start is over long before the reply, which is held for 500. UpdateClient() picks it up
    // later and gives an exit code, since ["24"] does not support this client.
    EXPECT_TRUE(Await([&] { return (code = UpdateClient()).has_value(); }));
    EXPECT_EQ(code, 0);
    EXPECT_EQ(DefaultChannel, "Beta");
    EXPECT_THAT(TakeBoxes(), testing::SizeIs(1));
}

TEST(Client, ReadsTimes)
{
    const char text[] = "2026-02-03 04:05 Z";
    std::tm time{};
    // "2026-02-03 04:05" has 16 characters, so the result points at the rest, " Z". In std::tm
    // years count from 1900 and months from 0, hence 126 and 1. Text that does not fit gives a
    // null pointer.
    EXPECT_EQ(ParseTime(text, "%Y-%m-%d %H:%M", time), text + 16);
    EXPECT_EQ(std::tuple(time.tm_year, time.tm_mon, time.tm_mday, time.tm_hour, time.tm_min),
              std::tuple(126, 1, 3, 4, 5));
    EXPECT_EQ(ParseTime("yesterday", "%Y", time), nullptr);
}

TEST_F(StartTest, OneWindowForEachScreen)
{
    const auto first = StartProcess();
    const Platform::Id window = FindClient();
    ASSERT_TRUE(window);
    const auto cover = CreateWindow(u"Cover", 0, 0, 1600, 1200, GetDisplays()[0], 0);
    const auto iscovered = [&]
    {
        cover->Activate(); // the client may do the same when it has just opened
        Platform::PumpAll();
        // GetWindowAt() gives 0 where a window of another process lies in front, so a value other
        // than 0 at the middle of the screen means that the cover hides the client.
        return Platform::GetWindowAt({ 800, 600 }) != 0 && ActiveWindow() == cover;
    };
    ASSERT_TRUE(Await(iscovered));

    // The second process brings the first one's window forward and ends with 1. The place in front
    // is checked without waiting, so it has to be done by then.
    EXPECT_EQ(StartProcess()->Wait(PATIENCE), 1);
    EXPECT_EQ(Platform::GetWindowAt({ 800, 600 }), 0u); // the client lies in front
    // The loss of focus reaches this process as an event, which has to be pumped before
    // ActiveWindow() can tell.
    EXPECT_TRUE(Await([&] { return Platform::PumpAll(), ActiveWindow() != cover; }));
    EXPECT_TRUE(first->IsRunning());

    AskToClose(window);
    EXPECT_EQ(first->Wait(PATIENCE), 0);
    EXPECT_EQ(FileType(GetProductFolder() + u"/clientsettings.json"), 1);
}

TEST_F(StartTest, WindowsOfOtherProgramsMayHaveItsTitle)
{
    // Runs the program from a copy named Files: a window with the client's title, but from another
    // executable. Because of exec the copy replaces the shell, so IsRunning() speaks of the copy
    // itself.
    const auto other = StartProcess({ "sh", "-c", "cp \"$0\" Files && exec ./Files client" });
    ASSERT_TRUE(FindClient());
    Start();
    EXPECT_TRUE(other->IsRunning());
}

TEST_F(StartTest, WindowClosesAlsoWhenTheSiteIsRefused)
{
    const auto client = StartProcess({ "CORVANE_SITE=http://192.0.2.1" }); // no address for a token
    AskToClose(FindClient());
    EXPECT_EQ(client->Wait(PATIENCE), 0);
}

TEST_F(StartTest, IdleClientRests)
{
    Start();
    ASSERT_TRUE(SignIn());
    const auto rests = []
    {
        // clock() adds up the processor time of all threads. In a second of waiting less than a
        // tenth may be used, and Until() repeats the measurement until one second is quiet enough.
        const clock_t before = clock(); // of the processor
        Wait(1000);
        return clock() - before < CLOCKS_PER_SEC / 10;
    };
    EXPECT_TRUE(Until(rests)) << "also once the start's work is done";
}

TEST_F(StartTest, WithoutAScreenItSaysSo)
{
    EXPECT_EQ(StartProcess({ "DISPLAY=" })->Wait(PATIENCE), 255);
}

TEST_F(StartTest, WindowIsAsLargeAsTheScreenWantsIt)
{
    Start();
    EXPECT_EQ(MainWindow->GetSize(), iVec2(960, 600));
    EXPECT_EQ(MainWindow->GetMinSize(), iVec2(960, 600));
    Stop();
    ASSERT_EQ(std::system("echo 'Xft.dpi: 144' | xrdb -merge -nocpp"), 0);
    Start();
    // 144 dpi is scale 1.5, so 960x600 becomes 1440x900, centred at ((1600-1440)/2, (1200-900)/2)
    // = (80, 150). The least size fits 720x450 times the scale, but not below 960x600: 1080x675
    // here. The side panel takes 260 * 1.5 = 390.
    EXPECT_EQ(MainWindow->GetSize(), iVec2(1440, 900));
    EXPECT_EQ(MainWindow->GetMinSize(), iVec2(1080, 675));
    EXPECT_EQ(MainWindow->GetPosition(), iVec2(80, 150));
    EXPECT_EQ(ContentPanel->GetSize(), MainWindow->ClientSize() - iVec2(390, 0));
    Stop();
    ASSERT_EQ(std::system("echo 'Xft.dpi: 240' | xrdb -merge -nocpp"), 0);
    Start();
    // At scale 2.5 the window would be 2400x1500, and its least width 720 * 2.5 = 1800. Both are
    // cut to the screen, while the least height of 450 * 2.5 = 1125 still fits.
    EXPECT_EQ(MainWindow->GetSize(), iVec2(1600, 1200)) << "no larger than the screen";
    EXPECT_EQ(MainWindow->GetMinSize(), iVec2(1600, 1125));
    EXPECT_EQ(MainWindow->GetPosition(), iVec2(0));
    std::system("echo 'Xft.dpi: 96' | xrdb -merge -nocpp");
    ASSERT_TRUE(Until([] { return MainWindow->GetSize() == iVec2(960, 600); })); // it follows
    EXPECT_EQ(MainWindow->GetMinSize(), iVec2(960, 600));
    EXPECT_EQ(ContentPanel->GetSize(), MainWindow->ClientSize() - iVec2(260, 0));

    MainWindow->SetShape(640, 600, 960, 600); // in the lower right corner
    std::system("echo 'Xft.dpi: 144' | xrdb -merge -nocpp");
    // Growing from the corner would push the window off the screen, so it moves to 1600-1440 = 160
    // and 1200-900 = 300.
    ASSERT_TRUE(Until([] { return MainWindow->GetSize() == iVec2(1440, 900); }));
    EXPECT_EQ(MainWindow->GetMinSize(), iVec2(1080, 675));
    EXPECT_EQ(MainWindow->GetPosition(), iVec2(160, 300));
    std::system("echo 'Xft.dpi: 240' | xrdb -merge -nocpp");
    ASSERT_TRUE(Until([] { return MainWindow->GetSize() == iVec2(1600, 1200); }));
    EXPECT_EQ(MainWindow->GetPosition(), iVec2(0));

    MainWindow->Maximize();
    std::system("echo 'Xft.dpi: 96' | xrdb -merge -nocpp");
    // A maximized window keeps its size, so the least size is what tells that the new scale has
    // arrived.
    ASSERT_TRUE(Until([] { return MainWindow->GetMinSize() == iVec2(960, 600); }));
    EXPECT_TRUE(MainWindow->Maximized() && MainWindow->GetSize() == iVec2(1600, 1200));
}

TEST_F(StartTest, ASmallScreenShowsEverything)
{
    // Defines a logical monitor of 800x600 pixels; the numbers after the slashes are millimetres.
    // It is smaller than the least size of 960x600, which has to give way.
    ASSERT_EQ(std::system("xrandr --setmonitor small 800/200x600/150+0+0 screen"), 0);
    Start();
    EXPECT_TRUE(SignIn());
    EXPECT_EQ(MainWindow->GetSize(), iVec2(800, 600));
    EXPECT_EQ(MainWindow->GetPosition(), iVec2(0));
    const char* const names[] = { "updates", "community", "learn", "settings" };
    for (int i = 0; i < 4; ++i)
    {
        Click(Pages.side->entries[i]);
        Screenshot(std::string("client-") + names[i] + "-800");
    }
    ExpectTilesInside();
    std::system("xrandr --delmonitor small");
    Stop();

    std::system("xrandr --setmonitor small 960/200x600/150+0+0 screen"); // as large as the window at scale 1
    std::system("echo 'Xft.dpi: 120' | xrdb -merge -nocpp");
    Start();
    EXPECT_TRUE(SignIn());
    ExpectTilesInside();
    std::system("echo 'Xft.dpi: 96' | xrdb -merge -nocpp");
    std::system("xrandr --delmonitor small");
}

TEST_F(StartTest, ASmallWindowShowsEverythingAtEachScale)
{
    std::system("echo 'Xft.dpi: 144' | xrdb -merge -nocpp");
    Start();
    EXPECT_TRUE(SignIn());
    // The least size at scale 1.5 is 1080x675, which is 720x450 in unscaled units and so less room
    // than the 960x600 of scale 1.
    MainWindow->SetShape(iVec2(0), MainWindow->GetMinSize());
    Settle();
    ExpectTilesInside();

    MainWindow->SetShape(0, 0, 1600, 1200); // it keeps that size when the scale changes
    Settle();
    std::system("echo 'Xft.dpi: 240' | xrdb -merge -nocpp");
    // The size does not change, so the scale is awaited instead. 2.5 is exact in a float, so
    // comparing with == is fine.
    EXPECT_TRUE(Until([] { return ContentPanel->GetInterface()->GetScale() == 2.5f; }));
    Settle();
    EXPECT_EQ(MainWindow->GetSize(), iVec2(1600, 1200));
    ExpectTilesInside();
    const auto& button = Pages.install->installbutton;
    // Equal margins mean x = page - x - width, so 2x + width is the page's width; 1 is left for
    // rounding.
    EXPECT_NEAR(button->position.x * 2 + button->size.x, Pages.install->page->size.x, 1);
    std::system("echo 'Xft.dpi: 96' | xrdb -merge -nocpp");
}
