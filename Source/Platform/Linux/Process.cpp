#include "Platform/Process.h"

#include "Platform/Linux/Handles.h"
#include "Platform/Linux/SpawnPlan.h"
#include "Platform/Thread.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Corvane::Platform
{

namespace
{

void CloseHandle(int& handle)
{
    if (handle >= 0) close(std::exchange(handle, -1));
}

/// The two ends of a pipe to one of a child's standard streams.
struct ChildPipe
{
    explicit ChildPipe(bool input)
    {
        int ends[] = { -1, -1 };
        if (TakeHandle([&] { return pipe2(ends, O_CLOEXEC); }) < 0) return;
        own = ends[input];
        theirs = ends[!input];
        fcntl(own, F_SETFL, O_NONBLOCK);
    }

    int own = -1, theirs = -1;
};

/// Takes the exit code of a process that nobody waits for, so that it does not stay behind as a zombie.
void Forget(pid_t process)
{
    Thread().Start([process] { waitpid(process, nullptr, 0); });
}

/// Keeps a broken pipe from ending this program: `write` reports it instead.
class BrokenPipeGuard
{
public:
    BrokenPipeGuard()
    {
        sigemptyset(&signal);
        sigaddset(&signal, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal, &before);
    }

    ~BrokenPipeGuard()
    {
        constexpr timespec atonce = {};
        if (!sigismember(&before, SIGPIPE))
            while (sigtimedwait(&signal, nullptr, &atonce) > 0)
            {
            }
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }

private:
    sigset_t signal, before;
};

/// Reads what a pipe has ready; closes it at its end.
void Drain(int& pipe, std::string& text)
{
    std::array<char, 64 * 1024> piece;
    const ssize_t count = read(pipe, piece.data(), piece.size());
    if (count > 0)
        text.append(piece.data(), count);
    else if (count == 0 || (errno != EAGAIN && errno != EINTR))
        CloseHandle(pipe);
}

}

std::string FindProgram(const std::string& name, RelativeFolders relative)
{
    namespace fs = std::filesystem;
    const auto runs = [](const fs::path& path)
    {
        std::error_code error;
        return fs::is_regular_file(path, error) && access(path.c_str(), X_OK) == 0;
    };
    std::error_code error;
    if (name.find('/') != std::string::npos) return runs(name) ? fs::absolute(name, error).string() : std::string();
    const char* path = getenv("PATH");
    std::string_view folders = path ? path : "/usr/local/bin:/usr/bin:/bin";
    while (!name.empty() && !folders.empty())
    {
        const size_t length = std::min(folders.find(':'), folders.size());
        const fs::path folder = folders.substr(0, length), candidate = folder / name;
        const bool counts = folder.is_absolute() || (length > 0 && relative == RelativeFolders::SEARCH);
        if (counts && runs(candidate)) return fs::absolute(candidate, error);
        folders.remove_prefix(std::min(length + 1, folders.size()));
    }
    return {};
}

bool StartProgram(const ProgramCall& call)
{
    SpawnPlan plan(call.folder);
    plan.Detach();
    plan.Silence(STDIN_FILENO);
    const pid_t process = plan.Spawn(call.arguments, call.file);
    if (process < 0) return false;
    Forget(process);
    return true;
}

std::unique_ptr<ChildProcess> ChildProcess::Start(const ProgramCall& call, const std::vector<Channel>& channels)
{
    std::unique_ptr<ChildProcess> child(new ChildProcess);
    SpawnPlan plan(call.folder);
    std::vector<int> theirs;
    for (const Channel channel : channels)
    {
        const ChildPipe pipe(channel == INPUT);
        if (pipe.own < 0) break;
        child->pipes[channel] = pipe.own;
        theirs.push_back(pipe.theirs);
        plan.Connect(pipe.theirs, channel); // the channels have the numbers of the standard streams
    }
    if (theirs.size() == channels.size()) child->process = plan.Spawn(call.arguments, call.file);
    for (int& end : theirs) CloseHandle(end);
    if (child->process < 0) return nullptr;
    child->handle = static_cast<int>(syscall(SYS_pidfd_open, child->process, 0));
    return child;
}

ChildProcess::~ChildProcess()
{
    for (int& pipe : pipes) CloseHandle(pipe);
    CloseHandle(handle);
    if (process >= 0 && exitcode < 0) Forget(process);
}

/// Waits for the outputs or for one thing more, then empties the outputs. False after the time.
bool ChildProcess::Exchange(int milliseconds, int other, short event)
{
    pollfd waits[] = { { other, event, 0 }, { pipes[OUTPUT], POLLIN, 0 }, { pipes[ERRORS], POLLIN, 0 } };
    const int ready = poll(waits, std::size(waits), milliseconds);
    if (ready < 1) return ready < 0; // a signal came between
    for (const Channel channel : { OUTPUT, ERRORS })
        if (waits[channel].revents) Drain(pipes[channel], arrived[channel]);
    return true;
}

bool ChildProcess::Receive(int milliseconds)
{
    return (IsOpen(OUTPUT) || IsOpen(ERRORS)) && Exchange(milliseconds);
}

size_t ChildProcess::Send(std::string_view bytes)
{
    const BrokenPipeGuard guard;
    size_t sent = 0;
    while (pipes[INPUT] >= 0 && sent < bytes.size())
    {
        const ssize_t count = write(pipes[INPUT], bytes.data() + sent, bytes.size() - sent);
        if (count >= 0)
            sent += count;
        else if (errno == EAGAIN)
            Exchange(-1, pipes[INPUT], POLLOUT);
        else if (errno != EINTR)
            Close(INPUT);
    }
    return sent;
}

void ChildProcess::Close(Channel channel)
{
    CloseHandle(pipes[channel]);
}

int ChildProcess::Wait(int milliseconds)
{
    using Clock = std::chrono::steady_clock;
    constexpr int SLICE = 20; // between two looks, where the system gives no handle on a process
    const auto deadline = Clock::now() + std::chrono::milliseconds(milliseconds);
    while (exitcode < 0)
    {
        int status = 0;
        const pid_t ended = waitpid(process, &status, WNOHANG);
        if (ended < 0)
            exitcode = 1; // somebody else has taken the code
        else if (ended > 0)
            exitcode = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
        if (ended != 0)
        {
            Exchange(0); // what it wrote last: a pipe holds no more than is read at once
            break;
        }

        int pause = -1;
        if (milliseconds >= 0)
        {
            pause = static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count());
            if (pause <= 0)
            {
                Exchange(0); // whoever only asks now and then must not let it wait for ever
                break;
            }
        }
        if (handle < 0) pause = pause < 0 ? SLICE : std::min(pause, SLICE);
        Exchange(pause, handle, POLLIN);
    }
    return exitcode;
}

void ChildProcess::Terminate()
{
    if (IsRunning()) kill(process, SIGTERM);
}

void ChildProcess::Kill()
{
    if (IsRunning()) kill(process, SIGKILL);
}

}
