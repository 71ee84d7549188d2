/*
 * Writes textures as DDS files and reads them back, feeds the reader headers put together by hand,
 * and checks which input both sides refuse. MakeChain supplies noise images ordered layer by
 * layer, each layer with its levels, which is the order SaveTexture takes and ReadDds returns.
 * MakeOldFile builds files with the plain 128 byte header, while the saved files in these tests
 * have 148 bytes before their pixels. PrintLog catches the messages, so the tests can also count
 * the errors reported.
 */
#include "Graphics/Dds.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Files/Folder.h"
#include "Tests/Graphics/Noise.h"

using namespace Corvane;

namespace
{

/// Random images for a texture: layer by layer, each with its levels.
std::vector<std::shared_ptr<Pixmap>> MakeChain(const iVec2& size, TextureFormat format, int layers, int levels)
{
    std::vector<std::shared_ptr<Pixmap>> chain;
    // Sides are halved for each level and never fall below 1: 21 by 10 gives 10 by 5, 5 by 2, 2 by
    // 1 and 1 by 1. The number of images so far is the seed, so no two images share one.
    for (int layer = 0; layer < layers; ++layer)
        for (int level = 0; level < levels; ++level)
            chain.push_back(MakeNoise(iVec2(std::max(size.x >> level, 1), std::max(size.y >> level, 1)), format,
                                      static_cast<uint32_t>(chain.size())));
    return chain;
}

/// A header as old programs write it, with the pixels behind it.
std::shared_ptr<Stream> MakeOldFile(int width, int height, std::initializer_list<uint32_t> pixelformat,
                                    const std::string& pixels, uint32_t kind = 0)
{
    auto stream = CreateBufferStream();
    // The words not set below stay zero, among them the number of levels, which the reader has to
    // cope with.
    std::vector<uint32_t> header(32);
    header[0] = 0x20534444;
    header[1] = 124;
    header[3] = height;
    header[4] = width;
    header[19] = 32;
    // At most seven words fit here; a shorter list leaves the remaining masks zero.
    std::copy(pixelformat.begin(), pixelformat.end(), header.begin() + 20); // flags, code, bits, four masks
    header[28] = kind;
    stream->Write(header.data(), 128);
    stream->Write(pixels.data(), pixels.size());
    // Back to the start, since reading begins where the stream stands.
    stream->Seek(0);
    return stream;
}

std::vector<unsigned int> GetPixels(const std::shared_ptr<Pixmap>& pixmap)
{
    std::vector<unsigned int> colors;
    for (int i = 0; i < pixmap->size.x * pixmap->size.y; ++i)
        colors.push_back(pixmap->ReadPixel(i % pixmap->size.x, i / pixmap->size.x));
    return colors;
}

}

TEST(Dds, ChainsComeBackFromTheMiddleOfAStream)
{
    // Where the two numbers differ, the reader hands the image out in another format than it was
    // written in.
    const std::pair<int, int> formats[] = {
        // written, read
        { 9, 9 },     { 13, 13 },   { 16, 16 },   { 17, 17 },       { 23, 37 },   { 30, 37 },   { 37, 37 },
        { 41, 41 },   { 43, 37 },   { 44, 44 },   { 70, 70 },       { 71, 71 },   { 74, 74 },   { 76, 76 },
        { 83, 83 },   { 84, 91 },   { 90, 97 },   { 91, 91 },       { 92, 97 },   { 97, 97 },   { 99, 99 },
        { 100, 100 }, { 103, 103 }, { 106, 106 }, { 109, 109 },     { 131, 131 }, { 132, 131 }, { 133, 133 },
        { 135, 135 }, { 137, 137 }, { 139, 139 }, { 140, 140 },     { 141, 141 }, { 142, 142 }, { 143, 143 },
        { 144, 144 }, { 145, 145 }, { 146, 145 }, { -1004, -1004 },
    };
    const std::tuple<TextureType, int> types[] = { { TEXTURE_2D, 1 }, { TEXTURE_CUBE, 6 }, { TEXTURE_2D_ARRAY, 3 } };
    for (const auto& [written, read] : formats)
        for (const auto& [type, layers] : types)
            for (const int levels : { 1, 5 })
            {
                const auto chain = MakeChain(iVec2(21, 10), static_cast<TextureFormat>(written), layers, levels);
                const auto stream = CreateBufferStream();
                // Written without an end mark, "head" takes four bytes, so the texture starts at
                // offset 4 and the reader cannot count on offset 0.
                stream->WriteString("head", false);
                ASSERT_TRUE(SaveTexture(stream, type, chain, layers));
                stream->WriteString("tail");
                stream->Seek(4);
                DdsImage image;
                ASSERT_TRUE(ReadDds(stream, image)) << written;
                EXPECT_EQ(std::tuple(image.type, image.layers, image.levels), std::tuple(type, layers, levels))
                    << written;
                EXPECT_EQ(image.format, read);
                ASSERT_EQ(image.mipchain.size(), chain.size());
                // The reader's own conversion has to match that of Pixmap byte for byte.
                for (size_t i = 0; i < chain.size(); ++i)
                    ASSERT_EQ(GetBytes(image.mipchain[i]),
                              GetBytes(chain[i]->Convert(static_cast<TextureFormat>(read))))
                        << written;
                // Reading must stop exactly behind the texture's last byte, or this string would
                // not be found.
                EXPECT_EQ(stream->ReadString(), "tail");
                stream->Seek(4);
                // With the last argument set only the first image is kept, but the stream still
                // has to move past the others. The image is used a second time, so its old chain
                // must be replaced, not extended.
                ASSERT_TRUE(ReadDds(stream, image, true));
                EXPECT_EQ(image.mipchain.size(), 1u);
                EXPECT_EQ(stream->ReadString(), "tail");
            }
}

