#pragma once

#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <map>

namespace Corvane
{

class WidgetBlock;

/// The drawing state of a window: surface, colours, clip and fonts.
struct Window::Painter
{
    explicit Painter(Window& window) : window(window) {}

    void ApplyClip();
    void ResetFonts(); ///< the desktop's font or its scale changed
    void DrawWidget(Widget& widget, const iVec4& area, float scale);

    Window& window;
    std::unique_ptr<Platform::Canvas> canvas; // made by the first paint
    bool buffered = false;                    // keeps the canvas between paints
    iVec4 area;                               // that is being painted

    Platform::Color color{ 255, 255, 255, 255 };
    Platform::Color gradientcolor{ 0, 0, 0, 0 };
    bool gradient = false;
    bool clipping = false;
    iVec4 cliprect;

    std::optional<Platform::FontSpec> menufont;                                // at scale 1
    std::map<std::pair<int, bool>, std::shared_ptr<Platform::Font>> menufonts; // by pixels and boldness
    std::shared_ptr<Platform::Font> font;                                      // selected

private:
    void DrawBlock(const Widget& widget, WidgetBlock& block, const iVec2& origin, const iVec4& clip, float scale);
    void DrawPath(const WidgetBlock& block, const iVec2& origin, float scale);
    void DrawPicture(const WidgetBlock& block, const iVec2& corner);
    void DrawRectangle(const WidgetBlock& block, const iVec2& corner);
};

}
