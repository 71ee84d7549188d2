/*
 * Checks how a ThreadManager collects commands, runs them in batches once they are submitted and
 * hands results back. Counter extends a pass to number its result, to fail on request and to note
 * where a batch begins and ends. The cases cover several submitting threads, exceptions, running
 * without a worker and shutting down in different orders, where a mistake may show as a test that
 * hangs.
 */
#include "Core/ThreadManager.h"
#include "Files/System.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

#include <atomic>

using namespace Corvane;
using Core::ThreadManager;

namespace
{

/// Counts its passes and posts one numbered result for each.
class Counter : public ThreadManager
{
public:
    struct Pass : Object
    {
        int number = 0;
    };

    explicit Counter(ResultMode mode) { resultmode = mode; }

    // The base class runs the commands first. The failure comes after them and before the count,
    // so a failed pass uses up no number, and exchange clears the flag, so only one pass fails.
    bool Update(bool wait) override
    {
        if (!ThreadManager::Update(wait)) return false;
        if (failnext.exchange(false)) throw std::runtime_error("pass failed");
        auto pass = std::make_shared<Pass>();
        pass->number = ++passes;
        PostResult(pass);
        return true;
    }

    void BeginCommands() override { log += '('; }
    void EndCommands() override { log += ')'; }

    std::atomic<int> passes = 0;
    std::atomic<bool> failnext = false;
    std::string log; // for the thread that runs the passes
};

int GetNumber(const std::shared_ptr<Object>& result)
{
    return result ? std::static_pointer_cast<Counter::Pass>(result)->number : 0;
}

}

TEST(ThreadManager, KeepsTheOrderOfEachThread)
{
    constexpr int THREADS = 4, COMMANDS = 50000;
    const auto manager = Core::CreateThreadManager();
    // Plain variables will do: the commands run one after another, and the test reads these only
    // after Finish.
    std::array<int, THREADS> counts{};
    bool ordered = true;
    std::vector<std::shared_ptr<Thread>> threads;
    for (int t = 0; t < THREADS; ++t)
    {
        threads.push_back(CreateThread(
            [&, t]
            {
                for (int i = 0; i < COMMANDS; ++i)
                {
                    // After the first command out of order the && stops the counting, so the
                    // counts fail as well.
                    manager->AddCommand([&, t, i] { ordered = ordered && counts[t]++ == i; });
                    // Each thread submits at its own places, thread 0 at 0, 100, 200 and so on.
                    // What it adds after the last of them waits for the Submit below.
                    if (i % 100 == t) manager->Submit();
                }
            }));
    }
    for (const auto& thread : threads) thread->Wait();
    manager->Submit();
    manager->AddCommand([&] { ordered = false; }); // never submitted, so never run
    manager->Finish();
    EXPECT_TRUE(ordered);
    for (const int count : counts) EXPECT_EQ(count, COMMANDS);
}

TEST(ThreadManager, GoesOnAfterExceptions)
{
    const PrintLog log;
    const auto manager = std::make_shared<Counter>(ThreadManager::AWAITED);
    int ran = 0;
    manager->AddCommand([] { throw std::runtime_error("command failed"); });
    manager->AddCommand([&] { ++ran; });
    manager->Submit();
    EXPECT_EQ(GetNumber(manager->WaitResult()), 1);
    manager->failnext = true;
    manager->Submit();
    EXPECT_EQ(manager->WaitResult(), nullptr) << "the owner still gets an answer for the failed pass";
    manager->AddCommand([&] { ++ran; });
    manager->Submit();
    EXPECT_EQ(GetNumber(manager->WaitResult()), 2);
    EXPECT_EQ(ran, 2);
    manager->Finish();
    const std::vector<std::string> expected = { "Error: command failed", "Error: pass failed" };
    EXPECT_EQ(log.GetLines(), expected);
}

