/*
 * Turns the laid out rows into the blocks that the widget shows. Draw brings the layout up to date
 * first, because row numbers, text widths and the format are read from it, then rebuilds the
 * blocks for the rows in sight. For each of these, DrawRow takes its horizontal places from
 * GetColumns and its arrow from GetExpander. Columns are measured in the unscrolled content, so
 * the caller subtracts the offset, whereas the expander's place has it subtracted already. Blocks
 * are added from back to front, with the drop line and the scrollbars' frame after the rows.
 */
#include "GUI/Widgets/TreeView.h"

#include "GUI/Interface.h"
#include "GUI/Widgets/TextLine.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

// Pixels at scale 1.
static constexpr int INDENTATION = 12; // of each depth
static constexpr int PICTURE_WIDTH = 16;
static constexpr float EXPANDER_SCALE = 0.5f;

int TreeView::Scale(int length) const
{
    return Round(static_cast<float>(length) * format.scale);
}

/// Icons are drawn as large as a picture may be.
static float GetIconScale(const Icon& icon)
{
    // An icon of 64 by 32 gets 0.25 and so becomes 16 by 8. The 1 prevents a division by zero for
    // an empty icon.
    return static_cast<float>(PICTURE_WIDTH) / static_cast<float>(std::max({ icon.size.x, icon.size.y, 1 }));
}

TreeView::Columns TreeView::GetColumns(const TreeViewNode& node) const
{
    Columns columns;
    // At scale 1 with rows 20 high, depth 1 starts at 12 + 14 + 10 = 36. With check boxes the
    // picture is at 52, and with an icon the text is at 52 + 16 + 4 = 72. A filtered list is flat,
    // so it needs no room for depth or arrows.
    int x = filter.empty() ? Scale(INDENTATION * node.depth + 14) + format.rowheight / 2 : Scale(2);
    columns.checkbox = x;
    if (style & TREEVIEW_CHECKBOXES) x += Scale(PICTURE_WIDTH);
    columns.picture = x;
    // An icon counts as 1 because it is scaled to the picture width, which the maximum below then
    // yields. A wider pixmap pushes the text to the right.
    const int width = node.icon ? 1 : node.pixmap ? node.pixmap->size.x : 0;
    if (width > 0) x += std::max(width, Scale(PICTURE_WIDTH)) + Scale(4);
    columns.text = x;
    return columns;
}

/// Place and size of the arrow that opens and closes the node; no size without one.
iVec4 TreeView::GetExpander(const TreeViewNode& node) const
{
    const auto gui = GetInterface();
    const auto icon = gui ? (node.expanded ? gui->icons.corner : gui->icons.nodearrow) : nullptr;
    if (!icon || node.kids.empty() || !filter.empty()) return {};
    const float scale = EXPANDER_SCALE * format.scale;
    const iVec2 area(Round(static_cast<float>(icon->size.x) * scale), Round(static_cast<float>(icon->size.y) * scale));
    const iVec2 corner = iVec2(Scale(INDENTATION * node.depth + 2), node.row * format.rowheight);
    // Centered in a square as wide as a row is high.
    return iVec4(corner + (iVec2(format.rowheight) - area) / 2 - scrollbars.GetOffset(), area);
}

void TreeView::Draw(int, int, int, int)
{
    UpdateRows();
    const std::vector<WidgetBlock> old = std::move(blocks); // holds the icons' pictures until they are used again
    blocks.clear();

    scrollbars.AddBackground(*this);
    const int bottom = scrollbars.GetFrame().y, count = static_cast<int>(rows.size());
    // An offset of 60 with rows 20 high starts at row 3, and a frame height of 100 then shows rows
    // 3 to 7. Since y starts at 0, rows and expanders line up only while the offset is a whole
    // number of rows.
    int row = scrollbars.GetOffset().y / format.rowheight;
    for (int y = 0; y < bottom && row < count; y += format.rowheight)
        if (const Node node = GetNode(row++)) DrawRow(*node, y);
    if (dropposition != 0) DrawDropLine();
    scrollbars.AddFrame(*this);
}

