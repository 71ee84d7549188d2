#pragma once

#include "Platform/Types.h"

#include <memory>
#include <string>
#include <vector>

namespace Corvane
{
class Pixmap;
}

/// A person at the screen of the tests: moves the real mouse, types on the real keyboard, looks at real pixels.
///
///     Input::Click(120, 80);
///     Input::Type(u"hello");
///     Input::Key(KEY_ENTER);
///     PeekEvent();
///     EXPECT_EQ(Input::GetPixel(120, 80).r, 255);
///     Input::Screenshot("login");
///
/// Points lie on the desktop. Every function returns when the window system has sent out what it caused.
namespace Input
{

using Corvane::Platform::Color;
using Corvane::Platform::Id;
using Corvane::Platform::Rect;

void Move(int x, int y);

// Buttons: 1 left, 2 right, 4 middle, 5 forward, 6 back.
void Press(int button = 1);
void Release(int button = 1);
void Click(int button = 1);
void Click(int x, int y, int button = 1);
void DoubleClick(int x, int y, int button = 1);
void Drag(int x0, int y0, int x1, int y1); ///< with the left button, in a few steps
void Wheel(int notches);                   ///< positive towards the user

// Keys: KeyCode of GUI/KeyCode.h.
void KeyDown(int key);
void KeyUp(int key);
void Key(int key);               ///< down and up
void Key(int modifier, int key); ///< such as KEY_CONTROL, KEY_C
void Type(const std::u16string& text);

std::vector<Id> GetWindows(); ///< that lie on the desktop and can be seen, of any program
Rect GetArea(Id window);      ///< empty when it is gone
void Close(Id window);        ///< asks for it, as the button in a title bar does

Color GetPixel(int x, int y);
std::shared_ptr<Corvane::Pixmap> GetPicture(const Rect& area);

/// Writes $CORVANE_SHOTS/name.png; does nothing when the variable is not set. An empty area is the whole screen.
void Screenshot(const std::string& name, Rect area = {});

}
