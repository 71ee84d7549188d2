#include "Core/Event.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

/// An event with one listener, while others listen to as many other events as the argument says: the time must not
/// depend on them.
static void EmitToOneListener(benchmark::State& state)
{
    static int64_t others = 0;
    static const auto button = std::make_shared<Object>();
    static std::vector<std::shared_ptr<Object>> sources;
    if (others == 0) ListenEvent(EVENT_WIDGETACTION, button, [] {});
    for (; others < state.range(0); ++others)
    {
        sources.push_back(std::make_shared<Object>());
        ListenEvent(EVENT_WIDGETACTION, sources.back(), [] {});
    }
    for (auto _ : state) EmitEvent(EVENT_WIDGETACTION, button);
}
BENCHMARK(EmitToOneListener)->Arg(10)->Arg(1000)->Arg(10000)->Repetitions(5)->ReportAggregatesOnly();
