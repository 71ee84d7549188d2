#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum SliderStyle : int32_t
{
    SLIDER_DEFAULT = 0,
    SLIDER_TRACKBAR = 0,
    SLIDER_HORIZONTAL = 0,
    SLIDER_SCROLLBAR = 1,
    SLIDER_STEPPER = 2, // two arrows without a track
    SLIDER_VERTICAL = 4,
};

/// Picks a number from a range: by a knob on a track, a scrollbar or two arrows.
///
///     auto volume = CreateSlider(8, 8, 200, 24, panel);
///     volume->SetRange(0, 100);
///     ListenEvent(EVENT_WIDGETACTION, volume, [=] { SetVolume(volume->GetValue()); });
///
/// Only the user's changes emit `EVENT_WIDGETACTION`, with the value as data. The range of a scrollbar is not from and
/// to, but the visible and the total length of what it scrolls; its value is where the visible part begins.
class Slider : public Widget
{
public:
    ~Slider() override;

    void ListHoldings(Holdings& holdings) const override;

    void SetValue(double value) override;

    /// Where the thumb or the knob begins and how long it is, along the slider.
    iVec2 GetThumbExtent() const;

    /// The value for a point along a trackbar.
    virtual int CoordToValue(int coordinate) const;

    void Release(); ///< as if the mouse had let go of it and left

    void Draw(int x, int y, int width, int height) override;
    void MouseMove(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    void LoseFocus() override;
    bool KeyDown(int key) override;

    int hoverpart = 0;     // -1 and 1 are the arrows that lower and raise the value, 2 is the thumb or the knob
    bool dragging = false; // the thumb or the knob
    int dragorigin = 0;    // where the thumb was grabbed, along the slider
    int dragvalue = 0;     // at that moment
    std::shared_ptr<Timer> repeattimer; // while an arrow is held

protected:
    virtual void RepeatStep(); ///< the arrow is still held

private:
    bool IsScrollbar() const { return style & SLIDER_SCROLLBAR; }
    bool IsStepper() const { return !IsScrollbar() && style & SLIDER_STEPPER; }
    bool IsVertical() const { return style & SLIDER_VERTICAL; }

    // Both swap x and y for vertical sliders: from a point to (along, across) and back.
    iVec2 Turn(const iVec2& point) const { return IsVertical() ? iVec2(point.y, point.x) : point; }

    iVec2 GetKnobSize() const;
    iVec2 GetKnobPosition() const;
    int GetPart(const iVec2& mouse) const;
    void PressArrow();
    void PressTrack(const iVec2& mouse);
    void Drag(const iVec2& mouse);
    void Hover(const iVec2& mouse);
    void EmitChange(double before);
    void StartRepeat(int milliseconds);
    static bool RepeatTick(const Event& event, std::shared_ptr<Object> extra);

    const Vec4& GetBorder() const;
    void DrawArrows(float scale, const iVec2& first, const iVec2& second, const iVec2& area);
    void DrawScrollbar();
    void DrawStepper();
    void DrawTrackbar();
};

std::shared_ptr<Slider> CreateSlider(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                     int style = SLIDER_DEFAULT);

}
