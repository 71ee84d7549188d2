/*
 * Compares a million small calls recorded through the thread manager with the same calls kept in a
 * plain list. Both use lambdas that share ownership of one body.
 */
#include "Core/ThreadManager.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

constexpr int COMMANDS = 1000000;

struct Body : Object
{
    int64_t sum = 0;
};

}

/// The yardstick: the same calls in a plain list.
static void PlainList(benchmark::State& state)
{
    const auto body = std::make_shared<Body>();
    for (auto _ : state)
    {
        std::vector<std::function<void()>> list;
        for (int i = 0; i < COMMANDS; ++i) list.push_back([body, i] { body->sum += i; });
        for (const auto& command : list) command();
    }
}
// Real time on both sides, because the manager's commands run on another thread, whose work the
// caller's processor time would miss.
BENCHMARK(PlainList)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Recorded here, run by the worker. At most 3 times the plain list.
static void Manager(benchmark::State& state)
{
    const auto body = std::make_shared<Body>();
    const auto manager = Core::CreateThreadManager();
    for (auto _ : state)
    {
        for (int i = 0; i < COMMANDS; ++i) manager->AddCommand([body, i] { body->sum += i; });
        // Hands the batch over. Spinning until results arrive puts the worker's run inside the
        // measured time.
        manager->Submit();
        while (!manager->HasResults()) continue;
        std::vector<std::shared_ptr<Object>> results;
        manager->GetResults(results);
    }
    manager->Finish();
}
BENCHMARK(Manager)->Unit(benchmark::kMillisecond)->UseRealTime();
