#include "Platform/Linux/X11/Monitors.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/extensions/randrproto.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <map>
#include <memory>

namespace Corvane::Platform
{

namespace
{

template<class T, void (*free)(T*)>
struct Release
{
    void operator()(T* pointer) const { free(pointer); }
};
using Resources = std::unique_ptr<XRRScreenResources, Release<XRRScreenResources, XRRFreeScreenResources>>;
using Output = std::unique_ptr<XRROutputInfo, Release<XRROutputInfo, XRRFreeOutputInfo>>;
using Controller = std::unique_ptr<XRRCrtcInfo, Release<XRRCrtcInfo, XRRFreeCrtcInfo>>;

Resources GetResources()
{
    return Resources(XRRGetScreenResourcesCurrent(GetConnection(), GetRoot()));
}

MonitorMode Describe(const XRRModeInfo& mode)
{
    const double pixels = static_cast<double>(mode.hTotal) * mode.vTotal;
    const double frequency = pixels > 0 ? mode.dotClock / pixels : 0;
    return { int(mode.width), int(mode.height), int(std::lround(frequency)) };
}

template<class Function>
void ForEachMode(const XRRScreenResources& resources, const XRROutputInfo& output, Function function)
{
    for (int i = 0; i < output.nmode; ++i)
        for (int m = 0; m < resources.nmode; ++m)
            if (resources.modes[m].id == output.modes[i]) function(resources.modes[m]);
}

/// What a monitor shows, as it can be given back to the server.
struct Setting
{
    RRCrtc controller = 0;
    RRMode mode = 0;
    int x = 0, y = 0;
    Rotation rotation = RR_Rotate_0;
    std::vector<RROutput> outputs;

    bool Apply()
    {
        const Resources resources = GetResources();
        ErrorCheck check;
        const Status status = XRRSetCrtcConfig(GetConnection(), resources.get(), controller, CurrentTime, x, y, mode,
                                               rotation, outputs.data(), static_cast<int>(outputs.size()));
        return !check.Failed() && status == RRSetConfigSuccess;
    }
};

/// Puts a setting back when the program ends without doing so, however that comes about: a process of its own waits
/// for it, with the request ready to be sent on a connection of its own.
class Guard
{
public:
    explicit Guard(const Setting& setting) : connection(XOpenDisplay(DisplayString(GetConnection())))
    {
        int pipes[2];
        if (!connection || pipe2(pipes, O_CLOEXEC) != 0) return;
        const std::vector<char> request = MakeRequest(setting);
        XSync(connection, False);
        process = fork();
        if (process == 0) Watch(pipes[0], ConnectionNumber(connection), request);
        close(pipes[0]);
        alive = pipes[1];
    }

    ~Guard()
    {
        if (alive >= 0)
        {
            [[maybe_unused]] const ssize_t written = write(alive, "", 1);
            close(alive);
        }
        if (process > 0) waitpid(process, nullptr, 0);
        if (connection) XCloseDisplay(connection);
    }

    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

private:
    std::vector<char> MakeRequest(const Setting& setting) const
    {
        int opcode = 0, event, error;
        XQueryExtension(connection, RANDR_NAME, &opcode, &event, &error);
        xRRSetCrtcConfigReq request{};
        request.reqType = static_cast<CARD8>(opcode);
        request.randrReqType = X_RRSetCrtcConfig;
        request.length = static_cast<CARD16>(sizeof request / 4 + setting.outputs.size());
        request.crtc = static_cast<CARD32>(setting.controller);
        request.x = static_cast<INT16>(setting.x);
        request.y = static_cast<INT16>(setting.y);
        request.mode = static_cast<CARD32>(setting.mode);
        request.rotation = setting.rotation;
        std::vector<char> bytes(request.length * 4);
        std::memcpy(bytes.data(), &request, sizeof request);
        const std::vector<CARD32> outputs(setting.outputs.begin(), setting.outputs.end());
        std::memcpy(bytes.data() + sizeof request, outputs.data(), outputs.size() * 4);
        return bytes;
    }

