/*
 * Checks how the events of Linux evdev devices become one common pad state. The devices are made
 * in memory with libevdev, so no hardware is needed: a test chains Axis and Key calls to describe
 * one and hands it to IsGamePad and TranslateGamePad. The last test reads and rumbles by index
 * instead.
 */
#include "Platform/Linux/EvdevPad.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

using namespace Corvane::Platform;

namespace
{

/// A device that exists only here: what it has, and what is pressed or moved on it.
class Device
{
public:
    explicit Device(int maker) { libevdev_set_id_vendor(device.get(), maker); }

    Device& Axis(unsigned code, int minimum, int maximum, int value)
    {
        // The struct wants the value first, though it is the last parameter here.
        const input_absinfo info{ value, minimum, maximum, 0, 0, 0 };
        libevdev_enable_event_code(device.get(), EV_ABS, code, &info);
        return *this;
    }

    Device& Key(unsigned code, bool pressed = false)
    {
        libevdev_enable_event_code(device.get(), EV_KEY, code, nullptr);
        // libevdev takes a value only for a code that is enabled, so this has to come second.
        libevdev_set_event_value(device.get(), EV_KEY, code, pressed);
        return *this;
    }

    const libevdev* Get() const { return device.get(); }

private:
    std::unique_ptr<libevdev, decltype(&libevdev_free)> device{ libevdev_new(), libevdev_free };
};

constexpr int MICROSOFT = 0x045E, SONY = 0x054C;

}

TEST(GamePadTest, ReadsEveryKindOfPad)
{
    Device wired(MICROSOFT); // sticks of 16 bits, triggers of 10, the cross is an axis
    wired.Axis(ABS_X, -32768, 32767, 32767).Axis(ABS_Y, -32768, 32767, -32768);
    wired.Axis(ABS_RX, -32768, 32767, 0).Axis(ABS_RY, -32768, 32767, 16384);
    wired.Axis(ABS_Z, 0, 1023, 1023).Axis(ABS_RZ, 0, 1023, 512);
    wired.Axis(ABS_HAT0X, -1, 1, -1).Axis(ABS_HAT0Y, -1, 1, 1);
    wired.Key(BTN_SOUTH, true).Key(BTN_X, true).Key(BTN_Y).Key(BTN_TR, true).Key(BTN_START, true);
    ASSERT_TRUE(IsGamePad(wired.Get()));
    GamePadState state = TranslateGamePad(wired.Get());
    EXPECT_TRUE(state.connected);
    EXPECT_EQ(state.buttons, PAD_A | PAD_X | PAD_RIGHT_SHOULDER | PAD_START | PAD_LEFT | PAD_DOWN);
    EXPECT_EQ(state.leftx, 32767);
    // Evdev counts downwards as positive, so the sign is turned. -32768 would become 32768, which
    // 16 signed bits can't hold, and ends at 32767.
    EXPECT_EQ(state.lefty, 32767); // up
    EXPECT_EQ(state.rightx, 0);
    EXPECT_NEAR(state.righty, -16384, 1);
    EXPECT_EQ(state.lefttrigger, 255);
    // 512 * 255 / 1023 is 127.6, which is rounded up.
    EXPECT_EQ(state.righttrigger, 128);

    Device wireless(SONY); // all axes of 8 bits; the second stick lies on those of the triggers, which are buttons
    wireless.Axis(ABS_X, 0, 255, 0).Axis(ABS_Y, 0, 255, 255).Axis(ABS_Z, 0, 255, 255).Axis(ABS_RZ, 0, 255, 0);
    // BTN_WEST is the same code as BTN_Y, yet on this pad it has to come out as X.
    wireless.Key(BTN_SOUTH).Key(BTN_WEST, true).Key(BTN_TL2, true).Key(BTN_DPAD_UP, true);
    state = TranslateGamePad(wireless.Get());
    EXPECT_EQ(state.buttons, PAD_X | PAD_UP);
    EXPECT_EQ(state.leftx, -32768);
    EXPECT_EQ(state.lefty, -32768);
    EXPECT_EQ(state.rightx, 32767);
    EXPECT_EQ(state.righty, 32767);
    // A trigger that is only a button gives either nothing or the full 255.
    EXPECT_EQ(state.lefttrigger, 255);
    EXPECT_EQ(state.righttrigger, 0);

    Device keyboard(MICROSOFT);
    // Neither the maker nor an axis is enough to make it a pad.
    keyboard.Key(KEY_A).Axis(ABS_X, 0, 0, 0);
    EXPECT_FALSE(IsGamePad(keyboard.Get()));
}

TEST(GamePadTest, ReadsNothingWhereNothingIs)
{
    for (const int index : { -1, 0, 3, 4, 1000 })
    {
        EXPECT_FALSE(ReadGamePad(index).connected);
        // There is no result to check; the call only has to return.
        RumbleGamePad(index, 1, 1);
    }
}
