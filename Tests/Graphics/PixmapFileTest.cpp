/*
 * Builds small picture files byte by byte in many formats, loads them and checks which texels,
 * formats, sizes, cache entries and log lines come out. The helpers write headers by hand, with
 * Numbers for little-endian fields and BigEndian, Deflate and MakeChunk for PNG files, so a test
 * can vary one field and leave the rest alone. Files are loaded by name, or their bytes go to
 * Pixmap::Load through a stream. Later tests feed truncated, oversized or contradictory data,
 * where a load has to end in a usable pixmap or in none.
 */
#include "Graphics/Icon.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/ImageDecoder.h"
#include "Loaders/Loader.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Files/Folder.h"
#include "Tests/Graphics/Noise.h"

#include <zlib.h>

#include <thread>

using namespace Corvane;

namespace
{

/// Little-endian numbers of 32 bits.
std::string Numbers(std::initializer_list<int> numbers)
{
    std::string text;
    // The bytes are copied as they lie in memory, so they come out little-endian only on a machine
    // that is little-endian itself.
    for (const int number : numbers) text.append(reinterpret_cast<const char*>(&number), 4);
    return text;
}

std::string MakeTex(int format, int width, int height, const std::string& pixels, int levels = 1)
{
    // The length 4 keeps the zero at the end of the mark, which a plain literal would lose.
    // Fifteen numbers follow, so the pixels begin at byte 4 + 15 * 4 = 64.
    return std::string("TEX\0", 4) + Numbers({ 1, format, 1, width, height, 1, 0, 0, 0, 0, 0, levels, width, height }) +
           Numbers({ static_cast<int>(pixels.size()) }) + pixels;
}

/// A BMP file of 2 x 1 texels. Headers above 40 bytes hold the masks and more.
std::string MakeBitmap(int bits, const std::string& pixels, std::initializer_list<int> masks, int header = 40)
{
    // Masks that the header has no room for follow it: three masks behind a header of 40 give
    // known = 52 and start = 66. A header of 56 has room for them, so start is 70 and 4 bytes of
    // filler remain.
    const int known = 40 + static_cast<int>(masks.size()) * 4, start = 14 + std::max(header, known);
    // One number carries two fields of 16 bits, the planes below and the depth above: 24 bits give
    // 0x00180001. Compression 3 tells the reader to use the masks, 0 means plain texels.
    return "BM" +
           Numbers({ start + static_cast<int>(pixels.size()), 0, start, header, 2, 1, 1 | bits << 16,
                     masks.size() ? 3 : 0, static_cast<int>(pixels.size()), 0, 0, 0, 0 }) +
           Numbers(masks) + std::string(start - 14 - known, '\7') + pixels;
}

/// One of 2 x 1 texels in runs of 8 bits. The line has an end, and so has the picture.
const std::string PACKED_BITMAP = "BM" +
                                  Numbers({ 70, 0, 62, 40, 2, 1, 1 | 8 << 16, 1, 8, 0, 0, 2, 0, 0x010203, 0x040506 }) +
                                  std::string("\1\0\1\1\0\0\0\1", 8);

/// A TIFF file of 2 x 1 texels that does not say how many samples each has. 1 is grey, 3 a palette.
std::string MakeTiff(int kind, const std::string& pixels)
{
    // An entry begins with a 16-bit tag and a 16-bit type, joined here into one number with type
    // 3, a short, in the upper half. The texels start behind 10 bytes of header and count, 9
    // entries of 12 bytes and 4 closing bytes: 122. Another entry would move them by 12.
    constexpr int isshort = 3 << 16, start = 122;
    return std::string("II*\0\10\0\0\0\11\0", 10) +
           Numbers({ 256 | isshort,
                     1,
                     2,
                     257 | isshort,
                     1,
                     1,
                     258 | isshort,
                     1,
                     8,
                     259 | isshort,
                     1,
                     1,
                     262 | isshort,
                     1,
                     kind,
                     273 | isshort,
                     1,
                     start,
                     278 | isshort,
                     1,
                     1,
                     279 | isshort,
                     1,
                     2,
                     320 | isshort,
                     768,
                     start + 2,
                     0 }) +
           pixels + std::string(1536, '\x41');
}

/// A TIFF file of 2 x 1 grey texels with alpha. In a predicted one each is the difference from the last one.
std::string MakeGreyAlphaTiff(int bits, int compression, int predictor, const std::string& pixels)
{
    constexpr int isshort = 3 << 16, start = 134;
    const int size = static_cast<int>(pixels.size());
    // TIFF wants the tags in rising order. The depth is given for each of the two samples, and two
    // shorts just fill the 4 bytes of a value: 8 bits give 0x00080008.
    const int entries[][3] = { { 256, 1, 2 },           { 257, 1, 1 }, { 258, 2, bits | bits << 16 },
                               { 259, 1, compression }, { 262, 1, 1 }, { 273, 1, start },
                               { 277, 1, 2 },           { 278, 1, 1 }, { 279, 1, size },
                               { 317, 1, predictor } };
    std::string text("II*\0\10\0\0\0\12\0", 10);
    for (const auto& [tag, count, value] : entries) text += Numbers({ tag | isshort, count, value });
    return text + Numbers({ 0 }) + pixels;
}

/// A binary PGM file of 2 x 1 texels with 16 bits each, the high byte first.
const std::string GREY16 = std::string("P5 2 1 65535\n\x80\0\xFF\xFF", 17);

/// A packed PSD file of 2 x 1 texels, channel by channel.
const std::string PACKED_PSD = std::string("8BPS\0\1\0\0\0\0\0\0\0\3\0\0\0\1\0\0\0\2\0\10\0\3", 26) +
                               std::string(12, '\0') + std::string("\0\1\0\3\0\3\0\2\1\3\6\1\2\5\xFF\1", 16);

/// A PSD file of 2 x 1 texels with a palette, whose colours 1 and 2 are used.
std::string MakeIndexedPsd()
{
    // The palette holds its reds first, then the greens, then the blues. Colour 1 becomes 10, 11,
    // 12 and colour 2 becomes 20, 21, 22, so a mixed-up order shows.
    std::string palette(768, '\0');
    for (int i = 1; i < 3; ++i)
        for (int channel = 0; channel < 3; ++channel) palette[channel * 256 + i] = static_cast<char>(i * 10 + channel);
    return std::string("8BPS\0\1\0\0\0\0\0\0\0\1\0\0\0\1\0\0\0\2\0\10\0\2\0\0\3\0", 30) + palette +
           std::string("\0\0\0\0\0\0\0\0\0\0\1\2", 12);
}

/// A packed TGA file of 4 x 1000 equal texels: fewer bytes than rows.
std::string MakeBlankTarga()
{
    std::string file("\0\0\12\0\0\0\0\0\0\0\0\0\4\0\xE8\3\x18\x20", 18);
    // A packet head of 0xFF repeats its texel 128 times, and 0x9F does so 32 times: 31 * 128 + 32
    // = 4000 = 4 * 1000. The file has only 18 + 32 * 4 = 146 bytes.
    for (int i = 0; i < 31; ++i) file += "\xFF\1\2\3";
    return file + "\x9F\1\2\3";
}

/// A TGA file of 2 x 1 texels. Kind 2 is coloured, 3 grey.
std::string MakeTarga(char kind, char bits, char alphabits, const std::string& texels)
{
    return std::string("\0\0", 2) + kind + std::string("\0\0\0\0\0\0\0\0\0\2\0\1\0", 13) + bits + alphabits + texels;
}

/// An icon of 2 x 1 texels, whose mask leaves out the second one.
std::string MakeIcon(int bits, const std::string& texels)
{
    // The picture lies at 6 + 16 = 22, and the 44 bytes besides its texels are a header of 40 and
    // a mask line of 4. The header says height 2 because it counts the mask as well. In 0x40 the
    // second bit from the top is set, which stands for the second texel.
    return std::string("\0\0\1\0\1\0\2\1\0\0\1\0", 12) + std::string(1, char(bits)) + '\0' +
           Numbers({ 44 + int(texels.size()), 22, 40, 2, 2, 1 | bits << 16, 0, 0, 0, 0, 0, 0 }) + texels +
           std::string("\x40\0\0\0", 4);
}

/// A packed TGA file of 2 x 50 grey texels, whose only packet has 128.
const std::string OVERLONG_TARGA = std::string("\0\0\13\0\0\0\0\0\0\0\0\0\2\0\x32\0\10\0\xFF\x41", 20);

std::string BigEndian(size_t value)
{
    // Swapping first turns the little-endian output around: 2 becomes 0x02000000 and then the
    // bytes 0, 0, 0, 2.
    return Numbers({ static_cast<int>(__builtin_bswap32(value)) });
}

std::string Deflate(const std::string& text)
{
    // compressBound gives the largest size the result can have, so compress has enough room. It
    // then sets size to what it used, and the rest is cut off.
    std::string packed(compressBound(text.size()), '\0');
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
    return packed.substr(0, size);
}

std::string MakeChunk(const std::string& text)
{
    // The text starts with the 4 letters of the chunk's type, so it must not be shorter. The
    // length leaves them out while the checksum includes them: "IEND" has length 0.
    return BigEndian(text.size() - 4) + text +
           BigEndian(crc32(0, reinterpret_cast<const Bytef*>(text.data()), text.size()));
}

/// A grey PNG file. The rows begin with their filter.
std::string MakePng(int width, int height, char bits, const std::string& chunks, const std::string& rows)
{
    // The four zeros mean grey, deflate, the standard filters and no interlacing. Nothing ties the
    // rows to the size, so a caller can promise more than it delivers.
    return "\x89PNG\r\n\x1A\n" +
           MakeChunk("IHDR" + BigEndian(width) + BigEndian(height) + bits + std::string(4, '\0')) + chunks +
           MakeChunk("IDAT" + Deflate(rows)) + MakeChunk("IEND");
}

/// One of 2 x 1 texels that says its values are linear.
std::string MakeLinearPng(char bits, const std::string& row)
{
    return MakePng(2, 1, bits, MakeChunk("gAMA" + BigEndian(100000)), '\0' + row);
}

}

