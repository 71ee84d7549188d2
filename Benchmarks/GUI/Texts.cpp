/*
 * Times typing into a text field and adding to or replacing the text of a text area. Each step
 * changes the widget and then empties the event queue, so the repaint is part of the time. Screen
 * also adds up the painted area, and the two benchmarks of small changes report it per iteration.
 */
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Window.h"
#include "Platform/Canvas.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

// Each with a short text and with one of a million characters.

namespace
{

struct Screen
{
    Screen()
    {
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        window = CreateWindow(u"", 0, 0, 640, 480, GetDisplays()[0], 0);
        gui = CreateInterface(window);
        // The listener keeps the address of this object, so a Screen has to stay where it was
        // made. A repaint of 300 by 24 adds 7200.
        AddListener(EVENT_WINDOWPAINT, window,
                    [this](const Event& event)
                    {
                        painted += event.size.x * event.size.y;
                        return true;
                    });
    }

    static void Settle()
    {
        while (PeekEvent()) WaitEvent();
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
    double painted = 0; // pixels
};

WString MakeText(int64_t length, bool lines)
{
    WString text;
    // Whole entries are added, so the text may pass the length: for 10 it gets entry 0 and entry
    // 1, 16 characters with their separators.
    for (int i = 0; text.GetSize() < length; ++i) text += u"entry " + WString(i) + (lines ? u"\n" : u" ");
    return text;
}

void TypeInAField(benchmark::State& state)
{
    Screen screen;
    const auto field = CreateTextField(10, 10, 300, 24, screen.gui->background);
    field->SetText(MakeText(state.range(0), false));
    field->Activate();
    field->SelectText(field->text.GetSize() / 2, field->text.GetSize() / 2);
    Screen::Settle();
    // What the setup has painted does not count.
    screen.painted = 0;
    for (auto _ : state)
    {
        field->KeyChar('x');
        Screen::Settle();
    }
    state.counters["pixels"] = benchmark::Counter(screen.painted, benchmark::Counter::kAvgIterations);
}

/// A log that shows its end: a letter at a time.
void AddToAnArea(benchmark::State& state)
{
    Screen screen;
    const auto area = CreateTextArea(10, 10, 600, 400, screen.gui->background,
                                     TEXTAREA_SCROLLTOEND | static_cast<int>(state.range(1)));
    area->SetText(MakeText(state.range(0), true));
    for (int i = 0; i < 3; ++i) Screen::Settle();
    screen.painted = 0;
    for (int i = 0; auto _ : state)
    {
        // 49 letters and then a line break, so the new lines stay short while the log grows.
        area->AddText(++i % 50 == 0 ? u"\n" : u"x");
        Screen::Settle();
    }
    state.counters["pixels"] = benchmark::Counter(screen.painted, benchmark::Counter::kAvgIterations);
}

void SetTheTextOfAnArea(benchmark::State& state)
{
    Screen screen;
    const auto area = CreateTextArea(10, 10, 600, 400, screen.gui->background, static_cast<int>(state.range(1)));
    // Built ahead and set in turns, the single long line first and then the many short ones; the
    // reported time is a mean of both.
    const WString texts[] = { MakeText(state.range(0), true), MakeText(state.range(0), false) };
    for (int i = 0; auto _ : state)
    {
        area->SetText(texts[++i % 2]);
        Screen::Settle();
    }
}

BENCHMARK(TypeInAField)->Arg(100)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(AddToAnArea)->ArgsProduct({ { 1000, 1000000 }, { 0, TEXTAREA_WORDWRAP } })->Unit(benchmark::kMillisecond);
BENCHMARK(SetTheTextOfAnArea)->ArgsProduct({ { 1000000 }, { 0, TEXTAREA_WORDWRAP } })->Unit(benchmark::kMillisecond);

}
