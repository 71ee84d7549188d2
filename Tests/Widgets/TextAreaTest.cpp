/*
 * Checks how a text area breaks text into rows, shows its scrollbars, scrolls, copies and
 * repaints. Most tests set a text, let the events settle and then read the rows in sight from the
 * area's blocks; a few compare pixels of the window or add up the painted areas. The layout may
 * depend on the scrollbars and these on the layout, so results are read only after Settle(), which
 * AddArea() and Rows() call themselves.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "Files/Dialogs.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/TextArea.h"

#include <random>

using namespace Corvane;

namespace
{

class TextAreaTest : public WidgetTest
{
protected:
    // The x position allows two areas side by side, as the comparison of added and whole texts
    // needs.
    std::shared_ptr<TextArea> AddArea(int style = TEXTAREA_DEFAULT, int x = 10)
    {
        const auto area = CreateTextArea(At(x), At(10), At(150), At(100), gui->background, style);
        Settle();
        return area;
    }

    /// The rows in sight, at this font 5 to 7.
    static Lines Rows(const TextArea& area)
    {
        Settle();
        Lines rows;
        // The blocks also contain parts that are not text, and these are skipped.
        for (const WidgetBlock& block : area.blocks)
            if (block.istext) rows.push_back(block.text.ToUtf8());
        return rows;
    }
};

}

TEST_F(TextAreaTest, ShowsScrollbarsWhenTheTextNeedsThem)
{
    // Eight lines are more than the 5 to 7 rows in sight and need the vertical bar. With word wrap
    // the horizontal bar stays hidden even for a single word wider than the box.
    const struct
    {
        int style;
        const char* text;
        bool horizontal, vertical;
    } cases[] = {
        { TEXTAREA_DEFAULT, "", false, false },
        { TEXTAREA_DEFAULT, "1\n2\n3", false, false },
        { TEXTAREA_DEFAULT, "1\n2\n3\n4\n5\n6\n7\n8", false, true },
        { TEXTAREA_DEFAULT, "A line that is wider than the box", true, false },
        { TEXTAREA_DEFAULT, "A line that is wider than the box\n2\n3\n4\n5\n6\n7\n8", true, true },
        { TEXTAREA_WORDWRAP, "A line that is wider than the box", false, false },
        { TEXTAREA_WORDWRAP, "OneWordThatIsWiderThanTheWholeBox", false, false },
        { TEXTAREA_WORDWRAP,
          "one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen "
          "sixteen seventeen eighteen nineteen twenty",
          false, true },
    };
    ForEachScale(
        [&]
        {
            for (const auto& [style, text, horizontal, vertical] : cases)
            {
                const auto area = AddArea(style);
                area->SetText(text);
                Settle();
                EXPECT_EQ(!area->scrollbars.horizontal->hidden, horizontal) << text;
                EXPECT_EQ(!area->scrollbars.vertical->hidden, vertical) << text;
                // The bars must also disappear again when a text no longer needs them.
                area->SetText(u"short");
                Settle();
                EXPECT_TRUE(area->scrollbars.horizontal->hidden && area->scrollbars.vertical->hidden) << text;
                // Removed, so that the area of the next case does not share its place with this
                // one.
                area->SetParent(nullptr);
            }
        });
}

TEST_F(TextAreaTest, TheWholeFrameShowsTheFocusOfAScrollbar)
{
    const auto area = AddArea();
    // Too wide and too long, so that both bars are there to be clicked.
    area->SetText(u"A line that is wider than the box\n2\n3\n4\n5\n6\n7\n8");
    const auto button = CreateButton(u"a", 200, 10, 80, 30, gui->background);
    // The blue part of a pixel tells the focus colour of the frame, above 200, from its usual
    // colour, below 100.
    const auto get = [&](int x, int y) { return Input::GetPixel(Locate(area, x, y).x, Locate(area, x, y).y).b; };
    for (const auto& bar : { area->scrollbars.horizontal, area->scrollbars.vertical })
    {
        Click(bar, 5, 5);
        EXPECT_GT(get(50, 0), 200) << "above";
        EXPECT_GT(get(149, 50), 200) << "at the right";
        // Clicking the button takes the focus away, and the frame must lose its colour at the same
        // two places.
        Click(button, 5, 5);
        EXPECT_LT(get(50, 0), 100) << "above";
        EXPECT_LT(get(149, 50), 100) << "at the right";
    }
}

/// They reach into the lines around theirs, whichever of those is painted.
TEST_F(TextAreaTest, StackedSignsStayWhole)
{
    const auto area = AddArea();
    // Two dots below and three circumflexes above the letter stack up beyond its own row, into
    // those of both neighbours.
    area->SetText(u"A\na\u0323\u0323\u0302\u0302\u0302\nA");
    const auto grab = [&]
    {
        std::vector<int> pixels;
        Settle();
        for (int y = 0; y < 50; ++y)
            for (int x = 4; x < 14; ++x)
                pixels.push_back(Input::GetPixel(Locate(area, x, y).x, Locate(area, x, y).y).r);
        return pixels;
    };
    const auto whole = grab();
    // Painting strips of one pixel in height means that a strip often lies in one row only. The
    // signs reaching in from the next row have to be drawn there too, or the picture would differ
    // from the one taken before.
    for (int y = 0; y < 50; ++y)
    {
        area->Paint(0, y, 150, 1);
        Settle();
    }
    EXPECT_EQ(grab(), whole);
}

TEST_F(TextAreaTest, BreaksLinesBetweenWords)
{
    const auto area = AddArea(TEXTAREA_WORDWRAP);
    // A break of \r\n counts once, an empty line keeps its row, and blanks or tabs that begin a
    // line stay. The word that is too long gets a row to itself and is not cut.
    area->SetText(u"The quick brown fox jumps over\r\n  indented\n\n\tand ThisWordIsMuchTooLongForTheBox x");
    EXPECT_EQ(Rows(*area), Lines({ "The quick brown fox", "jumps over", "  indented", "", "\tand",
                                   "ThisWordIsMuchTooLongForTheBox", "x" }));
    // With 100 instead of 150 in width less fits into the first row, and at half the font size
    // more does. Both changes must break the text anew.
    area->SetShape(10, 10, 100, 200);
    EXPECT_EQ(Rows(*area).front(), "The quick");
    area->SetFontScale(0.5f);
    EXPECT_EQ(Rows(*area).front(), "The quick brown fox jumps");
}

/// Chinese and Japanese have no blanks between words. No row begins with a closing mark or ends with an opening one.
TEST_F(TextAreaTest, BreaksLinesOfTextsWithoutBlanks)
{
    const auto area = AddArea(TEXTAREA_WORDWRAP);
    // The last character takes two UTF-16 units, and the only blank stands between "level" and
    // "1".
    const std::u16string sentence = u"\u6F22\u5B57\u3002\u300C\u304B\u306A\u300D\u3068level 1\U00020B9F";
    std::u16string text;
    for (int i = 0; i < 5; ++i) text += sentence;
    // High enough for all rows, since Rows() returns just those in sight.
    area->SetShape(10, 10, 150, 300);
    area->SetText(WString(text));
    const Lines rows = Rows(*area);
    EXPECT_GT(rows.size(), 5);
    WString joined;
    for (const std::string& row : rows)
    {
        const WString shown = row;
        // A break at the blank after "level" swallows it, so it is put back before the next row. A
        // break anywhere else adds nothing, and the joined rows must give the whole text again.
        joined += (joined.ends_with(u"level") ? u" " : u"") + shown;
        EXPECT_LE(gui->GetTextWidth(nullptr, 1, shown, false), area->size.x) << row;
        EXPECT_EQ(std::u16string(u"\u3002\u300D").find(shown.front()), std::u16string::npos) << row;
        EXPECT_NE(shown.back(), u'\u300C') << row;
    }
    EXPECT_EQ(joined, WString(text));
}

/// A text that grows bit by bit looks like one that was given whole.
TEST_F(TextAreaTest, AddsText)
{
    // The fixed seed gives the same sequence of parts in every run, so a failure can be repeated.
    std::mt19937 random(3);
    for (const int style : { 0, 1, TEXTAREA_WORDWRAP | TEXTAREA_SCROLLTOEND })
    {
        const auto growing = AddArea(style), whole = AddArea(style, 200);
        WString given;
        for (int i = 0; i < 120; ++i)
        {
            // With "\r" and "\n" as separate parts, one line break can arrive in two additions.
            constexpr const char* parts[] = { "word ", "longer words", "\n", "\r", "\n\n", "\t", "x", " " };
            const WString part = parts[random() % std::size(parts)];
            growing->AddText(part);
            given += part;
            // About half of the rounds go on without a look, so that several additions pile up
            // before the rows are laid out.
            if (random() % 2) continue; // several at once
            // Emptied first, because SetText() with a longer version of the present text may be
            // treated as an addition, and then both areas would take the same path.
            whole->SetText(u"");
            whole->SetText(given);
            ASSERT_EQ(Rows(*growing), Rows(*whole)) << growing->text.ToUtf8();
            ASSERT_EQ(growing->scrollbars.vertical->range.y, whole->scrollbars.vertical->range.y);
            const Slider& bar = *growing->scrollbars.vertical;
            // The range holds the part in sight and the total: with 20 of 100 in sight the end is
            // at 80. Without the style the bar must stay at 0 however much is added.
            const double end = style & TEXTAREA_SCROLLTOEND ? bar.range.y - bar.range.x : 0;
            ASSERT_TRUE(bar.hidden || bar.value == end) << growing->text.ToUtf8();
        }
        growing->SetParent(nullptr);
        whole->SetParent(nullptr);
    }
    const auto area = AddArea();
    area->AddText(u"one\r");
    // The line feed belongs to the carriage return of the addition before it, so there is no empty
    // row between the two.
    area->AddText(u"\ntwo");
    EXPECT_EQ(Rows(*area), Lines({ "one", "two" }));
}

/// In a long text, too, the rest of the window stays as it is.
TEST_F(TextAreaTest, ComesToRestAtEveryWidth)
{
    const auto area = AddArea(TEXTAREA_WORDWRAP);
    area->SetText(u"one two three four five six seven eight nine ten");
    for (int width = 0; width < 60; ++width)
    {
        // In a narrow box a scrollbar takes width from the text, which changes the breaks and with
        // them the need for the bar. That must not go back and forth for ever.
        area->SetShape(10, 10, width, 60);
        int events = 0;
        // Handling an event may bring new ones; a queue that is not empty after 100 means that the
        // area does not come to rest.
        for (; events < 100 && PeekEvent(); ++events) WaitEvent();
        ASSERT_LT(events, 100) << width;
    }
}

TEST_F(TextAreaTest, PaintsOnlyWhatChanged)
{
    const auto area = AddArea();
    WString text;
    for (int i = 0; i < 50000; ++i) text += WString(i) + u" is a line\n";
    area->SetText(text);
    Settle();
    int painted = 0; // pixels
    AddListener(EVENT_WINDOWPAINT, window,
                [&](const Event& event)
                {
                    // Adds up the area of each paint event, so parts painted twice count twice.
                    painted += event.size.x * event.size.y;
                    return true;
                });
    const auto count = [&]
    {
        // Settles several times, as one paint may lead to another, then returns the sum and sets
        // it back to 0 for the next measurement.
        for (int i = 0; i < 5; ++i) Settle();
        return std::exchange(painted, 0);
    };
    EXPECT_EQ(count(), 0); // it comes to rest
    // The new text lies far below the rows in sight. Painting the whole area would take 150 * 100
    // = 15000 pixels.
    area->AddText(u"x");
    EXPECT_LT(count(), 2000); // out of sight
    // Goes to the end of the text. The paint this causes is counted and thrown away, so that the
    // next number belongs to the added letter alone.
    area->scrollbars.vertical->SetValue(100000);
    area->Redraw();
    count();
    area->AddText(u"y");
    EXPECT_LT(count(), 150 * 40);
    // The whole text is given again with one more letter. The area has to notice that only the end
    // differs and may paint no more than for AddText().
    area->SetText(area->text + u"z"); // a script's way
    EXPECT_LT(count(), 150 * 40);
    EXPECT_EQ(Rows(*area).back(), "xyz");
}

TEST_F(TextAreaTest, ScrollsAndCopies)
{
    ForEachScale(
        [&]
        {
            const auto area = AddArea();
            Watch(area, "area");
            area->SetText(u"0\n1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12");
            MoveTo(area, 20, 20);
            // One notch of the wheel moves three rows, and the click on the arrow below one more.
            Wheel(1);
            EXPECT_EQ(Rows(*area).front(), "3");
            EXPECT_EQ(area->scrollbars.vertical->hoverpart, 0);
            Click(area, 142, 92); // the arrow
            EXPECT_EQ(Rows(*area).front(), "4");
            Click(area, 20, 20, 2);
            // Scrolling by wheel and arrow leaves no line in the log; only the click with button 2
            // does, which asks for a menu.
            EXPECT_EQ(Log(), Lines({ "area menu 0" }));
            area->Activate();
            Key(KEY_CONTROL, KEY_C);
            EXPECT_EQ(GetClipboardText(), area->text);
            area->SetText(u"");
            // Copying from an empty area must leave the clipboard as it was.
            Key(KEY_CONTROL, KEY_C);
            EXPECT_NE(GetClipboardText(), u"");
        });
}

TEST_F(TextAreaTest, ALongLineBeginsInSight)
{
    const auto area = AddArea();
    const std::u16string first(300, u'a'), second(200, u'b');
    for (const WString between : { u"short", u"" })
    {
        area->SetText(first);
        Settle();
        // Far to the right in the first line. The second one is wide as well, so its bar is needed
        // again, but the old offset must not come back with it, whether a short or an empty text
        // was shown between them.
        area->scrollbars.horizontal->SetValue(700);
        Settle();
        for (const WString& text : { between, WString(second) })
        {
            area->SetText(text);
            Settle();
        }
        EXPECT_EQ(area->scrollbars.GetOffset().x, 0);
    }
}

TEST_F(TextAreaTest, TakesEveryText)
{
    const auto area = AddArea();
    // The longest texts have no place to break for letters, but one after nearly every ideograph.
    // The list below adds blanks alone, halves of surrogate pairs, and control characters with a
    // zero among them, which needs the explicit length of 5.
    const std::u16string letters(300'000, u'x'), ideographs(20'000, u'\u4E2D');
    for (const int style : { TEXTAREA_DEFAULT, TEXTAREA_WORDWRAP })
        for (const std::u16string& text : { letters, ideographs, std::u16string(5000, u' '),
                                            std::u16string(5000, u'\xD83D'), std::u16string(u"a\0b\x7F\x1B", 5) })
        {
            area->style = style;
            area->SetText(text);
            // Rows() runs first, for its Settle(), and the comma then hands the blocks to the
            // loop. However long the line is, a block may carry only a piece of it.
            for (const WidgetBlock& block : (Rows(*area), area->blocks)) EXPECT_LT(block.text.size(), 2000u);
            area->scrollbars.horizontal->SetValue(1'000'000);
            area->Redraw();
            // Of these texts only the ideographs under word wrap spread over several rows; the
            // others stay in one, even when scrolled far to the right.
            const bool breaks = style == TEXTAREA_WORDWRAP && text == ideographs;
            EXPECT_EQ(Rows(*area).size() == 1, !breaks);
        }
    // Boxes with hardly any room or none at all must be laid out without hanging or failing.
    area->SetShape(0, 0, 3, 1);
    Settle();
    area->SetShape(0, 0, 0, 0);
    Settle();
}
