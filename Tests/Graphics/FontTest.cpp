#include "Entities/Sprites/TextLayout.h"
#include "Graphics/Font.h"
#include "Graphics/TextOrder.h"
#include "Platform/Canvas.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Files/Folder.h"
#include "Tests/Graphics/Noise.h"

using namespace Corvane;

namespace
{

constexpr const char16_t* SANS = u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

WString ListCharacters(char16_t first, char16_t last)
{
    WString text;
    for (int code = first; code <= last; ++code) text.push_back(static_cast<char16_t>(code));
    return text;
}

}

TEST(Font, CharactersStandApartInTheAtlas)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    ASSERT_TRUE(font);
    for (const int size : { 12, 40 })
    {
        for (int first = 0x20; first < 0x10000; first += 0x100)
            font->GetTextWidth(ListCharacters(first, first + 0xFF), size);
        const auto atlas = font->GetAtlas(size);
        ASSERT_TRUE(atlas);
        EXPECT_EQ(atlas->format, TEXTURE_ALPHA);
        EXPECT_GT(font->glyphs[size].size(), 5000u);
        std::vector<bool> taken(size_t(atlas->size.x) * atlas->size.y);
        for (const auto& [code, glyph] : font->glyphs[size])
        {
            ASSERT_LE(glyph.x + glyph.width, atlas->size.x);
            ASSERT_LE(glyph.y + glyph.height, atlas->size.y);
            ASSERT_FLOAT_EQ(glyph.left * atlas->size.x, glyph.x);
            ASSERT_FLOAT_EQ(glyph.bottom * atlas->size.y, glyph.y + glyph.height);
            if (glyph.width == 0 || glyph.height == 0) continue;
            for (int y = glyph.y; y < std::min(glyph.y + glyph.height + 1, atlas->size.y); ++y)
                for (int x = glyph.x; x < std::min(glyph.x + glyph.width + 1, atlas->size.x); ++x)
                {
                    std::vector<bool>::reference place = taken[size_t(y) * atlas->size.x + x];
                    ASSERT_FALSE(place) << code;
                    place = true;
                }
        }
    }
}

TEST(Font, MeasuresLikeTextIsLaidOut)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    ASSERT_GT(font->GetTextWidth(u"AV", 18), 0);
    const auto& glyphs = font->glyphs[18];
    const int a = glyphs.at('A').advance, v = glyphs.at('V').advance, space = glyphs.at(' ').advance;
    EXPECT_EQ(font->GetTextWidth(u"AVA", 18), 2 * a + v); // no kerning
    EXPECT_EQ(font->GetTextWidth(u"A\nA", 18), 2 * a);
    EXPECT_EQ(font->GetTextWidth(u"A\u0378A", 18), 2 * a + space); // no font has this character
    EXPECT_EQ(font->GetTextWidth(u"", 18), 0);

    EXPECT_EQ(font->GetHeight(18), glyphs.at('E').height);
    EXPECT_NEAR(font->GetLineSpacing(18) * 1.5f, 21, 1);
    const auto letter = font->GetGlyph('E', 18);
    ASSERT_TRUE(letter);
    EXPECT_EQ(letter->size, iVec2(glyphs.at('E').width, glyphs.at('E').height));
    EXPECT_GT(Alpha(letter->ReadPixel(1, letter->size.y / 2)), 128); // the stem
    EXPECT_FALSE(font->GetGlyph(0x378, 18));

    EXPECT_EQ(font->GetFontHandle(18), font->GetFontHandle(18));
    EXPECT_EQ(font->GetFontHandle(18)->MeasureText(u"AVA"), 2 * a + v);
}

/// The characters whose pictures a text shows, from left to right.
static std::u32string ReadShown(const std::shared_ptr<Font>& font, const WString& text)
{
    std::u32string shown;
    const std::vector<Vertex> vertices = LayOutText(text, { font, 18 }, TextMetrics::Tile);
    for (size_t i = 0; i < vertices.size(); i += 4)
        for (const auto& [code, glyph] : font->glyphs[18])
            if (glyph.width > 0 && glyph.left == vertices[i].texcoords.x && glyph.bottom == vertices[i].texcoords.y)
                shown += static_cast<char32_t>(code);
    return shown;
}

