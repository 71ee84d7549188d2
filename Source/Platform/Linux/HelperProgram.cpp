#include "Platform/Helper.h"

#include "Platform/Memory.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <exception>
#include <fstream>
#include <memory>

#include <fcntl.h>
#include <malloc.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Corvane::Platform
{

namespace
{

/// False once the asking program has ended.
bool ReceiveHandles(int (&handles)[3])
{
    char byte;
    iovec content = { &byte, 1 };
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof handles)];
    msghdr message = {};
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    ssize_t received;
    do received = recvmsg(STDIN_FILENO, &message, 0);
    while (received < 0 && errno == EINTR);
    const cmsghdr* const head = CMSG_FIRSTHDR(&message);
    if (received <= 0 || !head || head->cmsg_len != CMSG_LEN(sizeof handles)) return false;
    std::memcpy(handles, CMSG_DATA(head), sizeof handles);
    return true;
}

/// Lets large blocks come from a part of the heap that has large pages, none of them touched yet: a new process stops
/// at each page that it touches first.
void PrepareHeap()
{
    constexpr size_t PAGE = 2 << 20, SIZE = 128 << 20;
    KeepFreedMemory();
    mallopt(M_TOP_PAD, SIZE);
    void* const start = malloc(PAGE);
    const size_t rest = 2 * PAGE - reinterpret_cast<uintptr_t>(start) % PAGE;
    free(start);
    PreferLargePages(malloc(rest - 32), SIZE); // ends just before a page
}

void SetLimit(__rlimit_resource resource, rlim_t value)
{
    const rlimit limit = { value, value };
    setrlimit(resource, &limit);
}

/// The megabytes that this process has reserved: millions under a sanitizer.
uint64_t GetReservedMemory()
{
    std::ifstream pages("/proc/self/statm");
    uint64_t all, resident, shared, text, library, data = 0;
    pages >> all >> resident >> shared >> text >> library >> data;
    return data * sysconf(_SC_PAGESIZE) >> 20;
}

}

void Helper::TakeRequest(int taken, Work work, const Limits& limits)
{
    int handles[3];
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (!ReceiveHandles(handles) || write(taken, "", 1) != 1) return;
    close(taken);
    close(STDIN_FILENO);

    File request, answer, done; // the last one is closed whenever this function ends
    request.handle = handles[0];
    answer.handle = handles[1];
    done.handle = handles[2];
    const uint64_t size = request.GetSize(), megabytes = size >> 20;
    const uint64_t seconds = limits.seconds + megabytes * limits.secondseach;
    SetLimit(RLIMIT_DATA, (limits.megabytes + megabytes * limits.megabyteseach) << 20);
    SetLimit(RLIMIT_CPU, seconds);
    alarm(seconds * 10); // for work that waits, and on a busy machine
    const std::unique_ptr<char[]> bytes(new char[size]);
    if (request.Read(bytes.get(), size, 0) == size) work({ bytes.get(), size }, answer);
}

/// The process that was started ends at once, see `Start`. The next one only makes others, each for one request. It
/// does so ahead of the request: to start a process can take longer than the work.
int Helper::Serve(Work work, Limits limits)
{
    if (fork() != 0) _exit(0);
    signal(SIGCHLD, SIG_IGN);  // the system takes the exit codes
    prctl(PR_SET_DUMPABLE, 0); // no core files
    limits.megabytes += GetReservedMemory();
    PrepareHeap(); // last: an allocation here would touch its pages
    for (bool taken = true; taken;)
    {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) break;
        if (fork() == 0)
        {
            try
            {
                TakeRequest(ends[1], work, limits);
            }
            catch (const std::exception&) // the answer tells
            {
            }
            _exit(0);
        }
        close(ends[1]);
        char byte;
        taken = read(ends[0], &byte, 1) == 1; // else the asking program has ended
        close(ends[0]);
    }
    return 0;
}

}
