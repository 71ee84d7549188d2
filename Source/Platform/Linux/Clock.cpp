/*
 * Counts milliseconds from its own first call, on a clock that never goes back.
 */
#include "Platform/Clock.h"

#include <chrono>

namespace Corvane::Platform
{

double GetMilliseconds()
{
    using Clock = std::chrono::steady_clock;
    static const Clock::time_point start = Clock::now();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

}
