/*
 * Draws text, shapes and images on a canvas in memory and checks the pixels that come out. The
 * fixture gives each test a black canvas of 200 by 100 and a 12 pixel font; Draw starts a new
 * frame with one text and returns the box of its ink, while At reads a single pixel. Most expected
 * places are computed from the font's own measurements, so they do not depend on exact glyph
 * shapes. One test opens a real window and reads the screen back, and the last compares a whole
 * scene at three scales.
 */
#include "Platform/Canvas.h"
#include "Graphics/Pixmap.h"
#include "Platform/WindowSystem.h"
#include "Tests/Graphics/Noise.h"
#include "Tests/Input.h"
#include "Tests/Support/Picture.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>

using namespace Corvane;
using namespace Corvane::Platform;

namespace
{

constexpr Color WHITE{ 255, 255, 255 }, BLACK{ 0, 0, 0 }, RUBY{ 255, 0, 0 };

/// A canvas whose pixels can be asked for.
class CanvasTest : public testing::Test
{
protected:
    CanvasTest()
    {
        SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        canvas->Clear(BLACK);
    }

    Color At(int x, int y) const
    {
        const auto pixels = canvas->GetPixels();
        // Rows follow each other without padding, four bytes to a pixel in the order blue, green,
        // red, alpha. On a canvas 200 wide, (10, 1) starts at byte 840. The place must lie on the
        // canvas, as nothing checks it.
        const std::uint8_t* const pixel = &pixels[(size_t(y) * canvas->GetSize().x + x) * 4];
        return { pixel[2], pixel[1], pixel[0] };
    }

    /// The box around everything that is not black.
    Rect GetInk() const
    {
        const auto pixels = canvas->GetPixels();
        const Point size = canvas->GetSize();
        // The box starts inside out so that the first pixel found sets all four sides. If none is
        // found, the width comes out as -1 - 200 + 1 = -200, which a test below relies on.
        int left = size.x, top = size.y, right = -1, bottom = -1;
        for (int i = 0; i < size.x * size.y; ++i)
        {
            // Pixels whose channels add up to less than 120 count as black, which leaves out the
            // faint edges of smoothed letters.
            if (pixels[i * 4] + pixels[i * 4 + 1] + pixels[i * 4 + 2] < 120) continue;
            left = std::min(left, i % size.x);
            right = std::max(right, i % size.x);
            top = std::min(top, i / size.x);
            bottom = std::max(bottom, i / size.x);
        }
        return { left, top, right - left + 1, bottom - top + 1 };
    }

    // Without a clip the text is cut at its own area; a clip given here takes the place of that
    // limit.
    Rect Draw(Text text, const Rect& area, int flags, const std::optional<Rect>& clip = {})
    {
        canvas->Begin(canvas->GetSize());
        canvas->Clear(BLACK);
        canvas->SetClip(clip);
        canvas->DrawText(*font, text, area, flags, WHITE);
        return GetInk();
    }

    // Both members are made before the constructor's body runs, so the canvas exists when it is
    // cleared there.
    std::unique_ptr<Canvas> canvas = Canvas::Offscreen(200, 100);
    std::shared_ptr<Font> font = OpenFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
};

}