class PixmapFile : public FolderTest
{
};

// Sources with 16 bits per channel must keep their depth, while linear values of 8 bits are
// brought to gamma space: 128 / 255 to the power of 1 / 2.2 gives 186. In packed TIFF files the
// predictor adds the texel on the left, so 0x1010 twice gives 16 and 32; in the uncompressed one
// the values stand as they are.
TEST_F(PixmapFile, ImagesKeepTheirColors)
{
    struct Case
    {
        std::string file;
        TextureFormat format;
        std::vector<unsigned int> colors;
    };
    // BMP texels store blue first, so the bytes 1, 2, 3 become Rgba(3, 2, 1). Without masks, 16
    // bits mean 5 per channel, which makes 0x7C00 red. Plain 32-bit texels whose fourth bytes are
    // all zero count as opaque, but a single other value makes these bytes alpha. With an alpha
    // mask, zeros stay zeros.
    const Case cases[] = {
        { MakeBitmap(24, std::string("\1\2\3\4\5\6\0\0", 8), {}),
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 255) } },
        { MakeBitmap(16, std::string("\x1F\0\xE0\7", 4), { 0xF800, 0x7E0, 0x1F }),
          TEXTURE_BGRA,
          { Rgba(0, 0, 255, 255), Rgba(0, 255, 0, 255) } },
        { MakeBitmap(16, std::string("\x1F\0\0\x7C", 4), {}),
          TEXTURE_BGRA,
          { Rgba(0, 0, 255, 255), Rgba(255, 0, 0, 255) } },
        { MakeBitmap(16, std::string("\x1F\0\xE0\7", 4), { 0xF800, 0x7E0, 0x1F }, 56),
          TEXTURE_BGRA,
          { Rgba(0, 0, 255, 255), Rgba(0, 255, 0, 255) } },
        { MakeBitmap(32, "\1\2\3\4\5\6\7\10", { int(0xFF000000), 0xFF0000, 0xFF00, 0xFF }, 108),
          TEXTURE_BGRA,
          { Rgba(4, 3, 2, 1), Rgba(8, 7, 6, 5) } },
        { MakeBitmap(24, std::string("\1\2\3\4\5\6\0\0", 8), {}, 124),
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 255) } },
        { MakeBitmap(32, std::string("\1\2\3\0\4\5\6\0", 8), {}),
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 255) } },
        { MakeBitmap(32, std::string("\1\2\3\0\4\5\6\7", 8), {}),
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 0), Rgba(6, 5, 4, 7) } },
        { MakeBitmap(32, std::string(8, '\0'), { 0xFF0000, 0xFF00, 0xFF, int(0xFF000000) }, 108),
          TEXTURE_BGRA,
          { 0, 0 } },
        { PACKED_BITMAP, TEXTURE_BGRA, { Rgba(1, 2, 3, 255), Rgba(4, 5, 6, 255) } },
        { MakeTiff(1, "\x10\x20"), TEXTURE_BGRA, { Rgba(16, 16, 16, 255), Rgba(32, 32, 32, 255) } },
        { MakeGreyAlphaTiff(8, 5, 2, std::string("\x80\x04\x08\x00\x02\x04\x04", 7)),
          TEXTURE_BGRA,
          { Rgba(16, 16, 16, 64), Rgba(16, 16, 16, 128) } },
        { MakeGreyAlphaTiff(16, 1, 2, "\x10\x10\x40\x40\x20\x20\x80\x80"),
          TEXTURE_RGBA16_UNORM,
          { Rgba(16, 16, 16, 64), Rgba(32, 32, 32, 128) } },
        { MakeGreyAlphaTiff(16, 8, 2, Deflate("\x10\x10\x40\x40\x10\x10\x40\x40")),
          TEXTURE_RGBA16_UNORM,
          { Rgba(16, 16, 16, 64), Rgba(32, 32, 32, 128) } },
        { MakeTiff(3, "\x10\x20"), TEXTURE_BGRA, { Rgba(65, 65, 65, 255), Rgba(65, 65, 65, 255) } },
        { OVERLONG_TARGA, TEXTURE_BGRA, { Rgba(65, 65, 65, 255), Rgba(65, 65, 65, 255) } },
        { MakeTarga(3, 16, 8, "\x10\x40\x20\x80"), TEXTURE_BGRA, { Rgba(16, 16, 16, 64), Rgba(32, 32, 32, 128) } },
        { MakeTarga(2, 32, 0, std::string("\1\2\3\0\4\5\6\0", 8)),
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 255) } },
        { MakeTarga(2, 15, 0, std::string("\x1F\0\0\x7C", 4)),
          TEXTURE_BGRA,
          { Rgba(0, 0, 255, 255), Rgba(255, 0, 0, 255) } },
        { std::string("\0\1\1\0\0\2\0\x0F\0\0\0\0\2\0\1\0\10\0\x1F\0\0\x7C\0\1", 24), // a TGA file with a palette
          TEXTURE_BGRA,
          { Rgba(0, 0, 255, 255), Rgba(255, 0, 0, 255) } },
        { MakeIcon(24, std::string("\1\2\3\4\5\6\0\0", 8)), TEXTURE_BGRA, { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 0) } },
        { MakeIcon(1, std::string("\1\2\3\0\4\5\6\0\x40\0\0\0", 12)), // with a palette
          TEXTURE_BGRA,
          { Rgba(3, 2, 1, 255), Rgba(6, 5, 4, 0) } },
        { MakeIcon(32, "\1\2\3\4\5\6\7\10"), TEXTURE_BGRA, { Rgba(3, 2, 1, 4), Rgba(7, 6, 5, 8) } },
        { MakeLinearPng(16, "\x80\x80\xFF\xFF"),
          TEXTURE_R16_UNORM,
          { Rgba(128, 128, 128, 255), Rgba(255, 255, 255, 255) } },
        { MakeLinearPng(8, "\x80\xFF"), TEXTURE_BGRA, { Rgba(186, 186, 186, 255), Rgba(255, 255, 255, 255) } },
        { PACKED_PSD, TEXTURE_BGRA, { Rgba(3, 2, 1, 255), Rgba(6, 5, 1, 255) } },
        { MakeIndexedPsd(), TEXTURE_BGRA, { Rgba(10, 11, 12, 255), Rgba(20, 21, 22, 255) } },
        { MakeBlankTarga(), TEXTURE_BGRA, { Rgba(3, 2, 1, 255), Rgba(3, 2, 1, 255) } },
        { GREY16, TEXTURE_R16_UNORM, { Rgba(128, 128, 128, 255), Rgba(255, 255, 255, 255) } },
        { MakeTex(1, 2, 1, "\1\2\3\4\5\6\7\10"), TEXTURE_RGBA, { Rgba(1, 2, 3, 4), Rgba(5, 6, 7, 8) } },
        { MakeTex(7, 2, 1, "\1\2\3\4\5\6"), TEXTURE_RGBA, { Rgba(1, 2, 3, 255), Rgba(4, 5, 6, 255) } },
    };
    for (const Case& test : cases)
    {
        Put("picture", test.file);
        // The name has no extension, so the kind must come from the content. All cases share it,
        // and LOAD_UNMANAGED keeps the pixmap of an earlier case from being returned again.
        const auto picture = LoadPixmap(u"picture", LOAD_UNMANAGED);
        ASSERT_TRUE(picture) << test.format;
        EXPECT_EQ(picture->format, test.format);
        for (int x = 0; x < 2; ++x) EXPECT_EQ(picture->ReadPixel(x, 0), test.colors[x]) << test.format << " at " << x;
    }
}

