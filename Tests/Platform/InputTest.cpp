/*
 * Sends pointer and key input and compares the messages that reach the windows, written out as
 * text by Listen. Cases within a test build on each other, since the pointer stays where the last
 * one left it and clicks are counted across them. Some tests switch the keyboard layout or the
 * repeat rate of the whole display, and set it back at their end for those that follow.
 */
#include "Tests/Input.h"
#include "Tests/Platform/OtherProgram.h"
#include "Tests/Platform/WindowTest.h"

#include "GUI/KeyCode.h"

#include <cstdlib>
#include <set>

using namespace Corvane;
using namespace Corvane::Platform;

class InputTest : public WindowTest
{
protected:
    void Check(std::initializer_list<std::pair<std::function<void()>, std::string>> cases)
    {
        for (const auto& [act, told] : cases)
        {
            act();
            EXPECT_EQ(Listen(), told);
        }
    }
};

// A second click on the same spot is told as double, and the third starts over with down. Another
// button or a move of 3 in between also breaks the pair. The wheel gives one message of 120 for
// each notch, with the sign turned.
TEST_F(InputTest, TellsClicksInOrder)
{
    Open({ .frame = { 100, 100, 300, 200 }, .titled = true });
    // Raw motion is the way from the last position, so -1449,-1079 means that the pointer is
    // expected to start at 1599,1199. A move is told within the window: 150,120 less its corner at
    // 100,100 is 50,20.
    Check({
        { [] { Input::Move(150, 120); }, "raw:-1449,-1079 move:50,20" },
        { [] { Input::Click(); }, "down:1 up:1" },
        { [] { Input::Click(); }, "double:1 up:1" },
        { [] { Input::Click(); }, "down:1 up:1" },
        { [] { Input::Click(2); }, "down:2 up:2" },
        { [] { Input::Click(1); }, "down:1 up:1" },                           // another button in between
        { [] { Input::Click(153, 120); }, "raw:3,0 move:53,20 down:1 up:1" }, // too far away
        { [] { Input::Click(4); }, "down:4 up:4" },
        { [] { Input::Click(5); }, "down:5 up:5" },
        { [] { Input::Click(6); }, "down:6 up:6" },
        { [] { Input::Wheel(1); }, "wheel:-120" },
        { [] { Input::Wheel(-2); }, "wheel:120 wheel:120" },
    });
}

TEST_F(InputTest, FollowsDragsOutOfTheWindow)
{
    Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    // While the button is held the window keeps getting moves from outside, even with negative
    // places: 90 - 100 is -10. The leave waits for the release, and after it only raw motion is
    // told.
    Check({
        { [] { Input::Move(150, 150); }, "raw:-1449,-1049 move:50,50" },
        { [] { Input::Press(); }, "down:1" },
        { [] { Input::Move(90, 300); }, "raw:-60,150 move:-10,200" },
        { [] { Input::Release(); }, "up:1 leave" },
        { [] { Input::Move(92, 300); }, "raw:2,0" },
    });
}

TEST_F(InputTest, NamesKeysAndCharacters)
{
    Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    // Keys are told by code and characters by UTF-16 unit, so the last case, one sign beyond 16
    // bits, comes as two. Control with C gives 3, as C is the third letter. Delete, arrows and F10
    // give no character.
    Check({
        { [] { Input::Key(KEY_A); }, "key:65 char:97 keyup:65" },
        { [] { Input::Key(KEY_SHIFT, KEY_A); }, "key:16 key:65 char:65 keyup:65 keyup:16" },
        { [] { Input::Key(KEY_CONTROL, KEY_C); }, "key:17 key:67 char:3 keyup:67 keyup:17" },
        { [] { Input::Key(KEY_D1); }, "key:49 char:49 keyup:49" },
        { [] { Input::Key(KEY_SEMICOLON); }, "key:186 char:59 keyup:186" },
        { [] { Input::Key(KEY_BACKSPACE); }, "key:8 char:8 keyup:8" },
        { [] { Input::Key(KEY_ENTER); }, "key:13 char:13 keyup:13" },
        { [] { Input::Key(KEY_DELETE); }, "key:46 keyup:46" },
        { [] { Input::Key(KEY_LEFT); }, "key:37 keyup:37" },
        { [] { Input::Key(KEY_F10); }, "key:121 keyup:121" },
        { [] { Input::Key(KEY_ALT, KEY_F); }, "key:18 key:70 char:102 keyup:70 keyup:18" },
        { [] { Input::Type(u"\x00DF"); }, "char:223" },
        { [] { Input::Type(u"\xD83D\xDE00"); }, "char:55357 char:56832" },
    });
}

