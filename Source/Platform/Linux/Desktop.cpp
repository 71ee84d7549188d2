/*
 * Reaches the desktop's dialogs, file manager and folders, and reads facts about the process, by
 * way of helper programs, D-Bus, the environment and /proc. ShowBox and ChooseFile each build an
 * argument list for zenity; RunDialog starts it, calls the idle function while it waits, and
 * returns the exit code and output, which they turn into an answer. ShowInFolder and
 * ShowProperties share AskFileManager, which sends a request and does not wait for the reply.
 * BufferOutput leaves a thread and a terminate handler behind that work for the rest of the
 * process.
 */
#include "Platform/Desktop.h"

#include "Platform/Canvas.h"
#include "Platform/Linux/X11/X11.h"
#include "Platform/Process.h"

#include <gio/gio.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <fstream>
#include <thread>

#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

namespace Corvane::Platform
{

namespace
{

// The longest single wait in RunDialog, so a dialog that stays open has the idle function called
// at most about 50 times a second.
constexpr int IDLE_INTERVAL = 20; // milliseconds

/// The first file that is opened would take the place of a closed standard stream, and get what is printed.
[[maybe_unused]] const bool hasstreams = []
{
    // The kernel hands out the lowest free number: with stream 1 closed, the first open gives 1,
    // which stays open, and the next gives 3 or more, which ends the loop. A failed open ends it
    // too.
    int handle;
    do handle = open("/dev/null", O_RDWR);
    while (handle >= 0 && handle <= STDERR_FILENO);
    return close(handle) == 0;
}();

struct DialogResult
{
    int code = -1; // -1 when the dialog could not be shown
    std::string output;
};

/// Runs zenity, which gives a program without a toolkit the desktop's own dialogs. With setpriv they close when this
/// thread ends, so also when the program is killed.
DialogResult RunDialog(std::vector<std::string> arguments, std::uint64_t parent, const IdleFunction& idle)
{
    const std::string program = FindProgram("zenity");
    if (program.empty()) return {};
    // The signal setting outlives the change from setpriv to zenity, so setpriv has to stand in
    // front of the program that was found.
    arguments.insert(arguments.begin(), { "setpriv", "--pdeathsig=TERM", program });
    if (parent != 0) arguments.insert(arguments.end(), { "--modal", "--attach=" + std::to_string(parent) });
    const auto child = ChildProcess::Start({ arguments, "" }, { ChildProcess::OUTPUT });
    if (!child) return {};
    // A negative result means that the dialog is still running.
    while (child->Wait(IDLE_INTERVAL) < 0)
        if (idle) idle();
    // Only one line end goes, the one zenity adds, so a file name that itself ends with one keeps
    // it.
    std::string& output = child->arrived[ChildProcess::OUTPUT];
    if (output.ends_with('\n')) output.pop_back();
    return { child->Wait(), std::move(output) };
}

/// The beginning of a text that would fit neither the screen nor an argument.
std::string Shorten(const std::string& text)
{
    size_t length = 8000; // bytes
    if (text.size() <= length) return text;
    while (length > 0 && (text[length] & 0xC0) == 0x80) --length; // inside of a character
    // The byte at length is the first to go. If byte 8000 is the third of its character, length
    // falls to 7998, where that character starts, and the result has 7998 bytes and three dots.
    return text.substr(0, length) + "...";
}

// A variable that is set but empty counts as not set.
std::string GetEnvironment(const char* name, const std::string& otherwise)
{
    const char* value = getenv(name);
    return value && *value ? value : otherwise;
}

/// A folder from the environment, else from the desktop's settings, where it stands as: XDG_DESKTOP_DIR="$HOME/Desktop"
std::string ReadUserFolder(const std::string& name, const std::string& home)
{
    if (std::string path = GetEnvironment(name.c_str(), ""); !path.empty()) return path;
    std::ifstream settings(GetEnvironment("XDG_CONFIG_HOME", home + "/.config") + "/user-dirs.dirs");
    // With the equals sign and the quote included, neither a longer name nor a commented line
    // matches.
    const std::string start = name + "=\"", variable = "$HOME";
    for (std::string line; std::getline(settings, line);)
    {
        if (!line.starts_with(start)) continue;
        // In the line above, start takes 17 characters and the last quote stands at 30, which
        // leaves 13 for $HOME/Desktop. Without a closing quote the difference wraps around to the
        // largest number, and the rest of the line is taken.
        std::string path = line.substr(start.size(), line.rfind('"') - start.size());
        if (path.starts_with(variable)) path.replace(0, variable.size(), home);
        return path;
    }
    return {};
}

// Owns what glib hands out; each use brings the function that frees it, which is not called for
// null.
template<class T>
using Glib = std::unique_ptr<T, void (*)(T*)>;

/// Whether the session bus knows a service, running or not.
bool HasService(GDBusConnection* bus, const char* name)
{
    // The bus gets 1000 milliseconds to answer; an error or a timeout gives null and counts as an
    // unknown service.
    const auto names = g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "ListActivatableNames", nullptr,
        G_VARIANT_TYPE("(as)"), G_DBUS_CALL_FLAGS_NONE, 1000, nullptr, nullptr);
    if (!names) return false;
    gchar** list = nullptr;
    // This format makes a copy of the list, which has to be freed apart from the variant it came
    // from.
    g_variant_get(names, "(^as)", &list);
    const bool known = g_strv_contains(list, name);
    g_strfreev(list);
    g_variant_unref(names);
    return known;
}

/// Calls one of the file manager's operations for a list of files.
bool AskFileManager(const char* operation, const std::string& path)
{
    constexpr char service[] = "org.freedesktop.FileManager1";
    if (!getenv("DBUS_SESSION_BUS_ADDRESS")) return false; // glib would start a bus of its own
    const Glib<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr),
                                    [](GDBusConnection* connection) { g_object_unref(connection); });
    // Asked beforehand because the call below ignores its reply, so a missing file manager would
    // go unnoticed.
    if (!bus || !HasService(bus.get(), service)) return false;
    // Needs an absolute path; a relative one gives null, and the caller gets false.
    const Glib<gchar> address(g_filename_to_uri(path.c_str(), nullptr, nullptr), [](gchar* text) { g_free(text); });
    if (!address) return false;
    const char* const addresses[] = { address.get(), nullptr };
    // A file manager may take seconds to start: nobody waits for its answer.
    g_dbus_connection_call(bus.get(), service, "/org/freedesktop/FileManager1", service, operation,
                           g_variant_new("(^ass)", addresses, ""), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                           nullptr, nullptr);
    // The call above only queues the message. True means that it has been sent, not that the file
    // manager has shown anything.
    return g_dbus_connection_flush_sync(bus.get(), nullptr, nullptr);
}

}

