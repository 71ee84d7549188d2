#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum ButtonStyle : int32_t
{
    BUTTON_DEFAULT = 0,
    BUTTON_TOGGLE = 1, // stays pressed until the next click
    BUTTON_RADIO = 2,  // selecting it clears the other radio buttons of its parent
    BUTTON_CHECKBOX = 4,
    BUTTON_OK = 8,      // what the Enter key presses
    BUTTON_CANCEL = 16, // what the Escape key presses
    BUTTON_TOOLBAR = 32,
};

/// Something to click: a push button, a toggle, a check box or a radio button.
///
///     auto save = CreateButton(u"Save", 8, 8, 80, 28, panel, BUTTON_OK);
///     ListenEvent(EVENT_WIDGETACTION, save, [] { Save(); });
///
/// Each click emits `EVENT_WIDGETACTION` with the new state as data, 0 for push buttons. The right button emits
/// `EVENT_WIDGETMENU`.
class Button : public Widget
{
public:
    Button();

    /// A selected radio button clears those that it joins.
    void SetParent(const std::shared_ptr<Widget>& parent) override;
    void SetParent(const std::shared_ptr<Widget>& parent, int index) override;

    using Widget::SetState;
    void SetState(WidgetState state) override; ///< silent, also for the radio buttons that it clears
    void Draw(int x, int y, int width, int height) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void LoseFocus() override;
    bool ActivateOkButton() override;
    bool ActivateCancelButton() override;

    bool hovered = false; // the mouse came without a pressed button
    bool pressed = false;

private:
    void Hover();
    bool Press(int kind);
    void SelectRadioButton();

    Vec4 GetFaceColor() const;
    void DrawFace();
    void DrawPicture(const Vec4& color);
    void DrawBox();
    void DrawDot(const iVec2& corner, int length, const Vec4& color);
    void DrawCheckmark(const iVec2& corner, int length, const Vec4& color);
};

/// Empty when the parent belongs to no GUI root.
std::shared_ptr<Button> CreateButton(const WString& text, int x, int y, int width, int height,
                                     const std::shared_ptr<Widget>& parent, int style = BUTTON_DEFAULT);

}
