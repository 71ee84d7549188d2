#pragma once

#include "Platform/WindowSystem.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

/// Opens real windows and writes down what they are told, one word for each message:
///
///     const Id window = Open({ .frame = { 100, 100, 200, 100 } });
///     Input::Click(150, 120);
///     EXPECT_EQ(Listen(), "move:50,20 down:1 up:1");
class WindowTest : public testing::Test
{
protected:
    using Id = Corvane::Platform::Id;
    using Message = Corvane::Platform::Message;
    using MessageType = Corvane::Platform::MessageType;

    WindowTest();
    ~WindowTest() override;

    /// Shown, painted once and with the pointer elsewhere; the messages up to then are forgotten.
    Id Open(const Corvane::Platform::WindowSpec& spec, bool activate = true);

    /// What has been told since the last call, without paints.
    std::string Listen();

    /// Hands over messages until something is true; false after two seconds.
    bool Until(const std::function<bool()>& happened);
    bool UntilTold(const std::string& word);
    void Rest(); ///< as long as the window system may take to have its say

    std::vector<Id> windows;
    std::vector<Message> messages;
    std::function<void(const Message&)> answer; ///< called with each message, too
};

/// A program that runs beside the test.
class Companion
{
public:
    explicit Companion(std::vector<std::string> arguments);
    ~Companion();

    int Wait(); ///< until it ends by itself; its exit code, 128 + signal when it was killed

    /// Another copy of this program, which runs one disabled test. It ends itself with the test's outcome.
    static std::vector<std::string> Run(const std::string& test);

private:
    int process;
};
