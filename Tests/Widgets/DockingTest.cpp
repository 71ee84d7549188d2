/*
 * Moves a panel full of widgets between GUI roots and checks that it works there as before. The
 * fixture sets up a second window at twice the scale; tests fill the panel, reparent it, and use
 * Turn to swap the two roots so that the same helpers then act on the other window. The checks
 * look at both sides: the new root must supply scale, colours, font and hot keys, and the old one
 * must let go of focus, hover, timers, popups and tiles. Further tests destroy the old root, go to
 * a camera's root, or move in the middle of an event.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "Entities/Cameras/Camera.h"
#include "Entities/Cameras/Tile.h"
#include "Files/System.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/MenuPanel.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"
#include "Graphics/Font.h"
#include "World/World.h"

using namespace Corvane;

namespace
{

/// Widgets on their way to another GUI root: that of a second window at twice the scale, or of a camera.
class DockingTest : public WidgetTest
{
protected:
    void SetUp() override
    {
        WidgetTest::SetUp();
        otherwindow = CreateWindow(u"", 600, 100, 800, 700, std::shared_ptr<Display>(), WINDOW_TITLEBAR);
        other = CreateInterface(otherwindow);
        other->SetScale(2);
        // A colour of its own shows whether a widget without one takes that of its new root.
        other->SetColor(Vec4(0, 0, 1, 1), WIDGETCOLOR_BACKGROUND);
        panel = CreatePanel(10, 10, 380, 280, gui->background);
        Settle();
    }

    // Fills the current panel, which has to exist already, and overwrites the widget members, so
    // it can be called again for a new panel.
    void AddEveryKind()
    {
        bar = CreateMenu(u"", panel);
        button = CreateButton(u"Save", 10, 30, 80, 24, panel);
        box = CreateComboBox(100, 30, 80, 24, panel);
        for (int i = 0; i < 3; ++i) box->AddItem(WString(i));
        field = CreateTextField(190, 30, 80, 24, panel, TEXTFIELD_ACTIONONCHANGE);
        slider = CreateSlider(280, 30, 80, 24, panel, SLIDER_STEPPER);
        list = CreateListBox(10, 60, 80, 100, panel);
        // Thirty rows are more than the height of 100 can show, so the list and the tree have
        // something to scroll.
        for (int i = 0; i < 30; ++i) list->AddItem(WString(i));
        tree = CreateTreeView(100, 60, 80, 100, panel);
        for (int i = 0; i < 30; ++i) tree->root->AddNode(WString(i));
        tabber = CreateTabber(190, 60, 180, 100, panel);
        tabber->AddItem(u"one", true);
        tabber->AddItem(u"two");
        area = CreateTextArea(10, 170, 170, 100, panel, TEXTAREA_WORDWRAP);
        area->SetText(u"some words that are broken into a few rows of this text area, which may scroll then");
        // The last two arguments make a hot key that answers to Control and N.
        entry = CreateMenu(u"New", CreateMenu(u"File", bar), KEY_N, 1);
        const std::pair<Widget, const char*> watched[] = { { button, "button" }, { box, "box" },   { field, "field" },
                                                           { slider, "slider" }, { list, "list" }, { tree, "tree" },
                                                           { tabber, "tabber" }, { entry, "new" } };
        for (const auto& [widget, name] : watched) Watch(widget, name);
    }

    /// Does something with each kind, as a person does.
    Lines UseEveryKind()
    {
        // Puts selection, text, scrolling and value back first, so that each call tells the same
        // lines whatever the call before has left behind.
        Settle();
        box->SelectItem(-1);
        field->SetText(u"");
        list->SelectItem(-1);
        list->ScrollToItem(0);
        tree->SelectNode(nullptr);
        slider->SetValue(0);
        // Drops what the reset itself has told.
        Log();
        Click(button, 5, 5);
        Click(box, 5, 5);
        // The height of a row is in pixels, so it is divided by the scale; 5 more lands in the
        // second row. At scale 2 a row of 40 pixels gives 20 + 5 = 25.
        Click(box->list, 10, box->list->GetItemHeight() / At(1) + 5);
        Click(field, 20, 10);
        Input::Type(u"x");
        Click(slider, 70, 12);
        Click(list, 10, 5);
        // The wheel turns where the mouse was left by the click, and the next click then meets
        // another row.
        Wheel(1);
        Click(list, 10, 30);
        Click(tree, 40, 10);
        Wheel(1);
        Click(tree, 40, 50);
        Wheel(-1);
        Click(tabber, 70, 10);
        Key(KEY_CONTROL, KEY_N);
        Click(bar, 20, 10);
        // Opening the menu gives it a panel of its own, reached through the item that is open now;
        // the mouse goes there before it clicks.
        MoveTo(entry->GetRootMenu()->openitem.lock()->panel, 50, 10);
        Click(entry->GetRootMenu()->openitem.lock()->panel, 50, 12);
        return Log();
    }

    /// From now on the person sits before the other window.
    void Turn() { std::swap(gui, other), std::swap(window, otherwindow); }

    // Counts the tiles that exist in a widget and everything below it; empty places in the list do
    // not count.
    static int CountTiles(const Corvane::Widget& widget)
    {
        int count =
            static_cast<int>(std::ranges::count_if(widget.tiles, [](const auto& tile) { return tile != nullptr; }));
        for (const Widget& kid : widget.kids) count += CountTiles(*kid);
        return count;
    }

    std::shared_ptr<Window> otherwindow;
    // The root that the person is not using at the moment; Turn exchanges it with gui.
    std::shared_ptr<Interface> other;
    std::shared_ptr<Panel> panel;
    std::shared_ptr<Menu> bar, entry;
    std::shared_ptr<Button> button;
    std::shared_ptr<ComboBox> box;
    std::shared_ptr<TextField> field;
    std::shared_ptr<Slider> slider;
    std::shared_ptr<ListBox> list;
    std::shared_ptr<TreeView> tree;
    std::shared_ptr<Tabber> tabber;
    std::shared_ptr<TextArea> area;
};

}

TEST_F(DockingTest, EveryKindWorksInTheWindowThatItIsMovedTo)
{
    AddEveryKind();
    const Lines expected = UseEveryKind();
    // Makes sure that two empty logs cannot pass as equal.
    EXPECT_EQ(expected.size(), 16u);
    for (int round = 0; round < 4; ++round)
    {
        SCOPED_TRACE(round);
        const Vec4 before = gui->background->GetColor();
        // The four rounds combine both ways of going, directly or through no parent at all, with
        // both forms of SetParent. Each round starts from the window that the last one ended in.
        if (round & 1) panel->SetParent(nullptr);
        if (round & 2)
            panel->SetParent(other->background, 0);
        else
            panel->SetParent(other->background);
        Settle();
        // Looks in the window just left, at a point that the panel had covered: its plain
        // background must be back. In odd rounds that is the second window, 500 pixels further
        // right.
        EXPECT_EQ(Input::GetPixel(X + 20 + (round & 1 ? 500 : 0), Y + 250).r, std::lround(before.x * 255)) << "a rest";
        Turn();
        Input::Screenshot("docked-" + std::to_string(round));
        // The size follows the scale of the new root: 760 by 560 at scale 2, and 380 by 280 again
        // at scale 1.
        EXPECT_EQ(panel->size, iVec2(380, 280) * gui->scale);
        EXPECT_EQ(button->GetColor(), gui->colors[WIDGETCOLOR_BACKGROUND]);
        EXPECT_EQ(UseEveryKind(), expected);
    }
}

// Each case leaves something half done, such as a press, a drag or an open list, and then the
// panel moves away.
TEST_F(DockingTest, TheOldWindowLetsGoOfWhatWasUnderWay)
{
    AddEveryKind();
    const struct
    {
        const char* name;
        std::function<void()> start;
        // What has been told up to the move; after it nothing more may come.
        Lines told;
    } cases[] = {
        { "hover and tip", [&] { button->SetTip(u"tip"), MoveTo(button, 5, 5); }, {} },
        { "press", [&] { Press(button, 5, 5); }, {} },
        { "drag of a node", [&] { Press(tree, 40, 10), MoveTo(tree, 40, 50); }, { "tree select 0" } },
        { "drag of a scrollbar", [&] { Press(list, 75, 25), MoveTo(list, 75, 50); }, {} },
        { "held arrow", [&] { Press(slider, 70, 12); }, { "slider action 1" } },
        { "typing", [&] { Click(field, 5, 5), Input::Type(u"y"); }, { "field text 0", "field action 0" } },
        { "open list", [&] { Click(box, 5, 5); }, { "box open 0" } },
        { "open menu", [&] { Click(bar, 20, 5); }, {} },
    };
    tree->style |= TREEVIEW_DRAGANDDROP;
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.name);
        test.start();
        EXPECT_EQ(Log(), test.told);
        // No release and no key comes first, so the move itself has to end whatever is going on.
        panel->SetParent(other->background);
        EXPECT_EQ(gui->GetFocus(), nullptr);
        EXPECT_FALSE(gui->GetHover() && gui->GetHover()->IsInside(*panel));
        EXPECT_EQ(gui->tooltiptimer, nullptr);
        EXPECT_TRUE(DragSource.expired());
        EXPECT_FALSE(button->pressed || slider->repeattimer || list->scrollbar->dragging || box->popup.IsShown());
        EXPECT_TRUE(bar->Collapsed() && bar->openitem.expired());
        // The release and a click reach the old window after all, and must not finish what was
        // begun there.
        Release();
        Click(gui->background, 300, 290);
        EXPECT_EQ(Log(), Lines());
        panel->SetParent(gui->background);
    }
}

TEST_F(DockingTest, HotKeysGoAlongWhereTheyAreFree)
{
    AddEveryKind();
    const auto own = CreateButton(u"", 0, 0, 9, 9, other->background);
    Watch(own, "own");
    // The first key can go along with the button. The second root already has Control and N for
    // its own button, so the menu entry finds that key taken there.
    gui->SetHotKey(KEY_F5, 0, Event(EVENT_WIDGETACTION, button));
    other->SetHotKey(KEY_N, 1, Event(EVENT_WIDGETACTION, own));
    const auto press = [&]
    {
        // Hot keys go to the active window, so it has to be the current one before they are
        // pressed.
        window->Activate();
        Settle();
        Key(KEY_F5);
        Key(KEY_CONTROL, KEY_N);
        return Log();
    };
    EXPECT_EQ(press(), Lines({ "button action 0", "new action 0" }));
    panel->SetParent(other->background);
    // Both keys have left the old root, the taken one as well.
    EXPECT_EQ(press(), Lines());
    Turn();
    EXPECT_EQ(press(), Lines({ "button action 0", "own action 0" }));
    // After Turn, other is the first root, so this brings the panel back, where the entry gets its
    // key again.
    panel->SetParent(other->background);
    Turn();
    EXPECT_EQ(press(), Lines({ "button action 0", "new action 0" }));
}

// The old root, with or without its window, goes either while the panel has no parent or once it
// has the new one. Nothing in the panel may still lean on it.
TEST_F(DockingTest, OutlivesItsOldWindow)
{
    for (const bool before : { true, false })
        for (const bool keepswindow : { true, false })
        {
            SCOPED_TRACE(std::to_string(before) + std::to_string(keepswindow));
            auto oldwindow = CreateWindow(u"", X, Y + 350, WIDTH, HEIGHT);
            auto old = CreateInterface(oldwindow);
            old->SetScale(1.5f);
            panel = CreatePanel(10, 20, 380, 250, old->background);
            AddEveryKind();
            button->SetColor(0, 1, 0);
            // Left open on purpose: the list has to cope with the end of the root that it was
            // opened in.
            box->OpenList();
            Settle();
            const auto drop = [&]
            {
                // Gives up the test's own references; the window goes just in the rounds that do
                // not keep it.
                old = nullptr;
                if (!keepswindow) oldwindow = nullptr;
                Settle();
            };
            panel->SetParent(nullptr);
            if (before) drop();
            panel->SetParent(gui->background);
            if (!before) drop();
            // From scale 1.5 to 1 each number is divided by 1.5 and rounded: 10 and 20 become 7
            // and 13, 380 and 250 become 253 and 167.
            EXPECT_EQ(panel->position, iVec2(7, 13));
            EXPECT_EQ(panel->size, iVec2(253, 167));
            EXPECT_EQ(button->GetColor(), Vec4(0, 1, 0, 1));
            // Drops the lines of the list that was opened before the move.
            Log();
            Click(button, 5, 5);
            Click(box, 5, 5);
            Click(box->list, 10, 5);
            EXPECT_EQ(Log(), Lines({ "button action 0", "box open 0", "box select 0" }));
            panel->SetParent(nullptr);
        }
}

TEST_F(DockingTest, GoesToACameraAndBack)
{
    const auto world = CreateWorld();
    const auto font = LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", LOAD_QUIET);
    const auto screen = CreateInterface(CreateCamera(world), font, iVec2(800, 600));
    ASSERT_TRUE(screen);
    // Larger letters than in the window, so that a layout kept from there would show.
    screen->fontsize = 24;
    AddEveryKind();
    box->OpenList();
    EXPECT_THROW(panel->SetParent(screen->background), RuntimeException); // with its menu
    EXPECT_THROW(panel->SetParent(screen->background, 0), RuntimeException);
    EXPECT_THROW(gui->background->SetParent(other->background), RuntimeException);
    // The refused moves must change nothing: same parent, same root, and the list is still open.
    EXPECT_EQ(panel->GetParent(), gui->background);
    EXPECT_EQ(bar->GetInterface(), gui);
    EXPECT_TRUE(box->open);
    // Without the menu the rest of the panel may go.
    bar->SetParent(nullptr);

    const auto scroll = [](const std::shared_ptr<TextField>& field)
    {
        // Draws first, so that the End key works with the layout for the root that the field is in
        // now.
        field->Draw(0, 0, 0, 0);
        field->KeyDown(KEY_END);
        return field->scrolloffset;
    };
    const auto getrow = [&] // the first one of the text area
    {
        area->Draw(0, 0, 0, 0);
        return area->blocks.at(1).text;
    };
    field->SetText(u"a text that scrolls");
    const int scrolled = scroll(field);
    const WString row = getrow();
    for (int round = 0; round < 2; ++round)
    {
        panel->SetParent(screen->background);
        screen->Update();
        EXPECT_GT(CountTiles(*panel), 30);
        // A field made here from the start is the measure: the moved one must scroll exactly as
        // far, with nothing left of its old font.
        const auto fresh = CreateTextField(0, 0, 80, 24, screen->background);
        fresh->SetText(field->GetText());
        EXPECT_EQ(scroll(field), scroll(fresh));
        EXPECT_LT(scroll(field), scrolled);
        // Fewer letters fit into the first row when they are larger.
        EXPECT_LT(getrow().size(), row.size());
        // Has to go, or the check for an empty background further down would count it.
        fresh->SetParent(nullptr);

        box->OpenList();
        // In a camera there is no window to open, so the list shows without one and belongs to the
        // camera's root.
        EXPECT_TRUE(box->popup.IsShown() && !box->popup.window);
        EXPECT_EQ(box->list->GetInterface(), screen);
        screen->Update();
        // Leaves with the list still open.
        panel->SetParent(gui->background);
        EXPECT_EQ(CountTiles(*panel), 0);
        EXPECT_EQ(screen->background->kids.size(), 0u);
        // Another update must not make tiles again for widgets that have left.
        screen->Update();
        EXPECT_EQ(CountTiles(*panel), 0);
        EXPECT_EQ(scroll(field), scrolled);
        EXPECT_EQ(getrow(), row);
        Log();
        Click(box, 5, 5);
        Click(box->list, 10, 5);
        Click(box, 5, 5);
        Click(box->list, 10, 25);
        EXPECT_EQ(Log(), Lines({ "box open 0", "box select 0", "box open 0", "box select 1" }));
        // Back to no selection for the next round.
        box->SelectItem(-1);
    }
}

/// A "dock" button moves the panel that it lies in, or a mouse over the panel does.
TEST_F(DockingTest, MovesInTheMiddleOfItsOwnEvent)
{
    for (const char* const said : { "enter", "down", "up", "gain", "leave", "lose", "key" })
    {
        SCOPED_TRACE(said);
        // Takes hover and focus off the panel first; x 395 lies right of it, as it ends at 390.
        Input::Move(0, 0);
        Click(gui->background, 395, 5);
        const auto probe = Add("probe", 10, 10, 100, 100, panel);
        int moves = 0;
        probe->answer = [&](const std::string& what)
        {
            // Moves once, at the first message that begins with the chosen word, while the old
            // root is still busy delivering that event.
            if (moves || !what.starts_with(said)) return;
            ++moves;
            panel->SetParent(other->background);
        };
        // Together these three bring every message of the list: the click enter, down, gain and
        // up, the key its own, and the click elsewhere leave and lose.
        Click(probe, 5, 5);
        Key(KEY_F5);
        Click(gui->background, 395, 5);
        EXPECT_EQ(moves, 1);
        // The old root must have forgotten the probe, and the new one must not have taken over its
        // focus.
        EXPECT_EQ(gui->GetFocus(), gui->background);
        EXPECT_EQ(gui->GetHover(), gui->background);
        EXPECT_EQ(other->GetFocus(), nullptr);
        Turn();
        Log();
        Click(probe, 5, 5);
        // A complete new sequence, with 5,5 arriving as 10,10 because of the scale of 2.
        EXPECT_EQ(Log(), Lines({ "probe enter", "probe down 1 10,10", "probe gain", "probe up 1 10,10" }));
        Turn();
        panel->SetParent(gui->background);
        // The answer refers to variables of this round, so the probe may not stay for the next
        // one.
        probe->SetParent(nullptr);
    }
}

TEST_F(DockingTest, NodesGoToATreeInAnotherWindow)
{
    const auto from = CreateTreeView(0, 0, 100, 100, panel), to = CreateTreeView(0, 0, 200, 200, other->background);
    const auto node = from->root->AddNode(u"node"), below = node->AddNode(u"below"), own = node->AddNode(u"own");
    own->SetColor(0, 1, 0);
    // The selected node is below the one that moves, so the old tree has to look into the whole
    // branch to drop it from its selection.
    from->SelectNode(below);
    for (const bool index : { false, true })
    {
        SCOPED_TRACE(index);
        // Both forms of SetParent have to carry the branch along.
        index ? node->SetParent(to->root, 0) : node->SetParent(to->root);
        EXPECT_EQ(below->GetInterface(), other);
        // Without a colour of its own the node takes that of the new root, while own keeps the one
        // it was given.
        EXPECT_EQ(below->GetColor(), other->colors[WIDGETCOLOR_BACKGROUND]);
        EXPECT_EQ(own->GetColor(), Vec4(0, 1, 0, 1));
        EXPECT_TRUE(from->GetSelectedNodes().empty());
        Turn();
        Click(to, 50, 10);
        EXPECT_EQ(to->GetSelectedNode(), node);
        Turn();
        node->SetParent(from->root);
        EXPECT_EQ(below->GetInterface(), gui);
    }
}
