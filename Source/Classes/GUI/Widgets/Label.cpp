/*
 * Draws a line of text as one block, with a second block for the border if the style asks for one.
 * TruncateText shortens a text in the font of whichever widget it is given, so the combo box uses
 * it for its caption too.
 */
#include "GUI/Widgets/Label.h"

#include "GUI/Interface.h"
#include "GUI/Widgets/TextLine.h"
#include "Graphics/TextOrder.h"

#include <algorithm>

namespace Corvane
{

Label::Label()
{
    blocks.resize(1);
}

std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   const std::shared_ptr<Widget>& parent, int style)
{
    const auto label = std::make_shared<Label>();
    if (!label->Initialize(text, x, y, width, height, parent, style)) return nullptr;
    label->Redraw();
    return label;
}

void Label::Draw(int, int, int, int)
{
    const bool border = style & LABEL_BORDER;
    blocks.resize(border ? 2 : 1);
    const iVec2 inset(border ? 1 : 0);

    WidgetBlock& caption = blocks[0];
    const WString shown = style & LABEL_TRUNCATE ? TruncateText(text, size.x, *this) : text;
    caption.hidden = shown.empty();
    caption.color = color[WIDGETCOLOR_FOREGROUND];
    caption.position = inset;
    caption.size = size - inset * 2;
    // The alignment bits of the style are passed on unchanged, so their values must remain those
    // that the block understands.
    caption.alignment = style;
    caption.SetText(shown);
    if (!border) return;

    WidgetBlock& outline = blocks[1];
    outline.hidden = false;
    outline.outline = true;
    outline.color = caption.color;
    outline.size = size;
}

WString TruncateText(const WString& text, int width, const Widget& widget)
{
    const auto gui = widget.GetInterface();
    const auto measure = [&](const WString& text)
    { return gui ? gui->GetTextWidth(nullptr, widget.fontscale, text, widget.fontbold) : 0; };
    const auto fits = [&](const WString& text) { return measure(text) <= width; };
    // So many characters fit, so many do not. The rest of a long text is never looked at.
    int low = 0, high = std::min(text.GetSize(), 64);
    // Doubles the length until it no longer fits: if 100 characters fit, 64 passes and 128 fails.
    // Without a GUI root everything measures 0, and the text comes back whole.
    while (fits(text.Left(high)))
    {
        if (high == text.GetSize()) return text;
        high += std::min(high, text.GetSize() - high);
    }
    while (high - low > 1)
    {
        const int middle = (low + high) / 2;
        (fits(text.Left(middle) + u"...") ? low : high) = middle;
    }
    TextLine line(measure);
    // Holds the text up to high, which includes the character just behind the cut that IsAccent
    // looks at.
    line.Replace(0, 0, text.Left(high));
    low = GetCharacterStart(text, low);
    while (line.IsAccent(low)) low = GetCharacterStart(text, low - 1); // it stays with its letter
    // Nothing fits, so the result is empty rather than three dots alone.
    if (low == 0) return WString();
    const WString cut = text.Left(low) + u"...";
    const bool hasleftward = std::ranges::any_of(ArrangeLine(cut), &DrawnCharacter::leftward);
    return hasleftward ? cut + u"\u200F" : cut; // or the dots would stand where an Arabic text begins
}

}
