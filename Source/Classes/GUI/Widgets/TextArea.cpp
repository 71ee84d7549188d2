#include "GUI/Widgets/TextArea.h"

#include "Files/Dialogs.h"
#include "GUI/Interface.h"
#include "Math/Math.h"

#include <algorithm>
#include <limits>

namespace Corvane
{

static constexpr int INSET = 4; // at scale 1, as the next one
static constexpr int TOP_MARGIN = 2;

struct TextArea::Row
{
    int start, length;              // in the text
    std::unique_ptr<TextLine> line; // of a very long one, which is not drawn whole
};

TextArea::TextArea() = default;
TextArea::~TextArea() = default;

std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style)
{
    const auto area = std::make_shared<TextArea>();
    if (!area->Initialize(WString(), x, y, width, height, parent, style)) return nullptr;
    area->scrollbars.Create(area, false);
    area->Redraw();
    return area;
}

void TextArea::SetText(const WString& newtext)
{
    if (newtext == text) return;
    if (newtext.starts_with(text)) return AddText(newtext.Mid(text.GetSize(), newtext.GetSize())); // a script's log
    rows.clear();
    laidout = 0;
    Widget::SetText(newtext.Replace(u"\r\n", u"\n"));
}

/// Paints the last row and what follows. Whatever else the text moves is painted once it is laid out.
void TextArea::AddText(const WString& added)
{
    if (added.empty()) return;
    if (text.ends_with(u'\r') && added.front() == '\n') text.pop_back();
    laidout = std::min(laidout, text.GetSize());
    text += added.Replace(u"\r\n", u"\n");
    const int lastrow = std::max(static_cast<int>(rows.size()) - 1, 0);
    int top = GetTopMargin() + lastrow * GetRowHeight() - scrollbars.GetOffset().y;
    top = std::clamp(top, 0, std::max(size.y - 1, 0)); // a bit of it, so that the text is laid out at all
    Paint(0, top, size.x, size.y - top);
}

void TextArea::Copy()
{
    if (!text.empty()) SetClipboardText(text);
}

void TextArea::MouseDown(int button, int x, int y)
{
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, 0, x, y);
}

void TextArea::MouseWheel(int delta, int x, int y)
{
    scrollbars.MouseWheel(delta, x, y);
}

// Layout

void TextArea::Rescale()
{
    format = {}; // another GUI root may have another font
    Widget::Rescale();
}

int TextArea::GetInset() const
{
    return Round(INSET * GetScale());
}

int TextArea::GetTopMargin() const
{
    return Round(TOP_MARGIN * GetScale());
}

int TextArea::GetRowHeight() const
{
    return std::max(GetFontHeight(), 1);
}

/// True when the text or its rows changed.
bool TextArea::LayOut()
{
    const Format before = format;
    const bool changed = laidout != text.GetSize();
    if (style & TEXTAREA_WORDWRAP)
    {
        // The rows' number decides about the scrollbar, and that takes width from them.
        const int narrow = size.x - Scrollbars::GetThickness(*this);
        const int visible = (size.y - GetTopMargin()) / GetRowHeight();
        const bool scrolls = format.width == narrow;
        BreakText(scrolls ? narrow : size.x);
        if ((static_cast<int>(rows.size()) > visible) != scrolls) BreakText(scrolls ? size.x : narrow);
    }
    else
        BreakText(std::numeric_limits<int>::max());
    return changed || format != before;
}

/// Makes rows no wider than this. Those that the text had before it grew stay, except for the last line's.
void TextArea::BreakText(int width)
{
    const Format wanted{ width, fontscale * GetScale(), fontbold };
    if (format != wanted)
    {
        format = wanted;
        rows.clear();
    }
    if (rows.empty()) laidout = contentwidth = 0;
    if (!rows.empty() && laidout == text.GetSize()) return;

    int start = laidout > 0 ? static_cast<int>(text.rfind(u'\n', laidout - 1) + 1) : 0;
    while (!rows.empty() && rows.back().start >= start) rows.pop_back();
    for (;;)
    {
        const int end = static_cast<int>(std::min(text.find(u'\n', start), text.size()));
        BreakLine(start, end, width);
        if (end == text.GetSize()) break;
        start = end + 1;
    }
    laidout = text.GetSize();
}

/// Chinese and Japanese signs, with the first halves of those beyond 16 bits.
static bool IsIdeograph(char16_t unit)
{
    return (unit >= 0x2E80 && unit < 0xA4D0) || (unit >= 0xF900 && unit < 0xFB00) ||
           (unit >= 0xFF00 && unit < 0xFFF0) || (unit >= 0xD840 && unit < 0xD888);
}