    // Other threads of the program do not exist here: only system calls are safe.
    [[noreturn]] static void Watch(int program, int server, const std::vector<char>& request)
    {
        setsid();   // Ctrl+C is not meant for this process
        enum Handle // the standard ones are closed, so that nobody waits for their end
        {
            PROGRAM = 3,
            SERVER,
            FREE,
        };
        program = fcntl(program, F_DUPFD, FREE);
        server = fcntl(server, F_DUPFD, FREE);
        dup2(program, PROGRAM);
        dup2(server, SERVER);
        close_range(0, PROGRAM - 1, 0);
        close_range(FREE, ~0u, 0);
        char done;
        if (read(PROGRAM, &done, 1) == 0 && write(SERVER, request.data(), request.size()) > 0)
        {
            pollfd answer{ SERVER, POLLIN, 0 };
            poll(&answer, 1, 1000); // milliseconds
        }
        _exit(0);
    }

    ::Display* connection;
    pid_t process = -1;
    int alive = -1; // closed by the system when the program ends
};

struct ChangedMonitor
{
    Setting original;
    std::unique_ptr<Guard> guard;
};

std::map<Id, ChangedMonitor> changed;

RROutput FindOutput(Id monitor)
{
    RROutput output = 0;
    int count = 0;
    XRRMonitorInfo* const infos = XRRGetMonitors(GetConnection(), GetRoot(), True, &count);
    for (int i = 0; i < count; ++i)
        if (infos[i].name == monitor && infos[i].noutput) output = infos[i].outputs[0];
    if (infos) XRRFreeMonitors(infos);
    return output;
}

/// The monitor's setting with the best mode of this size in place of its own; without a mode when there is none.
struct Change
{
    Setting before, after;

    Change(Id monitor, int width, int height)
    {
        const Resources resources = GetConnection() ? GetResources() : nullptr;
        const RROutput id = resources ? FindOutput(monitor) : 0;
        const Output output(id ? XRRGetOutputInfo(GetConnection(), resources.get(), id) : nullptr);
        if (!output || !output->crtc) return;
        const Controller now(XRRGetCrtcInfo(GetConnection(), resources.get(), output->crtc));
        if (!now) return;
        before = {
            output->crtc, now->mode, now->x, now->y, now->rotation, { now->outputs, now->outputs + now->noutput }
        };
        after = before;
        after.mode = 0;
        int frequency = -1;
        const auto choose = [&](const XRRModeInfo& mode)
        {
            const MonitorMode found = Describe(mode);
            if (found.width != width || found.height != height || found.frequency <= frequency) return;
            frequency = found.frequency;
            after.mode = mode.id;
        };
        ForEachMode(*resources, *output, choose);
    }
};

}

std::vector<MonitorMode> GetModes(RROutput id)
{
    std::vector<MonitorMode> modes;
    const Resources resources = GetResources();
    if (!resources) return modes;
    const Output output(XRRGetOutputInfo(GetConnection(), resources.get(), id));
    if (output) ForEachMode(*resources, *output, [&](const XRRModeInfo& mode) { modes.push_back(Describe(mode)); });
    return modes;
}

bool TestMode(Id monitor, int width, int height)
{
    return Change(monitor, width, height).after.mode != 0;
}

bool SetMode(Id monitor, int width, int height)
{
    Change change(monitor, width, height);
    if (!change.after.mode) return false;
    if (change.after.mode == change.before.mode) return true;
    ChangedMonitor& kept = changed[monitor];
    if (!kept.guard) kept = { change.before, std::make_unique<Guard>(change.before) };
    return change.after.Apply();
}

void RestoreModes()
{
    for (auto& [monitor, kept] : changed)
        if (GetConnection()) kept.original.Apply();
    changed.clear();
}

}
