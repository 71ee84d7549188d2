/*
 * Runs Lua scripts against a window to check what the GUI offers to scripts: methods, properties,
 * constants and error texts. The fixture puts the window, its interface and the root widget into
 * Lua globals, the tests build widgets below that root, and a failed assert makes ExecuteString
 * return false. The table kept lists the globals to drop at the end, so a test that makes more of
 * them has to enter their names there.
 */
#include "Tests/GUI/Fixture.h"

#include "Scripting/VirtualMachine.h"

using namespace Corvane;

namespace
{

class GuiScriptTest : public GuiTest
{
protected:
    void TearDown() override
    {
        // Clears and collects before the base class tears down, so that these globals no longer
        // hold on to widgets or the window by then.
        EXPECT_TRUE(ExecuteString("for name in pairs(kept) do _G[name] = nil end collectgarbage()"));
        GuiTest::TearDown();
    }

    void SetUp() override
    {
        GuiTest::SetUp();
        // A fatal failure here keeps the test body from running. The last argument of find turns
        // patterns off, so fails looks for the text literally.
        ASSERT_TRUE(ExecuteString(R"(
            kept = { window = 1, gui = 1, root = 1 }
            window = ActiveWindow()
            gui = CreateInterface(window)
            root = gui.background
            function fails(text, f, ...)
                local fine, message = pcall(f, ...)
                assert(not fine and tostring(message):find(text, 1, true), tostring(message))
            end
        )"));
    }
};

}

TEST_F(GuiScriptTest, ReachesTheGuiRoot)
{
    EXPECT_TRUE(ExecuteString(R"(
        assert(gui:GetWindow() == window and gui.window == window and gui.font == nil and gui:GetScale() == 1)
        assert(Interface(gui) == gui and Interface(window) == nil and Interface(nil) == nil and Interface() ~= nil)
        assert(root:GetParent() == nil and root:GetInterface() == gui and gui:GetWidgetAtPoint(5, 5) == root)
        local label = CreateLabel("text", 0, 0, 50, 20, root)
        gui:SetFocus(label) gui:SetFocus() gui:SetFocus(nil)
        gui:ProcessEvent(EVENT_KEYUP) gui:ProcessEvent(EVENT_KEYDOWN, window, 5)
        gui:ProcessEvent(EVENT_MOUSEMOVE, window, 0, 9, 9)
        gui:SetScale(2) assert(label.size == iVec2(100, 40)) gui:SetScale(1)
        assert(not gui:LoadColorScheme("missing.json"))
        local block = WidgetBlock()
        assert(block.hidden and block.color == Vec4(1, 1, 1, 1))
        block.text = "\u{e9}" assert(block.text == "\u{e9}")
    )"));
}

TEST_F(GuiScriptTest, ReachesEveryWidget)
{
    // Positions are relative to the parent unless true is passed: 1, 2 in a panel at 10, 20 gives
    // 11, 22. Items count from 1, and 0 means that none is selected. FindItem heeds case unless
    // told not to, while FindChild finds the label by capitals. A hidden panel hides its label
    // too, but GetHidden(false) asks for the label's own setting.
    EXPECT_TRUE(ExecuteString(R"(
        local panel = CreatePanel(10, 20, 100, 50, root)
        local label = CreateLabel("caf\u{e9} \u{20ac}", 1, 2, 50, 20, panel, LABEL_CENTER)
        assert(panel:GetParent() == root and #panel.kids == 1 and panel.kids[1] == label)
        assert(label:GetText() == "caf\u{e9} \u{20ac}" and label.text == label:GetText())
        assert(label:GetPosition() == iVec2(1, 2) and label:GetPosition(true) == iVec2(11, 22))
        assert(Widget(label) == label and Widget(window) == nil and label.style == 1)
        label.tag = 5 assert(label.tag == 5)

        label:SetShape(0, 0, 80, 30) label:SetShape(iVec2(0, 0), iVec2(81, 30))
        assert(label.size == iVec2(81, 30) and label:GetSize() == label.size and #label.blocks >= 1)
        fails("readonly", function() label.size = iVec2(1, 1) end)
        fails("readonly", function() label.items = {} end)

        label:SetColor(1, 0, 0) assert(label:GetColor() == Vec4(1, 0, 0, 1))
        label:SetColor(Vec4(0, 1, 0, 1), WIDGETCOLOR_FOREGROUND) assert(label:GetColor(4) == Vec4(0, 1, 0, 1))
        label:SetColor(0, 0, 1, 0.5, 2, 0) assert(label:GetColor(2) == Vec4(0, 0, 1, 0.5))

        assert(label:AddItem("a") == 1 and label:GetItemText(1) == "a" and label:GetSelectedItem() == 0)
        assert(label:AddItem("B", true) == 2 and label:GetSelectedItem() == 2 and #label.items == 2)
        assert(label:FindItem("A") == 0 and label:FindItem("A", false) == 1 and label.items[2].text == "B")
        assert(label.items[1].state == WIDGETSTATE_UNSELECTED and label.items[1].icon == nil)
        label:SetItemText(2, "5 \u{20ac}") assert(label.items[2].text == "5 \u{20ac}" and label.items[3] == nil)
        label:RemoveItem(1) label:SelectItem(0) assert(label:GetSelectedItem() == 0)

        label:SetState(true) assert(label:GetState() == WIDGETSTATE_SELECTED)
        label:SetState(-1) assert(label:GetState() == WIDGETSTATE_INDETERMINATE)
        label:SetRange(0, 100) label:SetValue(500)
        assert(label:GetValue() == 100 and label.range.y == 100 and label:GetRange().x == 0)
        label:SetTip("\u{41f}", 3) assert(label.tip == "\u{41f}" and label:GetTip() == "\u{41f}")
        label.tip = "" label:SetIcon(nil) label:SetIcon(window) label:SetPixmap(nil) label.pixmap = nil
        label:SetCursor(CURSOR_HAND) label:Paint() label:Paint(0, 0, 9, 9)
        assert(label:AddNode("x") == nil and label:GetSelectedNode() == nil)
        panel:SetHidden(true) assert(label:GetHidden() and not label:GetHidden(false))
        assert(panel:FindChild("CAF\u{e9} \u{20ac}") == label and panel:FindChild("x", true) == nil)
        label:SetParent(root, 0) assert(root.kids[1] == label)
        label:SetParent(nil) assert(label:GetParent() == nil)
        assert(WIDGETCOLOR_POPUP == 12 and WIDGETSTATE_INDETERMINATE == -1 and WIDGETCOLOR_RAISED == nil)
    )"));
}

TEST_F(GuiScriptTest, MakesNoRingOfWidgets)
{
    // The loop tries the panel itself and then each step down to the node, as any of them would
    // close a ring. SetParent must leave the panel in place without an error, and the search for
    // an unknown name shows that a walk through the kids still ends.
    EXPECT_TRUE(ExecuteString(R"(
        local panel = CreatePanel(0, 0, 100, 50, root)
        local tree = CreateTreeView(0, 0, 50, 50, panel)
        local node = tree.root:AddNode("node")
        fails("readonly", function() panel.kids = { panel } end)
        fails("readonly", function() panel.kids[1] = panel end)
        for _, inner in ipairs({ panel, tree, tree.root, node }) do
            panel:SetParent(inner) panel:SetParent(inner, 0)
            assert(panel:GetParent() == root and panel:FindChild("none") == nil)
        end
    )"));
}

TEST_F(GuiScriptTest, HearsAWidget)
{
    // The handler lets go of its own label and collects garbage while the event is being
    // delivered, so the widget must outlast the call.
    ASSERT_TRUE(ExecuteString(R"(
        kept.clicks, clicks = 1, {}
        kept.label, label = 1, CreateLabel("click", 0, 0, 50, 20, root)
        ListenEvent(EVENT_MOUSEDOWN, label, function(event, extra)
            table.insert(clicks, extra .. event.position.x)
            label:SetParent(nil) label = nil collectgarbage()
            return false
        end, "at ")
    )"));
    // The label lies at 0, 0, so the offset 7 comes back as position.x, behind the text that was
    // given to ListenEvent.
    Input::Click(X + 7, Y + 7);
    Settle();
    EXPECT_TRUE(ExecuteString("assert(#clicks == 1 and clicks[1] == 'at 7')"));
}
