#include "GUI/Widgets/Button.h"

#include "GUI/Interface.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

namespace Corvane
{

// At scale 1.
static constexpr int BOX_SIZE = 12; // of check boxes and radio buttons
static constexpr int BOX_GAP = 8;   // between the box and the text
static constexpr int ICON_GAP = 4;

enum ButtonBlock
{
    FACE, // or the box
    CAPTION,
    PICTURE,
    OUTLINE,
    CHECKMARK,
    DOT,
    BLOCKS
};

Button::Button()
{
    radius = 8;
    blocks.resize(BLOCKS);
}

std::shared_ptr<Button> CreateButton(const WString& text, int x, int y, int width, int height,
                                     const std::shared_ptr<Widget>& parent, int style)
{
    RequireParent(parent);
    const auto button = std::make_shared<Button>();
    if (!button->Initialize(text, x, y, width, height, parent, style)) return nullptr;
    button->Redraw();
    return button;
}

// State

static std::vector<std::shared_ptr<Button>> GetRadioSiblings(const Button& button)
{
    std::vector<std::shared_ptr<Button>> result;
    if (const auto parent = button.GetParent())
        for (const auto& kid : parent->kids)
            if (auto sibling = std::dynamic_pointer_cast<Button>(kid);
                sibling && sibling.get() != &button && sibling->style & BUTTON_RADIO)
                result.push_back(std::move(sibling));
    return result;
}

void Button::SetState(WidgetState state)
{
    if (style & BUTTON_RADIO && state == WIDGETSTATE_SELECTED)
        for (const auto& sibling : GetRadioSiblings(*this)) sibling->SetState(WIDGETSTATE_UNSELECTED);
    Widget::SetState(state);
}

void Button::SetParent(const std::shared_ptr<Widget>& parent)
{
    const auto self = Self(); // the old parent may be the last owner
    Widget::SetParent(parent);
    SetState(state);
}

void Button::SetParent(const std::shared_ptr<Widget>& parent, int index)
{
    const auto self = Self();
    Widget::SetParent(parent, index);
    SetState(state);
}

void Button::SelectRadioButton()
{
    if (state == WIDGETSTATE_SELECTED) return;
    for (const auto& sibling : GetRadioSiblings(*this))
    {
        if (sibling->state == WIDGETSTATE_UNSELECTED) continue;
        sibling->SetState(WIDGETSTATE_UNSELECTED);
        sibling->Emit(EVENT_WIDGETACTION, WIDGETSTATE_UNSELECTED);
    }
    SetState(WIDGETSTATE_SELECTED);
    Emit(EVENT_WIDGETACTION, WIDGETSTATE_SELECTED);
}

// Input

/// A button that is entered while the mouse drags something else stays as it is. With the focus it also hears of a
/// mouse that is over what covers it.
void Button::Hover()
{
    const auto gui = GetInterface();
    if (hovered || !gui || gui->KeyDown(KEY_LBUTTON)) return;
    if (gui->GetWidgetAtPoint(gui->mouseposition.x, gui->mouseposition.y).get() != this) return;
    hovered = true;
    Redraw();
}

void Button::MouseMove(int x, int y)
{
    if (x >= 0 && y >= 0 && x < size.x && y < size.y) MouseEnter(x, y);
}

void Button::MouseEnter(int x, int y)
{
    Widget::MouseEnter(x, y);
    Hover();
}

void Button::MouseLeave(int x, int y)
{
    Widget::MouseLeave(x, y);
    if (!hovered) return;
    hovered = false;
    Redraw();
}

void Button::MouseDown(int button, int x, int y)
{
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, 0, x, y);
    if (button != MOUSE_LEFT) return;
    hovered = pressed = true; // also when the button appeared under a resting mouse
    Redraw();
}

void Button::MouseUp(int, int x, int y)
{
    if (pressed)
    {
        pressed = false;
        Redraw();
        const bool inside = x >= 0 && y >= 0 && x < size.x && y < size.y;
        if (style & BUTTON_RADIO)
            SelectRadioButton();
        else if (style & (BUTTON_TOGGLE | BUTTON_CHECKBOX))
        {
            SetState(state != WIDGETSTATE_SELECTED);
            Emit(EVENT_WIDGETACTION, state);
        }
        else if (inside)
            Emit(EVENT_WIDGETACTION);
    }
    MouseMove(x, y);
}

void Button::LoseFocus()
{
    hovered = pressed = false;
    Redraw();
}

bool Button::ActivateOkButton()
{
    return Press(BUTTON_OK);
}

bool Button::ActivateCancelButton()
{
    return Press(BUTTON_CANCEL);
}

bool Button::Press(int kind)
{
    if (!(style & kind) || GetDisabled()) return false;
    Emit(EVENT_WIDGETACTION);
    return true;
}

// Drawing

void Button::Draw(int, int, int, int)
{
    if (blocks.size() < BLOCKS) blocks.resize(BLOCKS); // a script may have replaced them
    for (WidgetBlock& block : blocks) block.hidden = true;
    if (style & (BUTTON_RADIO | BUTTON_CHECKBOX))
        DrawBox();
    else
        DrawFace();
}

