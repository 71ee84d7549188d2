/*
 * Creates textures from parameters, pixmaps, files and plugin data, then reads their pixels back
 * from the render side and compares them byte by byte. Uploads are checked against refusals with
 * an exact message and against a plain copy in memory. Other tests follow ownership through weak
 * pointers: who keeps a texture, pixmap or upload buffer alive, and what lets it go. Where a test
 * looks into a render object directly, it calls Sync beforehand.
 */
#include "Tests/Materials/Fixture.h"

#include "Graphics/Font.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Graphics/Materials/TextureFile.h"
#include "Rendering/OpenGL/RenderBuffer.h"

#include <cstring>

using namespace Corvane;

TEST_F(Materials, CreateTextureTakesWhatIsPossible)
{
    constexpr int generated = TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS;
    const struct
    {
        int type, width, height, format, layers, flags;
        // A full chain halves the longer side down to one, so 256 and 300 both give 9. Block
        // formats stop at the 4 by 4 block: 256 in BC1 gives 7, and a 2 by 2 texture still has its
        // one level.
        int levels; // 0: refused
        // The call passes -1 last, so the filter follows from the other arguments: plain 2D
        // textures and arrays get nearest, those with generated levels and 3D textures get linear.
        // Clamp mode has one bit per axis, so 7 clamps all three, as 3D and cube textures do here.
        int filter = 0, clampmode = 0;
        const char* error = nullptr;
    } cases[] = {
        { TEXTURE_2D, 256, 128, TEXTURE_RGBA, 1, 0, 1, TEXTUREFILTER_NEAREST },
        { TEXTURE_2D, 256, 128, TEXTURE_RGBA, 1, generated, 9, TEXTUREFILTER_LINEAR },
        { TEXTURE_2D, 300, 200, TEXTURE_RGBA, 1, generated, 9, TEXTUREFILTER_LINEAR },
        { TEXTURE_2D, 256, 256, TEXTURE_BC1, 1, generated, 7, TEXTUREFILTER_LINEAR },
        { TEXTURE_2D, 2, 2, TEXTURE_BC1, 1, generated, 1, TEXTUREFILTER_LINEAR },
        { TEXTURE_3D, 8, 8, TEXTURE_RGBA, 4, 0, 1, TEXTUREFILTER_LINEAR, 7 },
        { TEXTURE_CUBE, 8, 8, TEXTURE_RGBA16, 6, generated, 4, TEXTUREFILTER_LINEAR, 7 },
        { TEXTURE_2D_ARRAY, 8, 8, TEXTURE_RGBA, 3, 0, 1, TEXTUREFILTER_NEAREST },
        { TEXTURE_2D, 8, 8, TEXTURE_RGB, 1, 0, 0 },
        { TEXTURE_2D, 8, 8, 5, 1, 0, 0 },
        { 5, 8, 8, TEXTURE_RGBA, 1, 0, 0 },
        { TEXTURE_2D, 0, 8, TEXTURE_RGBA, 1, 0, 0 },
        { TEXTURE_2D, 8, 65537, TEXTURE_RGBA, 1, 0, 0 },
        { TEXTURE_2D_ARRAY, 8, 8, TEXTURE_RGBA, 0, 0, 0 },
        { TEXTURE_CUBE, 8, 8, TEXTURE_RGBA, 5, 0, 0, 0, 0, "Error: Texture type TEXTURE_CUBE must have 6 layers" },
        { TEXTURE_2D, 8, 8, TEXTURE_RGBA, 1, TEXTURE_MIPMAPS, 0, 0, 0, "Error: Mipmap chain is incorrect size" },
    };
    for (const auto& c : cases)
    {
        SCOPED_TRACE(&c - cases);
        log.Clear();
        const auto texture =
            CreateTexture(TextureType(c.type), c.width, c.height, TextureFormat(c.format), {}, c.layers, c.flags, -1);
        EXPECT_EQ(log.Count(c.error ? c.error : ""), c.error ? 1 : 0);
        ASSERT_EQ(texture ? texture->CountMipmaps() : 0, c.levels);
        if (!texture) continue;
        // Copied before Sync, so the copy is taken from a texture whose render side may not be
        // ready yet.
        const auto copy = std::static_pointer_cast<Texture>(texture->Copy());
        Sync();
        for (const auto& each : { texture, copy })
        {
            EXPECT_EQ(std::pair(each->filter, each->GetClampMode()), std::pair(c.filter, c.clampmode));
            EXPECT_EQ(each->render->GetMipLevels(), c.levels);
            EXPECT_EQ(each->render->size, iVec3(c.width, c.height, c.layers));
        }
    }
    EXPECT_TRUE(
        CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_RGBA, CreatePixmap(4, 4)->BuildMipchain(), 1, TEXTURE_MIPMAPS)->Copy());
}

