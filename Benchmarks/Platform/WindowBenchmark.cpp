#include "Platform/WindowSystem.h"

#include <X11/Xlib.h>
#include <benchmark/benchmark.h>

using namespace Corvane::Platform;

/// From the wish for a window to the first request to paint it.
static void OpenWindow(benchmark::State& state)
{
    static bool painted;
    SetProcedure([](const Message& message) { painted |= message.type == MessageType::PAINT; });
    for (auto _ : state)
    {
        const Id window = OpenWindow({ .title = u"Window", .frame = { 100, 100, 800, 600 }, .titled = true });
        ShowWindow(window, true);
        for (painted = false; !painted;) Pump(true);
        state.PauseTiming();
        CloseWindow(window);
        PumpAll();
        state.ResumeTiming();
    }
}
BENCHMARK(OpenWindow)->Unit(benchmark::kMicrosecond);

/// The yardstick: the same with nothing but the X library.
static void OpenPlainWindow(benchmark::State& state)
{
    static ::Display* const display = XOpenDisplay(nullptr);
    for (auto _ : state)
    {
        const ::Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 100, 100, 800, 600, 0, 0, 0);
        XStoreName(display, window, "Window");
        XSelectInput(display, window, ExposureMask);
        XMapRaised(display, window);
        XEvent event;
        do XNextEvent(display, &event);
        while (event.type != Expose);
        state.PauseTiming();
        XDestroyWindow(display, window);
        XSync(display, False);
        state.ResumeTiming();
    }
}
BENCHMARK(OpenPlainWindow)->Unit(benchmark::kMicrosecond);

/// What a game loop pays for looking when nothing has happened.
static void PumpNothing(benchmark::State& state)
{
    for (auto _ : state) benchmark::DoNotOptimize(Pump(false));
}
BENCHMARK(PumpNothing);

/// The same as `PeekEvent` does it, among timers that wait: ten times as many cost at most ten times as much.
static void PumpAllAmongTimers(benchmark::State& state)
{
    constexpr int HOUR = 3600000;
    for (int timer = 1; timer <= state.range(0); ++timer) StartTimer(timer, HOUR);
    for (auto _ : state) PumpAll();
    for (int timer = 1; timer <= state.range(0); ++timer) StopTimer(timer);
}
BENCHMARK(PumpAllAmongTimers)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);