Vec4 Button::GetFaceColor() const
{
    const bool down = pressed || state == WIDGETSTATE_SELECTED, lit = hovered && !disabled;
    if (style & BUTTON_TOOLBAR)
    {
        if (down) return Mix(color[WIDGETCOLOR_BACKGROUND], color[WIDGETCOLOR_SELECTION], 0.25f);
        return color[lit ? WIDGETCOLOR_HIGHLIGHT : WIDGETCOLOR_BACKGROUND];
    }
    const Vec4& face = color[style & BUTTON_OK ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BACKGROUND];
    if (down) return Vec4(face.xyz() * 0.75f, face.w);
    return lit ? face + 0.05f : face;
}

void Button::DrawFace()
{
    const bool down = pressed || state == WIDGETSTATE_SELECTED, lit = hovered && !disabled;
    const bool toolbar = style & BUTTON_TOOLBAR, ok = style & BUTTON_OK;
    const int corner = toolbar ? 0 : Round(static_cast<float>(radius) * GetScale());

    WidgetBlock& face = blocks[FACE];
    face.hidden = false;
    face.position = iVec2();
    face.size = size;
    face.radius = corner;
    face.gradient = toolbar || down ? 1 : 0.75f;
    face.color = GetFaceColor();

    WidgetBlock& outline = blocks[OUTLINE];
    outline.hidden = false;
    outline.outline = true;
    outline.position = iVec2();
    outline.size = size;
    outline.radius = corner;
    outline.color = color[(toolbar ? down : lit && !ok) ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];

    WidgetBlock& caption = blocks[CAPTION];
    caption.hidden = text.empty();
    caption.position = iVec2();
    caption.size = size;
    caption.alignment = TEXT_CENTER | TEXT_MIDDLE;
    caption.color = color[ok ? WIDGETCOLOR_SELECTEDTEXT : WIDGETCOLOR_FOREGROUND];
    if (GetDisabled()) caption.color = Mix(caption.color, face.color, 0.5f);
    const auto gui = GetInterface();
    caption.bold = ok && gui && gui->selectedtextbold ? 1 : -1;
    caption.SetText(text);

    if (pixmap) DrawPicture(caption.color);
}

/// In the middle, or before the text.
void Button::DrawPicture(const Vec4& color)
{
    WidgetBlock& picture = blocks[PICTURE];
    picture.hidden = false;
    picture.SetPixmap(pixmap, color);
    picture.filter = texturefilter;
    picture.size = pixmap->size;
    const auto center = [](int space) { return Round(static_cast<float>(space) * 0.5f); };
    picture.position = iVec2(center(size.x - picture.size.x), center(size.y - picture.size.y));
    if (text.empty()) return;
    const int width = GetTextWidth(text, blocks[CAPTION].bold == 1);
    picture.position.x = center(size.x - width) - picture.size.x - Round(ICON_GAP * GetScale());
}

void Button::DrawBox()
{
    const float scale = GetScale();
    const int length = Round(BOX_SIZE * scale), corner = style & BUTTON_RADIO ? length / 2 : 0;
    const iVec2 position(2, 2);

    WidgetBlock& box = blocks[FACE];
    box.hidden = false;
    box.position = position;
    box.size = iVec2(length);
    box.radius = corner;
    box.color = color[WIDGETCOLOR_SUNKEN];
    if (pressed) box.color = Mix(box.color, color[WIDGETCOLOR_SELECTION], 0.25f);

    WidgetBlock& outline = blocks[OUTLINE];
    outline.hidden = false;
    outline.outline = true;
    outline.position = position;
    outline.size = box.size;
    outline.radius = corner;
    outline.color = color[pressed || (hovered && !disabled) ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];

    WidgetBlock& caption = blocks[CAPTION];
    const int x = position.x + length + Round(BOX_GAP * scale), height = length + 2 * Round(10 * scale);
    caption.hidden = text.empty();
    caption.position = iVec2(x, position.y + (length - height) / 2);
    caption.size = iVec2(size.x - x, height);
    caption.alignment = TEXT_MIDDLE;
    caption.color = color[WIDGETCOLOR_FOREGROUND];
    if (GetDisabled()) caption.color = Mix(caption.color, color[WIDGETCOLOR_BACKGROUND], 0.5f);
    caption.SetText(text);

    if (state == WIDGETSTATE_UNSELECTED) return;
    if (style & BUTTON_RADIO)
        DrawDot(position, length, caption.color);
    else
        DrawCheckmark(position, length, caption.color);
}

void Button::DrawDot(const iVec2& corner, int length, const Vec4& color)
{
    const int inset = (length + 2) / 4; // the same at both sides
    WidgetBlock& dot = blocks[DOT];
    dot.hidden = false;
    dot.position = corner + iVec2(inset);
    dot.size = iVec2(length - 2 * inset);
    dot.radius = dot.size.x / 2;
    dot.color = state == WIDGETSTATE_INDETERMINATE ? Mix(color, this->color[WIDGETCOLOR_BACKGROUND], 0.5f) : color;
}

void Button::DrawCheckmark(const iVec2& corner, int length, const Vec4& color)
{
    const auto gui = GetInterface();
    if (!gui || !gui->icons.checkmark) return;
    WidgetBlock& mark = blocks[CHECKMARK];
    const float fit = static_cast<float>(BOX_SIZE) / static_cast<float>(gui->icons.checkmark->size.x);
    mark.hidden = false;
    mark.SetIcon(gui, gui->icons.checkmark, fit, color);
    mark.position = corner + (iVec2(length) - mark.size) / 2;
    mark.color.w = state == WIDGETSTATE_INDETERMINATE ? 0.375f : 1;
}

}
