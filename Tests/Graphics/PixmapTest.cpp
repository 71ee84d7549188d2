/*
 * Checks pixmap operations in memory: decoding and packing blocks, converting formats, copying,
 * scaling, mipmaps and refusals. Several tests work out the expected result texel by texel with
 * ReadPixel, WritePixel and Sample, and compare it with what Convert, CopyRect, Blit or
 * BuildMipchain gives in one go. Noise comes from fixed seeds, so a failure can be repeated. A
 * tolerance is used where rounding or packing changes values.
 */
#include "Core/RandomGenerator.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Tests/Graphics/Noise.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <cstring>

using namespace Corvane;

namespace
{

// Each component has to be within the tolerance by itself. A NaN makes its comparison false and so
// never counts as near.
bool IsNear(const Vec4& a, const Vec4& b, float tolerance)
{
    const Vec4 difference = a - b;
    return std::fabs(difference.x) <= tolerance && std::fabs(difference.y) <= tolerance &&
           std::fabs(difference.z) <= tolerance && std::fabs(difference.w) <= tolerance;
}

}

// One checksum covers the whole decoded image, so a single wrong byte shows. 512 x 256 texels are
// 128 * 64 = 8192 blocks. The BC6H formats decode to TEXTURE_RGBA16 because their values can
// exceed 1.
TEST(Pixmap, DecodesEveryKindOfBlock)
{
    // The sums of what the published formats give for blocks of random bits, which reach every mode and partition.
    const std::tuple<TextureFormat, TextureFormat, uint32_t> cases[] = {
        { TEXTURE_BC1_ALPHA, TEXTURE_RGBA, 0xE6A49C8E },     { TEXTURE_BC2, TEXTURE_RGBA, 0x9DB9357D },
        { TEXTURE_BC3, TEXTURE_RGBA, 0x0A9402AE },           { TEXTURE_BC5, TEXTURE_RGBA, 0x196431D7 },
        { TEXTURE_BC7, TEXTURE_RGBA, 0xE77BA750 },           { TEXTURE_BC6H, TEXTURE_RGBA16, 0x04C8F300 },
        { TEXTURE_BC6H_SIGNED, TEXTURE_RGBA16, 0xB30162F9 },
    };
    for (const auto& [format, decoded, sum] : cases)
    {
        const auto blocks = CreatePixmap(512, 256, format);
        // Seeding again for each format makes the sums independent of the order of the cases.
        SeedRandom(5489);
        for (uint64_t i = 0; i < blocks->pixels->GetSize(); i += 4)
            blocks->pixels->PokeInt(i, static_cast<int32_t>(RandomUInt32()));
        const auto image = blocks->Convert(decoded);
        EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(image->pixels->Data()), image->pixels->GetSize()), sum)
            << format;
    }
}

TEST(Pixmap, BlocksComeBackNearlyAsTheyWere)
{
    const auto picture = CreatePixmap(21, 10); // the last blocks reach over the edge
    for (int y = 0; y < picture->size.y; ++y)
        for (int x = 0; x < picture->size.x; ++x)
            picture->WritePixel(x, y, Rgba(x * 12, 60 + x * 4, 200 - x * 9, 255 - y * 20));
    // The vector multiplies channels that the format does not keep by zero on both sides, so they
    // cannot fail the comparison.
    const std::pair<TextureFormat, Vec4> cases[] = {
        { TEXTURE_BC1, Vec4(1, 1, 1, 0) },
        { TEXTURE_BC3, Vec4(1, 1, 1, 1) },
        { TEXTURE_BC4, Vec4(1, 0, 0, 0) },
        { TEXTURE_BC5, Vec4(1, 1, 0, 0) },
    };
    for (const auto& [format, kept] : cases)
    {
        const auto back = picture->Convert(format)->Convert(TEXTURE_RGBA);
        for (int y = 0; y < picture->size.y; ++y)
            for (int x = 0; x < picture->size.x; ++x)
                ASSERT_TRUE(IsNear(back->Sample(iVec2(x, y)) * kept, picture->Sample(iVec2(x, y)) * kept, 0.06f))
                    << format << " at " << x << ", " << y;
    }
    // Convert gives null for BC7, as it does not pack into it. White must survive BC3 exactly, and
    // full alpha must not count as transparent.
    EXPECT_FALSE(picture->Convert(TEXTURE_BC7));
    const auto white = CreatePixmap(8, 8);
    white->Fill(Rgba(255, 255, 255, 255));
    EXPECT_EQ(GetBytes(white->Convert(TEXTURE_BC3)->Convert(TEXTURE_RGBA)), GetBytes(white));
    EXPECT_FALSE(white->Convert(TEXTURE_BC3)->transparent);
}

