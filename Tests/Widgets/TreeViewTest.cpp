/*
 * Drives tree views by pointer, keys and direct calls, and checks events, selection, rows, order,
 * scrolling and painting. One listener serves all tests here and passes what it hears to the
 * running one, which turns it into log lines such as "select a". A typical test builds a tree with
 * AddTree, acts on rows by their index and compares Log(), which also empties the log, so a
 * comparison covers what happened since the last one.
 */
#include "Tests/Support/Picture.h"
#include "Tests/Widgets/WidgetTest.h"

#include "Core/Timer.h"
#include "Files/System.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"
#include "Graphics/Icon.h"
#include "Scripting/VirtualMachine.h"

#include <random>

using namespace Corvane;

namespace
{

class TreeViewTest : public WidgetTest
{
protected:
    using Node = std::shared_ptr<TreeViewNode>;

    /// A name for each node, with a blank for each step down: "a", " b", " c", "d" puts b and c into a. All are open.
    std::shared_ptr<TreeView> AddTree(int style, const std::vector<const char*>& names = { "a", " b", " c", "d", "e" })
    {
        const auto tree = CreateTreeView(At(10), At(10), At(150), At(180), gui->background, style);
        // The chain of nodes that can take the next name: path[0] is the root, path[d + 1] the
        // last node at depth d. For " b" after "a" the depth is 1, resize(2) keeps root and a, and
        // b goes into a. A name may step down by one at most, since resize would fill a wider gap
        // with null pointers.
        std::vector<Widget> path{ tree->root };
        for (const std::string name : names)
        {
            const size_t depth = name.find_first_not_of(' ');
            path.resize(depth + 1);
            path.push_back(path.back()->AddNode(name.substr(depth)));
            path.back()->Expand();
        }
        // Note writes "root" for a widget without text, so the tree needs one to be told apart
        // from its root node.
        tree->SetText(u"tree");
        Settle();
        return tree;
    }

    // Most lines name the widget in extra. A drop names the dragged node from source, then the
    // target from extra and the index in data. Other events leave no line.
    void Note(const Event& event)
    {
        static const std::map<EventId, std::string> names = {
            { EVENT_WIDGETACTION, "action " }, { EVENT_WIDGETSELECT, "select " }, { EVENT_WIDGETDESELECT, "deselect " },
            { EVENT_WIDGETMENU, "menu " },     { EVENT_WIDGETOPEN, "open " },     { EVENT_WIDGETCLOSE, "close " },
        };
        const auto extra = std::dynamic_pointer_cast<Corvane::Widget>(event.extra);
        const std::string name = extra ? (extra->text.empty() ? "root" : extra->text.ToUtf8()) : "";
        if (const auto known = names.find(event.id); known != names.end() && extra) log.push_back(known->second + name);
        if (event.id == EVENT_WIDGETDROP)
            log.push_back("drop " + static_cast<Corvane::Widget&>(*event.source).text.ToUtf8() + " on " + name + " " +
                          std::to_string(event.data));
    }

    /// The events come from nodes too.
    void SetUp() override
    {
        // A static is set up once in the process, so one listener is added however many tests run;
        // one more for each test would log events several times. It finds the running test through
        // current.
        static const bool listening = (AddListener(EVENT_NONE, nullptr,
                                                   [](const Event& event)
                                                   {
                                                       if (current) current->Note(event);
                                                       return true;
                                                   }),
                                       true);
        current = listening ? this : nullptr;
        WidgetTest::SetUp();
    }
    void TearDown() override
    {
        // Cleared first, so that events sent while the base class takes things down no longer
        // reach this test.
        current = nullptr;
        Input::Release();
        WidgetTest::TearDown();
    }

