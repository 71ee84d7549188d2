#include "Client/DownloadsPanel.h"

#include "Client/Client.h"
#include "Client/JsonMember.h"
#include "Client/RunAside.h"
#include "Client/Settings.h"
#include "Client/WebApi.h"
#include "Core/Timer.h"
#include "Files/Dialogs.h"
#include "Files/Download.h"
#include "Files/Json.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ProgressBar.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Window.h"
#include "Graphics/Pixmap.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>

namespace Hub
{

using nlohmann::json;

namespace
{

WString GetFolder(const char16_t* name)
{
    return GetPath(PATH_PROGRAMDATA) + u"/Rudezev/" + name;
}

WString GetInfoFile(int id)
{
    return GetFolder(u"FileInfo/") + id + u".json";
}

WString GetPictureFile(int id)
{
    return GetFolder(u"Mods/") + id + u".jpg";
}

WString GetArchiveFile(int id)
{
    return GetFolder(u"Downloads/") + id + u".zip";
}

/// The picture that an earlier listing has kept.
std::shared_ptr<Pixmap> LoadKeptPicture(int id)
{
    const WString file = GetPictureFile(id);
    return FileType(file, 0) == 1 ? LoadPixmap(file) : nullptr;
}

/// The same, else the one on the web, which is then kept.
std::shared_ptr<Pixmap> LoadPicture(int id, const json& entry)
{
    if (const auto picture = LoadKeptPicture(id)) return picture;
    const json* screenshot = FindMember(entry, "primaryScreenshot");
    const WString address = screenshot ? ToWebAddress(ReadText(*screenshot, "url").value_or("")) : WString();
    const auto picture = LoadWebPixmap(address);
    if (picture && CreateDir(GetFolder(u"Mods"), true)) picture->Save(GetPictureFile(id));
    return picture;
}

constexpr std::pair<const char16_t*, const char*> LISTS[] = { { u"Most Recent", "updated" },
                                                              { u"Highest Rated", "popular" } };

constexpr size_t MOST_ADD_ONS = 100; // of a row, which ends far beyond the window

/// Widgets are made for scale 1. Gives the window's scale to the kids from an index on, and to theirs.
void AdoptScale(const std::shared_ptr<Widget>& parent, size_t first)
{
    struct Shape
    {
        std::shared_ptr<Widget> widget;
        iVec4 distances = widget->edgedistance;
        iVec2 size = widget->size;
    };
    const float scale = parent->GetInterface()->GetScale();
    std::vector<Shape> shapes; // all of them are noted before the first one changes
    for (size_t i = first; scale != 1 && i < parent->kids.size(); ++i) shapes.push_back({ parent->kids[i] });
    for (size_t i = 0; i < shapes.size(); ++i)
        for (const auto& kid : std::vector(shapes[i].widget->kids)) shapes.push_back({ kid });
    for (const Shape& shape : shapes) shape.widget->RestoreShape(shape.distances, shape.size, scale);
}

void Light(const DownloadsPanel::ImageBox& tile, bool light)
{
    const float text = light ? 1 : 0.75f;
    tile.overlay->SetColor(1, 1, 1, light ? 0.05f : 0);
    tile.label->SetColor(text, text, text, 1, WIDGETCOLOR_FOREGROUND);
}

}

/// An entry of the service's lists, and its picture.
struct DownloadsPanel::AddOn
{
    json entry;
    std::shared_ptr<Pixmap> picture;
};

/// A worker's function: asks for both lists. Pictures that do not arrive in time are left out.
static std::shared_ptr<DownloadsPanel::Listing> FetchLists(const String& token)
{
    const auto listing = std::make_shared<DownloadsPanel::Listing>();
    for (const auto& [heading, order] : LISTS)
    {
        const json reply = WebApiGet(String("/downloads/files?sortBy=") + order + "&sortDir=desc", token);
        const json* results = FindMember(reply, "results");
        auto& addons = listing->emplace_back();
        for (const json& entry : results && results->is_array() ? *results : json::array())
            if (addons.size() < MOST_ADD_ONS && ReadInteger(entry, "id") && ReadText(entry, "title"))
                addons.push_back({ entry, nullptr });
    }
    const uint64_t end = Millisecs() + PicturePatience;
    for (auto& addons : *listing)
        for (auto& [entry, picture] : addons)
        {
            const int id = *ReadInteger(entry, "id");
            picture = Millisecs() < end ? LoadPicture(id, entry) : LoadKeptPicture(id);
        }
    return listing;
}

WString ToPlainText(const WString& html)
{
    constexpr std::pair<const char16_t*, const char16_t*> tags[] = {
        { u"<p>", u"\n" },   { u"<br>", u"\n" },  { u"<li>", u"\n- " }, { u"<ul>", u"" },
        { u"</ul>", u"\n" }, { u"</li>", u"\n" }, { u"</p>", u"" },
    };
    WString text = html;
    for (const auto& [tag, replacement] : tags) text = text.Replace(tag, replacement);
    WString paragraphs;
    for (const WString& line : text.Split(u"\n"))
        if (const WString words = line.Trim(); !words.empty())
            paragraphs += (paragraphs.empty() ? u"" : u"\n\n") + words;
    return paragraphs;
}

void DownloadsPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent)
{
    currentindex = -1;
    page = CreatePanel(0, 0, width, height, parent);
    page->SetColor(0, 0, 0, 0);
    page->SetLayout(1, 1, 1, 1);
    CreateLabel(u"Mods", 0, 20, 200, 40, page)->SetFontScale(1.8f);
    AdoptScale(page, 0);
    page->SetHidden(true);
    Listen(EVENT_WINDOWSIZE, parent->GetInterface()->GetWindow());
}

