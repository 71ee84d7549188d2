/*
 * Changes widgets and then checks the result by pixels, by the draw counts of probes or by the
 * blocks a widget made when drawn. Drawing in the window waits for the event queue, so a test has
 * to call Settle between a change and its check. Tests of blocks call Draw themselves and need no
 * Settle.
 */
#include "Tests/GUI/Fixture.h"
#include "Tests/Support/Picture.h"

#include "Files/Stream.h"
#include "Files/System.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/TextField.h"
#include "Graphics/Font.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Graphics/TextOrder.h"

using namespace Corvane;

namespace
{

class DrawingTest : public GuiTest
{
protected:
    // The plain background gives 51 here, which is 0.2 * 255, and a red widget 255.
    static int Red(int x, int y) { return Input::GetPixel(X + x, Y + y).r; }
};

}

TEST_F(DrawingTest, OnlyWhatChangedIsDrawnAgain)
{
    const auto a = Add("a", 10, 10, 50, 50), b = Add("b", 100, 100, 50, 50), inner = Add("inner", 5, 5, 10, 10, b);
    // Reading the counts also sets them to 0, so a call reports what was drawn since the call
    // before.
    const auto draws = [&]
    {
        Settle();
        return iVec3(std::exchange(a->draws, 0), std::exchange(b->draws, 0), std::exchange(inner->draws, 0));
    };
    draws();
    for (int i = 0; i < 20; ++i) Settle();
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    a->SetColor(1, 0, 0);
    EXPECT_EQ(draws(), iVec3(1, 0, 0));
    a->SetColor(1, 0, 0);
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    inner->SetText(u"new");
    EXPECT_EQ(draws(), iVec3(0, 1, 1));

    // Locks are counted: after two of them one Unlock draws nothing yet.
    b->Lock();
    b->Lock();
    inner->SetText(u"newer");
    b->Unlock();
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    b->Unlock();
    EXPECT_EQ(draws(), iVec3(0, 1, 1));
    gui->Lock();
    a->SetText(u"new");
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    // Unlocking the interface draws the whole tree, though a alone had changed.
    gui->Unlock();
    EXPECT_EQ(draws(), iVec3(1, 1, 1));

    b->SetHidden(true);
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    // Changes to a kid of a hidden widget cost no drawing and are caught up with when b is shown.
    inner->SetText(u"unseen");
    inner->SetColor(1, 1, 1);
    EXPECT_EQ(draws(), iVec3(0, 0, 0));
    b->SetHidden(false);
    EXPECT_EQ(draws(), iVec3(0, 1, 1));
    b->Collapse();
    EXPECT_EQ(draws(), iVec3(0, 1, 0));
    b->Toggle();
    EXPECT_EQ(draws(), iVec3(0, 1, 1));
}

TEST_F(DrawingTest, NoPixelStaysBehind)
{
    const auto widget = Add("", 10, 10, 50, 50);
    widget->SetColor(1, 0, 0);
    Settle();
    EXPECT_EQ(Red(30, 30), 255);
    widget->SetShape(200, 100, 20, 20);
    Settle();
    EXPECT_EQ(Red(30, 30), 51);
    EXPECT_EQ(Red(210, 110), 255);
    widget->SetHidden(true);
    Settle();
    EXPECT_EQ(Red(210, 110), 51);
    widget->SetHidden(false);
    Settle();
    EXPECT_EQ(Red(210, 110), 255);
    const auto panel = Add("", 20, 20, 300, 200);
    Settle();
    // The position counts from the parent: 200,100 in a panel at 20,20 covers 220 to 240 across,
    // so 230 is inside and 210 is free.
    widget->SetParent(panel);
    Settle();
    EXPECT_EQ(Red(210, 110), 51);
    EXPECT_EQ(Red(230, 130), 255);
    // A lock on the widget must not stop its old place in the panel from being painted over.
    widget->Lock();
    widget->SetParent(gui->background, 0);
    widget->Unlock();
    Settle();
    EXPECT_EQ(Red(230, 130), 51);
    widget->SetParent(panel);
    Settle();
    EXPECT_EQ(Red(230, 130), 255);
    widget->SetParent(nullptr);
    Settle();
    EXPECT_EQ(Red(230, 130), 51);
}

