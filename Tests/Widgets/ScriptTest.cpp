/*
 * Drives windows, interfaces and widgets from Lua and checks that scripts can create and repaint
 * them, and that the garbage collector frees them neither too early nor too late. The fixture
 * publishes the window, a new interface and its background as Lua globals, which the scripts of
 * the tests build on. The lifetime tests leave objects reachable only through listeners, widget
 * fields or a shown window, then handle events and collect in turns. What is left shows in weak
 * tables, finalizers and GetWindowAtPoint(). Events are drained before a collection because a
 * queued event can still refer to its source.
 */
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "Tests/Widgets/WidgetTest.h"

#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace Corvane;

namespace
{

class WidgetScriptTest : public WidgetTest
{
protected:
    void SetUp() override
    {
        WidgetTest::SetUp();
        // The base class goes first because ActiveWindow() needs a window to find. A failed ASSERT
        // ends the test here, before its scripts run into nil globals.
        ASSERT_TRUE(ExecuteString("window = ActiveWindow() gui = CreateInterface(window) root = gui.background"));
    }

    void TearDown() override
    {
        // The globals are cleared and collected before the base class tears down, so that Lua does
        // not hold on to widgets beyond that point.
        EXPECT_TRUE(ExecuteString("window, gui, root = nil collectgarbage()"));
        WidgetTest::TearDown();
    }
};

}

