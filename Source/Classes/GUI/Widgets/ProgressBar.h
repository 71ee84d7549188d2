#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum ProgressBarStyle : int32_t
{
    PROGRESSBAR_DEFAULT = 0,
};

/// Shows how much of something is done, with the widget's text over it.
///
///     auto bar = CreateProgressBar(8, 8, 200, 20, panel);
///     bar->SetProgress(0.5);
class ProgressBar : public Widget
{
public:
    void Draw(int x, int y, int width, int height) override;
};

std::shared_ptr<ProgressBar> CreateProgressBar(int x, int y, int width, int height,
                                               const std::shared_ptr<Widget>& parent, int style = PROGRESSBAR_DEFAULT);

}