TEST(Pixmap, EveryFormatKeepsItsChannels)
{
    enum Range
    {
        BYTES,  // 0 to 1 in 8 bits
        SIGNED, // -1 to 1
        SHORTS, // 0 to 1 in 16 bits
        WHOLE,  // any whole number
        ANY,
    };
    const std::tuple<int, const char*, Range> formats[] = {
        { 9, "r", BYTES },     { 13, "r", BYTES },    { 16, "rg", BYTES },    { 17, "rg", SIGNED },
        { 23, "rgb", BYTES },  { 30, "rgb", BYTES },  { 37, "rgba", BYTES },  { 41, "rgba", BYTES },
        { 43, "rgba", BYTES }, { 44, "rgba", BYTES }, { 50, "rgba", BYTES },  { 70, "r", SHORTS },
        { 71, "r", SIGNED },   { 74, "r", WHOLE },    { 76, "r", ANY },       { 83, "rg", ANY },
        { 84, "rgb", SHORTS }, { 90, "rgb", ANY },    { 91, "rgba", SHORTS }, { 92, "rgba", ANY },
        { 97, "rgba", ANY },   { 99, "r", WHOLE },    { 100, "r", ANY },      { 103, "rg", ANY },
        { 106, "rgb", ANY },   { 109, "rgba", ANY },  { -1004, "a", BYTES },
    };
    for (const auto& [number, channels, range] : formats)
    {
        const auto format = static_cast<TextureFormat>(number);
        for (const Vec4& given : { Vec4(0.2f, 0.6f, 1, 0.4f), Vec4(100, 7, 0, 1), Vec4(-0.5f, -3, 1, 1) })
        {
            // Gives the value that should be left after storing. For -0.5 that is -0.5 with ANY or
            // SIGNED, 0 with BYTES or SHORTS, and -1 with WHOLE, as std::round goes away from
            // zero; format 74 has no sign and gives 0.
            const auto store = [&](float value)
            {
                if (range == ANY) return value;
                if (range == WHOLE) return number == 74 ? std::max(std::round(value), 0.0f) : std::round(value);
                return std::clamp(value, range == SIGNED ? -1.0f : 0.0f, 1.0f);
            };
            const std::string has = channels;
            // One channel reads back as grey and two get blue 0, both with alpha 1. Alpha alone
            // reads back as white.
            Vec4 expected(store(given.x), store(given.y), store(given.z), store(given.w));
            if (has == "r") expected = Vec4(expected.x, expected.x, expected.x, 1);
            if (has == "rg") expected = Vec4(expected.x, expected.y, 0, 1);
            if (has == "rgb") expected.w = 1;
            if (has == "a") expected = Vec4(1, 1, 1, expected.w);

            const auto pixmap = CreatePixmap(3, 2, format);
            pixmap->WritePixel(1, 1, given);
            // Storing rounds by half a step at most: 1 / 510 = 0.00196 for bytes and 1 / 254 =
            // 0.0039 for signed ones.
            const float tolerance = range == BYTES ? 0.002f : range == SIGNED ? 0.005f : 0.0005f;
            EXPECT_TRUE(IsNear(pixmap->Sample(iVec2(1, 1)), expected, tolerance)) << number << " holds " << given.x;
            EXPECT_TRUE(IsNear(pixmap->Convert(TEXTURE_RGBA32)->Sample(iVec2(1, 1)), expected, tolerance)) << number;
            const auto packed = pixmap->Convert(TEXTURE_RGBA)->ReadPixel(1, 1);
            EXPECT_NEAR(Red(packed), std::clamp(expected.x, 0.0f, 1.0f) * 255, 1) << number;
            EXPECT_EQ(Alpha(packed), std::lround(expected.w * 255)) << number;
            // ReadPixel must agree with a conversion to TEXTURE_RGBA, except for TEXTURE_R8_UINT,
            // where it gives the red value alone.
            EXPECT_EQ(pixmap->ReadPixel(1, 1), format == TEXTURE_R8_UINT ? Red(packed) : packed) << number;
        }
    }
}