// A normal with x in alpha and y in green comes in as BC3 and must leave as BC5: 192 moves from
// alpha to red, while 64 stays in green. Packing loses a little, hence the tolerance of 3.
TEST_F(PixmapFile, NormalsOfTexFilesMoveFromAlpha)
{
    const auto normals = CreatePixmap(4, 4);
    normals->Fill(Rgba(0, 64, 0, 192));
    Put("normals.tex", MakeTex(20, 4, 4, GetBytes(normals->Convert(TEXTURE_BC3))));
    const auto picture = LoadPixmap(u"normals.tex");
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->format, TEXTURE_BC5);
    const unsigned int color = picture->Convert(TEXTURE_RGBA)->ReadPixel(1, 1);
    EXPECT_NEAR(Red(color), 192, 3);
    EXPECT_NEAR(Green(color), 64, 3);
}

TEST_F(PixmapFile, SavedImagesComeBack)
{
    const auto picture = CreatePixmap(16, 9, TEXTURE_RGBA);
    for (int i = 0; i < 16 * 9; ++i) picture->WritePixel(i % 16, i / 16, Rgba(i, 255 - i, 80, 100 + i));
    // The flag says whether alpha survives, the number how far red and blue may drift. JPEG has no
    // alpha, so 255 is expected there.
    const std::tuple<const char16_t*, bool, int> kinds[] = { { u"a.png", true, 0 },
                                                             { u"a.tga", true, 0 },
                                                             { u"a.BMP", true, 0 },

                                                             { u"a.jpg", false, 20 } };
    for (const auto& [name, alpha, loss] : kinds)
    {
        ASSERT_TRUE(picture->SaveImage(name)) << WString(name).ToUtf8();
        const auto back = LoadPixmap(name);
        ASSERT_TRUE(back);
        EXPECT_EQ(back->size, picture->size);
        for (int i = 0; i < 16 * 9; ++i)
        {
            const unsigned int given = picture->ReadPixel(i % 16, i / 16), found = back->ReadPixel(i % 16, i / 16);
            ASSERT_NEAR(Red(found), Red(given), loss) << WString(name).ToUtf8();
            ASSERT_NEAR(Blue(found), Blue(given), loss);
            ASSERT_EQ(Alpha(found), alpha ? Alpha(given) : 255) << WString(name).ToUtf8();
        }
    }
    EXPECT_FALSE(picture->SaveImage(u"a.unknown"));
    EXPECT_FALSE(picture->SaveImage(u"missing/a.png"));
    const auto stream = CreateBufferStream(nullptr, u"b.png");
    EXPECT_TRUE(picture->SaveImage(stream));
    EXPECT_EQ(ToText(stream->data), Get("a.png"));
}

