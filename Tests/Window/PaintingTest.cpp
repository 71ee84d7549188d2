/*
 * Checks what ends up on the screen by reading pixels back. Most tests use a Picture, a widget
 * whose content is a function set by the test: Redraw() marks it, handling the paint event calls
 * Draw(), and that function fills the blocks which are then painted. Pixels must therefore be read
 * after the events are handled, which At() sees to. Other tests measure text, scale a window, show
 * a popup or paint without an interface.
 */
#include "Tests/Window/Fixture.h"

#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/Panel.h"
#include "Graphics/Font.h"
#include "Graphics/Pixmap.h"
#include "Platform/Canvas.h"

using namespace Corvane;
using Platform::Color;

namespace
{

/// Draws what the test says.
class Picture : public Widget
{
public:
    void Draw(int, int, int, int) override
    {
        ++draws;
        // The blocks are built anew at each drawing; without this they would pile up and blocks[0]
        // would not be the one just added.
        blocks.clear();
        // A picture without a function stays empty, so the background shows through.
        if (draw) draw(*this);
    }

    std::function<void(Widget&)> draw;
    int draws = 0;
};

class PaintingTest : public WindowTest
{
protected:
    void SetUp() override
    {
        // Fixes the font, so that measured widths and heights do not hang on the settings of the
        // machine.
        Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
        window = Open(WINDOW_TITLEBAR, X, Y, 200, 150);
        gui = CreateInterface(window);
        // Black makes a half transparent red come out as half red.
        gui->background->SetColor(0, 0, 0);
        picture = AddPicture(10, 20, 100, 60, gui->background);
    }

    static std::shared_ptr<Picture> AddPicture(int x, int y, int width, int height,
                                               const std::shared_ptr<Widget>& parent)
    {
        auto widget = std::make_shared<Picture>();
        EXPECT_TRUE(widget->Initialize(u"", x, y, width, height, parent, 0));
        return widget;
    }

    /// Paints what waits and looks at a pixel of the picture.
    Color At(int x, int y)
    {
        // The paint is still waiting after Redraw(); without this the pixel would be from before.
        Events();
        // The picture lies at 10,20 in the window, so 0,0 here is its own upper left corner.
        // Negative values look just outside it.
        return Input::GetPixel(X + 10 + x, Y + 20 + y);
    }

    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> gui;
    std::shared_ptr<Picture> picture;
};

const Vec4 red(1, 0, 0, 1), white(1, 1, 1, 1), faint(1, 0, 0, 0.5f);
const Color RED{ 255, 0, 0 }, HALFRED{ 128, 0, 0 }, BLACK{ 0, 0, 0 }, WHITE{ 255, 255, 255 };

// Blending and gradients round differently: half of 255 is 127.5, which may become 127 or 128.
bool IsNear(const Color& a, const Color& b, int tolerance = 2)
{
    return std::abs(a.r - b.r) <= tolerance && std::abs(a.g - b.g) <= tolerance && std::abs(a.b - b.b) <= tolerance;
}

// Four by four pixels, with columns 0 and 1 in the left color and 2 and 3 in the right one.
std::shared_ptr<Pixmap> MakePixmap(unsigned int left, unsigned int right)
{
    auto pixmap = CreatePixmap(4, 4);
    for (int i = 0; i < 16; ++i) pixmap->WritePixel(i % 4, i / 4, i % 4 < 2 ? left : right);
    return pixmap;
}

}

