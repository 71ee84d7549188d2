#include "Core/Event.h"
#include "Core/Timer.h"
#include "Files/System.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

using namespace Corvane;

TEST(Timer, TicksUntilItIsStopped)
{
    FlushEvents();
    const double start = PreciseMillisecs();
    auto timer = CreateTimer(20);
    ASSERT_TRUE(timer);
    for (int i = 1; i <= 3; ++i)
    {
        const Event event = WaitEvent();
        EXPECT_EQ(event.id, EVENT_TIMERTICK);
        EXPECT_EQ(event.source, timer);
        EXPECT_EQ(event.data, i);
    }
    EXPECT_GE(PreciseMillisecs() - start, 59);

    Sleep(70); // three ticks late, merged into one
    EXPECT_TRUE(PeekEvent());
    EXPECT_EQ(timer->ticks, 4);
    ClearQueuedEvents();
    Sleep(30);
    timer->Stop(); // takes the waiting tick back
    timer->Stop();
    EXPECT_FALSE(PeekEvent());

    // A new timer may get the id of a dead one, but never its tick.
    timer = CreateTimer(20);
    Sleep(25);
    timer = CreateTimer(10000);
    EXPECT_FALSE(PeekEvent());
    EXPECT_EQ(timer->ticks, 0);
}

TEST(Timer, NeedsADisplay)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // in a process of its own
    const auto create = []
    {
        unsetenv("DISPLAY");
        std::exit(CreateTimer(10) ? 1 : 0);
    };
    EXPECT_EXIT(create(), testing::ExitedWithCode(0), "");
}

TEST(Clock, KeepsTheCadence)
{
    const auto clock = CreateClock(60);
    clock->Pause();
    const double start = PreciseMillisecs();
    for (int pass = 0; pass < 3; pass++) clock->Update(100); // or a paused game would take a whole core
    EXPECT_GE(PreciseMillisecs() - start, 20);
    EXPECT_EQ(clock->GetTime(), 0);
    clock->Resume();

    // Up to 1.3 intervals after the last moment the schedule goes on, later it starts anew.
    constexpr double INTERVAL = 20, LIMIT = 1.3 * INTERVAL;
    clock->Update(50);
    for (const double delay : { 5, 21, 40 })
    {
        const auto due = static_cast<double>(clock->GetTime());
        SpinWait(due + delay - PreciseMillisecs());
        const double before = PreciseMillisecs();
        clock->Update(50);
        const double after = PreciseMillisecs();
        EXPECT_GE(after, due + INTERVAL);
        const auto time = static_cast<double>(clock->GetTime());
        EXPECT_TRUE(before <= due + LIMIT + 1 || time >= before - 1) << delay;
        EXPECT_TRUE(after >= due + LIMIT || std::abs(time - due - INTERVAL) <= 1) << delay; // unless it is too busy
    }
    clock->Update(0); // not for ever
    clock->Update(-5);
}
