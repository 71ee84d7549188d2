/*
 * Pins down the calls of String and WString: cutting, searching, changing, reading and writing
 * numbers, and conversion between UTF-8, UTF-16, Latin-1 and JSON. Tests on TextFunctions run once
 * for each width, so both must give the same answers from the same narrow literals. The conversion
 * tests then cover what differs, above all broken input, which is replaced or read byte by byte.
 */
#include "Core/WString.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <random>

using namespace Corvane;

namespace
{

/// One list of calls for both widths of text.
template<class T>
class TextFunctions : public testing::Test
{
};

using Widths = testing::Types<String, WString>;
TYPED_TEST_SUITE(TextFunctions, Widths);

template<class T>
std::vector<T> Texts(std::initializer_list<const char*> list)
{
    return std::vector<T>(list.begin(), list.end());
}

}

TYPED_TEST(TextFunctions, CutAndFind)
{
    using T = TypeParam;
    const T abc = "abc", abcd = "abcd";
    EXPECT_EQ(abc.Left(0), T(""));
    EXPECT_EQ(abc.Left(100), abc);
    EXPECT_EQ(abc.Right(-1), T(""));
    EXPECT_EQ(abc.Right(2), T("bc"));
    EXPECT_EQ(abc.Mid(1, 100), T("bc"));
    EXPECT_EQ(abc.Mid(5, 1), T(""));
    EXPECT_EQ(abcd.Mid(-1, 2), abc); // a negative start lengthens the piece
    // The lengthened count would be INT32_MAX + 1 here, which must not overflow into a negative
    // number.
    EXPECT_EQ(abcd.Mid(-1, INT32_MAX), abcd);
    EXPECT_EQ(abc.Find("b"), 1);
    EXPECT_EQ(abc.Find("z"), -1);
    EXPECT_EQ(abc.Find("a", -1), -1);
    EXPECT_EQ(abc.Find("", 2), 2);
    EXPECT_EQ(abc.Find("", 4), -1);
    EXPECT_TRUE(abc.StartsWith(""));
    EXPECT_FALSE(abc.StartsWith("abcd"));
}

TYPED_TEST(TextFunctions, Change)
{
    using T = TypeParam;
    // Inserted text is not searched again, or this would not end.
    EXPECT_EQ(T("aaa").Replace("a", "aa"), T("aaaaaa"));
    EXPECT_EQ(T("aaa").Replace("", "x"), T("aaa"));
    EXPECT_EQ(T(" \t\r\nx\n ").Trim(), T("x"));
    EXPECT_EQ(T(" \t ").Trim(), T(""));
    // The four signs are the direct neighbours of A to Z and a to z, where a range check that is
    // off by one would show.
    EXPECT_EQ(T("aZ[{@`").Upper().Lower(), T("az[{@`"));
    // An empty separator splits at runs of white space, and a run at either edge leaves an empty
    // piece. A comma splits at each occurrence.
    EXPECT_EQ(T("a\t\tb  c").Split(""), Texts<T>({ "a", "b", "c" }));
    EXPECT_EQ(T(" a ").Split(""), Texts<T>({ "", "a", "" }));
    EXPECT_EQ(T("a,,b,").Split(","), Texts<T>({ "a", "", "b", "" }));
    EXPECT_EQ(T("").Split(","), Texts<T>({ "" }));
    EXPECT_EQ(T("secret").Xor("key").Xor("key"), T("secret"));
    EXPECT_EQ(T("secret").Xor(""), T("secret"));
    // The text is long enough to live on the heap, so the old pointer shows what Wipe left behind.
    // Wipe must overwrite the characters and keep the allocation, or the loop below would read
    // freed memory.
    T password = "a password that is too long to be kept inside the object";
    const auto storage = password.data();
    const size_t length = password.size();
    password.Wipe();
    EXPECT_TRUE(password.empty());
    for (size_t i = 0; i < length; ++i) ASSERT_EQ(storage[i], 0) << i;
}

