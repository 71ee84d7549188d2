/*
 * Shows message boxes, questions and file choosers and waits for the answer. Ask and Choose lead
 * to the platform, and both look at the calling thread first. Only the thread that set the hook
 * gets a parent window, the hook as idle function and a count of its open boxes; other threads get
 * a box without these.
 */
#include "Files/Dialogs.h"

#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Platform/Desktop.h"
#include "Platform/WindowSystem.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <thread>

namespace Corvane
{

namespace
{

using Platform::Box;
using Platform::BoxAnswer;
using Platform::BoxKind;
using Platform::FileChooser;
using Platform::FileFilter;

std::atomic<void (*)()> hook = nullptr;
std::atomic<std::thread::id> windowthread;

/// Boxes of other threads leave the windows alone.
bool OwnsWindows()
{
    return hook && windowthread.load() == std::this_thread::get_id();
}

int openboxes = 0; // on the windows' thread

/// Counts a box while it is open.
class OpenBox
{
public:
    OpenBox() { openboxes += counted; }
    OpenBox(const OpenBox&) = delete;
    ~OpenBox() { openboxes -= counted; }

private:
    // Decided once, so the destructor takes away just what the constructor added, even if the hook
    // changes meanwhile.
    const bool counted = OwnsWindows();
};

Platform::IdleFunction GetIdleFunction()
{
    return OwnsWindows() ? Platform::IdleFunction(hook.load()) : nullptr;
}

uint64_t GetParent()
{
    return OwnsWindows() ? Platform::GetFocus() : 0;
}

BoxAnswer Ask(BoxKind kind, const WString& text, const WString& title, bool warning)
{
    const OpenBox box;
    return Platform::ShowBox({ kind, warning, title.ToUtf8(), text.ToUtf8(), GetParent() }, GetIdleFunction());
}

WString Choose(FileChooser chooser)
{
    const OpenBox box;
    chooser.parent = GetParent();
    return Platform::ChooseFile(chooser, GetIdleFunction()).value_or(std::string());
}

/// "Images:png,*.jpg;All Files:*" with the wanted group in front: the dialog selects the first.
std::vector<FileFilter> ParseFilter(const WString& text, int wanted)
{
    std::vector<FileFilter> filters;
    for (const String& group : text.ToUtf8().Split(";"))
    {
        const size_t colon = group.find(':');
        // Groups without a colon or without patterns drop out, and the wanted index counts only
        // those that remain.
        if (colon == String::npos) continue;
        FileFilter filter{ String(group.substr(0, colon)).Trim(), {} };
        for (const String& piece : String(group.substr(colon + 1)).Split(","))
        {
            const String pattern = piece.Trim();
            if (pattern.empty()) continue;
            // A bare "png" becomes "*.png", while "*.jpg", "*" and anything with a dot stay as
            // they are.
            const bool extension = pattern.find_first_of("*?.") == String::npos;
            filter.patterns.push_back(extension ? "*." + pattern : pattern);
        }
        if (!filter.patterns.empty()) filters.push_back(std::move(filter));
    }
    // The others keep their order: with A, B, C and index 2 the list becomes C, A, B. An index
    // outside the list changes nothing.
    if (wanted > 0 && wanted < static_cast<int>(filters.size()))
        std::rotate(filters.begin(), filters.begin() + wanted, filters.begin() + wanted + 1);
    return filters;
}

/// Asks about a file that differs in its letters' case only: the dialog has not, and a save would go there.
bool MayReplace(const WString& path, const WString& title)
{
    const WString place = Core::GetDiskPath(path);
    return place == path || FileType(place, 0) != 1 ||
           Confirm(u"\"" + StripDir(place) + u"\" already exists. Replace it?", title, true);
}

}

void Notify(const WString& text, const WString& title, bool warning)
{
    const BoxAnswer answer = Ask(warning ? BoxKind::WARNING : BoxKind::INFO, text, title, false);
    // Any answer but YES sends the text to the standard error too, so it is not lost when no box
    // appears.
    if (answer != BoxAnswer::YES) fprintf(stderr, "%s\n", text.ToUtf8().c_str());
}

void NotifyAside(const WString& text, const WString& title)
{
    // Copies both texts, since the caller's may be gone before the new thread reads them. That
    // thread does not own the windows, so its box is neither counted nor given a parent.
    std::thread([=] { Notify(text, title, true); }).detach();
}

bool Confirm(const WString& text, const WString& title, bool warning)
{
    return Ask(BoxKind::QUESTION, text, title, warning) == BoxAnswer::YES;
}

int Proceed(const WString& text, const WString& title, bool warning)
{
    const BoxAnswer answer = Ask(BoxKind::DECISION, text, title, warning);
    return answer == BoxAnswer::YES ? 1 : answer == BoxAnswer::NO ? -1 : 0;
}

WString RequestDir(const WString& title, const WString& folder)
{
    const WString path = folder.empty() ? folder : RealPath(folder) + u"/";
    return Choose({ FileChooser::FOLDER, title.ToUtf8(), path.ToUtf8(), {}, 0 });
}

WString RequestFile(const WString& title, const WString& file, const WString& filter, int filterindex, bool save)
{
    WString path = RealPath(file);
    // The slash tells an existing folder from a file name.
    if (FileType(path, 0) == 2) path += u"/";
    const WString chosen = Choose({ save ? FileChooser::SAVE : FileChooser::OPEN, title.ToUtf8(), path.ToUtf8(),
                                    ParseFilter(filter, filterindex), 0 });
    // A refused replacement looks like a cancelled dialog to the caller.
    return save && !MayReplace(chosen, title) ? WString() : chosen;
}

int CountOpenBoxes()
{
    return openboxes;
}

void SetDialogHook(void (*function)())
{
    // Stored before the hook: a thread that sees the new hook then also sees whose it is. Call
    // this on the thread of the windows.
    windowthread = std::this_thread::get_id();
    hook = function;
}

void SetClipboardText(const WString& text)
{
    Platform::SetClipboard(text);
}

WString GetClipboardText()
{
    return Platform::GetClipboard();
}

}