void TreeView::DrawRow(const TreeViewNode& node, int y)
{
    const auto gui = GetInterface();
    const int height = format.rowheight, left = -scrollbars.GetOffset().x;
    const Columns columns = GetColumns(node);
    const bool target = dropposition == 0 && dropmarker.lock().get() == &node;
    // A selected node that is dragged over itself keeps its selection color instead of the
    // highlight.
    const bool pressed = dragnode.lock().get() == &node, marked = target && !(pressed && node.selected);
    Vec4 rowcolor = marked ? color[WIDGETCOLOR_HIGHLIGHT] : node.color[WIDGETCOLOR_SELECTION];
    Vec4 textcolor = node.color[node.selected ? WIDGETCOLOR_SELECTEDTEXT : WIDGETCOLOR_FOREGROUND], picturecolor(1.0f);
    if (GetDisabled())
    {
        rowcolor = Mix(rowcolor, color[WIDGETCOLOR_SUNKEN], 0.5f);
        textcolor = Mix(textcolor, color[WIDGETCOLOR_SUNKEN], 0.5f);
        picturecolor.w = 0.5f;
    }
    // Spans the view, not the content, so it ignores sideways scrolling and leaves a pixel free at
    // either side.
    if (marked || node.selected) AddBlock(iVec2(1, y), iVec2(size.x - 2, height), rowcolor);
    // A width above 0 also proves that there is an interface, so gui can be used here.
    if (const iVec4 expander = GetExpander(node); expander.z > 0)
        AddBlock(node.expanded ? gui->icons.corner : gui->icons.nodearrow, iVec2(expander.x, expander.y),
                 EXPANDER_SCALE, textcolor);
    if (style & TREEVIEW_CHECKBOXES) DrawCheckBox(node, left + columns.checkbox, y, textcolor);

    // Without a picture this width is negative, but DrawPicture returns before using it.
    DrawPicture(node, iVec2(left + columns.picture, y), iVec2(columns.text - columns.picture - Scale(4), height),
                picturecolor);
    const int text = AddBlock(JoinLines(node.text), iVec2(left + columns.text, y), iVec2(node.textwidth, height),
                              textcolor, TEXT_MIDDLE);
    if (node.selected && gui && gui->selectedtextbold) blocks[text].bold = 1;
}

void TreeView::DrawPicture(const TreeViewNode& node, const iVec2& corner, const iVec2& area, const Vec4& tint)
{
    if (!node.icon && !node.pixmap) return;
    const int index =
        node.icon ? AddBlock(node.icon, corner, GetIconScale(*node.icon), tint) : AddBlock(node.pixmap, corner, tint);
    // Centering has to wait until the block exists, since its size comes from there.
    blocks[index].position += (area - blocks[index].size) / 2;
}

void TreeView::DrawCheckBox(const TreeViewNode& node, int x, int y, const Vec4& textcolor)
{
    const iVec2 area(Scale(12)), corner(x, y + (format.rowheight - area.y) / 2);
    AddBlock(corner, area, color[WIDGETCOLOR_SUNKEN]);
    if (node.state != WIDGETSTATE_UNSELECTED)
    {
        Vec4 tint = textcolor;
        // A half transparent check mark stands for the indeterminate state.
        if (node.state == WIDGETSTATE_INDETERMINATE) tint.w *= 0.5f;
        const auto gui = GetInterface();
        WidgetBlock& mark = blocks[AddBlock(gui ? gui->icons.checkmark : nullptr, corner, 1, tint)];
        mark.position += (area - mark.size) / 2;
    }
    AddBlock(corner, area, textcolor, true);
}

/// Where something would be inserted between two rows: a line with a knob at its start.
void TreeView::DrawDropLine()
{
    const Node node = dropmarker.lock();
    // The row number of a node that is not listed would be out of date.
    if (!node || !IsListed(*node)) return;
    // For row 3 with rows 20 high, above gives 60 and below gives 80, less the offset.
    const int edge = (node->row + (dropposition > 0)) * format.rowheight - scrollbars.GetOffset().y;
    const int x = Scale(INDENTATION * node->depth + 2) + format.rowheight - scrollbars.GetOffset().x;
    const int y = std::max(edge - Scale(1), 1); // below the border
    const Vec4& tint = color[WIDGETCOLOR_SELECTION];
    AddBlock(iVec2(x, y), iVec2(size.x - x - 1, Scale(2)), tint);
    // The knob ends where the line starts and is centered on its height: at scale 1 it reaches
    // from y - 2 to y + 4, around the line from y to y + 2.
    AddBlock(iVec2(x - Scale(6), y - Scale(2)), iVec2(Scale(6)), tint, true, static_cast<float>(Scale(3)));
}

}