TEST_F(DrawingTest, NothingShinesThroughFromBefore)
{
    const auto widget = Add("", 10, 10, 50, 50);
    widget->SetColor(1, 0, 0);
    Settle();
    EXPECT_EQ(Red(30, 30), 255);
    // Half red over black gives 128. Were the last picture left underneath, the red would stay at
    // 255 from the widget, or climb from 128 to 191 and 223.
    gui->background->SetColor(1, 0, 0, 0.5f);
    widget->SetHidden(true);
    for (int i = 0; i < 3; ++i)
    {
        gui->background->Redraw();
        Settle();
        EXPECT_NEAR(Red(30, 30), 128, 1) << i;
    }
    gui->background->SetColor(0, 0, 0, 0);
    Settle();
    EXPECT_EQ(Red(30, 30), 0);
    gui->background->SetColor(1, 0, 0);
    Settle();
    EXPECT_EQ(Red(30, 30), 255);
    // A locked interface draws nothing new, yet the window must still show its last picture when
    // told to repaint.
    gui->Lock();
    window->Invalidate(0, 0, WIDTH, HEIGHT);
    Settle();
    EXPECT_EQ(Red(30, 30), 255);
    gui->Unlock();
    gui->background->SetHidden(true);
    Settle();
    EXPECT_EQ(Red(30, 30), 0);
}

TEST_F(DrawingTest, ColoursFade)
{
    const auto widget = Add("", 0, 0, 50, 50);
    widget->SetColor(0, 0, 0);
    // GetColor answers with the goal at once, while color[0] moves there over the time given last.
    widget->SetColor(1, 0, 0, 1, WIDGETCOLOR_BACKGROUND, 100);
    EXPECT_EQ(widget->GetColor(), Vec4(1, 0, 0, 1));
    EXPECT_EQ(widget->color[0], Vec4(0, 0, 0, 1));
    EXPECT_TRUE(WaitFor([&] { return widget->color[0].x > 0; }));
    EXPECT_LT(widget->color[0].x, 1);
    EXPECT_TRUE(WaitFor([&] { return widget->color[0].x == 1 && Red(25, 25) == 255; }));
    widget->draws = 0;
    Sleep(40);
    Settle();
    EXPECT_EQ(widget->draws, 0); // the timer is gone

    // The plain SetColor must end the long fade, or the colour would drift away from green.
    widget->SetColor(0, 0, 0, 1, 0, 10000);
    widget->SetColor(0, 1, 0);
    Sleep(20);
    Settle();
    EXPECT_EQ(widget->color[0], Vec4(0, 1, 0, 1));
    // This fade has just begun when the interface goes away; widget keeps the probe alive, and the
    // steps still due must do no harm.
    widget->SetColor(0, 0, 0, 1, 0, 20);
    const std::weak_ptr<Probe> weak = widget;
    gui = nullptr;
    Sleep(30);
    Settle();
    EXPECT_THROW(widget->SetColor(0, 0, 0, 1, 13), RuntimeException);
    EXPECT_THROW(widget->GetColor(-1), RuntimeException);
}

TEST_F(DrawingTest, KidsWithoutOwnColoursFollowTheScheme)
{
    // below has no colour of its own, so it takes the scheme's and not that of its parent own.
    // orphan has lost its parent and is out of the tree, yet must still be reached.
    const auto panel = Add("", 0, 0, 50, 50), kid = Add("", 0, 0, 9, 9, panel), own = Add("", 0, 0, 9, 9, panel),
               below = Add("", 0, 0, 5, 5, own);
    auto parent = Add("", 0, 0, 9, 9);
    const auto orphan = Add("", 0, 0, 5, 5, parent);
    parent->SetParent(nullptr);
    parent = nullptr;
    gui->background->SetColor(0, 0, 0, 0);
    own->SetColor(0, 1, 0);
    const Vec4 red(1, 0, 0, 1);
    gui->SetColor(red, WIDGETCOLOR_BACKGROUND);
    for (const auto& widget : { panel, kid, below, orphan }) EXPECT_EQ(widget->GetColor(), red);
    EXPECT_EQ(own->GetColor(), Vec4(0, 1, 0, 1));
    EXPECT_EQ(gui->background->GetColor(), Vec4(0, 0, 0, 0));
}

