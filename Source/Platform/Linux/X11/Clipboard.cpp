/*
 * Offers the program's text to other programs through the X11 selection CLIPBOARD, and fetches
 * theirs. SetClipboard only keeps the text and claims the selection; the bytes travel later, when
 * HandleSelectionRequest answers a reader. A long text goes out in parts: WriteText puts the
 * reader on the outgoing list, and each deletion of the property makes HandlePartTaken write the
 * next part. In the other direction, GetClipboard blocks in ReadClipboard until the owner has
 * answered or has stopped sending.
 */
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/Utf.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/Selections.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <memory>
#include <optional>

namespace Corvane::Platform
{

namespace
{

constexpr size_t LARGEST_PART = 256 << 10; // bytes that go into one answer
constexpr size_t MOST_READERS = 16;        // at a time; one that never finishes is forgotten in the end
// With a time-out of 500 ms, an owner that keeps sending gets 5 seconds at most.
constexpr int LONGEST_WAIT = 10;           // times the time-out, for an answer in parts

/// A text that another program fetches part by part.
struct Outgoing
{
    ::Window window;
    Atom property, form;
    std::shared_ptr<const std::string> text;
    size_t sent = 0;
};

// Shared with the entries of outgoing, so a new clipboard text leaves the transfers of the old one
// intact.
std::shared_ptr<const std::string> owned; // what the clipboard holds while it is this program's
// Oldest first, with at most one entry for a pair of window and property.
std::vector<Outgoing> outgoing;

std::string ToLatin1(const std::string& text)
{
    std::string result;
    // This goes by UTF-16 units, so a character beyond U+FFFF, which takes two, becomes two
    // question marks.
    for (const char16_t unit : ToUtf16(text)) result += unit < 0x100 ? static_cast<char>(unit) : '?';
    return result;
}

// The count is in elements, not bytes. For format 32 Xlib expects an array of longs, even where a
// long has 64 bits.
void Write(const XSelectionRequestEvent& request, Atom property, Atom type, int format, const void* data, size_t count)
{
    XChangeProperty(GetConnection(), request.requestor, property, type, format, PropModeReplace,
                    static_cast<const unsigned char*>(data), static_cast<int>(count));
}

void WriteText(const XSelectionRequestEvent& request, Atom property, std::shared_ptr<const std::string> text)
{
    // TEXT leaves the encoding to the owner, so the answer has to name the one that was used.
    const Atom type = request.target == GetAtom("TEXT") ? GetAtom("UTF8_STRING") : request.target;
    if (text->size() <= LARGEST_PART)
    {
        Write(request, property, type, 8, text->data(), text->size());
        return;
    }
    // The reader's deletions drive the transfer, so they must be asked for before the property
    // appears; otherwise the first could be missed.
    XSelectInput(GetConnection(), request.requestor, PropertyChangeMask);
    const long size = static_cast<long>(text->size());
    Write(request, property, GetAtom("INCR"), 32, &size, 1);
    // A reader that asks again for the same property starts from the beginning.
    std::erase_if(outgoing, [&](const Outgoing& other)
                  { return other.window == request.requestor && other.property == property; });
    if (outgoing.size() == MOST_READERS) outgoing.erase(outgoing.begin());
    outgoing.push_back({ request.requestor, property, type, std::move(text) });
}

bool Answer(const XSelectionRequestEvent& request, Atom property)
{
    if (!owned || request.selection != GetAtom("CLIPBOARD")) return false;
    const Atom utf8[] = { GetAtom("UTF8_STRING"), GetAtom("text/plain;charset=utf-8"), GetAtom("TEXT") };
    if (request.target == GetAtom("TARGETS"))
    {
        // Each form listed here needs a branch below that answers it.
        const Atom forms[] = { GetAtom("TARGETS"), utf8[0], utf8[1], utf8[2], XA_STRING };
        Write(request, property, XA_ATOM, 32, forms, std::size(forms));
    }
    else if (std::find(std::begin(utf8), std::end(utf8), request.target) != std::end(utf8))
        WriteText(request, property, owned);
    else if (request.target == XA_STRING)
        WriteText(request, property, std::make_shared<std::string>(ToLatin1(*owned)));
    else
        return false;
    return true;
}

// Nothing when the owner has no such form, an empty text when it does not answer. One that sends in parts may take
// longer, as long as it goes on sending.
std::optional<std::string> ReadClipboard(const char* form, int timeout)
{
    bool finished = false;
    std::optional<std::string> result = "";
    const Atom transfer = RequestSelection("CLIPBOARD", form, CurrentTime,
                                           [&](const std::string* contents)
                                           {
                                               finished = true;
                                               result = contents ? std::optional(*contents) : std::nullopt;
                                           });
    size_t received = 0;
    for (int i = 0; i < LONGEST_WAIT; ++i)
    {
        if (WaitFor(timeout, [&] { return finished; })) return result;
        // A round without new bytes ends the wait, so a silent owner costs one time-out, not ten.
        if (GetReceivedSize(transfer) == received) break;
        received = GetReceivedSize(transfer);
    }
    // The callback writes to locals of this call, so the transfer must not outlive it.
    CancelTransfer(transfer);
    return result;
}

}

void SetClipboard(Text text)
{
    // Kept even without a connection, since GetClipboard then answers from here.
    owned = std::make_shared<std::string>(ToUtf8(text));
    if (!GetConnection()) return;
    XSetSelectionOwner(GetConnection(), GetAtom("CLIPBOARD"), GetMessenger(), CurrentTime);
    XFlush(GetConnection());
}

std::u16string GetClipboard(int timeout)
{
    const ::Window owner = GetConnection() ? XGetSelectionOwner(GetConnection(), GetAtom("CLIPBOARD")) : 0;
    if (!GetConnection() || (owner && owner == GetMessenger())) return owned ? ToUtf16(*owned) : std::u16string();
    if (!owner) return {};
    // Only a refusal leads on to the second form. A time-out gives an empty text, which counts as
    // an answer, so the wait is not repeated.
    if (const auto text = ReadClipboard("UTF8_STRING", timeout)) return ToUtf16(*text);
    const std::string latin1 = ReadClipboard("STRING", timeout).value_or("");
    std::u16string text;
    // Latin-1 codes equal the first 256 of Unicode. Without the cast, 0xE9 would become 0xFFE9
    // where char is signed.
    for (const char character : latin1) text += static_cast<unsigned char>(character);
    return text;
}

void HandleSelectionRequest(const XSelectionRequestEvent& event)
{
    const Atom property = event.property ? event.property : event.target; // programs from before 1994
    XEvent answer{};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = event.requestor;
    answer.xselection.selection = event.selection;
    answer.xselection.target = event.target;
    // Answer writes the data before the event goes out, because the reader looks for it on that
    // event. A property of 0 tells it that the request was refused.
    answer.xselection.property = Answer(event, property) ? property : 0;
    answer.xselection.time = event.time;
    XSendEvent(GetConnection(), event.requestor, False, NoEventMask, &answer);
}

void HandlePartTaken(const XPropertyEvent& event)
{
    const auto found = std::find_if(outgoing.begin(), outgoing.end(),
                                    [&](const Outgoing& other)
                                    { return other.window == event.window && other.property == event.atom; });
    if (found == outgoing.end()) return;
    // A text of 600 KiB goes out as 256, 256, 88 and 0 KiB. The entry stays until the empty part
    // is written, which tells the reader that the text is complete.
    const size_t size = std::min(LARGEST_PART, found->text->size() - found->sent);
    const auto part = reinterpret_cast<const unsigned char*>(found->text->data()) + found->sent;
    XChangeProperty(GetConnection(), event.window, event.atom, found->form, 8, PropModeReplace, part, int(size));
    found->sent += size;
    if (size == 0) outgoing.erase(found); // the empty part was the end
}

void HandleSelectionClear(const XSelectionClearEvent& event)
{
    // The program may have taken the clipboard back in the meantime.
    if (XGetSelectionOwner(GetConnection(), event.selection) != GetMessenger()) owned.reset();
}

}