TEST_F(CanvasTest, WidthsAddUp)
{
    const std::u16string letters = u"AVAToWafi.,'\" \u00E9\u0416\u0442\u0444\u2026\u0301";
    std::mt19937 random(1);
    for (const double pixels : { 11.0, 12.0, 14.67, 18.0, 24.0 })
        for (const int weight : { 400, 800 })
        {
            const auto other = OpenFont({ .family = "DejaVu Sans", .file = {}, .pixels = pixels, .weight = weight });
            const int dots = other->MeasureText(u"\u2026"); // measured as a whole; the others by character
            for (int round = 0; round < 100; ++round)
            {
                std::u16string text;
                // The last two characters, the ellipsis and the combining accent, are never drawn
                // by lot; they are measured separately.
                for (int i = 0; i < 12; ++i) text += letters[random() % (letters.size() - 2)];
                const size_t middle = random() % text.size();
                const int width = other->MeasureText(text);
                // A text cut at any place must measure the same in two parts as in one, so no pair
                // of letters may be moved closer together and no rounding may depend on the
                // position. A cut at 0 also needs the empty text to measure 0.
                ASSERT_EQ(other->MeasureText(text.substr(0, middle)) + other->MeasureText(text.substr(middle)), width);
                ASSERT_EQ(other->MeasureText(text + u"\u2026"), width + dots) << pixels;
            }
        }
    // A text of several lines is as wide as its widest line.
    EXPECT_EQ(font->MeasureText(u"Wide line\nx"), font->MeasureText(u"Wide line"));
    // A tab leads to the next stop instead of adding a fixed width, and "a " ends before the first
    // stop.
    EXPECT_EQ(font->MeasureText(u"a \tb"), font->MeasureText(u"\tb"));
    EXPECT_EQ(font->MeasureText(u"\t"), 8 * 6); // eight average characters
    // Combining accents and control characters take no room.
    EXPECT_EQ(font->MeasureText(u"e\u0301"), font->MeasureText(u"e"));
    EXPECT_EQ(font->MeasureText(u"a\u0007b\u0001"), font->MeasureText(u"ab"));
    // Two halves of surrogate pairs without their partners, around a plain letter; they must still
    // take up some width.
    const char16_t broken[] = { 0xDC00, 'a', 0xD800, 0 };
    EXPECT_GT(font->MeasureText(broken), font->MeasureText(u"a"));
    EXPECT_NE(OpenFont({ .family = "DejaVu Sans", .file = {}, .pixels = 30 })->MeasureText(u"same"),
              font->MeasureText(u"same"));
}

/// Plain texts are drawn character by character, others as a whole.
TEST_F(CanvasTest, PlainTextsLookLikeOthers)
{
    for (const double pixels : { 11.0, 14.67, 24.0 })
        for (const int weight : { 400, 800 })
        {
            font = OpenFont({ .family = "DejaVu Sans", .file = {}, .pixels = pixels, .weight = weight });
            // Besides ordinary letters this tries spaces at the ends, a control character and
            // U+0378, which Unicode leaves unassigned.
            for (const char16_t* text : { u"AVATo, fi. \u00E9\u0416\u0442", u" a\u0007b ", u"\u0378x" })
                for (const int flags : { 0, TEXTFLAG_CENTER | TEXTFLAG_MIDDLE, TEXTFLAG_RIGHT | 0 })
                {
                    Draw(text, { 0, 0, 200, 50 }, flags);
                    const auto plain = canvas->GetPixels();
                    // Asking for word breaks is what sends the same text down the other way of
                    // drawing.
                    Draw(text, { 0, 0, 200, 50 }, flags | TEXTFLAG_WORDBREAK);
                    const auto whole = canvas->GetPixels();
                    int others = 0; // where coloured fringes of letters overlap, if the desktop's fonts have any
                    // Counts bytes, not pixels, so one differing pixel can add up to four.
                    for (size_t i = 0; i < plain.size(); ++i) others += plain[i] != whole[i];
                    EXPECT_LT(others, 10) << pixels << ' ' << weight << ' ' << flags;
                }
        }
}

