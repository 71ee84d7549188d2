/*
 * Checks that a Helper survives whatever its program does with a request. Ask sends a text through
 * an unnamed file and returns the answer as text; UnrulyHelper repeats the request first and adds
 * "!" only if it gets to the end.
 */
#include "Platform/Helper.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cerrno>
#include <thread>

#include <sys/wait.h>

using namespace Corvane::Platform;

namespace
{

std::string Ask(Helper& helper, const std::string& text)
{
    File request = File::CreateUnnamed();
    request.Write(text.data(), text.size(), 0);
    const File answer = helper.Ask(request);
    std::string result(answer.GetSize(), '\0');
    answer.Read(result.data(), result.size(), 0);
    return result;
}

}

TEST(HelperTest, NoWorkDoesHarm)
{
    Helper helper("UnrulyHelper");
    // These orders stop the work before the "!", so the answer is the bare request: "crash" gives
    // "crash", while "fine" gives "fine!".
    for (const std::string order : { "crash", "hang", "fill", "wait" }) EXPECT_EQ(Ask(helper, order), order);
    EXPECT_EQ(Ask(helper, "fine"), "fine!");
    for (Ask(helper, "kill"); Ask(helper, "fine") != "fine!";) continue; // one more may die with the program

    // Whoever waits for all children neither finds one of the helper's nor is held up.
    EXPECT_EQ(waitpid(-1, nullptr, 0), -1);
    EXPECT_EQ(errno, ECHILD);
    Helper missing("NoHelper");
    EXPECT_THROW(Ask(missing, ""), std::runtime_error);
}

TEST(HelperTest, AnswersManyThreadsAtOnce)
{
    Helper helper("UnrulyHelper");
    std::atomic<int> right = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back(
                [&, i]
                {
                    // Lengths run from 0 to 7,000,000 bytes, and a letter per thread reveals
                    // swapped answers. The inner block joins the threads before the count of 8
                    // times 10 is checked.
                    const std::string text(i * 1000000, char('a' + i));
                    for (int k = 0; k < 10; ++k) right += Ask(helper, text) == text + "!";
                });
    }
    EXPECT_EQ(right, 80);
}
