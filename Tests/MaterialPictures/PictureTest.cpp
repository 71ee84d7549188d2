/*
 * Draws small scenes that Lua scripts set up and compares pixels of the picture with pure colours,
 * to see that textures reach the screen as they should. The globals of one script, such as `box`
 * and `texture`, stay for the next, so a test can change a scene that it has already shown.
 * `ShowsColor` comes first; further pixels are then read from `picture`. The last test needs no
 * scene and looks at the window and its framebuffer.
 */
#include "GUI/Display.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Tests/Files/Folder.h"
#include "Tests/Support/Stage.h"

using namespace Corvane;

namespace
{

const Vec3 RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1);

/// An unlit box whose front fills the middle of the picture.
constexpr char SCENE[] = R"(
    function Flat(side, r, g, b, format)
        local pixmap = CreatePixmap(side, side, format or TEXTURE_RGBA)
        pixmap:Fill(r, g, b)
        return pixmap
    end
    function Unlit(texture)
        local material = CreateMaterial()
        material:SetShaderFamily(LoadShaderFamily("Shaders/Unlit.fam"))
        material:SetTexture(texture)
        return material
    end
    box = CreateBox(world)
    box:SetPosition(0, 0, 1.5))";

}

TEST_F(Stage, RectanglesAndReloadsOfATextureShow)
{
    ASSERT_TRUE(Script(SCENE));
    SetLuaGlobal("file", WString((std::filesystem::temp_directory_path() / "wall.dds").string()));
    // The texture comes from a file, so that `Reload` has something to read later.
    ASSERT_TRUE(Script(R"(Flat(64, 1, 0, 0):Save(file)
                          texture = LoadTexture(file)
                          box:SetMaterial(Unlit(texture)))"));
    ASSERT_TRUE(ShowsColor(160, 120, RED));

    // The green square is as large as the texture but shifted by 32 and -32, so only a quarter of
    // 32 by 32 texels lies inside. The pixels in the other three quarters must stay red.
    ASSERT_TRUE(Script("texture:SetSubPixels(Flat(64, 0, 1, 0), 0, 0, 64, 64, 32, -32)"));
    ASSERT_TRUE(ShowsColor(170, 110, GREEN));
    for (const auto& [x, y] : { std::pair(150, 110), { 150, 130 }, { 170, 130 } })
        EXPECT_TRUE(IsNear(picture.At(x, y), RED));
    picture.Save("texture-rectangle");

    // The new file is 16 texels wide instead of 64, so the reload has to cope with another size
    // too.
    ASSERT_TRUE(Script("Flat(16, 0, 0, 1):Save(file) assert(texture:Reload())"));
    EXPECT_TRUE(ShowsColor(170, 110, BLUE));
}

TEST_F(Stage, TurnedBoxesOfManyPoolsShowOnlyTheirOwnTextures)
{
    ASSERT_TRUE(Script(SCENE));
    // The sides run from 1 to 30 texels, so no two textures have the same size. Even boxes are red
    // and odd ones green, which makes a mixed-up texture visible.
    ASSERT_TRUE(Script(R"(
        box:SetHidden(true)
        boxes = {}
        for i = 0, 29 do
            local pixmap = i % 2 == 0 and Flat(i + 1, 1, 0, 0) or Flat(i + 1, 0, 1, 0)
            local each = CreateBox(world, 0.5)
            each:SetMaterial(Unlit(CreateTexture(TEXTURE_2D, i + 1, i + 1, TEXTURE_RGBA, { pixmap })))
            each:SetPosition(i // 5 - 2.5, i % 5 - 2, 5)
            each:SetRotation(i * 7, i * 13, i * 17)
            boxes[i] = each
        end)"));
    // Repeats the positions of the script in whole-number division: box 29 stands at (2.5, 2, 5).
    const auto place = [&](int i)
    {
        const Vec3 point = camera->Project(Vec3(i / 5 - 2.5f, i % 5 - 2, 5), framebuffer);
        return iVec2(int(point.x), int(point.y));
    };
    ASSERT_TRUE(ShowsColor(place(29).x, place(29).y, GREEN));
    picture.Save("texture-pools");
    for (int i = 0; i < 30; ++i)
        for (int y = -11; y <= 11; ++y)
            for (int x = -11; x <= 11; ++x)
            {
                // Looks at 23 by 23 pixels around each box. The centre must have the box's own
                // colour; the others may also be black, where the turned box leaves the background
                // free.
                const Vec3 color = picture.At(place(i).x + x, place(i).y + y);
                ASSERT_TRUE(IsNear(color, i % 2 ? GREEN : RED) || ((x || y) && IsNear(color, Vec3()))) << i;
            }
}

TEST_F(Stage, AMeshShowsTheFirstImageOfAnArrayAndNothingOfACube)
{
    ASSERT_TRUE(Script(SCENE));
    // Only the first image is green, so red would betray a wrong layer or the neighbour's texture.
    ASSERT_TRUE(Script(R"(
        local red, green = Flat(8, 1, 0, 0), Flat(8, 0, 1, 0)
        local images = { green, red, red, red, red, red }
        neighbour = Unlit(CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGBA, { red }))
        box:SetMaterial(Unlit(CreateTexture(TEXTURE_2D_ARRAY, 8, 8, TEXTURE_RGBA, images, 6)))
        other = CreateBox(world)
        other:SetPosition(1, 0, 1.5)
        other:SetMaterial(Unlit(CreateTexture(TEXTURE_CUBE, 8, 8, TEXTURE_RGBA, images, 6)))
        other:SetColor(0, 0, 1))"));
    ASSERT_TRUE(ShowsColor(160, 120, GREEN));
    // The cube texture adds nothing, which leaves the box its own blue.
    EXPECT_TRUE(IsNear(picture.At(300, 120), BLUE));
}

TEST_F(Stage, ATargetsTextureIsStillDrawnIntoAfterItsPoolHasGrown)
{
    ASSERT_TRUE(Script(SCENE));
    ASSERT_TRUE(Script(R"(buffer = CreateTextureBuffer(32, 32)
                          other = CreateCamera(world)
                          other:SetPosition(0, 0, 10)
                          other:SetRenderTarget(buffer)
                          other:SetClearColor(1, 0, 0)
                          box:SetMaterial(Unlit(buffer:GetColorAttachment())))"));
    ASSERT_TRUE(ShowsColor(160, 120, RED));
    // The clear colour changes together with the new texture: if the camera still drew into an old
    // place, the box would stay red.
    ASSERT_TRUE(Script(R"(neighbour = Unlit(CreateTexture(TEXTURE_2D, 32, 32, TEXTURE_RGBA16))
                          other:SetClearColor(0, 1, 0))"));
    ASSERT_TRUE(ShowsColor(160, 120, GREEN));

    ASSERT_TRUE(Script("buffer:Capture()"));
    const auto buffer = GetLuaGlobal<std::shared_ptr<TextureBuffer>>("buffer");
    // The capture arrives some frames later. `GetCaptures` then hands it over and empties the
    // list, so a second call gets nothing.
    ASSERT_TRUE(RunUntil([&] { return !buffer->captures.empty(); }));
    EXPECT_TRUE(Script("local shots = buffer:GetCaptures() assert(#shots == 1 and shots[1]:Sample(0.5, 0.5).g == 1 and "
                       "#buffer:GetCaptures() == 0)"));
}

TEST_F(Stage, AWindowWithAFramebufferIsNeitherPaintedNorResized)
{
    EXPECT_TRUE(Script("assert(window.framebuffer == framebuffer and framebuffer.debug.size == window:ClientSize())"));
    const auto paints = std::make_shared<Object>();
    // Static, since the listener captures nothing; set to 0 again below in case the test runs more
    // than once.
    static int count;
    count = 0;
    ListenEvent(
        EVENT_WINDOWPAINT, window, [](const Event&, std::shared_ptr<Object>) { return ++count > 0; }, paints);
    // A move that keeps the size is allowed; a new size is an error.
    window->SetShape(window->GetPosition() + iVec2(5, 5), window->GetSize());
    EXPECT_EQ(count, 0);
    EXPECT_ERROR(window->SetShape(0, 0, 100, 100),
                 "Cannot change the size of a window that has a framebuffer in a multithreaded application.");

    EXPECT_FALSE(CreateFramebuffer(window, 3));
    EXPECT_FALSE(
        CreateFramebuffer(CreateWindow(u"", 0, 0, 64, 64, GetDisplays()[0], WINDOW_RESIZABLE | WINDOW_HIDDEN)));
    // Only the resizable window leaves an error line; the refusal of a second framebuffer for
    // `window` adds none.
    EXPECT_THAT(log.GetErrors(), testing::ElementsAre(testing::HasSubstr("on a resizable window")));
    log.Clear();

    // Lua and the fixture both hold the framebuffer, and both have to let go before the window
    // paints again.
    ResetLua();
    framebuffer = nullptr;
    window->Paint(0, 0, 10, 10);
    EXPECT_EQ(count, 1);
}
