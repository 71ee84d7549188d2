/*
 * Checks that a Lua script can create, question and close windows as C++ code does. The first
 * script leaves its window and a table of clicks in global variables, C++ then sends input and
 * handles the events, and the second script looks at the result. At the end the script lets go of
 * the window, which has to live on until it is closed.
 */
#include "Tests/Window/Fixture.h"

#include "Scripting/VirtualMachine.h"

using namespace Corvane;

namespace
{

class WindowScriptTest : public WindowTest
{
};

}

TEST_F(WindowScriptTest, BuildsAWindowHandlesAClickAndClosesIt)
{
    // The variables are global on purpose, since the next script is a separate chunk and could not
    // see local ones.
    ASSERT_TRUE(ExecuteString(R"(
        display = GetDisplays()[1]
        assert(display.scale == 1 and display.size.x == display:GetSize().x and #display.graphicsmodes > 0)
        window = CreateWindow("Caf\u{e9}", 100, 100, 300, 200, display, WINDOW_TITLEBAR)
        assert(window.text == "Caf\u{e9}" and window:GetText() == window.text)
        assert(window.size == iVec2(300, 200) and window.position == iVec2(100, 100) and window.display == display)
        clicks = {}
        ListenEvent(EVENT_MOUSEDOWN, window, function(event) table.insert(clicks, event.position) end)
    )"));
    Input::Click(X + 30, Y + 40);
    // Stays down until the second script has run, because that script expects KeyDown(KEY_A) to be
    // true.
    Input::KeyDown(KEY_A);
    Events();
    // Window(x) acts as a cast and gives nil for a display or nil. Fractions are cut off, so 500.7
    // asks the same as 500, and writing to size is an error that pcall catches.
    EXPECT_TRUE(ExecuteString(R"(
        assert(#clicks == 1 and clicks[1] == iVec2(30, 40))
        assert(window:KeyDown(KEY_A) and window:KeyHit(KEY_A) and not window:KeyHit(KEY_A))
        assert(window:MouseHit(MOUSE_LEFT) and ActiveWindow() == window)
        window:SetShape(iVec2(0, 0), iVec2(80, 30)) assert(window:ClientSize() == iVec2(80, 30))
        window:SetShape(0, 0, 90, 30) assert(window:GetSize().x == 90)
        window:SetMinSize(10, 10) window:SetMinSize(iVec2(20, 20))
        window:SetCursor(CURSOR_HAND)
        assert(window:GetMouseAxis(500.7) == window:GetMouseAxis(500) and window:GetPosition(true) == iVec2(0, 0))
        window.text = "x" assert(window:GetText() == "x")
        window.tag = 5 assert(window.tag == 5)

        local popup = CreateWindow("", 5, 5, 20, 20, window, WINDOW_HIDDEN)
        assert(popup.parent == window and Window(popup) == popup and Window(display) == nil and Window(nil) == nil)
        assert(CreateWindow("", 5, 5, 20, 20, nil))
        assert(window:GetHandle() == window:GetHandle() and window:GetHandle() ~= HWND())
        assert(type(HWND) == "table" and HWND.new() == HWND())
        assert(not pcall(function() window.size = iVec2(1, 1) end))
        assert(#GetGamePads() == 0 and GAMEPADBUTTON_A == 524 and GAMEPADAXIS_LSTICK == 11)
        assert(KEY_ESCAPE == 27 and KEY_SUBTRACT == 189 and KEY_D9 == 57 and KEY_F12 == 123 and CURSOR_CUSTOM == 13)
        assert(WINDOW_CLIENTCOORDS == 32768)

        popup, window, clicks = nil, nil, nil
        collectgarbage()
    )"));
    Input::KeyUp(KEY_A);
    Events();
    // The window now covers 0,0 to 89,29. No variable holds it any more, but its listener keeps it
    // through the garbage collection.
    ASSERT_TRUE(GetWindowAtPoint(5, 5)) << "a function listens to it";
    // Closing ends that hold, so the next collection can free the window.
    GetWindowAtPoint(5, 5)->Close();
    EXPECT_TRUE(ExecuteString("collectgarbage()"));
    EXPECT_EQ(GetWindowAtPoint(5, 5), nullptr);
}
