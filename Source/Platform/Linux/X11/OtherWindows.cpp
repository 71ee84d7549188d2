#include "Platform/Linux/Utf.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xutil.h>
#include <X11/extensions/XRes.h>

#include <algorithm>
#include <filesystem>

namespace Corvane::Platform
{

namespace
{

constexpr int DEEPEST_CLIENT = 4; // below the root window: window managers put up to three frames around a window

std::string ReadTitle(::Window window)
{
    const std::string title = ReadText(window, "_NET_WM_NAME");
    if (!title.empty()) return title;
    XTextProperty property{};
    char** lines = nullptr;
    int count = 0;
    std::string old;
    if (XGetWMName(GetConnection(), window, &property) &&
        Xutf8TextPropertyToTextList(GetConnection(), &property, &lines, &count) >= Success && count > 0)
        old = lines[0];
    if (lines) XFreeStringList(lines);
    if (property.value) XFree(property.value);
    return old;
}

bool IsMinimized(::Window window)
{
    const std::vector<long> state = ReadNumbers(window, "WM_STATE");
    return !state.empty() && state[0] == IconicState;
}

std::vector<::Window> GetChildren(::Window window)
{
    ::Window root, parent, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(GetConnection(), window, &root, &parent, &children, &count) || !children) return {};
    const std::vector<::Window> result(std::make_reverse_iterator(children + count),
                                       std::make_reverse_iterator(children));
    XFree(children);
    return result;
}

// Some frames bear the title of the window in them: the innermost one counts.
void Collect(::Window window, const std::string& title, int depth, std::vector<Id>& found)
{
    for (const ::Window child : GetChildren(window))
    {
        const size_t before = found.size();
        if (depth < DEEPEST_CLIENT) Collect(child, title, depth + 1, found);
        if (found.size() == before && ReadTitle(child) == title) found.push_back(child);
    }
}

}

std::vector<Id> FindWindows(Text title)
{
    std::vector<Id> found;
    if (GetConnection() && !title.empty()) Collect(GetRoot(), ToUtf8(title), 1, found);
    return found;
}

bool IsVisible(Id window)
{
    XWindowAttributes attributes;
    return GetConnection() && XGetWindowAttributes(GetConnection(), window, &attributes) &&
           (attributes.map_state == IsViewable || IsMinimized(window));
}

void Raise(Id window)
{
    constexpr long user = 2; // asks for it, so that the window manager does not refuse
    if (!GetConnection()) return;
    if (IsMinimized(window)) XMapWindow(GetConnection(), window);
    XRaiseWindow(GetConnection(), window);
    if (ManagerKnows("_NET_ACTIVE_WINDOW"))
        SendClientMessage(GetRoot(), window, "_NET_ACTIVE_WINDOW", { user, CurrentTime, 0 });
    else
        XSetInputFocus(GetConnection(), window, RevertToPointerRoot, CurrentTime);
    XSync(GetConnection(), False); // the caller may end the program now
}

std::string GetProgramOf(Id window)
{
    // The server knows the process; what a window says of itself could be anything.
    if (!GetConnection()) return {};
    XResClientIdSpec wanted{ window, XRES_CLIENT_ID_PID_MASK };
    long count = 0;
    XResClientIdValue* ids = nullptr;
    if (XResQueryClientIds(GetConnection(), 1, &wanted, &count, &ids) != Success) return {};
    pid_t process = -1;
    for (long i = 0; i < count && process <= 0; ++i) process = XResGetClientPid(&ids[i]);
    XResClientIdsDestroy(count, ids);
    if (process <= 0) return {};
    std::error_code error;
    return std::filesystem::read_symlink("/proc/" + std::to_string(process) + "/exe", error).string();
}

}