TEST_F(CanvasTest, TextStandsWhereItIsAsked)
{
    const int width = font->MeasureText(u"HEH"), height = font->GetHeight();
    const Rect box{ 20, 10, 120, 60 };
    const Rect left = Draw(u"HEH", box, 0);
    // The ink starts about a pixel right of the box, because H has some empty space beside its
    // stem. The checks below compare with this first drawing, so that space cancels out.
    EXPECT_NEAR(left.x, 21, 1);
    EXPECT_NEAR(left.width, width - 2, 2);
    EXPECT_GE(left.y, 10);
    EXPECT_LE(left.y + left.height, 10 + height);
    EXPECT_EQ(Draw(u"HEH", box, TEXTFLAG_RIGHT).x, left.x + 120 - width);
    EXPECT_EQ(Draw(u"HEH", box, TEXTFLAG_CENTER).x, left.x + (120 - width) / 2);
    EXPECT_EQ(Draw(u"HEH", box, TEXTFLAG_MIDDLE).y, left.y + (60 - height) / 2);
    EXPECT_EQ(Draw(u"HEH\nH", box, TEXTFLAG_MIDDLE).y, left.y + (60 - 2 * height) / 2);
    EXPECT_EQ(Draw(u"HEH", box, TEXTFLAG_BOTTOM).y, left.y + 60 - height);
    EXPECT_EQ(Draw(u"HEH\nH", box, TEXTFLAG_BOTTOM).y, left.y + 60 - 2 * height);
    EXPECT_EQ(Draw(u"HEH\nHEH", box, 0).height, left.height + height);
    // The box has room for one word but not for two, so the space becomes a line break.
    EXPECT_EQ(Draw(u"HEH HEH", { 20, 10, width + 4, 60 }, TEXTFLAG_WORDBREAK).height, left.height + height);
    // The box ends before x = 50 and the ink starts at 21, which leaves 29 pixels.
    EXPECT_EQ(Draw(u"HEHHEHHEH", { 20, 10, 30, 60 }, 0).width, 29);                         // cut at its box
    EXPECT_GT(Draw(u"HEHHEHHEH", { 20, 10, 30, 60 }, 0, Rect{ 0, 0, 200, 100 }).width, 40); // or at the clip
    // A box without width shows nothing, and -200 is what GetInk returns for an empty canvas.
    EXPECT_EQ(Draw(u"HEH", { 20, 10, 0, 60 }, 0).width, -200 + 0);
}

TEST_F(CanvasTest, LinesOutOfSightCostNoTime)
{
    std::u16string text;
    // Hebrew letters, written from right to left, one to a line.
    for (int i = 0; i < 30000; i++) text += u"\u05D0\n";
    const auto start = std::clock();
    // The lines overflow on both sides of the box, then above it, then below it, and some must
    // still be visible each time. The | 0 makes each entry an int, since the braces need a single
    // type.
    for (const int flags : { TEXTFLAG_MIDDLE | 0, TEXTFLAG_BOTTOM | 0, 0 })
        EXPECT_GT(Draw(text, { 0, 0, 200, 50 }, flags).height, 20);
    // The clock counts processor time, so waiting for other programs does not spoil the limit of
    // one second for the three drawings.
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
}

TEST_F(CanvasTest, ShapesCoverTheirPixels)
{
    canvas->Fill({ 10, 10, 20, 10 }, 0, RUBY);
    EXPECT_EQ(At(10, 10), RUBY);
    // Right and bottom edges are exclusive: x = 10 with width 20 ends at pixel 29.
    EXPECT_EQ(At(29, 19), RUBY);
    EXPECT_EQ(At(30, 10), BLACK);
    EXPECT_EQ(At(9, 10), BLACK);

    // The outline is one pixel thick and lies inside its rectangle, so (41, 11) stays black.
    canvas->Outline({ 40, 10, 20, 10 }, 0, WHITE);
    EXPECT_EQ(At(40, 10), WHITE);
    EXPECT_EQ(At(59, 19), WHITE);
    EXPECT_EQ(At(41, 11), BLACK);
    EXPECT_EQ(At(60, 19), BLACK);

    canvas->Fill({ 70, 10, 20, 20 }, 6, WHITE); // straight sides are sharp, corners round
    EXPECT_EQ(At(80, 10), WHITE);
    EXPECT_EQ(At(70, 20), WHITE);
    EXPECT_EQ(At(89, 20), WHITE);
    EXPECT_EQ(At(70, 10), BLACK);
    // Compares a row with the one opposite, read backwards: the shape must look the same after
    // half a turn.
    for (int i = 0; i < 20; ++i) ASSERT_NEAR(At(70 + i, 12).r, At(89 - i, 27).r, 2) << i;

    // The gradient is taken at the middle of a row: the first of 50 rows is 1% of the way, 255 *
    // 0.99 = 252, and the last is 99%, about 3.
    canvas->Fill({ 100, 10, 10, 50 }, 0, WHITE, BLACK);
    EXPECT_NEAR(At(105, 10).r, 252, 4);
    EXPECT_NEAR(At(105, 35).r, 127, 5);
    EXPECT_NEAR(At(105, 59).r, 3, 4);

    canvas->SetClip(Rect{ 120, 10, 5, 5 });
    canvas->Fill({ 110, 0, 50, 50 }, 0, RUBY);
    EXPECT_EQ(At(124, 14), RUBY);
    EXPECT_EQ(At(125, 14), BLACK);
    // The clip must go before the line below is drawn, which lies outside it.
    canvas->SetClip({});

    // Unlike a rectangle, a line includes its end point.
    const PathPoint points[] = { { 130, 70 }, { 140, 70 } };
    canvas->DrawLines(points, 1, WHITE);
    EXPECT_EQ(At(130, 70), WHITE);
    EXPECT_EQ(At(140, 70), WHITE);
    EXPECT_EQ(At(141, 70), BLACK);
    EXPECT_EQ(At(135, 71), BLACK);
    // Empty, negative and enormous areas; no pixel is checked afterwards, the calls only have to
    // return.
    for (const Rect& area : { Rect{ 5, 5, 0, 9 }, Rect{ 5, 5, -9, 9 }, Rect{ -2000000000, 5, 2000000000, 2000000000 } })
    {
        canvas->Fill(area, 3, RUBY, WHITE);
        canvas->Outline(area, 3, WHITE);
    }
}