void DownloadsPanel::RefreshList()
{
    listing = RunAside([token = GetStoredToken()] { return FetchLists(token); });
    listtimer = CreateTimer(100);
    Listen(EVENT_TIMERTICK, listtimer);
}

void DownloadsPanel::ShowList()
{
    if (!HasArrived(listing)) return;
    listtimer = nullptr;
    const auto lists = listing.get();
    const size_t first = page->kids.size();
    for (size_t i = 0; lists && i < lists->size(); ++i)
    {
        const int y = static_cast<int>(i) * 280;
        CreateLabel(LISTS[i].first, 0, y + 80, 300, 30, page)->SetFontScale(1.4f);
        int x = 0;
        for (const AddOn& addon : lists->at(i))
        {
            AddTile(addon, x, y + 120);
            x += tiles.back().panel->size.x + 10;
        }
    }
    AdoptScale(page, first);
}

void DownloadsPanel::AddTile(const AddOn& addon, int x, int y)
{
    const json& entry = addon.entry;
    const int id = *ReadInteger(entry, "id");
    if (CreateDir(GetFolder(u"FileInfo"), true)) SaveJson(entry, GetInfoFile(id));

    const auto panel = CreatePanel(x, y, 132, 211, page);
    panel->SetColor(0.2f, 0.2f, 0.2f, 0);
    lastpicture = CreatePanel(0, 0, panel->size.x, panel->size.y - 40, panel, PANEL_BORDER);
    lastpicture->SetPixmap(addon.picture, PIXMAP_COVER, TEXTUREFILTER_LINEAR);
    lastpicture->SetLayout(1, 1, 1, 1);
    lastoverlay = CreatePanel(0, 0, lastpicture->size.x, lastpicture->size.y, lastpicture);
    lastoverlay->SetColor(0, 0, 0, 0);
    const auto label = CreateLabel(*ReadText(entry, "title"), 0, panel->size.y - 43, panel->size.x - 10, 40, panel,
                                   LABEL_TRUNCATE | LABEL_MIDDLE);
    label->SetLayout(1, 0, 0, 1);
    label->SetFontBold(true);
    label->SetFontScale(1.1f);
    for (const std::shared_ptr<Widget>& part : { lastpicture, lastoverlay, std::shared_ptr<Widget>(label) })
        part->SetInteractive(false);

    ImageBox tile;
    tile.panel = panel;
    tile.overlay = lastoverlay;
    tile.label = label;
    tile.info = entry.dump();
    tile.id = id;
    tiles.push_back(tile);
    for (const EventId event : { EVENT_MOUSEENTER, EVENT_MOUSELEAVE, EVENT_MOUSEDOWN }) Listen(event, panel);
}

bool DownloadsPanel::ProcessEvent(const Event& event)
{
    if (event.id == EVENT_QUIT && download)
    {
        const std::lock_guard guard(*download->mutex);
        download->cancel = true;
    }
    if (event.id == EVENT_TIMERTICK) return event.source == listtimer ? ShowList() : PollDownload(), false;
    if (event.id == EVENT_WIDGETACTION && event.source == downloadbutton) return StartDownload(), false;
    if (event.id == EVENT_WINDOWSIZE && detailpanel) LayoutDetails();
    const bool isactive = ActiveWindow() == page->GetInterface()->GetWindow();
    const bool isforactive = event.id == EVENT_MOUSEDOWN || event.id == EVENT_MOUSEENTER;
    return event.id == EVENT_MOUSELEAVE || (isforactive && isactive) ? ProcessTileEvent(event) : true;
}

bool DownloadsPanel::ProcessTileEvent(const Event& event)
{
    const auto tile =
        std::find_if(tiles.begin(), tiles.end(), [&](const ImageBox& tile) { return tile.panel == event.source; });
    if (tile == tiles.end()) return true;
    if (event.id == EVENT_MOUSELEAVE) Light(*tile, false);
    if (event.id == EVENT_MOUSEENTER)
        for (const ImageBox& other : tiles) Light(other, &other == &*tile);
    if (event.id != EVENT_MOUSEDOWN) return false;
    currentindex = static_cast<int>(tile - tiles.begin());
    DialogBackdrop->SetColor(0, 0, 0, 0.5f);
    DialogBackdrop->SetHidden(false);
    ShowDetails();
    LoadFileInfo(tile->id);
    return false;
}

