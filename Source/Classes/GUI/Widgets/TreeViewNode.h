#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

class TreeView;

/// A node of a tree view: a text with an icon or a picture, a check state and the nodes below it.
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

    std::shared_ptr<Widget> AddNode(const WString& text, const std::shared_ptr<Icon>& icon = nullptr) override;
    virtual void ClearNodes();

    void SetParent(const std::shared_ptr<Widget>& parent) override;
    void SetParent(const std::shared_ptr<Widget>& parent,
                   int index) override; ///< there it stays, also when others sort

    virtual std::shared_ptr<TreeView> GetTreeView() const { return tree.lock(); }
    virtual bool Revealed() const; ///< every node above it is open

    /// False for the parent, where it is already, and for itself and what lies below it.
    virtual bool CanMoveTo(const std::shared_ptr<Widget>& target) const;

    void SetText(const WString& text) override;
    void Expand(bool recursive = false) override;
    void Collapse() override;
    void ApplyHide() override;
    void ApplyShow() override;
    bool IsInside(const Widget& ancestor) const override; ///< the root node lies in its tree view
    void Redraw() override; ///< has the tree view lay its rows out again: any change may move them

    std::weak_ptr<TreeView> tree; // a node that is taken out keeps it
    bool selected = false;
    int row = -1;   // when it was last shown
    int depth = -1; // then; 0 for the topmost nodes

private:
    friend class TreeView;

    void FollowParent();
    void JoinTree(const TreeViewNode& parent);
    void PlaceNode(std::shared_ptr<Widget> node);

    bool sorted = false; // the kids stand in order
    int textwidth = 0;   // for the tree view's font
    int fontversion = 0; // with which it was measured
};

}