TEST_F(CanvasTest, ImagesAreScaledAndTinted)
{
    const auto picture = CreatePixmap(2, 1);
    picture->WritePixel(0, 0, Rgba(255, 200, 100, 255));
    // White but fully transparent, so it would show if colour were drawn without regard to alpha.
    picture->WritePixel(1, 0, Rgba(255, 255, 255, 0));
    const auto image = picture->GetBitmap();
    ASSERT_TRUE(image);
    EXPECT_TRUE(picture->transparent);
    canvas->Clear({ 0, 0, 255 });
    canvas->DrawImage(*image, { 10, 10, 2, 1 }, { 1, 1, 1, 1 }, false);
    EXPECT_EQ(At(10, 10), (Color{ 255, 200, 100 }));
    EXPECT_EQ(At(11, 10), (Color{ 0, 0, 255 }));
    // Each texel becomes four pixels wide, so the border falls between x = 23 and 24. The tint
    // multiplies the channels: 200 * 0.5 = 100 for green and nothing left of red.
    canvas->DrawImage(*image, { 20, 10, 8, 4 }, { 0, 0.5f, 1, 1 }, false);
    EXPECT_EQ(At(23, 13), (Color{ 0, 100, 100 }));
    EXPECT_EQ(At(24, 13), (Color{ 0, 0, 255 }));
    canvas->DrawImage(*image, { 40, 10, 8, 4 }, { 1, 1, 1, 0.5f }, false);
    EXPECT_NEAR(At(41, 12).r, 128, 1);
    // Half of the image's 100 and half of the blue 255 behind it make 178.
    EXPECT_NEAR(At(41, 12).b, 178, 1);
    canvas->DrawImage(*image, { 60, 10, 80, 4 }, { 1, 1, 1, 1 }, true);
    EXPECT_NEAR(At(100, 12).r, 128, 8); // half-way to nothing

    canvas->Clear(BLACK);
    const auto whole = CreatePixmap(40, 40);
    whole->Fill(Vec4(1, 1, 1, 1));
    canvas->DrawImage(*whole->GetBitmap(), { 10, 10, 40, 40 }, { 1, 1, 1, 1 }, false, 10);
    EXPECT_FALSE(whole->transparent);
    // The corner radius of 10 cuts off the image's corner pixel, while the middle of its top edge
    // stays.
    EXPECT_EQ(At(10, 10), BLACK);
    EXPECT_EQ(At(30, 10), WHITE);
    // The target reaches far past the canvas on every side; what falls inside must still be drawn.
    canvas->DrawImage(*whole->GetBitmap(), { -20000, -20000, 40000, 40000 }, { 1, 0, 0, 1 }, true);
    EXPECT_EQ(At(150, 50), RUBY);
    EXPECT_FALSE(MakeImage(0, 5, nullptr, true));
    EXPECT_FALSE(MakeImage(40000, 1, nullptr, true));
}

