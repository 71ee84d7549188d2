/*
 * Holds the reading and writing of JSON through table against nlohmann::json alone, on one shared
 * document. The other benchmarks time single operations: appending to a table, a round trip from
 * UTF-8 to WString and back, and packing floats into halves.
 */
#include "Core/WString.h"
#include "PluginSDK/half.h"
#include "Table/Table.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

using quillmere::table;

namespace
{

const std::string& Document() // about 10 MB
{
    // Built in the first call and kept, so that the readers and writers work on the same text.
    static const std::string text = []
    {
        auto list = nlohmann::json::array();
        for (int i = 0; i < 60000; ++i)
            list.push_back({ { "id", i }, { "name", "entity " + std::to_string(i) }, { "position", { i * 0.25, 1.5, -i * 0.5 } },
                             { "visible", i % 2 == 0 }, { "material", "Materials/Ground/gravel.mat" }, { "tags", { "a", "b" } } });
        return list.dump();
    }();
    return text;
}

void JsonReadsAlone(benchmark::State& state)
{
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(Document()));
}

void TableReads(benchmark::State& state)
{
    for (auto _ : state) benchmark::DoNotOptimize(table::ParseJson(Document()));
}

void JsonWritesAlone(benchmark::State& state)
{
    // Parsed ahead of the loop, so that writing alone is timed.
    const auto json = nlohmann::json::parse(Document());
    for (auto _ : state) benchmark::DoNotOptimize(json.dump(1, '\t'));
}

void TableWrites(benchmark::State& state)
{
    const auto value = table::FromJson(nlohmann::json::parse(Document()));
    for (auto _ : state) benchmark::DoNotOptimize(value.ToJsonString());
}

void TableAppends(benchmark::State& state)
{
    for (auto _ : state)
    {
        // A new list in each pass, so that the cost of growing from empty is part of the result.
        table list;
        for (int i = 0; i < state.range(0); ++i) list.Add(i);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void WidensUtf8(benchmark::State& state)
{
    // One MiB of ASCII, where each character is a single byte of UTF-8.
    const std::string text(1 << 20, 'x');
    for (auto _ : state) benchmark::DoNotOptimize(Corvane::WString(text).ToUtf8());
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}

void PacksHalves(benchmark::State& state)
{
    std::vector<float> values(1 << 16);
    // Runs from 0 to 655.35, well below 65504, the largest finite half.
    for (size_t i = 0; i < values.size(); ++i) values[i] = static_cast<float>(i) * 0.01f;
    std::vector<uint16_t> halves(values.size());
    for (auto _ : state)
    {
        for (size_t i = 0; i < values.size(); ++i) halves[i] = Corvane::FloatToHalf(values[i]);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(values.size()));
}

}

BENCHMARK(JsonReadsAlone)->Unit(benchmark::kMillisecond);
BENCHMARK(TableReads)->Unit(benchmark::kMillisecond);
BENCHMARK(JsonWritesAlone)->Unit(benchmark::kMillisecond);
BENCHMARK(TableWrites)->Unit(benchmark::kMillisecond);
// Two lengths, to show whether an item costs more in a longer list.
BENCHMARK(TableAppends)->Arg(10000)->Arg(100000);
BENCHMARK(WidensUtf8);
BENCHMARK(PacksHalves);