// Puts odd metadata into a JPEG file and expects the texels that FreeImage gives for the untouched
// file with JPEG_ACCURATE. The segments are none at all, an Exif block that ends within its TIFF
// header, stray bytes before a marker, and a thumbnail that is a whole JPEG file with such an Exif
// block.
TEST_F(PixmapFile, JpegFilesAreDecodedWithCareWhateverTheirMetadata)
{
    ASSERT_TRUE(MakeNoise(iVec2(16, 16), TEXTURE_RGBA, 2)->SaveImage(u"a.jpg"));
    const std::string file = Get("a.jpg"), exif("\xFF\xE1\0\17Exif\0\0MM\0*\0\0\0", 17);
    const std::string thumbnail = std::string("\xFF\xE0\0\0JFXX\0\x10", 10) + file.substr(0, 2) + exif + file.substr(2);
    // A segment's length has its high byte first and leaves out the 2 bytes of the marker. It
    // replaces the zeros at offset 2 below.
    const std::string size = { char((thumbnail.size() - 2) >> 8), char(thumbnail.size() - 2) };
    FIBITMAP* const accurate = FreeImage_Load(FIF_JPEG, "a.jpg", JPEG_ACCURATE);
    for (const std::string& segment :
         { std::string(), exif, "junk\xFF" + exif, std::string(thumbnail).replace(2, 2, size) })
    {
        Put("b.jpg", std::string(file).insert(20, segment)); // behind the first segment
        const auto picture = LoadPixmap(u"b.jpg", LOAD_UNMANAGED);
        ASSERT_TRUE(picture);
        for (int x = 0; x < 16; ++x)
        {
            RGBQUAD color;
            FreeImage_GetPixelColor(accurate, x, 15, &color);
            EXPECT_EQ(picture->ReadPixel(x, 0), Rgba(color.rgbRed, color.rgbGreen, color.rgbBlue, 255)) << x;
        }
    }
    FreeImage_Unload(accurate);
}

