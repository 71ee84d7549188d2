#pragma once

#include "Core/WString.h"

/// Boxes of the desktop that wait for the user, and the clipboard. Without a desktop a text goes to the standard error
/// and every question counts as cancelled.
namespace Corvane
{

void Notify(const WString& text, const WString& title = WString(), bool warning = false);
void NotifyAside(const WString& text, const WString& title); ///< a warning that nobody waits for
bool Confirm(const WString& text, const WString& title = WString(), bool warning = false);
int Proceed(const WString& text, const WString& title = WString(), bool warning = false); ///< 1 yes, -1 no, 0 cancel

/// The chosen folder, empty when cancelled.
WString RequestDir(const WString& title = u"Open Folder", const WString& folder = WString());

/// The chosen file, empty when cancelled. The filter lists groups such as "Images:png,jpg;All Files:*".
WString RequestFile(const WString& title = u"Open File", const WString& file = WString(),
                    const WString& filter = u"All Files:*", int filterindex = 0, bool save = false);

/// Called again and again while a box is open, so that the program's own windows go on painting.
void SetDialogHook(void (*hook)());

int CountOpenBoxes(); ///< during which that hook is called; for its thread

void SetClipboardText(const WString& text);
WString GetClipboardText();

/// The boxes for scripts.
void BindDialogs(lua_State* L);

}