TYPED_TEST(TextFunctions, Numbers)
{
    using T = TypeParam;
    const std::pair<T, const char*> texts[] = {
        { T(true), "True" },
        { T(-5), "-5" },
        { T(INT64_MIN), "-9223372036854775808" },
        { T(UINT64_MAX), "18446744073709551615" },
        { T(1.0f), "1" },
        { T(0.1), "0.1" },
        { T(0.1f), "0.1" },
        { T(1000000.0), "1e+06" },
        { T(0.00001), "1e-05" },
        { T(3.14159265), "3.14159" },
        { T('A'), "A" },
        { T(65), "65" },
    };
    for (const auto& [text, expected] : texts) EXPECT_EQ(text, T(expected));

    // Reading stops at the first character that does not fit, so 0x10 is 0, and a sign must touch
    // its digits.
    const std::pair<const char*, double> numbers[] = {
        { " 12x", 12 }, { "+7", 7 },   { "-2147483648", -2147483648.0 }, { "", 0 }, { "x1", 0 },
        { "- 1", 0 },   { "0x10", 0 },
    };
    for (const auto& [text, number] : numbers) EXPECT_EQ(T(text).ToInt(), number) << text;
    EXPECT_EQ(T("99999999999999999999").ToInt(), INT32_MAX);
    EXPECT_EQ(T("-99999999999999999999").ToInt(), INT32_MIN);
    EXPECT_EQ(T(" -.5e1x").ToFloat(), -5);
    EXPECT_EQ(T("1e").ToFloat(), 1);
    EXPECT_EQ(T("inf").ToFloat(), 0);
    EXPECT_EQ(T("1e999").ToFloat(), std::numeric_limits<double>::infinity());
    EXPECT_EQ(T("1e-999").ToFloat(), 0);
    // This is 1e399: its leading zero must not pass it off as too small.
    EXPECT_EQ(T("0.1e400").ToFloat(), std::numeric_limits<double>::infinity());
}

TEST(String, HexadecimalNumbersKeepEveryDigit)
{
    EXPECT_EQ(Dec("123456789abcdef1"), 0x123456789ABCDEF1u);
    EXPECT_EQ(Dec("FF"), 255u);
    // A character that is no hexadecimal digit counts as 0, so 1x0 is read as 1, 0, 0. That is
    // also why a 0x prefix does no harm.
    EXPECT_EQ(Dec("1x0"), 0x100u);
    EXPECT_EQ(Dec("g1"), 1u);
    EXPECT_EQ(Hex(0), "0x0");
    EXPECT_EQ(Hex(Dec("0x123456789abcdef1")), "0x123456789abcdef1");
}

TEST(String, RecognisesUtf8)
{
    for (const char* text : { "", "plain", "\xC3\xA9", "\xE2\x82\xAC", "\xF0\x9F\x98\x80" })
        EXPECT_TRUE(String(text).IsUtf8()) << text;
    // In order: a lead byte without its follower, a follower alone, a wrong follower, an encoded
    // surrogate, a five-byte form and two cut-off ends.
    for (const char* text : { "\xC3", "\x80", "\xC3(", "\xED\xA0\x80", "\xF8\x88\x80\x80\x80", "a\xE2\x82", "\xED" })
        EXPECT_FALSE(String(text).IsUtf8()) << text;
}

TEST(String, ACopyIsAnObjectOfItsOwn)
{
    const auto text = std::make_shared<String>("x");
    String copy = *text;
    // The copy does not take over the owner of its source, and no shared_ptr holds it, so Self has
    // nothing to return.
    EXPECT_THROW(copy.Self(), std::bad_weak_ptr);
    EXPECT_EQ(text->Self(), text);
}

