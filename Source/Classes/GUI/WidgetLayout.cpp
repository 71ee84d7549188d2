// The widget's place: its tree, its shape and the files that keep it.

#include "GUI/Widget.h"

#include "Files/System.h"
#include "GUI/Interface.h"
#include "Math/Math.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Corvane
{

// Tree

bool Widget::IsInside(const Widget& ancestor) const
{
    // A widget counts as inside itself, so the one test in SetParent refuses both itself and its
    // descendants as a new parent.
    if (this == &ancestor) return true;
    const auto parent = GetParent();
    return parent && parent->IsInside(ancestor);
}

/// Before it leaves its place: listeners may do anything.
void Widget::PrepareMove(const std::shared_ptr<Widget>& parent)
{
    if (!parent) return HidePopups();
    // Such a move would close a circle in the tree. It ends quietly here, and both SetParent
    // methods test again before they change anything.
    if (parent->IsInside(*this)) return;
    const auto gui = parent->GetInterface(), old = GetInterface();
    if (old && old->background.get() == this) RuntimeError("The background of a GUI root cannot have a parent.");
    if (gui && gui != old && gui->camera && NeedsWindow()) RuntimeError("A menu cannot be moved to a camera.");
    // A move within the same parent only changes the order and leaves the popups open.
    if (parent != GetParent()) HidePopups();
}

/// Has the place painted, also of a locked widget: its last Unlock will paint another one.
void Widget::LeavePlace()
{
    // Redraw does nothing while the count is above zero, so the locks are set aside for this call
    // and then put back.
    const int locks = std::exchange(lockcount, 0);
    Redraw();
    lockcount = locks;
}

/// Has the widget belong to the GUI root of its new parent.
void Widget::FollowInterface()
{
    const auto parent = GetParent();
    const auto gui = parent ? parent->GetInterface() : nullptr, old = GetInterface();
    // Without a parent the widget stays with the GUI root that it has.
    if (!gui || gui == old) return;
    JoinInterface(gui);
    SyncColor(-1);
    RecordDistances();
    // With these sides Anchor keeps the left and top distances and leaves the size alone, so
    // fitting the scale cannot stretch the widget.
    const iVec4 sides = std::exchange(layout, iVec4(1, 0, 1, 0)); // these distances were those to the old parent
    gui->FitScale({ This() });
    layout = sides;
    // Last, when the widget and its kids already belong to the new root.
    if (old) old->Release(*this);
}

void Widget::JoinInterface(const std::shared_ptr<Interface>& gui)
{
    this->gui = gui;
    oncamera = gui->camera != nullptr;
    // The mark and the tiles date from the former root, so the widget starts without them in the
    // new one.
    queued = false;
    tiles.clear();
    for (const auto& kid : std::vector(kids)) kid->JoinInterface(gui);
}

bool Widget::NeedsWindow() const
{
    // Each kid asks its own kids in turn, so PrepareMove also notices one that lies deep in the
    // tree.
    return std::ranges::any_of(kids, [](const auto& kid) { return kid->NeedsWindow(); });
}

void Widget::SetParent(const std::shared_ptr<Widget>& parent)
{
    const auto self = This(); // the old parent may be the last owner
    PrepareMove(parent);
    // Read after PrepareMove, since a listener may have moved the widget meanwhile. The next line
    // tests the tree again for the same reason.
    const auto old = GetParent();
    if (parent == old || (parent && parent->IsInside(*this))) return;
    // Must come before the parent changes, as the global position still has to be that of the old
    // place.
    LeavePlace();
    // Holds back the widget's own Redraw until it has its new place; the Unlock at the end then
    // asks for it.
    Lock();
    if (old)
        if (const auto place = std::find(old->kids.begin(), old->kids.end(), self); place != old->kids.end())
            old->kids.erase(place);
    this->parent = parent;
    formerparent = parent ? nullptr : old;
    if (parent)
        parent->kids.push_back(self);
    else if (const auto gui = GetInterface())
        gui->loosewidgets.Insert(self);
    FollowInterface();
    // The numbers are the same, so SetShape would do nothing. ApplyShape still records the
    // distances to the new parent.
    ApplyShape(position.x, position.y, size.x, size.y);
    Unlock();
}

void Widget::SetParent(const std::shared_ptr<Widget>& parent, int index)
{
    RequireParent(parent);
    const auto self = This();
    PrepareMove(parent);
    // An index equal to the number of kids is allowed and puts the widget at the end.
    if (index < 0 || index > static_cast<int>(parent->kids.size())) RuntimeError("Index out of range.");
    if (parent->IsInside(*this)) return;
    LeavePlace();
    if (const auto old = GetParent())
        if (const auto place = std::find(old->kids.begin(), old->kids.end(), self); place != old->kids.end())
        {
            // Erasing moves the later kids down by one. With A, B, C, moving A to index 2 leaves
            // B, C and inserts at 1, which gives B, A, C: still right before C.
            if (old == parent && place - old->kids.begin() < index) --index;
            old->kids.erase(place);
        }
    parent->kids.insert(parent->kids.begin() + index, self);
    this->parent = parent;
    formerparent.reset();
    FollowInterface();
    ApplyShape(position.x, position.y, size.x, size.y);
}

std::shared_ptr<Widget> Widget::FindChild(const WString& name, bool recursive) const
{
    const WString lower = name.Lower();
    // All direct kids come before any deeper one, so the nearer match wins over one that an
    // earlier kid holds.
    for (const auto& kid : kids)
        if (kid->text.Lower() == lower) return kid;
    if (!recursive) return nullptr;
    for (const auto& kid : kids)
        if (auto found = kid->FindChild(name, true)) return found;
    return nullptr;
}

/// The neighbour of a widget in a list that is walked in a circle.
template<class Iterator>
static std::shared_ptr<Widget> Neighbour(Iterator first, Iterator last, const Widget* widget)
{
    if (last - first < 2) return nullptr;
    const auto place = std::find_if(first, last, [=](const auto& kid) { return kid.get() == widget; });
    // The last one is followed by the first: after C in A, B, C comes A. GetPrevSibling passes
    // reverse iterators, so the same step from A leads to C.
    return place == last || place + 1 == last ? *first : *(place + 1);
}

std::shared_ptr<Widget> Widget::GetNextSibling() const
{
    const auto parent = GetParent();
    return parent ? Neighbour(parent->kids.begin(), parent->kids.end(), this) : nullptr;
}

std::shared_ptr<Widget> Widget::GetPrevSibling() const
{
    const auto parent = GetParent();
    return parent ? Neighbour(parent->kids.rbegin(), parent->kids.rend(), this) : nullptr;
}

// Shape

iVec2 Widget::GetPosition(bool global) const
{
    iVec2 result = position;
    if (!global) return result;
    // Positions are relative to the parent's client area, so its left and top padding count as
    // well: 10 in a parent at 100 with a padding of 5 is 115.
    for (auto ancestor = GetParent(); ancestor; ancestor = ancestor->GetParent())
        result += ancestor->position + iVec2(ancestor->padding.x, ancestor->padding.z);
    return result;
}

iVec2 Widget::ClientSize() const
{
    return iVec2(size.x - padding.x - padding.y, size.y - padding.z - padding.w);
}

void Widget::SetShape(int x, int y, int width, int height)
{
    if (position != iVec2(x, y) || size != iVec2(width, height)) ApplyShape(x, y, width, height);
}

void Widget::ApplyShape(int x, int y, int width, int height)
{
    // Taken before the change, because the repaint has to cover both the old and the new place. A
    // move from 0..50 to 30..80 asks for 0..80.
    const iVec2 oldcorner = GetPosition(true), oldend = oldcorner + size;
    position = iVec2(x, y);
    size = iVec2(width, height);
    const auto gui = GetInterface();
    if (gui && !GetHidden(true))
    {
        const iVec2 corner = GetPosition(true), end = corner + size;
        const int left = std::min(corner.x, oldcorner.x), top = std::min(corner.y, oldcorner.y);
        gui->Redraw(left, top, std::max(end.x, oldend.x) - left, std::max(end.y, oldend.y) - top);
    }
    // The kids are placed by the distances they recorded earlier, now against the new client size.
    for (const auto& kid : std::vector(kids)) kid->UpdateLayout();

    // The new shape becomes the one that later layouts start from.
    RecordDistances();
    Invalidate(true);
    UpdateHover();
}

/// The client area of the parent, also of one that it has left; a top-level widget lies in that of the window.
iVec2 Widget::GetArea() const
{
    if (const auto parent = GetParent()) return parent->ClientSize();
    if (const auto parent = formerparent.lock()) return parent->ClientSize();
    const auto gui = GetInterface();
    return gui ? gui->GetSize() : iVec2();
}

void Widget::RecordDistances()
{
    // In an area of 200, a position of 20 and a size of 50 leave 130 to the far edge.
    const iVec2 rest = GetArea() - position - size;
    edgedistance = iVec4(position.x, rest.x, position.y, rest.y);
}

void Widget::SetLayout(int left, int right, int top, int bottom)
{
    const iVec4 layout(left, right, top, bottom);
    if (layout == this->layout) return;
    this->layout = layout;
    // The sides are held at the distances they have now, so changing the layout does not move the
    // widget.
    RecordDistances();
}

/// Places one side of a widget along an area of this length.
static void Anchor(bool low, bool high, int lowdistance, int highdistance, int length, int& position, int& size)
{
    // In a length of 200 with distances 10 and 20, both sides held give position 10 and size 170.
    // Only the high side held, with a size of 50, gives position 130. With neither, nothing
    // changes.
    if (low) position = lowdistance;
    if (low && high) size = length - lowdistance - highdistance;
    if (!low && high) position = length - highdistance - size;
}

// Does not record the distances anew, so a parent that shrinks and grows back gives the widget its
// old shape again.
void Widget::UpdateLayout()
{
    const iVec2 oldposition = position, oldsize = size, area = GetArea();
    Anchor(layout.x == 1, layout.y == 1, edgedistance.x, edgedistance.y, area.x, position.x, size.x);
    Anchor(layout.z == 1, layout.w == 1, edgedistance.z, edgedistance.w, area.y, position.y, size.y);
    // Kids are placed relative to this widget, so a mere move does not concern them.
    if (size != oldsize)
        for (const auto& kid : std::vector(kids)) kid->UpdateLayout();
    if (position != oldposition || size != oldsize) Invalidate(true);
    UpdateHover();
}

/// It may have left the mouse, or have come between it and another widget.
void Widget::UpdateHover()
{
    const auto gui = GetInterface();
    if (!gui) return;
    const iVec2 mouse = gui->mouseposition, place = mouse - GetPosition(true);
    const auto hover = gui->GetHover();
    const bool hit = place.x >= 0 && place.y >= 0 && place.x < size.x && place.y < size.y && !GetHidden(true);
    // Asks the GUI root only if this widget was under the mouse, or if it covers the mouse and
    // another widget than before is found there.
    if (hover.get() == this || (hit && gui->GetWidgetAtPoint(mouse.x, mouse.y) != hover)) gui->UpdateHover();
}

std::shared_ptr<Widget> Widget::GetWidgetAtPoint(int x, int y)
{
    // Neither the widget nor its kids are found then, so the search goes on with what lies
    // beneath.
    if (!interactive || !expanded) return nullptr;
    const auto within = [](int64_t value, int start, int length) { return value >= start && value < start + length; };
    const iVec2 client = GetPosition(true) + iVec2(padding.x, padding.z), clientsize = ClientSize();
    if (within(x, client.x, clientsize.x) && within(y, client.y, clientsize.y))
        for (auto i = kids.size(); i-- > 0;)
        {
            Widget& kid = *kids[i];
            if (kid.hidden || !within(x, client.x + kid.position.x, kid.size.x) ||
                !within(y, client.y + kid.position.y, kid.size.y))
                continue;
            if (auto found = kid.GetWidgetAtPoint(x, y)) return found;
        }
    // The padding and the gaps between kids belong to the widget itself. Its own rectangle is not
    // tested here; for a kid the loop above has done so.
    return This();
}

// Files

static nlohmann::json Units(const WString& text)
{
    // Text is kept as a list of character codes, "Ab" as 65, 98, since a JSON string would have to
    // be valid UTF-8.
    return std::vector<uint16_t>(text.begin(), text.end());
}

bool Widget::Save(nlohmann::json& json, int flags) const
{
    json["position"] = { position.x, position.y };
    json["size"] = { size.x, size.y };
    // The sizes above are in pixels at this scale, and Load needs it to convert them.
    json["scale"] = GetScale();
    json["style"] = style;
    json["alignment"] = { layout.x, layout.y, layout.z, layout.w };
    json["edgedistance"] = { edgedistance.x, edgedistance.y, edgedistance.z, edgedistance.w };
    if (!text.empty()) json["text"] = Units(text);
    for (const auto& item : items)
    {
        nlohmann::json& entry = json["items"].emplace_back(nlohmann::json::object());
        entry["state"] = static_cast<int>(item.state);
        if (!item.text.empty()) entry["text"] = Units(item.text);
    }
    for (const auto& kid : kids)
    {
        nlohmann::json entry;
        if (!kid->Save(entry, flags)) return false;
        // The order is all that tells the kids apart, and Load matches them by it.
        json["kids"].push_back(std::move(entry));
    }
    return true;
}

/// False when the value is no array that starts with this many numbers.
static bool ReadNumbers(const nlohmann::json& json, const char* key, int* numbers, size_t count)
{
    const auto array = json.find(key);
    if (array == json.end() || !array->is_array() || array->size() < count) return false;
    for (size_t i = 0; i < count; ++i)
    {
        if (!(*array)[i].is_number()) return false;
        // Clamped as a double first, because casting a value beyond the range of int is undefined:
        // 3e12 becomes 1000000000.
        numbers[i] = static_cast<int>(std::clamp((*array)[i].get<double>(), -1.0e9, 1.0e9));
    }
    return true;
}

bool Widget::Load(const nlohmann::json& json)
{
    if (!json.is_object()) return false;
    int distances[4], shape[2];
    if (ReadNumbers(json, "edgedistance", distances, 4) && ReadNumbers(json, "size", shape, 2))
    {
        const auto saved = json.find("scale");
        const float scale = saved != json.end() && saved->is_number() ? saved->get<float>() : GetScale();
        // Saved at a scale of 1 and loaded at 1.5, a width of 100 becomes 150. A saved scale of
        // zero or less leaves the numbers alone and avoids a division by zero.
        RestoreShape(iVec4(distances[0], distances[1], distances[2], distances[3]), iVec2(shape[0], shape[1]),
                     scale > 0 ? GetScale() / scale : 1);
    }
    const auto entries = json.find("kids");
    if (entries == json.end() || !entries->is_array()) return true;
    if (entries->size() != kids.size())
    {
        Print("Error: kids list does not match");
        return false;
    }
    // A copy, so that the pairs of widgets and entries still match if loading changes the list.
    const auto list = kids;
    for (size_t i = 0; i < list.size(); ++i) list[i]->Load((*entries)[i]);
    return true;
}

void Widget::RestoreShape(const iVec4& distances, const iVec2& size, float factor)
{
    if (!GetParent() && IsAttached()) return; // the GUI root sizes it
    const auto scaled = [factor](int value) { return Round(static_cast<float>(value) * factor); };
    edgedistance = distances;
    iVec2 corner(scaled(distances.x), scaled(distances.z)), newsize(scaled(size.x), scaled(size.y));
    const iVec2 area = GetArea();
    // Held sides are fitted to the present area, not to that of the file: with distances 10 and 20
    // in an area of 300, the width becomes 270 whatever was saved.
    Anchor(layout.x == 1, layout.y == 1, corner.x, scaled(distances.y), area.x, corner.x, newsize.x);
    Anchor(layout.z == 1, layout.w == 1, corner.y, scaled(distances.w), area.y, corner.y, newsize.y);
    // SetShape returns early for an unchanged shape, so ApplyShape is called directly to lay out
    // the kids and record the distances all the same.
    if (corner == position && newsize == this->size)
        ApplyShape(corner.x, corner.y, newsize.x, newsize.y);
    else
        SetShape(corner.x, corner.y, newsize.x, newsize.y);
}

}
