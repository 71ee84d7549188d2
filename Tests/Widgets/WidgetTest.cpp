/*
 * Turns points on a widget, given at scale 1, into pointer, wheel and key input on the desktop.
 * The pointer helpers build on each other: Click and Drag use Press, Press uses MoveTo, and MoveTo
 * uses Locate. Settle follows each input, so its effects are there when a helper returns.
 */
#include "Tests/Widgets/WidgetTest.h"

#include <map>

using namespace Corvane;

void WidgetTest::ForEachScale(const std::function<void()>& body)
{
    for (const float scale : { 1.0f, 2.0f })
    {
        SCOPED_TRACE("scale " + std::to_string(scale));
        gui->SetScale(scale);
        body();
        gui->SetFocus(nullptr);
        // The next scale starts with an empty background. The loop needs its own copy of the list,
        // which shrinks as kids leave, and Log then throws away what this round left unread.
        for (const Widget& kid : std::vector(gui->background->kids)) kid->SetParent(nullptr);
        Log();
    }
}

void WidgetTest::Watch(const Widget& widget, const std::string& name)
{
    static const std::map<EventId, std::string> events = {
        { EVENT_WIDGETACTION, "action" }, { EVENT_WIDGETSELECT, "select" }, { EVENT_WIDGETDESELECT, "deselect" },
        { EVENT_WIDGETMENU, "menu" },     { EVENT_WIDGETOPEN, "open" },     { EVENT_WIDGETCLOSE, "close" },
        { EVENT_WIDGETTEXT, "text" },
    };
    AddListener(EVENT_NONE, widget,
                [this, name](const Event& event)
                {
                    if (const auto known = events.find(event.id); known != events.end())
                        log.push_back(name + " " + known->second + " " + std::to_string(event.data));
                    return true;
                });
}

iVec2 WidgetTest::Locate(const Widget& widget, int x, int y) const
{
    // At cuts off fractions: 15 at scale 1.5 becomes 22.
    return TransformCoord(widget->GetPosition(true) + iVec2(At(x), At(y)), widget->GetInterface()->GetWindow(),
                          nullptr);
}

void WidgetTest::MoveTo(const Widget& widget, int x, int y)
{
    const iVec2 point = Locate(widget, x, y);
    Input::Move(point.x, point.y);
    Settle();
}

void WidgetTest::Press(const Widget& widget, int x, int y, int button)
{
    // The widget gets to know of the pointer before the button goes down.
    MoveTo(widget, x, y);
    Input::Press(button);
    Settle();
}

void WidgetTest::Release(int button)
{
    Input::Release(button);
    Settle();
}

void WidgetTest::Click(const Widget& widget, int x, int y, int button)
{
    Press(widget, x, y, button);
    Release(button);
}

void WidgetTest::Drag(const Widget& widget, int x0, int y0, int x1, int y1)
{
    Press(widget, x0, y0);
    // Located anew after the press, from wherever the widget's corner is by then.
    MoveTo(widget, x1, y1);
    Release();
}

void WidgetTest::Key(int key)
{
    Input::Key(key);
    Settle();
}

void WidgetTest::Key(int modifier, int key)
{
    Input::Key(modifier, key);
    Settle();
}

void WidgetTest::Wheel(int notches)
{
    Input::Wheel(notches);
    Settle();
}
