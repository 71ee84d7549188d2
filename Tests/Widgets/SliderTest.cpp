/*
 * Feeds sliders of the three kinds, trackbar, scrollbar and stepper, with mouse, wheel and keys
 * and checks the resulting value and the actions they report. A table of cases covers single
 * inputs at each scale, and separate tests cover what lasts longer: held arrows, drags, lost focus
 * and removal during an event. Positions are given unscaled and relative to the slider, and a
 * scrollbar's range means the part in sight and the total, so its largest value is their
 * difference.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "Core/Timer.h"
#include "GUI/Widgets/Slider.h"

#include <cmath>

using namespace Corvane;

namespace
{

class SliderTest : public WidgetTest
{
protected:
    /// 120 long and 20 thick at scale 1.
    std::shared_ptr<Slider> AddSlider(int style)
    {
        const bool vertical = style & SLIDER_VERTICAL;
        const auto slider =
            CreateSlider(At(10), At(10), At(vertical ? 20 : 120), At(vertical ? 120 : 20), gui->background, style);
        // Records the slider's events under this name, which is why Log() returns lines like "s
        // action 30".
        Watch(slider, "s");
        return slider;
    }

    static double Wait(Slider& slider, double value) ///< for the value, at most two seconds
    {
        // The timer's event also wakes WaitEvent() when the slider has gone quiet, so the loop
        // ends. The value reached is returned in either case, and a failed comparison then shows
        // it.
        const auto timer = CreateTimer(2000);
        while (slider.value != value)
            if (const Event event = WaitEvent(); event.source == timer) break;
        return slider.value;
    }
};

}

TEST_F(SliderTest, AnswersMouseAndKeysByItsKind)
{
    constexpr int VERTICAL = SLIDER_VERTICAL, SCROLLBAR = SLIDER_SCROLLBAR, STEPPER = SLIDER_STEPPER;
    // A click beside a trackbar's thumb moves by a third of the range: from 110 by 40 to 70, but
    // from 60 only to 30, where the mouse is. A scrollbar with 20 of 100 in sight ends at 80; its
    // arrows move by 1 and a click between arrow and thumb by 3, so 40 becomes 37 or 43.
    const struct
    {
        int style;
        double from, to, value; // the scrollbar shows 20 of 100
        const char* input;
        int point; // along the slider
        double after;
    } cases[] = {
        { 0, 0, 120, 60, "click", 30, 30 },  // not beyond the mouse
        { 0, 0, 120, 110, "click", 10, 70 }, // a third of the range
        { 0, 0, 120, 0, "click", 100, 40 },
        { 0, 0, 120, 60, "drag", 90, 90 },
        { 0, 0, 120, 60, "drag", 500, 120 },
        { VERTICAL, 0, 120, 60, "drag", 30, 30 },
        { 0, 0, 120, 60, "wheel", 60, 61 },
        { 0, 0, 120, 60, "left", 60, 59 },
        { 0, 0, 120, 60, "down", 60, 61 },
        { 0, 5, 5, 5, "drag", 90, 5 }, // nothing to choose from
        { SCROLLBAR, 20, 100, 40, "click", 5, 39 },
        { SCROLLBAR, 20, 100, 40, "click", 115, 41 },
        { SCROLLBAR, 20, 100, 40, "click", 25, 37 },
        { SCROLLBAR, 20, 100, 40, "click", 95, 43 },
        { SCROLLBAR, 20, 100, 40, "drag", 90, 80 },
        { SCROLLBAR, 20, 100, 40, "drag", -90, 0 },
        { SCROLLBAR, 20, 100, 40, "wheel", 60, 40 }, // a horizontal one does not answer
        { SCROLLBAR | VERTICAL, 20, 100, 40, "wheel", 60, 43 },
        { SCROLLBAR | VERTICAL, 20, 100, 40, "drag", 90, 80 },
        { SCROLLBAR | VERTICAL, 20, 20, 0, "drag", 90, 0 }, // all is in sight
        { SCROLLBAR | VERTICAL, 0, 0, 0, "drag", 90, 0 },
        { SCROLLBAR | VERTICAL, 20, 100, 40, "left", 60, 40 }, // the keys go to what it scrolls
        { STEPPER, 0, 9, 5, "click", 20, 4 },
        { STEPPER, 0, 9, 5, "click", 100, 6 },
        { STEPPER, 0, 9, 9, "click", 100, 9 },
        { STEPPER | VERTICAL, 0, 9, 5, "click", 20, 6 },
        { STEPPER | VERTICAL, 0, 9, 5, "click", 100, 4 },
        { STEPPER, 0, 9, 5, "wheel", 20, 4 },
    };
    for (const auto& test : cases)
        ForEachScale(
            [&]
            {
                // As a std::string the input is compared by its text; two const char pointers
                // would be compared by address.
                const std::string input = test.input;
                SCOPED_TRACE("style " + std::to_string(test.style) + " " + input + " " + std::to_string(test.point));
                const auto slider = AddSlider(test.style);
                // The range goes first, so that the start value is measured against the limits of
                // this case.
                slider->SetRange(test.from, test.to);
                slider->SetValue(test.value);
                Settle();
                const auto place = [&](int along)
                { return test.style & VERTICAL ? iVec2(10, along) : iVec2(along, 10); };
                // The extent holds the start and the length of the thumb in scaled pixels.
                // Dividing undoes the scale, as the mouse helpers take unscaled points. A thumb
                // from 50 with length 20 is gripped at 60.
                const iVec2 point = place(test.point), thumb = slider->GetThumbExtent() / iVec2(At(1), At(1));
                const iVec2 grip = place(thumb.x + thumb.y / 2);
                if (input == "click") Click(slider, point.x, point.y);
                if (input == "drag") Drag(slider, grip.x, grip.y, point.x, point.y);
                if (input == "wheel" || input == "left" || input == "down") MoveTo(slider, point.x, point.y);
                if (input == "wheel") Wheel(1);
                gui->SetFocus(slider);
                if (input == "left") Key(KEY_LEFT);
                if (input == "down") Key(KEY_DOWN);
                // A drag passes through whole pixels and may miss by a little; the other inputs
                // must hit the value exactly.
                EXPECT_NEAR(slider->value, test.after, input == "drag" ? 2 : 0);
                const std::string told = "s action " + std::to_string(static_cast<int>(slider->value));
                // An input that leaves the value as it was reports no action, and one that changes
                // it reports exactly one.
                EXPECT_EQ(Log(), slider->value == test.value ? Lines() : Lines({ told }));
            });
}

TEST_F(SliderTest, AHeldArrowGoesOnUntilTheMouseLetsGo)
{
    const auto slider = AddSlider(SLIDER_STEPPER);
    // Steps of 0.5: the press goes from 10 to 11, then two repeats lead over 11.5 to 12.
    slider->SetRange(0, 100, 0.5);
    slider->SetValue(10);
    Press(slider, 100, 10);
    EXPECT_EQ(slider->value, 11); // a press goes a whole step, the repeats half a one
    EXPECT_EQ(Wait(*slider, 12), 12);
    // The button is released outside the slider, which must stop the repeats all the same.
    MoveTo(slider, 300, 10);
    Release();
    EXPECT_EQ(slider->repeattimer, nullptr);
    Log();

    slider->SetRange(0, 1, 0.25);
    slider->SetValue(0);
    Click(slider, 100, 10);
    EXPECT_EQ(slider->value, 0.25);

    // Losing the focus stops the repeats even while the button is still down.
    Press(slider, 100, 10);
    gui->SetFocus(nullptr);
    EXPECT_EQ(slider->repeattimer, nullptr);
    Release();

    const auto threes = AddSlider(SLIDER_STEPPER);
    // Only the step differs here, so SetRange() must not take equal ends for an unchanged range.
    threes->SetRange(0, 9, 3); // the range of a new one, in other steps
    Click(threes, 100, 10);
    EXPECT_EQ(threes->value, 3);
}

TEST_F(SliderTest, AThumbCanBeGrabbedHoweverLongTheListIs)
{
    const auto slider = AddSlider(SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    // At the last total, multiplying by a length in pixels would exceed 32-bit integers.
    for (const double total : { 10.0, 100.0, 1e5, 2e9 })
    {
        slider->SetRange(5, total);
        slider->SetValue(0);
        const iVec2 top = slider->GetThumbExtent();
        EXPECT_EQ(top.x, 20);
        EXPECT_GE(top.y, 20);
        // The thumb starts at 20, below the arrow, and is at least 20 long, so 25 grips it.
        // Dragged past the end it stops at the total less the 5 in sight, 95 for 100, and ends at
        // 100, where the lower arrow begins.
        Drag(slider, 10, 25, 10, 500);
        EXPECT_EQ(slider->value, total - 5);
        const iVec2 bottom = slider->GetThumbExtent();
        EXPECT_EQ(bottom.x + bottom.y, 100);
        EXPECT_EQ(bottom.y, top.y);
    }
    // Comparisons with NaN are false, so limiting by comparison alone would let it through.
    slider->SetValue(std::nan(""));
    EXPECT_EQ(slider->value, 0);
}

TEST_F(SliderTest, LosingTheFocusEndsADrag)
{
    const auto slider = AddSlider(SLIDER_TRACKBAR);
    slider->SetRange(0, 120);
    Settle();
    // At value 0 the thumb lies at the left end, so this press begins a drag.
    Press(slider, 3, 10);
    gui->SetFocus(nullptr);
    MoveTo(slider, 60, 10);
    Release();
    EXPECT_EQ(slider->value, 0);
    EXPECT_FALSE(slider->dragging);
}

TEST_F(SliderTest, AListenerMayRemoveIt)
{
    for (const int style : { SLIDER_TRACKBAR, SLIDER_SCROLLBAR, SLIDER_STEPPER })
    {
        // Test and listener both hold the slider weakly. It can therefore really go away while it
        // is still reporting its action.
        const std::weak_ptr<Slider> slider = AddSlider(style);
        ListenEvent(EVENT_WIDGETACTION, slider.lock(),
                    [slider]
                    {
                        if (const auto self = slider.lock()) self->SetParent(nullptr);
                    });
        // Hits the track beyond the thumb or the right arrow, depending on the style, so that the
        // value changes in all three.
        Input::Click(X + 10 + 110, Y + 20);
        Settle();
        EXPECT_TRUE(slider.expired());
    }
}
