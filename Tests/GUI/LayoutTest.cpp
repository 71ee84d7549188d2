/*
 * Checks where widgets end up when their parent, the window, the GUI scale or their place in the
 * tree changes. The tests build widgets under the GUI root, change one of these, and compare
 * shapes, drawn blocks, slider values or the order of kids. Several go there and back again,
 * because rounding and clamping must not leave a trace. Others feed in widgets without a root and
 * extreme numbers, where it matters mainly that the calls return. Settle() comes before a
 * comparison wherever waiting events take part in the result.
 */
#include "Tests/GUI/Fixture.h"

#include "Files/System.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/ProgressBar.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"

#include <random>
#include <sstream>

using namespace Corvane;

namespace
{

class LayoutTest : public GuiTest
{
protected:
    // Packs x, y, width and height into one value, so that a single comparison covers both
    // position and size.
    static iVec4 Shape(const std::shared_ptr<Widget>& widget) { return iVec4(widget->position, widget->size); }
};

}

TEST_F(LayoutTest, KeepsTheDistancesThatAreAnchored)
{
    struct Case
    {
        // Left, right, top and bottom, in the order SetLayout takes them; 1 holds the distance to
        // that side.
        iVec4 layout;
        iVec4 after; // the parent has grown by 50 and 30
    };
    // The kid starts at 10, 20 with 100 by 40. With left and right held the width takes the
    // growth, 100 + 50 = 150; with the right side alone the kid moves instead, 10 + 50 = 60. With
    // neither side held it stays where it was, just as if left were held. Height follows the same
    // rule with 30.
    const Case cases[] = {
        { { 1, 0, 1, 0 }, { 10, 20, 100, 40 } }, { { 1, 1, 1, 0 }, { 10, 20, 150, 40 } },
        { { 0, 1, 1, 0 }, { 60, 20, 100, 40 } }, { { 0, 0, 0, 0 }, { 10, 20, 100, 40 } },
        { { 1, 0, 1, 1 }, { 10, 20, 100, 70 } }, { { 1, 0, 0, 1 }, { 10, 50, 100, 40 } },
        { { 1, 1, 1, 1 }, { 10, 20, 150, 70 } }, { { 0, 1, 0, 1 }, { 60, 50, 100, 40 } },
    };
    for (const Case& c : cases)
    {
        const auto parent = CreatePanel(0, 0, 300, 200, gui->background);
        parent->SetPadding(5, 7, 3, 2);
        const auto kid = Add("", 10, 20, 100, 40, parent);
        kid->SetLayout(c.layout.x, c.layout.y, c.layout.z, c.layout.w);
        // One pixel aside first, so that the next call is a real change and not the shape the kid
        // already has.
        kid->SetShape(11, 20, 100, 40);
        kid->SetShape(10, 20, 100, 40); // records the distances
        parent->SetShape(0, 0, 350, 230);
        EXPECT_EQ(Shape(kid), c.after) << c.layout.x << c.layout.y << c.layout.z << c.layout.w;
        parent->SetShape(0, 0, 300, 200);
        EXPECT_EQ(Shape(kid), iVec4(10, 20, 100, 40));
        // Takes the parent out of the tree, so that the next case starts without it.
        parent->SetParent(nullptr);
    }
}

TEST_F(LayoutTest, FollowsTheWindow)
{
    const auto panel = CreatePanel(10, 10, WIDTH - 20, 50, gui->background);
    panel->SetLayout(1, 1, 0, 1);
    const auto inner = Add("", 0, 0, 30, 30, panel);
    inner->SetLayout(0, 1, 1, 0);
    window->SetShape(X, Y, WIDTH + 100, HEIGHT + 40);
    Settle();
    EXPECT_EQ(gui->background->size, iVec2(WIDTH + 100, HEIGHT + 40));
    // Held left, right and at the bottom: the width goes from 380 to 480, and y from 10 to 50 as
    // the window grows by 40. inner holds the right side, so it moves by 100 within the panel and
    // lies at 10 + 100 = 110 in the window.
    EXPECT_EQ(Shape(panel), iVec4(10, 50, WIDTH + 80, 50));
    EXPECT_EQ(inner->GetPosition(true), iVec2(110, 50));
    window->SetShape(X, Y, 5, 5); // narrower than the distances: nothing is left, nothing breaks
    Settle();
    window->SetShape(X, Y, WIDTH, HEIGHT);
    Settle();
    // The anchored distances must outlive the squeeze: had they been taken anew from the tiny
    // shape, the panel wouldn't come back to its old one.
    EXPECT_EQ(Shape(panel), iVec4(10, 10, WIDTH - 20, 50));
}

