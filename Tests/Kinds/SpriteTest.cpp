/*
 * Tests sprites in the world and tiles on a camera, both as plain rectangles and as text. Some
 * tests compare mesh vertices, bounds and materials directly. Others draw, and compare the picture
 * with the font's glyphs, with an earlier frame or with what the camera picks at the same pixel. A
 * recurring theme is sharing: an instance shares its mesh with its source until one of them gets a
 * new text, while a copy has its own from the start.
 */
#include "Entities/Cameras/Tile.h"
#include "Entities/Sprites/Sprite.h"
#include "GUI/WidgetBlock.h"
#include "Tests/Graphics/Noise.h"
#include "Tests/Kinds/Kinds.h"

using namespace Corvane;

namespace
{

class Sprites : public Stage
{
protected:
    const std::shared_ptr<Font> font = LoadTestFont();
};

TEST_F(Sprites, BoundsHoldTheMeshHoweverItIsTurned)
{
    Seed(5);
    for (const auto& sprite : { CreateSprite(world, 3, 8), CreateSprite(world, font, u"Two\nlines", 20, TEXT_RIGHT) })
        for (int i = 0; i < 20; i++)
        {
            if (i > 0) sprite->SetHandle(Random(-50, 50), Random(-50, 50));
            // The mesh is flat, yet the bounds must reach as far along z as its farthest vertex
            // lies from the origin, because a view mode may turn the sprite any way.
            for (const Vertex& vertex : sprite->GetMesh()->vertices)
                ASSERT_LE(vertex.position.Length(), sprite->GetBounds().max.z + 1e-3f);
        }

    const auto stretched = CreateSprite(world, 1, 1);
    stretched->SetScale(10, 2, 1);
    stretched->SetViewMode(SPRITEVIEW_YROTATION);
    EXPECT_GE(stretched->GetBounds(BOUNDS_RECURSIVE).max.z, 10) << "seen from the side, its width lies along z";
}

TEST_F(Sprites, TextStandsWhereItsAlignmentSays)
{
    const float height = font->GetHeight(20), step = font->GetLineSpacing(20) * 1.5f;
    const auto width = [&](const WString& line) { return static_cast<float>(font->GetTextWidth(line, 20)); };
    const auto bearing = static_cast<float>(font->glyphs[20]['E'].bearingx);
    // With y pointing up, a text that starts at the top has its first foot at -height. A sprite's
    // next line lies 1.5 heights lower, giving -2.5 for two lines; three centred lines take 4
    // heights, so the last foot is at -2. Tiles advance by the font's own line spacing instead.
    // Right wins when centre is set as well, and a character the font lacks is as wide as a space.
    const struct
    {
        TextMetrics metrics;
        int alignment;
        const char16_t* text;
        Vec2 last; // the foot of the last E
    } cases[] = {
        { TextMetrics::Sprite, TEXT_LEFT, u"E", { 0, -height } },
        { TextMetrics::Sprite, TEXT_LEFT, u"EEE\nE", { 0, -2.5f * height } },
        { TextMetrics::Sprite, TEXT_RIGHT | TEXT_CENTER | TEXT_BOTTOM, u"EEE\nE", { -width(u"E"), 0 } },
        { TextMetrics::Sprite, TEXT_MIDDLE, u"E", { 0, -height / 2 } },
        { TextMetrics::Sprite, TEXT_CENTER | TEXT_MIDDLE, u"EEE\n\nE", { -width(u"E") / 2, -2 * height } },
        { TextMetrics::Tile, TEXT_LEFT, u"\u0378E", { width(u" "), -height } },
        { TextMetrics::Tile, TEXT_MIDDLE, u"E", { 0, -height / 2 } },
        { TextMetrics::Tile, TEXT_CENTER | TEXT_MIDDLE, u"E\nEE", { 0, -(height + step) / 2 } },
    };
    for (const auto& each : cases)
    {
        const std::vector<Vertex> glyphs = LayOutText(each.text, { font, 20, each.alignment, 1.5f }, each.metrics);
        // A sprite's glyph quads are larger than the glyph by a margin on each side; a tile's are
        // not. The margin has to come off before the two can be compared with one table.
        const float rim = each.metrics == TextMetrics::Sprite ? Glyph::GetMargin(20) : 0;
        // Each glyph has four vertices, so the fourth from the end is the first one of the last
        // letter.
        const Vec3 foot = glyphs[glyphs.size() - 4].position + Vec3(rim, rim, 0);
        // The bearing is the gap between the pen position and the left edge of the E. The table
        // gives pen positions, so it is taken off.
        EXPECT_NEAR(foot.x - bearing, each.last.x, 0.5f) << &each - cases;
        EXPECT_NEAR(foot.y, each.last.y, 1) << &each - cases;
    }

    // A font size of 0 and a null font are refused with a null result, whereas an empty text is
    // valid and makes a tile of no width.
    EXPECT_FALSE(CreateSprite(world, font, u"E", 0));
    EXPECT_FALSE(CreateTile(camera, nullptr, u"E", 12));
    EXPECT_EQ(CreateTile(camera, font, u"", 12)->GetSize(), Vec2(0, 12));
    log.Clear();
}

TEST_F(Sprites, LettersNarrowerThanAPixelAreFaintAndNeverMissing)
{
    world->SetAmbientLight(Vec3(1));
    const auto text = CreateSprite(world, font, u"llllllllllllllllllll", 32, TEXT_CENTER | TEXT_MIDDLE);
    text->SetScale(0.01f);
    const auto isbar = [](const Picture& picture)
    {
        // The letters stand side by side across these columns, and each column must have some
        // light in it. A single dark one means that a letter fell between the pixels.
        for (int x = 152; x < 168; ++x)
            if (picture.Average(x, 116, 1, 8).x < 0.02f) return false;
        return true;
    };
    for (const float away : { 9, 11, 14 })
    {
        text->SetPosition(0.001f, 0, away);
        EXPECT_TRUE(Shows(isbar)) << away;
    }
}

TEST_F(Sprites, ATextTileShowsItsGlyphsTexelForPixel)
{
    const auto tile = CreateTile(camera, font, u"long text", 20);
    tile->SetPosition(10, 10);
    // Replaces a longer text after the tile was placed, so leftovers of the old letters would
    // show.
    tile->SetText(u"R");
    const auto glyph = font->GetGlyph('R', 20);
    const iVec2 corner(10 + font->glyphs[20]['R'].bearingx, 10);
    EXPECT_TRUE(Shows(
        [&](const Picture& picture)
        {
            // Each pixel must equal the alpha of the texel at the same place, which holds only if
            // the tile is neither scaled nor shifted by part of a pixel.
            for (int y = 0; y < glyph->size.y; y++)
                for (int x = 0; x < glyph->size.x; x++)
                    if (!IsNear(picture.At(corner.x + x, corner.y + y), Vec3(glyph->Sample(iVec2(x, y)).w)))
                        return false;
            // The z of the found rectangle is its rightmost column, so nothing may be lit to the
            // right of the R.
            return FindPixels(picture, IsLit).z < corner.x + glyph->size.x;
        }));
}

TEST_F(Sprites, TextsLookTheSameWhileTheFontDrawsMore)
{
    // At distance 120 one unit is one pixel, so a sprite at height y hangs down from row 120 - y.
    const auto place = [](const std::shared_ptr<Entity>& sprite, float y)
    {
        sprite->SetPosition(-100, y, 120);
        return sprite;
    };
    const auto tile = CreateTile(camera, font, u"Tile", 20), tilecopy = tile->Copy(camera);
    const auto twin = tile->Instantiate(camera);
    tilecopy->SetPosition(100, 0);
    twin->SetPosition(200, 0);
    const auto sprite = CreateSprite(world, font, u"Sprite", 20);
    const auto copy = sprite->Copy(), instance = sprite->Instantiate(), hidden = sprite->Copy();
    place(sprite, 60);
    place(copy, 30);
    place(instance, 0);
    place(hidden, -30);
    const auto sign = CreateModel(world); // with the letters, but unknown to the font
    sign->AddMesh(sprite->GetMesh()->Copy());
    sign->UpdateBounds();
    place(sign, 90);

    // As games do it: a new sprite for each frame, and each time some more characters. They lie out of view.
    WString text = u"Always new" + WString(std::u16string(80, u' '));
    auto counter = place(CreateSprite(world, font, text, 20), -60);
    // Averages a strip 60 wide and 20 high. Row 140 reaches the copy that will be hidden, row 170
    // the text that is made anew for each frame.
    const auto shows = [](int row)
    { return [row](const Picture& picture) { return picture.Average(60, row, 60, 20).x > 0.05f; }; };
    ASSERT_TRUE(Shows([&](const Picture& picture) { return shows(140)(picture) && shows(170)(picture); }));
    hidden->SetHidden(true);
    ASSERT_TRUE(Shows([&](const Picture& picture) { return !shows(140)(picture); }));
    // Taken only once the hidden copy is gone from the picture, so that later frames can be
    // compared byte by byte.
    const std::string before = GetBytes(picture.pixmap);
    const auto frames = Watch(
        [&](const Picture&)
        {
            // The text starts with 90 characters, so the codes run on from 123 and none comes
            // twice. The font keeps having to draw new glyphs until the text passes 1000
            // characters.
            for (int i = 0; i < 20; i++) text.push_back(static_cast<char16_t>(0x21 + text.size()));
            // Assigning drops the last frame's sprite, so the font also has to cope with texts
            // that disappear.
            counter = place(CreateSprite(world, font, text, 20), -60);
            return text.size() > 1000;
        });
    // Proves that the atlas did grow; otherwise equal frames would say nothing.
    EXPECT_GT(font->GetAtlas(20)->size.x, 256);
    EXPECT_EQ(std::ranges::count(frames, before, [](const Picture& frame) { return GetBytes(frame.pixmap); }),
              std::ssize(frames));
    // This copy was not drawn while the atlas changed, and it must still find its letters
    // afterwards.
    hidden->SetHidden(false);
    EXPECT_TRUE(Shows(shows(140)));
    picture.Save("texts-in-a-grown-atlas");
}

TEST_F(Sprites, ANewTextLeavesInstancesAlone)
{
    const auto sprite = CreateSprite(world, font, u"a long text", 20);
    const auto tile = CreateTile(camera, font, u"a long text", 20);
    const auto twin = std::static_pointer_cast<Sprite>(sprite->Instantiate());
    const auto twintile = tile->Instantiate(camera);
    // Read before the texts change. The tile's mesh can stand for its twin's, as the two share one
    // until then.
    const Vec3 last = twin->GetMesh()->vertices.back().position, lasttile = tile->GetMesh()->vertices.back().position;
    sprite->SetText(u"short");
    tile->SetText(u"short");
    EXPECT_EQ(twin->GetMesh()->vertices.back().position, last);
    EXPECT_EQ(twintile->GetMesh()->vertices.back().position, lasttile);
    // The shorter text must shrink the sprite's bounds and leave the twin's alone. The material is
    // still shared, since both use the same font and size.
    EXPECT_LT(sprite->GetBounds().radius, twin->GetBounds().radius);
    EXPECT_EQ(sprite->GetMaterial(), twin->GetMaterial());

    // Holding the mesh here raises its reference count. SetText may not take that for a second
    // sprite and make a new mesh, so the same object is expected afterwards.
    const auto own = twin->GetMesh(); // whoever only looks at it is no instance
    twin->SetText(u"a");
    EXPECT_EQ(twin->GetMesh(), own);
    // The last vertex was part of the longer text. Now unused, it lies at the origin, where it
    // draws nothing.
    EXPECT_EQ(own->vertices.back().position, Vec3());
}

TEST_F(Sprites, AHandleMovesTheBoundsOfInstancesToo)
{
    const auto sprite = CreateSprite(world, 1, 1);
    const auto twin = sprite->Instantiate();
    // Unlike a new text, a handle changes the mesh that both share. The twin's bounds must follow,
    // reaching 50 + 1 = 51.
    sprite->SetHandle(50, 0);
    EXPECT_GE(twin->GetBounds().max.x, 51);
}

TEST_F(Sprites, ATilesNewTextTakesTheAtlasOfAReloadedFont)
{
    const auto tile = CreateTile(camera, font, u"old", 20), twin = tile->Instantiate(camera);
    // Holding the old texture keeps it alive, so the comparison at the end cannot match a new one
    // at the same address.
    const auto old = font->GetTexture(20);
    ASSERT_TRUE(font->Reload(LOAD_QUIET));
    // The reload alone does not move the tile to the new atlas; its next text does. The twin still
    // shows the old text and so must keep the atlas that belongs to it.
    tile->SetText(u"new");
    EXPECT_EQ(tile->GetMaterial()->GetTexture(), font->GetTexture(20));
    EXPECT_EQ(twin->GetMaterial()->GetTexture(), old);
}

TEST_F(Sprites, ACopyKeepsViewModeHandleAndKids)
{
    const auto sprite = CreateSprite(world, 1.5f, 2.7f);
    sprite->SetViewMode(SPRITEVIEW_YROTATION);
    sprite->SetHandle(-5, -5);
    CreatePivot(world)->SetParent(sprite);
    const auto copy = std::static_pointer_cast<Sprite>(sprite->Copy());
    EXPECT_EQ(copy->GetViewMode(), SPRITEVIEW_YROTATION);
    // The size is reported in whole numbers with the fraction cut off, so 1.5 by 2.7 gives 1 by 2.
    EXPECT_EQ(copy->GetSize(), iVec2(1, 2));
    EXPECT_EQ(copy->kids.size(), 1u);
    // Shows that the copy has a mesh of its own, for the source's vertex stays at its own handle
    // of -5.
    copy->SetHandle(1, 0);
    EXPECT_EQ(copy->GetMesh()->GetVertexPosition(0), Vec3(1, 0, 0));
    EXPECT_EQ(sprite->GetMesh()->GetVertexPosition(0), Vec3(-5, -5, 0));
}

TEST_F(Sprites, PicksItsKidsThroughTheFilter)
{
    const auto back = CreateSprite(world, 2, 2), front = CreateSprite(world, 2, 2);
    back->SetPosition(-1, -1, 5);
    front->SetPosition(-1, -1, 3);
    front->SetParent(back);
    // Has to come after SetParent, as the mode is handed down to the kids present at the time.
    back->SetPickMode(PICK_MESH, true);
    const PickInfo pick = camera->Pick(framebuffer, 170, 120, 0, true);
    EXPECT_EQ(pick.entity, front);
    // At distance 3 a unit is 40 pixels, so 10 pixels right of the centre make 0.25. The sprite
    // runs from -1 to 1, which puts the texture coordinate at 1.25 / 2 = 0.625.
    EXPECT_TRUE(Near(pick.position, Vec3(0.25f, 0, 3)));
    EXPECT_NEAR(pick.texcoords[0].x, 0.625f, 1e-3f);
    // Gets the front sprite as its extra argument and turns it down, so the ray goes on to the one
    // behind.
    const PickFilter others = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra)
    { return entity != extra; };
    EXPECT_EQ(camera->Pick(framebuffer, 170, 120, 0, true, others, front).entity, back);

