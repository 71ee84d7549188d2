#pragma once

#include "Core/WString.h"

#include <stdexcept>

namespace Corvane
{

/// Writes a line to the log: to the listeners of `EVENT_PRINT`, the standard output and the script debugger.
///
///     Print(u"Loading sound \"" + path + u"\"");
///     Print(0.5f);
///
/// A listener that returns false keeps the text from the output. Any thread may print.
void Print(const WString& text, bool newline = true);
void Print(const String& text, bool newline = true);
void Print(const std::string& text, bool newline = true);
void Print(const char* text, bool newline = true);
void Print(const char16_t* text, bool newline = true);
void Print(bool value, bool newline = true);
void Print(int value, bool newline = true);
void Print(float value, bool newline = true);
void Print(double value, bool newline = true);

/// What `RuntimeError` throws. The user has seen the message already: whoever catches it does not report it again.
class RuntimeException : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

/// Reports a mistake that the caller cannot recover from. The message is printed and shown, then a `RuntimeException`
/// is thrown; a listener that stops `EVENT_ERROR` ends the process with code 1 instead.
///
/// Not for destructors, nor while a lock is held that a listener may want.
[[noreturn]] void RuntimeError(const WString& message);

/// Prints the prompt and reads one line from the standard input. Empty at the end of the input.
WString Input(const WString& prompt);

uint64_t Millisecs(); ///< since the first call
void Sleep(int milliseconds);
String Uuid();                    ///< random, 36 characters
WString WChr(int code);           ///< one unit: the low 16 bits
uint64_t GetMemoryUsage(int = 0); ///< bytes of memory that the process occupies, 0 when unknown

/// The functions of this header for scripts.
void BindSystem(lua_State* L);

}