TEST_F(LayoutTest, ScalesShapesAndGoesBack)
{
    const auto panel = CreatePanel(10, 20, 200, 100, gui->background, PANEL_GROUP);
    const auto left = Add("", 10, 20, 100, 30, panel), wide = Add("", 0, 50, 160, 10, panel);
    wide->SetLayout(1, 1, 1, 0);
    for (float scale : { 1.5f, 2.0f, 1.0f })
    {
        const float old = gui->scale;
        // A hundred small steps instead of one jump: if each step rounded the result of the one
        // before, the error would add up and the shapes below would be off by some pixels.
        for (int i = 1; i <= 100; ++i) gui->SetScale(old + (scale - old) * static_cast<float>(i) / 100); // by a slider
        const auto scaled = [=](int value) { return static_cast<int>(std::lround(static_cast<float>(value) * scale)); };
        EXPECT_EQ(Shape(panel), iVec4(scaled(10), scaled(20), scaled(200), scaled(100)));
        EXPECT_EQ(Shape(left), iVec4(scaled(10), scaled(20), scaled(100), scaled(30)));
        EXPECT_EQ(Shape(wide), iVec4(0, scaled(50), scaled(160), scaled(10)));
        // The group style takes 40 of the 200 in width, and that part scales along: at 2 the panel
        // is 400 wide and leaves 320 inside, just what wide fills.
        EXPECT_EQ(panel->ClientSize().x, scaled(160));
        EXPECT_EQ(gui->background->size, iVec2(WIDTH, HEIGHT));
    }
    // Zero, negative and not-a-number are ignored. The lock count must be back at 0, so no path
    // through SetScale may leave a lock behind.
    for (float scale : { 0.0f, -1.0f, std::nanf("") }) gui->SetScale(scale);
    EXPECT_EQ(gui->GetScale(), 1);
    EXPECT_EQ(gui->lockcount, 0);
}

/// What a widget and those below it look like.
static std::string Describe(Widget& widget)
{
    // Draws before reading, so that anything a widget puts off until it is drawn is part of the
    // text.
    widget.Draw(0, 0, widget.size.x, widget.size.y);
    std::ostringstream text;
    const auto add = [&](const auto&... numbers) { ((text << numbers << ' '), ...); };
    const iVec4& padding = widget.padding;
    add(widget.position.x, widget.position.y, widget.size.x, widget.size.y, padding.x, padding.y, padding.z, padding.w);
    for (const WidgetBlock& block : widget.blocks)
        if (!block.hidden)
            add('|', block.position.x, block.position.y, block.size.x, block.size.y, block.radius, block.text.ToUtf8());
    for (const auto& kid : widget.kids)
        if (!kid->hidden) text << "\n  " << Describe(*kid);
    return text.str();
}

