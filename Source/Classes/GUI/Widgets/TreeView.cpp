// The tree view's rows, its selection and its input. Dragging and drawing have files of their own.

#include "GUI/Widgets/TreeView.h"

#include "Core/Timer.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/TextLine.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

TreeView::TreeView() : root(std::make_shared<TreeViewNode>())
{
    root->expanded = true;
}

TreeView::~TreeView() = default;

std::shared_ptr<TreeView> CreateTreeView(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style)
{
    RequireParent(parent);
    const auto tree = std::make_shared<TreeView>();
    tree->Initialize(WString(), x, y, width, height, parent, style);
    tree->scrollbars.Create(tree, true);
    tree->root->tree = tree;
    tree->root->gui = tree->gui;
    tree->root->color = tree->color;
    tree->Redraw();
    return tree;
}

void TreeView::SyncColor(int index)
{
    root->SyncColor(index);
    Widget::SyncColor(index);
}

void TreeView::JoinInterface(const std::shared_ptr<Interface>& gui)
{
    Widget::JoinInterface(gui);
    root->JoinInterface(gui);
}

void TreeView::Rescale()
{
    format = {}; // another GUI root may have another font
    Widget::Rescale();
    root->Rescale();
}

// Rows

int TreeView::GetRowHeight() const
{
    const auto gui = GetInterface();
    const int line = gui ? gui->GetLineHeight(nullptr, fontscale, fontbold) : 0;
    return std::max(static_cast<int>(static_cast<float>(line) * 1.75f), 1);
}

int TreeView::CountRows()
{
    UpdateRows();
    return static_cast<int>(rows.size());
}

void TreeView::NodesChanged()
{
    dirty = true;
    Redraw();
}

void TreeView::SetFilter(const WString& text)
{
    if (text == filter) return;
    EndDrag();
    dirty = true;
    scrollbars.ShowRow(0);
    Widget::SetFilter(text);
}

/// Everything that asks for a row comes here first. Without a change it costs nothing.
void TreeView::UpdateRows()
{
    const auto gui = GetInterface();
    const Format wanted{ GetScale(), fontscale, fontbold || (gui && gui->selectedtextbold), GetRowHeight() };
    if (wanted != format)
    {
        format = wanted;
        ++fontversion;
        dirty = true;
    }
    if (std::exchange(dirty, false))
    {
        rows.clear();
        contentwidth = 0;
        ListNodes(*root, 0, filter.Lower());
    }
    scrollbars.Update(contentwidth, static_cast<int>(rows.size()), format.rowheight);
}

void TreeView::ListNodes(const Widget& parent, int depth, const WString& wanted)
{
    if (!parent.expanded && wanted.empty()) return;
    const auto gui = GetInterface();
    for (const auto& kid : parent.kids)
    {
        const auto node = std::dynamic_pointer_cast<TreeViewNode>(kid);
        if (!node || node->hidden) continue;
        if (wanted.empty() || node->text.Lower().find(wanted) != wanted.npos)
        {
            node->row = static_cast<int>(rows.size());
            node->depth = depth;
            rows.push_back(node);
            if (node->fontversion != fontversion && gui)
            {
                node->textwidth = gui->GetTextWidth(nullptr, fontscale, JoinLines(node->text), format.bold);
                node->fontversion = fontversion;
            }
            contentwidth = std::max(contentwidth, GetColumns(*node).text + node->textwidth + Scale(4));
        }
        ListNodes(*node, depth + 1, wanted);
    }
}

TreeView::Node TreeView::GetNode(int row) const
{
    return row >= 0 && row < static_cast<int>(rows.size()) ? rows[row].lock() : nullptr;
}

bool TreeView::IsListed(const TreeViewNode& node) const
{
    return GetNode(node.row).get() == &node;
}

/// The row at a height of the widget. What the mouse hits lies a little lower than what is drawn.
int TreeView::GetRow(int y) const
{
    const int content = y + scrollbars.GetOffset().y - 2;
    return content < 0 ? -1 : content / format.rowheight;
}

std::shared_ptr<Widget> TreeView::GetNodeAtPoint(int, int y)
{
    UpdateRows();
    return GetNode(GetRow(y));
}