TEST(Dds, OldHeadersAreUnderstood)
{
    // Bits of the first word of a pixel format: it says whether the code or the masks count, and
    // whether there is alpha.
    constexpr uint32_t code = 4, colors = 0x40, grey = 0x20000, alpha = 1;
    struct Case
    {
        std::initializer_list<uint32_t> pixelformat;
        std::string pixels; // two texels, or a block
        TextureFormat format;
        std::vector<unsigned int> expected;
    };
    // Masks pick a channel from a little-endian texel and stretch it to 8 bits. With 5, 6 and 5
    // bits, the bytes 00 FC make 0xFC00: red is 31 of 31 and so 255, green 32 of 63 and so 130,
    // blue 0. With four bits a step is 17, so 0x3412 becomes red 68, green 17, blue 34 and alpha
    // 51. The two BC1 blocks differ in the order of their end colours; with the smaller first,
    // index 3 means transparent, and the reader picks the format with alpha.
    const Case cases[] = {
        { { colors, 0, 24, 0xFF0000, 0xFF00, 0xFF },
          "\1\2\3\4\5\6",
          TEXTURE_BGR,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 255) } },
        { { colors, 0, 32, 0xFF0000, 0xFF00, 0xFF },
          "\1\2\3\4\5\6\7\10",
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(7, 6, 5, 255) } },
        { { colors | alpha, 0, 32, 0xFF, 0xFF00, 0xFF0000, 0xFF000000 },
          "\1\2\3\4\5\6\7\10",
          TEXTURE_RGBA,
          { Rgba(1, 2, 3, 4), Rgba(5, 6, 7, 8) } },
        { { colors, 0, 16, 0xF800, 0x7E0, 0x1F },
          std::string("\x1F\0\0\xFC", 4),
          TEXTURE_RGBA,
          { Rgba(0, 0, 255, 255), Rgba(255, 130, 0, 255) } },
        { { colors | alpha, 0, 16, 0xF00, 0xF0, 0xF, 0xF000 },
          "\x12\x34\x0F\xF0",
          TEXTURE_RGBA,
          { Rgba(68, 17, 34, 51), Rgba(0, 0, 255, 255) } },
        { { grey, 0, 8, 0xFF }, "\x10\x20", TEXTURE_LUMINANCE, { Rgba(16, 16, 16, 255), Rgba(32, 32, 32, 255) } },
        { { grey, 0, 8, 0xFF000000 }, "\1\2", TEXTURE_LUMINANCE, { Rgba(1, 1, 1, 255), Rgba(2, 2, 2, 255) } },
        { { code, 0x30315844 }, // "DX10", with neither a dimension nor a number of layers
          "\x1C" + std::string(19, '\0') + "\1\2\3\4\5\6\7\10",
          TEXTURE_RGBA,
          { Rgba(1, 2, 3, 4), Rgba(5, 6, 7, 8) } },
        { { code, 0x30315844 }, // B5G5R5A1
          "\x56" + std::string(19, '\0') + std::string("\x1F\0\0\xFC", 4),
          TEXTURE_RGBA,
          { Rgba(0, 0, 255, 0), Rgba(255, 0, 0, 255) } },
        { { grey | alpha, 0, 16, 0xFF, 0, 0, 0xFF00 },
          "\1\2\3\4",
          TEXTURE_RGBA,
          { Rgba(1, 1, 1, 2), Rgba(3, 3, 3, 4) } },
        { { 2, 0, 8, 0, 0, 0, 0xFF }, "\x10\x20", TEXTURE_ALPHA, { Rgba(255, 255, 255, 16), Rgba(255, 255, 255, 32) } },
        { { code, 0x31545844 }, std::string("\xFF\xFF\0\0\0\0\0\0", 8), TEXTURE_BC1, {} },
        { { code, 0x31545844 }, std::string("\0\0\xFF\xFF\3\0\0\0", 8), TEXTURE_BC1_ALPHA, {} },
        { { code, 0x34545844 }, std::string(16, '\1'), TEXTURE_BC3, {} },
        { { code, 113 }, std::string(16, '\0'), TEXTURE_RGBA16, { 0, 0 } },
    };
    for (const Case& test : cases)
    {
        DdsImage image;
        ASSERT_TRUE(ReadDds(MakeOldFile(2, 1, test.pixelformat, test.pixels), image)) << test.format;
        EXPECT_EQ(image.format, test.format);
        // The compressed cases list no colours, so only their format is checked.
        if (!test.expected.empty())
        {
            EXPECT_EQ(GetPixels(image.mipchain[0]), test.expected) << test.format;
        }
    }
}

