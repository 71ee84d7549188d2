#pragma once

#include "Core/Event.h"
#include "GUI/Window.h"
#include "Tests/Input.h"

#include <gtest/gtest.h>

/// Opens windows and writes down what the application is told.
///
///     auto window = Open();
///     Input::Click(130, 140);
///     EXPECT_EQ(Events(), Log({ "mousedown 1 at 30,40", "mouseup 1 at 30,40" }));
class WindowTest : public testing::Test
{
protected:
    using Log = std::vector<std::string>;

    static constexpr int X = 100, Y = 100; // where the first window's client area begins

    void TearDown() override;

    std::shared_ptr<Corvane::Window> Open(int style = Corvane::WINDOW_TITLEBAR, int x = X, int y = Y, int width = 300,
                                          int height = 200);

    /// Everything since the last call but paints; mouse moves only when they are asked for.
    Log Events(bool moves = false);

    /// Handles messages until the condition holds; false after ten seconds.
    static bool WaitFor(const std::function<bool()>& condition);
};

/// Gives the screen one more mode: a name and what `xrandr --newmode` wants behind it.
void AddMode(const std::string& name, const std::string& timing);
