/*
 * Checks what a GamePad answers about sticks, triggers, buttons and wrong indexes, using a source
 * of pad states that the test controls. While a Pads object lives it is the platform's source, so
 * a change to its states shows in the next question to a pad, and rumble comes back in motors. It
 * has to exist before GetGamePads() is called.
 */
#include "GUI/GamePad.h"

#include "Core/Event.h"
#include "Files/System.h"
#include "Platform/GamePad.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

/// Pads that do what the test says.
struct Pads : Platform::GamePadSource
{
    // Registers itself for its lifetime; the destructor has to take the pointer back, or the
    // platform would keep one to a dead object.
    Pads() { Platform::SetGamePadSource(this); }
    ~Pads() override { Platform::SetGamePadSource(nullptr); }

    Platform::GamePadState Read(int index) override { return states[index]; }
    void Rumble(int, uint16_t left, uint16_t right) override { motors = iVec2(left, right); }

    std::array<Platform::GamePadState, 4> states;
    iVec2 motors;
};

}

TEST(GamePad, ReadsSticksAndTriggers)
{
    Pads pads;
    EXPECT_TRUE(GetGamePads().empty());
    pads.states[2].connected = true;
    const auto found = GetGamePads();
    ASSERT_EQ(found.size(), 1u);
    Platform::GamePadState& state = pads.states[2];

    // Up to 7848 the left stick counts as at rest; beyond that the values fit raw / 24918, capped
    // at 1, such as 7849 / 24918 = 0.315.
    const std::pair<int, float> sticks[] = { { 0, 0 },     { 7848, 0 },  { 7849, 0.315f },   { 24918, 1 },
                                             { 32767, 1 }, { -7848, 0 }, { -7849, -0.315f }, { -32768, -1 } };
    for (const auto& [raw, expected] : sticks)
    {
        state.leftx = state.righty = static_cast<int16_t>(raw);
        EXPECT_NEAR(found[0]->GetAxisPosition(GAMEPADAXIS_LSTICK).x, expected, 0.001) << raw;
    }
    // The right stick still counts as at rest here, where the left one would already answer.
    state.righty = 8688;
    EXPECT_EQ(found[0]->GetAxisPosition(GAMEPADAXIS_RSTICK), Vec2(0, 0));

    const std::pair<int, float> triggers[] = { { 0, 0 }, { 30, 0 }, { 255, 1 } };
    for (const auto& [raw, expected] : triggers)
    {
        state.lefttrigger = static_cast<uint8_t>(raw);
        EXPECT_EQ(found[0]->GetAxisPosition(GAMEPADAXIS_LTRIGGER), Vec2(expected, expected)) << raw;
    }
    EXPECT_EQ(found[0]->GetAxisPosition(GAMEPADAXIS_RTRIGGER), Vec2(0, 0));

    // 0.5 * 65535 = 32767.5 is rounded up to 32768, and 7 is capped at full strength, 65535.
    found[0]->Rumble(0.5f, 7);
    EXPECT_EQ(pads.motors, iVec2(32768, 65535));
}

TEST(GamePad, TellsAPressOnceToAllWhoHoldThePad)
{
    Pads pads;
    pads.states[0].connected = true;
    const auto pad = GetGamePads()[0], same = GetGamePads()[0];
    pads.states[0].buttons = Platform::PAD_A;
    EXPECT_TRUE(pad->ButtonDown(GAMEPADBUTTON_A));
    // Both pointers share one record of hits: whoever asks first uses it up for the other, while
    // ButtonDown goes on answering.
    EXPECT_TRUE(same->ButtonHit(GAMEPADBUTTON_A));
    EXPECT_FALSE(pad->ButtonHit(GAMEPADBUTTON_A));
    EXPECT_TRUE(pad->ButtonDown(GAMEPADBUTTON_A));

    pads.states[0].buttons = Platform::PAD_B;
    EXPECT_TRUE(pad->ButtonDown(GAMEPADBUTTON_B));
    // Forgets the hit, but not that the button is held.
    pad->Flush();
    EXPECT_FALSE(pad->ButtonHit(GAMEPADBUTTON_B));
    EXPECT_TRUE(pad->ButtonDown(GAMEPADBUTTON_B));

    pads.states[0] = {};
    EXPECT_FALSE(pad->GetConnected());
    EXPECT_FALSE(pad->ButtonDown(GAMEPADBUTTON_B));
}

TEST(GamePad, RefusesWhatDoesNotExist)
{
    Pads pads;
    pads.states[0].connected = true;
    const auto pad = GetGamePads()[0];
    // Gives the text of the error, or an empty one if nothing was thrown, which then fails the
    // comparison.
    const auto message = [](const std::function<void()>& act) -> std::string
    {
        try
        {
            act();
        }
        catch (const RuntimeException& error)
        {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(message([&] { pad->ButtonDown(GamePadButton(511)); }), "Button index out of range.");
    EXPECT_EQ(message([&] { pad->ButtonHit(GamePadButton(528)); }), "Button index out of range.");
    EXPECT_EQ(message([&] { pad->GetAxisPosition(GamePadAxis(12)); }), "Axis index out of range.");
    GamePad unplugged;
    // A pad made without an index throws when asked for its state, while Flush and Rumble quietly
    // do nothing.
    EXPECT_EQ(message([&] { unplugged.GetConnected(); }), "Controller index out of range.");
    unplugged.Flush();
    unplugged.Rumble(1, 1);
    EXPECT_EQ(pads.motors, iVec2());
}