    /// A point in a row, counted from the topmost one in sight; the height from 0 to 1.
    iVec2 Point(const TreeView& tree, int row, float height = 0.5f, int x = 100) const
    {
        // The row height is in real pixels, the result at scale 1, for Locate to scale up again.
        // Rows start 2 real pixels down at any scale: with h = 40 at scale 2, the middle of row 3
        // is (122 + 20) / 2 = 71.
        const int h = tree.GetRowHeight();
        return iVec2(x,
                     static_cast<int>((static_cast<float>(row * h + 2) + height * static_cast<float>(h)) / gui->scale));
    }
    void ClickRow(const std::shared_ptr<TreeView>& tree, int row, int modifier = 0, int button = 1)
    {
        // x goes through 90, 100, 110, 80 and round again, at least 10 away from the click before.
        const iVec2 point = Point(*tree, row, 0.5f, 80 + 10 * (++clicks % 4)); // never the second click at a place
        if (modifier) Input::KeyDown(modifier);
        Click(tree, point.x, point.y, button);
        if (modifier) Input::KeyUp(modifier);
        Settle();
    }
    void DragRow(const std::shared_ptr<TreeView>& tree, int row, int to, float height)
    {
        const iVec2 start = Point(*tree, row), end = Point(*tree, to, height);
        Drag(tree, start.x, start.y, end.x, end.y);
    }

    Lines Drops()
    {
        // This empties the log, so select lines from the same drag don't turn up in a later
        // comparison.
        Lines lines = Log();
        std::erase_if(lines, [](const std::string& line) { return !line.starts_with("drop"); });
        return lines;
    }

    static Node Find(const std::shared_ptr<TreeView>& tree, const WString& name)
    {
        return std::dynamic_pointer_cast<TreeViewNode>(tree->root->FindChild(name));
    }

    /// All nodes, as `AddTree` takes them.
    static Lines List(const Corvane::Widget& parent, const std::string& indent = "")
    {
        Lines lines;
        for (const auto& kid : parent.kids)
        {
            lines.push_back(indent + kid->text.ToUtf8().c_str());
            const Lines below = List(*kid, indent + " ");
            lines.insert(lines.end(), below.begin(), below.end());
        }
        return lines;
    }
    static std::string Selected(const TreeView& tree)
    {
        // The nodes are expected from the lowest one up, so the text is turned round to read top
        // down. That reverses letters and not names, and so suits names of one letter.
        std::string names;
        for (const auto& node : tree.GetSelectedNodes()) names += node->text.ToUtf8();
        return { names.rbegin(), names.rend() };
    }

private:
    static inline TreeViewTest* current = nullptr;
    int clicks = 0;
};

}

TEST_F(TreeViewTest, ChoosesOneNode)
{
    ForEachScale(
        [&]
        {
            const auto tree = AddTree(TREEVIEW_DEFAULT);
            ClickRow(tree, 0);
            ClickRow(tree, 2, KEY_CONTROL);
            ClickRow(tree, 2);
            ClickRow(tree, 9); // below the last one
            EXPECT_EQ(Log(), Lines({ "select a", "deselect a", "select c" }));
            ClickRow(tree, 1, 0, 2);
            EXPECT_EQ(Log(), Lines({ "menu b" }));
            // The third KEY_UP finds no row above a and adds nothing. KEY_LEFT closes a, so
            // KEY_DOWN passes b and c and reaches d. KEY_RIGHT opens a again, which puts d back at
            // row 3 for the double click.
            for (const int key : { KEY_UP, KEY_UP, KEY_UP, KEY_LEFT, KEY_DOWN, KEY_UP, KEY_RIGHT, KEY_ENTER }) Key(key);
            EXPECT_EQ(Log(), Lines({ "deselect c", "select b", "deselect b", "select a", "close a", "deselect a",
                                     "select d", "deselect d", "select a", "open a", "action a" }));
            const iVec2 point = Locate(tree, 100, Point(*tree, 3).y);
            Input::DoubleClick(point.x, point.y);
            EXPECT_EQ(Log(), Lines({ "deselect a", "select d", "action d" }));
            tree->SelectNode(nullptr);
            EXPECT_EQ(Log(), Lines({ "deselect d" }));
        });
}

TEST_F(TreeViewTest, ChoosesSeveralNodes)
{
    // The steps build on each other. Shift in the third one reaches from a, the last plain click,
    // and not from c, as b is among the new ones. A plain click on d deselects d too and selects
    // it anew. The last Shift reaches up from d, which stays selected and sends nothing. Events
    // stand here in sorted order, as the log is sorted before the comparison.
    const struct
    {
        int modifier, row;
        const char* selected;
        Lines events;
    } clicks[] = {
        { 0, 0, "a", { "select a" } },
        { KEY_CONTROL, 2, "ac", { "select c" } },
        { KEY_SHIFT, 4, "abcde", { "select b", "select d", "select e" } },
        { KEY_CONTROL, 1, "acde", { "deselect b" } },
        { 0, 3, "d", { "deselect a", "deselect c", "deselect d", "deselect e", "select d" } },
        { KEY_SHIFT, 1, "bcd", { "select b", "select c" } },
    };
    ForEachScale(
        [&]
        {
            for (const int style : { 0, TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT })
            {
                const auto tree = AddTree(TREEVIEW_MULTISELECT | style);
                for (const auto& [modifier, row, selected, events] : clicks)
                {
                    ClickRow(tree, row, modifier);
                    Lines told = Log();
                    std::sort(told.begin(), told.end()); // deselected nodes come in any order
                    EXPECT_EQ(told, events);
                    EXPECT_EQ(Selected(*tree), selected);
                }
                // The next tree goes to the same place.
                tree->SetParent(nullptr);
            }
        });
}