    // Static, so that the filter can count without capturing anything. It is set back to 0 for the
    // case that the test runs more than once in a process.
    static int asked;
    asked = 0;
    PickInfo hit;
    back->Pick(Vec3(), Vec3(0, 0.5f, 9), hit, 0, true, true, [](auto, auto) { return ++asked > 0; });
    // Once for the parent and once for its kid; neither may be skipped or asked twice.
    EXPECT_EQ(asked, 2);
}

TEST_F(Sprites, ACameraPicksThemWhereItDrawsThem)
{
    const auto sprite = CreateSprite(world, 1, 1);
    sprite->SetColor(1, 0, 0);
    sprite->SetPickMode(PICK_MESH);
    sprite->SetRotation(10, 60, 20);
    camera->SetPosition(-5, 2, -1);
    camera->SetRotation(15, 65, 25);
    const auto agrees = [&](const Picture& picture)
    {
        int red = 0, wrong = 0;
        for (int y = 0; y < 240; y += 4)
            for (int x = 0; x < 320; x += 4)
            {
                const bool drawn = IsRed(picture.At(x, y));
                red += drawn;
                // Picks through the middle of the pixel, where the renderer also decides whether
                // it is covered.
                wrong += drawn !=
                         camera->Pick(framebuffer, static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f).success;
            }
        // Enough red is required, so that an empty picture does not count as agreement. Two
        // samples may differ, as rounding can go either way along an edge.
        return red > 30 && wrong <= 2;
    };
    for (const bool parallel : { false, true })
    {
        camera->SetProjectionMode(parallel ? PROJECTION_ORTHOGRAPHIC : PROJECTION_PERSPECTIVE);
        camera->SetZoom(parallel ? 30 : 1.5f);
        // Covers a mirrored width in one pass and a depth of 0 in the other. With a scale of 0 the
        // matrix has no inverse, and picking still has to work.
        sprite->SetScale(parallel ? -3 : 3, 2, parallel ? 0.01f : 0);
        for (int mode = SPRITEVIEW_DEFAULT; mode <= SPRITEVIEW_ZROTATION; mode++)
        {
            sprite->SetViewMode(static_cast<SpriteViewMode>(mode));
            ASSERT_TRUE(Shows(agrees)) << "mode " << mode << (parallel ? ", orthographic" : "");
        }
    }
}

