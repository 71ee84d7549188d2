/*
 * Puts widgets and text layout through text that nobody would type. A seeded generator makes
 * UTF-16 text that goes to a row of widgets round after round, and getting to the end without a
 * crash or a hang is the whole check. The second test counts how much text a single TextLine
 * measures as its content grows.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TextLine.h"
#include "GUI/Widgets/TreeView.h"
#include "GUI/Widgets/TreeViewNode.h"

#include <random>
#include <unistd.h>

using namespace Corvane;

namespace
{

struct Range
{
    uint32_t first, last;
};

constexpr Range DIRECTIONS_AND_SPACES = { 0x2000, 0x206F };

/// All kinds of characters and halves of them, some of them many times in a row.
class AnyText
{
public:
    // Adds runs until there are length UTF-16 units; a pair begun on the last unit makes the
    // result one longer. With a range in only, each character is drawn anew, otherwise about half
    // of the runs repeat a single one.
    WString Make(int length, const Range* only = nullptr)
    {
        std::u16string text;
        while (std::ssize(text) < length)
        {
            const auto [first, last] = only ? *only : RANGES[Draw(0, std::size(RANGES) - 1)];
            const bool repeats = !only && Draw(0, 1) == 0;
            const uint32_t kept = Draw(first, last);
            // About one run in four may fill all that is left, the others end after 1 to 40
            // characters.
            for (int count = Draw(0, 3) == 0 ? length : Draw(1, 40); count > 0 && std::ssize(text) < length; --count)
            {
                const uint32_t code = repeats ? kept : Draw(first, last);
                // Beyond 0xFFFF a character becomes two units: 0x1F300 gives 0xD7C0 + 0x7C =
                // 0xD83C and 0xDC00 + 0x300 = 0xDF00. Codes drawn from 0xD800 to 0xDFFF go in
                // unchanged, as single halves.
                if (code >= 0x10000) text += static_cast<char16_t>(0xD7C0 + (code >> 10));
                text += static_cast<char16_t>(code >= 0x10000 ? 0xDC00 + (code & 0x3FF) : code);
            }
        }
        return text;
    }

private:
    static constexpr Range RANGES[] = {
        { ' ', '~' },         { 0, 0x1F },          { 0x7F, 0x9F },        { 0x300, 0x36F },     { 0x590, 0x8FF },
        { 0x900, 0x109F },    { 0x1100, 0x11FF },   DIRECTIONS_AND_SPACES, { 0x200D, 0x200D },   { 0x202A, 0x202E },
        { 0x2066, 0x2069 },   { 0x20D0, 0x20FF },   { 0x4E00, 0x9FFF },    { 0xD800, 0xDFFF },   { 0xFB00, 0xFE0F },
        { 0x1F1E6, 0x1F1FF }, { 0x1F3FB, 0x1F3FF }, { 0x1F300, 0x1F9FF },  { 0xE0020, 0xE007F }, { 0x10000, 0x10FFFF },
        { '\t', '\n' },
    };

    uint32_t Draw(uint32_t first, uint32_t last) { return std::uniform_int_distribution(first, last)(random); }

    std::mt19937 random{ 5 };
};

}

TEST_F(WidgetTest, EveryKindShowsAnyText)
{
    const auto& root = gui->background;
    const auto bar = CreateMenu(u"", root);
    const auto field = CreateTextField(200, 30, 200, 30, root);
    const auto tree = CreateTreeView(200, 60, 200, 60, root);
    const auto node = tree->root->AddNode(u"");
    const Widget widgets[] = {
        CreateMenu(u"", bar),
        CreateButton(u"", 0, 30, 200, 30, root),
        CreateLabel(u"", 0, 60, 200, 60, root),
        CreateLabel(u"", 0, 120, 200, 30, root, LABEL_TRUNCATE),
        CreatePanel(0, 150, 200, 50, root, PANEL_GROUP),
        CreateTextArea(0, 200, 200, 50, root),
        CreateTextArea(0, 250, 200, 50, root, TEXTAREA_WORDWRAP),
        field,
        CreateComboBox(200, 120, 200, 30, root),
        CreateListBox(200, 150, 200, 50, root),
        CreateTabber(200, 200, 200, 50, root),
    };
    AnyText texts;
    alarm(600); // a text that hangs would take the whole memory
    for (int round = 0; round < 48; ++round)
    {
        // Even rounds take 10, 40, 160, 640, 2560 and 10240 units in turn, since % binds before
        // <<.
        const WString text = round % 2 ? texts.Make(10000, &DIRECTIONS_AND_SPACES) : texts.Make(10 << round % 12);
        for (const Widget& widget : widgets)
        {
            widget->SetText(text);
            widget->ClearItems();
            widget->AddItem(text, true);
        }
        node->SetText(text);
        field->Activate();
        Settle();
        // The middle may lie between the two halves of a pair, and the keys start from there.
        field->SelectText(text.GetSize() / 2, text.GetSize() / 2);
        for (const int key : { KEY_LEFT, KEY_LEFT, KEY_RIGHT, KEY_DELETE }) field->KeyDown(key);
    }
    // An alarm still pending would end the process during a later test.
    alarm(0);
}

TEST(TextLine, TakesWorkThatGrowsWithItsLength)
{
    const auto takesplace = [](char16_t unit) { return unit < 0x300 || unit == 0x4E2D; };
    for (const char16_t sign : { u'\u0301', u'\u200D', u'\uFE01', u'\u4E2D' })
    {
        double work[2];
        for (const int i : { 0, 1 })
        {
            const int length = i == 0 ? 5000 : 20000;
            int64_t measured = 0;
            TextLine line(
                [&](const WString& text)
                {
                    // Work is counted in units handed to the measuring function, so the speed of
                    // the machine has no part in it.
                    measured += text.GetSize();
                    return 10 * static_cast<int>(std::ranges::count_if(text, takesplace));
                });
            line.Replace(0, 0, u"a" + std::u16string(length, sign) + u"b");
            // At x 10 the a ends. Signs without width belong to it, so the next character is the b
            // at length + 1, while U+4E2D has a width and is found itself at 1.
            EXPECT_EQ(line.FindCharacter(10), sign == u'\u4E2D' ? 1 : length + 1);
            int index = GetCharacterStart(line.GetText(), length);
            while (line.IsAccent(index)) index = GetCharacterStart(line.GetText(), index - 1);
            work[i] = static_cast<double>(measured);
        }
        // Four times the length should cost about four times the work; growth with the square
        // would give 16 times, so 8 parts the two.
        EXPECT_LT(work[1], 8 * work[0]) << std::hex << static_cast<int>(sign);
    }
}