TEST_F(DrawingTest, ValuesStayInTheirRange)
{
    const auto widget = Add("", 0, 0, 50, 50);
    const auto set = [&](double value) { return widget->SetValue(value), widget->GetValue(); };
    EXPECT_EQ(set(12), 9);
    EXPECT_EQ(set(-3), 0);
    // The limits are the wrong way round; the upper one wins, so 0 becomes 1.
    widget->SetRange(3, 1);
    EXPECT_EQ(widget->GetValue(), 1);
    widget->SetRange(3, 1, 5);
    EXPECT_EQ(widget->rangestep, 5);
    // Not a number as a limit means none on that side, so -1000 stays.
    widget->SetRange(std::nan(""), 5);
    EXPECT_EQ(set(-1000), -1000);
    EXPECT_TRUE(std::isnan(set(std::nan(""))));
    Settle();
    widget->draws = 0;
    // Such a value differs even from itself, so a plain comparison would draw again here.
    widget->SetValue(std::nan(""));
    Settle();
    EXPECT_EQ(widget->draws, 0);
    // The radius is held to half the shorter side: 10 / 2 is 5, not 200.
    widget->SetRadius(200);
    widget->SetShape(0, 0, 30, 10);
    EXPECT_EQ(widget->GetRadius(), 5);
}

TEST_F(DrawingTest, LabelsCutTheirText)
{
    const auto label = CreateLabel(u"The quick brown fox", 0, 0, 80, 20, gui->background, LABEL_TRUNCATE);
    // Draws directly and gives - when the block is hidden, as it is when not even the dots fit.
    const auto shown = [&]
    {
        label->Draw(0, 0, 0, 0);
        return label->blocks[0].hidden ? WString(u"-") : label->blocks[0].text;
    };
    const WString cut = shown();
    ASSERT_TRUE(cut.ends_with(u"..."));
    EXPECT_LE(gui->GetTextWidth(nullptr, 1, cut, false), 80);
    // The cut is the longest that fits: a cut of 12 characters keeps 9 before its dots, and with a
    // tenth it must be wider than 80.
    EXPECT_GT(gui->GetTextWidth(nullptr, 1, label->text.Left(cut.GetSize() - 2) + u"...", false), 80);
    label->SetShape(0, 0, 300, 20);
    EXPECT_EQ(shown(), label->text);
    label->SetShape(0, 0, 5, 20);
    EXPECT_EQ(shown(), u"-");
    label->SetShape(0, 0, 80, 20);
    label->SetText(u"أدا لوفلايس كونتيسة لوفلايس");
    // ArrangeLine gives the characters from left to right as they are seen, so the dots come
    // first.
    EXPECT_EQ(ArrangeLine(shown()).front().code, U'.') << "an Arabic text ends at its left";

    constexpr std::u16string_view signs[] = {
        u"\U0001F600",
        u"\U0001F1E9\U0001F1EA",                       // a flag
        u"\U0001F468\u200D\U0001F469\u200D\U0001F467", // a family
        u"\U0001F44D\U0001F3FD",
        u"1\uFE0F\u20E3",
        u"e\u0301\u0323",
        u"\u05E9\u05C1\u05B8",
    };
    // A sign is several UTF-16 units seen as one character, and a cut inside it would break it.
    // The flag has 4 units: the dots may stand at 4 or 8, not at 6. Forty widths move the cut
    // across the signs.
    for (const auto& sign : signs)
    {
        WString text;
        for (int i = 0; i < 40; ++i) text += sign;
        label->SetText(text);
        for (int width = 100; width < 140; ++width)
        {
            label->SetShape(0, 0, width, 20);
            EXPECT_EQ(shown().find(u"...") % sign.size(), 0u) << text.Left(9).ToUtf8() << ' ' << width;
        }
    }

    // These 1.5 million units must not all be measured to find a cut of fewer than 20.
    WString book;
    for (int i = 0; i < 500000; ++i) book += u"\u0416\u4E00 ";
    label->SetText(book);
    const clock_t start = clock();
    EXPECT_LT(shown().GetSize(), 20);
    EXPECT_LT(clock() - start, CLOCKS_PER_SEC / 2) << "only what fits is measured";
}

