#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <functional>

namespace Corvane
{

/// The seconds of processor time that the calling thread spends on it: other programs disturb that less than a clock.
inline double Time(const std::function<void()>& work)
{
    const auto now = []
    {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return time.tv_sec + time.tv_nsec * 1e-9;
    };
    const double start = now();
    work();
    return now() - start;
}

/// Runs the engine's way and a yardstick in turns, and reports the ratio of their best times beside its limit.
inline void Compare(
    benchmark::State& state, double limit, const std::function<void()>& engine, const std::function<void()>& yardstick,
    const std::function<void()>& tidy = [] {})
{
    double own = 1e9, other = 1e9;
    for (auto _ : state)
    {
        own = std::min(own, Time(engine));
        other = std::min(other, Time(yardstick));
        tidy();
    }
    state.counters["ratio"] = own / other;
    state.counters["limit"] = limit;
    state.counters["engine_ms"] = own * 1000;
}

}
