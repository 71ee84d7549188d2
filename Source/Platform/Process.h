#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// Programs beside this one. Names, arguments and folders are UTF-8; arguments reach a program exactly as they are.
namespace Corvane::Platform
{

struct ProgramCall
{
    std::vector<std::string> arguments; // the program's name first
    std::string folder;                 // to run in; empty: the current one
    std::string file = {};              // the program's; empty: `FindProgram` looks it up
};

/// Folders on PATH that are relative, such as ".": what lies there depends on where this program was started.
enum class RelativeFolders
{
    SKIP,
    SEARCH, // for names that a script or the user's project gives
};

/// The program's file, looked up on PATH when the name has no slash. Empty when there is none that can be run.
std::string FindProgram(const std::string& name, RelativeFolders relative = RelativeFolders::SKIP);

/// Starts a program on its own: it lives on when this one ends.
bool StartProgram(const ProgramCall& call);

/// A program that is connected by pipes.
///
///     auto child = ChildProcess::Start({ { "sort" }, "" }, { ChildProcess::INPUT, ChildProcess::OUTPUT });
///     child->Send("b\na\n");
///     child->Close(ChildProcess::INPUT);
///     if (child->Wait() == 0) Use(child->arrived[ChildProcess::OUTPUT]);
///
/// Whatever waits here goes on emptying the outputs, so that neither side can block the other. One thread at a time.
class ChildProcess
{
public:
    enum Channel
    {
        INPUT, // as the child sees it
        OUTPUT,
        ERRORS,
    };

    /// Empty when the program cannot be started. Channels that are not listed are shared with this program.
    static std::unique_ptr<ChildProcess> Start(const ProgramCall& call, const std::vector<Channel>& channels);

    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess(); ///< closes the pipes; the process goes on

    /// Waits for output and adds it to `arrived`. False once both outputs are closed, or after the time.
    bool Receive(int milliseconds = -1);

    size_t Send(std::string_view bytes); ///< how many bytes were taken; fewer when the process stopped listening

    void Close(Channel channel);
    bool IsOpen(Channel channel) const { return pipes[channel] >= 0; }

    /// The exit code, 128 + signal when it was killed, -1 while it runs. All that it wrote has arrived then.
    int Wait(int milliseconds = -1);
    bool IsRunning() { return Wait(0) < 0; }
    void Terminate(); ///< asks it to end
    void Kill();

    std::array<std::string, 3> arrived; // by channel; whoever uses a piece takes it away

private:
    ChildProcess() = default;

    bool Exchange(int milliseconds, int other = -1, short event = 0);

    std::array<int, 3> pipes = { -1, -1, -1 };
    int process = -1;
    int handle = -1; // becomes readable when the process ends
    int exitcode = -1;
};

}