TEST_F(TreeViewTest, OpensAndClosesAtTheArrow)
{
    ForEachScale(
        [&]
        {
            const auto tree = AddTree(TREEVIEW_CHECKBOXES);
            // The arrow is sought half a row height in, behind 2 pixels: a row of 40 at scale 2
            // counts as 20 here, so x is 2 + 10 = 12.
            const iVec2 arrow = Point(*tree, 0, 0.5f, 2 + static_cast<int>(tree->GetRowHeight() / gui->scale) / 2);
            Click(tree, arrow.x, arrow.y);
            EXPECT_EQ(tree->CountRows(), 3);
            Click(tree, arrow.x, arrow.y);
            EXPECT_EQ(tree->CountRows(), 5);
            EXPECT_EQ(Log(), Lines({ "close a", "open a" })); // a double click there does nothing more
            EXPECT_EQ(tree->GetSelectedNode(), nullptr);
            // The filter ignores case and leaves b in the first row, though its parent a doesn't
            // match. Rows begin at y = 2, so y = 1 hits nothing.
            tree->SetFilter(u"B");
            EXPECT_EQ(tree->GetNodeAtPoint(0, 2), Find(tree, u"b"));
            EXPECT_EQ(tree->GetNodeAtPoint(0, 1), nullptr);
        });
}

TEST_F(TreeViewTest, DropsNodesWhereItShowsIt)
{
    // Near its top a row takes a drop before it, near its bottom after it, in the middle into it.
    // The number is the index among the target's kids: b dropped after e, the third node of the
    // root, gives "root 3". An empty event stands for a drag that must not end in a drop.
    const struct
    {
        int from, to;
        float height; // in the row
        const char* event;
    } drags[] = {
        { 3, 0, 0.5f, "drop d on a 0" },
        { 3, 2, 0.05f, "drop d on a 1" },
        { 3, 1, 0.05f, "drop d on a 0" },
        { 4, 0, 0.05f, "drop e on root 0" },
        { 2, 1, 0.05f, "drop c on a 0" },    // to the front of its own parent
        { 2, 0, 0.05f, "drop c on root 0" }, // out of it
        { 1, 4, 0.95f, "drop b on root 3" },
        { 1, 1, 0.9f, "" },
        { 1, 0, 0.5f, "" },               // is there already
        { 0, 2, 0.5f, "" },               // into itself
        { 0, 2, 0.05f, "" },              //
        { 3, 4, 0.05f, "drop d on e 0" }, // it stands there: into the next one
        { 4, 0, 0.95f, "drop e on a 0" }, // below an open node
    };
    ForEachScale(
        [&]
        {
            const auto tree = AddTree(TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT);
            // One tree serves all entries: nothing here moves a node on a drop, so rows 0 to 4
            // stay a to e.
            for (const auto& [from, to, height, event] : drags)
            {
                DragRow(tree, from, to, height);
                EXPECT_EQ(Drops(), *event ? Lines({ event }) : Lines()) << from << ' ' << to << ' ' << height;
                EXPECT_TRUE(DragSource.expired());
            }
            // The drag of the first entry again, now refused. The filter has to go before the drop
            // on the panel below.
            tree->SetDropFilter([](auto, auto, int, bool) { return false; });
            DragRow(tree, 3, 0, 0.5f);
            tree->SetDropFilter(nullptr);
            // Drag would let go of the button at once, but Escape has to come while it is down.
            Press(tree, 100, Point(*tree, 3).y);
            MoveTo(tree, 100, Point(*tree, 0).y);
            Key(KEY_ESCAPE);
            Release();
            EXPECT_EQ(Drops(), Lines());

            const auto panel = CreatePanel(At(165), At(10), At(30), At(100), gui->background);
            panel->SetText(u"panel");
            // The end counts from the tree's corner at 10, 10, so 160, 50 is 170, 60 on the
            // background and lies in the panel, which spans 165 to 195 across. A target that isn't
            // a node gets index 0.
            Drag(tree, 100, Point(*tree, 3).y, 160, 50);
            EXPECT_EQ(Drops(), Lines({ "drop d on panel 0" }));
        });
}