TEST_F(PixmapFile, TheContentCountsNotTheName)
{
    const auto picture = MakeNoise(iVec2(20, 12), TEXTURE_RGBA, 1);
    ASSERT_TRUE(picture->Save(u"shot.jpg", SAVE_BUILD_MIPMAPS));
    EXPECT_EQ(GetBytes(LoadPixmap(u"shot.jpg")), GetBytes(picture));
}

// Managed loads of a file share one pixmap, even when the names differ in case, while
// LOAD_UNMANAGED gives a separate one. Reload changes the shared object in place, so its holders
// see the new picture.
TEST_F(PixmapFile, OneFileIsOnePixmap)
{
    MakeNoise(iVec2(4, 4), TEXTURE_RGBA, 1)->Save(u"a.dds");
    const auto first = LoadPixmap(u"a.dds");
    EXPECT_EQ(LoadPixmap(u"A.DDS"), first);
    EXPECT_NE(LoadPixmap(u"a.dds", LOAD_UNMANAGED), first);
    EXPECT_EQ(FindCachedAsset(u"a.dds"), first);

    // An icon that was loaded from the same file keeps its place.
    Put("b.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/>");
    const auto icon = LoadIcon(u"b.svg");
    Put("b.svg", Get("a.dds"));
    EXPECT_TRUE(LoadPixmap(u"b.svg"));
    EXPECT_EQ(FindCachedAsset(u"b.svg"), icon);

    const auto texture = first->GetTexture();
    const std::string whole = Get("a.dds");
    // One missing byte must make the reload fail as a whole, with size and texture left as they
    // were.
    Put("a.dds", whole.substr(0, whole.size() - 1));
    EXPECT_TRUE(!first->Reload() && first->size == iVec2(4, 4) && first->GetTexture() == texture);
    MakeNoise(iVec2(8, 8), TEXTURE_RGBA, 1)->Save(u"a.dds");
    EXPECT_TRUE(first->Reload() && first->size == iVec2(8, 8) && first->GetTexture()->size.x == 8);
}

