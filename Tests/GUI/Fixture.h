#pragma once

#include "GUI/Interface.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Window.h"
#include "Tests/Input.h"

#include <gtest/gtest.h>

/// A filled rectangle that writes down what it is told and how often it is drawn.
class Probe : public Corvane::Widget
{
public:
    void Draw(int x, int y, int width, int height) override;
    void GainFocus() override { Note("gain"); }
    void LoseFocus() override { Note("lose"); }
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseMove(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    bool KeyDown(int key) override;
    void KeyUp(int key) override;
    void KeyChar(int character) override;
    void Copy() override { Note("copy"); }
    void Paste() override { Note("paste"); }
    void Cut() override { Note("cut"); }
    void Undo() override { Note("undo"); }
    void ClosePopup() override { Note("close popup"); }
    bool WantsTabFocus() const override { return field; }
    bool ActivateOkButton() override { return Press(8, "ok"); }
    bool ActivateCancelButton() override { return Press(16, "cancel"); }

    bool field = false;  // stops the Tab key
    bool moves = false;  // writes down mouse moves too
    bool usesup = false; // keys
    int draws = 0;
    std::vector<std::string>* log = nullptr;
    std::function<void(const std::string&)> answer; // to whatever was written down

private:
    void Note(const std::string& what);
    void Note(const std::string& what, int x, int y);
    bool Press(int kind, const char* what);
};

/// A window at 100, 100 with a GUI root on it.
///
///     auto probe = Add("a", 10, 10, 80, 30);
///     Input::Click(X + 15, Y + 15);
///     EXPECT_EQ(Log(), Lines({ "a down 1 5,5", "a gain", "a up 1 5,5" }));
class GuiTest : public testing::Test
{
protected:
    using Lines = std::vector<std::string>;

    static constexpr int X = 100, Y = 100, WIDTH = 400, HEIGHT = 300;

    void SetUp() override;
    void TearDown() override;

    std::shared_ptr<Probe> Add(const char* name, int x, int y, int width, int height,
                               const std::shared_ptr<Corvane::Widget>& parent = nullptr, int style = 0);

    static void Settle(); ///< handles what waits, paints included

    /// Settles until the condition holds; false after ten seconds.
    static bool WaitFor(const std::function<bool()>& condition);

    Lines Log();          ///< settles, then gives what was written down since the last call

    std::shared_ptr<Corvane::Window> window;
    std::shared_ptr<Corvane::Interface> gui;
    Lines log;
};