void TreeView::EnsureVisible(const std::shared_ptr<TreeViewNode>& node)
{
    UpdateRows();
    if (!node || !IsListed(*node)) return;
    const iVec2 before = scrollbars.GetOffset();
    scrollbars.ShowRow(node->row);
    if (scrollbars.GetOffset() != before) Redraw();
}

bool TreeView::IsOnExpander(const TreeViewNode& node, int x, int y, int margin) const
{
    const iVec4 shape = GetExpander(node);
    return shape.z > 0 && x >= shape.x - margin && x < shape.x + shape.z + 2 * margin && y >= shape.y - margin &&
           y < shape.y + shape.w + 2 * margin;
}

// Selection

void TreeView::Mark(const Node& node, bool selected)
{
    node->selected = selected;
    if (selected)
        selection.insert(node);
    else
        selection.erase(node);
}

/// Returns what was selected.
std::vector<TreeView::Node> TreeView::ClearSelection()
{
    std::vector<Node> nodes;
    for (const auto& entry : std::exchange(selection, {}))
        if (auto node = entry.lock()) nodes.push_back(std::move(node));
    for (const Node& node : nodes) node->selected = false;
    return nodes;
}

/// For a node that was taken out, with all below it.
void TreeView::Forget(Widget& top)
{
    if (const auto node = std::dynamic_pointer_cast<TreeViewNode>(top.Self()))
    {
        if (node->selected) Mark(node, false);
        if (anchor.lock() == node) anchor.reset();
    }
    for (const auto& kid : top.kids) Forget(*kid);
}

/// Listeners may do anything: this comes last.
void TreeView::Tell(EventId id, const std::vector<Node>& nodes, const iVec2& place)
{
    for (const Node& node : nodes) Emit(id, 0, place.x, place.y, node);
}

void TreeView::SelectNode(const std::shared_ptr<Widget>& widget, bool selected)
{
    const auto self = Self();
    if (!widget)
    {
        const std::vector<Node> deselected = ClearSelection();
        Redraw();
        return Tell(EVENT_WIDGETDESELECT, deselected, iVec2(0, 0));
    }
    const auto node = std::dynamic_pointer_cast<TreeViewNode>(widget);
    if (!node) return;
    if (node->GetTreeView() != self) RuntimeError("Node does not belong to this treeview.");
    if ((!selected && !node->selected) || !node->IsInside(*root)) return;

    if (selected && !node->selected && !IsMultiSelect()) ClearSelection();
    Mark(node, selected);
    if (!IsMultiSelect() && !node->Revealed()) node->GetParent()->Expand(true);
    Redraw();
    if (!selected) return;
    anchor = node;
    EnsureVisible(node);
}

std::shared_ptr<Widget> TreeView::GetSelectedNode() const
{
    if (const Node node = anchor.lock(); node && node->selected) return node;
    for (const auto& entry : selection)
        if (const Node node = entry.lock()) return node;
    return nullptr;
}

std::vector<std::shared_ptr<Widget>> TreeView::GetSelectedNodes() const
{
    std::vector<Node> nodes;
    for (const auto& entry : selection)
        if (auto node = entry.lock()) nodes.push_back(std::move(node));
    std::sort(nodes.begin(), nodes.end(), [](const Node& a, const Node& b) { return a->row > b->row; });
    return { nodes.begin(), nodes.end() };
}

/// What a click does with a node.
void TreeView::Choose(const Node& node, const iVec2& place, bool control, bool shift)
{
    const auto self = Self();
    const bool again = node->selected, multi = IsMultiSelect();
    if (again && !multi) return;
    if (again && control)
    {
        Mark(node, false);
        Redraw();
        return Tell(EVENT_WIDGETDESELECT, { node }, iVec2(0, 0));
    }
    const Node from = anchor.lock();
    if (multi && shift && !again && from && IsListed(*from)) return ChooseRange(from, node, place);

    const bool add = multi && !again && (control || shift);
    const std::vector<Node> deselected = add ? std::vector<Node>() : ClearSelection();
    Mark(node, true);
    if (!add) anchor = node;
    EnsureVisible(node);
    Redraw();
    Tell(EVENT_WIDGETDESELECT, deselected, place);
    Tell(EVENT_WIDGETSELECT, { node }, again ? iVec2(0, 0) : place);
}