TEST_F(TreeViewTest, TakesNodesOfOtherTreeViews)
{
    const auto tree = AddTree(TREEVIEW_DEFAULT), other = AddTree(TREEVIEW_DEFAULT, { "x", "y" });
    other->SetShape(At(170), At(10), At(150), At(180));
    const Node a = Find(tree, u"a"), c = Find(tree, u"c"), d = Find(tree, u"d");
    tree->SelectNode(c);
    Settle();

    // b and c move along with a, so the first tree loses its selected node and must forget it. It
    // keeps e alone, while the other shows d, x, y, a, b, c, with d in front because of index 0.
    a->SetParent(other->root);
    d->SetParent(other->root, 0);
    EXPECT_EQ(tree->CountRows(), 1);
    EXPECT_EQ(other->CountRows(), 6);
    EXPECT_EQ(tree->GetSelectedNode(), nullptr);
    ClickRow(other, 0);
    EXPECT_EQ(Selected(*other), "d");
    other->SelectNode(c);
    EXPECT_EQ(Selected(*other), "c");
    EXPECT_EQ(tree->GetSelectedNode(), nullptr);
    a->Collapse();
    EXPECT_EQ(other->CountRows(), 4);
}

TEST_F(TreeViewTest, ForgetsWhatIsTakenOut)
{
    const auto tree = AddTree(TREEVIEW_MULTISELECT);
    const Node a = Find(tree, u"a"), d = Find(tree, u"d"), below = std::static_pointer_cast<TreeViewNode>(a->kids[0]);
    for (const Node& node : { a, below, d }) tree->SelectNode(node);
    a->SetParent(nullptr); // with what lies below it
    EXPECT_EQ(Selected(*tree), "d");
    // Its parent a is in no tree now, so the call changes nothing. A node of another tree would
    // throw instead.
    tree->SelectNode(below);
    EXPECT_EQ(Selected(*tree), "d");
    a->SetParent(tree->root);
    tree->SelectNode(below);
    EXPECT_EQ(tree->GetSelectedNode(), below);
    a->ClearNodes();
    EXPECT_EQ(Selected(*tree), "d");
    EXPECT_EQ(below->GetParent(), nullptr);
}

