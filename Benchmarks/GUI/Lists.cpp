/*
 * Times a list box as it is scrolled, filled and filtered, with up to 100000 items. Each benchmark
 * builds its own ListWindow and fills it with texts that repeat after a hundred. Where pending
 * work such as repaints has to be finished, events are taken until PeekEvent finds no more.
 */
#include "Core/Event.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

/// A window with a list for 30 items.
struct ListWindow
{
    ListWindow()
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        window = CreateWindow(u"", 0, 0, 400, 700);
        gui = CreateInterface(window);
        list = CreateListBox(0, 0, 400, 700, gui->background);
    }

    void Fill(int64_t count)
    {
        // Texts run from Entry 0 to Entry 99 and start again, so 19 in each full hundred contain a
        // 7 and as many an 8.
        for (int64_t i = 0; i < count; ++i) list->AddItem(u"Entry " + WString(i % 100));
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
    std::shared_ptr<ListBox> list;
};

/// Time for a page should not depend on the number of items.
void ListScrollsAPage(benchmark::State& state)
{
    ListWindow view;
    view.Fill(state.range(0));
    while (PeekEvent()) WaitEvent();
    const int last = view.list->CountItems() - 1;
    int item = 0;
    for (auto _ : state)
    {
        // With 100 items the steps are 30, 60, 90, 99 and back to 0; the last one is cut to the
        // end of the list.
        item = item == last ? 0 : std::min(item + 30, last);
        view.list->ScrollToItem(item);
        while (PeekEvent()) WaitEvent();
    }
}

/// Time for an item should not either.
void ListIsFilled(benchmark::State& state)
{
    for (auto _ : state)
    {
        state.PauseTiming();
        ListWindow view;
        state.ResumeTiming();
        view.Fill(state.range(0));
        state.PauseTiming();
        // The list goes while the clock stands still, because view itself ends with the loop body,
        // after timing has resumed.
        view.list->SetParent(nullptr);
        view.list = nullptr;
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void ListIsFiltered(benchmark::State& state)
{
    ListWindow view;
    view.Fill(state.range(0));
    bool filtered = false;
    // The filter alternates, so no call is given the one that is already set.
    for (auto _ : state) view.list->SetFilter((filtered = !filtered) ? u"7" : u"8");
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

/// The yardstick of filtering: one look at each text.
void TextsAreSearched(benchmark::State& state)
{
    ListWindow view;
    view.Fill(state.range(0));
    for (auto _ : state)
    {
        // A new vector for each pass, so its growth is part of the cost; 100000 items give 19000
        // hits.
        std::vector<int> found;
        for (int i = 0; i < view.list->CountItems(); ++i)
            if (view.list->items[i].text.find(u"7") != WString::npos) found.push_back(i);
        benchmark::DoNotOptimize(found);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

}

BENCHMARK(ListScrollsAPage)->Arg(100)->Arg(100000)->Unit(benchmark::kMicrosecond);
BENCHMARK(ListIsFilled)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(ListIsFiltered)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(TextsAreSearched)->Arg(100000)->Unit(benchmark::kMillisecond);
