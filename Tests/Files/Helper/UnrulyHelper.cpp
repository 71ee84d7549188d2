#include "Platform/Helper.h"

#include <csignal>
#include <cstdlib>
#include <string_view>
#include <vector>

#include <unistd.h>

using namespace Corvane::Platform;

/// Misbehaves in the way that the request names; the answer is the request itself.
static void Obey(std::span<char> request, File& answer)
{
    answer.Write(request.data(), request.size(), 0);
    const std::string_view order(request.data(), request.size());
    if (order == "crash") std::abort();
    if (order == "kill") kill(getppid(), SIGKILL); // the process that would make the next one
    for (volatile bool busy = order == "hang"; busy;) continue;
    if (order == "wait") pause();
    std::vector<std::vector<char>> taken;
    while (order == "fill") taken.emplace_back(1 << 20, 'x');
    answer.Write("!", 1, request.size());
}

int main()
{
    return Helper::Serve(Obey, { .seconds = 1, .megabytes = 64, .secondseach = 0, .megabyteseach = 4 });
}
