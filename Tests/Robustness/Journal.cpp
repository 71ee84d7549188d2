/*
 * Keeps the test's lines in a fixed buffer and writes them to stderr when a signal or
 * AddressSanitizer ends the program. `Begin` has to come first: it installs the handler for the
 * alarm that each `Note` winds up again, and `End` stops that alarm.
 */
#include "Tests/Robustness/Journal.h"

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include <unistd.h>

namespace Corvane::Journal
{

namespace
{

constexpr unsigned PATIENCE = 180; // seconds

char text[1 << 22]; // a signal handler can rely on nothing that allocates
std::atomic<size_t> length = 0;

void Write(std::string_view part)
{
    [[maybe_unused]] const auto written = write(STDERR_FILENO, part.data(), part.size());
}

void Tell()
{
    // Taken and cleared in one step, so that the journal is printed once even if two threads die
    // together or an abort follows a hang.
    const size_t size = length.exchange(0);
    if (size == 0) return;
    Write({ text, size });
    Write("The program died in the last of these calls, or on a thread that works for them.\n");
}

void Die(int signal)
{
    Tell();
    if (signal == SIGALRM) Write("It hung.\n");
    std::signal(signal, SIG_DFL);
    if (signal == SIGALRM) std::abort();
    std::raise(signal);
}

}

void Begin(const std::string& title)
{
    std::signal(SIGALRM, Die);
#ifndef __SANITIZE_ADDRESS__ // which has more to say of these
    for (const int signal : { SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL }) std::signal(signal, Die);
#endif
    length = 0;
    Note(title);
}

void Note(const std::string& line)
{
    alarm(PATIENCE);
    // When the line and its newline no longer fit, the buffer starts over, and the printed journal
    // begins with this line.
    const size_t start = length + line.size() < sizeof(text) ? length.load() : 0;
    std::memcpy(text + start, line.data(), line.size());
    text[start + line.size()] = '\n';
    length = start + line.size() + 1;
}

void End()
{
    alarm(0);
    length = 0;
}

}

extern "C" void __asan_on_error()
{
    Corvane::Journal::Tell();
}