TEST(ThreadManager, SingleThreaded)
{
    const auto manager = std::make_shared<Counter>(ThreadManager::POLLED);
    manager->SetSingleThreaded(true);
    const auto add = [&](char name) { manager->AddCommand([&log = manager->log, name] { log += name; }); };
    // Called on the base class, as Counter would count a pass and post a result.
    EXPECT_TRUE(manager->ThreadManager::Update(false)); // nothing to do: no hooks
    add('a');
    manager->AddCommand([&] { add('d'); }); // waits for the next batch
    manager->AddCommand(
        [&]
        {
            add('b');
            manager->Submit();
        });
    add('c');
    manager->Submit();
    // d and b are added while the outer batch runs, so they form a batch of their own, which the
    // inner Submit runs at once, between a and c.
    EXPECT_EQ(manager->log, "(a(db)c)");
    manager->Finish();
    add('e');
    manager->Submit();
    EXPECT_EQ(manager->log, "(a(db)c)(e)");

    EXPECT_EQ(GetNumber(manager->GetResult()), 1);
    EXPECT_TRUE(manager->HasResults());
    EXPECT_THROW(manager->WaitResult(), RuntimeException);
    manager->PostResult(nullptr);
    manager->Submit();
    // The inner batch made pass 1, the outer one 2, e made 3 and this Submit 4. With true the
    // newest result is taken and the older ones are dropped.
    EXPECT_EQ(GetNumber(manager->GetResult(true)), 4);
    EXPECT_FALSE(manager->HasResults());
}

/// Every order of stopping, finishing and letting go ends, and ends the worker.
TEST(ThreadManager, EndsInEveryOrder)
{
    using Step = void (*)(std::shared_ptr<Counter>&);
    const Step submit = [](auto& manager) { manager->Submit(); };
    const Step stop = [](auto& manager) { manager->Stop(); };
    const Step finish = [](auto& manager) { manager->Finish(); };
    const Step wait = [](auto& manager) { manager->WaitResult(); };
    const Step stopcommand = [](auto& manager)
    {
        // Captures a plain reference, as a shared_ptr in the manager's own queue could keep it
        // alive.
        manager->AddCommand([&manager = *manager] { manager.Stop(); });
        manager->Submit();
    };
    const Step finishcommand = [](auto& manager)
    {
        // Finish is called from within the pass it would wait for, and has to return all the same.
        manager->AddCommand([&manager = *manager] { manager.Finish(); });
        manager->Submit();
    };
    const std::vector<Step> orders[] = {
        { finish },
        { finish, wait, finish, submit, wait },
        { submit, stop, wait, wait, finish },
        { submit, wait, stop, wait, submit, finish },
        { stopcommand, wait, wait },
        { stopcommand, finish, stop },
        { finishcommand, wait, wait },
        { stop, submit, wait, wait },
        { submit, stop },
    };
    for (const auto& order : orders)
    {
        auto manager = std::make_shared<Counter>(ThreadManager::AWAITED);
        const std::weak_ptr<Counter> released = manager;
        for (const Step step : order) step(manager);
        manager = nullptr;
        // The worker may let go of the manager a little later than the test does, so it gets about
        // a second.
        for (int i = 0; i < 1000 && !released.expired(); ++i) Sleep(1);
        EXPECT_TRUE(released.expired()) << "order " << &order - orders;
    }
}

TEST(CommandBuffer, RunsByHand)
{
    Core::CommandBuffer buffer;
    int sum = 0;
    for (int i = 1; i <= 3; ++i) buffer.AddCommand([&, i] { sum = sum * 10 + i; });
    // With false the commands stay, so the second call runs them again and 123 becomes 123123. The
    // default empties the buffer.
    EXPECT_EQ(buffer.Execute(false), 3);
    EXPECT_EQ(buffer.Execute(), 3);
    EXPECT_EQ(sum, 123123);
    EXPECT_EQ(buffer.CountCommands(), 0);
}
