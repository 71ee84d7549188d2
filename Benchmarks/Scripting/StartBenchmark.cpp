#include "Scripting/VirtualMachine.h"

#include <benchmark/benchmark.h>

/// A fresh interpreter with every class registered.
static void CreateInterpreter(benchmark::State& state)
{
    for (auto _ : state) Corvane::Core::CreateVirtualMachine();
}
BENCHMARK(CreateInterpreter)->Unit(benchmark::kMillisecond);
