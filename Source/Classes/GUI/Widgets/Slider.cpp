/*
 * Implements a scrollbar, a stepper and a trackbar in one widget, chosen by style. Geometry is
 * computed with x along the slider and y across it; Turn converts between that and the widget's
 * own axes. The mouse handlers find the part below the mouse with GetPart, keep it in hoverpart,
 * change the value through SetValue and report a difference through EmitChange. A held arrow is
 * repeated by a timer that needs the focus and the mouse button. A scrollbar's range holds what is
 * in sight and the whole, other styles' the lowest and the highest value.
 */
#include "GUI/Widgets/Slider.h"

#include "Core/Timer.h"
#include "GUI/Interface.h"
#include "Graphics/Icon.h"
#include "Math/Math.h"

#include <algorithm>
#include <cmath>

namespace Corvane
{

// A click shorter than the first wait makes a single step.
static constexpr int FIRST_REPEAT = 500, NEXT_REPEATS = 100; // milliseconds

// LOWER and RAISE are also the sign by which a step is multiplied, so their values must stay -1
// and 1. TRACK doubles as the state in which no part is lit.
enum SliderPart
{
    LOWER = -1,
    TRACK = 0,
    RAISE = 1,
    THUMB = 2, // or knob
};

std::shared_ptr<Slider> CreateSlider(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                     int style)
{
    RequireParent(parent);
    const auto slider = std::make_shared<Slider>();
    slider->Initialize(WString(), x, y, width, height, parent, style);
    if (style & SLIDER_SCROLLBAR) slider->SetRange(1, 10);
    slider->Redraw();
    return slider;
}

Slider::~Slider() = default;

// Value and place

void Slider::SetValue(double value)
{
    if (!IsScrollbar()) return Widget::SetValue(value);
    // With 8 of 12 in sight the value runs from 0 to 4. The comparison is written so that NaN
    // becomes 0 as well. No event is sent from here; the input handlers do that.
    value = std::min(value > 0 ? value : 0, range.y - range.x);
    if (value == this->value) return;
    this->value = value;
    Redraw();
}

iVec2 Slider::GetKnobSize() const
{
    const auto gui = GetInterface();
    const auto icon = gui ? (IsVertical() ? gui->icons.knobright : gui->icons.knobdown) : nullptr;
    // Without an interface or an icon the knob has no size, and the callers go on with that.
    if (!icon) return iVec2(0, 0);
    const float scale = fontscale * gui->scale;
    return iVec2(Round(static_cast<float>(icon->size.x) * scale), Round(static_cast<float>(icon->size.y) * scale));
}

// Gives where the thumb or knob begins and how long it is, both along the slider. Drawing, hit
// test and dragging share it, so what is seen is what can be grasped.
iVec2 Slider::GetThumbExtent() const
{
    const iVec2 area = Turn(size);
    const double rest = range.y - range.x;
    if (!IsScrollbar())
    {
        const int length = Turn(GetKnobSize()).x;
        const double share = rest > 0 ? (value - range.x) / rest : 0;
        // The knob's own length is left out of the way it can go: 110 long with a knob of 10, the
        // middle value puts it at 50.
        return iVec2(static_cast<int>(Round(share * (area.x - length))), length);
    }
    // A square arrow stands at either end, with the slider's thickness as its side.
    const int track = std::max(area.x - 2 * area.y, 0);
    // Also keeps a zero range from being divided by below.
    if (!(rest > 0)) return iVec2(area.y, track); // all is in sight
    // A slider 200 long and 16 thick has a track of 168; 8 of 12 in sight give a thumb of 112. At
    // value 4 it begins at 16 + 56 = 72 and ends at 184, where the second arrow begins. The thumb
    // is at least as long as it is thick, unless the track is shorter than that.
    const int length = std::clamp(static_cast<int>(Round(track * range.x / range.y)), std::min(area.y, track), track);
    return iVec2(area.y + static_cast<int>(value / rest * (track - length)), length);
}

int Slider::CoordToValue(int coordinate) const
{
    const int length = std::max(Turn(size).x, 1);
    // Rounded to whole steps: 60 of 200 pixels on a range from 0 to 10 give 3.
    const double step = static_cast<double>(Round((range.y - range.x) * coordinate / length));
    // Limited to what an int can hold, since converting a larger double is undefined. The slider's
    // own range is not applied here.
    return static_cast<int>(std::clamp(range.x + step, -2147483648.0, 2147483647.0));
}

iVec2 Slider::GetKnobPosition() const
{
    // Centred across the slider, then moved by two pixels at scale 1.
    const int middle = Round(static_cast<float>(Turn(size - GetKnobSize()).y) * 0.5f);
    return Turn(iVec2(GetThumbExtent().x, middle + static_cast<int>(2 * fontscale * GetScale())));
}

int Slider::GetPart(const iVec2& mouse) const
{
    if (mouse.x < 0 || mouse.y < 0 || mouse.x >= size.x || mouse.y >= size.y) return TRACK;
    const iVec2 point = Turn(mouse), area = Turn(size), thumb = GetThumbExtent();
    if (IsStepper())
    {
        // A vertical stepper raises in its upper half, a horizontal one in its right half.
        // DrawArrows follows the same rule.
        if (IsVertical()) return mouse.y > size.y / 2 ? LOWER : RAISE;
        return mouse.x <= size.x / 2 ? LOWER : RAISE;
    }
    if (IsScrollbar())
    {
        if (point.x < area.y) return LOWER;
        // The arrows are tested before the thumb, so the last line only has to tell thumb from
        // track.
        if (point.x >= area.x - area.y) return RAISE;
    }
    else if (point.y >= Turn(GetKnobPosition() + GetKnobSize()).y)
        return TRACK;
    return point.x >= thumb.x && point.x < thumb.x + thumb.y ? THUMB : TRACK;
}

// Mouse

void Slider::EmitChange(double before)
{
    // The event carries the value without its fraction.
    if (value != before) Emit(EVENT_WIDGETACTION, static_cast<int>(value));
}

/// With the focus it also hears of a mouse that is over what covers it.
void Slider::Hover(const iVec2& mouse)
{
    const auto gui = GetInterface();
    const iVec2 point = GetPosition(true) + mouse;
    const bool hit = gui && gui->GetWidgetAtPoint(point.x, point.y).get() == this;
    if (const int old = std::exchange(hoverpart, hit ? GetPart(mouse) : TRACK); old != hoverpart) Redraw();
}

void Slider::MouseMove(int x, int y)
{
    // The hovered part is not followed during a drag, so the thumb stays lit when the mouse slips
    // off it.
    if (dragging)
        Drag(iVec2(x, y));
    else
        Hover(iVec2(x, y));
}

void Slider::MouseLeave(int, int)
{
    if (std::exchange(hoverpart, TRACK) != TRACK) Redraw();
}

void Slider::MouseDown(int button, int x, int y)
{
    const iVec2 mouse(x, y);
    // What follows depends on hoverpart, which may be out of date if the widget moved or was
    // covered since the last mouse event.
    if (!dragging) Hover(mouse);
    if (button != MOUSE_LEFT || dragging) return;
    const double before = value;
    if (hoverpart == THUMB)
    {
        dragging = true;
        // Drag measures from this point and value, not from its previous call.
        dragorigin = Turn(mouse).x;
        dragvalue = static_cast<int>(value);
        return Redraw();
    }
    if (hoverpart != TRACK)
        PressArrow();
    else if (!IsStepper())
        PressTrack(mouse);
    // The thumb may have moved below the mouse. It is lit then, but dragging needs another press.
    Hover(mouse);
    EmitChange(before);
}

void Slider::PressArrow()
{
    const double whole = static_cast<double>(Round(rangestep));
    // A step is rounded to a whole number unless that would be 0: 2.4 moves by 2, while 0.25 stays
    // 0.25.
    SetValue(value + hoverpart * (whole == 0 ? rangestep : whole));
    StartRepeat(FIRST_REPEAT);
}

/// A scrollbar goes three steps, a trackbar a third of its range, but not beyond the mouse.
void Slider::PressTrack(const iVec2& mouse)
{
    const int point = Turn(mouse).x;
    const iVec2 thumb = GetThumbExtent();
    if (IsScrollbar()) return SetValue(std::trunc(value + (point < thumb.x ? -3 : 3) * rangestep));
    if (Turn(mouse).y >= Turn(GetKnobPosition() + GetKnobSize()).y) return;
    // The way is at least 1, so that a small range still moves. From 0 on a range to 100 it is 33:
    // a press at 80 goes to 33, a press at 20 stops at 20.
    const double way = std::max(std::round((range.y - range.x) * 0.333), 1.0), target = CoordToValue(point);
    if (point <= thumb.x + thumb.y / 2)
        SetValue(std::max(std::trunc(value - way), target));
    else
        SetValue(std::min(std::trunc(value + way), target));
}

void Slider::Drag(const iVec2& mouse)
{
    const double before = value;
    const int point = Turn(mouse).x;
    if (IsScrollbar())
    {
        const iVec2 area = Turn(size);
        const int way = area.x - 2 * area.y - GetThumbExtent().y; // pixels that the thumb can go
        if (way <= 0) return;
        // Reckoned from the start of the drag, so rounding does not add up. With 4 rows out of
        // sight and 56 pixels to go, 28 pixels are 2 rows.
        SetValue(dragvalue + static_cast<double>(Round((point - dragorigin) * (range.y - range.x) / way)));
    }
    else if (range.y > range.x)
        SetValue(CoordToValue(point));
    EmitChange(before);
}

void Slider::MouseUp(int button, int x, int y)
{
    if (button == MOUSE_LEFT) repeattimer = nullptr;
    if (std::exchange(dragging, false)) Redraw();
    dragorigin = 0;
    // Catches up with the mouse, which Hover did not follow during the drag.
    Hover(iVec2(x, y));
}

void Slider::MouseWheel(int delta, int x, int y)
{
    if (IsScrollbar() && !IsVertical()) return;
    const double before = value;
    // A scrollbar goes three steps for each unit of delta, a trackbar one, and a stepper one in
    // the opposite direction.
    SetValue(value + delta * rangestep * (IsStepper() ? -1 : IsScrollbar() ? 3 : 1));
    // Finds the part now below the mouse or, in a drag, sets the value from the mouse again; hence
    // the event is sent after it.
    MouseMove(x, y);
    EmitChange(before);
}

void Slider::Release()
{
    hoverpart = TRACK;
    LoseFocus();
    Redraw();
}

// Ends repeating and dragging together, so that neither goes on without the focus.
void Slider::LoseFocus()
{
    repeattimer = nullptr;
    dragging = false;
    dragorigin = 0;
}

// An arrow that is held

void Slider::StartRepeat(int milliseconds)
{
    // Replaces the timer of an earlier press or of the first wait.
    repeattimer = CreateTimer(milliseconds);
    if (repeattimer) ListenEvent(EVENT_TIMERTICK, repeattimer, RepeatTick, Self());
}

bool Slider::RepeatTick(const Event& event, std::shared_ptr<Object> extra)
{
    auto& slider = static_cast<Slider&>(*extra);
    // A tick of a timer that has been replaced or dropped may still arrive.
    if (event.source != slider.repeattimer) return false;
    // The long first wait is over: a faster timer takes its place, and this tick makes its step as
    // well.
    if (slider.repeattimer->interval == FIRST_REPEAT) slider.StartRepeat(NEXT_REPEATS);
    const auto gui = slider.GetInterface();
    if (gui && gui->KeyDown(KEY_LBUTTON) && gui->GetFocus().get() == &slider)
        slider.RepeatStep();
    else
        slider.repeattimer = nullptr;
    return false;
}

void Slider::RepeatStep()
{
    // Off the arrow the timer runs on without effect, so coming back with the button still held
    // resumes the steps.
    if (hoverpart != LOWER && hoverpart != RAISE) return;
    const double before = value;
    SetValue(value + hoverpart * rangestep);
    EmitChange(before);
}

// Keyboard

bool Slider::KeyDown(int key)
{
    if (IsScrollbar()) // what it scrolls knows what to do
    {
        if (const auto parent = GetParent()) parent->KeyDown(key);
        return false;
    }
    const double before = value;
    if (key == KEY_LEFT || key == KEY_UP) SetValue(value - 1);
    if (key == KEY_RIGHT || key == KEY_DOWN) SetValue(value + 1);
    // The knob may have moved away from a resting mouse, or below it.
    if (const auto gui = GetInterface(); gui && !dragging) Hover(gui->mouseposition - GetPosition(true));
    EmitChange(before);
    return Widget::KeyDown(key);
}

// Drawing

void Slider::Draw(int, int, int, int)
{
    if (IsScrollbar())
        DrawScrollbar();
    else if (IsStepper())
        DrawStepper();
    else
        DrawTrackbar();
}

/// Each arrow stands in the middle of its area.
void Slider::DrawArrows(float scale, const iVec2& first, const iVec2& second, const iVec2& area)
{
    // Uses blocks 1 and 2, so the caller must have resized the blocks first.
    const auto gui = GetInterface();
    if (!gui) return;
    // In a vertical scrollbar the upper arrow lowers the value instead, as that scrolls towards
    // the start.
    const bool up = IsVertical() && IsStepper(); // the first arrow raises the value
    const auto draw = [&](int index, const std::shared_ptr<Icon>& icon, const iVec2& corner, int part)
    {
        Vec4 tint = color[hoverpart == part ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_SLIDERARROW];
        if (GetDisabled()) tint = Mix(tint, color[WIDGETCOLOR_RAISED], 0.5f);
        WidgetBlock& arrow = blocks[index];
        arrow.hidden = false;
        arrow.SetIcon(gui, icon, scale, tint);
        // Comes after SetIcon, because the centring needs the block's size.
        arrow.position = corner + (area - arrow.size) / 2;
    };
    draw(1, IsVertical() ? gui->icons.arrowup : gui->icons.arrowleft, first, up ? RAISE : LOWER);
    draw(2, IsVertical() ? gui->icons.arrowdown : gui->icons.arrowright, second, up ? LOWER : RAISE);
}

static void SetRectangle(WidgetBlock& block, const iVec2& position, const iVec2& size, const Vec4& color,
                         bool outline = false, int radius = 0)
{
    block.hidden = false;
    block.position = position;
    block.size = size;
    block.color = color;
    block.outline = outline;
    block.radius = radius;
}

/// A scrollbar leaves the keyboard to what it scrolls.
const Vec4& Slider::GetBorder() const
{
    const auto gui = GetInterface();
    const bool focused = !IsScrollbar() && gui && gui->focus.lock().get() == this;
    return color[focused ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];
}

void Slider::DrawScrollbar()
{
    // Ground, two arrows, thumb and border, in this order.
    blocks.resize(5);
    const iVec2 area = Turn(size), thumb = GetThumbExtent();
    SetRectangle(blocks[0], iVec2(0, 0), size, color[WIDGETCOLOR_RAISED]);
    DrawArrows(1, iVec2(0, 0), Turn(iVec2(area.x - area.y, 0)), iVec2(area.y, area.y));
    const bool lit = dragging || hoverpart == THUMB;
    SetRectangle(blocks[3], Turn(iVec2(thumb.x, 0)), Turn(iVec2(thumb.y, area.y)),
                 color[lit ? WIDGETCOLOR_SLIDERTRACKHOVERED : WIDGETCOLOR_SLIDERTRACK]);
    SetRectangle(blocks[4], iVec2(0, 0), size, color[WIDGETCOLOR_BORDER], true);
}

void Slider::DrawStepper()
{
    blocks.resize(5);
    // Halves are rounded down: a stepper 25 long has arrow areas of 12 at 0 and at 13, with the
    // middle pixel between them.
    const iVec2 area = Turn(size), half(area.x / 2, area.y);
    SetRectangle(blocks[0], iVec2(0, 0), size, color[WIDGETCOLOR_RAISED]);
    DrawArrows(0.75f, iVec2(0, 0), Turn(iVec2(area.x - half.x, 0)), Turn(half));
    SetRectangle(blocks[4], iVec2(0, 0), size, GetBorder(), true);
}

void Slider::DrawTrackbar()
{
    const auto gui = GetInterface();
    if (!gui) return;
    blocks.resize(3);
    const float scale = gui->scale;
    const iVec2 area = Turn(size);
    const int thickness = Round(4 * scale), radius = Round(2 * scale);
    // Centred across, with an odd remainder rounded up: a track of 4 in 20 begins at 8, in 21 at
    // 9.
    const iVec2 corner = Turn(iVec2(0, (area.y - thickness + 1) / 2)), track = Turn(iVec2(area.x, thickness));
    const bool lit = dragging || hoverpart == THUMB;
    SetRectangle(blocks[0], corner, track, color[WIDGETCOLOR_SUNKEN], false, radius);
    SetRectangle(blocks[1], corner, track, GetBorder(), true, radius);

    Vec4 tint = color[WIDGETCOLOR_SELECTION] * (lit ? 1.1f : 1);
    if (GetDisabled()) tint = Mix(tint, color[WIDGETCOLOR_BACKGROUND], 0.5f);
    WidgetBlock& knob = blocks[2];
    knob.hidden = false;
    knob.SetIcon(gui, IsVertical() ? gui->icons.knobright : gui->icons.knobdown, fontscale, tint);
    // The same position that GetPart tests against.
    knob.position = GetKnobPosition();
}

}
