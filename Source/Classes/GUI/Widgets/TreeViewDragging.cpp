// Nodes of a tree view on their way to other places.

#include "GUI/Widgets/TreeView.h"

#include "Core/Timer.h"
#include "GUI/Interface.h"
#include "GUI/Window.h"

#include <algorithm>

namespace Corvane
{

static constexpr int SCROLL_DELAY = 100, HOVER_DELAY = 500; // milliseconds
// Scaled with the view before use, so the strip grows with the rows.
static constexpr int EDGE_HEIGHT = 6;                       // of the part of a row where a drop goes beside it

// The point counts from the view's own corner, and the far edges are outside: a width of 200 takes
// x from 0 to 199.
bool TreeView::Contains(const iVec2& point) const
{
    return point.x >= 0 && point.y >= 0 && point.x < size.x && point.y < size.y;
}

// The caller has to keep the result in scrolltimer or hovertimer. Both tick functions compare the
// event's source with that member, so a late tick of a timer that was replaced or cleared does
// nothing. The view itself is passed along as the tick's extra object.
std::shared_ptr<Timer> TreeView::StartTimer(int milliseconds, EventFunction tick)
{
    auto timer = CreateTimer(milliseconds);
    if (timer) ListenEvent(EVENT_TIMERTICK, timer, tick, Self());
    return timer;
}

void TreeView::MouseMove(int x, int y)
{
    mouseposition = iVec2(x, y);
    UpdateDrag(style & TREEVIEW_DRAGINSERT);
}

// The drag itself goes on, because dragnode stays set: later moves outside reach ShowOuterDrop
// through UpdateDrag, and coming back finds a target again.
void TreeView::MouseLeave(int, int)
{
    if (dragnode.expired()) return;
    scrolltimer = hovertimer = nullptr;
    droptarget.reset();
    SetDropMarker(nullptr, 0);
}

/// Finds out what a release at the mouse position would do, and shows it.
void TreeView::UpdateDrag(bool insert)
{
    const Node dragged = dragnode.lock();
    if (!dragged || !CanDrag()) return;
    if (!Contains(mouseposition)) return ShowOuterDrop(dragged);
    // GetRow and the comparisons in CanDrop use row numbers, so the layout must be current before
    // they run.
    UpdateRows();
    scrolltimer = hovertimer = nullptr; // they wait for the mouse to rest
    droptarget.reset();

    const int row = GetRow(mouseposition.y);
    const Node target = GetNode(row), parent = std::dynamic_pointer_cast<TreeViewNode>(dragged->GetParent());
    // On the dragged node itself there is no above or below.
    int position = insert && target != dragged ? GetDropPosition(row) : 0;
    // CanDropAll may change the position to 0, so it must run before the position is used for the
    // receiver and the marker. Without a node under the mouse the cursor allows the drop, but no
    // receiver is set and a release there does nothing.
    const bool allowed = !target || CanDropAll(dragged, target, position);
    if (!allowed) position = 0;
    if (target && allowed) SetReceiver(dragged, target, position);

    // The parent is marked even though CanMoveTo refuses it, while the cursor still follows the
    // verdict.
    const bool marked = target == dragged ? IsMultiSelect() : allowed || target == parent;
    SetCursor(allowed ? CURSOR_DRAG : CURSOR_NO, true);
    if (SetDropMarker(marked ? target : nullptr, position)) EnsureVisible(dropmarker.lock());
    scrolldirection = GetScrollDirection();
    if (scrolldirection != 0) scrolltimer = StartTimer(SCROLL_DELAY, ScrollTick);
    StartHovering();
}

/// Remembers which node takes the dragged one, unless that would change nothing.
void TreeView::SetReceiver(const Node& dragged, const Node& target, int position)
{
    const Node receiver = position == 0 ? target : std::dynamic_pointer_cast<TreeViewNode>(target->GetParent());
    if (!receiver || receiver == dragged || (position == 0 && receiver == dragged->GetParent())) return;
    const auto place = std::find(receiver->kids.begin(), receiver->kids.end(), target);
    dropindex = position == 0 ? 0 : static_cast<int>(place - receiver->kids.begin()) + (position > 0);
    droptarget = receiver;
}

// With rows 20 high at scale 1 and no scrolling, row 2 starts at 40. A mouse at 43 gives place 1,
// which is less than 6, so above; at 50 place is 8, so into; at 58 place is 16 and only 4 remain,
// so below.
int TreeView::GetDropPosition(int row) const
{
    const int place = mouseposition.y + scrollbars.GetOffset().y - row * format.rowheight - 2,
              edge = Scale(EDGE_HEIGHT);
    if (format.rowheight - place < edge) return 1;
    return place < edge ? -1 : 0;
}

/// With several selected nodes the drop must suit each of them.
bool TreeView::CanDropAll(const Node& dragged, const Node& target, int& position) const
{
    // The position is shared: once one node turns it to 0, the following ones are checked for a
    // drop into the target. The dragged node needs its own check only if it is not selected, as
    // the loop has covered it otherwise.
    if (IsMultiSelect())
        for (const auto& node : GetSelectedNodes())
            if (!CanDrop(std::static_pointer_cast<TreeViewNode>(node), target, position)) return false;
    return (IsMultiSelect() && dragged->selected) || CanDrop(dragged, target, position);
}

/// A position that would change nothing becomes that of the node itself.
bool TreeView::CanDrop(const Node& dragged, const Node& target, int& position) const
{
    const bool siblings = target->GetParent() == dragged->GetParent();
    // For a dragged node in row 5, below its sibling in row 4 (4 == 5 - 1) and above the one in
    // row 6 (6 == 5 + 1) are both where it already is.
    if (siblings && target->row == dragged->row - position) position = 0;
    if (position > 0 && !target->kids.empty() && target->expanded) position = 0; // the next row lies in the node
    // Beside a node only places within the dragged one are refused. Into a node, CanMoveTo also
    // refuses the present parent.
    const bool allowed =
        target != dragged && (position != 0 ? !target->IsInside(*dragged) : dragged->CanMoveTo(target));
    // The filter gets the verdict so far as its last argument, and its answer replaces it.
    return dropfilter ? dropfilter(dragged, target, position, allowed) : allowed;
}

/// True when something else is marked now.
bool TreeView::SetDropMarker(const Node& node, int position)
{
    if (dropmarker.lock() == node && dropposition == position) return false;
    dropmarker = node;
    dropposition = position;
    Redraw();
    return true;
}

/// Outside of the tree view any widget may take the node.
void TreeView::ShowOuterDrop(const Node& dragged)
{
    const auto gui = GetInterface();
    if (!gui) return;
    const iVec2 point = GetPosition(true) + mouseposition;
    const auto widget = gui->GetWidgetAtPoint(point.x, point.y);
    // The filter is told false here, so one that just passes on the given verdict refuses all
    // outer widgets.
    const bool allowed = widget && (!dropfilter || dropfilter(dragged, widget, 0, false));
    gui->SetCursor(allowed ? CURSOR_DRAG : CURSOR_NO, true);
}

void TreeView::MouseUp(int button, int x, int y)
{
    if (button != MOUSE_LEFT) return;
    const auto self = Self();
    const auto gui = GetInterface();
    // Taken before EndDrag, which clears them. Events are reported only afterwards, so listeners
    // already find the drag finished. EndDrag leaves dropindex alone, so it is still valid below.
    const Node dragged = dragnode.lock(), target = droptarget.lock();
    const bool click = clickpending;
    EndDrag();
    if (!dragged || !CanDrag()) return;
    if (!Contains(iVec2(x, y)))
    {
        const iVec2 point = GetPosition(true) + iVec2(x, y);
        const auto widget = gui ? gui->GetWidgetAtPoint(point.x, point.y) : nullptr;
        // The place counts from the corner of the receiving widget: point (260, 15) on a widget at
        // (240, 0) becomes (20, 15).
        const iVec2 place = widget ? point - widget->GetPosition(true) : point;
        if (widget && widget != self) ReportEvent({ EVENT_WIDGETDROP, dragged, 0, place, iVec2(0, 0), widget });
    }
    else if (target)
        ReportEvent({ EVENT_WIDGETDROP, dragged, dropindex, iVec2(0, 0), iVec2(0, 0), target });
    else if (click && GetNodeAtPoint(x, y) == dragged)
        Choose(dragged, iVec2(x, y) + scrollbars.GetOffset(), false, false);
}

void TreeView::EndDrag()
{
    // Must come before dragnode is reset. DragSource is left alone if it names something other
    // than this view's node.
    if (const Node dragged = dragnode.lock(); dragged && DragSource.lock() == dragged) DragSource.reset();
    dragnode.reset();
    droptarget.reset();
    outsider = nullptr;
    clickpending = false;
    scrolltimer = hovertimer = nullptr;
    SetDropMarker(nullptr, 0);
    // Other cursors stay, since this also runs when no drag was going on, for instance on losing
    // the focus.
    if (cursor == CURSOR_DRAG || cursor == CURSOR_NO) SetCursor(CURSOR_DEFAULT);
}

bool TreeView::WantsEscape()
{
    // Read first, as EndDrag clears it. The result is true only if there was a drag to cancel.
    const bool dragging = !dragnode.expired();
    EndDrag();
    return dragging;
}

void TreeView::SetDropTarget(const std::shared_ptr<Widget>& widget)
{
    const auto node = std::dynamic_pointer_cast<TreeViewNode>(widget);
    if (!node) return EndDrag();
    // Repeated calls for the same node must not restart the hover timer, or a closed node would
    // never open.
    if (node == droptarget.lock()) return;
    hovertimer = nullptr;
    // dragnode and DragSource do not keep this node alive here, as dragnode is weak; the outsider
    // member does, until EndDrag.
    outsider = std::make_shared<TreeViewNode>();
    dragnode = outsider;
    DragSource = outsider;
    SetCursor(CURSOR_DRAG, true);
    UpdateRows();
    if (!IsListed(*node)) return;
    droptarget = node;
    dropindex = 0;
    SetDropMarker(node, 0);
    StartHovering();
}

// While the mouse rests

/// Near the upper or the lower edge the rows go on.
int TreeView::GetScrollDirection() const
{
    // With rows 20 high and a frame height of 200, y below 20 scrolls up and y above 180 scrolls
    // down. In a very low view the upper edge wins.
    if (mouseposition.y < format.rowheight) return -1;
    return scrollbars.GetFrame().y - mouseposition.y < format.rowheight ? 1 : 0;
}

bool TreeView::ScrollTick(const Event& event, std::shared_ptr<Object> extra)
{
    auto& tree = static_cast<TreeView&>(*extra);
    if (event.source != tree.scrolltimer) return false;
    const iVec2 before = tree.scrollbars.GetOffset();
    const auto& slider = tree.scrollbars.vertical;
    slider->SetValue(slider->value + tree.scrolldirection);
    // The offset did not move, so the end is reached and the scrolling stops.
    if (tree.scrollbars.GetOffset() == before)
        tree.scrolltimer = nullptr;
    else
    {
        tree.Redraw();
        // Another row now lies under the resting mouse. UpdateDrag also replaces the timer, which
        // keeps the scrolling going tick by tick. Passing false means that only drops into nodes
        // are offered meanwhile.
        tree.UpdateDrag(false);
    }
    return false;
}

void TreeView::StartHovering()
{
    const Node target = droptarget.lock();
    if (target && target->Collapsed() && !target->kids.empty()) hovertimer = StartTimer(HOVER_DELAY, HoverTick);
}

bool TreeView::HoverTick(const Event& event, std::shared_ptr<Object> extra)
{
    auto& tree = static_cast<TreeView&>(*extra);
    if (event.source != tree.hovertimer) return false;
    // Cleared so that the node is opened once, not on each further tick.
    tree.hovertimer = nullptr;
    const Node target = tree.droptarget.lock();
    if (!target) return false;
    target->Expand();
    tree.Tell(EVENT_WIDGETOPEN, { target }, iVec2(0, 0));
    return false;
}

}
