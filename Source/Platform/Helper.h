#pragma once

#include "Platform/FileSystem.h"

#include <cstdint>
#include <mutex>
#include <span>
#include <string>

namespace Corvane::Platform
{

/// Work on bytes that nobody vouches for: it may crash, hang or fill the memory. A small program beside this one does
/// it, each piece in a process of its own that has limits and ends with it.
///
///     static auto& unpacker = *new Helper("Unpacker");
///     const File unpacked = unpacker.Ask(packed);
///
/// The program starts with the first request, and ends with this object or this process.
class Helper
{
public:
    explicit Helper(std::string program) : name(std::move(program)) {}

    /// Any thread. What was written until the work ended, in whatever way: check it. Empty when memory is short. Throws
    /// std::runtime_error when the program cannot be started.
    File Ask(const File& request);

    /// What a piece of work may use: so much, and more for each megabyte of the request.
    struct Limits
    {
        uint64_t seconds, megabytes, secondseach, megabyteseach;
    };

    /// The main function of the other side. The work may change the request's bytes and throw.
    using Work = void (*)(std::span<char> request, File& answer);
    static int Serve(Work work, Limits limits);

private:
    static void TakeRequest(int taken, Work work, const Limits& limits);
    bool Start(const std::string& program);
    void Send(const int (&handles)[3]);

    const std::string name; // in the folder of this program
    std::mutex mutex;       // guards the socket
    File socket;            // to the program
};

}