/// They have no blanks between words: a row may end at each, but for marks that belong to what follows or went before.
static bool CanBreak(const WString& text, int index)
{
    constexpr std::u16string_view opening = u"([{〈《「『【〔〖（［｛";
    constexpr std::u16string_view closing = u"!),.:;?]}、。々〉》」』】〕〗・ー！），．：；？］｝"
                                            u"ぁぃぅぇぉっゃゅょ\u3099\u309Aァィゥェォッャュョ";
    const char16_t before = text[index - 1], after = text[index];
    return (IsIdeograph(before) || IsIdeograph(after)) && opening.find(before) == opening.npos &&
           closing.find(after) == closing.npos && GetCharacterStart(text, index) == index;
}

void TextArea::BreakLine(int start, int end, int width)
{
    const int room = std::max(width - 2 * GetInset(), 0);
    const auto measure = [&](int from, int to) // a text of more characters than there are pixels does not fit
    { return to - from > room ? room + 1 : GetTextWidth(text.Mid(from, to - from)); };
    if (width == std::numeric_limits<int>::max() || measure(start, end) <= room) return AddRow(start, end);

    const auto next = [&](int from, bool word) // where a word or the space behind it begins
    {
        constexpr std::u16string_view blanks = u" \t\r\v\f";
        int place = from;
        while (place < end && (blanks.find(text[place]) != blanks.npos) == word &&
               (word || place == from || !CanBreak(text, place)))
            ++place;
        return place;
    };
    int rowstart = start, rowend = start, rowwidth = 0;
    for (int word = next(start, true); word < end; word = next(rowend, true))
    {
        const int wordend = next(word, false), added = measure(rowend, wordend); // with the blanks before it
        if (rowend > rowstart && rowwidth + added > room)
        {
            AddRow(rowstart, rowend);
            rowstart = word;
            rowwidth = measure(word, wordend);
        }
        else
            rowwidth += added;
        rowend = wordend;
    }
    AddRow(rowstart, rowend);
}

void TextArea::AddRow(int start, int end)
{
    Row& row = rows.emplace_back(start, end - start);
    const WString content = text.Mid(start, row.length);
    if (row.length > 2 * TextLine::PIECE_LENGTH)
    {
        row.line = std::make_unique<TextLine>([this](const WString& part) { return GetTextWidth(part); });
        row.line->Replace(0, 0, content);
    }
    if (!(style & TEXTAREA_WORDWRAP))
        contentwidth = std::max(contentwidth, row.line ? row.line->GetWidth() : GetTextWidth(content));
}

// Drawing

void TextArea::Draw(int, int, int, int)
{
    const iVec2 oldframe = scrollbars.GetFrame(), oldoffset = scrollbars.GetOffset();
    const bool changed = LayOut();
    const int height = GetRowHeight(), count = static_cast<int>(rows.size());
    scrollbars.Update(contentwidth + 2 * GetInset(), count, height, GetTopMargin());
    const iVec2 frame = scrollbars.GetFrame();
    if (style & TEXTAREA_SCROLLTOEND && (changed || frame != oldframe)) scrollbars.ShowRow(count - 1);
    const iVec2 offset = scrollbars.GetOffset();
    if (offset != oldoffset) Redraw(); // perhaps only a part is being painted

    blocks.clear();
    scrollbars.AddBackground(*this);
    for (int row = offset.y / height, y = GetTopMargin(); row < count && y < frame.y; ++row, y += height)
        DrawRow(blocks.emplace_back(), rows[row], y);
    scrollbars.AddFrame(*this);
}

void TextArea::DrawRow(WidgetBlock& block, const Row& row, int y) const
{
    const int left = scrollbars.GetOffset().x - GetInset(), width = scrollbars.GetFrame().x;
    const iVec2 shown = row.line ? row.line->FindCharacters(left, left + width) : iVec2(0, row.length);
    block.hidden = false;
    block.SetText(text.Mid(row.start + shown.x, shown.y - shown.x));
    block.position = iVec2((row.line ? row.line->GetPosition(shown.x) : 0) - left, y);
    block.size = iVec2(width - block.position.x, GetRowHeight());
    block.alignment = TEXT_MIDDLE;
    block.color = color[WIDGETCOLOR_FOREGROUND];
    if (GetDisabled()) block.color = Mix(block.color, color[WIDGETCOLOR_SUNKEN], 0.5f);
}

}