TEST_F(PixmapFile, FailuresAreTold)
{
    Put("bad.png", "\x89PNG\r\n\x1A\n and no more");
    PrintLog log;
    EXPECT_FALSE(LoadPixmap(u""));
    EXPECT_FALSE(LoadPixmap(u"missing.png", LOAD_QUIET));
    // This has to stand before the loud loads, as the log keeps gathering lines. An empty name
    // fails silently even without LOAD_QUIET.
    EXPECT_TRUE(log.GetLines().empty());
    EXPECT_FALSE(LoadPixmap(u"missing.png"));
    EXPECT_FALSE(LoadPixmap(u"bad.png"));
    EXPECT_EQ(log.GetLines(), (std::vector<std::string>{ "Error: Failed to load pixmap \"missing.png\"",
                                                         "Error: Failed to load pixmap \"bad.png\"" }));
}

TEST_F(PixmapFile, WhatTheLibraryReadsUnsafelyIsRefused)
{
    // A Sun raster file of one texel: with 24 bits there is no palette for the one that it brings.
    std::string raster = "\x59\xA6\x6A\x95";
    // The fields are big-endian: width 1, height 1, depth 24, 4 bytes of data, type 1, and a
    // palette of kind 1 with 3 bytes. Below, "pal" is that palette and "RGB." the data.
    for (const char field : { 1, 1, 24, 4, 1, 1, 3 }) raster += std::string(3, '\0') + field;

    // A PCX file of 65001 x 2 texels, whose lines have 2 bytes for each colour.
    std::string narrow("\12\5\1\10\0\0\0\0\xE8\xFD\1\0", 12);
    narrow.resize(128);
    narrow[65] = 3, narrow[66] = 2;

    // A JPEG 2000 picture that claims 30000 x 30000 texels in one tile.
    FIBITMAP* const small = FreeImage_Allocate(32, 32, 8);
    FreeImage_Save(FIF_J2K, small, "small.j2k");
    FreeImage_Unload(small);
    std::string vast = Get("small.j2k");
    // These offsets hold the width and height of the picture and of its tile, and 0x7530 is 30000.
    // The data still covers only 32 x 32 texels.
    for (const int place : { 8, 12, 24, 28 }) vast.replace(place, 4, std::string("\0\0\x75\x30", 4));

    // The last two are an XPM colour name of 600 letters and an ILBM chunk whose length is -8 as a
    // signed number. A step by that length from behind the chunk's 8-byte head would lead back to
    // the head, again and again.
    const std::string files[] = {
        raster + "palRGB.",
        narrow + std::string(12, '\1'),
        vast,
        "/* XPM */\nstatic char *a[] = {\n\"1 1 1 1\",\n\"a c " + std::string(600, 'x') + "\",\n\"a\"\n};\n",
        std::string("FORM\0\0\0\x70ILBMJUNK\xFF\xFF\xFF\xF8", 20) + std::string(100, '\0'),
    };
    for (const std::string& file : files)
    {
        Put("a.png", file);
        PrintLog log;
        EXPECT_FALSE(LoadPixmap(u"a.png"));
        EXPECT_EQ(log.GetLines(), std::vector<std::string>{ "Error: Failed to load pixmap \"a.png\"" })
            << &file - files;
    }
}

