#include "Client/UIElement.h"

#include "GUI/Widgets/Label.h"

namespace Corvane
{

static bool TellPage(const Event& event, std::shared_ptr<Object> extra)
{
    return std::static_pointer_cast<UIElement>(extra)->ProcessEvent(event);
}

bool UIElement::ProcessEvent(const Event&)
{
    return true;
}

void UIElement::Listen(EventId id, const std::shared_ptr<Object>& source)
{
    ListenEvent(id, source, TellPage, Self());
}

static bool PressLink(const Event& event, std::shared_ptr<Object>)
{
    if (event.id == EVENT_MOUSEDOWN && event.data == MOUSE_LEFT) EmitEvent(EVENT_WIDGETACTION, event.source);
    return true;
}

std::shared_ptr<Widget> CreateLinkLabel(const WString& text, int x, int y, int width, int height,
                                        const std::shared_ptr<Widget>& parent, int style)
{
    const auto label = CreateLabel(text, x, y, width, height, parent, style);
    ListenEvent(EVENT_NONE, label, PressLink);
    label->SetColor(label->GetColor(WIDGETCOLOR_SELECTION), WIDGETCOLOR_FOREGROUND);
    label->SetCursor(CURSOR_HAND);
    return label;
}

}