TEST_F(Materials, A3DTextureJoinsAsManySlicesAsEachLevelIsDeep)
{
    Mipchain chain;
    // The chain is ordered slice by slice with three levels each (4, 2, 1), so a level of a slice
    // is at slice * 3 + level.
    for (int slice = 0; slice < 4; ++slice)
        for (const auto& level : MakeNoise(iVec2(4, 4), TEXTURE_RGBA, slice)->BuildMipchain()) chain.push_back(level);
    const auto texture = CreateTexture(TEXTURE_3D, 4, 4, TEXTURE_RGBA, chain, 4, TEXTURE_MIPMAPS);
    // Depth halves with each level: 4 slices, then 2, then 1. Level 1, slice 1 is chain[4], and
    // the small levels of the later slices go unused.
    for (int level = 0; level < 3; ++level)
        for (int slice = 0; slice < 4 >> level; ++slice)
            EXPECT_EQ(ReadBack(texture, level, slice), GetBytes(chain[slice * 3 + level]));

    // The last two arguments are level and slice, so slice 0's pixels now replace those of slice
    // 3.
    texture->SetSubPixels(chain[0], 0, 0, 4, 4, 0, 0, 0, 3);
    EXPECT_EQ(ReadBack(texture, 0, 3), GetBytes(chain[0]));
}

TEST_F(Materials, GeneratedLevelsNeedNoPowerOfTwo)
{
    const auto pixmap = CreatePixmap(12, 10, TEXTURE_RGBA);
    // One colour throughout, so the generated levels must come out the same whatever filter
    // averages them.
    pixmap->Fill(0xFFFFFFFF);
    const auto texture =
        CreateTexture(TEXTURE_2D, 12, 10, TEXTURE_RGBA, { pixmap }, 1, TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS);
    // The sizes run 12x10, 6x5, 3x2, 1x1, so level 3 is a single pixel of four bytes.
    EXPECT_EQ(ReadBack(texture, 3), "\xFF\xFF\xFF\xFF");
    EXPECT_TRUE(texture->GetHandle() && texture->GetGLTexture());
}