TEST_F(PaintingTest, DrawsEachKindOfBlock)
{
    struct Case
    {
        const char* name;
        std::function<void(Widget&)> draw;
        std::vector<std::pair<iVec2, Color>> pixels;
    };
    // The last pixel inside is corner + size - 1, so 34,25 is red while 35,25 and 34,26 are not.
    const iVec2 corner(5, 6), size(30, 20);
    // Each case pairs a drawing with points in the picture. Round corners drop the transparency,
    // so faint red comes out full. A radius of 900 is cut to half the side: the 20 by 20 block
    // becomes a disc around 15,16, and 7,8 lies outside it. A gradient of 0.5 halves the color at
    // the bottom, -0.5 at the top. Tinting multiplies, so white turns faint red and transparent
    // pixels stay invisible; the picture ends at 5 + 4 = 9.
    const Case cases[] = {
        { "rectangle",
          [&](Widget& w) { w.AddBlock(corner, size, red); },
          { { { 5, 6 }, RED },
            { { 34, 25 }, RED },
            { { 4, 6 }, BLACK },
            { { 35, 25 }, BLACK },
            { { 34, 26 }, BLACK } } },
        { "see-through rectangle", [&](Widget& w) { w.AddBlock(corner, size, faint); }, { { { 5, 6 }, HALFRED } } },
        { "round corners are opaque",
          [&](Widget& w) { w.AddBlock(corner, size, faint, false, 8); },
          { { { 5, 6 }, BLACK }, { { 20, 16 }, RED }, { { 5, 16 }, RED } } },
        { "a radius that is too large",
          [&](Widget& w) { w.AddBlock(corner, iVec2(20, 20), red, false, 900); },
          { { { 15, 7 }, RED }, { { 6, 16 }, RED }, { { 7, 8 }, BLACK } } },
        { "outline",
          [&](Widget& w) { w.AddBlock(corner, size, red, true); },
          { { { 5, 6 }, RED }, { { 34, 25 }, RED }, { { 6, 7 }, BLACK }, { { 35, 26 }, BLACK } } },
        { "dark at the bottom",
          [&](Widget& w) { w.AddBlock(corner, iVec2(30, 40), red, false, 0, 0.5f); },
          { { { 20, 6 }, RED }, { { 20, 45 }, HALFRED } } },
        { "dark at the top",
          [&](Widget& w) { w.AddBlock(corner, iVec2(30, 40), red, false, 0, -0.5f); },
          { { { 20, 6 }, HALFRED }, { { 20, 45 }, RED } } },
        { "alpha 0", [&](Widget& w) { w.AddBlock(corner, size, Vec4(1, 0, 0, 0)); }, { { { 10, 10 }, BLACK } } },
        { "hidden",
          [&](Widget& w)
          {
              w.AddBlock(corner, size, red);
              // The block stays in the list and is merely skipped in painting.
              w.blocks[0].hidden = true;
          },
          { { { 10, 10 }, BLACK } } },
        { "lines",
          [&](Widget& w) {
              // Three points make two lines joined at 20,10. The black pixel at 10,11 shows that
              // they are one pixel thick and not filled.
              w.AddBlock({ iVec2(2, 10), iVec2(20, 10), iVec2(20, 30) }, red);
          },
          { { { 10, 10 }, RED }, { { 20, 20 }, RED }, { { 10, 11 }, BLACK } } },
        { "cut off at the widget",
          [&](Widget& w) { w.AddBlock(iVec2(-5, -5), iVec2(500, 500), red); },
          { { { 0, 0 }, RED },
            { { 99, 59 }, RED },
            { { -1, 0 }, BLACK },
            { { 100, 59 }, BLACK },
            { { 99, 60 }, BLACK } } },
        { "tinted picture",
          [&](Widget& w) { w.AddBlock(MakePixmap(Rgba(255, 255, 255, 255), Rgba(0, 0, 255, 0)), corner, faint); },
          { { { 5, 6 }, HALFRED }, { { 8, 9 }, BLACK }, { { 9, 10 }, BLACK } } },
        { "picture with sharp pixels",
          [&](Widget& w)
          {
              w.AddBlock(MakePixmap(Rgba(255, 0, 0, 255), Rgba(255, 255, 255, 255)), corner, white);
              w.blocks[0].filter = TEXTUREFILTER_NEAREST;
              // Four pixels stretched to 40 make ten each, so red reaches from 5 to 24 and white
              // starts at 25. The nearest filter keeps that edge free of mixed colors.
              w.blocks[0].size = iVec2(40, 40);
          },
          { { { 5, 6 }, RED }, { { 24, 45 }, RED }, { { 25, 6 }, WHITE }, { { 44, 45 }, WHITE } } },
    };
    for (const Case& c : cases)
    {
        picture->draw = c.draw;
        // Setting the function alone changes nothing on the screen; the picture has to be marked
        // for a new drawing.
        picture->Redraw();
        for (const auto& [point, color] : c.pixels)
        {
            const Color found = At(point.x, point.y);
            EXPECT_TRUE(IsNear(found, color)) << c.name << " at " << point.x << "," << point.y << ": " << int(found.r)
                                              << " " << int(found.g) << " " << int(found.b);
        }
    }
}