TEST_F(LayoutTest, AWidgetLooksTheSameMadeBeforeOrAfterANewScaleOrShape)
{
    const auto& root = gui->background;
    // Makes the same widgets in the same order on each call, so that an index means the same kind
    // and style in all four lists. The size is multiplied by the scale because the shapes are
    // given in real pixels.
    const auto make = [&](int scale)
    {
        const int w = 90 * scale, h = 60 * scale;
        std::vector<std::shared_ptr<Widget>> widgets = {
            CreateLabel(u"", 0, 0, w, h, root, LABEL_BORDER),
            CreateListBox(0, 0, w, h, root),
            CreateTextField(0, 0, w, h, root),
            CreateTextArea(0, 0, w, h, root),
            CreateProgressBar(0, 0, w, h, root),
            CreateMenu(u"", root),
        };
        for (const int style : { 0, 1 })
        {
            widgets.push_back(CreateComboBox(0, 0, w, h, root, style));
            widgets.push_back(CreateTabber(0, 0, w, h, root, style));
        }
        // The | 0 makes each entry an int, since a braced list in a range-based for must deduce to
        // a single type.
        for (const int style : { 0, PANEL_BORDER | 0, PANEL_GROUP | 0, PANEL_BORDER | PANEL_GROUP, PANEL_SUNKEN | 0 })
            widgets.push_back(CreatePanel(0, 0, w, h, root, style));
        for (const int style : { 0, BUTTON_RADIO | 0, BUTTON_CHECKBOX | 0, BUTTON_TOOLBAR | 0 })
            widgets.push_back(CreateButton(u"", 0, 0, w, h, root, style));
        for (int style = 0; style < 7; ++style) widgets.push_back(CreateSlider(0, 0, w, h, root, style));
        const auto tree = CreateTreeView(0, 0, w, h, root);
        for (int i = 0; i < 9; ++i) tree->root->AddNode(u"Node");
        widgets.push_back(tree);
        for (const auto& widget : widgets)
        {
            for (int i = 0; i < 9; ++i) widget->AddItem(u"Item", i == 2);
            widget->SetText(u"1\n2\n3\n4\n5\n6\n7");
        }
        return widgets;
    };
    // Four ways to the same look: before is on the root while the scale changes, away is detached
    // meanwhile and put back later, after is made at the new scale in its final size, and shaped
    // is made at the new scale but too small and then resized. after is the measure for the other
    // three.
    const auto before = make(1), away = make(1);
    for (const auto& widget : away) widget->SetParent(nullptr);
    gui->SetScale(2);
    const auto after = make(2), shaped = make(1);
    for (const auto& widget : away) widget->SetParent(gui->background);
    for (size_t i = 0; i < after.size(); ++i)
    {
        shaped[i]->SetShape(after[i]->position, after[i]->size);
        for (const int item : { 0, 2 }) shaped[i]->SelectItem(item); // scrolls no farther than the others
        shaped[i]->SetText(after[i]->text);
    }
    Settle();
    for (size_t i = 0; i < after.size(); ++i)
    {
        EXPECT_EQ(Describe(*after[i]), Describe(*before[i])) << i;
        EXPECT_EQ(Describe(*after[i]), Describe(*away[i])) << i;
        EXPECT_EQ(Describe(*after[i]), Describe(*shaped[i])) << i;
    }
}