TEST_F(PixmapFile, NoFileCostsMoreThanItsPictureIsWorth)
{
    const auto load = [](const std::string& file)
    {
        // A size of 0 x 0 stands for a failed load, so one comparison checks both outcome and
        // size.
        const auto pixmap = std::make_shared<Pixmap>();
        return pixmap->Load(CreateBufferStream(MakeBuffer(file)), LOAD_QUIET) ? pixmap->size : iVec2(0, 0);
    };
    FIBITMAP* const picture = FreeImage_Allocate(64, 64, 24);
    FreeImage_Save(FIF_JPEG, picture, "a.jpg", JPEG_PROGRESSIVE);
    FreeImage_Unload(picture);
    // The last scan's header without its data: 2 bytes of marker and 8 of length, component and
    // parameters.
    const std::string jpeg = Get("a.jpg"), scan = jpeg.substr(jpeg.rfind("\xFF\xDA"), 10);
    // Behind the marker come 2 bytes of length and 1 of precision, so height and width lie at
    // offsets 5 to 8. The replacement is as long as the original, so jpeg.size() - 2 still is the
    // place before the end marker.
    const auto enlarge = [&](const std::string& side)
    { return std::string(jpeg).replace(jpeg.find("\xFF\xC2") + 5, 4, side + side); };
    std::string scans;
    for (int i = 0; i < 10000; ++i) scans += scan;

    const clock_t start = clock();
    EXPECT_EQ(load(jpeg), iVec2(64, 64));
    EXPECT_EQ(load(jpeg.substr(0, jpeg.size() - 10)), iVec2(0, 0));
    EXPECT_EQ(load(enlarge(std::string("\x20\0", 2))), iVec2(0, 0)) << "most of its scans is missing";
    EXPECT_EQ(load(enlarge(std::string("\x10\0", 2)).insert(jpeg.size() - 2, scans)), iVec2(0, 0));
    EXPECT_EQ(load(MakePng(8192, 8192, 8, "", std::string(8193, '\0'))), iVec2(0, 0)) << "it has one row";

    // A keyword, a zero and the method 0 come before the packed text. Fifty such chunks unpack to
    // 350 MB, yet the picture of 2 x 1 texels has to load within the time limit.
    const std::string text = MakeChunk(std::string("zTXta\0\0", 7) + Deflate(std::string(7'000'000, 'a')));
    std::string texts;
    for (int i = 0; i < 50; ++i) texts += text;
    EXPECT_EQ(load(MakePng(2, 1, 8, texts, std::string(3, '\0'))), iVec2(2, 1));
    EXPECT_LT(clock() - start, CLOCKS_PER_SEC / 2);

    // At 1 bit per texel a row takes 16384 / 8 = 2048 bytes and its filter. Twice the width is
    // refused although its rows are complete. Both loads come after the clock check and do not
    // count towards it.
    constexpr int side = 16384;
    EXPECT_EQ(load(MakePng(side, side, 1, "", std::string(side * (side / 8 + 1), '\0'))), iVec2(side, side));
    EXPECT_EQ(load(MakePng(side * 2, side, 1, "", std::string(side * (side / 4 + 1), '\0'))), iVec2(0, 0));
}

