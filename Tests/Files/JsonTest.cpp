/*
 * Checks how JSON is read from strings, files and streams and how it is written back. The same
 * texts go through ParseJson, LoadJson and ReadJson, which report trouble differently: by null, by
 * false or by an exception. Further tests place binary data behind the JSON in a stream, move its
 * end across a block border, and convert tables to files and back.
 */
#include "Files/Json.h"
#include "Folder.h"

#include "Tests/Support/PrintLog.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

using nlohmann::json;

class JsonTest : public FolderTest
{
};

TEST_F(JsonTest, EachReaderHasItsAnswerToEachText)
{
    // Nesting of 1000 is accepted and 1001 is refused, so these two texts sit on either side of
    // the limit.
    const std::string deep(1001, '['), shallow = std::string(1000, '[') + std::string(1000, ']');
    const json value = { { "a", 1 } }, fails = "throws";
    // The fields after the text are the expected results of ParseJson, ReadJson and LoadJson.
    // False means that no array or object begins here; the string "throws" marks texts that begin
    // well and then break. Brackets inside a string do not count as nesting, nor does an escaped
    // quote end it, as the last case shows.
    const struct
    {
        std::string text;
        json parsed, read, loaded;
    } cases[] = {
        { "", nullptr, false, nullptr },
        { " \n\t", nullptr, false, false },
        { "\"text\"", nullptr, false, false },
        { "x{\"a\":1}", nullptr, false, false },
        { "{\"a\":1", nullptr, fails, nullptr },
        { "{\"a\":1]", nullptr, fails, nullptr },
        { "{\"a\":}", nullptr, fails, nullptr },
        { " {\"a\":1}\r\n", value, value, value },
        { "\xEF\xBB\xBF{\"a\":1}", value, value, value },
        { "[]", json::array(), json::array(), json::array() },
        { deep + std::string(1001, ']'), nullptr, fails, nullptr },
        { "{\"" + deep + "\\\"" + deep + "\":1}",
          { { deep + "\"" + deep, 1 } },
          { { deep + "\"" + deep, 1 } },
          { { deep + "\"" + deep, 1 } } },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.text.substr(0, 20));
        const PrintLog log;
        EXPECT_EQ(ParseJson(test.text), test.parsed);
        Put("a.json", test.text);
        EXPECT_EQ(LoadJson(u"a.json"), test.loaded);
        // Counts the lines of ParseJson and LoadJson together: one for a broken text, none for a
        // text without a beginning. ReadJson runs later because it throws instead.
        EXPECT_EQ(log.GetLines().size(), test.read == fails ? 1u : 0u);
        const auto stream = CreateBufferStream(MakeBuffer(test.text));
        if (test.read == fails)
            EXPECT_THROW(ReadJson(stream), json::parse_error);
        else
            EXPECT_EQ(ReadJson(stream), test.read);
    }
    EXPECT_EQ(LoadJson(u"missing.json"), nullptr);
    EXPECT_TRUE(ParseJson(shallow).is_array());
}

TEST_F(JsonTest, BinaryDataMayFollow)
{
    const auto stream = CreateBufferStream();
    stream->WriteInt(7);
    WriteJson({ { "size", 2 } }, stream);
    stream->WriteByte(0);
    stream->WriteShort(0xABCD);
    stream->WriteString("  x", false);

    // Passes over the four bytes of the integer. ReadJson then also takes the zero byte behind the
    // JSON, or the short would be read one byte too early.
    stream->Seek(4);
    EXPECT_EQ(ReadJson(stream), json({ { "size", 2 } }));
    EXPECT_EQ(stream->ReadShort(), 0xABCD);
    // The blanks are skipped and the x is consumed before the answer is false.
    EXPECT_EQ(ReadJson(stream), false);
    EXPECT_TRUE(stream->Eof()) << "just after the byte that is no beginning";
}

TEST_F(JsonTest, ALongTextMayEndOrEscapeAtTheSeamOfTwoPieces)
{
    // Thirteen lengths move the closing quote, or the escaped quote in the tail, step by step
    // across byte 65536. The 1001 brackets behind that quote would exceed the nesting limit if the
    // reader lost track of being inside a string.
    for (int length = 65536 - 12; length <= 65536; length++)
        for (const std::string& tail : { std::string(), '"' + std::string(1001, '[') })
        {
            const json value = { std::string(length, 'x') + tail };
            const auto stream = CreateBufferStream();
            ASSERT_TRUE(WriteJson(value, stream) && stream->WriteByte(0) && stream->WriteByte(7));
            stream->Seek(0);
            EXPECT_TRUE(ReadJson(stream) == value && stream->ReadByte() == 7) << length;
        }
}

TEST_F(JsonTest, SavedTextIsPlain)
{
    EXPECT_TRUE(SaveJson({ { "a", { 1, "caf\xC3\xA9" } }, { "b", "bad \xFF" } }, u"a.json"));
    // The byte FF is not valid UTF-8 and is saved as the replacement character, EF BF BD, instead
    // of making the save fail.
    EXPECT_EQ(Get("a.json"), "{\n\t\"a\": [\n\t\t1,\n\t\t\"caf\xC3\xA9\"\n\t],\n\t\"b\": \"bad \xEF\xBF\xBD\"\n}");
    EXPECT_FALSE(SaveJson(1, u"missing/a.json"));
}

TEST_F(JsonTest, TablesComeFromTextOrFile)
{
    quillmere::table table;
    table["volume"] = 0.5;
    // An entry that is nil is left out of the file, as the comparison below shows.
    table["none"] = quillmere::table(nullptr);
    table["names"][0] = "caf\xC3\xA9";
    EXPECT_TRUE(SaveTable(table, u"a.json"));
    EXPECT_EQ(json::parse(Get("a.json")), json({ { "volume", 0.5 }, { "names", { "caf\xC3\xA9" } } }));

    EXPECT_EQ(LoadTable(u"a.json")["names"][0].ToString(), "caf\xC3\xA9");
    // The leading blank does not stop LoadTable from taking its argument as JSON text rather than
    // as a file name.
    EXPECT_EQ(LoadTable(u" {\"a\": [1, 2]} ")["a"][1].ToInteger(), 2);
    EXPECT_EQ(ParseTable("[1, 2]").GetSize(), 2);
    EXPECT_EQ(LoadTable(ReadFile(u"a.json"))["volume"].ToFloat(), 0.5f);
    const PrintLog log;
    Put("bad.json", "{1}");
    for (const auto& none : { LoadTable(u"missing"), LoadTable(u"bad.json"), ParseTable("5"), ParseTable("{"),
                              LoadTable(CreateBufferStream(MakeBuffer("[1"))) })
        EXPECT_TRUE(none.IsNil());
    EXPECT_EQ(log.GetLines().size(), 2u);
}

}