/// As an application does it: the nodes go where they were dropped.
TEST_F(TreeViewTest, TenThousandNodes)
{
    const auto tree = AddTree(TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT, {});
    // 100 folders with 99 nodes each make 100 * 100 rows. Folder f holds node f * 100 to f * 100 +
    // 98, so no number ends in 99.
    for (int folder = 0; folder < 100; ++folder)
    {
        const auto parent = tree->root->AddNode(u"folder " + WString(folder));
        for (int i = 0; i < 99; ++i) parent->AddNode(u"node " + WString(folder * 100 + i));
        parent->Expand();
    }
    // The index of the drop goes straight to SetParent, so both must count places alike when a
    // node moves within its own parent.
    const auto move = [](const Event& event, std::shared_ptr<Object>)
    {
        static_cast<Corvane::Widget&>(*event.source)
            .SetParent(std::static_pointer_cast<Corvane::Widget>(event.extra), event.data);
        return true;
    };
    ListenEvent(EVENT_WIDGETDROP, nullptr, move, tree);
    EXPECT_EQ(tree->CountRows(), 10000);
    const auto top = [&]
    {
        Settle();
        const auto node = tree->GetNodeAtPoint(5, 5);
        return node ? std::string(node->text.ToUtf8()) : "";
    };
    const auto bottom = [&] // the last row that is whole
    {
        Settle();
        const int visible = static_cast<int>(tree->scrollbars.vertical->range.x);
        // range.x serves as the number of whole rows in view. With 8 rows of 20 the point is at
        // 155, in the last one, which spans 142 to 162.
        return tree->GetNodeAtPoint(5, visible * tree->GetRowHeight() - 5);
    };

    // The wheel needs the pointer over the tree. Row 0 is folder 0 and row 15 is node 14, so five
    // notches go three rows each.
    MoveTo(tree, 50, 50);
    Wheel(5);
    EXPECT_EQ(top(), "node 14");
    const Node last = Find(tree, u"node 9998");
    tree->SelectNode(last);
    EXPECT_EQ(bottom(), last);
    tree->root->kids[99]->Collapse();
    EXPECT_EQ(tree->CountRows(), 9901);
    tree->SelectNode(nullptr);
    tree->SelectNode(last); // opens its folder first
    EXPECT_EQ(bottom(), last);

    // Case doesn't matter: node 77, node 770 to 779 and node 7700 to 7798 make 1 + 10 + 99 = 110.
    // "folder 77" has an r before the blank and stays out.
    tree->SetFilter(u"E 77");
    EXPECT_EQ(tree->CountRows(), 110);
    EXPECT_EQ(top(), "node 77");
    tree->SetFilter(u"");
    tree->SelectNode(Find(tree, u"folder 50"));
    Settle();
    const Node dragged = Find(tree, u"node 5001");
    tree->EnsureVisible(Find(tree, u"node 5004"));
    Settle();
    // DragRow counts from the topmost row in sight, so the rows scrolled past are taken off: node
    // 5001 is row 5002, and with the scrollbar at 5000 it is row 2.
    DragRow(tree, dragged->row - static_cast<int>(tree->scrollbars.vertical->value),
            Find(tree, u"node 5003")->row - static_cast<int>(tree->scrollbars.vertical->value), 0.95f);
    const auto& kids = Find(tree, u"folder 50")->kids;
    Lines order;
    for (int i = 0; i < 5; ++i) order.push_back(kids[i]->text.ToUtf8());
    EXPECT_EQ(order, Lines({ "node 5000", "node 5002", "node 5003", "node 5001", "node 5004" }));
}

TEST_F(TreeViewTest, GoesOnWhileADragRests)
{
    std::vector<const char*> names{ "closed", " inside" };
    names.resize(40, "node");
    const auto tree = AddTree(TREEVIEW_DRAGANDDROP, names);
    const Node closed = Find(tree, u"closed");
    closed->Collapse();
    Press(tree, 100, Point(*tree, 3).y);
    MoveTo(tree, 100, Point(*tree, 0).y);
    EXPECT_TRUE(closed->Collapsed());
    EXPECT_TRUE(WaitFor([&] { return !closed->Collapsed(); }));
    // The tree is 180 high. Near its lower edge a held drag scrolls down, near the upper one it
    // scrolls back, and at 90, in the middle, the scrolling has to stop.
    MoveTo(tree, 100, 175);
    EXPECT_TRUE(WaitFor([&] { return tree->scrollbars.vertical->value >= 3; }));
    MoveTo(tree, 100, 90);
    const double rest = tree->scrollbars.vertical->value;
    Sleep(150);
    Settle();
    EXPECT_EQ(tree->scrollbars.vertical->value, rest);
    MoveTo(tree, 100, 5);
    EXPECT_TRUE(WaitFor([&] { return tree->scrollbars.vertical->value == 0; }));
    Release();
}

TEST_F(TreeViewTest, SortsItsNodes)
{
    const auto tree = AddTree(TREEVIEW_SORT, { "b", "B", "a" });
    EXPECT_EQ(List(*tree->root), Lines({ "a", "B", "b" }));
    std::mt19937 random(5);
    const auto name = [&] { return std::string(1 + random() % 3, "aAbBzZ"[random() % 6]); };
    for (int step = 0; step < 400; ++step)
    {
        const auto& kids = tree->root->kids;
        // Copies of the pointers, as kids changes below. The root can't run empty, which would
        // make this a division by zero: moving a node into another leaves that other, and moving
        // it into itself is refused.
        const Widget any = kids[random() % kids.size()], other = kids[random() % kids.size()];
        switch (random() % 4)
        {
        case 0: any->SetText(name()); break;
        case 1: any->SetParent(other); break;
        case 2: any->AddNode(name())->SetParent(tree->root); break;
        default: tree->root->AddNode(name());
        }
        Lines order = List(*tree->root), sorted;
        std::erase_if(order, [](const std::string& line) { return line.starts_with(' '); });
        sorted = order;
        std::sort(sorted.begin(), sorted.end(),
                  [](const std::string& a, const std::string& b)
                  { return std::pair(String(a).Lower(), a) < std::pair(String(b).Lower(), b); });
        ASSERT_EQ(order, sorted) << step;
    }
    const Widget removed = tree->root->kids.front();
    tree->root->ClearNodes();
    removed->SetText(u"c");
    EXPECT_EQ(tree->CountRows(), 0);
}