TEST(WString, ConvertsNarrowText)
{
    EXPECT_EQ(WString("\xC3\xA9"), WString(u"\u00E9"));
    EXPECT_EQ(WString("\xE9 B"), WString(u"\u00E9 B")); // no UTF-8: one unit a byte
    EXPECT_EQ(WString("\xF0\x9F\x98\x80"), WString(u"\U0001F600"));
    // These bytes decode to 0x1FFFFF, beyond the last code point 0x10FFFF, and become a single
    // replacement character.
    EXPECT_EQ(WString("\xF7\xBF\xBF\xBF"), WString(u"\uFFFD"));
    EXPECT_EQ(WString(static_cast<const char*>(nullptr)), WString());
    EXPECT_EQ(WString(static_cast<unsigned char>(65)), WString(u"65"));
    EXPECT_EQ(WString(u"\u00E9\u20AC").ToLatin1(), "\xE9?");
    const char16_t lone[] = { 'a', 0xD800, ',', 0xDC00, 0 };
    EXPECT_EQ(WString(lone).ToUtf8(), "a\xEF\xBF\xBD,\xEF\xBF\xBD");

    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i)
    {
        std::u32string codes;
        for (int k = 0; k < 20; ++k)
        {
            const char32_t code = random() % 0x110000;
            codes += code >= 0xD800 && code < 0xE000 ? U'x' : code;
        }
        WString text;
        for (const char32_t code : codes)
        {
            // Above 0xFFFF a pair is needed. 0xD7C0 is 0xD800 less 0x40, which takes off 0x10000
            // in the same step: 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 + 0x200 = 0xDE00.
            if (code < 0x10000)
                text += WString(std::u16string(1, static_cast<char16_t>(code)));
            else
                text += std::u16string{ static_cast<char16_t>(0xD7C0 + (code >> 10)),
                                        static_cast<char16_t>(0xDC00 + code % 1024) };
        }
        const String narrow = text.ToUtf8();
        ASSERT_TRUE(narrow.IsUtf8());
        ASSERT_EQ(WString(narrow), text);
        ASSERT_NO_THROW(nlohmann::json(narrow).dump());
        std::string bytes;
        for (int k = 0; k < 12; ++k) bytes += static_cast<char>(random());
        ASSERT_TRUE(WString(bytes).ToUtf8().IsUtf8());
    }
}

TEST(WString, ReadsJson)
{
    // Array elements are UTF-16 units, and a negative one empties the whole text.
    EXPECT_EQ(WString(nlohmann::json::parse("[72, 105]")), WString(u"Hi"));
    EXPECT_EQ(WString(nlohmann::json::parse("[72, -1]")), WString());
    EXPECT_EQ(WString(nlohmann::json::parse("\"caf\\u00e9\"")), WString(u"caf\u00E9"));
    EXPECT_EQ(WString(nlohmann::json(true)), WString());
    EXPECT_EQ(String(nlohmann::json(-3)), "-3");
}

TEST(WString, MatchesWildcards)
{
    // A star works on either side, but a question mark only in the text: ?b? matches abc and not
    // the reverse. A star may stand for nothing, as in ab against ab*.
    const struct
    {
        const char *text, *other;
        bool match;
    } cases[] = {
        { "abc", "a*c", true },
        { "a*c", "abc", true },
        { "?b?", "abc", true },
        { "abc", "?b?", false },
        { "ab", "ab*", true },
        { "", "*", true },
        { "", "*a", false },
        { "a?", "a", false },
        { "*ab", "*b", false },
        { "a", "a**", false },
        { "photo.final.png", "*.png", true },
        { "photo.png.txt", "*.png", false },
    };
    for (const auto& entry : cases)
        EXPECT_EQ(WString(entry.text).Match(entry.other), entry.match) << entry.text << " " << entry.other;
    // Trying every way to share 3000 letters among ten stars would practically never finish.
    const WString text(std::u16string(3000, u'a')), pattern = WString(u"*a*a*a*a*a*a*a*a*a*b");
    EXPECT_FALSE(text.Match(pattern)); // ends
}
