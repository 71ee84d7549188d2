#pragma once

#include "GUI/TextLine.h"
#include "GUI/Widget.h"

namespace Corvane
{

class Slider;

enum TextAreaStyle : int32_t
{
    TEXTAREA_DEFAULT = 0,
    TEXTAREA_WORDWRAP = 1,    // breaks long lines between words
    TEXTAREA_SCROLLTOEND = 2, // keeps the last line in sight when the text changes
};

/// Shows a text of many lines.
///
///     auto log = CreateTextArea(8, 8, 400, 300, panel, TEXTAREA_SCROLLTOEND);
///     log->AddText(u"Connected.\n");
///
/// Only the rows in sight are drawn, and added text lays out nothing but the last line again: a log may grow to
/// megabytes.
class TextArea : public Widget
{
public:
    TextArea();
    ~TextArea() override;

    void SetText(const WString& text) override;
    void AddText(const WString& text) override;
    void Copy() override; ///< the whole text

    using Widget::SetShape;
    void SetShape(int x, int y, int width, int height) override;
    void UpdateLayout() override;
    void SetFontScale(float scale) override;
    void SetFontBold(bool bold) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;

    void MouseDown(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    bool KeyDown(int) override { return false; }

    int CountRows() const; ///< lines as they are shown, after wrapping

    std::shared_ptr<Slider> scrollbars[2]; // horizontal, vertical

private:
    friend std::shared_ptr<TextArea> CreateTextArea(int, int, int, int, const std::shared_ptr<Widget>&, int);
    struct Row;

    std::vector<Row> rows;
};

/// Empty when the parent belongs to no GUI root.
std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style = TEXTAREA_DEFAULT);

}