// Convert must give exactly what Sample and WritePixel give for a texel alone. A width of 37
// leaves a rest in each row when texels are handled in groups.
TEST(Pixmap, BytesSurviveConversion)
{
    const TextureFormat formats[] = { TEXTURE_LUMINANCE, TEXTURE_RGB,    TEXTURE_BGR,         TEXTURE_RGBA,
                                      TEXTURE_BGRA,      TEXTURE_ALPHA,  TEXTURE_RGBA8_UINT,  TEXTURE_RG,
                                      TEXTURE_RGBA16,    TEXTURE_RGBA32, TEXTURE_RGBA16_UNORM };
    for (const TextureFormat from : { TEXTURE_LUMINANCE, TEXTURE_RGB, TEXTURE_BGRA, TEXTURE_ALPHA })
        for (const TextureFormat to : formats)
        {
            const auto noise = MakeNoise(iVec2(37, 11), from, 3);
            const auto there = noise->Convert(to);
            for (int y = 0; y < 11; ++y)
                for (int x = 0; x < 37; ++x)
                {
                    const auto direct = CreatePixmap(1, 1, to);
                    direct->WritePixel(0, 0, noise->Sample(iVec2(x, y)));
                    ASSERT_EQ(there->Sample(iVec2(x, y)), direct->Sample(iVec2(0, 0))) << from << " to " << to;
                }
        }
}

TEST(Pixmap, CopiesAndScalesLikeASlowLoop)
{
    std::mt19937 random(7);
    const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    for (int round = 0; round < 400; ++round)
    {
        const auto source = MakeNoise(iVec2(pick(1, 20), pick(1, 20)), TEXTURE_RGBA, round);
        // Every fourth round copies within one pixmap, where the rectangles may overlap. The
        // expected texels therefore come from the copy taken before the call.
        const bool within = round % 4 == 0;
        const auto destination =
            within ? source : MakeNoise(iVec2(pick(1, 20), pick(1, 20)), TEXTURE_RGBA, round + 1000);
        const auto before = std::static_pointer_cast<Pixmap>(source->Copy());
        const auto expected = std::static_pointer_cast<Pixmap>(destination->Copy());
        const int x = pick(0, 12), y = pick(0, 12), width = pick(1, 12), height = pick(1, 12), dx = pick(-3, 12),
                  dy = pick(-3, 12);
        // CopyRect does all or nothing: if a rectangle leaves its pixmap, it returns false, and
        // the destination must still equal its untouched copy.
        const bool inside = x + width <= source->size.x && y + height <= source->size.y;
        const bool fits = dx >= 0 && dy >= 0 && dx + width <= destination->size.x && dy + height <= destination->size.y;

        EXPECT_EQ(source->CopyRect(x, y, width, height, destination, dx, dy), inside && fits);
        for (int i = 0; inside && fits && i < width * height; ++i)
            expected->WritePixel(dx + i % width, dy + i / width, before->ReadPixel(x + i % width, y + i / width));
        ASSERT_EQ(GetBytes(destination), GetBytes(expected)) << "CopyRect, round " << round;
        // Blit clips at the destination, so from here on only the source rectangle has to lie
        // inside.
        if (!inside) continue;

        // In a round within one pixmap CopyRect may have changed source, so the earlier copy no
        // longer fits.
        const auto original = std::static_pointer_cast<Pixmap>(source->Copy());
        const int dwidth = pick(1, 15), dheight = pick(1, 15), filter = pick(0, 1);
        source->Blit(x, y, width, height, destination, dx, dy, dwidth, dheight, filter);
        // Sampling from the part alone keeps texels beside the rectangle from blending in at its
        // edges, which Blit has to avoid too.
        const auto part = original->Extract(x, y, width, height);
        for (int row = std::max(dy, 0); row < std::min(dy + dheight, destination->size.y); ++row)
            for (int column = std::max(dx, 0); column < std::min(dx + dwidth, destination->size.x); ++column)
            {
                // Half a texel leads to the centre: with dwidth = 4 the columns lie at 0.125,
                // 0.375, 0.625 and 0.875.
                const Vec2 uv((column - dx + 0.5f) / dwidth, (row - dy + 0.5f) / dheight);
                const Vec4 wanted = part->Sample(uv, filter);
                ASSERT_TRUE(IsNear(destination->Sample(iVec2(column, row)), wanted, 0.003f)) << "Blit, round " << round;
            }
    }
}

