/*
 * Holds the widgets of one GUI, which lives either in a window or on a camera. With a window,
 * sizes and text measures come from it, Redraw marks regions as invalid and PaintWidgets draws
 * them. On a camera the interface uses its own size and font, and widgets wait in a queue until
 * Update builds their tiles. Changes of scale and colours also reach loose widgets, which are out
 * of the tree but may return. Lock and Unlock hold back painting while many things change.
 */
#include "GUI/Interface.h"

#include "Entities/Cameras/Camera.h"
#include "Entities/Sprites/MaterialCache.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Window.h"
#include "Graphics/Font.h"
#include "Graphics/Icon.h"
#include "Math/Math.h"
#include "Platform/Canvas.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Corvane
{

// One for the whole program, not one for each interface.
std::shared_ptr<Widget> Interface::popupmenu;

// Draws a white polygon by writing a small SVG document into memory and loading it as an icon.
static std::shared_ptr<Icon> MakeIcon(int width, int height, const char* points)
{
    const String size = String("width=\"") + String(width) + "\" height=\"" + String(height) + "\"";
    const String svg = String("<svg xmlns=\"http://www.w3.org/2000/svg\" ") + size +
                       "><polygon fill=\"#FFFFFF\" points=\"" + points + "\"/></svg>";
    const auto stream = CreateBufferStream();
    stream->WriteString(svg, false);
    // Writing leaves the position behind the text, so it has to go back before the icon is read.
    stream->Seek(0);
    return LoadIcon(stream);
}

/// Every popup has a GUI root: they share one set.
static const InterfaceIcons& GetIcons()
{
    // Made at the first call and kept. The points of each outline lie within the width and height
    // before them, as SVG would cut off the rest.
    static const InterfaceIcons icons = {
        .knobright = MakeIcon(18, 9, "0,0 13.5,0 18,4.5 13.5,9 0,9"),
        .knobdown = MakeIcon(9, 18, "0,0 9,0 9,13.5 4.5,18 0,13.5"),
        .arrowright = MakeIcon(10, 13, "3,2 7.5,6.5 3,11"),
        .arrowleft = MakeIcon(10, 13, "7,2 2.5,6.5 7,11"),
        .arrowup = MakeIcon(13, 10, "2,7 6.5,2.5 11,7"),
        .arrowdown = MakeIcon(13, 10, "2,3 6.5,7.5 11,3"),
        .corner = MakeIcon(13, 13, "12,1 12,12 1,12"),
        .nodearrow = MakeIcon(10, 13, "1,0 9,6.5 1,13"),
        .comboarrow = MakeIcon(13, 10, "1,2 12,2 6.5,8.5"),
        .checkmark = MakeIcon(16, 16, "2.2,8.4 4,6.6 6.7,9.3 12,3.6 13.8,5.3 6.8,12.9"),
    };
    return icons;
}

// Needs the interface's window, or its camera and size, to be set already, since the panel takes
// its size from GetSize.
static void AddBackground(const std::shared_ptr<Interface>& gui)
{
    const auto panel = std::make_shared<Panel>();
    const iVec2 size = gui->GetSize();
    panel->Initialize(WString(), 0, 0, size.x, size.y, gui, PANEL_DEFAULT);
    panel->SetLayout(1, 1, 1, 1);
    panel->Redraw();
    gui->background = panel;
}

static void TellMissingFonts()
{
    // Starts as true when there are fonts, so the message appears once at most and the platform is
    // asked only once.
    static bool told = Platform::HasFonts();
    if (!std::exchange(told, true)) Print("Error: There is no font to show texts with. Please install one.");
}

std::shared_ptr<Interface> CreateInterface(const std::shared_ptr<Window>& window)
{
    if (!window) return nullptr;
    TellMissingFonts();
    const auto gui = std::make_shared<Interface>();
    gui->window = window;
    gui->icons = GetIcons();
    window->SetDoubleBuffered(true);
    window->interfaces.push_back(gui);
    AddBackground(gui);
    return gui;
}

std::shared_ptr<Interface> CreateInterface(const std::shared_ptr<Camera>& camera, const std::shared_ptr<Font>& font,
                                           const iVec2& size)
{
    // Without a window there is nobody else to supply a font, so both are required.
    if (!camera || !font) return nullptr;
    const auto gui = std::make_shared<Interface>();
    gui->camera = camera;
    gui->font = font;
    gui->size = size;
    gui->icons = GetIcons();
    camera->interfaces.Insert(gui);
    AddBackground(gui);
    return gui;
}

Interface::Interface() = default;

Interface::~Interface()
{
    // Somebody may still hold its widgets, also such as have just left it.
    for (const auto& widget : GetWidgets()) camera ? widget->ReleaseTiles() : widget->HidePopups();
    // No Update will follow, so widgets that still wait in the queue get their turn now.
    for (const auto& widget : redrawqueue.Take()) widget->BuildTiles();
}

iVec2 Interface::GetSize() const
{
    const auto owner = GetWindow();
    // The stored size counts only when there is no window.
    return owner ? owner->ClientSize() : size;
}

/// The live top-level widgets, safe from listeners that change the list.
std::vector<std::shared_ptr<Widget>> Interface::GetWidgets() const
{
    // The entries are weak and dead ones are skipped. The result owns its widgets, so none of them
    // dies during the caller's loop.
    std::vector<std::shared_ptr<Widget>> result;
    for (const auto& entry : widgets)
        if (auto widget = entry.lock()) result.push_back(std::move(widget));
    return result;
}

/// Those out of the tree. They follow the scale and the colours, as they may come back.
std::vector<std::shared_ptr<Widget>> Interface::GetLooseWidgets()
{
    auto result = loosewidgets.Lock();
    // An entry may be out of date: the widget may have a parent again, or belong to another
    // interface by now.
    std::erase_if(result,
                  [this](const auto& widget) { return widget->GetParent() || widget->GetInterface().get() != this; });
    return result;
}

std::shared_ptr<Widget> Interface::GetWidgetAtPoint(int x, int y) const
{
    for (const auto& widget : GetWidgets())
    {
        const iVec2 corner = widget->GetPosition(true), end = corner + widget->size;
        if (widget->hidden || x < corner.x || y < corner.y || x >= end.x || y >= end.y) continue;
        // A widget that covers the point but finds nothing there does not end the search; the next
        // one gets its chance.
        if (auto found = widget->GetWidgetAtPoint(x, y)) return found;
    }
    return nullptr;
}

// Painting

void Interface::Redraw(int x, int y, int width, int height)
{
    // Nothing is remembered while locked, as the last Unlock repaints everything.
    if (lockcount > 0 || width < 1 || height < 1) return;
    if (const auto owner = GetWindow()) owner->Invalidate(x, y, width, height);
}

void Interface::RedrawWidgets()
{
    for (const auto& widget : GetWidgets())
    {
        widget->Redraw();
        widget->Invalidate(true);
    }
}

void Interface::Unlock()
{
    // Locks nest, and only the last Unlock repaints. One without a Lock does nothing.
    if (lockcount > 0 && --lockcount == 0) RedrawWidgets();
}

void Interface::PaintWidgets(int x, int y, int width, int height)
{
    const auto owner = GetWindow();
    if (!owner || lockcount > 0 || width < 1 || height < 1) return;
    const bool clipping = owner->GetClipping();
    const iVec4 cliprect = owner->GetClipRect();
    for (const auto& widget : GetWidgets())
    {
        if (widget->hidden) continue;
        widget->PaintRegion(x, y, width, height);
        // Set again for each widget, after PaintRegion, so that the blocks are cut to the wanted
        // region whatever clipping was left behind.
        owner->SetClipRect(x, y, width, height);
        owner->SetClipping(true);
        DrawWidgetBlocks(owner, widget, x, y, width, height);
    }
    // The caller gets back the clipping it had set.
    owner->SetClipRect(cliprect);
    owner->SetClipping(clipping);
}

void Interface::UpdateLayout()
{
    const iVec2 area = GetSize();
    // An empty area, such as that of a minimised window, would squeeze the widgets, so they keep
    // their shapes.
    if (area.x == 0 || area.y == 0) return;
    for (const auto& widget : GetWidgets())
    {
        const iVec2 old = widget->size;
        widget->UpdateLayout();
        if (widget->size != old) widget->Redraw();
    }
}

void Interface::SetSize(const iVec2& size)
{
    // A window decides about its size itself; this is for interfaces on a camera.
    if (GetWindow() || size == this->size) return;
    this->size = size;
    if (background) background->SetShape(0, 0, size.x, size.y);
}

void Interface::SetClipRect(int x, int y, int width, int height)
{
    if (const auto owner = GetWindow()) owner->SetClipRect(x, y, width, height);
}

void Interface::SetFlag(bool flag)
{
    if (flag) mouseposition = iVec2(-1, -1); // nobody tells where it goes
    // Only the change from set to clear repaints; clearing it twice does nothing.
    if (std::exchange(this->flag, flag) && !flag) RedrawWidgets();
}

// On a camera

void Interface::Update()
{
    // While locked the queue is kept, and its widgets are built at the first Update after the
    // lock.
    if (lockcount > 0 || redrawqueue.Empty()) return;
    for (const auto& widget : redrawqueue.Take()) widget->BuildTiles(); // who draws may queue others
    UpdateTileOrder();
}

void Interface::UpdateTileOrder()
{
    if (!camera) return;
    int last = 10000; // above the application's own tiles
    for (const auto& gui : camera->interfaces.Lock())
    {
        gui->tileorder = last;
        for (const auto& widget : gui->GetWidgets()) widget->UpdateTileOrder(true);
        // What the widgets leave in `tileorder` is where the next interface starts, so all
        // interfaces of the camera share one running count.
        last = gui->tileorder;
    }
}

void Interface::ClearBackground()
{
    // The member is null from here on, which SetSize and SyncColors allow for.
    if (const auto panel = std::exchange(background, nullptr)) panel->ReleaseTiles();
}

std::shared_ptr<Material> Interface::GetTileMaterial(const std::shared_ptr<Texture>& texture, bool transparent)
{
    // Two caches, opaque at 0 and transparent at 1, each made when it is first needed.
    auto& cache = materialcaches[transparent];
    if (!cache) cache = std::make_unique<MaterialCache>(u"Shaders/2D.fam", transparent);
    return cache->Get(texture);
}

// Look

void Interface::SetScale(float scale)
{
    // Written this way round, the test turns away NaN along with zero and negative values.
    if (scale == this->scale || !(scale > 0)) return;
    this->scale = scale;
    auto roots = GetWidgets();
    const auto loose = GetLooseWidgets();
    roots.insert(roots.end(), loose.begin(), loose.end());
    // Keeps the many changes below from repainting one by one; Unlock does it once at the end.
    Lock();
    FitScale(roots);
    Unlock();
}

/// The length at another scale. Parts of pixels stay in `exact`, at scale 1, or many small steps would lose them.
static int ScaleLength(int length, float& exact, float oldscale, float scale)
{
    if (Round(exact * oldscale) != length) exact = static_cast<float>(length) / oldscale; // it was set meanwhile
    // A length of 3 that goes from scale 1 to 1.1 and on to 1.2 becomes Round(3.3) = 3, then
    // Round(3.6) = 4. Counted from the rounded 3, the second step would give 3.27 and stay at 3.
    return Round(exact * scale);
}

// Works in three passes: all new shapes are computed, then the widgets take the new scale, then
// the shapes are set. Computing comes first because setting a parent's shape may move its kids,
// whose old lengths would then be lost. `scale` must already hold the new value.
void Interface::FitScale(const std::vector<std::shared_ptr<Widget>>& widgets)
{
    struct Shape
    {
        std::shared_ptr<Widget> widget;
        iVec4 distances;
        iVec2 size;
    };
    std::vector<Shape> shapes; // parents before their kids, and before those that have left them
    const auto add = [&](const std::shared_ptr<Widget>& widget)
    {
        // A widget without a scale of its own yet is taken to fit the current one, so its lengths
        // stay.
        const float oldscale = widget->guiscale > 0 ? widget->guiscale : scale;
        const auto fit = [&](int length, float& exact) { return ScaleLength(length, exact, oldscale, scale); };
        const iVec4& distances = widget->edgedistance;
        Vec4& exact = widget->exactdistances;
        shapes.push_back({ widget,
                           iVec4(fit(distances.x, exact.x), fit(distances.y, exact.y), fit(distances.z, exact.z),
                                 fit(distances.w, exact.w)),
                           iVec2(fit(widget->size.x, widget->exactsize.x), fit(widget->size.y, widget->exactsize.y)) });
    };
    for (const auto& widget : widgets)
    {
        // The list is its own queue: `add` appends kids while `i` walks on, until the whole tree
        // below the widget is in. An index stays valid when the vector grows; an iterator would
        // not.
        size_t i = shapes.size();
        for (add(widget); i < shapes.size(); ++i)
            for (const auto& kid : std::vector(shapes[i].widget->kids)) add(kid);
    }
    for (const auto& widget : widgets) widget->Rescale(); // may set new paddings, so it comes before the shapes
    for (const Shape& shape : shapes) shape.widget->RestoreShape(shape.distances, shape.size, 1);
}

void Interface::SetColor(const Vec4& color, int index)
{
    // One index for each WidgetColor, 0 to 12.
    if (index < 0 || index >= static_cast<int>(colors.size())) RuntimeError("Index out of range.");
    colors[index] = color;
    SyncColors(index);
}

// LoadColorScheme passes -1, as any of the colours may have changed.
void Interface::SyncColors(int index)
{
    for (const auto& widget : GetLooseWidgets()) widget->SyncColor(index);
    if (!background) return;
    background->SyncColor(index);
    background->Redraw();
    background->Invalidate(true);
}

bool Interface::LoadColorScheme(const WString& path)
{
    const nlohmann::json file = LoadJson(path);
    if (!file.is_object()) return false;
    auto scheme = file.find("colorscheme");
    // Files may spell the key either way; the second is tried when the first is missing or is no
    // object.
    if (scheme == file.end() || !scheme->is_object()) scheme = file.find("colorScheme");
    if (scheme == file.end() || !scheme->is_object()) return false;

    // The file has passed its checks by now, so a false result means that no colour was touched.
    LoadColors(colors, *scheme);
    const auto bold = scheme->find("selectedtextbold");
    // Unlike a colour, which stays when the file does not name it, this goes back to false.
    selectedtextbold = bold != scheme->end() && bold->is_boolean() && bold->get<bool>();
    SyncColors(-1);
    return true;
}

bool Interface::SaveColorScheme(const WString& path) const
{
    nlohmann::json file;
    // The new entry starts as null, and becomes an object when SaveColors sets the first name.
    SaveColors(colors, file["colorscheme"]);
    return SaveJson(file, path);
}

/// A font's own measures count in pixels.
static int GetPixels(const Interface& gui, float fontscale)
{
    // A `fontsize` of 12 at scale 1.5 and a font scale of 1 gives 18 pixels.
    return Round(fontscale * gui.fontsize * gui.scale);
}

int Interface::GetTextWidth(const std::shared_ptr<Font>& font, float fontscale, const WString& text, bool bold) const
{
    // The window gets the scale as a factor, while the interface's own fonts need a size in
    // pixels. `bold` matters only to the window.
    if (const auto owner = GetWindow()) return owner->GetTextWidth(font, text, fontscale * scale, bold);
    const auto& used = font ? font : this->font;
    return used ? used->GetTextWidth(text, GetPixels(*this, fontscale)) : 0;
}

int Interface::GetFontHeight(const std::shared_ptr<Font>& font, float fontscale, bool bold) const
{
    if (const auto owner = GetWindow()) return owner->GetFontHeight(font, fontscale * scale, bold);
    return this->font ? Round(this->font->GetLineSpacing(GetPixels(*this, fontscale))) : 0;
}

int Interface::GetLineHeight(const std::shared_ptr<Font>& font, float fontscale, bool bold) const
{
    if (const auto owner = GetWindow()) return owner->GetLineHeight(font, fontscale * scale, bold);
    // One and a half times the spacing, rounded down: 15 gives 22.
    return this->font ? static_cast<int>(this->font->GetLineSpacing(GetPixels(*this, fontscale)) * 1.5f) : 0;
}

std::vector<iVec2> Interface::LocateUnits(const WString& line, float fontscale, bool bold) const
{
    if (const auto owner = GetWindow()) return owner->LocateUnits(line, fontscale * scale, bold);
    return font ? font->LocateUnits(line, GetPixels(*this, fontscale)) : std::vector<iVec2>();
}

// Interface files

bool Interface::Save(nlohmann::json& json, int flags) const
{
    // Replaces an older "interface" entry but leaves other keys of the object alone.
    nlohmann::json& gui = json["interface"] = nlohmann::json::object();
    gui["scale"] = static_cast<double>(scale);
    nlohmann::json& list = gui["widgets"] = nlohmann::json::array();
    // The order matters, since Load matches entries to widgets by their place.
    for (const auto& widget : GetWidgets())
    {
        nlohmann::json entry;
        widget->Save(entry, flags);
        list.push_back(std::move(entry));
    }
    return true;
}

bool Interface::Save(const std::shared_ptr<Stream>& stream, int flags) const
{
    nlohmann::json json;
    if (!stream || !Save(json, flags)) return false;
    stream->WriteString(json.dump(1, '\t'), false);
    return true;
}

bool Interface::Save(const WString& path, int flags) const
{
    const auto stream = CreateBufferStream();
    // The text is complete in memory before the file is touched, so a failed Save leaves the file
    // as it was.
    return Save(stream, flags) && stream->data->Save(path);
}

// Makes no widgets: the same top-level ones must exist already, in the same order. Entries beyond
// them are ignored.
bool Interface::Load(const nlohmann::json& json)
{
    if (!json.is_object()) return false;
    const auto gui = json.find("interface");
    if (gui == json.end() || !gui->is_object()) return false;
    const auto list = gui->find("widgets");
    size_t index = 0;
    for (const auto& widget : GetWidgets())
    {
        // Too few entries end the loading, but widgets that were loaded before keep their new
        // state. An interface without widgets never gets here and needs no list.
        if (list == gui->end() || !list->is_array() || index >= list->size()) return false;
        if (!widget->Load((*list)[index++])) return false;
    }
    return true;
}

}