TEST(Font, TextsRunAsTheirReadersExpect)
{
    const std::pair<const char16_t*, const char32_t*> cases[] = {
        { u"\u05E9\u05DC\u05D5\u05DD", U"\u05DD\u05D5\u05DC\u05E9" },
        { u"ab (\u05E9\u05DC 12)", U"ab(12\u05DC\u05E9)" },
        { u"(\u05E9)\u05DC\nx", U"(\u05E9)\u05DCx" },
        { u"\u0645\u0631\u062D", U"\uFEA1\uFEAE\uFEE3" }, // joined: the forms that the letters take
        { u"a\u200Fb\u200D", U"ab" },
        { u"\u0E99\u0EC9\u0EB3", U"\u0E99\u0ECD\u0EC9\u0EB2" },    // the ring lies below the tone
        { u"E\u0301Z\u030Ce\u0323\u0302", U"\u00C9\u017D\u1EC7" }, // as a Mac writes them in names of files
        { u"soft\u00ADly", U"softly" },
        { u"\u0645\u064E\u0651", U"\uFEE1\u0651\u064E" }, // the vowel lies above the shadda
        { u"\U0001D400", U"\U0001D400" },
    };
    for (const char16_t* const path : { SANS, u"/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf" })
    {
        const auto font = LoadFont(path, LOAD_QUIET); // the second one has no Hebrew
        ASSERT_TRUE(font);
        for (const auto& [text, shown] : cases) EXPECT_EQ(ReadShown(font, text), shown) << WString(text).ToUtf8();
    }
}

TEST(Font, SyllablesAreDrawnWhole)
{
    const WString text = u"\u0939\u093F\u0928\u094D\u0926\u0940 a"; // Hindi's own name
    const std::vector<DrawnCharacter> line = ArrangeLine(text);
    ASSERT_EQ(line.size(), 4u);
    EXPECT_EQ(GetSyllable(line[0].code), text.Left(2));
    EXPECT_EQ(GetSyllable(line[1].code), text.Mid(2, 4));
    EXPECT_EQ(GetSyllable('a'), u"");

    const auto font = LoadFont(SANS, LOAD_QUIET);
    const std::vector<iVec2> places = font->LocateUnits(text, 40);
    EXPECT_EQ(places[2], places[5]);
    EXPECT_NEAR(font->GetTextWidth(text, 40), font->GetFontHandle(40)->MeasureText(text), 2);
    EXPECT_GT(font->glyphs[40].at(line[0].code).bearingy, font->GetHeight(40)) << "its vowel reaches over the line";
}

TEST(Font, PointsStandOnTheirLetters)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    for (const char16_t* const letters : { u"\u05E9\u05C1", u"\u05D5\u05B8", u"\u0628\u064E", u"\u0645\u0650" })
        for (const WString& before : { WString(), WString(u"\u05DC\u05DD"), WString(u"ab ") })
        {
            const WString text = before + letters + u"\u05DC x";
            const int letter = before.GetSize();
            SCOPED_TRACE(text.ToUtf8());
            const std::vector<iVec2> places = font->LocateUnits(text, 60);
            EXPECT_EQ(places[letter + 1], places[letter]);
            EXPECT_GT(places[letter].x, places[letter].y);
            const std::vector<Vertex> glyphs = LayOutText(text, { font, 60, 0, 1 }, TextMetrics::Tile);
            int found = 0;
            for (size_t i = 0; i < glyphs.size(); i += 4)
            {
                const float middle = (glyphs[i].position.x + glyphs[i + 1].position.x) / 2;
                found += middle > static_cast<float>(places[letter].y) && middle < static_cast<float>(places[letter].x);
            }
            EXPECT_EQ(found, 2); // the letter and its point
        }
}

TEST(Font, MarksStandClearOfLettersAndOfEachOther)
{
    struct
    {
        const char16_t* text;
        int lower, upper; // glyphs
    } const cases[] = {
        { u"\u0E97\u0EB5\u0EC8", 1, 2 }, { u"\u0E99\u0EC9\u0EB3", 1, 2 }, { u"\u0627\u064B", 0, 1 },
        { u"\u0628\u0650", 1, 0 },       { u"\u0645\u0651\u064E", 1, 2 }, { u"\u0645\u064E\u0651", 1, 2 },
    };
    const auto font = LoadFont(SANS, LOAD_QUIET);
    for (const auto& [text, lower, upper] : cases)
    {
        SCOPED_TRACE(WString(text).ToUtf8());
        const std::vector<Vertex> glyphs = LayOutText(text, { font, 60, 0, 1 }, TextMetrics::Tile);
        ASSERT_GE(glyphs.size(), 4 * WString(text).size());
        EXPECT_GT(glyphs[4 * upper].position.y, glyphs[4 * lower + 2].position.y);
    }
}