TEST_F(CanvasTest, OnlyWhatIsPresentedReachesTheWindow)
{
    const Id window = OpenWindow({ .title = u"Canvas", .frame = { 50, 60, 80, 40 } });
    ASSERT_TRUE(window);
    ShowWindow(window, false);
    PumpAll();
    const auto screen = Canvas::ForWindow(window);
    ASSERT_TRUE(screen);
    screen->Begin({ 80, 40 });
    screen->Clear(RUBY);
    screen->Present({ 0, 0, 80, 40 });
    // The window's last pixel on the screen: 50 + 79 and 60 + 39.
    EXPECT_EQ(Input::GetPixel(129, 99), RUBY);
    screen->Begin({ 80, 40 });
    screen->Fill({ 0, 0, 80, 40 }, 0, WHITE);
    // The whole frame is white, but only its first 10 by 10 pixels are presented. Screen pixel 59
    // is column 9 and changes; 60 is column 10 and keeps the ruby of the first frame.
    screen->Present({ 0, 0, 10, 10 });
    EXPECT_EQ(Input::GetPixel(59, 69), WHITE);
    EXPECT_EQ(Input::GetPixel(60, 69), RUBY);
    CloseWindow(window);
    EXPECT_FALSE(Canvas::ForWindow(window));
}

TEST_F(CanvasTest, TextsAndShapesLookTheSameAtEveryScale)
{
    Picture first;
    for (const double scale : { 1.0, 1.5, 2.0 })
    {
        const auto scaled = [&](int x, int y, int width, int height) {
            return Rect{ int(x * scale), int(y * scale), int(width * scale), int(height * scale) };
        };
        canvas = Canvas::Offscreen(int(400 * scale), int(170 * scale));
        canvas->Clear({ 51, 51, 51 });
        FontSpec spec = MenuFont();
        // The size is scaled before either font is opened, so the bold one below has it too.
        spec.pixels *= scale;
        const auto plain = OpenFont(spec);
        spec.weight = 800;
        const auto bold = OpenFont(spec);
        for (int i = 0; i < 4; ++i)
        {
            const Rect button = scaled(10 + i * 95, 10, 85, 26);
            canvas->Fill(button, i * 4, { 90, 90, 90 }, { 68, 68, 68 });
            if (i != 2) canvas->Outline(button, i * 4, { 30, 30, 30 });
            canvas->DrawText(i % 2 ? *bold : *plain, u"Save as\u2026", button, TEXTFLAG_CENTER | TEXTFLAG_MIDDLE,
                             WHITE);
        }
        canvas->DrawText(*plain, u"The quick brown fox jumps over the lazy dog. AVATAR 0123456789",
                         scaled(10, 46, 380, 20), 0, WHITE);
        canvas->DrawText(*plain, u"Gr\u00FC\u00DFe \u041F\u0440\u0438\u0432\u0435\u0442\tafter a tab & more",
                         scaled(10, 66, 380, 20), 0, WHITE);
        canvas->DrawText(*plain, u"A longer text that is broken into several lines because its box is narrow.",
                         scaled(10, 90, 150, 70), TEXTFLAG_CENTER | TEXTFLAG_WORDBREAK, WHITE);
        const auto pixels = canvas->GetPixels();
        const Point size = canvas->GetSize();
        const Picture drawn(CreatePixmap(size.x, size.y, TEXTURE_BGRA));
        // The pixmap must be BGRA, because the canvas's bytes are copied over unchanged.
        std::copy(pixels.begin(), pixels.end(), drawn.pixmap->pixels->Data());
        drawn.Save("canvas-" + std::to_string(int(scale * 100)));
        // The drawing at scale 1 becomes the picture that the larger ones are compared with.
        if (!first) first = drawn;
        EXPECT_LT(drawn.Compare(first), 0.1f) << scale;
    }
}
