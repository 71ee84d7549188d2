#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum LabelStyle : int32_t
{
    LABEL_DEFAULT = 0,
    LABEL_LEFT = 0,
    LABEL_TOP = 0,
    LABEL_CENTER = 1,
    LABEL_RIGHT = 2,
    LABEL_MIDDLE = 4,
    LABEL_BOTTOM = 64,
    LABEL_BORDER = 128,
    LABEL_TRUNCATE = 256, // a text that is too wide ends in "..."
};

/// A line of text.
///
///     auto label = CreateLabel(u"Name:", 8, 8, 60, 24, panel, LABEL_RIGHT | LABEL_MIDDLE);
class Label : public Widget
{
public:
    Label();

    void Draw(int x, int y, int width, int height) override;
};

/// The longest beginning of the text that fits into the width with "..." behind it, in the widget's font. Empty when
/// not even one character does; the text itself when it fits.
WString TruncateText(const WString& text, int width, const Widget& widget);

/// Empty when the parent belongs to no GUI root.
std::shared_ptr<Label> CreateLabel(const WString& text, int x, int y, int width, int height,
                                   const std::shared_ptr<Widget>& parent, int style = LABEL_DEFAULT);

}