TEST_F(TreeViewTest, RefusesWhatMakesNoSense)
{
    const auto tree = AddTree(TREEVIEW_DEFAULT), other = AddTree(TREEVIEW_DEFAULT);
    const Node a = Find(tree, u"a"), b = Find(tree, u"b");
    // Both would make a node its own ancestor and are ignored. The calls further down throw
    // instead.
    a->SetParent(b);
    a->SetParent(a);
    EXPECT_EQ(List(*tree->root), Lines({ "a", " b", " c", "d", "e" }));
    EXPECT_THROW(a->SetParent(nullptr, 0), RuntimeException);
    // The root has three kids, so index 4 is past the end.
    EXPECT_THROW(a->SetParent(tree->root, 4), RuntimeException);
    EXPECT_THROW(other->SelectNode(a), RuntimeException);
    EXPECT_THROW(CreateTreeView(0, 0, 10, 10, nullptr), RuntimeException);
    EXPECT_EQ(tree->AddNode(u"on the tree itself"), nullptr);

    Find(tree, u"c")->SetParent(tree->root, 0);
    EXPECT_EQ(List(*tree->root), Lines({ "c", "a", " b", "d", "e" }));
    tree->SelectNode(b);
    b->SetParent(nullptr);
    EXPECT_EQ(tree->CountRows(), 4);
    EXPECT_EQ(tree->GetSelectedNode(), nullptr);
    tree->root->ClearNodes();
    EXPECT_EQ(tree->CountRows(), 0);
    Settle();

    auto gone = AddTree(TREEVIEW_DEFAULT);
    // The node stays in use after the test has let go of its tree. No result is checked; the calls
    // have to get by without one.
    const Node orphan = Find(gone, u"a");
    gone->SetParent(nullptr);
    gone = nullptr;
    orphan->AddNode(u"x");
    orphan->SetText(u"y");
    orphan->SetState(true);
    orphan->Expand(true);
    orphan->SetHidden(true);
}

/// A listener may throw the tree view away at every event.
TEST_F(TreeViewTest, SurvivesItsListeners)
{
    // These call the tree directly, so a listener can take it away while the method that sent the
    // event still runs. row is a y coordinate in the row of d, not an index.
    const std::function<void(TreeView&, int)> acts[] = {
        [](TreeView& tree, int row) { tree.MouseDown(MOUSE_LEFT, 100, row); },
        [](TreeView& tree, int) { tree.MouseDown(MOUSE_LEFT, 15, 15); },
        [](TreeView& tree, int row) { tree.MouseDown(MOUSE_RIGHT, 100, row); },
        [](TreeView& tree, int row) { tree.DoubleClick(MOUSE_LEFT, 100, row); },
        [](TreeView& tree, int) { tree.KeyDown(KEY_DOWN); },
        [](TreeView& tree, int) { tree.KeyDown(KEY_LEFT); },
        [](TreeView& tree, int) { tree.SelectNode(nullptr); },
        [](TreeView& tree, int row)
        {
            // Keeps the tree alive for all three calls, as the listener may give up the test's
            // pointer during the first.
            const auto held = tree.Self();
            tree.MouseDown(MOUSE_LEFT, 100, row);
            tree.MouseMove(100, row + 30);
            tree.MouseUp(MOUSE_LEFT, 100, row + 30);
        },
    };
    for (const auto& act : acts)
        for (const int style : { TREEVIEW_DEFAULT, TREEVIEW_MULTISELECT, TREEVIEW_DRAGANDDROP })
        {
            auto tree = AddTree(style);
            tree->SelectNode(Find(tree, u"a"));
            Settle();
            const auto drop = [&](const Event& event)
            {
                // Goes by the numeric order of the event ids and lets lower ones pass. Once tree
                // is null, the rest pass too.
                if (event.id < EVENT_WIDGETDESELECT || !tree) return true;
                tree->SetParent(nullptr);
                tree = nullptr;
                return false;
            };
            AddListener(EVENT_NONE, tree, drop);
            AddListener(EVENT_NONE, Find(tree, u"d"), drop);
            act(*tree, Point(*tree, 3).y);
            // Shows that the act did send an event.
            EXPECT_FALSE(tree);
            Log();
        }
}

