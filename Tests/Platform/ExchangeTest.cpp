/*
 * Exchanges clipboard text, dropped files and raw bytes with other programs and checks what
 * arrives on either side. OtherProgram plays the partner for clipboard and drops and answers
 * through futures, which Get collects. For raw bytes the partner is a second run of this same
 * executable, which goes into the disabled Receiver test.
 */
#include "Tests/Platform/OtherProgram.h"
#include "Tests/Platform/WindowTest.h"

#include <chrono>
#include <cstring>
#include <filesystem>

using namespace Corvane::Platform;

class ExchangeTest : public WindowTest
{
protected:
    template<class T>
    T Get(std::future<T> result)
    {
        // Looks without waiting, so that control goes back to Until in between. On X11 the owner
        // of the clipboard has to answer for it, which a program blocked in get() couldn't do.
        EXPECT_TRUE(Until([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        return result.get();
    }
};

TEST_F(ExchangeTest, GivesTheClipboardToOtherPrograms)
{
    SetClipboard(u"na\u00EFve \u20AC");
    EXPECT_EQ(GetClipboard(), u"na\u00EFve \u20AC");
    EXPECT_EQ(Get(OtherProgram::ReadClipboard()), "na\xC3\xAFve \xE2\x82\xAC");
    // STRING means Latin-1: the accented letter is the single byte EF, while the euro sign has no
    // place there and turns into a question mark.
    EXPECT_EQ(Get(OtherProgram::ReadClipboard("STRING")), "na\xEFve ?");
    EXPECT_EQ(Get(OtherProgram::ReadClipboard("image/png")), "");

    std::string text; // more than goes into one answer
    while (text.size() < 1'000'000) text += std::to_string(text.size()) + " ";
    SetClipboard(std::u16string(text.begin(), text.end()));
    EXPECT_TRUE(Get(OtherProgram::ReadClipboard()) == text);
}

TEST_F(ExchangeTest, TakesTheClipboardFromOtherPrograms)
{
    using OtherProgram::Clipboard;
    SetClipboard(u"own");
    const std::string longtext(12'345, 'x');
    // In the broken text a lead byte lacks its second one: it becomes U+FFFD, and the bracket
    // after it stays. The old form is Latin-1, where FC and DF are a letter each.
    const struct
    {
        Clipboard::Manner manner;
        std::string text;
        std::u16string expected;
    } cases[] = {
        { Clipboard::AT_ONCE, "gr\xC3\xBC\xC3\x9F \xF0\x9F\x98\x80", u"gr\u00FC\u00DF \U0001F600" },
        { Clipboard::AT_ONCE, "broken \xC3(", u"broken \uFFFD(" },
        { Clipboard::IN_PARTS, longtext, std::u16string(longtext.begin(), longtext.end()) },
        { Clipboard::OLD_FORM, "gr\xFC\xDF", u"gr\u00FC\u00DF" },
        { Clipboard::SILENT, "never told", u"" },
    };
    for (const auto& [manner, text, expected] : cases)
    {
        const Clipboard other(text, manner);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(GetClipboard(manner == Clipboard::SILENT ? 100 : 500), expected);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(500));
    }
    EXPECT_EQ(GetClipboard(), u""); // the owner is gone

    SetClipboard(u"first");
    const Clipboard other("other", Clipboard::AT_ONCE);
    SetClipboard(u"again"); // before the loss was heard of
    // Handles the late notice that the first text was replaced, which mustn't clear the newer one.
    PumpAll();
    EXPECT_EQ(GetClipboard(), u"again");
}

TEST_F(ExchangeTest, TakesDroppedFiles)
{
    const Id window = Open({ .frame = { 100, 100, 300, 200 }, .titled = true, .acceptfiles = true });
    // Comment lines and other schemes are to be skipped and the name of the machine dropped. %20
    // and %2B are decoded, but a % without digits stays as it is.
    const std::string list = "# from a file manager\r\n"
                             "file:///home/ann/two%20words%2B.txt\r\n"
                             "https://example.com/not-a-file\r\n"
                             "file://machine/gr%C3%BC%C3%9F%\r\n";
    EXPECT_TRUE(Get(OtherProgram::DropFiles(window, { 140, 130 }, list)));
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].files, (std::vector<std::u16string>{ u"/home/ann/two words+.txt", u"/gr\u00FC\u00DF%" }));
    EXPECT_EQ(Listen(), "drop:40,30");

    EXPECT_FALSE(Get(OtherProgram::DropFiles(window, { 140, 130 }, "")));
    SetEnabled(window, false);
    EXPECT_FALSE(Get(OtherProgram::DropFiles(window, { 140, 130 }, list)));
    EXPECT_EQ(Listen(), "");
}

namespace
{

constexpr char16_t RECEIVER_TITLE[] = u"receives data \u2026";

std::vector<std::byte> MakeBytes(size_t size)
{
    std::vector<std::byte> bytes(size);
    // The product comes before the shift, so the bytes go 0, 3, 7, 11 and repeat only after 2048
    // of them.
    for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::byte>(i * 31 >> 3);
    return bytes;
}

}

// The second copy of the program: answers with the size that it got, and ends when it gets nothing.
TEST_F(ExchangeTest, DISABLED_Receiver)
{
    Open({ .title = RECEIVER_TITLE, .frame = { 500, 500, 100, 100 }, .titled = true });
    bool done = false;
    answer = [&](const Message& message)
    {
        if (message.type != MessageType::DATA) return;
        EXPECT_EQ(message.bytes, MakeBytes(message.code));
        done = message.bytes.empty();
    };
    while (!done) Pump(true);
    // The exit code is 0 only if no check failed, which is how the sender learns of it through
    // Wait.
    std::_Exit(HasFailure());
}

TEST_F(ExchangeTest, SendsDataToAnotherCopy)
{
    Companion receiver(Companion::Run("Receiver"));
    std::vector<Id> found;
    ASSERT_TRUE(Until([&] { return !(found = FindWindows(RECEIVER_TITLE)).empty() && IsVisible(found[0]); }));
    EXPECT_EQ(found.size(), 1u);
    // A title has to match as a whole; its beginning isn't enough.
    EXPECT_TRUE(FindWindows(u"receives data").empty());
    EXPECT_EQ(GetProgramOf(found[0]), std::filesystem::read_symlink("/proc/self/exe").string());

    // The size goes along as the code, from which the receiver makes the bytes to expect. 0 has to
    // come last, since it ends the receiver.
    for (const int size : { 5, 1'000'000, 0 }) EXPECT_TRUE(SendData(found[0], size, MakeBytes(size))) << size;
    EXPECT_EQ(receiver.Wait(), 0);
    EXPECT_FALSE(SendData(found[0], 1, MakeBytes(1)));
}

TEST_F(ExchangeTest, SendsDataToItself)
{
    const Id window = Open({ .frame = { 100, 100, 100, 100 }, .titled = true });
    // The code differs from the size to show that it is passed on as given.
    EXPECT_TRUE(SendData(window, 7, MakeBytes(3)));
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].bytes, MakeBytes(3));
    EXPECT_EQ(Listen(), "data:7");
}