TEST_F(PixmapFile, TheLibrarySaysNothing)
{
    FIBITMAP* const picture = FreeImage_Allocate(8, 8, 24);
    FreeImage_Save(FIF_TIFF, picture, "a.tif");
    FreeImage_Unload(picture);
    testing::internal::CaptureStderr();
    EXPECT_TRUE(LoadPixmap(u"a.tif"));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

// Loads each file cut off at many places and with single bits flipped, on one thread per file. A
// load may succeed or fail, but success has to give a pixmap that converts, and failure one
// without pixels.
TEST_F(PixmapFile, DamageNeverDoesHarm)
{
    const auto picture = MakeNoise(iVec2(16, 16), TEXTURE_RGBA, 4);
    const std::string endless("\x76\x2F\x31\1\2\0\0\0dataWindow\0box2i\0\x10\0\0\0", 29); // EXR without an end
    std::vector<std::string> files = { MakeTex(1, 16, 16, GetBytes(picture)),
                                       MakeTex(8, 8, 8, std::string(32, '\5')),
                                       GREY16,
                                       PACKED_PSD,
                                       MakeBlankTarga(),
                                       OVERLONG_TARGA,
                                       endless + std::string(16, '\0') };
    for (const char16_t* const name : { u"a.png", u"a.jpg", u"a.tga", u"a.bmp", u"a.ico" })
    {
        picture->SaveImage(name);
        files.push_back(Get(WString(name).ToUtf8()));
    }
    PrintLog log;
    const auto load = [](const std::string& content)
    {
        const auto pixmap = std::make_shared<Pixmap>();
        if (pixmap->Load(CreateBufferStream(MakeBuffer(content))))
        {
            ASSERT_TRUE(pixmap->Convert(TEXTURE_RGBA));
        }
        else
            ASSERT_FALSE(pixmap->pixels);
    };
    GameEngine::Get(); // its main thread is the one that asks first
    // Declared after files and load, which the threads refer to, so it is destroyed first: a
    // jthread joins in its destructor, and the test waits there.
    std::vector<std::jthread> threads;
    for (const std::string& file : files)
        threads.emplace_back(
            [&]
            {
                // Another process decodes most kinds, which takes its time: there the places grow rarer.
                const bool quick = file.starts_with("TEX") || FindTrustedFormat(file) != FIF_UNKNOWN;
                // Slow kinds try each place up to 8, then 10, 12, 14, 16, 19 and so on, so headers
                // are covered densely and the data behind them sparsely.
                for (size_t i = 0; i < file.size(); i += quick ? 1 : 1 + i / 8)
                {
                    load(file.substr(0, i));
                    std::string damaged = file;
                    damaged[i] ^= static_cast<char>(1 << i % 8);
                    load(damaged);
                }
            });
}
