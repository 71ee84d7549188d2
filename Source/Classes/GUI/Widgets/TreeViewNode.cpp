/*
 * Keeps nodes, their order and their link to a tree view consistent while they are added, moved,
 * renamed or removed. A move first changes the parent, then FollowParent has the old view forget
 * the node or hands the new view down to all below it, and PlaceNode sorts it in. Changes end in
 * Redraw, which only tells the view that its rows are outdated. The view is held weakly, so the
 * methods also work without one.
 */
#include "GUI/Widgets/TreeView.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"

#include <algorithm>

namespace Corvane
{

TreeViewNode::TreeViewNode()
{
    expanded = false;
}

bool TreeViewNode::IsInside(const Widget& ancestor) const
{
    const auto view = GetTreeView();
    // The root asks its view instead, as the view is not found by way of the root's parents.
    return Widget::IsInside(ancestor) || (view && view->root.get() == this && view->IsInside(ancestor));
}

void TreeViewNode::Redraw()
{
    if (const auto view = GetTreeView()) view->NodesChanged();
}

std::shared_ptr<Widget> TreeViewNode::AddNode(const WString& text, const std::shared_ptr<Icon>& icon)
{
    const auto node = std::make_shared<TreeViewNode>();
    node->parent = std::static_pointer_cast<Widget>(Self());
    node->gui = gui;
    node->tree = tree;
    node->text = text;
    node->color = color;
    node->icon = icon;
    if (icon) node->pixmap = icon->Rasterize(GetScale());
    // Appended before PlaceNode, which looks for the node among the kids, starting at the end.
    kids.push_back(node);
    PlaceNode(node);
    Redraw();
    return node;
}

void TreeViewNode::ClearNodes()
{
    const auto view = GetTreeView();
    // The list is emptied before the loop, so the view already finds this node without kids while
    // it forgets each of them.
    for (const auto& kid : std::exchange(kids, {}))
    {
        kid->parent.reset();
        if (view) view->Forget(*kid);
    }
    Redraw();
}

static bool ComesFirst(const std::shared_ptr<Widget>& a, const std::shared_ptr<Widget>& b)
{
    // Letter case matters only between texts that are otherwise equal, which gives "Oak" and "oak"
    // a fixed order.
    const int order = a->text.Lower().compare(b->text.Lower());
    return order < 0 || (order == 0 && a->text.compare(b->text) < 0);
}

/// Moves a kid that is new or has a new text to where it belongs, if the tree view sorts its nodes.
void TreeViewNode::PlaceNode(std::shared_ptr<Widget> node)
{
    const auto view = GetTreeView();
    const bool sort = view && view->style & TREEVIEW_SORT;
    // Tells whether the other kids were in order already. If not, as after a move to a given
    // index, all are sorted once; otherwise moving this one is enough.
    const bool others = std::exchange(sorted, sort);
    if (!sort) return;
    if (!others) return std::sort(kids.begin(), kids.end(), ComesFirst);
    const auto place = std::find(kids.rbegin(), kids.rend(), node); // new ones stand at the end
    if (place == kids.rend()) return;
    // The base of a reverse iterator lies one behind its element, hence the step. The node is
    // passed by value so that it outlives this removal.
    kids.erase(std::next(place).base());
    kids.insert(std::upper_bound(kids.begin(), kids.end(), node, ComesFirst), node);
}

/// After it was moved or taken out.
void TreeViewNode::FollowParent()
{
    const auto view = GetTreeView();
    const auto above = std::dynamic_pointer_cast<TreeViewNode>(GetParent());
    // Must come before JoinTree, which replaces the link to the old view.
    if (view && (!above || above->GetTreeView() != view)) view->Forget(*this);
    if (above) JoinTree(*above);
}

/// Has the node and all below it belong to the tree view that it was moved to.
void TreeViewNode::JoinTree(const TreeViewNode& parent)
{
    if (GetTreeView() == parent.GetTreeView()) return;
    tree = parent.tree;
    // The new view may use another font, so the text must be measured again.
    fontversion = 0;
    for (const auto& kid : kids)
        if (const auto node = std::dynamic_pointer_cast<TreeViewNode>(kid)) node->JoinTree(parent);
}

void TreeViewNode::SetParent(const std::shared_ptr<Widget>& parent)
{
    // A node placed below itself would form a ring cut off from the tree.
    if (parent == GetParent() || (parent && parent->IsInside(*this))) return;
    Widget::SetParent(parent);
    FollowParent();
    if (const auto node = std::dynamic_pointer_cast<TreeViewNode>(parent))
        node->PlaceNode(std::static_pointer_cast<Widget>(Self()));
    Redraw();
}

void TreeViewNode::SetParent(const std::shared_ptr<Widget>& parent, int index)
{
    Widget::SetParent(parent, index);
    FollowParent();
    if (const auto node = std::dynamic_pointer_cast<TreeViewNode>(parent)) node->sorted = false;
    Redraw();
}

bool TreeViewNode::Revealed() const
{
    // Starts at the parent: whether the node itself is closed does not matter.
    for (auto node = GetParent(); node; node = node->GetParent())
        if (node->Collapsed()) return false;
    return true;
}

bool TreeViewNode::CanMoveTo(const std::shared_ptr<Widget>& target) const
{
    return !target || (target != GetParent() && !target->IsInside(*this));
}

void TreeViewNode::SetText(const WString& text)
{
    if (text == this->text) return;
    this->text = text;
    fontversion = 0;
    if (const auto node = std::dynamic_pointer_cast<TreeViewNode>(GetParent()))
        node->PlaceNode(std::static_pointer_cast<Widget>(Self()));
    Redraw();
}

void TreeViewNode::Expand(bool recursive)
{
    Widget::Expand(recursive);
    Redraw();
}

void TreeViewNode::Collapse()
{
    // Closing a node without kids changes no row, so the layout is kept.
    if (std::exchange(expanded, false) && !kids.empty()) Redraw();
}

void TreeViewNode::ApplyHide()
{
    hidden = true;
    Redraw();
}

void TreeViewNode::ApplyShow()
{
    hidden = false;
    Redraw();
}

}