TEST(Dds, RefusesWithOneLine)
{
    const std::initializer_list<uint32_t> bytes = { 0x40, 0, 24, 0xFF0000, 0xFF00, 0xFF };
    // Enough for six faces of 4 by 4 at three bytes, so the cube with a single face is not refused
    // for want of data.
    const std::string pixels(6 * 48, 'x');
    const std::shared_ptr<Stream> files[] = {
        MakeOldFile(0, 4, bytes, pixels),
        MakeOldFile(4, 65537, bytes, pixels),
        MakeOldFile(4, 4, bytes, pixels, 0x200 | 0x400), // a cube with one face
        MakeOldFile(4, 4, bytes, pixels, 0x200000),      // a volume without depth
        MakeOldFile(4, 4, { 4, 0x21212121 }, pixels),    // an unknown code
        MakeOldFile(4, 4, { 0x40, 0, 7, 1, 2, 4 }, pixels),
        MakeOldFile(60000, 60000, bytes, pixels),
    };
    for (const auto& file : files)
    {
        // A new log for each file, so that the count below belongs to one refusal.
        PrintLog log;
        DdsImage image;
        EXPECT_FALSE(ReadDds(file, image));
        ASSERT_EQ(log.GetLines().size(), 1u);
        EXPECT_TRUE(log.GetLines()[0].starts_with("Error: ")) << log.GetLines()[0];
    }
    PrintLog log;
    DdsImage image;
    // A stream that does not start like a DDS file, or ends within the first four bytes, is turned
    // down without a message.
    EXPECT_FALSE(ReadDds(CreateBufferStream(MakeBuffer("PNG, perhaps")), image));
    EXPECT_FALSE(ReadDds(CreateBufferStream(MakeBuffer("DD")), image));
    EXPECT_TRUE(log.GetLines().empty());
}

TEST(Dds, AVolumeLiesLevelByLevelWithEverFewerSlices)
{
    auto chain = MakeChain(iVec2(4, 4), TEXTURE_RGBA, 4, 3);
    // Images are found at slice * 3 + level, so this is slice 3 at level 2. Depth shrinks as well,
    // 4, 2, 1, and a slice that a level no longer has is not looked at, so a gap is allowed there.
    chain[11] = nullptr; // the last slice has only its first level
    const auto stream = CreateBufferStream();
    ASSERT_TRUE(SaveTexture(stream, TEXTURE_3D, chain, 4));
    std::string pixels;
    // Level 0 has four slices, at 0, 3, 6 and 9; level 1 has two, at 1 and 4; level 2 has one, at
    // 2.
    for (const int place : { 0, 3, 6, 9, 1, 4, 2 }) pixels += GetBytes(chain[place]);
    EXPECT_EQ(ToText(stream->data).substr(148), pixels);

    DdsImage image;
    stream->Seek(0);
    ASSERT_TRUE(ReadDds(stream, image));
    EXPECT_TRUE(image.type == TEXTURE_3D && image.layers == 4 && image.levels == 3 && stream->Eof());
    for (const int place : { 0, 3, 6, 9, 1, 4, 2 })
        EXPECT_EQ(GetBytes(image.mipchain.at(place)), GetBytes(chain[place]));

    // Keeps the header and seven texels of four bytes, the 4 + 2 + 1 slices of a volume that is
    // one texel wide and high.
    std::string deep = ToText(stream->data).substr(0, 148 + 4 * (4 + 2 + 1));
    deep[12] = deep[16] = 1; // height and width
    const auto column = CreateBufferStream(MakeBuffer(deep));
    ASSERT_TRUE(ReadDds(column, image));
    // Width and height are 1 from the start, so only the first level is kept although the header
    // still names three. The texels of the others must be read past all the same.
    EXPECT_TRUE(image.layers == 4 && image.levels == 1 && column->Eof());
}

