#pragma once

#include "GUI/Interface.h"
#include "Math/Vectors/iVec4.h"

namespace Corvane
{

/// A borderless window for a list that may stand out of its widget's window.
///
/// It is made when it is first prepared, leaves the keyboard where it is, and goes with this object. On a camera it is
/// a panel above all other widgets instead, a new one each time.
class Popup
{
public:
    Popup() = default;
    Popup(const Popup&) = delete;
    Popup& operator=(const Popup&) = delete;
    ~Popup();

    /// Gives it the colours and the scale of the widget's GUI root. False when that has neither window nor camera.
    bool Prepare(const std::shared_ptr<Interface>& owner);

    void Show(const iVec4& shape); ///< x, y, width and height on the desktop, or on the camera
    void Hide();
    bool IsShown() const;
    void ListHoldings(Holdings& holdings) const;

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui; // of the window
    std::shared_ptr<Widget> panel;  // to be filled
};

/// The part of the desktop where popups of a window may stand at this point: x, y, width, height.
iVec4 GetPopupArea(const iVec2& point, const std::shared_ptr<Window>& owner);

/// Where a popup of this length begins between two ends: where it is wanted, else at the other place, else as far along
/// as it fits.
int PlacePopup(int wanted, int other, int length, int low, int high);

}
