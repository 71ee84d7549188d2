/*
 * Drives an interface drawn by a camera with made-up input and checks both the state of the
 * widgets and the pixels of the picture. Send hands events to the interface, widgets change and
 * queue themselves for redrawing, an update renews their tiles, and the camera draws these.
 * Expected boxes follow from nested positions, padding and clipping, with red as the colour to
 * search for. The fixture's interface starts at 10 by 10 pixels and grows to the picture's size
 * once frames are drawn, so input at larger coordinates needs a frame or an explicit size first.
 */
#include "Entities/Cameras/Tile.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"
#include "Tests/Input.h"
#include "Tests/Kinds/Kinds.h"

#include <random>

using namespace Corvane;

namespace
{

class OnCamera : public Stage
{
protected:
    OnCamera() : Stage(480, 360) {}

    void Send(EventId id, int data, const iVec2& at = iVec2()) { gui->ProcessEvent(id, window, data, at.x, at.y); }

    // Moves before pressing, as a real mouse would, so that the widget below already knows of the
    // pointer when the button goes down.
    void Click(const iVec2& at)
    {
        Send(EVENT_MOUSEMOVE, 0, at);
        Send(EVENT_MOUSEDOWN, MOUSE_LEFT, at);
        Send(EVENT_MOUSEUP, MOUSE_LEFT, at);
    }

    // Passes the midpoint and reaches the end twice before letting go. From (14, 20) to (300,
    // 200), the moves go to (157, 110), (300, 200) and again (300, 200).
    void Drag(const iVec2& from, const iVec2& to)
    {
        Send(EVENT_MOUSEMOVE, 0, from);
        Send(EVENT_MOUSEDOWN, MOUSE_LEFT, from);
        for (const iVec2& at : { (from + to) / 2, to, to }) Send(EVENT_MOUSEMOVE, 0, at);
        Send(EVENT_MOUSEUP, MOUSE_LEFT, to);
    }

    std::shared_ptr<Panel> AddRed(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent)
    {
        const auto panel = CreatePanel(x, y, width, height, parent);
        panel->SetColor(1, 0, 0);
        return panel;
    }

    // Compares the box around all red pixels, with its last column and row included: a red panel
    // that starts at 30 and is 50 wide ends at 79. Holes inside the box go unnoticed.
    testing::AssertionResult ShowsRed(const iVec4& box)
    {
        return Shows([&](const Picture& picture) { return FindPixels(picture, IsRed) == box; });
    }

    // When nothing matches, FindPixels returns the box it started with, the picture's size and
    // twice -1. The numbers therefore have to agree with the size given to the constructor.
    testing::AssertionResult ShowsNoRed() { return ShowsRed(iVec4(480, 360, -1, -1)); }

    void AddEveryKind();

