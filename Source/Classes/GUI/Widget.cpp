#include "GUI/Widget.h"

#include "Core/Holdings.h"
#include "Core/Timer.h"
#include "Entities/Cameras/Tile.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace Corvane
{

struct Widget::Fade
{
    int index; // of the colour
    Vec4 from, to;
    uint64_t start;
    int duration; // milliseconds, as the start
    std::shared_ptr<Timer> timer;
};

void RequireParent(const std::shared_ptr<Widget>& parent)
{
    if (!parent) RuntimeError("Parent must not be NULL");
}

static void CheckColor(int index)
{
    if (index < 0 || index >= static_cast<int>(DEFAULT_COLOR_SCHEME.size())) RuntimeError("Index out of range.");
}

Widget::Widget() : color(DEFAULT_COLOR_SCHEME) {}

Widget::~Widget()
{
    const auto gui = GetInterface();
    for (const auto& kid : kids)
    {
        if (!gui || kid.use_count() == 1) continue;
        gui->loosewidgets.Insert(kid); // it lives on
        kid->Invalidate(true);         // but its tiles must go
    }
}

void Widget::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(kids, items, linkedwidgets, tiles, blocks, texture, icon, pixmap);
    for (const Fade& fade : fades) holdings.Add(fade.timer);
}

bool Widget::Initialize(const WString& text, int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                        int style)
{
    const auto gui = parent ? parent->GetInterface() : nullptr;
    if (!gui) return false;
    this->parent = parent;
    parent->kids.push_back(This());
    Join(gui, text, x, y, width, height, style);
    return true;
}

bool Widget::Initialize(const WString& text, int x, int y, int width, int height, const std::shared_ptr<Interface>& gui,
                        int style)
{
    if (!gui) return false;
    std::erase_if(gui->widgets, [](const std::weak_ptr<Widget>& widget) { return widget.expired(); });
    gui->widgets.push_back(This());
    Join(gui, text, x, y, width, height, style);
    return true;
}

void Widget::Join(const std::shared_ptr<Interface>& gui, const WString& text, int x, int y, int width, int height,
                  int style)
{
    this->gui = gui;
    oncamera = gui->camera != nullptr;
    this->text = text;
    this->style = style;
    position = iVec2(x, y);
    size = iVec2(width, height);
    edgedistance = iVec4(x, 0, y, 0);
    color = gui->colors;
    SetLayout(1, 0, 1, 0);
    Rescale();
    Invalidate();
}

bool Widget::Emit(EventId id, int data, int x, int y, const std::shared_ptr<Object>& extra, const WString& text)
{
    return ReportEvent({ id, Self(), data, iVec2(x, y), iVec2(0, 0), extra, text });
}

// Text and picture

void Widget::SetText(const WString& text)
{
    if (text == this->text) return;
    this->text = text;
    Redraw();
}

void Widget::AddText(const WString& text)
{
    SetText(this->text + text);
}

WString Widget::GetText(bool selection) const
{
    return selection ? WString() : text;
}

void Widget::SetTip(const WString& text, int x, int y)
{
    if (text == tip) return;
    tip = text;
    tipoffset = iVec2(x, y);
    if (const auto gui = GetInterface(); gui && gui->GetHover().get() == this) gui->UpdateTip();
}

void Widget::SetRadius(int radius)
{
    if (radius == this->radius) return;
    this->radius = radius;
    Redraw();
}

int Widget::GetRadius() const
{
    return std::min({ radius, size.x / 2, size.y / 2 });
}

void Widget::SetFontScale(float scale)
{
    if (!(scale < fontscale || scale > fontscale)) return;
    fontscale = scale;
    Redraw();
}

void Widget::SetFontBold(bool bold)
{
    if (bold == fontbold) return;
    fontbold = bold;
    Redraw();
}

void Widget::SetIcon(const std::shared_ptr<Icon>& icon, PixmapAlignment alignment, float scale)
{
    const bool issame = icon == this->icon && (!icon || icon->IsShownBy(pixmap));
    if (issame && alignment == pixmapalignment && !(scale < iconscale || scale > iconscale)) return;
    iconscale = scale;
    SetPixmap(icon ? icon->Rasterize(scale * GetScale()) : nullptr, alignment, TEXTUREFILTER_NEAREST);
    this->icon = icon;
    Redraw();
}