TEST_F(Sprites, OfThoseInOnePlaneTheTopmostIsPicked)
{
    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetZoom(20);
    camera->SetRange(-10, 10);
    camera->SetGamma(1); // the colours are shown as they are set
    const auto layer = CreatePivot(world);
    std::vector<std::shared_ptr<Sprite>> sprites;
    for (int n = 0; n < 30; n++) // of many sizes, so that they lie in cells of several levels
    {
        // 7 has no factor in common with 30, so each sprite gets a different size, from 0.5 to
        // 7.75. The factors 11 and 17 spread the positions in the same way.
        const float size = static_cast<float>(n * 7 % 30 + 2) / 4;
        sprites.push_back(CreateSprite(world, size, size));
        sprites.back()->SetPosition(static_cast<float>(n * 11 % 30) / 4 - 7, static_cast<float>(n * 17 % 30) / 4 - 6,
                                    0);
        // No two sprites share a colour. They differ by at least 1 / 6 in red or green, well above
        // the 0.1 allowed below, so a pixel's colour names its sprite.
        sprites.back()->SetColor(static_cast<float>(n % 6 + 1) / 6, static_cast<float>(n / 6 + 1) / 6, 0);
        sprites.back()->SetPickMode(PICK_MESH);
        // Nine of the thirty become kids of a pivot, so drawing and picking must agree on the
        // order across parents too.
        if (n % 10 >= 7) sprites.back()->SetParent(layer);
    }
    // Removing one that is already in place leaves a gap in the order, which may not upset the
    // rest.
    sprites.erase(sprites.begin() + 3);
    const auto agrees = [&](const Picture& picture)
    {
        int hits = 0, wrong = 0;
        for (int y = 4; y < 240; y += 8)
            for (int x = 4; x < 320; x += 8)
            {
                const auto pick =
                    camera->Pick(framebuffer, static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f, 0, true);
                hits += pick.success;
                // Only hits are compared. As all lie at the same depth, distance cannot decide,
                // and picking must use the same order as drawing.
                wrong += pick.success && (picture.At(x, y) - pick.entity->GetColor().xyz()).Length() > 0.1f;
            }
        return hits > 100 && wrong == 0;
    };
    EXPECT_TRUE(Shows(agrees));
}

