/*
 * Checks threads, the mutex and the semaphore by what a caller can observe: states, results,
 * printed errors and the time spent waiting. Several bodies block on a semaphore until the test
 * signals it, which holds the thread in a known state. Many use locals of the test by reference,
 * so they must be done with them before the test returns.
 */
#include "Core/Thread.h"
#include "Core/Timer.h"
#include "Files/System.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

#include <atomic>

using namespace Corvane;

namespace
{

struct Number : Object
{
    explicit Number(int value) : value(value) {}
    int value;
};

std::shared_ptr<Object> Double(std::shared_ptr<Object> argument)
{
    return std::make_shared<Number>(std::static_pointer_cast<Number>(argument)->value * 2);
}

}

TEST(Thread, HandsBackItsResult)
{
    const auto argument = std::make_shared<Number>(21);
    const auto thread = CreateThread(Double, argument, false);
    EXPECT_EQ(thread->GetState(), Thread::NOT_STARTED);
    EXPECT_EQ(thread->GetResult(), nullptr);
    thread->Wait(); // starts it
    EXPECT_EQ(thread->GetState(), Thread::FINISHED);
    EXPECT_EQ(std::static_pointer_cast<Number>(thread->GetResult())->value, 42);
    EXPECT_EQ(argument.use_count(), 1) << "a finished thread keeps its argument";
    EXPECT_TRUE(thread->Start());
    EXPECT_EQ(thread->GetState(), Thread::FINISHED) << "ran twice";
}

TEST(Thread, WaitsAsLongAsAsked)
{
    Semaphore end;
    std::atomic<bool> ended = false;
    auto thread = CreateThread(
        [&]
        {
            end.Wait();
            Sleep(20);
            ended = true;
        });
    const double start = PreciseMillisecs();
    thread->Wait(30);
    EXPECT_GE(PreciseMillisecs() - start, 29);
    EXPECT_EQ(thread->GetState(), Thread::RUNNING);
    EXPECT_EQ(thread->GetResult(), nullptr);
    end.Signal();
    // The body still sleeps for 20 ms after the signal, so ended is true here only if releasing
    // the thread waits for it.
    thread = nullptr;
    EXPECT_TRUE(ended) << "the last reference did not wait for the thread";
}

TEST(Thread, DropsItselfWithoutWaiting)
{
    Semaphore dropped;
    std::shared_ptr<Thread> thread;
    // Created without starting, so that the variable is set before the body clears it. The body
    // drops it from inside the thread, where waiting for the end would mean waiting for itself.
    thread = CreateThread(
        [&]
        {
            thread = nullptr;
            dropped.Signal();
        },
        false);
    thread->Start();
    dropped.Wait();
}

TEST(Thread, PrintsExceptionsOnce)
{
    const PrintLog log;
    // The text of RuntimeError comes without a prefix and must not be printed again as an
    // exception. A thrown int has no text to show.
    const std::function<void()> failures[] = {
        [] { throw std::invalid_argument("bad file"); },
        [] { RuntimeError("worse file"); },
        [] { throw 5; },
    };
    for (const auto& failure : failures)
    {
        const auto thread = CreateThread(failure);
        thread->Wait();
        EXPECT_EQ(thread->GetResult(), nullptr);
    }
    const std::vector<std::string> expected = { "Error: bad file", "worse file", "Error: Unknown exception" };
    EXPECT_EQ(log.GetLines(), expected);
}

TEST(Thread, Priority)
{
    Semaphore end;
    const auto thread = CreateThread([&] { end.Wait(); }, false);
    EXPECT_TRUE(thread->SetPriority(0)); // starts it
    EXPECT_EQ(thread->GetState(), Thread::RUNNING);
    EXPECT_TRUE(thread->SetPriority(-1));
    EXPECT_THROW(thread->SetPriority(2), RuntimeException);
    // Without this the body would wait for ever, and the thread could not end.
    end.Signal();
}

TEST(Mutex, LocksAsOftenAsItsThreadWants)
{
    const auto mutex = CreateMutex();
    int count = 0;
    const auto add = [&]
    {
        for (int i = 0; i < 1000; ++i)
        {
            std::lock_guard outer(*mutex);
            // A mutex that is not recursive would block here for ever. count is a plain int, so
            // lost additions would show in the sum.
            std::lock_guard inner(*mutex);
            ++count;
        }
    };
    const auto other = CreateThread(add);
    add();
    other->Wait();
    EXPECT_EQ(count, 2000);
}

TEST(Semaphore, SignalsMerge)
{
    Semaphore semaphore;
    std::atomic<int> wakeups = 0;
    semaphore.Signal();
    semaphore.Signal();
    const auto waiter = CreateThread(
        [&]
        {
            for (int i = 0; i < 2; ++i)
            {
                semaphore.Wait();
                ++wakeups;
            }
        });
    waiter->Wait(30);
    // Two signals before the first Wait count as one. The waiter may also not have run yet, so 0
    // is allowed.
    EXPECT_LE(wakeups, 1);
    semaphore.Signal();
    waiter->Wait();
    EXPECT_EQ(wakeups, 2);
}
