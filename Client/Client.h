#pragma once

#include "Core/WString.h"

#include <ctime>
#include <optional>

namespace Corvane
{
class Icon;
class Panel;
class Pixmap;
class Window;
}

/// The desktop client: it signs in to the maker's web service, installs the editor's builds and starts the editor.
///
/// One window, one object for each page, everything on the main thread. Workers get copies of what they need and hand
/// back a result; they never see a widget.
namespace Hub
{

using namespace Corvane;

class CommunityPanel;
class DownloadsPanel;
class InstallPanel;
class LearnPanel;
class LoginPanel;
class SettingsPanel;
class SidePanel;

/// The pages; they live until the program ends. Their widgets exist once they are built.
struct PageList
{
    std::shared_ptr<SidePanel> side;
    std::shared_ptr<LearnPanel> learn;
    std::shared_ptr<CommunityPanel> community;
    std::shared_ptr<SettingsPanel> settings;
    std::shared_ptr<InstallPanel> install;
    std::shared_ptr<DownloadsPanel> downloads;
    std::shared_ptr<LoginPanel> login;
};

extern const String ClientTitle;   // of the window; a second start looks for it
extern const String ClientVersion; // as the web service knows it
extern String DefaultChannel;      // the release channel that is offered first; empty when the service names none
extern uint64_t StartTime;         // of the program, in Millisecs

extern PageList Pages;
extern std::shared_ptr<Window> MainWindow;
extern std::shared_ptr<Panel> BackgroundPanel; // beside the sign-in form
extern std::shared_ptr<Panel> ContentPanel;    // its kids are the pages, in the order of the side panel's entries
extern std::shared_ptr<Panel> DialogBackdrop;  // covers the window; dialogs lie in it

/// Shows either the sign-in form, or the side panel with its pages.
void ShowSignedIn(bool signedin);

/// A data file of the client, wherever it was started from: "UI/Icons/Client/Learn.svg".
WString GetDataFile(const WString& name);
std::shared_ptr<Icon> LoadClientIcon(const WString& name); // these two tell of failures only
std::shared_ptr<Pixmap> LoadClientPixmap(const WString& name);

/// A picture that a stranger has put on the web, for workers. Empty, without a word, unless it is PNG, JPEG or GIF, has
/// no more than 4 MB and arrives in time. A very large one comes smaller.
std::shared_ptr<Pixmap> LoadWebPixmap(const WString& address);
extern int PicturePatience; // milliseconds

/// Reads a date and time, with `strptime`'s format and in the current locale. Returns the place behind what was read,
/// or null for a text that does not fit.
const char* ParseTime(const char* text, const char* format, std::tm& time);

/// Runs the client until its window is closed and gives the exit code: 0, 1 when it runs already, -1 without a display.
int RunClient();

// What RunClient does: start once, then update until there is an exit code.
std::optional<int> StartClient();
std::optional<int> UpdateClient();

}