TEST(Pixmap, CutCopiesStayExact)
{
    const auto numbers = CreatePixmap(3, 1, TEXTURE_R32_INT), cut = CreatePixmap(2, 1, TEXTURE_R32_INT);
    // Offsets are in bytes, so 8 is texel 2. Blit shifts the row left by one, which brings it to
    // texel 1 at byte 4. Clipping must not send this unscaled copy through floats.
    numbers->pixels->PokeInt(8, 16777217); // no float has this value
    numbers->Blit(0, 0, 3, 1, cut, -1, 0, 3, 1);
    EXPECT_EQ(cut->pixels->PeekInt(4), 16777217);
}

// A packed picture can only be cut between blocks. The part starts at multiples of 4 and reaches
// the right and lower edges, so its 10 x 6 texels may end in unfinished blocks and give 3 x 2.
// Starting at 2, or ending at 6 inside the picture, would split a block and is refused.
TEST(Pixmap, MovesWholeBlocksOnly)
{
    const auto source = MakeNoise(iVec2(18, 10), TEXTURE_BC1, 5);
    const auto part = source->Extract(8, 4, 10, 6);
    ASSERT_TRUE(part);
    EXPECT_EQ(part->blocks, iVec2(3, 2));
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 10; ++x)
            ASSERT_EQ(part->Convert(TEXTURE_RGBA)->ReadPixel(x, y),
                      source->Convert(TEXTURE_RGBA)->ReadPixel(x + 8, y + 4));
    EXPECT_FALSE(source->Extract(2, 0, 4, 4));
    EXPECT_FALSE(source->Extract(0, 0, 6, 4));
    // Flip decodes first, while the calls below leave the blocks alone and give a chain of one
    // level, 0 and a default colour.
    EXPECT_EQ(source->Flip()->format, TEXTURE_RGBA);
    EXPECT_EQ(source->BuildMipchain().size(), 1u);
    EXPECT_EQ(source->ReadPixel(1, 1), 0u);
    EXPECT_EQ(source->Sample(0.5f, 0.5f), Vec4());
}

// A level halves both sides, rounded down but at least 1: 13 x 6 goes to 6 x 3, 3 x 1 and 1 x 1,
// which makes 4 levels. A texel is the mean of 2 x 2 from the level before, so the last of 13
// columns is left out.
TEST(Pixmap, MipmapsAreMeans)
{
    for (const TextureFormat format : { TEXTURE_RGBA, TEXTURE_LUMINANCE, TEXTURE_R32, TEXTURE_RG_SNORM })
        for (const iVec2& size : { iVec2(13, 6), iVec2(1, 9), iVec2(8, 1), iVec2(1, 1) })
        {
            const auto chain = MakeNoise(size, TEXTURE_RGBA, 9)->Convert(format)->BuildMipchain();
            EXPECT_EQ(chain.size(), static_cast<size_t>(std::log2(std::max(size.x, size.y))) + 1);
            EXPECT_EQ(chain.back()->size, iVec2(1, 1));
            for (size_t level = 1; level < chain.size(); ++level)
                for (int i = 0; i < chain[level]->size.x * chain[level]->size.y; ++i)
                {
                    const iVec2 place(i % chain[level]->size.x, i / chain[level]->size.x);
                    Vec4 sum;
                    for (const iVec2& offset : { iVec2(0, 0), iVec2(1, 0), iVec2(0, 1), iVec2(1, 1) })
                        sum += chain[level - 1]->Sample(place * 2 + offset); // clamps where the image is one texel wide
                    ASSERT_TRUE(IsNear(chain[level]->Sample(place), sum / 4, 0.0045f)) << format << ", level " << level;
                }
        }
}

