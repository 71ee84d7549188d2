#pragma once

#include "GUI/Widgets/Panel.h"

namespace Corvane
{

/// The base of the client's pages.
///
///     Listen(EVENT_WIDGETACTION, button); // from now on, ProcessEvent gets the button's presses
///
/// The page itself lies in no widget tree: it builds its widgets below the parent that it is given.
class UIElement : public Panel
{
public:
    /// False stops the event: later listeners and the queue do not get it.
    virtual bool ProcessEvent(const Event& event);

    /// An empty source means every source, id 0 every event.
    virtual void Listen(EventId id, const std::shared_ptr<Object>& source);
};

/// A text that is pressed like a button: a left click emits `EVENT_WIDGETACTION`.
std::shared_ptr<Widget> CreateLinkLabel(const WString& text, int x, int y, int width, int height,
                                        const std::shared_ptr<Widget>& parent, int style = 0);

}
