/*
 * Receives files that are dragged from other programs, by the XDND protocol. The source sends
 * client messages in the order enter, position and then drop or leave; HandleDragMessage keeps
 * what it learns from them in drag. Positions are answered at once, while a drop first fetches the
 * list of files through a selection. ReceiveDrop then posts the files to the window and tells the
 * source how it ended.
 */
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/Utf.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"
#include "Platform/Linux/X11/Selections.h"

#include <algorithm>
#include <charconv>

namespace Corvane::Platform
{

namespace
{

constexpr char FILE_LIST[] = "text/uri-list";

// One drag at a time: each XdndEnter overwrites it, and a drop or leave resets it.
struct
{
    ::Window source = 0; // 0 while nothing is dragged over a window of the program
    bool files = false;
    Point position; // on the desktop
} drag;

bool OffersFiles(const XClientMessageEvent& event)
{
    const bool more = event.data.l[1] & 1; // than three forms
    // The message itself has room for three forms, in elements 2 to 4. A longer list lies in a
    // property of the source window.
    std::vector<long> forms(event.data.l + 2, event.data.l + 5);
    if (more) forms = ReadNumbers(event.data.l[0], "XdndTypeList");
    return std::find(forms.begin(), forms.end(), static_cast<long>(GetAtom(FILE_LIST))) != forms.end();
}

void AnswerPosition(const XClientMessageEvent& event)
{
    const auto place = static_cast<unsigned long>(event.data.l[2]);
    // The upper 16 bits hold x and the lower ones y. They are signed, as a desktop can reach left
    // of or above its origin: 0x0064FFF6 is x 100, y -10.
    drag.position = { static_cast<std::int16_t>(place >> 16), static_cast<std::int16_t>(place) };
    const NativeWindow* const window = FindNative(event.window);
    const bool welcome = drag.files && window && window->enabled;
    const long action = welcome ? static_cast<long>(GetAtom("XdndActionCopy")) : 0;
    SendClientMessage(drag.source, drag.source, "XdndStatus", { long(event.window), welcome, 0, 0, action });
}

std::string DecodeAddress(std::string_view address)
{
    std::string result;
    for (size_t i = 0; i < address.size(); ++i)
    {
        unsigned char byte = 0;
        const char* const digits = address.data() + i + 1;
        // Both digits must be there and valid, or the percent sign stays as it is. The result is
        // bytes, not characters: %C3%A9 gives two, which ToUtf16 later joins into one letter.
        const bool coded = address[i] == '%' && i + 2 < address.size() &&
                           std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2;
        result += coded ? static_cast<char>(byte) : address[i];
        if (coded) i += 2;
    }
    return result;
}

// One address in each line; those that are no files of this machine are left out.
std::vector<std::u16string> ReadFileList(std::string_view list)
{
    constexpr std::string_view scheme = "file://";
    std::vector<std::u16string> files;
    while (!list.empty())
    {
        const size_t end = std::min(list.find_first_of("\r\n"), list.size());
        const std::string_view line = list.substr(0, end);
        // Takes off one line break character. Of a CR LF pair the second leaves an empty line,
        // which the scheme test skips.
        list.remove_prefix(std::min(end + 1, list.size()));
        if (!line.starts_with(scheme)) continue;
        const size_t path = line.find('/', scheme.size()); // behind the machine's name
        if (path != line.npos) files.push_back(ToUtf16(DecodeAddress(line.substr(path))));
    }
    return files;
}

void ReceiveDrop(const XClientMessageEvent& event)
{
    // The values are copied because the list may arrive after HandleDragMessage has reset drag, or
    // when another drag has begun.
    const auto finish = [source = drag.source, window = event.window, position = drag.position](const std::string* list)
    {
        const auto files = list ? ReadFileList(*list) : std::vector<std::u16string>();
        // The window may have been closed while the list was on its way.
        if (!files.empty() && FindNative(window))
            Post({ .type = MessageType::DROP_FILES,
                   .window = window,
                   .position = ToClient(window, position),
                   .files = files });
        const long action = files.empty() ? 0 : static_cast<long>(GetAtom("XdndActionCopy"));
        SendClientMessage(source, source, "XdndFinished", { long(window), !files.empty(), action });
    };
    if (drag.files)
        RequestSelection("XdndSelection", FILE_LIST, event.data.l[2], finish);
    else
        finish(nullptr);
}

}

bool HandleDragMessage(const XClientMessageEvent& event)
{
    if (event.message_type == GetAtom("XdndEnter"))
        drag = { static_cast<::Window>(event.data.l[0]), OffersFiles(event), {} };
    else if (event.message_type == GetAtom("XdndPosition"))
        AnswerPosition(event);
    else if (event.message_type == GetAtom("XdndDrop"))
    {
        // Must come before the reset, as it reads the source, position and form from drag.
        ReceiveDrop(event);
        drag = {};
    }
    else if (event.message_type == GetAtom("XdndLeave"))
        drag = {};
    else
        return false;
    return true;
}

}