TEST_F(LayoutTest, AWayToAnotherWindowOrScaleAndBackChangesNothing)
{
    const auto panel = CreatePanel(10, 10, 90, 60, gui->background, PANEL_BORDER | PANEL_GROUP);
    const auto tree = CreateTreeView(110, 10, 90, 107, gui->background);
    const auto list = CreateListBox(210, 10, 90, 107, gui->background);
    const auto area = CreateTextArea(310, 10, 90, 107, gui->background);
    for (int i = 0; i < 30; ++i)
    {
        tree->root->AddNode(WString(i));
        list->AddItem(WString(i));
        area->AddText(WString(i) + u" is a number that is too long for a line\n");
    }
    // Pairs each scroll bar with the widget it belongs to; area appears twice because it has two.
    const std::pair<std::shared_ptr<Widget>, std::shared_ptr<Slider>> scrolled[] = {
        { tree, tree->scrollbars.vertical },
        { list, list->scrollbar },
        { area, area->scrollbars.vertical },
        { area, area->scrollbars.horizontal },
    };
    const auto otherwindow = CreateWindow(u"", 600, 100, 800, 700);
    const auto other = CreateInterface(otherwindow);
    for (const int row : { 0, 7, 30 })
    {
        Settle();
        std::vector<double> values;
        for (const auto& [widget, slider] : scrolled)
        {
            slider->SetValue(row);
            // Emitted by hand, so that whoever listens to the slider hears of the new value.
            EmitEvent(EVENT_WIDGETACTION, slider, row);
        }
        Settle();
        // Read back after settling instead of using row, because a slider may not hold the value
        // it was given, such as 30 at the end of its range.
        for (const auto& [widget, slider] : scrolled) values.push_back(slider->value);
        const Vec4 border = panel->GetColor(WIDGETCOLOR_BORDER);
        // Makes sure there is a real colour to compare; a blank one would match itself after any
        // change.
        EXPECT_GT(border.x, 0.8f);
        const auto compare = [&](const char* way)
        {
            Settle();
            for (size_t i = 0; i < values.size(); ++i)
                EXPECT_EQ(scrolled[i].second->value, values[i]) << way << ' ' << row << ' ' << i;
            EXPECT_EQ(panel->GetColor(WIDGETCOLOR_BORDER), border) << way;
        };
        // Ends on 1, the scale it started with. The sizes and the windows below also end where
        // they began, because compare() expects the starting state after each round.
        for (const float scale : { 1.5f, 0.7f, 1.0f })
        {
            gui->SetScale(scale);
            Settle();
        }
        compare("scale");
        for (const iVec2& size : { iVec2(500, 1000), iVec2(90, 107) }) // all is in sight
        {
            for (const auto& [widget, slider] : scrolled) widget->SetShape(widget->position, size);
            Settle();
        }
        compare("size");
        for (const auto& root : { other, gui })
        {
            panel->SetParent(root->background);
            for (const auto& [widget, slider] : scrolled) widget->SetParent(root->background);
            Settle();
        }
        compare("window");
        panel->ResetColors();
        compare("colours");
    }
}

TEST_F(LayoutTest, MovesWidgetsBetweenParents)
{
    const auto a = CreatePanel(0, 0, 100, 100, gui->background), b = CreatePanel(100, 0, 200, 100, gui->background);
    std::vector<std::shared_ptr<Widget>> kids;
    for (const char* name : { "0", "1", "2", "3" }) kids.push_back(Add(name, 0, 0, 10, 10, a));
    const auto order = [](const std::shared_ptr<Widget>& parent)
    {
        std::string names;
        for (const auto& kid : parent->kids) names += kid->text.ToUtf8();
        return names;
    };

    // The index counts the kids as they are before the move: 0 goes in front of the kid at index
    // 2, which gives 1023. An index equal to the number of kids, as in the 4 below, means the end.
    kids[0]->SetParent(a, 2);
    EXPECT_EQ(order(a), "1023");
    kids[3]->SetParent(a, 0);
    EXPECT_EQ(order(a), "3102");
    kids[3]->SetParent(a, 4);
    EXPECT_EQ(order(a), "1023");
    kids[1]->SetParent(b, 0);
    kids[2]->SetParent(b);
    EXPECT_EQ(order(a) + " " + order(b), "03 12");
    // Siblings form a ring: a holds 0 and 3, so the one after 3 is 0 again. The root has no
    // siblings.
    EXPECT_EQ(kids[0]->GetNextSibling(), kids[3]);
    EXPECT_EQ(kids[3]->GetNextSibling(), kids[0]);
    EXPECT_EQ(kids[0]->GetPrevSibling(), kids[3]);
    EXPECT_EQ(gui->background->GetNextSibling(), nullptr);
    EXPECT_EQ(gui->background->FindChild(u"3"), kids[3]);
    EXPECT_EQ(gui->background->FindChild(u"3", false), nullptr);

    // A move that would make a widget its own ancestor is ignored without an exception. An index
    // out of range throws instead: a has two kids, so 3 lies beyond the end.
    b->SetParent(kids[1]); // into its own kid
    b->SetParent(kids[1], 0);
    b->SetParent(b);
    EXPECT_EQ(b->GetParent(), gui->background);
    EXPECT_THROW(b->SetParent(a, 3), RuntimeException);
    EXPECT_THROW(b->SetParent(a, -1), RuntimeException);
    EXPECT_THROW(b->SetParent(nullptr, 0), RuntimeException);

    // The right distance is now counted to the new parent.
    kids[1]->SetLayout(0, 1, 1, 0);
    kids[1]->SetParent(a);
    a->SetShape(0, 0, 150, 100);
    // In a, which is 100 wide, the kid at x 0 has 90 to its right, so at 150 it lands on 150 - 90
    // - 10 = 50. The 190 it had in b would put it at -50.
    EXPECT_EQ(kids[1]->position.x, 50);
}

