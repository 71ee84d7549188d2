/*
 * Paints a filled rectangle with an optional picture, frame and text, and scales it. CreatePanel
 * stores place and style, runs Initialize, then sets colours and padding and asks for the first
 * drawing. Draw works on a fixed array of blocks indexed by PanelBlock: it hides them all, then
 * shows and places those that the style, the picture and the text call for. Distances are
 * constants for scale 1 and are multiplied by the current scale when they are used.
 */
#include "GUI/Widgets/Panel.h"

#include "GUI/Interface.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

// At scale 1.
static constexpr int GROUP_PADDING = 20;
// Less than GROUP_PADDING, so a group's line runs outside the area that its padding leaves to the
// children.
static constexpr int FRAME_INSET = 8;

// The values are indices into the widget's blocks, and their order matters: CAPTIONBACK has to
// follow FRAME to cover its line, and to precede CAPTION to leave the text visible. BLOCKS is the
// count.
enum PanelBlock
{
    BACKGROUND,
    PICTURE,
    FRAME,
    CAPTIONBACK, // hides the frame's line behind the caption
    CAPTION,
    BLOCKS
};

Panel::Panel()
{
    blocks.resize(BLOCKS);
}

std::shared_ptr<Panel> CreatePanel(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                   int style)
{
    RequireParent(parent);
    const auto panel = std::make_shared<Panel>();
    panel->position = iVec2(x, y);
    panel->size = iVec2(width, height);
    panel->edgedistance = iVec4(x, 0, y, 0);
    // Rescale and SyncColor branch on the style, so it is stored ahead of the calls below.
    panel->style = style;
    panel->Initialize(WString(), x, y, width, height, parent, style);
    panel->SyncColor(-1);
    // Tests two bits at once: BORDER, alone or with SUNKEN, gets one pixel for its line, while
    // BORDER with GROUP keeps the wider padding.
    if ((style & (PANEL_BORDER | PANEL_GROUP)) == PANEL_BORDER) // a group's padding is set already
        panel->SetPadding(1, 1, 1, 1);
    panel->Redraw();
    return panel;
}

void Panel::SyncColor(int index)
{
    Widget::SyncColor(index);
    // Set after the base class has run, so that this value is the one that stays. Custom colours
    // are left as they are.
    if (style & PANEL_GROUP && !customcolors) color[WIDGETCOLOR_BORDER] = Vec4(0.9f, 0.9f, 0.9f, 1);
}

void Panel::Rescale()
{
    if (style & PANEL_GROUP)
    {
        // Computed from the constant and not from the present padding, so repeated changes of
        // scale add up no rounding: scale 1.5 gives 30, and going back to 1 gives 20 again.
        const int padding = Round(GROUP_PADDING * GetScale());
        SetPadding(padding, padding, padding, padding);
    }
    Widget::Rescale();
}

void Panel::Draw(int, int, int, int)
{
    if (blocks.size() < BLOCKS) blocks.resize(BLOCKS); // a script may have replaced them
    const int corner = Round(static_cast<float>(radius) * GetScale()), inset = Round(FRAME_INSET * GetScale());
    // The blocks outlive a drawing. Without this a caption or picture that has since been removed
    // would stay visible.
    for (WidgetBlock& block : blocks) block.hidden = true;

    WidgetBlock& background = blocks[BACKGROUND];
    background.hidden = false;
    background.size = size;
    background.radius = corner;
    background.color = color[style & PANEL_SUNKEN ? WIDGETCOLOR_SUNKEN : WIDGETCOLOR_BACKGROUND];

    WidgetBlock& picture = blocks[PICTURE];
    picture.filter = texturefilter;
    picture.radius = corner;
    picture.SetPixmap(pixmap, Vec4(1.0f));
    // PlacePixmap reads the pixmap's size and unhides the block, so it must not run without a
    // pixmap.
    if (pixmap) PlacePixmap(picture);

    const bool border = style & (PANEL_BORDER | PANEL_SUNKEN), group = style & PANEL_GROUP;
    WidgetBlock& frame = blocks[FRAME];
    frame.hidden = !border && !group;
    frame.outline = true;
    frame.radius = corner;
    frame.color = color[border ? WIDGETCOLOR_BORDER : WIDGETCOLOR_HIGHLIGHT];
    // A border lies on the panel's edge, a group's line is moved inwards on all sides: 300 x 200
    // at scale 1 gives a frame at 8, 8 of 284 x 184.
    frame.position = border ? iVec2() : iVec2(inset);
    frame.size = size - frame.position * 2;

    if (group && !border)
        DrawGroupCaption(inset);
    else if (!group && !text.empty())
        DrawCaption(iVec2(), size, TEXT_CENTER | TEXT_MIDDLE);
}

