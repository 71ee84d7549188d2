/*
 * Gathers how a child process shall begin and starts it with posix_spawn. The child carries out
 * the file actions in the order in which they were added: the folder from the constructor, then
 * the streams from Connect and Silence, and last the closing of handles that Spawn adds.
 */
#pragma once

#include "Platform/Process.h"

#include <csignal>
#include <cstdio>

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

namespace Corvane::Platform
{

/// What a child gets: its folder, its standard streams, and nothing else of what is open here.
class SpawnPlan
{
public:
    explicit SpawnPlan(const std::string& folder)
    {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        if (!folder.empty()) posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
        sigset_t signals;
        sigemptyset(&signals);
        // Otherwise the child would inherit the signals that the calling thread blocks.
        posix_spawnattr_setsigmask(&attributes, &signals);
        // The same set goes on as the signals to reset, since an ignored signal would stay ignored
        // in the new program.
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
    }

    ~SpawnPlan()
    {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }

    void Connect(int handle, int stream)
    {
        if (handle >= 0) posix_spawn_file_actions_adddup2(&actions, handle, stream);
    }

    void Silence(int stream) { posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0); }

    void Detach() { flags |= POSIX_SPAWN_SETSID; }

    /// The process, or -1.
    pid_t Spawn(const std::vector<std::string>& arguments, const std::string& file = {})
    {
        if (arguments.empty()) return -1;
        // FindProgram returns an absolute path, so the child's change of folder does not affect
        // it.
        const std::string program = file.empty() ? FindProgram(arguments[0]) : file;
        if (program.empty()) return -1;
        std::vector<char*> list;
        for (const std::string& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
        list.push_back(nullptr);

        // Has to come after the streams are connected, because it closes their original handles
        // too.
        posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
        posix_spawnattr_setflags(&attributes, flags);
        fflush(stdout); // what was printed so far stands before what the child prints
        pid_t process = -1;
        return posix_spawn(&process, program.c_str(), &actions, &attributes, list.data(), environ) == 0 ? process : -1;
    }

private:
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    // Without these two flags posix_spawn ignores the signal sets from the constructor.
    short flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
};

}