TEST_F(DrawingTest, PicturesStandWhereTheAlignmentSays)
{
    const auto picture = CreatePixmap(40, 20);
    const auto panel = CreatePanel(0, 0, 100, 80, gui->background);
    panel->SetPadding(4, 6, 2, 8);
    // COVER takes the larger scale, 80 / 20 = 4, so a width of 160 starts at (100 - 160) / 2 =
    // -30. FIT takes the smaller, 100 / 40 = 2.5, giving 100 by 50. With 9, which has no name
    // here, the picture starts at the padding and shrinks by it: 40 - 4 - 6 by 20 - 2 - 8.
    const std::pair<int, iVec4> cases[] = {
        { PIXMAP_CENTER, { 30, 30, 40, 20 } }, { PIXMAP_CONTAIN, { 33, 32, 30, 15 } },
        { PIXMAP_COVER, { -30, 0, 160, 80 } }, { PIXMAP_STRETCH, { 0, 0, 100, 80 } },
        { PIXMAP_FIT, { 0, 15, 100, 50 } },    { 9, { 4, 2, 30, 10 } },
    };
    for (const auto& [alignment, expected] : cases)
    {
        panel->SetPixmap(picture, static_cast<PixmapAlignment>(alignment));
        panel->Draw(0, 0, 0, 0);
        EXPECT_FALSE(panel->blocks[1].hidden);
        EXPECT_EQ(iVec4(panel->blocks[1].position, panel->blocks[1].size), expected) << alignment;
    }
    panel->SetPixmap(nullptr);
    panel->Draw(0, 0, 0, 0);
    EXPECT_TRUE(panel->blocks[1].hidden);
}

/// A GUI root of its own measures with its font and draws at once.
TEST_F(DrawingTest, NeedsNoWindow)
{
    const auto bare = std::make_shared<Interface>();
    const auto root = std::make_shared<Probe>();
    ASSERT_TRUE(root->Initialize(u"", 0, 0, 10, 10, bare, 0));
    bare->background = root;
    bare->SetSize(iVec2(200, 100));
    EXPECT_EQ(root->size, iVec2(200, 100));
    root->draws = 0;
    root->SetText(u"text");
    EXPECT_EQ(root->draws, 1);
    EXPECT_EQ(bare->GetWidgetAtPoint(199, 99), root);
    EXPECT_EQ(bare->GetWidgetAtPoint(200, 99), nullptr);

    EXPECT_EQ(bare->GetTextWidth(nullptr, 1, u"text", false), 0);
    bare->font = LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    ASSERT_TRUE(bare->font);
    // A null font means the interface's own; scale 2 asks for 24, twice its base of 12.
    EXPECT_EQ(bare->GetTextWidth(nullptr, 2, u"text", false), bare->font->GetTextWidth(u"text", 24));
    EXPECT_GT(bare->GetLineHeight(nullptr, 1, false), bare->GetFontHeight(nullptr, 1, false));
}

