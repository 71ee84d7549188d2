/*
 * Gives a widget two sliders and works out from the size of its content which of them are needed.
 * The owner calls Create, then Update whenever its measures may have changed, and reads GetOffset
 * and GetFrame to place its rows. The sliders' values are the scroll position; beside them a
 * Scroll keeps the place that was wanted, so that it survives a passing change of size or scale.
 * When the user scrolls, the listener redraws the slider's parent.
 */
#include "GUI/Widgets/Scrollbars.h"

#include "Core/Holdings.h"
#include "GUI/Interface.h"
#include "Math/Math.h"

#include <algorithm>
#include <utility>

namespace Corvane
{

static constexpr int HORIZONTAL_STEP = 20; // pixels at scale 1

// The result decides whether the event goes on to the queue, so Create picks the version by its
// `tell`.
template<bool result>
static bool Scrolled(const Event& event, std::shared_ptr<Object>)
{
    const auto owner = static_cast<Widget&>(*event.source).GetParent();
    if (owner) owner->Redraw();
    return result;
}

int Scrollbars::GetThickness(const Widget& owner)
{
    const auto gui = owner.GetInterface();
    return static_cast<int>(Interface::SCROLLBAR_WIDTH * (gui ? gui->scale : 1));
}

void Scrollbars::Create(const std::shared_ptr<Widget>& owner, bool tell)
{
    const int width = owner->size.x, height = owner->size.y, bar = GetThickness(*owner);
    horizontal = CreateSlider(0, height - bar, width, bar, owner, SLIDER_SCROLLBAR);
    horizontal->SetLayout(1, 1, 0, 1);
    vertical = CreateSlider(width - bar, 0, bar, height, owner, SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    vertical->SetLayout(0, 1, 1, 1);
    for (const auto& slider : { horizontal, vertical })
    {
        // Both stay hidden, at a provisional size, until Update finds that they are needed.
        slider->ApplyHide();
        ListenEvent(EVENT_WIDGETACTION, slider, tell ? Scrolled<true> : Scrolled<false>);
    }
}

/// Nothing is redrawn without a change: the owner may call this while it draws.
void Scrollbars::Place(Slider& slider, Scroll& scroll, bool shown, const iVec4& shape, const iVec3& range, bool newtext)
{
    // The slider still has the value set here last, so nobody has scrolled and the wanted place
    // holds. If 50 was wanted but a larger window allows 30, 30 is shown and 50 comes back once
    // the window shrinks. Had the user moved on to 20, that would become the wanted place.
    const bool keeps = !newtext && (slider.hidden || slider.value == scroll.shown);
    const double value = keeps ? scroll.wanted : slider.hidden ? 0 : slider.value;
    if (shown)
    {
        slider.SetShape(shape.x, shape.y, shape.z, shape.w);
        // Must come before SetValue, which limits the value by the range.
        slider.SetRange(range.x, range.y, range.z);
        slider.ApplyShow();
    }
    else
        slider.ApplyHide();
    slider.SetValue(value);
    scroll.shown = slider.value;
    if (!keeps) scroll.wanted = shown ? scroll.shown : 0;
}

void Scrollbars::Update(int contentwidth, int rows, int height, int margin)
{
    const auto owner = vertical ? vertical->GetParent() : nullptr;
    if (!owner) return;
    const iVec2 size = owner->size;
    const int bar = GetThickness(*owner);
    // Rows are counted by dividing by this.
    height = std::max(height, 1);
    // When the scale changes, the content's width changes with it though the text is the same;
    // that must not count as new text, or the wanted place would be lost.
    const bool samescale = height == rowheight && bar == thickness;
    const bool newtext = rows != this->rows || (contentwidth != this->contentwidth && samescale);
    this->rows = rows;
    this->contentwidth = contentwidth;
    rowheight = height;
    thickness = bar;
    const auto count = [&](bool below) { return (size.y - margin - (below ? bar : 0)) / rowheight; };
    bool wide = contentwidth > size.x;
    // Each scrollbar takes room from the other. In 200 x 100 with bars of 16 and rows of 10, 12
    // rows exceed the 10 that fit, so the vertical one shows; content 190 wide then exceeds the
    // 184 left, and the horizontal one shows too, leaving 8 whole rows.
    const bool high = rows > count(wide);
    if (high && contentwidth > size.x - bar) wide = true;

    view = iVec2(high ? size.x - bar : size.x, wide ? size.y - bar : size.y);
    // The bar's thickness over its width at scale 1 gives back the scale.
    const int step = Round(HORIZONTAL_STEP * static_cast<float>(bar) / Interface::SCROLLBAR_WIDTH);
    // Compared before Place, which changes the hidden states.
    const bool changes = horizontal->hidden == wide || vertical->hidden == high;
    Place(*horizontal, column, wide, iVec4(0, view.y, view.x, bar), iVec3(view.x, contentwidth, step), newtext);
    Place(*vertical, row, high, iVec4(view.x, 0, bar, view.y), iVec3(std::max(count(wide), 1), rows, 1), newtext);
    if (changes) owner->Redraw(); // perhaps only a part is being painted
}

iVec2 Scrollbars::GetOffset() const
{
    const auto get = [](const std::shared_ptr<Slider>& slider)
    { return slider && !slider->hidden ? static_cast<int>(slider->value) : 0; };
    // The vertical value counts rows: 3 rows of 10 pixels are an offset of 30.
    return iVec2(get(horizontal), get(vertical) * rowheight);
}

iVec2 Scrollbars::GetFrame() const
{
    // One pixel more towards each scrollbar that shows, so that the two borders fall on the same
    // line.
    return view + iVec2(vertical && !vertical->hidden, horizontal && !horizontal->hidden);
}

static float GetCorner(const Widget& owner)
{
    const auto gui = owner.GetInterface();
    return static_cast<float>(owner.radius) * (gui ? gui->scale : 1);
}

void Scrollbars::AddBackground(Widget& owner) const
{
    owner.AddBlock(iVec2(0, 0), GetFrame(), owner.color[WIDGETCOLOR_SUNKEN], false, GetCorner(owner));
}

void Scrollbars::AddFrame(Widget& owner) const
{
    const auto gui = owner.GetInterface();
    const auto focus = gui ? gui->focus.lock() : nullptr;
    const bool focused = focus && focus->IsInside(owner);
    const Vec4& border = owner.color[focused ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];
    // Stores the new colour and compares it with the old one, so a slider is invalidated only when
    // the colour differs.
    for (const auto& slider : { horizontal, vertical }) // they cover the frame's other sides
        if (slider && Differs(std::exchange(slider->color[WIDGETCOLOR_BORDER], border), border)) slider->Invalidate();
    // Has no area unless both scrollbars show.
    owner.AddBlock(view, owner.size - view, owner.color[WIDGETCOLOR_BACKGROUND]); // between the scrollbars
    owner.AddBlock(iVec2(0, 0), GetFrame(), border, true, GetCorner(owner));
}

void Scrollbars::ShowRow(int row)
{
    if (!vertical || vertical->hidden) return;
    const int first = static_cast<int>(vertical->value), count = static_cast<int>(vertical->range.x);
    // With 8 rows in sight from row 0, row 10 gives a first row of 3; a row already in sight
    // changes nothing. The next Update takes the new value for the wanted place.
    vertical->SetValue(std::clamp(first, row + 1 - count, row));
}

void Scrollbars::MouseWheel(int delta, int x, int y)
{
    // The slider expects coordinates relative to itself.
    if (vertical && !vertical->hidden) vertical->MouseWheel(delta, x - vertical->position.x, y - vertical->position.y);
}

void Scrollbars::ListHoldings(Holdings& holdings) const
{
    holdings.Add(horizontal, vertical);
}

}
