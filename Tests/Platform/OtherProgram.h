#pragma once

#include "Platform/Types.h"

#include <atomic>
#include <future>
#include <string>
#include <thread>

/// Another program on the same screen: what a window manager, a file manager or an editor would do.
namespace OtherProgram
{

using Corvane::Platform::Id;
using Corvane::Platform::Point;
using Corvane::Platform::Rect;

void Reshape(Id window, const Rect& frame);
void AskToClose(Id window); ///< as a task bar does it; needs a window manager
void Destroy(Id window);

void TapKey(const std::string& symbol); ///< by the server's name, such as "dead_acute"; on the current keyboard
void Disconnect(Id window);             ///< the program that made it loses the display
void TakeKeyboard();

/// Reads the clipboard while the test goes on. Empty when the owner has no such form.
std::future<std::string> ReadClipboard(const std::string& form = "UTF8_STRING");

/// Holds the clipboard until it is destroyed.
class Clipboard
{
public:
    enum Manner
    {
        AT_ONCE,
        IN_PARTS,
        OLD_FORM, // knows only Latin-1
        SILENT,
    };

    Clipboard(std::string text, Manner manner);
    ~Clipboard();

private:
    void Run(std::string text, Manner manner);

    std::atomic<bool> stop = false, ready = false;
    std::thread thread;
};

/// Drags a list of files over a window and drops it. True when the window took them.
std::future<bool> DropFiles(Id window, Point screen, const std::string& list);

}