void Widget::SetPixmap(const std::shared_ptr<Pixmap>& pixmap, PixmapAlignment alignment, TextureFilter filter)
{
    if (pixmap == this->pixmap && alignment == pixmapalignment && filter == texturefilter) return;
    this->pixmap = pixmap;
    pixmapalignment = alignment;
    texturefilter = filter;
    icon = nullptr;
    texture = nullptr;
    Redraw();
}

void Widget::SetCursor(MouseCursor cursor, bool drag)
{
    if (cursor == this->cursor) return;
    this->cursor = cursor;
    const auto gui = GetInterface();
    if (gui && gui->GetWidgetAtPoint(gui->mouseposition.x, gui->mouseposition.y).get() == this)
        gui->SetCursor(cursor, drag);
}

float Widget::GetScale() const
{
    const auto gui = GetInterface();
    return gui ? gui->scale : 1;
}

int Widget::GetTextWidth(const WString& text, bool bold) const
{
    const auto gui = GetInterface();
    return gui ? gui->GetTextWidth(nullptr, fontscale, text, fontbold || bold) : 0;
}

int Widget::GetFontHeight() const
{
    const auto gui = GetInterface();
    if (!gui) return 0;
    // A font file's height is two thirds of its line: rows of that would cut into each other.
    return oncamera ? gui->GetLineHeight(nullptr, fontscale, fontbold)
                    : gui->GetFontHeight(nullptr, fontscale, fontbold);
}

// Colours

Vec4 Widget::GetColor(int index) const
{
    CheckColor(index);
    const auto fade = std::find_if(fades.begin(), fades.end(), [=](const Fade& fade) { return fade.index == index; });
    return fade == fades.end() ? color[index] : fade->to;
}

void Widget::SetColor(const Vec4& color, int index, int duration)
{
    SetColor(color.x, color.y, color.z, color.w, index, duration);
}

void Widget::SetColor(float r, float g, float b, float a, int index, int duration)
{
    CheckColor(index);
    customcolors = true;
    const Vec4 target(r, g, b, a);
    const auto fade = std::find_if(fades.begin(), fades.end(), [=](const Fade& fade) { return fade.index == index; });
    if (fade == fades.end() ? color[index] == target : duration > 0 && fade->to == target && fade->duration == duration)
        return;
    if (fade != fades.end()) fades.erase(fade);
    if (duration > 0)
        StartFade(target, index, duration);
    else
    {
        color[index] = target;
        Redraw();
    }
    for (const auto& widget : std::vector(linkedwidgets)) widget->SetColor(r, g, b, a, index, duration);
}

void Widget::StartFade(const Vec4& target, int index, int duration)
{
    if (const auto timer = CreateTimer(16))
    {
        fades.push_back({ index, color[index], target, Millisecs(), duration, timer });
        ListenEvent(EVENT_TIMERTICK, timer, FadeTick, Self());
    }
    else // without a display nobody sees it fade
        color[index] = target;
}

bool Widget::FadeTick(const Event& event, std::shared_ptr<Object> extra)
{
    auto& widget = static_cast<Widget&>(*extra);
    const auto fade = std::find_if(widget.fades.begin(), widget.fades.end(),
                                   [&](const Fade& fade) { return fade.timer == event.source; });
    if (fade == widget.fades.end()) return false;
    const float t = static_cast<float>(Millisecs() - fade->start) / static_cast<float>(fade->duration);
    widget.color[fade->index] = Mix(fade->from, fade->to, std::min(t, 1.0f));
    if (t >= 1) widget.fades.erase(fade);
    widget.Redraw();
    return false; // a tick is of no use to anybody else
}

void Widget::ResetColors()
{
    customcolors = false;
    SyncColor(-1);
    Redraw();
    for (const auto& widget : std::vector(linkedwidgets)) widget->ResetColors();
}

void Widget::SyncColor(int index)
{
    const auto gui = GetInterface();
    if (!gui) return;
    if (!customcolors && index == -1) color = gui->colors;
    if (!customcolors && index != -1) color[index] = gui->colors[index];
    for (const auto& kid : std::vector(kids)) kid->SyncColor(-1);
}

// State

bool Widget::GetHidden(bool recursive) const
{
    if (hidden || !recursive) return hidden;
    const auto parent = GetParent();
    return parent && parent->GetHidden(true);
}