/// Widgets of a script's own, without a window, and those whose window is gone.
TEST_F(LayoutTest, WorksWithoutAGuiRoot)
{
    const auto orphan = Add("orphan", 10, 10, 20, 20);
    const auto bare = std::make_shared<Widget>();
    // Lets go of the root first and then of the window, so orphan has lost the root it was made
    // under, while bare never had one. Both must stand the same calls.
    gui = nullptr;
    window = nullptr;
    for (const auto& widget : { std::static_pointer_cast<Widget>(orphan), bare })
    {
        const auto other = std::make_shared<Widget>();
        other->SetParent(widget);
        widget->SetShape(1, 2, 30, 40);
        widget->SetLayout(1, 1, 1, 1);
        widget->UpdateLayout();
        // The point lies outside, and the widget still answers with itself.
        EXPECT_EQ(widget->GetWidgetAtPoint(-5, 0), widget);
        widget->SetText(u"text");
        widget->SetTip(u"tip");
        widget->SetFontScale(2);
        widget->SetCursor(CURSOR_HAND);
        widget->MouseEnter(1, 1);
        widget->MouseMove(1, 1);
        widget->MouseLeave(1, 1);
        widget->Activate();
        widget->SetHidden(true);
        widget->SetHidden(false);
        widget->ResetColors();
        widget->SetColor(1, 0, 0, 1, 0, 20);
        widget->Redraw();
        widget->Paint(0, 0, 5, 5);
        EXPECT_EQ(widget->GetText(), u"text");
        EXPECT_FALSE(widget->GetHidden());
        // Initialize reports failure without a root, yet CreatePanel below still returns a panel
        // for such a parent; just a null parent throws.
        EXPECT_FALSE(other->Initialize(u"", 0, 0, 1, 1, widget, 0));
    }
    EXPECT_THROW(CreatePanel(0, 0, 9, 9, nullptr), RuntimeException);
    EXPECT_TRUE(CreatePanel(0, 0, 9, 9, bare));
}

TEST_F(LayoutTest, BearsAbsurdShapes)
{
    // A fixed seed, so that a crash can be repeated. Nothing is compared here: the test passes if
    // all calls return.
    std::mt19937 random(3);
    const int numbers[] = { 0, 1, -1, 50, 399, 400, -400, 100000, -100000, 0x7FFFFFFF, -0x7FFFFFFF - 1 };
    const auto any = [&] { return numbers[random() % std::size(numbers)]; };
    const auto panel = CreatePanel(0, 0, 100, 100, gui->background, PANEL_BORDER);
    panel->SetText(u"caption");
    const auto kid = Add("", 0, 0, 10, 10, panel);
    for (int i = 0; i < 300; ++i)
    {
        const std::shared_ptr<Widget> widget = i % 2 ? std::static_pointer_cast<Widget>(kid) : panel;
        widget->SetShape(any(), any(), any(), any());
        widget->SetLayout(random() % 2, random() % 2, random() % 2, random() % 2);
        widget->SetRadius(any());
        // Halved, so that two opposite paddings still add up within an int even at the largest and
        // smallest numbers.
        widget->SetPadding(any() / 2, any() / 2, any() / 2, any() / 2);
        gui->GetWidgetAtPoint(any(), any());
        // Settles on each tenth round, so that several changes pile up before the waiting events
        // and paints are handled.
        if (i % 10 == 0) Settle();
    }
    for (float scale : { 1e9f, 1e-9f, 1.0f })
    {
        gui->SetScale(scale);
        Settle();
    }
}