TEST_F(TreeViewTest, PaintsOnlyAfterAChange)
{
    std::vector<const char*> names(50, "a node with a long name");
    const auto tree = AddTree(TREEVIEW_CHECKBOXES, names);
    // Lets the painting that a new tree calls for run out before the count begins.
    for (int i = 0; i < 5; ++i) Settle();
    int paints = 0;
    AddListener(EVENT_WINDOWPAINT, window, [&](const Event&) { return ++paints, true; });
    for (int i = 0; i < 20; ++i) Settle();
    EXPECT_EQ(paints, 0);
    EXPECT_FALSE(tree->scrollbars.vertical->hidden);
    EXPECT_FALSE(tree->scrollbars.horizontal->hidden);
    tree->root->kids[2]->SetColor(1, 0, 0, 1, WIDGETCOLOR_FOREGROUND, 30);
    EXPECT_TRUE(WaitFor([&] { return tree->root->kids[2]->color[WIDGETCOLOR_FOREGROUND] == Vec4(1, 0, 0, 1); }));
    Settle();
    EXPECT_GT(paints, 0);
}

TEST_F(TreeViewTest, ServesScripts)
{
    // Selecting "two" has to open "one", which nothing in the script expands.
    EXPECT_TRUE(ExecuteString(R"(
        local window = CreateWindow("", 0, 0, 300, 300, nil, WINDOW_TITLEBAR)
        local root = CreateInterface(window).background
        local tree = CreateTreeView(0, 0, 100, 100, root)
        local node = tree.root:AddNode("one")
        tree:SelectNode(node:AddNode("two"))
        assert(tree:GetSelectedNode().text == "two" and not node:Collapsed())
        assert(tree.root == node:GetParent() and #tree.root.kids == 1)
    )"));
}

TEST_F(TreeViewTest, LooksTheSameAtEveryScale)
{
    Picture first;
    for (const float scale : { 1.0f, 1.5f })
    {
        gui->SetScale(scale);
        window->SetShape(X, Y, At(450), At(200));
        const auto plain = AddTree(TREEVIEW_CHECKBOXES, { "Models", " barrel.mdl", " crate.mdl", "Textures" });
        Find(plain, u"barrel.mdl")->SetState(true);
        Find(plain, u"crate.mdl")->SetState(WIDGETSTATE_INDETERMINATE);
        plain->SelectNode(Find(plain, u"crate.mdl"));
        plain->SetShape(At(5), At(5), At(140), At(190));
        const auto disabled = AddTree(TREEVIEW_DEFAULT, { "Disabled", " selected", " other" });
        disabled->SelectNode(Find(disabled, u"selected"));
        disabled->Disable();
        disabled->SetShape(At(150), At(5), At(140), At(190));
        const auto dragging =
            AddTree(TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT, { "Scenes", " A name that is too long" });
        for (int i = 0; i < 12; ++i) dragging->root->AddNode(u"Icon " + WString(i), gui->icons.checkmark);
        dragging->SetShape(At(295), At(5), At(150), At(190));
        Settle();
        const std::string name = "treeview-" + std::to_string(static_cast<int>(scale * 100));
        // The button stays down while the pictures are taken, so they show where a drop would go:
        // first before row 1, then, in the one that is saved but not compared, into it.
        Press(dragging, 60, Point(*dragging, 3).y);
        MoveTo(dragging, 60, Point(*dragging, 1, 0.05f).y);
        Settle();
        const Picture trees(Input::GetPicture({ X, Y, At(450), At(200) }));
        trees.Save(name);
        if (!first) first = trees;
        EXPECT_LT(trees.Compare(first), 0.25f) << scale; // rows are as high as whole pixels allow
        MoveTo(dragging, 60, Point(*dragging, 1).y);
        Settle();
        Input::Screenshot(name + "-into", { X, Y, At(450), At(200) });
        Release();
        // Walks a copy, because taking a kid out changes the list itself.
        for (const Widget& kid : std::vector(gui->background->kids)) kid->SetParent(nullptr);
    }
}