TEST_F(Materials, UploadsAreCheckedCopiedAndLetGo)
{
    const auto texture = CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGBA, {}, 1, TEXTURE_MIPMAPS | TEXTURE_GENMIPMAPS);
    const auto pixmap = MakeNoise(iVec2(8, 8), TEXTURE_RGBA, 1);
    // An 8 by 8 texture has levels 0 to 3, so 4 here and -1 below are both out of range.
    EXPECT_ERROR(texture->SetPixels(pixmap->pixels, 4), "Texture line 545");
    EXPECT_ERROR(texture->SetSubPixels(pixmap, 0, 0, 1, 1, 0, 0, -1), "Texture line 545");
    EXPECT_ERROR(texture->SetPixels(pixmap, 0, 1), "Index out of range");
    // One byte short of the 8 * 8 * 4 = 256 that level 0 needs.
    EXPECT_ERROR(texture->SetPixels(CreateBuffer(255)), "Illegal buffer offset.");
    EXPECT_ERROR(texture->SetPixels(CreatePixmap(8, 8, TEXTURE_BGRA)), "Pixmap format does not match texture format");
    EXPECT_ERROR(texture->SetSubPixels(pixmap, 0, 0, 8, 8, 0, 0, 1), "Pixmap size does not match mipmap size");
    EXPECT_ERROR(CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_RGBA, { pixmap }), "Mipmap is incorrect size.");
    EXPECT_ERROR(CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_RGBA, pixmap->BuildMipchain()),
                 "The pixmaps are a mipmap chain, but TEXTURE_MIPMAPS is not included in texture flags.");

    const std::string before = GetBytes(pixmap);
    texture->SetPixels(pixmap);
    // Cleared right after the upload call: the texture must have taken its own copy, or it would
    // read back as zeros.
    pixmap->Fill(0);
    // Held weakly, and taken before the flush, so that this test does not itself keep the buffer
    // alive. It has to be gone once the upload is flushed and the render side has run.
    const std::weak_ptr<Buffer> copy = texture->pendingpixels[0];
    EXPECT_EQ(ReadBack(texture), before);
    for (const auto& waiting : GameEngine::Get()->pendingtextures.Take()) waiting->FlushPixels();
    Sync();
    EXPECT_TRUE(copy.expired());

    log.Clear();
    const auto blocks = CreateTexture(TEXTURE_2D, 8, 8, TEXTURE_BC1);
    // Block textures move whole 4 by 4 blocks, so positions and sizes must be multiples of 4. In
    // turn the calls break this with a source x of 2, a destination y of -3 and a width of 6; the
    // -4 beside that width is aligned and draws no complaint. The last one passes an RGBA pixmap.
    blocks->SetSubPixels(CreatePixmap(8, 8, TEXTURE_BC1), 2, 0, 4, 4, 0, 0);
    blocks->SetSubPixels(CreatePixmap(8, 8, TEXTURE_BC1), 0, 0, 4, 4, 0, -3);
    blocks->SetSubPixels(CreatePixmap(8, 8, TEXTURE_BC1), 0, 0, 6, 4, -4, 0);
    blocks->SetSubPixels(pixmap, 0, 0, 4, 4, 0, 0);
    EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("source position"), HasSubstr("destination position"),
                                             HasSubstr("dimensions"), HasSubstr("must match texture.")));
}

TEST_F(Materials, RandomRectanglesLandWhereAPlainCopyPutsThem)
{
    // A fixed seed, so a failing round comes back on the next run.
    std::mt19937 random(7);
    for (const TextureFormat format : { TEXTURE_LUMINANCE, TEXTURE_RGBA, TEXTURE_BC3 })
    {
        // This is the model: layer by layer, each with its levels. Every round changes it in
        // place, so a mistake in one round would also show in later ones.
        Mipchain expected;
        for (int layer = 0; layer < 2; ++layer)
            for (int level = 0; level < CountMipLevels(30, 22, format); ++level)
                expected.push_back(MakeNoise(iVec2(30 >> level, 22 >> level), format, random()));
        const auto texture = CreateTexture(TEXTURE_2D_ARRAY, 30, 22, format, expected, 2, TEXTURE_MIPMAPS);
        for (int round = 0; round < 300; ++round)
        {
            const int level = random() % 3, layer = random() % 2, block = texture->blocksize;
            // Picks in texels but returns blocks. With 4 by 4 blocks, pick(-12, 20) gives -3 to 4,
            // which the call below turns back into multiples of 4. The ranges reach below zero and
            // past the edges on purpose, to exercise clipping.
            const auto pick = [&](int from, int to) { return (from + int(random() % (to - from))) / block; };
            const bool whole = round % 10 == 0 && level == 0 && block == 1; // as large as the texture, but elsewhere
            const auto source =
                MakeNoise(whole ? iVec2(30, 22) : iVec2(1 + random() % 40, 1 + random() % 40), format, round);
            const int x = whole ? 0 : pick(-12, 20), y = whole ? 0 : pick(-12, 20), dx = pick(-12, 24),
                      dy = pick(-12, 20);
            const int width = whole ? 30 : pick(-4, 44), height = whole ? 22 : pick(-4, 44);
            texture->SetSubPixels(source, x * block, y * block, width * block, height * block, dx * block, dy * block,
                                  level, layer);

            const auto& target = expected[layer * texture->CountMipmaps() + level];
            const auto at = [](const Pixmap& p, int x, int y)
            {
                return x < 0 || y < 0 || x >= p.blocks.x || y >= p.blocks.y
                           ? nullptr
                           : p.pixels->Data() + (y * p.blocks.x + x) * p.blockbytes;
            };
            // Copies block by block and skips those that lie outside the source or the target.
            // With x = -3 the first three columns have no source and leave the target as it was. A
            // negative width or height copies nothing.
            for (int j = 0; j < height; ++j)
                for (int i = 0; i < width; ++i)
                    if (char* from = at(*source, x + i, y + j), *to = at(*target, dx + i, dy + j); from && to)
                        std::memcpy(to, from, target->blockbytes);
            // Compared as a plain truth value, so a failure does not print two long strings of raw
            // bytes.
            ASSERT_TRUE(ReadBack(texture, level, layer) == GetBytes(target))
                << "format " << format << ", round " << round;
        }
        // The values are multiples of 4 and pass the block check, but sums such as destination
        // plus width do not fit an int. The call only has to return.
        texture->SetSubPixels(expected[0], INT_MIN, INT_MIN, INT_MAX - 3, INT_MAX - 3, INT_MAX - 3, INT_MIN);
    }
}

