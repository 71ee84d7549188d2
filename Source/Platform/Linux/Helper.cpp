/*
 * Gives work to a helper program by sending it file handles over a Unix socket. `Ask` sends the
 * request, a file for the answer and one end of a pipe, then blocks until that end is closed
 * everywhere. `Send` starts the helper when there is none yet or when sending fails.
 */
#include "Platform/Helper.h"

#include "Platform/Desktop.h"
#include "Platform/Linux/SpawnPlan.h"

#include <cerrno>
#include <cstring>
#include <stdexcept>

#include <sys/socket.h>
#include <sys/wait.h>

namespace Corvane::Platform
{

namespace
{

/// A message is nothing but handles.
bool SendHandles(int socket, const int (&handles)[3])
{
    // The handles need at least one byte to travel with, and it makes a successful send return
    // more than zero.
    char byte = 0;
    iovec content = { &byte, 1 };
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof handles)] = {};
    msghdr message = {};
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    cmsghdr* const head = CMSG_FIRSTHDR(&message);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(sizeof handles);
    std::memcpy(CMSG_DATA(head), handles, sizeof handles);
    ssize_t sent;
    // When the helper is gone this fails instead of raising SIGPIPE, and `Send` can start a new
    // one.
    do sent = sendmsg(socket, &message, MSG_NOSIGNAL);
    while (sent < 0 && errno == EINTR);
    return sent > 0;
}

}

/// The process that is started leaves another one behind and ends, so this program has no child that it must wait for.
bool Helper::Start(const std::string& program)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return false;
    socket.Close();
    socket.handle = ends[0];
    SpawnPlan plan("/");
    plan.Detach();
    plan.Connect(ends[1], STDIN_FILENO);
    plan.Silence(STDOUT_FILENO);
    plan.Silence(STDERR_FILENO);
    const pid_t process = plan.Spawn({ program });
    // With this copy left open, sending would not fail after the helper has ended.
    close(ends[1]);
    while (process >= 0 && waitpid(process, nullptr, 0) < 0 && errno == EINTR)
    {
    }
    return process >= 0;
}

void Helper::Send(const int (&handles)[3])
{
    const std::lock_guard guard(mutex);
    if (socket && SendHandles(socket.handle, handles)) return;
    // The helper lies beside this program: "/opt/a/main" gives "/opt/a/" and the name.
    const std::string own = GetProgramPath(), program = own.substr(0, own.rfind('/') + 1) + name;
    if (!Start(program) || !SendHandles(socket.handle, handles))
        throw std::runtime_error("\"" + program + "\" cannot be started.");
}

File Helper::Ask(const File& request)
{
    File answer = File::CreateUnnamed(), waiting, working; // the ends of a pipe that closes when the work has ended
    int ends[2];
    if (!request || !answer || pipe2(ends, O_CLOEXEC) != 0) return {};
    waiting.handle = ends[0];
    working.handle = ends[1];
    Send({ request.handle, answer.handle, working.handle });
    // Must come before the read, which would otherwise wait for this very handle.
    working.Close();
    char byte;
    while (read(waiting.handle, &byte, 1) < 0 && errno == EINTR)
    {
    }
    return answer;
}

}
