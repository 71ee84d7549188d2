#include "GUI/Label.h"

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
    const WString shown = style & LABEL_TRUNCATE ? Truncate() : text;
    caption.hidden = shown.empty();
    caption.color = color[WIDGETCOLOR_FOREGROUND];
    caption.position = inset;
    caption.size = size - inset * 2;
    caption.alignment = style;
    caption.SetText(shown);
    if (!border) return;

    WidgetBlock& outline = blocks[1];
    outline.hidden = false;
    outline.outline = true;
    outline.color = caption.color;
    outline.size = size;
}

/// The longest beginning of the text that fits with "..." behind it. Empty when not even one character does.
WString Label::Truncate() const
{
    if (GetTextWidth(text) <= size.x) return text;
    int fits = 0, toolong = text.GetSize(); // characters
    while (toolong - fits > 1)
    {
        const int middle = (fits + toolong) / 2;
        (GetTextWidth(text.Left(middle) + u"...") <= size.x ? fits : toolong) = middle;
    }
    if (fits > 0 && (text[fits - 1] & 0xFC00) == 0xD800) --fits; // no half of a character
    return fits > 0 ? text.Left(fits) + u"..." : WString();
}

}