TEST(Dds, DamageNeverDoesHarm)
{
    PrintLog log;
    DdsImage image;
    for (const TextureType type : { TEXTURE_CUBE, TEXTURE_3D })
    {
        const auto stream = CreateBufferStream();
        ASSERT_TRUE(SaveTexture(stream, type, MakeChain(iVec2(8, 8), TEXTURE_BC1, 6, 4), 6));
        const std::string whole = ToText(stream->data);
        // Cut short at any length, even by one byte, the file must be refused.
        for (size_t length = 0; length < whole.size(); ++length)
            ASSERT_FALSE(ReadDds(CreateBufferStream(MakeBuffer(whole.substr(0, length))), image)) << length;
        // Goes through the bits of the 148 byte header one at a time; number 100, for example, is
        // bit 4 of byte 12.
        for (size_t bit = 0; bit < 148 * 8; ++bit)
        {
            std::string damaged = whole;
            damaged[bit / 8] ^= static_cast<char>(1 << bit % 8);
            // Some changes still leave a readable file. Its images must then be sound enough to
            // convert.
            if (!ReadDds(CreateBufferStream(MakeBuffer(damaged)), image)) continue;
            for (const auto& pixmap : image.mipchain) ASSERT_TRUE(pixmap->Convert(TEXTURE_RGBA));
        }
    }
}

class DdsFile : public FolderTest
{
};

TEST_F(DdsFile, SavingChecksTheChain)
{
    const auto chain = MakeChain(iVec2(8, 4), TEXTURE_RGBA, 1, 4);
    // The copies share their pixmaps with `chain`, so the lines below replace pointers in a copy
    // and leave the original as it was.
    auto mixed = chain, gap = chain, order = chain;
    mixed[1] = mixed[1]->Convert(TEXTURE_BGRA);
    gap[2].reset();
    std::swap(order[0], order[1]);
    // The last four fail by their number of layers: none at all, four images that cannot be
    // divided among 3 or 6 layers, and two slices of two levels, for which the third image would
    // have to be as large as the first.
    const std::tuple<std::vector<std::shared_ptr<Pixmap>>, TextureType, int> bad[] = {
        { {}, TEXTURE_2D, 1 },    { mixed, TEXTURE_2D, 1 },       { gap, TEXTURE_2D, 1 },     { order, TEXTURE_2D, 1 },
        { chain, TEXTURE_2D, 0 }, { chain, TEXTURE_2D_ARRAY, 3 }, { chain, TEXTURE_CUBE, 6 }, { chain, TEXTURE_3D, 2 },
    };
    Put("old.dds", "old");
    PrintLog log;
    for (const auto& [pixmaps, type, layers] : bad)
        EXPECT_FALSE(SaveTexture(u"old.dds", type, pixmaps, layers, SAVE_QUIET));
    // Quiet saving leaves out the line about saving, so there is exactly one error for each bad
    // chain.
    EXPECT_EQ(log.GetLines().size(), std::size(bad));
    EXPECT_EQ(log.GetLines()[0], "Error: Mipchain is empty");
    // The chain has to be checked before the file is opened for writing, or the old content would
    // be lost.
    EXPECT_EQ(Get("old.dds"), "old");

    EXPECT_TRUE(SaveTexture(u"old.dds", TEXTURE_2D, chain));
    EXPECT_EQ(log.GetLines().back(), "Saving texture \"old.dds\"");
    // The folder does not exist, so a good chain fails here when the file is created.
    EXPECT_FALSE(SaveTexture(u"missing/new.dds", TEXTURE_2D, chain));
    EXPECT_EQ(log.GetLines().back(), "Error: Failed to save texture \"missing/new.dds\"");
}