TEST_F(Materials, TextureFilesLoadWithTheirLevelsAndSideFiles)
{
    Mipchain faces;
    for (int face = 0; face < 6; ++face)
        for (int side = 16; side >= 1; side /= 2)
            faces.push_back(MakeNoise(iVec2(side, side), TEXTURE_BC7, face + side));
    SaveTexture(u"sky.dds", TEXTURE_CUBE, faces, 6);
    const auto sky = LoadTexture(u"sky.dds", LOAD_MIPCHAIN);
    ASSERT_TRUE(sky);
    EXPECT_EQ(std::tuple(sky->type, sky->CountMipmaps(), sky->GetClampMode(), sky->mipchain.size()),
              std::tuple(TEXTURE_CUBE, 3, 7, 18u));
    EXPECT_EQ(ReadBack(sky, 2, 5), GetBytes(faces[27]));
    // Managed textures are found again under any case of the name, while an unmanaged load makes a
    // separate object.
    EXPECT_EQ(LoadTexture(u"SKY.dds"), sky);
    EXPECT_NE(LoadTexture(u"sky.dds", LOAD_UNMANAGED), sky);

    // Clamp flags add 1, 2 and 4 for the three axes, so true, false, true is 5. The inner
    // "texture" object replaces the outer clamp, giving 2 and not 3, and its "clampmode" is not
    // used. Broken JSON is ignored as a whole and the defaults 0 and 1 stay. A width of 12 is no
    // power of two and gets a single level.
    const std::tuple<int, const char*, int, int, int> images[] = {
        { 16, R"({"clamp": [true, false, true], "filter": 0})", 5, 5, 0 },
        { 12, R"({"clamp": [true], "metadata": {"texture": {"clamp": [0, true], "clampmode": 7}}})", 1, 2, 1 },
        { 16, R"({"clamp": 3, "filter": "x", "metadata": )", 5, 0, 1 },
    };
    for (const auto& [width, meta, levels, clampmode, filter] : images)
    {
        const auto image = MakeNoise(iVec2(width, 8), TEXTURE_BGRA, 3);
        image->SaveImage(u"a.png");
        Put("a.png.meta", meta);
        // Keeps the pixmap loaded while the texture is made from the same file. Both are released
        // at the end of the round, so the next one reads the new image.
        const auto held = LoadPixmap(u"a.png");
        const auto texture = LoadTexture(u"a.png");
        ASSERT_TRUE(texture);
        EXPECT_EQ(std::tuple(texture->CountMipmaps(), texture->GetClampMode(), texture->filter),
                  std::tuple(levels, clampmode, filter))
            << meta;
        EXPECT_EQ(ReadBack(texture), GetBytes(image));
        // Without LOAD_MIPCHAIN the pixmaps are not kept on the texture.
        EXPECT_THAT(texture->mipchain, IsEmpty());
    }

    log.Clear();
    // The quiet load leaves no line at all; the two lines below come from the second call.
    EXPECT_FALSE(LoadTexture(u"none.dds", LOAD_QUIET));
    EXPECT_FALSE(LoadTexture(u"none.dds"));
    EXPECT_THAT(log.GetLines(),
                ElementsAre("Loading texture \"none.dds\"", "Error: Failed to load texture \"none.dds\""));
}