TEST(Font, ImpossibleSizesAreTold)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    PrintLog log;
    for (const int size : { 0, -5, 1025 })
    {
        EXPECT_FALSE(font->GetAtlas(size));
        EXPECT_EQ(log.GetLines().back(), "Error: Error setting font size.");
        EXPECT_EQ(font->GetHeight(size), 0);
        EXPECT_EQ(font->GetTextWidth(u"A", size), 0);
    }
}

TEST(Font, ATextHasAllItsCharactersAtEverySize)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    const WString text = ListCharacters('!', '~') + u"\u20AC\u2013\u2019" + ListCharacters(0x410, 0x44F);
    for (const int size : { 9, 128, 300, 1000 })
    {
        font->GetTextWidth(text, size);
        for (const char16_t character : text)
        {
            const auto glyph = font->GetGlyph(character, size);
            ASSERT_TRUE(glyph) << int(character) << " at " << size;
            ASSERT_NE(GetBytes(glyph).find_first_not_of('\0'), std::string::npos) << int(character) << " at " << size;
        }
    }
}

TEST(Font, SizesThatNobodyShowsMakeRoom)
{
    const auto font = LoadFont(SANS, LOAD_QUIET);
    const auto shown = font->GetTexture(30);
    int64_t most = 0;
    for (int size = 31; size < 400; size += 9)
    {
        font->GetTextWidth(u"A title that grows", size);
        font->GetTexture(size);
        int64_t pixels = 0;
        for (const auto& [kept, glyphs] : font->glyphs)
        {
            const iVec2 side = font->GetAtlas(kept)->size;
            pixels += int64_t(side.x) * side.y;
        }
        most = std::max(most, pixels);
    }
    EXPECT_LT(most, 16 << 20);
    EXPECT_EQ(font->GetTexture(30), shown);
}

