/*
 * Reads game pads from the kernel's event files through libevdev and makes them rumble. The public
 * functions drop an index out of range and pass the rest to the source that was set, or else to
 * `MachinePads`, which has one slot for each index. Nothing runs in the background: reading an
 * empty slot is what starts a search for new devices, and reading a pad that is gone empties its
 * slot.
 */
#include "Platform/GamePad.h"
#include "Platform/Clock.h"
#include "Platform/Linux/EvdevPad.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <string>
#include <utility>

namespace Corvane::Platform
{

namespace
{

constexpr char DEVICE_FOLDER[] = "/dev/input";

/// A device file of the kernel, open for as long as the pad is plugged in.
class Pad
{
public:
    ~Pad() { Close(); }

    bool Open(const std::string& path)
    {
        handle = open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        if (handle < 0) handle = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC); // then it cannot rumble
        if (handle < 0) return false;
        if (libevdev_new_from_fd(handle, &device) == 0 && IsGamePad(device))
        {
            name = path;
            return true;
        }
        // The device may exist already and just not be a game pad, so both it and the handle must
        // go.
        Close();
        return false;
    }

    bool IsOpen() const { return device; }
    const std::string& GetName() const { return name; }

    GamePadState Read()
    {
        if (!device) return {};
        input_event event;
        unsigned flags = LIBEVDEV_READ_FLAG_NORMAL;
        int status;
        // After the kernel's queue has overflowed, libevdev reports a sync and hands out the
        // missed changes for as long as it is asked with the sync flag. The events themselves are
        // not looked at, since libevdev keeps the resulting state.
        while ((status = libevdev_next_event(device, flags, &event)) >= 0)
            flags = status == LIBEVDEV_READ_STATUS_SYNC ? LIBEVDEV_READ_FLAG_SYNC : LIBEVDEV_READ_FLAG_NORMAL;
        // No more events are waiting; any other error means that the device is lost.
        if (status == -EAGAIN) return TranslateGamePad(device);
        Close(); // it was unplugged
        return {};
    }

    void Rumble(std::uint16_t left, std::uint16_t right)
    {
        if (!device || !libevdev_has_event_code(device, EV_FF, FF_RUMBLE)) return;
        ff_effect change{};
        change.type = FF_RUMBLE;
        // With -1 the kernel creates an effect and writes its number back; later calls change that
        // same effect instead of using up another.
        change.id = effect;
        change.u.rumble = { left, right };
        if (ioctl(handle, EVIOCSFF, &change) < 0) return;
        effect = change.id;
        // The value 1 plays the effect and 0 stops it, so two zeros end the rumble.
        const input_event play{ {}, EV_FF, static_cast<std::uint16_t>(effect), left || right };
        [[maybe_unused]] const ssize_t written = write(handle, &play, sizeof play);
    }

private:
    void Close()
    {
        // libevdev does not close the handle itself. Clearing the name lets `LookForNew` open the
        // same path again.
        libevdev_free(device);
        if (handle >= 0) close(handle);
        device = nullptr;
        handle = -1;
        effect = -1;
        name.clear();
    }

    libevdev* device = nullptr;
    int handle = -1;
    std::int16_t effect = -1;
    std::string name;
};

class MachinePads : public GamePadSource
{
public:
    GamePadState Read(int index) override
    {
        if (!pads[index].IsOpen()) LookForNew();
        return pads[index].Read();
    }

    void Rumble(int index, std::uint16_t left, std::uint16_t right) override { pads[index].Rumble(left, right); }

private:
    // The folder changes when something is plugged in. Its rights may come a moment later, so changes count for a
    // while.
    void LookForNew()
    {
        constexpr double interval = 500, settling = 3000; // milliseconds
        struct stat info;
        const double now = GetMilliseconds();
        if (now < nextlook || stat(DEVICE_FOLDER, &info) != 0) return;
        nextlook = now + interval;
        const std::int64_t change = info.st_mtim.tv_sec * 1'000'000'000ll + info.st_mtim.tv_nsec;
        // A change seen at 10000 ms keeps the search going every 500 ms until 13000, so a file
        // whose rights come late is still opened.
        if (change != lastchange) settled = now + settling;
        if (std::exchange(lastchange, change) == change && now > settled) return;

        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator(DEVICE_FOLDER, error))
        {
            const std::string path = entry.path().string();
            if (!entry.path().filename().string().starts_with("event")) continue;
            const auto isopen = [&](const Pad& pad) { return pad.GetName() == path; };
            const auto free = std::find_if(pads.begin(), pads.end(), [](const Pad& pad) { return !pad.IsOpen(); });
            // A path that is open already would otherwise fill a second slot. The free slot is
            // looked up anew for each file, as the one before may have taken it.
            if (free != pads.end() && std::none_of(pads.begin(), pads.end(), isopen)) free->Open(path);
        }
    }

    std::array<Pad, MAXIMUM_GAME_PADS> pads;
    double nextlook = 0, settled = 0;
    std::int64_t lastchange = 0;
};

// Not owned: it must live until another is set. Null means the pads of this machine.
GamePadSource* source = nullptr;

GamePadSource& GetSource()
{
    static MachinePads& machine = *new MachinePads; // other threads may read when the program ends
    return source ? *source : machine;
}

bool IsIndex(int index)
{
    return index >= 0 && index < MAXIMUM_GAME_PADS;
}

}

GamePadState ReadGamePad(int index)
{
    return IsIndex(index) ? GetSource().Read(index) : GamePadState();
}

void RumbleGamePad(int index, std::uint16_t left, std::uint16_t right)
{
    if (IsIndex(index)) GetSource().Rumble(index, left, right);
}

void SetGamePadSource(GamePadSource* newsource)
{
    source = newsource;
}

}
