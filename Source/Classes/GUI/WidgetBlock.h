#pragma once

#include "Core/WString.h"
#include "Graphics/TextureFormat.h"
#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec4.h"

#include <vector>

namespace Corvane
{

class Icon;
class Interface;
class Pixmap;
class Texture;
struct Holdings;

enum TextAlignment : int32_t
{
    TEXT_LEFT = 0,
    TEXT_CENTER = 1,
    TEXT_RIGHT = 2,
    TEXT_TOP = 0,
    TEXT_MIDDLE = 4,
    TEXT_BOTTOM = 64,
};

/// One thing that a widget draws: lines, a picture, a text or a rectangle.
///
/// The fields tell the kind. With points it is a line through them, else with a pixmap a picture, else with `istext` a
/// text, and a rectangle when it is none of these. `Widget::AddBlock` makes blocks that are ready to be drawn.
class WidgetBlock
{
public:
    void SetPixmap(const std::shared_ptr<Pixmap>& pixmap, const Vec4& color);
    void SetText(const WString& text); ///< makes it a text
    void SetLayout(int left, int right, int top, int bottom);
    void SetShape(const iVec2& position, const iVec2& size);

    /// Draws the icon into a new pixmap, which gives the block its size. Nothing is drawn again without a change.
    void SetIcon(const std::shared_ptr<Interface>& gui, const std::shared_ptr<Icon>& icon, float scale,
                 const Vec4& color);

    /// Draws the icon again when it was made for another scale of the GUI root.
    void Rasterize(float guiscale);

    void ListHoldings(Holdings& holdings) const;

    iVec2 position; // in the widget
    iVec2 size;
    bool hidden = true; // does not count for lines
    bool outline = false;
    bool istext = false;
    int bold = -1;  // -1 takes the widget's setting
    int radius = 0; // of a rectangle's or a picture's corners
    int alignment = 0;
    float gradient = 1; // brightness at the bottom of a rectangle; below 0: at the top
    float linewidth = 1;
    TextureFilter filter = TEXTUREFILTER_LINEAR; // NEAREST keeps the picture's pixels
    Vec4 color = Vec4(1.0f);
    WString text;
    std::vector<iVec2> points;
    std::shared_ptr<Pixmap> pixmap;
    std::shared_ptr<Texture> texture; // the pixmap's, while a tile shows it
    std::shared_ptr<Icon> icon;
    float iconscale = 1;
    float rasterscale = 0; // scale of the pixmap that shows the icon
    iVec4 layout = iVec4(1, 0, 1, 0);
    iVec4 edgedistance;
};

}
