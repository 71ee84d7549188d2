#pragma once

#include "GUI/Widgets/Slider.h"
#include "Math/Vectors/iVec3.h"

namespace Corvane
{

/// The scrollbars at the lower and the right edge of a widget that shows rows of text.
///
/// Each shows itself when the rows need it. The horizontal one counts pixels, the vertical one rows.
class Scrollbars
{
public:
    /// The widget is drawn anew when the user scrolls. With `tell` the scrollbars' events reach the queue too.
    void Create(const std::shared_ptr<Widget>& owner, bool tell);

    void Update(int contentwidth, int rows, int rowheight, int margin = 0); ///< margin above the first row

    void ShowRow(int row); ///< scrolls no farther than needed
    void MouseWheel(int delta, int x, int y);

    static int GetThickness(const Widget& owner);
    iVec2 GetOffset() const; ///< that the rows are scrolled by, in pixels
    iVec2 GetFrame() const;  ///< size of the border around the rows; it overlaps the scrollbars' own

    void ListHoldings(Holdings& holdings) const;

    // For the owner's blocks.
    void AddBackground(Widget& owner) const; ///< below the rows
    void AddFrame(Widget& owner) const;      ///< above them

    std::shared_ptr<Slider> horizontal, vertical;

private:
    iVec2 view;
    int rows = 0, contentwidth = 0, rowheight = 1, thickness = 0; // of the latest `Update`

    /// Where this text was scrolled to. That may not be possible at another scale, or in a smaller window.
    struct Scroll
    {
        double wanted = 0, shown = 0;
    };

    /// The range is what is in sight, all that there is, and a step.
    static void Place(Slider& slider, Scroll& scroll, bool shown, const iVec4& shape, const iVec3& range, bool newtext);

    Scroll column, row;
};

}
