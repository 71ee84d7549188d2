#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum PanelStyle : int32_t
{
    PANEL_DEFAULT = 0,
    PANEL_BORDER = 1,
    PANEL_GROUP = 2,  // a frame with the text as its caption
    PANEL_SUNKEN = 4, // in the sunken colour, with a border
};

/// A filled rectangle that holds other widgets and may show a picture or a text.
///
///     auto panel = CreatePanel(0, 0, 300, 200, gui->background, PANEL_GROUP);
///     panel->SetText(u"Network");
class Panel : public Widget
{
public:
    Panel();

    void SyncColor(int index) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;

private:
    void PlacePixmap(WidgetBlock& block) const;
    void DrawCaption(const iVec2& position, const iVec2& size, int alignment);
    void DrawGroupCaption(int inset);
};

std::shared_ptr<Panel> CreatePanel(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                   int style = PANEL_DEFAULT);

}