TEST_F(WidgetScriptTest, MakesEveryKind)
{
    // Create functions and class tables are looked up in _G by name, so a missing binding fails
    // with the kind as its message. Without a style argument a TextField gets 24 and the other
    // kinds in the list 0. List items count from 1: the second AddItem() returns 2 and its true
    // selects it, and SelectItem(3) leaves that selection alone because there is no third item.
    // CreateMenu() answers an unsuitable parent with nil, where other widgets raise an error.
    EXPECT_TRUE(ExecuteString(R"(
        local kinds = { "ComboBox", "ListBox", "Panel", "ProgressBar", "Tabber", "TextField", "TextArea", "TreeView",
            "Slider" }
        for _, kind in ipairs(kinds) do
            local create = _G["Create" .. kind]
            local plain, styled = create(1, 2, 60, 50, root), create(1, 2, 60, 50, root, 1)
            assert(plain.size == iVec2(60, 50) and plain:GetParent() == root and Widget(plain) == plain, kind)
            assert(plain.style == (kind == "TextField" and 24 or 0) and styled.style == 1, kind)
            assert(_G[kind == "Tabber" and "Tabberlass" or kind .. "Class"], kind)
        end
        local button = CreateButton("OK", 0, 0, 80, 30, root, BUTTON_OK)
        assert(button.text == "OK" and button.style == 8 and CreateLabel("x", 0, 0, 9, 9, root).style == 0)

        local bar = CreateMenu("", root)
        local file = CreateMenu("File", bar)
        assert(file:GetParent() == bar and bar.size.x == root.size.x and #bar.kids == 1)
        assert(CreateMenu("x", nil) == nil and CreateMenu("x", window) == nil)

        local list = CreateListBox(0, 0, 80, 80, root)
        assert(list:AddItem("a") == 1 and list:AddItem("b", true) == 2 and list:GetSelectedItem() == 2)
        list:SelectItem(3) assert(list:GetSelectedItem() == 2)
        assert(SLIDER_SCROLLBAR == 1 and SLIDER_STEPPER == 2 and SLIDER_VERTICAL == 4 and TEXTFIELD_PASSWORD == 64)
    )"));
}

TEST_F(WidgetScriptTest, AsksForAParent)
{
    // A window is refused just like nil: widgets go below another widget, such as the background
    // of an interface.
    for (const std::string call : { "CreateButton('OK', 0, 0, 80, 30, nil)", "CreateLabel('x', 0, 0, 9, 9, window)",
                                    "CreateComboBox(0, 0, 9, 9, nil)", "CreateSlider(0, 0, 9, 9, nil, 1)" })
    {
        // A new log for each call keeps the message of an earlier one from satisfying the check.
        PrintLog printed;
        // Defining the function apart from calling it separates a mistake in the test's own code,
        // which fails here, from the error that the call is meant to raise.
        ASSERT_TRUE(ExecuteString("function create() return " + call + " end"));
        std::vector<LuaObject> results;
        EXPECT_FALSE(CallGlobal(u"create", {}, results)) << call;
        EXPECT_THAT(printed.GetLines(), testing::Contains("Parent must not be NULL")) << call;
    }
}

TEST_F(WidgetScriptTest, DrawsAgainAfterTheBlocksWereTaken)
{
    // Emptying blocks from the script takes away what each widget had prepared for drawing.
    // Painting the root has to make its kids fill them again.
    ASSERT_TRUE(ExecuteString(R"(
        local widgets = { CreateButton("a", 0, 0, 60, 50, root), CreateLabel("a", 0, 0, 60, 50, root) }
        for _, kind in ipairs { "ComboBox", "Panel", "ProgressBar", "TextField", "Slider" } do
            table.insert(widgets, _G["Create" .. kind](0, 0, 60, 50, root))
        end
        for _, widget in ipairs(widgets) do widget.blocks = {} end
        root:Paint()
    )"));
    // The blocks are counted only after the pending events have been handled.
    Settle();
    EXPECT_TRUE(ExecuteString("for _, widget in ipairs(root.kids) do assert(#widget.blocks > 0) end"));
}

/// Only its button's function knows it.
TEST_F(WidgetScriptTest, ADialogStaysUntilItIsHidden)
{
    // Inside the dialogs below, which cover 600 to 800 across and 100 to 200 down.
    constexpr int x = 650, y = 150;
    // After Ask() returns, window, gui and log live on only as upvalues of the listener. The weak
    // keys of dialogs show whether the window is still there without keeping it, and the finalizer
    // of log sets ended once the closure itself is gone. Three collections before the click must
    // change neither.
    ASSERT_TRUE(ExecuteString(R"(
        function Ask(answer)
            local window = CreateWindow("", 600, 100, 200, 100, GetDisplays()[1], WINDOW_TITLEBAR)
            local gui = CreateInterface(window)
            local button = CreateButton("OK", 0, 0, 200, 100, gui.background)
            local log = setmetatable({}, { __gc = function() ended = true end })
            ListenEvent(EVENT_WIDGETACTION, button, function() answer(gui, log) window:SetHidden(true) end)
            dialogs = setmetatable({ [window] = true }, { __mode = "k" })
        end
        function Collect() while PeekEvent() do WaitEvent() end collectgarbage() end
        Ask(function() answered = true end)
        for i = 1, 3 do Collect() assert(next(dialogs) and not ended) end)"));
    ASSERT_TRUE(GetWindowAtPoint(x, y));
    Input::Click(x, y);
    // The click arrives as an event, so the assertion is repeated until the listener has run.
    EXPECT_TRUE(WaitFor([] { return bool(ExecuteString("assert(answered)")); }));
    // Lua takes a finalized object out of weak keys only in the cycle after its finalizer ran, so
    // a single collection could still find the window in dialogs.
    EXPECT_TRUE(ExecuteString("Collect() collectgarbage() assert(not next(dialogs) and ended)"));

    // Nor does anything have to know a window that only tells something.
    ASSERT_TRUE(ExecuteString(R"(
        (function()
            local window = CreateWindow("", 600, 100, 200, 100, GetDisplays()[1], WINDOW_TITLEBAR)
            local gui = CreateInterface(window)
            local button = CreateButton("OK", 0, 0, 200, 100, gui.background)
            ListenEvent(EVENT_WIDGETACTION, button, function() pressed = true end)
        end)()
        for i = 1, 300000 do local waste = { i } end -- the collector comes by itself
        for i = 1, 3 do Collect() end)"));
    ASSERT_TRUE(GetWindowAtPoint(x, y));
    Input::Click(x, y);
    EXPECT_TRUE(WaitFor([] { return bool(ExecuteString("assert(pressed)")); }));
    GetWindowAtPoint(x, y)->Close();
    EXPECT_TRUE(ExecuteString("Collect()"));
    EXPECT_FALSE(GetWindowAtPoint(x, y));

    // The interface of a window that somebody holds is garbage like any other, also after an event named that window.
    const auto count = [this]
    { return std::ranges::count_if(window->interfaces, [](const auto& gui) { return !gui.expired(); }); };
    // The fixture's own interface is alive already, so the count is compared with this one and not
    // with zero.
    const auto before = count();
    // The page, its button and the listener refer to each other in a circle. Nothing outside holds
    // them once the function returns, although the window itself stays in a global.
    EXPECT_TRUE(ExecuteString(R"(
        (function()
            local page = { gui = CreateInterface(window) }
            page.button = CreateButton("Next", 0, 0, 80, 30, page.gui.background)
            ListenEvent(EVENT_WIDGETACTION, page.button, function() page.gui = nil end)
            assert(Event(5000, window).source == window)
        end)()
        Collect())"));
    EXPECT_EQ(count(), before);
}

/// Scripts may leave what `CreateInterface` gives to the window.
TEST_F(WidgetScriptTest, WhatAWindowShowsStays)
{
    // The button refers back to its panel and to the window, so a kept widget would show up as a
    // kept window too. The weak values of the returned table let page[1] turn nil as soon as the
    // panel is collected.
    ASSERT_TRUE(ExecuteString(R"(
        function Collect() while PeekEvent() do WaitEvent() end collectgarbage() end
        function Open(style)
            dialog = CreateWindow("", 600, 100, 200, 100, GetDisplays()[1], style or WINDOW_TITLEBAR)
        end
        function Fill() -- gives a table that holds the widgets while they are there
            local panel = CreateInterface(dialog).background
            panel.button = CreateButton("OK", 0, 0, 99, 30, panel)
            panel.button.panel, panel.button.window = panel, dialog
            return setmetatable({ panel }, { __mode = "v" })
        end)"));
    // Needs a window at that point, as the result is used without a check.
    LuaGlobal(GetLuaState(), "AskToClose", [] { GetWindowAtPoint(650, 150)->Close(); });
    struct Case
    {
        const char* code;
        // Whether page[1] must still be there after three collections.
        bool stays;
    };
    // A shown window keeps its latest interface as long as a script can reach the window. In
    // "Open() page = Fill() dialog = nil" only the widgets' own fields still lead to the window,
    // and such a circle does not count, so page[1] goes. With the component in tool the window
    // stays reachable after dialog = nil, and so does the page.
    for (const auto& [code, stays] : {
             Case{ "Open() page = Fill()", true },
             Case{ "Open() page = Fill() Collect() dialog:SetHidden(true) dialog:SetHidden(false)", true },
             Case{ "Open(WINDOW_HIDDEN) page = Fill() dialog:SetHidden(false)", true },
             Case{ "Open() page = Fill() Collect() Fill()", false }, // another one has replaced it
             Case{ "Open() Fill() Collect() page = Fill()", true },
             Case{ "Open() Fill() page = Fill()", true },
             Case{ "Open() page = Fill() Collect() other = CreateInterface(dialog)", false },
             Case{ "Open() other = CreateInterface(dialog) page = Fill()", false },
             Case{ "Open() other = CreateInterface(dialog) Fill() Collect() "
                   "other.background.self = other.background "
                   "page = setmetatable({ other.background }, { __mode = 'v' }) other = nil",
                   true },
             Case{ "Open() page = Fill() dialog = nil", false },
             // While somebody knows the window, it may show them again.
             Case{ "Open() page = Fill() Collect() dialog:SetHidden(true)", true },
             Case{ "Open() page = Fill() framebuffer = CreateFramebuffer(dialog)", true },
             Case{ "Open() page = Fill() Collect() AskToClose()", true },
             Case{ "Open() page = Fill() Collect() dialog:SetHidden(true) Fill()", false },
             Case{ "Open() page = Fill() tool = CreatePivot(nil):AddComponent({ window = dialog, name = 'Tool' }) "
                   "Collect() dialog:SetHidden(true) dialog = nil",
                   true },
         })
    {
        EXPECT_TRUE(ExecuteString(code));
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(ExecuteString("Collect() isthere = page[1] ~= nil"));
        EXPECT_EQ(GetLuaGlobal<bool>("isthere"), stays) << code;
        // Letting go of the last references must free the page in every case, including those
        // where it had to stay. The next case then starts without leftovers.
        EXPECT_TRUE(ExecuteString("dialog, other, framebuffer, tool = nil Collect() assert(not page[1])")) << code;
        EXPECT_FALSE(GetWindowAtPoint(650, 150)) << code;
    }

    // The user closes the window, and the script asks whether it should.
    ASSERT_TRUE(ExecuteString("Open() page = Fill()"));
    GetWindowAtPoint(650, 150)->Close();
    // Closed() reports a request once and resets it, hence true and then false. The request alone
    // neither closes the window nor drops its widgets.
    EXPECT_TRUE(ExecuteString("assert(dialog:Closed() and not dialog:Closed()) Collect() Collect() assert(page[1]) "
                              "dialog = nil"));

    // What only its own button knows is done with then, and goes without such a call.
    for (const std::string close : { "window:SetHidden(true)", "AskToClose()" })
        EXPECT_TRUE(ExecuteString(R"(
            local windows = setmetatable({}, { __mode = "v" })
            ;(function()
                Open()
                local window, button = dialog, CreateButton("OK", 0, 0, 99, 30, CreateInterface(dialog).background)
                ListenEvent(EVENT_WIDGETACTION, button, function() window:SetHidden(true) end)
                windows[1], dialog = window, nil
                )" + close + R"(
            end)()
            local start = Millisecs()
            while windows[1] and Millisecs() - start < 10000 do local waste = {} end -- the collector comes by itself
            assert(not windows[1]))"))
            << close;
}

TEST_F(WidgetScriptTest, ADialogStaysWhenAListenerRefusesToCloseIt)
{
    constexpr int x = 650, y = 150;
    // The listener returns false on the first request and true on the second, as asked > 1 says.
    // No variable keeps the window, so it must survive both the collection and the refusal by
    // itself.
    ASSERT_TRUE(ExecuteString(R"(
        (function()
            local window = CreateWindow("", 600, 100, 200, 100, GetDisplays()[1], WINDOW_TITLEBAR)
            ListenEvent(EVENT_WINDOWCLOSE, window, function() asked = (asked or 0) + 1 return asked > 1 end)
        end)()
        function Collect() while PeekEvent() do WaitEvent() end collectgarbage() end
        Collect())"));
    for (const int times : { 1, 2 })
    {
        // In the second round this is the proof that the refused window is still open.
        ASSERT_TRUE(GetWindowAtPoint(x, y)) << times;
        Input::Close(GetWindowAtPoint(x, y)->GetHandle());
        const std::string check = "Collect() collectgarbage() assert(asked == " + std::to_string(times) + ")";
        // Running the check also handles the waiting events, so each attempt gives the request
        // another chance to arrive.
        EXPECT_TRUE(WaitFor([&] { return bool(RunLua(check)); }));
    }
    EXPECT_FALSE(GetWindowAtPoint(x, y));
}

TEST_F(WidgetScriptTest, AWindowWhoseMenuWasOpenIsFreed)
{
    // The window has no title bar, so its menu lies right at the top. The point 20 below is
    // covered by the menu's list while that is open.
    constexpr int x = 610, y = 110, below = 130;
    ASSERT_TRUE(ExecuteString(R"(
        windows = setmetatable({}, { __mode = "k" })
        ;(function()
            local window = CreateWindow("", 600, 100, 300, 200, GetDisplays()[1], 0)
            local gui = CreateInterface(window)
            local file = CreateMenu("File", CreateMenu("", gui.background))
            ListenEvent(EVENT_WIDGETACTION, CreateMenu("Close", file), function() gui = nil end)
            windows[window] = true
        end)())"));
    Settle();
    // Comparing handles tells the list from the window: with the list open, another window is
    // found at the same point.
    const uint64_t window = GetWindowAtPoint(x, below)->GetHandle();
    const auto isinfront = [&] { return GetWindowAtPoint(x, below)->GetHandle() == window; };
    Input::Click(x, y);
    ASSERT_TRUE(WaitFor([&] { return !isinfront(); })) << "the list of the menu";
    // Still inside the window, which reaches to 900 and 300, but away from the list, so this click
    // closes it.
    Input::Click(850, 250);
    ASSERT_TRUE(WaitFor(isinfront));
    // Opening the menu must leave no reference behind: once hidden, the window has to vanish from
    // the weak keys.
    EXPECT_TRUE(ExecuteString(R"(
        next(windows):SetHidden(true)
        for i = 1, 3 do while PeekEvent() do WaitEvent() end collectgarbage() end
        assert(not next(windows)))"));
}