TEST(Pixmap, FillsPacksAndCopiesChannels)
{
    // Red is the lowest byte and alpha the highest. 256 is cut to 0 and must not spill into green.
    EXPECT_EQ(Rgba(255, 0, 0, 255), 4278190335u);
    EXPECT_EQ(Rgba(256, 1, 2, 3), 0x03020100u);

    const auto mask = CreatePixmap(5, 3, TEXTURE_ALPHA);
    mask->Fill(Rgba(255, 255, 255, 255));
    EXPECT_EQ(GetBytes(mask), std::string(15, '\xFF'));
    const auto heights = CreatePixmap(5, 3, TEXTURE_R16);
    heights->Fill(Vec4(100, 0, 0, 1));
    // Places outside move to the nearest edge, here to (4, 0).
    EXPECT_EQ(heights->Sample(iVec2(9, -9)).x, 100);

    const auto picture = MakeNoise(iVec2(5, 3), TEXTURE_RGBA, 2);
    const auto alpha = Alpha(picture->ReadPixel(4, 2)), green = Green(picture->ReadPixel(4, 2));
    // Source and target are one pixmap here: its alpha goes into red, and green stays.
    EXPECT_TRUE(picture->CopyChannel(3, picture, 0));
    EXPECT_EQ(Red(picture->ReadPixel(4, 2)), alpha);
    EXPECT_EQ(Green(picture->ReadPixel(4, 2)), green);
    EXPECT_FALSE(picture->CopyChannel(0, CreatePixmap(3, 5), 0));

    const auto normals = CreatePixmap(1, 1);
    // 128 means nearly 0 for x and y, so z is nearly 1 and fills blue with 255. Alpha is set as
    // well.
    normals->WritePixel(0, 0, Rgba(128, 128, 0, 0));
    normals->CompleteNormalMap();
    EXPECT_EQ(normals->ReadPixel(0, 0), Rgba(128, 128, 255, 255));
}

TEST(Pixmap, RefusesWhatCannotBe)
{
    // A size or format that cannot exist gives null, while the wrong arguments below throw: 4 x 4
    // texels of 4 bytes need 64 bytes, not 63, and channels end at 3.
    EXPECT_FALSE(CreatePixmap(0, 4));
    EXPECT_FALSE(CreatePixmap(4, 65537));
    EXPECT_FALSE(CreatePixmap(4, 4, static_cast<TextureFormat>(12345)));
    const auto picture = CreatePixmap(4, 4);
    EXPECT_THROW(CreatePixmap(4, 4, TEXTURE_RGBA, CreateBuffer(63)), RuntimeException);
    EXPECT_THROW(picture->ReadPixel(4, 0), RuntimeException);
    EXPECT_THROW(picture->WritePixel(0, -1, 0u), RuntimeException);
    EXPECT_THROW(picture->CopyChannel(0, picture, 4), RuntimeException);
    EXPECT_THROW(picture->Convert(TEXTURE_BGRA, CreatePixmap(4, 4)), RuntimeException);

    picture->pixels->Resize(3); // as a script can
    // With fewer bytes than the size demands, these calls give 0 or null instead of throwing or
    // reading past the buffer.
    EXPECT_EQ(picture->ReadPixel(3, 3), 0u);
    EXPECT_FALSE(picture->Convert(TEXTURE_BGRA));
    EXPECT_FALSE(picture->GetBitmap());
}