    // The base class is constructed first, so its camera can be used here. Tests that set this to
    // null expect the interface to vanish from the picture even while they still hold some of its
    // widgets.
    std::shared_ptr<Interface> gui = CreateInterface(camera, LoadTestFont(), iVec2(10, 10));
};

// Builds the interface from Lua, so that the script bindings are used as well. A failed ASSERT
// leaves only this function, so callers wrap the call in ASSERT_NO_FATAL_FAILURE; without that
// they would go on with gui still null.
void OnCamera::AddEveryKind()
{
    SetLuaGlobal("font", gui->font);
    // The fixture's interface goes first, so that the one made by the script has the camera to
    // itself. The script starts by checking that a missing camera or font gives nil, while an
    // owner of the wrong type raises an error.
    gui = nullptr;
    ASSERT_TRUE(Script(R"(
        assert(CreateInterface(nil, font, iVec2(1, 1)) == nil and CreateInterface(camera, nil, iVec2(1, 1)) == nil)
        for _, owner in ipairs { window, world } do assert(not pcall(CreateInterface, owner, font, iVec2(1, 1))) end
        gui = CreateInterface(camera, font, framebuffer:GetSize())
        local root = gui.background
        CreateLabel("A label", 10, 10, 140, 20, root)
        CreateButton("Button", 10, 35, 140, 26, root)
        CreateButton("Check box", 10, 70, 140, 20, root, BUTTON_CHECKBOX):SetState(WIDGETSTATE_SELECTED)
        CreateButton("Radio", 10, 95, 140, 20, root, BUTTON_RADIO):SetState(WIDGETSTATE_SELECTED)
        CreateTextField(10, 125, 140, 24, root):SetText("Jumping quickly over the edge")
        CreateProgressBar(10, 160, 140, 20, root):SetProgress(0.6)
        CreateSlider(10, 190, 140, 20, root, SLIDER_TRACKBAR):SetValue(3)
        CreateSlider(10, 220, 140, 16, root, SLIDER_SCROLLBAR)
        CreatePanel(10, 250, 140, 100, root, PANEL_GROUP):SetText("Group")
        CreateComboBox(165, 225, 140, 22, root, 1):AddItem("Editable", true)
        local list, combo = CreateListBox(165, 10, 140, 110, root), CreateComboBox(165, 130, 140, 24, root)
        local tabber, tree = CreateTabber(320, 10, 150, 110, root), CreateTreeView(320, 130, 150, 220, root)
        for i = 1, 20 do list:AddItem("Item " .. i, i == 2) end
        for i = 1, 3 do
            combo:AddItem("Choice " .. i, i == 1)
            tabber:AddItem("Tab " .. i, i == 1)
            local node = tree.root:AddNode("Node " .. i)
            node:AddNode("Leaf")
            if i == 2 then node:Expand(false) end
        end
        CreateTextArea(165, 250, 140, 100, root, TEXTAREA_WORDWRAP):SetText(("Words that wrap. "):rep(12))
    )"));
    gui = GetLuaGlobal<std::shared_ptr<Interface>>("gui");
}

/// A line for each tile that shows.
std::string Describe(const Widget& widget)
{
    // Gathers text, position, colour and clip region in one string, so that two states of a whole
    // widget tree can be compared at once. Kids follow their parent in order, so a changed order
    // shows as well.
    WString text;
    for (const auto& tile : widget.tiles)
        if (tile && !tile->GetHidden())
            text += tile->GetText() + tile->GetPosition().ToString() + tile->GetColor().ToString() +
                    tile->GetClipRegion().ToString() + u"\n";
    std::string lines = text.ToUtf8();
    for (const auto& kid : widget.kids) lines += Describe(*kid);
    return lines;
}

// After each input, the tiles that the widgets renewed by themselves are compared with those of a
// full rebuild. A widget that changes without asking for a redraw keeps an old tile, and the two
// descriptions differ.
TEST_F(OnCamera, NoInputLeavesATileOutOfDate)
{
    ASSERT_NO_FATAL_FAILURE(AddEveryKind());
    const std::pair<EventId, int> inputs[] = {
        { EVENT_MOUSEDOWN, MOUSE_LEFT }, { EVENT_MOUSEUP, MOUSE_LEFT }, { EVENT_DOUBLECLICK, MOUSE_LEFT },
        { EVENT_MOUSEWHEEL, 1 },         { EVENT_MOUSEWHEEL, -1 },      { EVENT_KEYDOWN, KEY_DOWN },
        { EVENT_KEYDOWN, KEY_LEFT },     { EVENT_KEYDOWN, KEY_ESCAPE }, { EVENT_KEYCHAR, 'x' },
        { EVENT_MOUSELEAVE, 0 },
    };
    // The fixed seed and the plain modulo give the same inputs on each run, so the number in a
    // failure message leads back to the same step.
    std::mt19937 random(7);
    for (int i = 0; i < 1500; i++)
    {
        const auto& [id, data] = inputs[random() % std::size(inputs)];
        const int x = static_cast<int>(random() % 480), y = static_cast<int>(random() % 360);
        Send(EVENT_MOUSEMOVE, 0, iVec2(x, y));
        Send(id, data, iVec2(x, y));
        // Several passes let widgets settle that queue a redraw during an update, before their
        // tiles are described.
        for (int pass = 0; pass < 3; pass++) gui->Update();
        const std::string shown = Describe(*gui->background);
        gui->background->Invalidate(true);
        gui->Update();
        ASSERT_EQ(shown, Describe(*gui->background)) << "input " << i << ": event " << id << " at " << x << ", " << y;
    }
}

TEST_F(OnCamera, AClearBackgroundIsNotDrawn)
{
    ASSERT_NO_FATAL_FAILURE(AddEveryKind());
    const auto shows = [](const auto& tile) { return tile && !tile->GetHidden(); };
    // Zero stands between two visible values, so the tiles of the background have to go and then
    // come back.
    for (const float alpha : { 0.5f, 0.0f, 1.0f })
    {
        gui->background->SetColor(0, 0, 0, alpha);
        gui->Update();
        EXPECT_EQ(std::ranges::any_of(gui->background->tiles, shows), alpha > 0) << alpha;
    }
}

TEST_F(OnCamera, ShowsEveryKind)
{
    ASSERT_NO_FATAL_FAILURE(AddEveryKind());
    // The click hits the combo box at (165, 130) and opens its list, which then covers (200, 200)
    // with the popup colour.
    Click(iVec2(200, 140));
    ASSERT_TRUE(ShowsColor(200, 200, gui->colors[WIDGETCOLOR_POPUP].xyz(), 0.01f));
    picture.Save("gui-on-camera");
    // The progress bar starts at x 10 and is 140 wide, so a progress of 0.6 fills 84 pixels and x
    // 20 lies in the filled part. The other point is in the tree view, below its few rows.
    EXPECT_TRUE(IsNear(picture.At(20, 170), gui->colors[WIDGETCOLOR_SELECTION].xyz()));
    EXPECT_TRUE(IsNear(picture.At(400, 330), gui->colors[WIDGETCOLOR_SUNKEN].xyz(), 0.01f));

    Frame();
    Frame();
    EXPECT_TRUE(gui->redrawqueue.Empty()) << "a widget asks for new tiles whenever it is drawn";
    gui->SetScale(1.5f);
    // The same spot of the progress bar as before the change of scale: (20, 170) times 1.5 is (30,
    // 255).
    ASSERT_TRUE(ShowsColor(30, 255, gui->colors[WIDGETCOLOR_SELECTION].xyz()));
    picture.Save("gui-on-camera-150");
}

TEST_F(OnCamera, LooksAsInAWindow)
{
    const auto plain = CreateWindow(u"Plain", 500, 0, 200, 150, window->display, 0);
    const auto painted = CreateInterface(plain);
    // Both interfaces get the same size and widgets, though the window measures just 200 by 150,
    // so that their layouts agree. The red panel sticks out of the padded frame on three sides and
    // the half-clear green one overlaps the frame, so clipping and blending are compared too.
    for (const auto& root : { gui, painted })
    {
        root->SetSize(iVec2(480, 360));
        const auto frame = CreatePanel(10, 10, 100, 80, root->background, PANEL_BORDER);
        frame->SetPadding(4, 6, 8, 10);
        AddRed(-10, 30, 300, 300, frame);
        CreatePanel(50, 50, 100, 60, root->background)->SetColor(0, 1, 0, 0.5f);
        const auto list = CreateListBox(120, 5, 70, 40, root->background);
        list->SetColor(0, 0, 1, 1, WIDGETCOLOR_SUNKEN);
    }
    const auto same = [&](const Picture& picture)
    {
        // Reads one pixel in five and shifts the start with the row, from 0 to 4 and then 0 again,
        // so that thin vertical lines are hit too. The window begins at x 500 of the screen, hence
        // the offset.
        for (int y = 0; y < 120; y++)
            for (int x = y % 5; x < 200; x += 5)
            {
                const Input::Color pixel = Input::GetPixel(500 + x, y);
                if (!IsNear(picture.At(x, y), Vec3(pixel.r, pixel.g, pixel.b) / 255.0f, 0.01f)) return false;
            }
        return true;
    };
    EXPECT_TRUE(Shows(same));
}

TEST_F(OnCamera, RadioButtonsAreRound)
{
    gui->background->SetColor(1, 0, 0);
    for (const float scale : { 1.0f, 3.0f })
    {
        gui->SetScale(scale);
        const auto at = [=](int length) { return static_cast<int>(static_cast<float>(length) * scale); };
        const auto radio = CreateButton(u"", at(10), at(10), at(30), at(30), gui->background, BUTTON_RADIO);
        const auto box = CreateButton(u"", at(50), at(10), at(30), at(30), gui->background, BUTTON_CHECKBOX);
        radio->SetState(true);
        // The square around the round mark. At scale 1 it runs from (12, 12) to (23, 23), with its
        // middle at (17, 17). Its corners must show the red background, while the left edge at
        // mid-height belongs to the circle. The check box covers its corner, which tells the two
        // shapes apart.
        const iVec2 corner = radio->position + iVec2(2), end = corner + iVec2(at(12) - 1), middle = (corner + end) / 2;
        ASSERT_TRUE(ShowsColor(middle.x, middle.y, gui->colors[WIDGETCOLOR_FOREGROUND].xyz()));
        picture.Save("radio-on-camera-" + std::to_string(at(100)));
        for (const iVec2& outside : { corner, end, iVec2(corner.x, end.y), iVec2(end.x, corner.y) })
            EXPECT_TRUE(IsRed(picture.At(outside.x, outside.y)));
        EXPECT_FALSE(IsRed(picture.At(corner.x, middle.y)));
        EXPECT_FALSE(IsRed(picture.At(box->position.x + 2, box->position.y + 2)));
        // Both are taken off before the next round, so that the buttons of scale 1 do not lie
        // among those of scale 3.
        radio->SetParent(nullptr);
        box->SetParent(nullptr);
    }
}

TEST_F(OnCamera, PanelsHaveRoundCorners)
{
    gui->background->SetColor(1, 0, 0);
    const auto panel = CreatePanel(20, 20, 60, 31, gui->background);
    panel->SetColor(0, 0, 1);
    // The second radius is far larger than the panel and is expected to act like the largest that
    // fits. With a height of 31, the rows run from 20 to 50 and row 35 is the middle one, so its
    // outermost pixels stay blue even with fully round ends.
    for (const int radius : { 10, 1000 })
    {
        panel->SetRadius(radius);
        const auto cut = [](const Picture& picture) { return IsRed(picture.At(20, 20)); };
        ASSERT_TRUE(Shows(cut));
        for (const iVec2& outside : { iVec2(79, 20), iVec2(20, 50), iVec2(79, 50) })
            EXPECT_TRUE(IsRed(picture.At(outside.x, outside.y)));
        for (const iVec2& inside : { iVec2(50, 20), iVec2(50, 50), iVec2(20, 35), iVec2(79, 35) })
            EXPECT_TRUE(IsNear(picture.At(inside.x, inside.y), Vec3(0, 0, 1), 0.1f)) << inside.x << ", " << inside.y;
    }
}

TEST_F(OnCamera, GroupsHaveTheirWholeCaption)
{
    const auto label = CreateLabel(u"gjpq", 10, 10, 100, 40, gui->background);
    const auto group = CreatePanel(200, 10, 100, 60, gui->background, PANEL_GROUP);
    group->SetText(label->text);
    label->SetColor(1, 0, 0, 1, WIDGETCOLOR_FOREGROUND);
    group->SetColor(1, 0, 0, 1, WIDGETCOLOR_FOREGROUND);
    // Counts red pixels in a strip of 400 by 60, below x 200 for the label and from there on for
    // the group. The letters reach below the baseline, so a caption cut off at the bottom would
    // have fewer than the label. Asking for more than zero rules out two empty halves.
    const auto alike = [](const Picture& picture)
    {
        int counts[2] = {};
        for (int i = 0; i < 400 * 60; ++i) counts[i % 400 >= 200] += IsRed(picture.At(i % 400, i / 400));
        return counts[0] > 0 && counts[0] == counts[1];
    };
    EXPECT_TRUE(Shows(alike));
}

TEST_F(OnCamera, TilesFollowTheAncestorsOfTheirWidget)
{
    const auto outer = CreatePanel(20, 30, 100, 100, gui->background), inner = CreatePanel(0, 0, 200, 200, outer);
    auto red = AddRed(10, 10, 50, 40, inner);
    // Positions add up along the ancestors: 20 + 0 + 10 is 30 and 30 + 0 + 10 is 40, and a size of
    // 50 by 40 then ends at (79, 79).
    EXPECT_TRUE(ShowsRed(iVec4(30, 40, 79, 79)));
    EXPECT_EQ(gui->background->size, iVec2(480, 360));
    inner->SetShape(-20, 70, 200, 200);
    // Red now starts at 20 - 20 + 10 = 10 and 30 + 70 + 10 = 110 and would end at (59, 149), but
    // outer spans 20 to 119 and 30 to 129 and cuts it on the left and at the bottom.
    EXPECT_TRUE(ShowsRed(iVec4(20, 110, 59, 129)));
    outer->SetPadding(5, 0, 0, 10);
    // The left padding moves both the contents and the clip edge by 5, so red shows from 25 to 64.
    // The bottom padding lifts the lower edge from 129 to 119.
    EXPECT_TRUE(ShowsRed(iVec4(25, 110, 64, 119)));
    outer->SetHidden(true);
    EXPECT_TRUE(ShowsNoRed());
    outer->SetHidden(false);
    EXPECT_TRUE(ShowsRed(iVec4(25, 110, 64, 119)));
    inner->SetParent(nullptr);
    EXPECT_TRUE(ShowsNoRed());
    EXPECT_TRUE(red->tiles.empty());
    inner->SetParent(gui->background, 0); // below the panel that held it
    // Red spans the columns -10 to 39 here, but outer lies above it from x 20 on, which leaves 0
    // to 19.
    EXPECT_TRUE(ShowsRed(iVec4(0, 80, 19, 119)));
    gui = nullptr;
    EXPECT_TRUE(ShowsNoRed());
}

TEST_F(OnCamera, KeepsOnlyTheTilesThatStillFit)
{
    const auto label = CreateLabel(u"Text", 0, 0, 100, 30, gui->background),
               other = CreateLabel(u"Other", 0, 40, 100, 30, gui->background);
    // Needs a widget that has been updated and has a visible text, since the iterator found is
    // dereferenced at once.
    const auto text = [](const Widget& widget)
    { return *std::ranges::find_if(widget.tiles, [](const auto& tile) { return tile && !tile->GetText().empty(); }); };
    gui->SetSize(iVec2(480, 360));
    gui->Update();
    const auto first = text(*label);
    EXPECT_EQ(first->GetMaterial(), text(*other)->GetMaterial());
    EXPECT_LT(first->GetOrder(), text(*other)->GetOrder());
    label->SetText(u"Longer text");
    // A single entry means that the neighbour is left alone. After the update, the very same tile
    // has to carry the longer text.
    EXPECT_EQ(gui->redrawqueue.Size(), 1u);
    gui->Update();
    EXPECT_EQ(text(*label), first);
    EXPECT_EQ(first->GetText(), u"Longer text");
    gui->SetScale(2);
    gui->Update();
    EXPECT_EQ(text(*label)->GetTextStyle().size, 24);
}

TEST_F(OnCamera, ShowsATextureAndLetsItGo)
{
    const auto panel = CreatePanel(10, 10, 40, 40, gui->background);
    // The lambda's own reference ends with it, so from then on the texture lives by the panel's
    // use of it. Whether it has expired is asked after a frame without red, when what was drawn
    // with it has been replaced.
    const std::weak_ptr<Texture> kept = [&]
    {
        const auto texture = CreatePlainTexture(Vec4(1, 0, 0, 1));
        panel->SetTexture(texture, PIXMAP_STRETCH);
        return texture;
    }();
    EXPECT_TRUE(ShowsRed(iVec4(10, 10, 49, 49)));
    panel->SetTexture(nullptr);
    EXPECT_TRUE(ShowsNoRed());
    EXPECT_TRUE(kept.expired());
}

TEST_F(OnCamera, ShowsWhatComesFromAWindow)
{
    const auto plain = CreateWindow(u"Plain", 500, 0, 200, 150, window->display, 0);
    const auto other = CreateInterface(plain);
    // A widget that changes interfaces is expected to keep its unscaled shape. At scale 2, red
    // lies at (30, 60) with 60 by 30 pixels; at scale 1 that becomes (15, 30) with 30 by 15, which
    // ends at (44, 44). The second round shows that going back and forth loses nothing.
    other->SetScale(2);
    const auto frame = CreatePanel(20, 40, 100, 80, other->background), red = AddRed(10, 20, 60, 30, frame);
    for (int round = 0; round < 2; ++round)
    {
        frame->SetParent(gui->background);
        EXPECT_TRUE(ShowsRed(iVec4(15, 30, 44, 44)));
        Click(iVec2(20, 35));
        EXPECT_EQ(gui->GetFocus(), red);
        frame->SetParent(other->background);
        EXPECT_TRUE(ShowsNoRed());
        EXPECT_EQ(red->GetSize(), iVec2(60, 30));
    }
}

TEST_F(OnCamera, TakesClicksAndKeys)
{
    Frame();
    const auto button = CreateButton(u"Check", 10, 10, 80, 24, gui->background, BUTTON_CHECKBOX);
    const auto field = CreateTextField(10, 50, 80, 24, gui->background);
    Click(iVec2(15, 20));
    EXPECT_EQ(button->GetState(), WIDGETSTATE_SELECTED);
    // Gives the text field the focus, on which the characters sent next depend, as they carry no
    // useful position.
    Click(iVec2(15, 60));
    for (const char character : { 'a', 'b' }) Send(EVENT_KEYCHAR, character);
    EXPECT_EQ(field->GetText(), u"ab");
}

TEST_F(OnCamera, TakesDragsAndModifiers)
{
    Frame();
    const auto& root = gui->background;
    const auto slider = CreateSlider(10, 10, 100, 20, root);
    // Ends far to the right of and below the slider, which has to follow the pointer for as long
    // as the button is down.
    Drag(iVec2(14, 20), iVec2(300, 200));
    EXPECT_EQ(slider->GetValue(), 9);

    const auto field = CreateTextField(10, 40, 100, 24, root);
    field->SetText(u"one two");
    Drag(iVec2(100, 50), iVec2(0, 50));
    EXPECT_EQ(field->GetText(true), u"one two");

    const auto tabber = CreateTabber(10, 80, 200, 60, root);
    const auto list = CreateListBox(250, 10, 100, 100, root, LISTBOX_MULTISELECT);
    for (const char16_t* text : { u"One", u"Two", u"Three" })
    {
        tabber->AddItem(text);
        list->AddItem(text);
    }
    gui->Update();
    Click(iVec2(80, 95));
    EXPECT_EQ(tabber->GetSelectedItem(), 1);
    Click(iVec2(260, 15));
    Send(EVENT_KEYDOWN, KEY_CONTROL);
    // With the key held, the third item joins the first and leaves the second out. The release has
    // to follow, so that later input does not count as modified.
    Click(iVec2(260, 15 + 2 * list->GetItemHeight()));
    Send(EVENT_KEYUP, KEY_CONTROL);
    for (int i = 0; i < 3; i++) EXPECT_EQ(list->GetItemState(i) == WIDGETSTATE_SELECTED, i != 1) << i;

    const auto tree = CreateTreeView(10, 150, 200, 200, root, TREEVIEW_DRAGANDDROP);
    const auto file = tree->root->AddNode(u"File"), folder = tree->root->AddNode(u"Folder");
    const int row = tree->GetRowHeight();
    // From the middle of the first row to the middle of the second: with rows of 20 pixels, from y
    // 160 to y 180.
    Drag(iVec2(50, 150 + row / 2), iVec2(50, 150 + row * 3 / 2));
    std::shared_ptr<Object> receiver;
    // Empties the queue, since other events may surround the drop. The source is the node that was
    // dragged and the extra is the one it was dropped on.
    while (PeekEvent())
        if (const Event event = WaitEvent(); event.id == EVENT_WIDGETDROP && event.source == file)
            receiver = event.extra;
    EXPECT_EQ(receiver, folder);
}

TEST_F(OnCamera, ALaterRootLiesAboveAnEarlierOne)
{
    const auto menu = CreateInterface(camera, gui->font, iVec2(10, 10));
    menu->background->SetColor(0, 0, 0, 0);
    AddRed(0, 0, 50, 50, menu->background);
    // Each panel joins the earlier interface when the menu already exists, so tiles made later
    // still have to stay below the red ones. The blue differs from round to round, so the panel
    // before cannot satisfy ShowsColor.
    for (int i = 0; i < 3; i++)
    {
        const auto below = CreatePanel(0, 0, 100, 100, gui->background);
        below->SetColor(0, 0, 0.3f * static_cast<float>(i + 1));
        ASSERT_TRUE(ShowsColor(75, 75, below->GetColor().xyz()));
        EXPECT_TRUE(IsRed(picture.At(25, 25)));
    }
}

TEST_F(OnCamera, NothingOfItStaysWhenItEnds)
{
    const auto combo = CreateComboBox(10, 10, 120, 24, gui->background);
    combo->AddItem(u"item");
    combo->SetPopupColor(1, 0, 0, 1, WIDGETCOLOR_POPUP);
    const auto loose = AddRed(200, 10, 50, 50, gui->background);
    combo->OpenList();
    const auto showsboth = [](const Picture& picture)
    {
        const iVec4 red = FindPixels(picture, IsRed);
        // Red left of x 130 comes from the open list, and the right edge at 200 + 50 - 1 = 249
        // from the loose panel, so both are in the picture.
        return red.x < 130 && red.z == 249;
    };
    EXPECT_TRUE(Shows(showsboth));
    loose->SetParent(nullptr);
    // The pointers held here keep the combo box and the panel alive, so their destruction cannot
    // be what clears the picture.
    gui = nullptr;
    EXPECT_FALSE(combo->open);
    EXPECT_TRUE(ShowsNoRed());
}

TEST_F(OnCamera, AComboBoxOpensItsListAboveTheOtherWidgets)
{
    Frame();
    // So close to the lower edge, a list of 60 items has to open upwards, where it covers the red
    // panel.
    const auto combo = CreateComboBox(10, 300, 120, 24, gui->background);
    for (int i = 0; i < 60; i++) combo->AddItem(WString(i));
    const auto red = AddRed(20, 100, 50, 50, gui->background);
    ASSERT_TRUE(ShowsRed(iVec4(20, 100, 69, 149)));
    Click(iVec2(20, 310));
    EXPECT_TRUE(ShowsNoRed());

    const auto bar = combo->list->scrollbar;
    // Five pixels inside the lower right corner of the scrollbar, which has to scroll the list
    // without closing it.
    Click(bar->GetPosition(true) + bar->size - iVec2(5, 5));
    EXPECT_TRUE(combo->open);
    EXPECT_GT(bar->GetValue(), 0);
    // Hits a row just above the combo box. Choosing it closes the list and gives the focus back to
    // the combo box.
    Click(iVec2(20, 290));
    EXPECT_FALSE(combo->open);
    EXPECT_GT(combo->GetSelectedItem(), 5);
    EXPECT_EQ(gui->GetFocus(), combo);
    EXPECT_TRUE(ShowsRed(iVec4(20, 100, 69, 149)));

    // The second round clicks the scrollbar first, which must not keep the arrow and Enter keys
    // from reaching the list.
    for (const bool scroll : { false, true })
    {
        const int selected = combo->GetSelectedItem();
        Click(iVec2(20, 310));
        if (scroll) Click(combo->list->scrollbar->GetPosition(true) + iVec2(5, 5));
        for (const int key : { KEY_UP, KEY_ENTER }) Send(EVENT_KEYDOWN, key);
        EXPECT_FALSE(combo->open);
        EXPECT_EQ(combo->GetSelectedItem(), selected - 1);

        Click(iVec2(20, 310));
        if (scroll) Click(combo->list->scrollbar->GetPosition(true) + iVec2(5, 5));
        Click(iVec2(400, 20));
        EXPECT_FALSE(combo->open);
        // The combo box and the red panel remain; the closed list must not stay among the kids.
        EXPECT_EQ(gui->background->kids.size(), 2u);
    }
}

}