BoxAnswer ShowBox(const Box& box, const IdleFunction& idle)
{
    if (!HasFonts()) return BoxAnswer::NONE; // it would be empty
    std::vector<std::string> arguments{ box.kind == BoxKind::INFO      ? "--info"
                                        : box.kind == BoxKind::WARNING ? "--warning"
                                                                       : "--question",
                                        "--title=" + Shorten(box.title), "--text=" + Shorten(box.text), "--no-markup" };
    if (box.kind == BoxKind::QUESTION) arguments.insert(arguments.end(), { "--ok-label=OK", "--cancel-label=Cancel" });
    if (box.kind == BoxKind::DECISION)
        arguments.insert(arguments.end(), { "--ok-label=Yes", "--cancel-label=Cancel", "--extra-button=No" });
    if (box.warning) arguments.emplace_back("--icon-name=dialog-warning");
    // The later title replaces the earlier one, so the text can be read in the title bar.
    if (HasFewColors(GetConnection())) // the box stays black there, but for its title bar
        arguments.insert(arguments.end(), { "--title=" + Shorten(box.title + ": " + box.text), "--width=600" });

    const DialogResult result = RunDialog(std::move(arguments), box.parent, idle);
    if (result.code == 0) return BoxAnswer::YES;
    // Zenity ends with 1 for Cancel, for a closed window and for the extra button, but prints the
    // label of the last: the word compared here must match the one in the arguments.
    if (result.code == 1) return result.output == "No" ? BoxAnswer::NO : BoxAnswer::CANCEL;
    return BoxAnswer::NONE;
}