TEST_F(PaintingTest, KidsLieInsideThePadding)
{
    // The order is left, right, top, bottom. Of 100 by 60 this leaves x from 10 to 100 - 20 - 1 =
    // 79 and y from 5 to 60 - 15 - 1 = 44.
    picture->SetPadding(10, 20, 5, 15);
    const auto fill = [](Widget& widget) { widget.AddBlock(iVec2(0, 0), widget.GetSize(), red); };
    // Larger than its parent on all sides, so the visible edges are those of the padding and not
    // its own.
    const auto kid = AddPicture(-10, -10, 200, 200, picture);
    kid->draw = fill;
    kid->Redraw();
    const std::pair<iVec2, Color> pixels[] = { { { 10, 5 }, RED },   { { 79, 44 }, RED },   { { 9, 5 }, BLACK },
                                               { { 10, 4 }, BLACK }, { { 80, 44 }, BLACK }, { { 79, 45 }, BLACK } };
    for (const auto& [point, color] : pixels) EXPECT_EQ(At(point.x, point.y), color) << point.x << "," << point.y;

    // Hiding and showing repaint without a call of Redraw().
    kid->SetHidden(true);
    EXPECT_EQ(At(30, 30), BLACK);
    kid->SetHidden(false);
    EXPECT_EQ(At(30, 30), RED);
    // A collapsed widget no longer shows its kids.
    picture->Collapse();
    picture->Redraw();
    EXPECT_EQ(At(30, 30), BLACK);
}

TEST_F(PaintingTest, PaintsOnlyWhatChanged)
{
    // Starts at 120, ten pixels right of where the picture ends, so the two areas do not touch.
    const auto neighbour = AddPicture(120, 20, 30, 30, gui->background);
    Events();
    const int before = picture->draws, other = neighbour->draws;
    picture->Redraw();
    std::vector<iVec4> areas;
    while (PeekEvent())
        if (const Event event = WaitEvent(); event.id == EVENT_WINDOWPAINT)
            areas.emplace_back(event.position, event.size);
    // One paint event with just the rectangle of the picture, in window coordinates; the neighbour
    // is not drawn again.
    EXPECT_EQ(areas, std::vector{ iVec4(10, 20, 100, 60) });
    EXPECT_EQ(picture->draws, before + 1);
    EXPECT_EQ(neighbour->draws, other);
    EXPECT_FALSE(PeekEvent());
}

TEST_F(PaintingTest, TextStandsInItsBox)
{
    const WString text = u"Wide text with blanks  ";
    const int width = window->GetTextWidth(nullptr, text, 1, 0);
    // Blanks count at the start and at the end, so the widths of two parts add up to the whole.
    EXPECT_EQ(width, window->GetTextWidth(nullptr, u"Wide text", 1, 0) +
                         window->GetTextWidth(nullptr, u" with blanks  ", 1, 0));
    EXPECT_GT(window->GetTextWidth(nullptr, text, 1, 1), width);
    // Twice the size need not be exactly twice the width, hence 1.8.
    EXPECT_GT(window->GetTextWidth(nullptr, text, 2, 0), width * 1.8);
    // The widest line decides, and the second one is shorter.
    EXPECT_EQ(window->GetTextWidth(nullptr, text + u"\nshort", 1, 0), width);

    const auto font = LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    ASSERT_TRUE(font);
    EXPECT_NE(window->GetTextWidth(font, text, 12, 0), width);
    // Measuring with another font in between must not change the answer for the default one.
    EXPECT_EQ(window->GetTextWidth(nullptr, text, 1, 0), width);

    for (const int alignment : std::array<int, 4>{ TEXT_LEFT, TEXT_RIGHT, TEXT_MIDDLE, TEXT_BOTTOM })
    {
        picture->draw = [&](Widget& w) { w.AddBlock(u"MM", iVec2(0, 0), iVec2(100, 60), white, alignment); };
        picture->Redraw();
        Events();
        iVec2 sum;
        int pixels = 0;
        for (int x = 0; x < 100; ++x)
            for (int y = 0; y < 60; ++y)
                if (Input::GetPixel(X + 10 + x, Y + 20 + y).r > 128) sum += iVec2(x, y), ++pixels;
        // Also keeps the division below from dividing by zero.
        ASSERT_GT(pixels, 10);
        const iVec2 center = sum / iVec2(pixels, pixels);
        // The box is 100 by 60. TEXT_MIDDLE and TEXT_BOTTOM move the text down but leave it at the
        // left, so only TEXT_RIGHT passes the middle of the width.
        EXPECT_EQ(center.x > 50, alignment == TEXT_RIGHT);
        EXPECT_EQ(center.y > 25, (alignment & (TEXT_MIDDLE | TEXT_BOTTOM)) != 0);
        EXPECT_EQ(center.y > 45, alignment == TEXT_BOTTOM);
    }
}