TEST_F(Sprites, ABillboardLooksTheSameFromEverySideAndStaysAtTheEdge)
{
    const auto sprite = CreateSprite(world, 2, 1);
    sprite->SetColor(1, 0, 0);
    sprite->SetViewMode(SPRITEVIEW_BILLBOARD);
    float shade = 0;
    for (const Vec3& angles : { Vec3(), Vec3(0, 130, 0), Vec3(40, -90, 0) })
    {
        camera->SetRotation(angles);
        // Steps back 4 along the view direction, so that the origin is in the middle of the
        // picture from each angle.
        camera->SetPosition(camera->matrix.k.xyz() * -4);
        camera->SetClearColor(0, 0, shade += 0.3f); // tells this view's frames from the last one's
        const float before = picture.At(0, 0).z;
        // At distance 4 the sprite of 2 by 1 covers 60 by 30 pixels, right of and above the
        // centre. Waiting for the brighter blue keeps the last view's picture from passing.
        EXPECT_TRUE(Shows(
            [&](const Picture& picture)
            { return picture.At(0, 0).z > before + 0.05f && FindPixels(picture, IsRed) == iVec4(160, 90, 219, 119); }));
    }
    // Seven units are 210 pixels, which moves columns 160 to 219 to -50 to 9. The sprite's origin
    // is now out of view, but the ten columns left must still be drawn.
    camera->Move(7, 0, 0);
    EXPECT_TRUE(Shows([](const Picture& picture) { return FindPixels(picture, IsRed) == iVec4(0, 90, 9, 119); }));
}