TEST_F(Materials, AReloadReachesEverySlotOfAMaterial)
{
    PutImage("a.dds");
    const auto texture = LoadTexture(u"a.dds");
    const auto material = CreateMaterial();
    material->SetTexture(texture, 0);
    material->SetTexture(texture, 20);
    // Grows and then shrinks the image. The material is not touched after the reload, so its slots
    // and the handle in its block must follow by themselves.
    for (const int side : { 16, 4 })
    {
        const auto image = PutImage("a.dds", side, side);
        ASSERT_TRUE(texture->Reload());
        Sync();
        for (const int slot : { 0, 20 })
            EXPECT_EQ(GetBytes(material->render->textures[slot]->ReadPixels()), GetBytes(image));
        EXPECT_EQ(material->render->block.textures[0], texture->render->GetHandle());
    }
}

TEST_F(Materials, APluginsTextureIsCheckedBeforeItIsRead)
{
    struct Result
    {
        // Puts the levels directly behind the header without an alignment gap, because the reader
        // is handed one run of bytes starting at the header.
        char padding[4];
        PluginSDK::TextureHeader header{ .width = 2, .height = 2, .format = TEXTURE_RGB, .mipmaps = 2, .type = 2 };
        PluginSDK::TextureLevel levels[2] = { { .size = 12, .pixels = uint64_t("abcdefghijkl") },
                                              { .size = 3, .pixels = uint64_t("xyz") } };
    };
    const auto texture = std::make_shared<Texture>();
    // Each call alters a fresh Result. It is gone when the call returns, so the texture may not
    // depend on the header or level table afterwards.
    const auto read = [&](void (*change)(Result&), size_t size = 92)
    {
        Result result;
        change(result);
        return ReadPluginTexture(*texture, { reinterpret_cast<const char*>(&result.header), size }, u"a.x", 0);
    };
    Put("a.x.meta",
        R"({"clamp": [true, false, true], "filter": 1, "metadata": {"texture": {"clamp": [false, true], "filter": 0}}})");
    ASSERT_EQ(read([](Result&) {}), PluginTexture::LOADED);
    // The level has three bytes; the texture stores RGBA, so an opaque alpha is added.
    EXPECT_EQ(ReadBack(texture, 1), "xyz\xFF");
    EXPECT_EQ(std::pair(texture->GetClampMode(), texture->filter), std::pair(7, 0));

    // Data too short for a header, or of another version, is FOREIGN and logs nothing. Data that
    // is recognised but does not add up is DAMAGED and logs one error, hence five for the five
    // calls below.
    EXPECT_EQ(read([](Result&) {}, 43), PluginTexture::FOREIGN);
    EXPECT_EQ(read([](Result& r) { r.header.version = 201; }), PluginTexture::FOREIGN);
    EXPECT_EQ(read([](Result&) {}, 91), PluginTexture::DAMAGED);
    EXPECT_EQ(read([](Result& r) { r.header.faces = 0; }), PluginTexture::DAMAGED);
    EXPECT_EQ(read([](Result& r) { r.header.mipmaps = INT_MAX; }), PluginTexture::DAMAGED);
    EXPECT_EQ(read([](Result& r) { r.levels[1].pixels = 0; }), PluginTexture::DAMAGED);
    EXPECT_EQ(read([](Result& r) { r.levels[1].size = 4; }), PluginTexture::DAMAGED);
    EXPECT_EQ(log.GetErrors().size(), 5u);
    EXPECT_EQ(log.GetErrors().back(),
              "Error: Texture reader expected mipmap to be a size of 3 but was given a size of 4");

    EXPECT_EQ(read(
                  [](Result& r)
                  {
                      // 3 * 1 * 3 = 9 bytes. With a side that is no power of two, only the first
                      // of the two levels is used and a line is logged.
                      r.header.width = 3;
                      r.header.height = 1;
                      r.levels[0].size = 9;
                  }),
              PluginTexture::LOADED);
    EXPECT_EQ(texture->CountMipmaps(), 1);
    EXPECT_EQ(log.Count("not power-of-two sized"), 1);
}

