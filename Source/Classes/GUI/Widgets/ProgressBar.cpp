/*
 * Paints the progress as a filled strip inside a border, rebuilding its blocks at each drawing in
 * the order ground, border, strip and text.
 */
#include "GUI/Widgets/ProgressBar.h"

#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

std::shared_ptr<ProgressBar> CreateProgressBar(int x, int y, int width, int height,
                                               const std::shared_ptr<Widget>& parent, int style)
{
    RequireParent(parent);
    const auto bar = std::make_shared<ProgressBar>();
    bar->Initialize(WString(), x, y, width, height, parent, style);
    bar->Redraw();
    return bar;
}

void ProgressBar::Draw(int, int, int, int)
{
    // The strip leaves one pixel for the border at either end: a width of 202 at 0.5 gives 100.
    // Widths below 2 give 0, not a negative length.
    const int length = static_cast<int>(Round(std::clamp(progress, 0.0, 1.0) * std::max(size.x - 2, 0)));
    const Vec4& background = color[WIDGETCOLOR_SUNKEN];
    // A disabled bar has its strip and text mixed half with the ground.
    const float grey = GetDisabled() ? 0.5f : 0;
    blocks.clear();
    AddBlock(iVec2(0, 0), size, background);
    AddBlock(iVec2(0, 0), size, color[WIDGETCOLOR_BORDER], true);
    AddBlock(iVec2(1, 1), iVec2(length, size.y - 2), Mix(color[WIDGETCOLOR_SELECTION], background, grey), false, 0,
             0.7f);
    if (text.empty()) return;
    AddBlock(text, iVec2(0, 0), size, Mix(color[WIDGETCOLOR_FOREGROUND], background, grey), TEXT_CENTER | TEXT_MIDDLE);
}

}