/// Also when it is the same icon as before: its colours, or its file, may have changed.
TEST_F(DrawingTest, IconsAreShownAsTheyAre)
{
    const auto file = CreateBufferStream();
    file->WriteString("<svg xmlns='http://www.w3.org/2000/svg' width='16' height='16'><rect width='16' height='16' "
                      "fill='red'/></svg>",
                      false);
    // Writing leaves the position at the end, where LoadIcon would find nothing to read.
    file->Seek(0);
    const auto icon = LoadIcon(file);
    ASSERT_TRUE(icon);
    const auto& root = gui->background;
    const std::pair<std::shared_ptr<Widget>, iVec2> cases[] = {
        { CreatePanel(10, 10, 40, 40, root), iVec2(30, 30) },
        { CreateButton(u"", 60, 10, 40, 40, root), iVec2(80, 30) },
        { CreateTextField(110, 10, 100, 40, root), iVec2(122, 30) },
    };
    root->SetColor(1, 1, 1, 1, WIDGETCOLOR_FOREGROUND);
    for (const auto& [widget, place] : cases)
    {
        SCOPED_TRACE(place.x);
        const auto getcolor = [&]
        {
            Settle();
            const Input::Color color = Input::GetPixel(X + place.x, Y + place.y);
            return iVec3(color.r, color.g, color.b);
        };
        icon->SetColor(Vec4(1, 0, 0, 1));
        widget->SetIcon(icon);
        EXPECT_EQ(getcolor(), iVec3(255, 0, 0));
        icon->SetColor(Vec4(0, 1, 0, 1));
        widget->SetIcon(icon);
        EXPECT_EQ(getcolor(), iVec3(0, 255, 0));
        // No SetIcon here: Redraw alone has to take up the new colour.
        icon->SetColor(Vec4(0, 0, 1, 1));
        widget->Redraw();
        EXPECT_EQ(getcolor(), iVec3(0, 0, 255));
    }
}

TEST_F(DrawingTest, PanelsLabelsAndIconsLookTheSameAtEveryScale)
{
    const auto& root = gui->background;
    const auto group = CreatePanel(10, 10, 180, 100, root, PANEL_GROUP);
    group->SetText(u"Network");
    CreateLabel(u"Name:", 0, 0, 60, 24, group, LABEL_RIGHT | LABEL_MIDDLE);
    CreateLabel(u"A long text that does not fit", 66, 0, 70, 24, group, LABEL_MIDDLE | LABEL_TRUNCATE);
    CreateLabel(u"Border", 0, 30, 60, 24, group, LABEL_CENTER | LABEL_MIDDLE | LABEL_BORDER);
    const auto sunken = CreatePanel(200, 10, 90, 100, root, PANEL_SUNKEN);
    sunken->SetText(u"Sunken");
    const auto round = CreatePanel(300, 10, 90, 100, root, PANEL_BORDER);
    round->SetRadius(12);
    round->SetText(u"Round");
    round->SetColor(gui->colors[WIDGETCOLOR_SELECTION]);
    const InterfaceIcons& icons = gui->icons;
    const auto row = CreatePanel(10, 120, 380, 40, root, PANEL_SUNKEN);
    int x = 8;
    for (const auto& icon : { icons.knobright, icons.knobdown, icons.arrowright, icons.arrowleft, icons.arrowup,
                              icons.arrowdown, icons.corner, icons.nodearrow, icons.comboarrow, icons.checkmark })
    {
        const auto cell = CreatePanel(x, 8, 24, 24, row);
        cell->SetIcon(icon);
        x += 36;
    }
    // Stays empty until scale 1 has filled it, so that picture is compared with itself and the
    // larger ones with it.
    Picture first;
    for (float scale : { 1.0f, 1.5f, 2.0f })
    {
        gui->SetScale(scale);
        // The window grows along with the scale, so the same part of the interface is in view.
        window->SetShape(X, Y, static_cast<int>(WIDTH * scale), static_cast<int>(180 * scale));
        Settle();
        const Picture panels(Input::GetPicture({ X, Y, window->ClientSize().x, window->ClientSize().y }));
        panels.Save("gui-panels-" + std::to_string(static_cast<int>(scale * 100)));
        if (!first) first = panels;
        EXPECT_LT(panels.Compare(first), 0.1f) << scale;
    }
}
