#include "Files/System.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Core/Reentry.h"
#include "Files/Dialogs.h"
#include "Files/HeldErrorBox.h"
#include "Platform/Desktop.h"
#include "Scripting/VirtualMachine.h"

#include <chrono>
#include <cmath>
#include <cstdio>
#include <iostream>
#include <random>
#include <thread>

namespace Corvane
{

namespace
{

void WriteOutput(std::string text, bool newline)
{
    static const bool buffered = Platform::BufferOutput();
    static_cast<void>(buffered);
    if (newline) text += '\n';
    fwrite(text.data(), 1, text.size(), stdout); // in one piece: lines of different threads stay whole
    if (text.starts_with("Error") || text.starts_with("Warning")) fflush(stdout);
}

bool EmitText(EventId id, const WString& text, bool queue)
{
    return EmitEvent(id, nullptr, 0, 0, 0, 0, 0, nullptr, text, queue);
}

}

void Print(const WString& text, bool newline)
{
    thread_local bool printing = false;
    const Reentry nested(printing);
    // Unqueued: a burst of lines would push window events out of the queue.
    if (!nested && !EmitText(EVENT_PRINT, text, false)) return;
    const String utf8 = text.ToUtf8();
    WriteOutput(utf8, newline);
    QueueDebuggerPrint(utf8);
}

void Print(const String& text, bool newline)
{
    Print(WString(text), newline);
}

void Print(const std::string& text, bool newline)
{
    Print(WString(text), newline);
}

void Print(const char* text, bool newline)
{
    Print(WString(text), newline);
}

void Print(const char16_t* text, bool newline)
{
    Print(WString(text), newline);
}

void Print(bool value, bool newline)
{
    Print(WString(value ? u"true" : u"false"), newline);
}

void Print(int value, bool newline)
{
    Print(WString(value), newline);
}

void Print(float value, bool newline)
{
    Print(WString(value), newline);
}

void Print(double value, bool newline)
{
    Print(WString(value), newline);
}

void RuntimeError(const WString& message)
{
    RuntimeErrorAt(GetScriptPlace(), message);
}

void RuntimeErrorAt(const WString& place, const WString& message)
{
    thread_local bool reporting = false;
    const Reentry nested(reporting);
    if (!nested && !EmitText(EVENT_ERROR, message, true)) EndProcess(1);
    Print(message);
    fflush(stdout);
    const WString text = place.empty() ? message : message + u"\n" + place;
    if (const auto held = HeldErrorBox::GetCurrent())
        held->text = text;
    else
        Notify(text, u"Runtime Error", true);
    throw RuntimeException(message.ToUtf8());
}

WString Input(const WString& prompt)
{
    Print(prompt, false);
    fflush(stdout);
    std::string line;
    std::getline(std::cin, line);
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

uint64_t Millisecs()
{
    return static_cast<uint64_t>(std::llround(PreciseMillisecs()));
}

void Sleep(int milliseconds)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

String Uuid()
{
    thread_local std::random_device random; // to open one costs far more than to ask it
    uint32_t words[4] = { random(), random(), random(), random() };
    words[1] = (words[1] & 0xFFFF0FFF) | 0x00004000; // version 4: random
    words[2] = (words[2] & 0x3FFFFFFF) | 0x80000000;
    char text[37];
    snprintf(text, sizeof text, "%08x-%04x-%04x-%04x-%04x%08x", words[0], words[1] >> 16, words[1] & 0xFFFF,
             words[2] >> 16, words[2] & 0xFFFF, words[3]);
    return text;
}

WString WChr(int code)
{
    return std::u16string(1, static_cast<char16_t>(code));
}

uint64_t GetMemoryUsage(int)
{
    return Platform::GetMemoryUsage();
}

}