std::optional<std::string> ChooseFile(const FileChooser& chooser, const IdleFunction& idle)
{
    std::vector<std::string> arguments{ "--file-selection", "--title=" + chooser.title };
    if (!chooser.path.empty()) arguments.push_back("--filename=" + chooser.path);
    if (chooser.purpose == FileChooser::FOLDER) arguments.emplace_back("--directory");
    if (chooser.purpose == FileChooser::SAVE) arguments.insert(arguments.end(), { "--save", "--confirm-overwrite" });
    for (const FileFilter& filter : chooser.filters)
    {
        // A filter looks like this: Images | *.png *.jpg
        std::string argument = "--file-filter=" + filter.name + " |";
        for (const std::string& pattern : filter.patterns) argument += " " + pattern;
        arguments.push_back(std::move(argument));
    }
    DialogResult result = RunDialog(std::move(arguments), chooser.parent, idle);
    // A cancelled dialog and one that could not be shown look the same to the caller.
    if (result.code != 0 || result.output.empty()) return std::nullopt;
    return std::move(result.output);
}

bool OpenWithDesktop(const std::string& pathoraddress)
{
    return StartProgram({ { "xdg-open", pathoraddress }, "" });
}

bool ShowInFolder(const std::string& path)
{
    return AskFileManager("ShowItems", path);
}

bool ShowProperties(const std::string& path)
{
    return AskFileManager("ShowItemProperties", path);
}

std::string GetUserFolder(UserFolder kind)
{
    const std::string home = GetEnvironment("HOME", "/tmp");
    // Returns early, as this folder has no entry in the settings that ReadUserFolder searches.
    if (kind == UserFolder::DATA) return GetEnvironment("XDG_DATA_HOME", home + "/.local/share");
    const bool desktop = kind == UserFolder::DESKTOP;
    const std::string chosen = ReadUserFolder(desktop ? "XDG_DESKTOP_DIR" : "XDG_DOCUMENTS_DIR", home);
    return chosen.empty() ? home + (desktop ? "/Desktop" : "/Documents") : chosen;
}

std::string GetProgramPath()
{
    std::error_code error;
    // With an error code given, a failure yields an empty path instead of an exception.
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

bool BufferOutput()
{
    // Static because stdout goes on using it after the return.
    static char buffer[16 * 1024];
    // A terminal keeps its usual buffering, so lines show up there at once. The C library wants
    // setvbuf called before anything else is done with the stream.
    if (isatty(STDOUT_FILENO) || setvbuf(stdout, buffer, _IOFBF, sizeof buffer) != 0) return false;
    // Ending by std::terminate does not flush the stream, so up to half a second of output would
    // be lost. The earlier handler is kept static, where a lambda without captures can reach it.
    static const std::terminate_handler terminate = std::set_terminate(
        []
        {
            fflush(stdout);
            terminate();
        });
    const auto flush = []
    {
        while (true)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            fflush(stdout);
        }
    };
    std::thread(flush).detach();
    return true;
}

std::uint64_t GetMemoryUsage()
{
    std::ifstream pages("/proc/self/statm");
    std::uint64_t all = 0, resident = 0;
    pages >> all >> resident;
    // The kernel counts in pages: 2560 resident pages of 4096 bytes are 10485760 bytes. If the
    // file cannot be read, both numbers stay 0 and so does the result.
    return resident * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

bool HasNetwork()
{
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return false;
    bool up = false;
    // One interface that is up and running is enough. Loopback is part of the mask but not of the
    // wanted value, so that interface never matches.
    for (const ifaddrs* one = interfaces; one; one = one->ifa_next)
        up |= (one->ifa_flags & (IFF_UP | IFF_RUNNING | IFF_LOOPBACK)) == (IFF_UP | IFF_RUNNING);
    freeifaddrs(interfaces);
    return up;
}

}