void Widget::SetHidden(bool hide)
{
    if (hide == hidden) return;
    if (!hide) return ApplyShow();
    ApplyHide();
    HidePopups();
}

void Widget::ApplyHide()
{
    if (hidden) return;
    const auto self = This(); // listeners may drop the widget
    const auto gui = GetInterface();
    if (gui)
    {
        const auto below = GetWidgetAtPoint(gui->mouseposition.x, gui->mouseposition.y);
        (below ? below : self)->MouseLeave(INT_MAX, INT_MAX);
        if (gui->GetFocus() == self)
        {
            gui->focus.reset();
            LoseFocus();
        }
        if (hidden) return; // a listener was faster
    }
    hidden = true;
    if (!gui) return;

    Invalidate(true);
    const iVec2 corner = GetPosition(true);
    gui->Redraw(corner.x, corner.y, size.x, size.y);
    if (const auto hover = gui->GetHover(); hover && hover->IsInside(*this))
    {
        gui->UpdateTip();
        gui->hover.reset(); // it was told above
    }
    if (const auto below = gui->GetWidgetAtPoint(gui->mouseposition.x, gui->mouseposition.y))
        gui->SetCursor(below->cursor);
}

void Widget::ApplyShow()
{
    if (!hidden) return;
    const auto self = This(); // listeners may drop the widget
    hidden = false;
    Invalidate(true);
    Redraw();
    UpdateHover();
}

void Widget::HidePopups()
{
    for (const auto& kid : std::vector(kids))
        if (!kid->hidden) kid->HidePopups();
}

void Widget::Enable()
{
    if (!disabled) return;
    disabled = false;
    Redraw();
    Invalidate(true);
}

void Widget::Disable()
{
    if (disabled) return;
    disabled = true;
    Redraw();
    Invalidate(true);
    HidePopups();
    const auto gui = GetInterface();
    if (!gui || !gui->KeyDown(KEY_LBUTTON)) return;
    const auto held = gui->GetFocus();
    if (held && held->IsInside(*this)) gui->SetFocus(nullptr); // as if the mouse had let go of it elsewhere
}

bool Widget::GetDisabled() const
{
    if (disabled) return true;
    const auto parent = GetParent();
    return parent && parent->GetDisabled();
}

void Widget::Activate()
{
    if (const auto gui = GetInterface()) gui->SetFocus(This());
}

void Widget::Expand(bool recursive)
{
    if (!std::exchange(expanded, true))
    {
        Redraw();
        Invalidate(true);
    }
    if (const auto parent = GetParent(); parent && recursive) parent->Expand(true);
}

void Widget::Collapse()
{
    if (!std::exchange(expanded, false)) return;
    Redraw();
    Invalidate(true);
}

void Widget::Toggle()
{
    if (Collapsed())
        Expand(false);
    else
        Collapse();
}

void Widget::SetState(WidgetState state)
{
    if (state == this->state) return;
    this->state = state;
    Redraw();
}

void Widget::SetProgress(double progress)
{
    if (!(progress < this->progress || progress > this->progress)) return;
    this->progress = progress;
    Redraw();
}

void Widget::SetRange(double minimum, double maximum, double step)
{
    if (range.x == minimum && range.y == maximum && rangestep == step) return;
    range = dVec2(minimum, maximum);
    SetValue(value);
    rangestep = step;
    Redraw();
}

void Widget::SetValue(double value)
{
    if (!std::isnan(value)) value = std::fmin(std::fmax(value, range.x), range.y); // a bound that is NaN does not bind
    if (value == this->value || (std::isnan(value) && std::isnan(this->value))) return;
    this->value = value;
    Redraw();
}

// Nodes, drops and text selection: only some kinds know them

std::shared_ptr<Widget> Widget::AddNode(const WString&, const std::shared_ptr<Icon>&)
{
    return nullptr;
}

void Widget::SelectNode(const std::shared_ptr<Widget>&, bool) {}

std::shared_ptr<Widget> Widget::GetNodeAtPoint(int, int)
{
    return nullptr;
}

void Widget::SetDropTarget(const std::shared_ptr<Widget>&) {}

void Widget::SetDropFilter(const DropFilter&) {}

void Widget::SelectText(int, int) {}

}