void DownloadsPanel::ShowDetails()
{
    ClearWebCache();
    if (detailpanel) return;
    Listen(EVENT_QUIT, nullptr);
    const iVec2 corner = DialogBackdrop->size / 2 - iVec2(400, 300);
    detailpanel = CreatePanel(corner.x, corner.y, 800, 600, DialogBackdrop, PANEL_BORDER);
    const auto [width, height] = std::pair(detailpanel->size.x, detailpanel->size.y);
    downloadbutton = CreateButton(u"Download", 10, height - 50, 140, 40, detailpanel, BUTTON_OK);
    uninstallbutton = CreateButton(u"Uninstall", width - 160, height - 50, 140, 40, detailpanel);
    picturepanel = CreatePanel(0, 0, 800, 300, detailpanel);
    picturepanel->SetColor(0, 0, 0, 1);
    progressbar = CreateProgressBar(0, picturepanel->size.y - 10, picturepanel->size.x, 10, picturepanel);
    progressbar->SetHidden(true);
    titlelabel = CreateLabel(u"", 10, 310, width - 20, 50, detailpanel, LABEL_TRUNCATE);
    titlelabel->SetFontScale(2);
    descriptionarea = CreateTextArea(10, 360, width - 320, height - 430, detailpanel, TEXTAREA_WORDWRAP);
    maplist = CreateComboBox(170, height - 45, 200, 30, detailpanel);

    detailpanel->SetLayout(1, 1, 1, 1);
    for (const auto& widget : { picturepanel, titlelabel }) widget->SetLayout(1, 1, 1, 0);
    for (const auto& widget : { downloadbutton, maplist }) widget->SetLayout(1, 0, 0, 1);
    uninstallbutton->SetLayout(0, 1, 0, 1);
    progressbar->SetLayout(1, 1, 0, 1);
    descriptionarea->SetLayout(1, 1, 1, 1);
    AdoptScale(detailpanel, 0);
    for (const auto& button : { downloadbutton, uninstallbutton }) Listen(EVENT_WIDGETACTION, button);
}

/// Leaves a margin around the dialog, within limits.
void DownloadsPanel::LayoutDetails()
{
    const float scale = detailpanel->GetInterface()->GetScale();
    const iVec2 area = detailpanel->GetParent()->size;
    const auto fit = [scale](int room, int margin, int least, int most)
    {
        const auto scaled = [scale](int length) { return static_cast<int>(std::lround(length * scale)); };
        return std::min(scaled(most), std::max(scaled(least), static_cast<int>(room - margin * scale)));
    };
    const iVec2 size(fit(area.x, 200, 500, 800), fit(area.y, 100, 400, 600));
    detailpanel->SetShape((area - size) / 2, size);
}

void DownloadsPanel::LoadFileInfo(int id)
{
    const json info = LoadJson(GetInfoFile(id));
    if (const auto title = ReadText(info, "title")) titlelabel->SetText(*title);
    picturepanel->SetPixmap(LoadKeptPicture(id), PIXMAP_COVER, TEXTUREFILTER_LINEAR);
    descriptionarea->SetText(ToPlainText(ReadText(info, "description").value_or("")));
    LayoutDetails();
    detailpanel->SetHidden(false);
    maplist->SetHidden(true);
    maplist->ClearItems();
    downloadbutton->SetText(IsDownloaded(id) ? u"Install" : u"Download");
    uninstallbutton->SetHidden(true);
}

bool DownloadsPanel::IsDownloaded(int id)
{
    return FileType(GetArchiveFile(id), 0) != 0;
}

bool DownloadsPanel::IsInstalled(int)
{
    return false; // there is no way to install an add-on yet
}

void DownloadsPanel::StartDownload()
{
    const ImageBox& tile = tiles[currentindex];
    if (IsDownloaded(tile.id)) return progressbar->SetHidden(true);
    const json info = ParseJson(tile.info), *files = FindMember(info, "files");
    const bool hasfile = files && files->is_array() && !files->empty();
    const WString address = hasfile ? ToWebAddress(ReadText(files->front(), "url").value_or("")) : WString();
    CreateDir(GetFolder(u"Downloads"), true);
    download = address.empty() ? nullptr : AsyncDownloadFile(address, GetArchiveFile(tile.id));
    if (!download) return Notify(u"This add-on cannot be downloaded.", u"Error", true);
    downloadingid = tile.id;
    progresstimer = CreateTimer(16);
    Listen(EVENT_TIMERTICK, progresstimer);
    progressbar->SetProgress(0);
    progressbar->SetHidden(false);
    downloadbutton->SetText(u"Downloading...");
    downloadbutton->Disable();
}

void DownloadsPanel::PollDownload()
{
    if (!download) return;
    const uint64_t size = download->GetSize();
    if (size > 0) progressbar->SetProgress(static_cast<double>(download->GetProgress()) / static_cast<double>(size));
    const int status = download->GetStatus();
    if (status == DOWNLOAD_INPROGRESS) return;
    download = nullptr;
    progresstimer = nullptr;
    downloadbutton->SetText(status == DOWNLOAD_FINISHED ? u"Install" : u"Download");
    downloadbutton->Enable();
    if (status == DOWNLOAD_FINISHED) return;
    progressbar->SetHidden(true);
    Notify(u"The add-on could not be downloaded. Please try again later.", u"Error", true);
}

}
