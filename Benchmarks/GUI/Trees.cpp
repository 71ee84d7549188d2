/*
 * Times a tree view as it is scrolled, filled and filtered, with up to 100000 nodes. Screen builds
 * the window and the tree and works off the pending events, and the benchmarks settle again after
 * each step, so that repaints are timed too. Fill and Filter report the time per node, which makes
 * runs of different sizes comparable.
 */
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Widgets/TreeView.h"
#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

constexpr int WIDTH = 400, HEIGHT = 800;

void Settle()
{
    while (PeekEvent()) WaitEvent();
}

/// A window full of a tree: folders of a hundred nodes, all open.
struct Screen
{
    Screen(int nodes, int style = TREEVIEW_DEFAULT)
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        window = CreateWindow(u"", 0, 0, WIDTH, HEIGHT, GetDisplays()[0], 0);
        gui = CreateInterface(window);
        tree = CreateTreeView(0, 0, WIDTH, HEIGHT, gui->background, style);
        Fill(nodes);
        Settle();
    }

    void Fill(int nodes) const
    {
        std::shared_ptr<Widget> folder;
        // A folder counts as a node itself: 250 nodes make folders 0, 100 and 200 with 99, 99 and
        // 49 nodes below them. The first pass makes a folder, so the pointer is set before it is
        // used.
        for (int i = 0; i < nodes; ++i)
            if (i % 100 == 0)
            {
                folder = tree->root->AddNode(u"folder " + WString(i));
                folder->Expand();
            }
            else
                folder->AddNode(u"node number " + WString(i));
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
    std::shared_ptr<TreeView> tree;
};

/// To the next page and back to the start after the last one, with the repaint.
void ScrollAPage(benchmark::State& state)
{
    const Screen screen(static_cast<int>(state.range(0)));
    Slider& bar = *screen.tree->scrollbars.vertical;
    for (auto _ : state)
    {
        const double last = bar.value;
        bar.SetValue(last + bar.range.x);
        // A value that has not moved means that the end was reached before; this counts on
        // SetValue keeping the value within its range.
        if (bar.value == last) bar.SetValue(0);
        screen.tree->Redraw();
        Settle();
    }
}

void Fill(benchmark::State& state)
{
    const int nodes = static_cast<int>(state.range(0));
    for (auto _ : state)
    {
        state.PauseTiming();
        auto screen = std::make_unique<Screen>(0, static_cast<int>(state.range(1)));
        state.ResumeTiming();
        screen->Fill(nodes);
        Settle();
        state.PauseTiming();
        // Taking the tree down is not timed.
        screen = nullptr;
        state.ResumeTiming();
    }
    // A rate turned upside down: 0.1 s for 100000 nodes gives 1 microsecond each.
    state.counters["each"] =
        benchmark::Counter(nodes, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void Filter(benchmark::State& state)
{
    const int nodes = static_cast<int>(state.range(0));
    const Screen screen(nodes);
    for (int i = 0; auto _ : state)
    {
        // The nodes are in lower case, so a hit needs a search that ignores case; of 1000 nodes,
        // 11 then contain the one text and 11 the other.
        screen.tree->SetFilter(++i % 2 ? u"BER 77" : u"BER 99");
        Settle();
    }
    state.counters["each"] =
        benchmark::Counter(nodes, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

BENCHMARK(ScrollAPage)->Arg(100)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(Fill)
    ->ArgsProduct({ { 1000, 10000, 100000 }, { TREEVIEW_DEFAULT, TREEVIEW_SORT } })
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Filter)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

}
