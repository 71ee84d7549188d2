#pragma once

#include "GUI/Widgets/Scrollbars.h"
#include "GUI/Widgets/TextLine.h"

namespace Corvane
{

enum TextAreaStyle : int32_t
{
    TEXTAREA_DEFAULT = 0,
    TEXTAREA_WORDWRAP = 1,    // breaks long lines between words
    TEXTAREA_SCROLLTOEND = 2, // keeps the last line in sight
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

    void ListHoldings(Holdings& holdings) const override;

    void SetText(const WString& text) override;
    void AddText(const WString& text) override;
    void Copy() override; ///< the whole text

    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;
    void MouseDown(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    bool KeyDown(int) override { return false; }

    Scrollbars scrollbars;

private:
    struct Row;

    /// What the rows were made for.
    struct Format
    {
        int width = 0;
        float fontscale = 0;
        bool bold = false;

        bool operator==(const Format&) const = default;
    };

    int GetInset() const;
    int GetTopMargin() const;
    int GetRowHeight() const;
    bool LayOut();
    void BreakText(int width);
    void BreakLine(int start, int end, int width);
    void AddRow(int start, int end);
    void DrawRow(WidgetBlock& block, const Row& row, int y) const;

    std::vector<Row> rows;
    Format format;
    int laidout = 0;      // characters of the text that have their rows
    int contentwidth = 0; // of the widest row, unless lines are broken
};

/// Empty when the parent belongs to no GUI root.
std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style = TEXTAREA_DEFAULT);

}
