#pragma once

#include "GUI/Widgets/Scrollbars.h"
#include "GUI/Widgets/TreeViewNode.h"

#include <set>

namespace Corvane
{

enum TreeViewStyle : int32_t
{
    TREEVIEW_DEFAULT = 0,
    TREEVIEW_MULTISELECT = 1, // Ctrl and Shift select several nodes
    TREEVIEW_DRAGANDDROP = 2,
    TREEVIEW_SORT = 4,        // by text
    TREEVIEW_DRAGINSERT = 8,  // nodes can be dropped between others too
    TREEVIEW_CHECKBOXES = 16, // show the nodes' states
};

/// Shows nodes below nodes, such as folders and files.
///
///     auto tree = CreateTreeView(8, 8, 200, 400, panel, TREEVIEW_DRAGANDDROP);
///     auto folder = tree->root->AddNode(u"Models");
///     tree->SelectNode(folder->AddNode(u"oak.mdl"));
///
/// It emits `EVENT_WIDGETSELECT`, `EVENT_WIDGETDESELECT`, `EVENT_WIDGETOPEN`, `EVENT_WIDGETCLOSE`,
/// `EVENT_WIDGETMENU`, and `EVENT_WIDGETACTION` for a double click or Enter, all with the node as extra object.
///
/// A drop moves nothing by itself: the dragged node emits `EVENT_WIDGETDROP` with what it was dropped on as extra
/// object and, for a node of the tree view, the index among its kids as data. Only the rows in sight cost time when it
/// is drawn or scrolled.
class TreeView : public Widget
{
public:
    TreeView();
    ~TreeView() override;

    const std::shared_ptr<TreeViewNode> root; // is not shown; the topmost nodes are its kids

    void SelectNode(const std::shared_ptr<Widget>& node, bool selected = true) override; ///< empty: deselects all
    std::shared_ptr<Widget> GetSelectedNode() const override; ///< of several the one that was chosen last, if possible
    std::vector<std::shared_ptr<Widget>> GetSelectedNodes() const override; ///< the lowest row first
    std::shared_ptr<Widget> GetNodeAtPoint(int x, int y) override;
    void EnsureVisible(const std::shared_ptr<TreeViewNode>& node); ///< scrolls no farther than needed
    int GetRowHeight() const;
    int CountRows(); ///< nodes that are not hidden, by themselves, a closed one above them or the filter

    /// Shows only nodes whose text contains the filter, in any case of letters, as a flat list.
    void SetFilter(const WString& text) override;

    /// Shows where something would drop that is dragged from elsewhere. Empty ends it.
    void SetDropTarget(const std::shared_ptr<Widget>& node) override;
    void SetDropFilter(const DropFilter& filter) override { dropfilter = filter; }

    void SyncColor(int index) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;
    void ListHoldings(Holdings& holdings) const override;

    void LoseFocus() override { EndDrag(); }
    void MouseMove(int x, int y) override;
    void MouseEnter(int, int) override {}
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void DoubleClick(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    bool KeyDown(int key) override;
    void KeyChar(int) override {}
    bool WantsEnter() override;
    bool WantsEscape() override;

    Scrollbars scrollbars;
    std::weak_ptr<TreeViewNode> dragnode;
    std::weak_ptr<TreeViewNode> droptarget; // would receive it
    int dropindex = 0;                      // among the target's kids

protected:
    void JoinInterface(const std::shared_ptr<Interface>& gui) override;

private:
    friend class TreeViewNode;
    using Node = std::shared_ptr<TreeViewNode>;

    /// What the rows were laid out for.
    struct Format
    {
        float scale = 0, fontscale = 0;
        bool bold = false;
        int rowheight = 1;

        bool operator==(const Format&) const = default;
    };

    /// Left edges of what a row shows.
    struct Columns
    {
        int checkbox, picture, text;
    };

    // Rows
    void NodesChanged();
    void UpdateRows();
    void ListNodes(const Widget& parent, int depth, const WString& wanted);
    Node GetNode(int row) const;
    int GetRow(int y) const;
    bool IsListed(const TreeViewNode& node) const;
    int Scale(int length) const;
    Columns GetColumns(const TreeViewNode& node) const;
    iVec4 GetExpander(const TreeViewNode& node) const;
    bool IsOnExpander(const TreeViewNode& node, int x, int y, int margin) const;

    // Selection
    bool IsMultiSelect() const { return style & TREEVIEW_MULTISELECT; }
    void Mark(const Node& node, bool selected);
    std::vector<Node> ClearSelection();
    void Forget(Widget& top);
    void Choose(const Node& node, const iVec2& place, bool control, bool shift);
    void ChooseRange(const Node& from, const Node& to, const iVec2& place);
    void MoveSelection(int rows);
    void Tell(EventId id, const std::vector<Node>& nodes, const iVec2& place);

    // Dragging
    bool CanDrag() const { return style & TREEVIEW_DRAGANDDROP && filter.empty(); }
    bool Contains(const iVec2& point) const;
    void UpdateDrag(bool insert);
    void ShowOuterDrop(const Node& dragged);
    void SetReceiver(const Node& dragged, const Node& target, int position);
    int GetDropPosition(int row) const;
    bool CanDropAll(const Node& dragged, const Node& target, int& position) const;
    bool CanDrop(const Node& dragged, const Node& target, int& position) const;
    bool SetDropMarker(const Node& node, int position);
    int GetScrollDirection() const;
    std::shared_ptr<Timer> StartTimer(int milliseconds, EventFunction tick);
    static bool ScrollTick(const Event& event, std::shared_ptr<Object> extra);
    void StartHovering();
    static bool HoverTick(const Event& event, std::shared_ptr<Object> extra);
    void EndDrag();

    // Drawing
    void DrawRow(const TreeViewNode& node, int y);
    void DrawPicture(const TreeViewNode& node, const iVec2& corner, const iVec2& area, const Vec4& tint);
    void DrawCheckBox(const TreeViewNode& node, int x, int y, const Vec4& textcolor);
    void DrawDropLine();

    std::vector<std::weak_ptr<TreeViewNode>> rows;
    bool dirty = true; // they must be laid out again
    Format format;
    int fontversion = 0; // counts the fonts
    int contentwidth = 0;

    std::set<std::weak_ptr<TreeViewNode>, std::owner_less<>> selection;
    std::weak_ptr<TreeViewNode> anchor; // from which Shift selects

    iVec2 mouseposition;
    DropFilter dropfilter;
    std::weak_ptr<TreeViewNode> dropmarker; // the node that is marked
    int dropposition = 0;                   // -1 above it, 0 into it, 1 below it
    bool clickpending = false;              // the press may become a drag; without one, the release selects
    int scrolldirection = 0;
    std::shared_ptr<Timer> scrolltimer; // while the mouse rests near an edge
    std::shared_ptr<Timer> hovertimer;  // while it rests on a closed node
    Node outsider;                      // stands for what is dragged from elsewhere
};

std::shared_ptr<TreeView> CreateTreeView(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style = TREEVIEW_DEFAULT);

}
