// What a widget does with the mouse and the keyboard unless its kind knows better: it tells its listeners.

#include "GUI/Widget.h"

#include "GUI/Interface.h"
#include "Math/Math.h"

namespace Corvane
{

void Widget::ShowCursor(MouseCursor cursor) const
{
    if (const auto gui = GetInterface()) gui->SetCursor(cursor);
}

void Widget::MouseMove(int x, int y)
{
    // The right and bottom edges lie outside, so x == size.x does not count. While the left button
    // is held the cursor stays as it is, so a drag that crosses the widget does not change it.
    if (cursor != CURSOR_DEFAULT && x >= 0 && y >= 0 && x < size.x && y < size.y)
        if (const auto gui = GetInterface(); gui && !gui->KeyDown(KEY_LBUTTON)) gui->SetCursor(cursor);
    Emit(EVENT_MOUSEMOVE, 0, x, y);
}

void Widget::MouseEnter(int x, int y)
{
    if (cursor != CURSOR_DEFAULT) ShowCursor(cursor);
    Emit(EVENT_MOUSEENTER, 0, x, y);
}

void Widget::MouseLeave(int x, int y)
{
    // Only a widget with a cursor of its own puts the default back, as the others did not change
    // it in MouseEnter.
    if (cursor != CURSOR_DEFAULT) ShowCursor(CURSOR_DEFAULT);
    Emit(EVENT_MOUSELEAVE, 0, x, y);
}

void Widget::MouseDown(int button, int x, int y)
{
    Emit(EVENT_MOUSEDOWN, button, x, y);
}

void Widget::MouseUp(int button, int x, int y)
{
    Emit(EVENT_MOUSEUP, button, x, y);
}

void Widget::DoubleClick(int button, int x, int y)
{
    Emit(EVENT_DOUBLECLICK, button, x, y);
}

void Widget::TripleClick(int button, int x, int y)
{
    Emit(EVENT_TRIPLECLICK, button, x, y);
}

void Widget::MouseWheel(int delta, int x, int y)
{
    Emit(EVENT_MOUSEWHEEL, delta, x, y);
}

void Widget::SmoothScroll(float notches, int x, int y)
{
    // The event carries whole numbers, so it tells hundredths of a notch: 0.25 becomes 25.
    Emit(EVENT_SMOOTHSCROLL, Round(notches * 100), x, y);
}

bool Widget::KeyDown(int key)
{
    Emit(EVENT_KEYDOWN, key);
    return false;
}

void Widget::KeyUp(int key)
{
    Emit(EVENT_KEYUP, key);
}

void Widget::KeyChar(int character)
{
    Emit(EVENT_KEYCHAR, character);
}

bool Widget::WantsKey(int key) const
{
    // These three keys are left to others unless a kind asks for them.
    return key != KEY_TAB && key != KEY_ENTER && key != KEY_ESCAPE;
}

bool Widget::WantsEscape()
{
    // Asks the shown kids in order, each with its own kids, and stops at the first that agrees.
    // The list is copied because a kid's answer may change it.
    for (const auto& kid : std::vector(kids))
        if (!kid->hidden && kid->WantsEscape()) return true;
    return false;
}

bool Widget::ActivateOkButton()
{
    // The first kid that reports success ends the search, so no further one is asked.
    for (const auto& kid : std::vector(kids))
        if (!kid->GetHidden(true) && kid->ActivateOkButton()) return true;
    return false;
}

bool Widget::ActivateCancelButton()
{
    for (const auto& kid : std::vector(kids))
        if (!kid->GetHidden(true) && kid->ActivateCancelButton()) return true;
    return false;
}

}
