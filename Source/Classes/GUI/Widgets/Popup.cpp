/*
 * Shows a list in a window of its own, or in a panel on the owner's background when that interface
 * has a camera. Prepare has to succeed before Show, as it makes or updates what Show places. The
 * window and its interface are kept for the next use; a null window tells the other methods that
 * the panel itself is to be placed and detached.
 */
#include "GUI/Widgets/Popup.h"

#include "Core/Holdings.h"
#include "GUI/Display.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Window.h"

#include <algorithm>

namespace Corvane
{

Popup::~Popup()
{
    // Without a window the panel is a child of the owner's background and has to be taken out of
    // it.
    if (!window && panel) panel->SetParent(nullptr);
}

bool Popup::Prepare(const std::shared_ptr<Interface>& owner)
{
    const auto parent = owner ? owner->GetWindow() : nullptr;
    if (window && window->GetParent() != parent) // the widget has moved to another one
    {
        panel = nullptr;
        gui = nullptr;
        window = nullptr;
    }
    if (owner && owner->camera)
    {
        panel = owner->background ? CreatePanel(0, 0, 100, 100, owner->background) : nullptr;
        return panel != nullptr;
    }
    if (!parent) return false;
    if (!gui)
    {
        window = CreateWindow(WString(), 0, 0, 100, 100, parent, WINDOW_HIDDEN);
        gui = CreateInterface(window);
        if (!gui) return false;
        gui->SetFlag(true);
        panel = gui->background;
    }
    // Done at each call, so that a kept window follows changes in its owner.
    gui->SetScale(owner->scale);
    gui->colors = owner->colors;
    gui->selectedtextbold = owner->selectedtextbold;
    gui->background->SyncColor(-1);
    return true;
}

void Popup::Show(const iVec4& shape)
{
    if (!window) return panel->SetShape(shape.x, shape.y, shape.z, shape.w);
    // The flag is off while the window is shown and on while it is hidden; Prepare and Hide set
    // it.
    gui->SetFlag(false);
    window->SetShape(shape.x, shape.y, shape.z, shape.w);
    window->SetHidden(false);
}

void Popup::Hide()
{
    if (!IsShown()) return;
    if (!window) return panel->SetParent(nullptr);
    gui->SetFlag(true);
    window->SetHidden(true);
}

bool Popup::IsShown() const
{
    return window ? !window->GetHidden() : panel && panel->GetParent();
}

iVec4 GetPopupArea(const iVec2& point, const std::shared_ptr<Window>& owner)
{
    const auto display = GetDisplayAtPoint(point.x, point.y);
    return (display ? display : owner->display)->ClientArea();
}

int PlacePopup(int wanted, int other, int length, int low, int high)
{
    // Between 0 and 100 with length 30, a wanted 80 would end at 110, so another place of 40 is
    // taken, or 70 if that does not fit either. What is longer than the whole range begins at low.
    if (wanted + length <= high) return std::max(wanted, low);
    return other >= low && other + length <= high ? other : std::max(high - length, low);
}

void Popup::ListHoldings(Holdings& holdings) const
{
    holdings.Add(window, gui, panel);
}

}