TEST_F(Materials, APixmapKeepsItsTextureUntilItChangesAndBothAreFreed)
{
    auto pixmap = MakeNoise(iVec2(5, 3), TEXTURE_RGB, 1);
    // Held weakly, so the pixmap is the owner. There is one texture per filter, and writing a
    // pixel drops it.
    std::weak_ptr<Texture> texture = pixmap->GetTexture();
    EXPECT_EQ(pixmap->GetTexture(), texture.lock());
    EXPECT_NE(pixmap->GetTexture(TEXTUREFILTER_NEAREST), texture.lock());
    EXPECT_EQ(ReadBack(texture.lock()), GetBytes(pixmap->Convert(TEXTURE_RGBA)));
    pixmap->WritePixel(0, 0, 0u);
    EXPECT_TRUE(texture.expired());

    const auto standin = std::make_shared<Pixmap>();
    // Stands for a pixmap that holds a texture made from another one. Invalidate must leave such a
    // texture alone.
    standin->textures[1] = pixmap->GetTexture();
    standin->Invalidate();
    EXPECT_EQ(standin->GetTexture(), pixmap->GetTexture());
    // The last strong reference ends with this statement. The texture lives on in standin, so this
    // fails if a texture owns its pixmap.
    const std::weak_ptr<Pixmap> weak = std::exchange(pixmap, nullptr);
    EXPECT_TRUE(weak.expired());

    const auto font = LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    texture = font->GetTexture(14);
    EXPECT_EQ(ReadBack(texture.lock()), GetBytes(font->GetAtlas(14)));
    font->Clear();
    EXPECT_TRUE(texture.expired());
}

TEST_F(Materials, ATextureBufferTakesAttachmentsOfItsSize)
{
    // In turn: no attachment at all, too many colours, a negative count, and no width.
    for (const auto& [width, colors, depth] :
         { std::tuple(8, 0, false), { 8, 7, true }, { 8, -1, true }, { 0, 1, true } })
        EXPECT_FALSE(CreateTextureBuffer(width, 8, colors, depth));
    // Lua counts attachments from 1 and C++ from 0, so the texture set at 3 here is read at 2
    // below. Six slots exist however many are filled, and a texture of another size is refused.
    ASSERT_TRUE(RunLua(R"(
        buffer = CreateTextureBuffer(16, 8, 2)
        assert(buffer.size == iVec2(16, 8) and buffer:CountColorAttachments() == 6)
        assert(buffer:GetColorAttachment(2).format == TEXTURE_RGBA16 and buffer:GetColorAttachment(3) == nil)
        assert(not buffer:SetColorAttachment(CreateTexture(TEXTURE_2D, 8, 8)))
        own = CreateTexture(TEXTURE_2D, 16, 8)
        assert(buffer:SetColorAttachment(own, 3) and not buffer:SetColorAttachment(own, 7))
        assert(not buffer:SetDepthAttachment(buffer:GetDepthAttachment(), 2))
        assert(buffer:SetDepthAttachment(nil) and buffer:GetDepthAttachment() == nil))"));
    const auto buffer = GetLuaGlobal<std::shared_ptr<TextureBuffer>>("buffer");
    Sync();
    EXPECT_EQ(buffer->render->GetColorAttachment(2), GetLuaGlobal<std::shared_ptr<Texture>>("own")->render);
    EXPECT_TRUE(buffer->render->IsComplete());
    EXPECT_ERROR(buffer->GetColorAttachment(6), "Index out of range.");
}