TEST_F(InputTest, RepeatsHeldKeys)
{
    ASSERT_EQ(std::system("xset r rate 30 50"), 0);
    Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    Input::KeyDown(KEY_A);
    // Six messages are three pairs of key and character, so at least two repeats.
    EXPECT_TRUE(Until([&] { return messages.size() >= 6; }));
    Input::KeyUp(KEY_A);
    const std::string told = Listen();
    // Two pairs with their spaces take 30 characters, and the next "key" makes 33.
    EXPECT_EQ(told.substr(0, 33), "key:65 char:97 key:65 char:97 key");
    // "keyup:65" has 8 characters, so the first one found is also the end of the text.
    EXPECT_EQ(told.find("keyup"), told.size() - 8); // only at the end
    ASSERT_EQ(std::system("xset r rate"), 0);
}

TEST_F(InputTest, EveryKeyHasACodeOfItsOwn)
{
    // The code belongs to the key and not to its sign: the upper row of the Czech keyboard types
    // accented letters but still has the codes of the digits.
    const struct
    {
        const char* keyboard;
        std::vector<std::string> keys; // by their signs
        std::vector<int> codes;
    } cases[] = {
        { "de",
          { "ssharp", "dead_acute", "udiaeresis", "plus", "odiaeresis", "adiaeresis", "dead_circumflex", "numbersign",
            "comma", "period", "minus", "less" },
          { 219, 221, 186, 187, 192, 222, 220, 191, 188, 190, 189, 226 } },
        { "cz",
          { "plus", "ecaron", "scaron", "ccaron", "rcaron", "zcaron", "yacute", "aacute", "iacute", "eacute" },
          { '1', '2', '3', '4', '5', '6', '7', '8', '9', '0' } },
        { "fr", { "apostrophe", "minus", "semicolon", "equal" }, { '4', '6', 190, 187 } },
        { "us -variant dvorak", { "semicolon", "w", "slash", "minus" }, { 186, 'W', 191, 189 } },
        { "us -variant intl", { "dead_grave", "dead_acute" }, { 192, 222 } },
    };
    Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.keyboard);
        ASSERT_EQ(std::system(("setxkbmap " + std::string(test.keyboard)).c_str()), 0);
        // Drops whatever the change of layout has brought, so that the first key is compared
        // alone.
        Listen();
        for (size_t i = 0; i < test.keys.size(); ++i)
        {
            OtherProgram::TapKey(test.keys[i]);
            // Seven characters hold "key:219" or, for a code of two digits, "key:49 " with the
            // space, so that a longer code can't pass for it. What follows isn't compared, as dead
            // keys give no character.
            EXPECT_EQ(Listen().substr(0, 7), ("key:" + std::to_string(test.codes[i]) + " ").substr(0, 7))
                << test.keys[i];
        }
    }
    ASSERT_EQ(std::system("setxkbmap us"), 0);
}