void TreeView::ChooseRange(const Node& from, const Node& to, const iVec2& place)
{
    std::vector<Node> selected;
    for (int row = std::min(from->row, to->row); row <= std::max(from->row, to->row); ++row)
        if (const Node node = GetNode(row); node && !node->selected)
        {
            Mark(node, true);
            selected.push_back(node);
        }
    EnsureVisible(to);
    Redraw();
    Tell(EVENT_WIDGETSELECT, selected, place);
}

void TreeView::MoveSelection(int step)
{
    UpdateRows();
    const auto self = Self();
    const auto current = std::static_pointer_cast<TreeViewNode>(GetSelectedNode());
    const Node next = current && IsListed(*current) ? GetNode(current->row + step) : nullptr;
    if (!next) return;
    std::vector<Node> deselected = ClearSelection();
    std::erase(deselected, next);
    Mark(next, true);
    anchor = next;
    EnsureVisible(next);
    Redraw();
    Tell(EVENT_WIDGETDESELECT, deselected, iVec2(0, 0));
    Tell(EVENT_WIDGETSELECT, { next }, iVec2(0, 0));
}

// Input

void TreeView::MouseDown(int button, int x, int y)
{
    const auto self = Self();
    Activate();
    UpdateRows();
    const auto gui = GetInterface();
    const bool control = gui && gui->keys[KEY_CONTROL], shift = gui && gui->keys[KEY_SHIFT];
    const Node node = GetNode(GetRow(y));
    if (!node) return;
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, 0, x, y, node);
    if (button != MOUSE_LEFT) return;

    if (IsOnExpander(*node, x, y, Scale(3)))
    {
        node->Toggle();
        if (node->selected) EnsureVisible(node);
        return Tell(node->Collapsed() ? EVENT_WIDGETCLOSE : EVENT_WIDGETOPEN, { node }, iVec2(0, 0));
    }
    if (CanDrag() && node->draggable)
    {
        dragnode = node;
        DragSource = node;
        clickpending = IsMultiSelect() && !control && !shift; // several nodes can be dragged together
    }
    if (anchor.expired() && selection.size() == 1) anchor = *selection.begin();
    if (clickpending)
        SetDropMarker(node, 0);
    else
        Choose(node, iVec2(x, y) + scrollbars.GetOffset(), control, shift);
}

void TreeView::DoubleClick(int, int x, int y)
{
    UpdateRows();
    const Node node = GetNode(GetRow(y));
    if (node && !IsOnExpander(*node, x, y, 0)) Tell(EVENT_WIDGETACTION, { node }, iVec2(x, y) + scrollbars.GetOffset());
}

void TreeView::MouseWheel(int delta, int x, int y)
{
    scrollbars.MouseWheel(delta, x, y);
    MouseMove(x, y);
}

bool TreeView::WantsEnter()
{
    const auto node = GetSelectedNode();
    if (node) Emit(EVENT_WIDGETACTION, 0, 0, 0, node);
    return node != nullptr;
}

bool TreeView::KeyDown(int key)
{
    const auto self = Self();
    const auto node = GetSelectedNode();
    const bool parent = node && !node->kids.empty();
    switch (key)
    {
    case KEY_ENTER: WantsEnter(); break;
    case KEY_ESCAPE: WantsEscape(); break;
    case KEY_UP: MoveSelection(-1); break;
    case KEY_DOWN: MoveSelection(1); break;
    case KEY_LEFT:
        if (!parent || node->Collapsed()) break;
        node->Collapse();
        Emit(EVENT_WIDGETCLOSE, 0, 0, 0, node);
        break;
    case KEY_RIGHT:
        if (!parent || !node->Collapsed()) break;
        node->Expand(false);
        Emit(EVENT_WIDGETOPEN, 0, 0, 0, node);
        break;
    }
    return false;
}

}
