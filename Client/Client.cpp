/*
 * Runs the client from start to exit code. RunClient calls StartClient once and then UpdateClient
 * again and again, until one of them gives a number; an empty optional means to go on. The start
 * asks the service about this version, yields to a client that is already running, creates the
 * pages, loads settings and user data, and only then builds the window around the pages. Each
 * update collects answers that have arrived meanwhile and handles at most one event. The loaders
 * for icons and pictures serve the pages, and those for web pictures limit time, bytes and pixels.
 */
#include "Client/Client.h"

#include "Client/DesktopHelpers.h"
#include "Client/DownloadsPanel.h"
#include "Client/InstallPanel.h"
#include "Client/JsonMember.h"
#include "Client/LinkPage.h"
#include "Client/LoginPanel.h"
#include "Client/PictureSize.h"
#include "Client/RunAside.h"
#include "Client/Session.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Core/GameEngine.h"
#include "Files/Dialogs.h"
#include "Files/Download.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Window.h"
#include "Platform/WindowSystem.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>

namespace Hub
{

using nlohmann::json;

const String ClientTitle = "Taldric Client";
const String ClientVersion = "25";
// Empty until the service's answer names one.
String DefaultChannel;
uint64_t StartTime = Millisecs();
// Milliseconds for one download.
int PicturePatience = 10000;

PageList Pages;
std::shared_ptr<Window> MainWindow;
std::shared_ptr<Panel> BackgroundPanel;
std::shared_ptr<Panel> ContentPanel;
std::shared_ptr<Panel> DialogBackdrop;

namespace
{

constexpr uint64_t LARGEST_PICTURE = 4 << 20; // bytes of its file

const Vec4 DARK(0.12f, 0.12f, 0.12f, 1);

std::shared_ptr<Interface> root; // the window holds it weakly

std::future<json> appinfo; // what the service tells of itself, while that is on its way

/// Takes the service's answer once it has come: the default channel, and whether this client is still supported.
bool IsVersionSupported(int patience)
{
    // Doubt counts in favour of the client: a late answer, or one without the expected members,
    // lets it run. Only a list that lacks this version stops it.
    if (!HasArrived(appinfo, patience)) return true;
    // The second variable points into the first, so the reply has to live as long as it is used.
    // Taking the answer empties the future.
    const json reply = appinfo.get(), *info = FindMember(reply, "appInfo");
    if (!info) return true;
    if (const auto channel = ReadText(*info, "defaultChannel")) DefaultChannel = *channel;
    const json* versions = FindMember(*info, "clientVersions");
    if (!versions || !versions->is_array()) return true;
    // Compares as JSON text: the list must hold "25", as a number 25 would not be equal.
    return std::find(versions->begin(), versions->end(), json(std::string(ClientVersion))) != versions->end();
}

/// The exit code for a client that is too old.
std::optional<int> CheckVersion(int patience = 0)
{
    if (IsVersionSupported(patience)) return std::nullopt;
    Notify(u"This client version is no longer supported. Please download a newer version.", ClientTitle, true);
    return 0;
}

/// A file manager that shows the client's folder has its title too.
bool IsOfOtherProgram(Platform::Id window)
{
    const WString program = Platform::GetProgramOf(window);
    // A window whose program is unknown is taken for the client's own.
    return !program.empty() && !StripDir(program).StartsWith(StripDir(AppPath())); // an updated one is "... (deleted)"
}

bool RaiseRunningClient()
{
    auto windows = Platform::FindWindows(WString(ClientTitle));
    std::erase_if(windows, IsOfOtherProgram);
    if (!windows.empty()) Platform::Raise(windows.front());
    return !windows.empty();
}

void CreatePages()
{
    // Creates the objects without their widgets. StartClient loads settings and user data next,
    // while there is no window yet; the login page follows in BuildPages.
    Pages.side = std::make_shared<SidePanel>();
    Pages.learn = std::make_shared<LearnPanel>();
    Pages.community = std::make_shared<CommunityPanel>();
    Pages.settings = std::make_shared<SettingsPanel>();
    Pages.install = std::make_shared<InstallPanel>();
    Pages.downloads = std::make_shared<DownloadsPanel>();
}

std::shared_ptr<Panel> AddPanel(int x, const Vec4& color)
{
    // Reaches from x to the right edge over the full height. The root must exist by now.
    const auto panel = CreatePanel(x, 0, root->GetSize().x - x, root->GetSize().y, root->background);
    panel->SetLayout(1, 1, 1, 1);
    panel->SetColor(color);
    return panel;
}

/// In the order in which they lie on each other.
void BuildPages()
{
    const auto& background = root->background;
    Pages.login = std::make_shared<LoginPanel>();
    Pages.login->BuildUI(0, 0, 300, background->size.y, background);
    BackgroundPanel = AddPanel(300, Vec4(0, 0, 0, 1));
    BackgroundPanel->SetPixmap(LoadClientPixmap(u"UI/background.dds"), PIXMAP_COVER, TEXTUREFILTER_LINEAR);
    Pages.side->BuildUI(0, 0, 240, background->size.y, background);

    ContentPanel = AddPanel(260, DARK);
    ContentPanel->SetHidden(true);
    const iVec2 size = ContentPanel->ClientSize();
    // Builds a page and its entry in one go, so that the entries follow the order of the calls
    // below.
    const auto add = [&](const WString& caption, const auto& page)
    {
        page->BuildUI(0, 0, size.x, size.y, ContentPanel);
        Pages.side->AddEntry(caption);
    };
    add(u"Updates", Pages.install);
    add(u"Community", Pages.community);
    add(u"Learn", Pages.learn);
    add(u"Settings", Pages.settings);
}

constexpr iVec2 WINDOW_SIZE(960, 600); // at scale 1, for which everything was made

/// No larger than the screen, or the window's edges would be out of reach.
iVec2 GetWindowSize(const iVec4& area, float scale, float share = 1)
{
    // Cuts to whole pixels twice: at scale 1.5 and share 0.75, 960 becomes 1440 and then 1080.
    const auto scaled = [&](int length) { return static_cast<int>(static_cast<int>(length * scale) * share); };
    return iVec2(std::min(scaled(WINDOW_SIZE.x), area.z), std::min(scaled(WINDOW_SIZE.y), area.w));
}

/// In a smaller window, texts and buttons would be cut off.
iVec2 GetSmallestSize(const iVec4& area, float scale)
{
    // At scale 1 the full 960 by 600 is the minimum. At 1.5 the window may shrink from 1440 by 900
    // to 1080 by 675.
    return GetWindowSize(area, scale, scale == 1 ? 1 : 0.75f);
}

void FitWindow(const std::shared_ptr<Display>& display)
{
    const float scale = display->GetScale();
    const iVec4 area = display->ClientArea();
    const iVec2 size = GetWindowSize(area, scale);
    root->SetScale(scale);
    // Centres it in the usable area: on 1920 by 1080 at scale 1 the corner is 480, 240 from the
    // area's own.
    MainWindow->SetShape(iVec2(area.x, area.y) + (iVec2(area.z, area.w) - size) / 2, size);
    MainWindow->SetMinSize(GetSmallestSize(area, scale));
    EmitEvent(EVENT_WINDOWSIZE, MainWindow); // the pages' own layouts depend on the scale; the size may have stayed
}

bool OnDisplayScaleChanged(const Event& event, std::shared_ptr<Object> extra)
{
    // The event carries per cent: 150 stands for 1.5.
    const float scale = static_cast<float>(event.data) * 0.01f;
    const iVec4 area = MainWindow->display->ClientArea();
    const iVec2 smallest = GetSmallestSize(area, scale);
    // A clamp needs its lower bound to be no larger than the upper. GetWindowSize sees to that, as
    // it never exceeds the area.
    const iVec2 size(std::clamp(event.size.x, smallest.x, area.z), std::clamp(event.size.y, smallest.y, area.w));
    std::static_pointer_cast<Interface>(extra)->SetScale(scale);
    // Keeps the whole window on the screen. The size has to be settled first, or the upper bounds
    // could fall below the lower ones.
    const iVec2 corner(std::clamp(event.position.x, area.x, area.x + area.z - size.x),
                       std::clamp(event.position.y, area.y, area.y + area.w - size.y));
    MainWindow->SetMinSize(smallest);
    // A maximized or minimized window keeps its shape and gets only the new scale and minimum.
    if (!MainWindow->Maximized() && !MainWindow->Minimized()) MainWindow->SetShape(corner, size);
    EmitEvent(EVENT_WINDOWSIZE, MainWindow); // as in `FitWindow`
    return true;
}

bool OpenMainWindow(const std::shared_ptr<Display>& display)
{
    // Hidden until everything is built and fitted, so that nobody watches it being put together.
    MainWindow = CreateWindow(ClientTitle, 0, 0, WINDOW_SIZE.x, WINDOW_SIZE.y, display,
                              WINDOW_CENTER | WINDOW_HIDDEN | WINDOW_RESIZABLE | WINDOW_TITLEBAR);
    if (!MainWindow) return false;
    SetDarkTitleBar(MainWindow);
    root = CreateInterface(MainWindow);
    root->SetColor(DARK, WIDGETCOLOR_BACKGROUND);
    BuildPages();
    // Ends with a size event for the pages' layouts, so it comes after they are built.
    FitWindow(display);
    ListenEvent(EVENT_WINDOWDPICHANGED, MainWindow, OnDisplayScaleChanged, root);
    // Whoever has a stored token is signed in without being asked.
    if (!GetStoredToken().empty() && IsSiteOnline()) Pages.login->Login();
    // Added after all pages and so lies above them. It is fully transparent; a click on it hides
    // it again in UpdateClient.
    DialogBackdrop = AddPanel(0, Vec4(0, 0, 0, 0));
    DialogBackdrop->SetHidden(true);
    MainWindow->SetHidden(false);
    MainWindow->Activate();
    // The form may be hidden by now, if the login has already gone through. Otherwise typing can
    // begin at once.
    if (!Pages.login->form->GetHidden()) Pages.login->emailfield->Activate();
    return true;
}

}

WString GetDataFile(const WString& name)
{
    return AppDir() + u"/" + name;
}

// Shared by icons and pixmaps. The loader is told to be quiet, as the message here names the full
// path.
template<class T>
static std::shared_ptr<T> LoadPicture(const WString& name, std::shared_ptr<T> (*load)(const WString& path, int flags))
{
    const auto picture = load(GetDataFile(name), LOAD_QUIET);
    if (!picture) Print(u"Error: Failed to load \"" + GetDataFile(name) + u"\"");
    return picture;
}

std::shared_ptr<Icon> LoadClientIcon(const WString& name)
{
    return LoadPicture<Icon>(name, LoadIcon);
}

std::shared_ptr<Pixmap> LoadClientPixmap(const WString& name)
{
    return LoadPicture<Pixmap>(name, LoadPixmap);
}

/// Brings a picture into the web cache, where `ReadFile` finds it. Its host decides how long that takes: within limits.
static bool FetchPicture(const WString& address)
{
    struct Limit : public Object
    {
        // Set when the object is made, just before the download, so the deadline holds for the
        // whole transfer and not for each piece.
        uint64_t time = Millisecs() + PicturePatience;
    };
    // Asked during the download with the bytes received so far; it goes on while both limits hold.
    const auto isinlimits = [](uint64_t received, std::shared_ptr<Object> extra)
    { return received <= LARGEST_PICTURE && Millisecs() < std::static_pointer_cast<Limit>(extra)->time; };
    const std::string path = Core::GetWebCachePath(address);
    // A file that is already in the cache is used as it is. Otherwise its folder has to be made
    // before the download can write there.
    return FileType(address, 0) == 1 ||
           (CreateDir(ExtractDir(path), true) && DownloadFile(address, path, isinlimits, std::make_shared<Limit>()));
}

/// A small file may hold a huge picture, and drawing that would hold the window.
static std::shared_ptr<Pixmap> Shrink(const std::shared_ptr<Pixmap>& pixmap)
{
    constexpr double MOST_PIXELS = 2048 * 2048;
    // The root, because the factor applies to both sides: 8192 by 4096 is eight times too much, so
    // each side shrinks by 0.354 to 2896 by 1448. Dividing in turn keeps the product of the sides
    // out of int.
    const double factor = std::sqrt(MOST_PIXELS / pixmap->size.x / pixmap->size.y);
    // A very long and thin picture would otherwise lose its short side to rounding.
    const auto fit = [factor](int length) { return std::max(1, static_cast<int>(length * factor)); };
    return factor >= 1 ? pixmap : pixmap->Resize(fit(pixmap->size.x), fit(pixmap->size.y));
}

std::shared_ptr<Pixmap> LoadWebPixmap(const WString& address)
{
    constexpr uint64_t MOST_DECODED = 8192 * 4096; // pixels; whatever loads them takes up to eight bytes for each
    const auto file = !address.empty() && FetchPicture(address) ? ReadFile(address) : nullptr;
    if (!file) return nullptr;
    // Enough to find the dimensions without decoding. Reading moves the position, so it goes back
    // to the start for the loader.
    std::string bytes(std::min(file->GetSize(), LARGEST_PICTURE), '\0');
    file->Read(bytes.data(), bytes.size());
    file->Seek(0);
    // Known before anything is decoded, and 0 is refused as well. The limit is 33554432 pixels,
    // which at eight bytes each are 256 MiB.
    const uint64_t pixels = CountPixels(bytes);
    const auto pixmap = std::make_shared<Pixmap>();
    if (pixels > 0 && pixels <= MOST_DECODED && pixmap->Load(file, LOAD_QUIET)) return Shrink(pixmap);
    DeleteFile(Core::GetWebCachePath(address)); // the host may give the picture next time
    return nullptr;
}

void ShowSignedIn(bool signedin)
{
    // Two pairs that take turns: the login form with its background, and the side bar with the
    // content.
    Pages.login->form->SetHidden(signedin);
    BackgroundPanel->SetHidden(signedin);
    Pages.side->container->SetHidden(!signedin);
    ContentPanel->SetHidden(!signedin);
}

std::optional<int> StartClient()
{
    GameEngine::Get(); // its main thread is the one that asks first: no worker may
    // Starts without an answer. When the site is not online it stays that way, and the version
    // counts as supported.
    appinfo = {};
    if (IsSiteOnline()) appinfo = RunAside([] { return FetchJson(GetSiteAddress("/appdata/taldric/appinfo.json")); });
    // Waits for the answer only this long. If it comes later, UpdateClient still acts on it.
    if (const auto code = CheckVersion(ReplyPatience)) return code;
    // Comes before the pages and settings, so that a second client ends without touching them.
    if (RaiseRunningClient()) return 1;
    CreatePages();
    if (!LoadClientSettings()) Print("Error: Failed to load settings.");
    if (!LoadUserData()) Print("Error: Failed to load user data.");
    const auto displays = GetDisplays();
    if (displays.empty())
    {
        Print("Error: There is no display to open the window on.");
        return -1;
    }
    if (!InitWebApi(GetSite() + "/community/", GetClientId())) Notify(u"CURL failed to initialze.", u"Error", true);
    // An empty result is the success here: it lets RunClient go on to the updates.
    return OpenMainWindow(displays.front()) ? std::nullopt : std::optional(-1);
}

std::optional<int> UpdateClient()
{
    // Does not wait. These three run in every round, also when there is no event, so that answers
    // are picked up soon after they arrive.
    if (const auto code = CheckVersion()) return code;
    CollectSessionCheck();
    Pages.install->CollectChannels();
    if (!PeekEvent())
    {
        Platform::Pump(true); // sleeps; the spinner's timer wakes it ten times a second at least
        return std::nullopt;
    }
    const Event event = WaitEvent();
    // Closing becomes a quit event, so that every way out passes through the hiding and saving
    // below.
    if (event.id == EVENT_WINDOWCLOSE && event.source == MainWindow) EmitEvent(EVENT_QUIT);
    if (event.id == EVENT_MOUSEDOWN && event.source == DialogBackdrop) DialogBackdrop->SetHidden(true);
    if (event.id == EVENT_WIDGETACTION && event.source == Pages.settings->signoutbutton &&
        Confirm(u"Sign out of your account?", u"Sign out"))
        Logout();
    if (event.id != EVENT_QUIT) return std::nullopt;
    // Hidden first, so that the window is gone at once while the settings are being saved.
    MainWindow->SetHidden(true);
    SaveClientSettings();
    return 0;
}

const char* ParseTime(const char* text, const char* format, std::tm& time)
{
    // Gives the place after the last character that was read, or null when the text does not fit
    // the format.
    return strptime(text, format, &time);
}

int RunClient()
{
    std::optional<int> code = StartClient();
    while (!code) code = UpdateClient();
    return *code;
}

}
