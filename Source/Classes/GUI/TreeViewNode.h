#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

class TreeView;

/// A node of a tree view: a text with an icon or a picture, a check state and nodes below it.
///
///     auto folder = tree->root->AddNode(u"Textures", icon);
///     folder->AddNode(u"bricks.png");
///     folder->Expand();
///
/// The tree view draws it and takes the input for it.
class TreeViewNode : public Widget
{
public:
    TreeViewNode();
    ~TreeViewNode() override;

    std::shared_ptr<Widget> AddNode(const WString& text, const std::shared_ptr<Icon>& icon = nullptr) override;
    virtual void ClearNodes();

    void SetParent(const std::shared_ptr<Widget>& parent) override;
    void SetParent(const std::shared_ptr<Widget>& parent, int index) override; ///< does not sort

    virtual std::shared_ptr<TreeView> GetTreeView() const { return tree.lock(); }
    virtual bool Revealed() const;                                       ///< every node above it is open
    virtual bool CanMoveTo(const std::shared_ptr<Widget>& target) const; ///< neither below itself nor where it is

    void SetText(const WString& text) override;
    void Expand(bool recursive = false) override;
    void Collapse() override;
    void ApplyHide() override;
    void ApplyShow() override;
    void SyncColor(int index) override;
    void Rescale() override;
    void Redraw() override; ///< the whole tree view; any change to a node may move rows

    std::weak_ptr<TreeView> tree; // for the node's whole life
    bool selected = false;
    int row = -1;   // in the last layout; for a node that was shown then
    int depth = -1; // 0 below the root

private:
    friend class TreeView;

    void InsertSorted(const std::shared_ptr<TreeViewNode>& node);
    void SortNodes();

    int textwidth = -1;  // -1 is not yet known
    bool sorted = false; // the kids stand in order
};

}