TEST_F(InputTest, KnowsOtherKeyboards)
{
    Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    // The inner lambda copies the pointer, because it runs after the call of tap has ended.
    const auto tap = [](const char* symbol) { return [=] { OtherProgram::TapKey(symbol); }; };

    ASSERT_EQ(std::system("setxkbmap fr"), 0);
    Check({
        { tap("a"), "key:65 char:97 keyup:65" }, { tap("ampersand"), "key:49 char:38 keyup:49" }, // the key of digit 1
    });
    OtherProgram::TapKey("dead_circumflex");
    OtherProgram::TapKey("e");
    // The dead key gives no character itself but joins the next one, where 234 is e with a
    // circumflex.
    EXPECT_EQ(Listen(), "key:186 keyup:186 key:69 char:234 keyup:69");

    ASSERT_EQ(std::system("setxkbmap ru"), 0);
    // The key keeps the code of the Latin letter C. With Control it also gives the same character
    // 3 as on a Latin keyboard, so shortcuts go on working.
    Check({
        { tap("Cyrillic_es"), "key:67 char:1089 keyup:67" },
        { [&]
          {
              Input::KeyDown(KEY_CONTROL);
              OtherProgram::TapKey("Cyrillic_es");
              Input::KeyUp(KEY_CONTROL);
          },
          "key:17 key:67 char:3 keyup:67 keyup:17" },
    });
    ASSERT_EQ(std::system("setxkbmap us"), 0);
    // Num Lock turns the same key from Home into the digit 7. It is tapped a second time to leave
    // the lock as it was.
    Check({ { tap("KP_Home"), "key:36 keyup:36" },
            { [&]
              {
                  OtherProgram::TapKey("Num_Lock");
                  OtherProgram::TapKey("KP_Home");
                  OtherProgram::TapKey("Num_Lock");
              },
              "key:144 keyup:144 key:103 char:55 keyup:103 key:144 keyup:144" } });
}

TEST_F(InputTest, FollowsThePointerFromWindowToWindow)
{
    const Id window = Open({ .frame = { 100, 100, 300, 200 }, .titled = true });
    const Id child = Open({ .frame = { 50, 50, 100, 100 }, .parent = window, .child = true }, false);
    // The frame of the child is relative to its parent: 100 + 50 + 1 is 151.
    EXPECT_EQ(ToScreen(child, { 1, 2 }), (Point{ 151, 152 }));
    Input::Move(110, 110);
    Input::Move(160, 170);
    Input::Move(110, 110);
    PumpAll();
    std::erase_if(messages, [](const Message& message)
                  { return message.type == MessageType::RAW_MOTION || message.type == MessageType::PAINT; });
    // Reads messages directly, since the order matters together with the window that each one went
    // to.
    std::vector<std::pair<Id, MessageType>> told;
    for (const Message& message : messages) told.emplace_back(message.window, message.type);
    EXPECT_EQ(told, (std::vector<std::pair<Id, MessageType>>{ { window, MessageType::POINTER_MOVE },
                                                              { window, MessageType::POINTER_LEAVE },
                                                              { child, MessageType::POINTER_MOVE },
                                                              { child, MessageType::POINTER_LEAVE },
                                                              { window, MessageType::POINTER_MOVE } }));
}

TEST_F(InputTest, KeepsInputFromDisabledWindows)
{
    const Id window = Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    SetEnabled(window, false);
    Input::Click(120, 120);
    Input::Wheel(1);
    Input::Type(u"a");
    EXPECT_EQ(Listen(), "");
    SetEnabled(window, true);
    Input::Click(121, 120);
    // Raw 1,0 is counted from 120,120, so the pointer did move while the window was disabled. That
    // it says down and not double shows that the earlier click doesn't count.
    EXPECT_EQ(Listen(), "raw:1,0 move:21,20 down:1 up:1");
}

TEST_F(InputTest, HasEveryPointerShape)
{
    std::set<Id> pointers;
    for (int shape = int(PointerShape::ARROW); shape <= int(PointerShape::NO); ++shape)
        pointers.insert(LoadPointer(PointerShape(shape)));
    // Shapes that shared a pointer would make the set smaller.
    EXPECT_EQ(pointers.size(), 12u);
    EXPECT_FALSE(pointers.contains(0));
    EXPECT_TRUE(pointers.contains(LoadPointer(PointerShape::DRAG)));
    EXPECT_EQ(LoadPointer(PointerShape(99)), 0u);
}

TEST_F(InputTest, CapturesTheSuperKey)
{
    constexpr int super = 91;
    const Id window = Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    CaptureSuperKey(window, true);
    Input::Key(super, KEY_A);
    // The captured key itself isn't told, but the letter pressed with it arrives as usual.
    EXPECT_EQ(Listen(), "key:65 char:97 keyup:65");
    CaptureSuperKey(window, false);
    Input::Key(super);
    EXPECT_EQ(Listen(), "key:91 keyup:91");
}
