#include "Core/Event.h"
#include "Core/Timer.h"
#include "Files/System.h"

#include <gtest/gtest.h>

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
    clock->Update(100);
    EXPECT_EQ(clock->GetTime(), 0);
    clock->Resume();

    // Where the schedule stands after an update that comes some milliseconds after the last one was due.
    const double interval = 20;
    const struct
    {
        double delay;
        bool restarted;
    } cases[] = { { 5, false }, { 21, false }, { 40, true } };
    clock->Update(50);
    for (const auto& test : cases)
    {
        const double due = static_cast<double>(clock->GetTime());
        SpinWait(due + test.delay - PreciseMillisecs());
        clock->Update(50);
        const double now = PreciseMillisecs();
        EXPECT_GE(now, due + interval);
        EXPECT_NEAR(static_cast<double>(clock->GetTime()), test.restarted ? now : due + interval, 2) << test.delay;
    }
    const double start = PreciseMillisecs();
    clock->Update(0);
    clock->Update(-5);
    EXPECT_LT(PreciseMillisecs() - start, 5);
}
