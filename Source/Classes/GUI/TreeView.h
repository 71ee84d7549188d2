#pragma once

#include "GUI/TreeViewNode.h"

#include <set>

namespace Corvane
{

class Slider;

enum TreeViewStyle : int32_t
{
    TREEVIEW_DEFAULT = 0,
    TREEVIEW_MULTISELECT = 1, // Ctrl and Shift select several nodes
    TREEVIEW_DRAGANDDROP = 2,
    TREEVIEW_SORT = 4,        // by text
    TREEVIEW_DRAGINSERT = 8,  // nodes can be dropped between others too
    TREEVIEW_CHECKBOXES = 16, // show the nodes' states
};

/// Shows nodes below nodes, as folders and files.
///
///     auto tree = CreateTreeView(8, 8, 200, 400, panel, TREEVIEW_DRAGANDDROP);
///     auto folder = tree->root->AddNode(u"Models");
///     tree->SelectNode(folder->AddNode(u"tree.mdl"));
///     ListenEvent(EVENT_WIDGETDROP, nullptr, MoveNode); // the source is the node; the data is its place in the extra
///
/// It emits `EVENT_WIDGETSELECT`, `EVENT_WIDGETDESELECT`, `EVENT_WIDGETOPEN`, `EVENT_WIDGETCLOSE`,
/// `EVENT_WIDGETACTION` for a double click or Enter, and `EVENT_WIDGETMENU`, all with the node as extra object. Only
/// the rows in sight are drawn: it may hold a hundred thousand nodes.
class TreeView : public Widget
{
public:
    TreeView();
    ~TreeView() override;

    /// The node that is not shown; those below it are the topmost ones.
    const std::shared_ptr<TreeViewNode> root;

    void SelectNode(const std::shared_ptr<Widget>& node, bool selected = true) override; ///< empty: deselects all
    std::shared_ptr<Widget> GetSelectedNode() const override; ///< the one that was chosen last, if it still is
    std::vector<std::shared_ptr<Widget>> GetSelectedNodes() const override; ///< the lowest row first
    std::shared_ptr<Widget> GetNodeAtPoint(int x, int y) override;
    void EnsureVisible(const std::shared_ptr<TreeViewNode>& node); ///< scrolls no farther than needed
    int GetRowHeight() const;
    int CountRows() const; ///< nodes that can be scrolled to

    /// Shows only the nodes whose text contains this one, in any case of letters, as a flat list.
    void SetFilter(const WString& text) override;

    /// Shows where something would drop that is dragged from elsewhere. Empty ends it.
    void SetDropTarget(const std::shared_ptr<Widget>& node) override;
    void SetDropFilter(const DropFilter& filter) override { dropfilter = filter; }

    using Widget::SetShape;
    void SetShape(int x, int y, int width, int height) override;
    void UpdateLayout() override;
    void SetFontScale(float scale) override;
    void SetFontBold(bool bold) override;
    void SyncColor(int index) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;

    void LoseFocus() override;
    void MouseMove(int x, int y) override;
    void MouseEnter(int, int) override {}
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void DoubleClick(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    bool KeyDown(int key) override;
    void KeyUp(int key) override;
    void KeyChar(int) override {}
    bool WantsEnter() override;
    bool WantsEscape() override;

    std::shared_ptr<Slider> sliders[2]; // horizontal in pixels, vertical in rows
    std::weak_ptr<TreeViewNode> dragnode;
    std::weak_ptr<TreeViewNode> droptarget;
    int dropindex = 0; // in the target's kids

private:
    friend class TreeViewNode;
    friend std::shared_ptr<TreeView> CreateTreeView(int, int, int, int, const std::shared_ptr<Widget>&, int);

    DropFilter dropfilter;
    bool dirty = true; // the rows must be laid out anew
};

std::shared_ptr<TreeView> CreateTreeView(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style = TREEVIEW_DEFAULT);

}