class FontFile : public FolderTest
{
protected:
    static std::string ReadSans()
    {
        std::ifstream file(WString(SANS).ToUtf8(), std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
};

TEST_F(FontFile, SymbolsAreFoundByTheLettersThatTypeThem)
{
    // One character table, for Windows' symbols, with the glyphs of ASCII at U+F000 and above.
    constexpr uint16_t glyph = 0x10000 + 36 - 0xF041; // of "A"
    constexpr uint16_t table[] = { 0, 1, 3,      0,      0, 12,     4,      32,    0, 4, 4,
                                   1, 0, 0xF07E, 0xFFFF, 0, 0xF020, 0xFFFF, glyph, 1, 0, 0 };
    std::string file = ReadSans();
    const auto entry = reinterpret_cast<const uint8_t*>(file.data()) + file.find("cmap");
    size_t place = entry[8] << 24 | entry[9] << 16 | entry[10] << 8 | entry[11];
    for (const uint16_t number : table)
    {
        file[place++] = static_cast<char>(number >> 8);
        file[place++] = static_cast<char>(number);
    }
    Put("symbols.ttf", file);
    const auto font = LoadFont(u"symbols.ttf");
    ASSERT_TRUE(font);
    EXPECT_TRUE(font->GetGlyph('A', 18));
    EXPECT_EQ(font->GetTextWidth(u"AV", 18), LoadFont(SANS, LOAD_QUIET)->GetTextWidth(u"AV", 18));
}

TEST_F(FontFile, AGiantPictureOfACharacterIsLeftOut)
{
    const std::string picture("\211PNG\015\012\032\012\000\000\000\015IHDR\000\000\023\210\000\000\000\001\010\000"
                              "\000\000\000\027z\033T\000\000\000\034IDATx\332\355\3011\001\000\000\000\302\240\365"
                              "Om\012\077\240\000\000\000\000\200\273\001\023\211\000\001\240\230f\335\000\000\000"
                              "\000IEND\256B`\202",
                              85);
    constexpr int size = 18, glyphs = 6253, glyph = 36; // of "A"
    std::string file = ReadSans(), table;
    const auto add = [&table](std::initializer_list<uint32_t> numbers)
    {
        for (const uint32_t number : numbers)
            for (const int shift : { 24, 16, 8, 0 }) table += static_cast<char>(number >> shift);
    };
    const uint32_t start = 4 * (glyphs + 2), end = start + 8 + picture.size();
    add({ 1 << 16 | 1, 1, 12, size << 16 | 72 }); // a table of one size, whose glyphs begin at these places
    for (int i = 0; i <= glyphs; i++) add({ i <= glyph ? start : end });
    table += std::string("\0\0\0\0png ", 8) + picture;

    const size_t entry = file.find("GPOS"); // which nobody needs here
    const auto place = reinterpret_cast<const uint8_t*>(file.data()) + entry + 8;
    file.replace(place[0] << 24 | place[1] << 16 | place[2] << 8 | place[3], table.size(), table);
    file.replace(entry, 4, "sbix");
    const auto font = std::make_shared<Font>();
    ASSERT_TRUE(font->Load(CreateBufferStream(MakeBuffer(file))));
    EXPECT_FALSE(font->GetGlyph('A', size));
}

TEST_F(FontFile, ALetterOfEndlessPartsStaysEmpty)
{
    constexpr int first = 36, levels = 30; // from "A" on, each letter consists of the next one, twice
    std::string file = ReadSans();
    const auto read = [&](size_t place)
    {
        uint32_t number = 0;
        for (const uint8_t byte : file.substr(place, 4)) number = number << 8 | byte;
        return number;
    };
    const size_t outlines = read(file.find("glyf") + 8), places = read(file.find("loca") + 8);
    for (char glyph = first; glyph < first + levels; ++glyph)
    {
        const char next = glyph + 1;
        const char parts[] = { -1, -1, 0, 0, 0, 0, 9, 0, 9, 0, 0, 0x22, 0, next, 0, 0, 0, 2, 0, next, 0, 0 };
        file.replace(outlines + read(places + 4 * glyph), sizeof parts, parts, sizeof parts);
    }
    Put("nested.ttf", file);
    PrintLog log;
    const auto font = LoadFont(u"nested.ttf", LOAD_QUIET);
    ASSERT_TRUE(font);
    for (int i = 0; i < 2; ++i) EXPECT_GT(font->GetTextWidth(u"A1", 18), 0);
    EXPECT_EQ(font->GetGlyph('A', 18), nullptr);
    EXPECT_THAT(log.GetErrors(),
                testing::ElementsAre(testing::HasSubstr("Character 69"), testing::HasSubstr("Character 65")));
    EXPECT_GT(font->GetFontHandle(18)->MeasureText(u"A"), 0);
}

TEST_F(FontFile, AFailedReloadChangesNothing)
{
    const std::string whole = ReadSans();
    Put("a.ttf", whole);
    const auto font = LoadFont(u"a.ttf");
    const int width = font->GetTextWidth(u"Play", 18);
    const auto atlas = font->GetAtlas(18);
    for (const std::string& broken : { std::string(), whole.substr(0, 99) })
    {
        Put("a.ttf", broken);
        EXPECT_FALSE(font->Reload());
        EXPECT_TRUE(font->GetTextWidth(u"Play", 18) == width && font->GetAtlas(18) == atlas);
        EXPECT_GT(font->GetTextWidth(u"Play", 36), width);
    }
    Put("a.ttf", whole);
    EXPECT_TRUE(font->Reload() && font->GetTextWidth(u"Play", 18) == width && font->GetAtlas(18) != atlas);
}

TEST_F(FontFile, DamageNeverDoesHarm)
{
    const std::string whole = ReadSans();
    PrintLog log;
    std::mt19937 random(3);
    for (int round = 0; round < 60; ++round)
    {
        std::string damaged = round % 3 ? whole : whole.substr(0, random() % whole.size());
        for (int i = 0; i < 40; ++i)
            damaged[random() % (round % 2 ? 2000 : damaged.size())] ^= static_cast<char>(random());
        const auto font = std::make_shared<Font>();
        if (font->Load(CreateBufferStream(MakeBuffer(damaged)))) font->GetTextWidth(u"Damaged", 12);
    }
    Put("bad.ttf", "no font");
    EXPECT_FALSE(LoadFont(u"bad.ttf"));
    EXPECT_TRUE(log.GetLines().back().starts_with("Error: Failed to load font \"")) << log.GetLines().back();
}