TEST_F(Sprites, ServeScripts)
{
    SetLuaGlobal("font", font);
    // Runs through the overloads, including calls with too few arguments or the wrong ones, which
    // must raise an error. The label, frame and tiles are globals, so they outlive the script and
    // can be drawn. The last line moves a tile that was made without a camera.
    EXPECT_TRUE(Script(R"(
        assert(CreateSprite(nil, 64, 32).size == iVec2(64, 32))
        assert(not pcall(CreateSprite, world, 1, 1, 1) and not pcall(LoadSprite, world, 5))
        assert(LoadSprite(world, "missing.png", LOAD_QUIET) == nil and Sprite(camera) == nil)
        label = CreateSprite(world, font, "Hello\nworld", 24, TEXT_CENTER | TEXT_MIDDLE)
        label:SetPosition(0, 0, 120)
        frame = CreateSprite(world, 120, 80, true)
        frame:SetPosition(-60, -40, 120)
        assert(Sprite(label) == label and label.size == iVec2(0, 0))

        tiles = { CreateTile(camera, iVec2(100, 50)), CreateTile(camera, Vec2(100, 50), true), CreateTile(camera, 100, 50) }
        for i, tile in ipairs(tiles) do
            tile:MidHandle()
            assert(tile:GetHandle() == Vec2(-50, -25))
            tile:SetColor(1, 0, 0)
            tile:SetPosition(i * 110 - 60, 210)
        end
        tiles[4] = CreateTile(camera, font, 14, "Top left")
        tiles[5] = CreateTile(camera, font, "Top right", 14, TEXT_RIGHT)
        tiles[5]:SetPosition(Vec2(320, 0))
        assert(not pcall(CreateTile, camera, font, "text", 14))
        TileClass():SetPosition(1, 2, 3)
    )"));
    // The strip in the middle holds the centred label. The first of the three tiles is centred on
    // (50, 210) by its handle, as 1 * 110 - 60 = 50.
    EXPECT_TRUE(Shows([](const Picture& picture)
                      { return picture.Average(130, 100, 60, 40).x > 0.1f && IsRed(picture.At(50, 210)); }));
    picture.Save("sprites-and-tiles");
}

}