// The parameters hide the widget's own position and size here; both are relative to the panel.
void Panel::DrawCaption(const iVec2& position, const iVec2& size, int alignment)
{
    WidgetBlock& caption = blocks[CAPTION];
    caption.hidden = false;
    caption.color = color[WIDGETCOLOR_FOREGROUND];
    caption.position = position;
    caption.size = size;
    caption.alignment = alignment;
    caption.SetText(text);
}

void Panel::DrawGroupCaption(int inset)
{
    // Centres the caption's height on the frame's upper line: with an inset of 8 and a font height
    // of 16 it begins at y = 0, and at x = 16.
    const iVec2 captionsize(GetTextWidth(text), GetFontHeight()), position(inset * 2, inset - captionsize.y / 2);
    DrawCaption(position, captionsize, TEXT_MIDDLE);
    WidgetBlock& back = blocks[CAPTIONBACK];
    back.hidden = false;
    back.color = color[WIDGETCOLOR_BACKGROUND];
    // Two pixels wider at either side, so that the line stops short of the letters.
    back.position = position - iVec2(2, 0);
    back.size = captionsize + iVec2(4, 0);
}

/// Size of a picture with this height for each width that fills an area to its width or to its height.
static iVec2 Fill(const iVec2& area, float ratio, bool towidth)
{
    // The ratio is height over width. An area of 200 x 100 and a ratio of 1 give 200 x 200 to the
    // width, 100 x 100 to the height.
    return towidth ? iVec2(area.x, static_cast<int>(static_cast<float>(area.x) * ratio))
                   : iVec2(static_cast<int>(static_cast<float>(area.y) / ratio), area.y);
}

void Panel::PlacePixmap(WidgetBlock& block) const
{
    const iVec2 picture = pixmap->size;
    const float ratio = static_cast<float>(picture.y) / static_cast<float>(picture.x);
    const float own = static_cast<float>(size.y) / static_cast<float>(size.x);
    iVec2 inset; // what the centring leaves out at the left and the top
    block.hidden = false;
    switch (pixmapalignment)
    {
    case PIXMAP_CENTER: block.size = picture; break;
    case PIXMAP_CONTAIN:
        inset = iVec2(padding.x, padding.z);
        // The panel is the narrower shape, so the width sets the limit and the height follows.
        // Taking the smaller of panel and picture keeps a small picture from being enlarged.
        if (own > ratio)
        {
            block.size.x = std::min(size.x, picture.x) - padding.x - padding.y;
            block.size.y = Round(static_cast<float>(block.size.x) * ratio);
        }
        else
        {
            block.size.y = std::min(size.y, picture.y) - padding.z - padding.w;
            block.size.x = Round(static_cast<float>(block.size.y) / ratio);
        }
        break;
    // COVER takes the larger of the two fillings, FIT the smaller. A square picture in a 200 x 100
    // panel becomes 200 x 200 with COVER and 100 x 100 with FIT; either may enlarge it.
    case PIXMAP_COVER: block.size = Fill(size, ratio, own < ratio); break;
    case PIXMAP_FIT: block.size = Fill(size, ratio, own > ratio); break;
    case PIXMAP_STRETCH: block.size = size; break;
    default:
        block.size = picture - iVec2(padding.x + padding.y, padding.z + padding.w);
        block.position = iVec2(padding.x, padding.z);
        return;
    }
    // Negative where the picture is larger than the panel, which lets it stand out equally at both
    // ends: 200 high in a panel of 100 begins at -50.
    const iVec2 rest = size - block.size - inset;
    block.position = iVec2(Round(static_cast<float>(rest.x) * 0.5f), Round(static_cast<float>(rest.y) * 0.5f));
}

}
