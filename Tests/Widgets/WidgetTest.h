#pragma once

#include "Tests/GUI/Fixture.h"

/// A person who uses widgets at one scale after the other, and a log of what the widgets tell.
///
///     ForEachScale([&] {
///         const auto button = CreateButton(u"OK", At(10), At(10), At(80), At(28), gui->background);
///         Watch(button, "ok");
///         Click(button, 5, 5);
///         EXPECT_EQ(Log(), Lines({ "ok action 0" }));
///     });
///
/// Points count from a widget's corner, in pixels at scale 1.
class WidgetTest : public GuiTest
{
protected:
    using Widget = std::shared_ptr<Corvane::Widget>;

    void ForEachScale(const std::function<void()>& body);
    int At(int length) const { return static_cast<int>(static_cast<float>(length) * gui->scale); }

    void Watch(const Widget& widget, const std::string& name); ///< writes its own events into the log

    Corvane::iVec2 Locate(const Widget& widget, int x, int y) const; ///< on the desktop
    void MoveTo(const Widget& widget, int x, int y);
    void Press(const Widget& widget, int x, int y, int button = 1);
    void Release(int button = 1);
    void Click(const Widget& widget, int x, int y, int button = 1);
    void Drag(const Widget& widget, int x0, int y0, int x1, int y1);
    void Key(int key);
    void Key(int modifier, int key);
    void Wheel(int notches);
};