TEST_F(PaintingTest, StaysSharpAtEveryScale)
{
    const auto label =
        CreateLabel(u"Scale", 10, 90, 100, 24, gui->background, LABEL_BORDER | LABEL_CENTER | LABEL_MIDDLE);
    for (const float scale : { 1.0f, 1.5f, 2.0f })
    {
        gui->SetScale(scale);
        // The window grows along with its interface: at 1.5 it becomes 300 by 225.
        window->SetShape(X, Y, 200 * scale, 150 * scale);
        Events();
        // The window is given the scale, while the interface applies its own to a size of 1; both
        // must get the same height.
        EXPECT_EQ(window->GetFontHeight(nullptr, scale, 0), gui->GetFontHeight(nullptr, 1, false));
        Input::Screenshot("window-scale-" + std::to_string(int(scale * 100)),
                          { X, Y, int(200 * scale), int(150 * scale) });
    }
}

TEST_F(PaintingTest, ShowsAPopupWithItsContent)
{
    const auto popup = CreateWindow(u"", 400, 300, 60, 40, window, WINDOW_HIDDEN);
    const auto popupgui = CreateInterface(popup);
    popupgui->background->SetColor(1, 0, 0);
    Events();
    // The size changes while the popup is hidden, so its interface has to follow before anything
    // is shown.
    popup->SetShape(400, 300, 80, 50);
    popup->Show();
    // 479,349 is the last pixel of the new size: 400 + 80 - 1 and 300 + 50 - 1.
    EXPECT_EQ(Input::GetPixel(479, 349), RED); // before any message was handled
}

TEST(Painting, ApplicationPaintsByItself)
{
    const auto window = CreateWindow(u"", 100, 100, 100, 100, GetDisplays()[0], WINDOW_TITLEBAR);
    const auto paint = [](const Event& event, std::shared_ptr<Object>)
    {
        // The event carries the window as its source, so the listener needs no capture that would
        // keep the window alive.
        auto& canvas = dynamic_cast<Window&>(*event.source);
        canvas.SetDrawColor(0, 0, 255);
        canvas.Clear();
        canvas.SetDrawColor(255, 0, 0);
        canvas.DrawRect(10, 10, 20, 20);
        // Both ends belong to the line: 50,5 and 50,15 are red, 50,16 is not.
        canvas.DrawLine(50, 5, 50, 15);
        canvas.DrawPolygon({ Vec2(60, 10), Vec2(90, 10), Vec2(90, 40), Vec2(60, 40) });
        // Sets a second color and leaves the first one red. The next rectangle fades from red in
        // row 50 to black in row 90, with half red in row 70, and the one after it is plain red
        // again.
        canvas.SetDrawColor(0, 1);
        canvas.DrawRect(10, 50, 20, 41, 2);
        canvas.SetClipping(true);
        canvas.SetClipRect(50, 50, 10, 10);
        // Covers 40 to 99, but the clipping lets through just 50 to 59 in both directions.
        canvas.DrawRect(40, 40, 60, 60);
        canvas.SetClipping(false);
        return true;
    };
    ListenEvent(EVENT_WINDOWPAINT, window, paint);
    // Asks for a paint event; the listener runs when the loop below handles it.
    window->Invalidate(0, 0, 100, 100);
    while (PeekEvent()) WaitEvent();

    const Color BLUE{ 0, 0, 255 };
    const std::pair<iVec2, Color> pixels[] = {
        { { 0, 0 }, BLUE },      { { 10, 10 }, RED },  { { 29, 29 }, RED }, { { 30, 30 }, BLUE }, { { 50, 5 }, RED },
        { { 50, 15 }, RED },     { { 50, 16 }, BLUE }, { { 75, 25 }, RED }, { { 20, 50 }, RED },  { { 20, 90 }, BLACK },
        { { 20, 70 }, HALFRED }, { { 50, 50 }, RED },  { { 59, 59 }, RED }, { { 49, 50 }, BLUE }, { { 60, 59 }, BLUE },
    };
    // A wider tolerance than elsewhere, as the gradient may be rounded in each row.
    for (const auto& [point, color] : pixels)
        EXPECT_TRUE(IsNear(Input::GetPixel(100 + point.x, 100 + point.y), color, 6)) << point.x << "," << point.y;
}
