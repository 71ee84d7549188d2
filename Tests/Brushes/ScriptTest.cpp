/*
 * Drives brushes from Lua scripts and judges them by script assertions, logged errors and rendered
 * pictures. The Scripts tests cover the bindings, wrong indices and random heaps of geometry. The
 * Scenery tests build a small scene and ask whether a picture meets a condition, mostly by
 * counting pixels of one colour. Scripts and C++ share objects through Lua globals: the fixture
 * puts its materials there, and tests fetch back what a script has made.
 */
#include "Files/Stream.h"
#include "Graphics/Materials/Texture.h"
#include "Tests/Brushes/Solids.h"
#include "Tests/Support/Stage.h"
#include "World/Scenes/Prefab.h"
#include "World/Scenes/Scene.h"

#include <nlohmann/json.hpp>

#include <filesystem>

namespace
{

using namespace Corvane;

class Scripts : public testing::Test
{
protected:
    // This body runs before log is destroyed, so the log is still there while Lua is reset.
    ~Scripts() override { ResetLua(); }

    PrintLog log;
};

// Scripts count corners, faces' corners and mapping planes from one, so the first AddVertex
// answers 1. The four corner lists do not all wind the same way round the solid, and Build has to
// accept that. After the loop, face is the last one, { 1, 3, 4 }, which lies in the plane x = 0
// and is the one that the pick from x = -5 enters.
TEST_F(Scripts, MakeCutAndAskBrushes)
{
    // Some numbers below follow from the setup. The first mapping plane has distance 2 * 1024 /
    // 1024 + 3 = 5, and the second is -y times 512 / 1024. The box reaches 0.5 into the brush, so
    // a tolerance of 0.6 turns the answer to no. A cut at y = 9 misses the brush, which is 4 high,
    // and one at y = 1 with a tolerance of 2 is refused because the lower part is only 1 high.
    // Either output of Slice may be nil.
    EXPECT_TRUE(RunLua(R"(
        local world, stone = CreateWorld(), CreateMaterial()
        local brush = CreateBrush(world)
        assert(brush:AddVertex(0, 0, 0) == 1 and brush:AddVertex(Vec3(4, 0, 0)) == 2)
        brush:AddVertex(0, 4, 0) brush:AddVertex(0, 0, 1)
        brush:SetVertexPosition(4, 0, 0, 2) brush:SetVertexPosition(4, Vec3(0, 0, 4))
        local face
        for _, corners in ipairs { { 1, 2, 3 }, { 1, 2, 4 }, { 2, 3, 4 }, { 1, 3, 4 } } do
            face = brush:AddFace(stone)
            for count, corner in ipairs(corners) do assert(face:AddIndice(corner) == count) end
        end
        face:SetTextureMappingPlane(Plane(0, 1, 0, 2), 1)
        face:SetTextureMappingScale(Vec2(1024, 512)) face:SetTextureMappingTranslation(3, 4)
        assert(brush:Build() and face:GetBrush() == brush and face:GetMaterial() == stone)
        assert(face:GetTextureMappingPlane(1).d == 5 and face:GetTextureMappingPlane(2).y == -0.5)
        assert(world:Pick(Vec3(-5, 1, 1), Vec3(5, 1, 1)).face == face)
        assert(brush:IntersectsPoint(Vec3(1)) and not brush:IntersectsPoint(Vec3(-1)) and brush:IntersectsPoint(Vec3(-1), 2))

        local box = CreateBoxBrush(world)
        assert(box:GetBounds().size.x == 1 and CreateBoxBrush(nil, 2):GetBounds().size.z == 2)
        assert(box:IntersectsBrush(brush) and box:IntersectsBrush(brush, nil) and box:IntersectsBrush(brush, face))
        assert(not box:IntersectsBrush(brush, nil, 0.6) and box:IntersectsBrush(brush, face, 0.01))

        local low, high = CreateBrush(world), CreateBrush(world)
        assert(not brush:Slice(Plane(0, 1, 0, -9), low, high) and not brush:Slice(Plane(0, 1, 0, -1), low, high, nil, 2))
        assert(brush:Slice(Plane(0, 1, 0, -1), low, nil, face) and brush:Slice(Plane(0, 1, 0, -1), nil, high, stone))
        assert(low:GetBounds().max.y == 1 and high:GetBounds().min.y == 1)
        high:SetPosition(0, 5, 0)
        assert(world:Pick(Vec3(0.3, 3, 0.3), Vec3(0.3, 9, 0.3)).face:GetMaterial() == stone)
        assert(Brush(low:Copy(world)) and not Brush(stone) and not Brush(nil))
        assert(not box:AddFace(world):GetMaterial() and box:AddFace()))"));
    // An error that is only logged would not make the script fail, so the log is checked as well.
    EXPECT_TRUE(log.GetErrors().empty());
}

TEST_F(Scripts, WrongIndicesRaise)
{
    // Nothing but the face refers to orphan's brush, so the brush must go while the face stays
    // usable. Lua frees an object with a finalizer in the cycle after the one that finalizes it,
    // hence the two collections.
    ASSERT_TRUE(
        RunLua("brush = CreateBoxBrush(nil) face = brush:AddFace() orphan = CreateBrush(nil):AddFace() "
               "collectgarbage() collectgarbage() orphan:SetMaterial(CreateMaterial()) assert(not orphan:GetBrush())"));
    // A box has 8 corners and a face two mapping planes, so the indices 9, 3 and 0 lie just
    // outside. The last two calls use a face whose brush is gone and one that never had a brush.
    const std::pair<const char*, const char*> calls[] = {
        { "brush:SetVertexPosition(9, 0, 0, 0)", "Index out of range" },
        { "brush:SetVertexPosition(0, Vec3(1))", "Index out of range" },
        { "face:GetTextureMappingPlane(3)", "Index out of range" },
        { "face:SetTextureMappingPlane(Plane(0, 1, 0, 0), 0)", "Index out of range" },
        { "face:AddIndice(9)", "line 647" },
        { "orphan:AddIndice(1)", "line 647" },
        { "FaceClass.new():AddIndice(1)", "line 647" },
    };
    for (const auto& [call, text] : calls)
    {
        // Without this, the messages of earlier calls would be counted again below.
        log.Clear();
        EXPECT_FALSE(RunLua(call)) << call;
        EXPECT_EQ(log.Count(text), 1) << call;
    }
}

// Passing means only that no call raises or crashes, since most of these heaps are no solids.
// Coordinates are mostly -1, 0 or 1, so doubled corners, corners in a line and flat shapes turn up
// often. About one in sixty is NaN, infinite, huge or tiny. An index is drawn only when the brush
// has corners, so the indices themselves are valid.
TEST_F(Scripts, AnyHeapOfCornersAndFacesCanBeUsed)
{
    // The round number picks the variant: each ninth brush is made without a world, and each fifth
    // gets no final Build before it is sliced, tested and picked. One face in four triggers a
    // Build while the brush is still incomplete.
    ASSERT_TRUE(RunLua(R"(
        math.randomseed(5)
        world = CreateWorld()
        local box, odd = CreateBoxBrush(world), { 0 / 0, 1 / 0, 1e30, 1e-30 }
        local function Number() return math.random(60) == 1 and odd[math.random(#odd)] or math.random(-1, 1) end
        local function Point() return Vec3(Number(), Number(), Number()) end
        function Heap(round)
            local brush, corners, face = round % 9 == 0 and BrushClass.new() or CreateBrush(world), math.random(0, 8)
            for _ = 1, corners do brush:AddVertex(Point()) end
            for _ = 1, math.random(0, 7) do
                face = brush:AddFace()
                for _ = 1, corners > 0 and math.random(0, 6) or 0 do face:AddIndice(math.random(corners)) end
                if math.random(4) == 1 then brush:Build() end
            end
            if round % 5 > 0 then brush:Build() end
            brush:Slice(Plane(Number(), Number(), Number(), Number() / 2), CreateBrush(world), BrushClass.new(), face, Number() / 4)
            brush:IntersectsPoint(Point()) brush:IntersectsBrush(box) box:IntersectsBrush(brush, face, Number())
            world:Pick(Point() * 3, Point() * 3, Number() / 4, true)
            brush:Copy(world)
            collectgarbage()
            return brush
        end)"));
    for (int round = 0; round < 500; round++)
    {
        ASSERT_TRUE(RunLua("heap = Heap(" + std::to_string(round) + ")"));
        // The shared pointer keeps the brush alive on this side for the rest of the round,
        // whatever Lua collects.
        const auto heap = GetLuaGlobal<std::shared_ptr<Brush>>("heap");
        nlohmann::json object;
        heap->Save(object, CreateBufferStream(), CreateScene(), 0, nullptr);
        // Edge size alternates between 0 and 0.2 while the first subdivision runs through 0, 1 and
        // 2, so six rounds cover each pairing.
        for (const auto& face : heap->faces) face->SetEdgeSize(0.2f * (round % 2)), face->SetSubdivision(round % 3, 1);
        heap->Build();
        heap->UpdateSmoothing();
    }
}

class Scenery : public Stage
{
protected:
    Scenery() : Stage(640, 400)
    {
        // The scripts refer to these materials by their global names. Grey tiles pass neither
        // IsMoss nor IsBrick, so only the other two are counted.
        SetLuaGlobal("tiles", CreateTiles(Vec3(0.9f, 0.9f, 0.9f), Vec3(0.3f, 0.3f, 0.3f)));
        SetLuaGlobal("bricks", CreateTiles(Vec3(0.9f, 0.3f, 0.1f), Vec3(0.9f, 0.8f, 0.2f)));
        SetLuaGlobal("moss", CreateTiles(Vec3(0.1f, 0.8f, 0.1f), Vec3(0, 0.4f, 0)));
        // The clear colour is pure blue, which both colour tests reject. The sun is left global so
        // that a later script can change it.
        EXPECT_TRUE(Script(R"(
            camera:SetPosition(0, 3, -4) camera:SetRotation(30, 0, 0) camera:SetClearColor(0, 0, 0.4)
            world:SetAmbientLight(0.3)
            sun = CreateDirectionalLight(world) sun:SetRotation(50, 30, 0))"));
    }

    // Calls paint with a column and a row from 0 to 255 and fills the texture from the colours it
    // returns, with alpha 1.
    template<class Paint>
    static std::shared_ptr<Texture> Draw(Paint paint)
    {
        const auto pixmap = CreatePixmap(256, 256);
        for (int i = 0; i < 256 * 256; i++) pixmap->WritePixel(i % 256, i / 256, Vec4(paint(i % 256, i / 256), 1));
        const auto texture = CreateTexture(TEXTURE_2D, 256, 256);
        texture->SetPixels(pixmap);
        return texture;
    }

    static std::shared_ptr<Material> CreateTiles(const Vec3& a, const Vec3& b)
    {
        const auto material = CreateMaterial();
        // Bit 128 of x ^ y is set when just one of them is 128 or more, which makes a board of two
        // by two squares. The pixel (130, 10) gets a, and (130, 200) gets b.
        material->SetTexture(Draw([&](int x, int y) { return (x ^ y) & 128 ? a : b; }));
        return material;
    }

    // Channels are compared with each other so that shading does not matter much: both greens of
    // the moss, (0.1, 0.8, 0.1) and (0, 0.4, 0), still pass when darkened. The fixed minimum keeps
    // out pixels that are nearly black.
    static bool IsMoss(const Vec3& c) { return c.y > 0.1f && c.y > 2 * c.x && c.y > 2 * c.z; }
    static bool IsBrick(const Vec3& c) { return c.x > 0.2f && c.x > 2 * c.z; }
};

// The first cut is upright and splits the block into left and right, and the second splits right
// into bottom and top. Slice gives the part behind the plane first. The new sides take their
// material from cap, a face whose own brush is not kept, so moss appears only where something was
// cut. The uncut block and right are hidden because their parts stand in the same place, and left
// and top are moved away to open the cuts to view.
TEST_F(Scenery, ABallRestsInARoomWithABrushThatWasCutTwice)
{
    ASSERT_TRUE(Script(R"(
        function Block(material, width, height, depth, x, y, z)
            local brush = CreateBoxBrush(world, width, height, depth)
            brush:SetPosition(x, y, z) brush:SetMaterial(material) brush:Build()
            return brush
        end
        floor, wall = Block(tiles, 8, 1, 8, 0, -0.5, 0), Block(tiles, 8, 2, 0.5, 0, 1, 3)
        local whole, cap = Block(bricks, 2, 1.5, 2, 0, 0.75, 0.5), CreateBrush(nil):AddFace(moss)
        left, right, top, bottom = CreateBrush(world), CreateBrush(world), CreateBrush(world), CreateBrush(world)
        assert(whole:Slice(Plane(Vec3(0, 0, 0.5), Vec3(1, 0, -0.6)), left, right, cap))
        assert(right:Slice(Plane(Vec3(0, 0.7, 0), Vec3(0, 1, -0.3)), bottom, top, cap))
        whole:SetHidden(true) right:SetHidden(true)
        left:Move(-0.7, 0, 0) top:Move(0.9, 0.7, 0.6)
        ball = CreateSphere(world) ball:SetPosition(2.2, 2, -0.5) ball:SetMass(1))"));
    const auto ball = GetLuaGlobal<std::shared_ptr<Entity>>("ball");
    // Both conditions are needed: the ball is slow at the start as well, and it is low while still
    // moving. The floor's top is at y = 0, so a ball of radius 0.5 comes to rest with its centre
    // at 0.5.
    ASSERT_TRUE(RunUntil([&] { return ball->position.y < 0.55f && ball->GetVelocity().Length() < 0.01f; }));
    EXPECT_NEAR(ball->position.y, 0.5f, 0.05f);
    ASSERT_TRUE(Shows([](const Picture& shot) { return shot.Count(IsMoss) > 2000 && shot.Count(IsBrick) > 5000; }));
    picture.Save("brush-room");

    // The line goes down onto the sloping cut of bottom, which at z = -0.2 has the height 0.7 +
    // 0.3 * -0.2 = 0.64. Clearing the globals then drops the last references to the parts, and
    // they must vanish from the picture: being in a world does not keep a brush alive.
    ASSERT_TRUE(
        Script("assert(world:Pick(Vec3(0.5, 1.2, -0.2), Vec3(0.5, -1, -0.2), 0, true).face:GetMaterial() == moss) "
               "left, top, bottom = nil collectgarbage() collectgarbage()"));
    EXPECT_TRUE(Shows([](const Picture& shot) { return shot.Count(IsMoss) + shot.Count(IsBrick) == 0; }));
}

TEST_F(Scenery, ARoomLooksTheSameFromAMapAndAsAPrefab)
{
    // The random name keeps runs that happen at the same time out of each other's files.
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / std::string(Uuid());
    std::filesystem::create_directories(folder);
    const auto path = [&](const char* name) { return WString((folder / name).string()); };
    const auto pixmap = CreatePixmap(64, 64);
    // Green grows with the column and blue with the row, so a mapping that is shifted or turned
    // changes the picture. Blue ends at about 0.455, which lets nearly all of the ramp count as
    // brick.
    for (int i = 0; i < 64 * 64; i++) pixmap->WritePixel(i % 64, i / 64, Vec4(0.9f, i % 64 / 80.0f, i / 9000.0f, 1));
    const auto material = CreateMaterial();
    ASSERT_TRUE(pixmap->Save(path("ramp.dds")));
    material->SetTexture(LoadTexture(path("ramp.dds")));
    ASSERT_TRUE(material->Save(path("ramp.mat")));

    auto room = CreateBoxBrush(world, 6, 0.5f, 4);
    CreateShowpiece(world, nullptr)->SetParent(room);
    room->kids[0]->SetPosition(0, 1, 1);
    // The room wears the material as read back from its file, so the first picture already depends
    // on what was saved.
    room->SetMaterial(LoadMaterial(path("ramp.mat")), true);
    // The mapping scale is changed after both brushes were built, so each is built once more
    // before the room is saved and captured.
    for (const auto& brush : { room, std::static_pointer_cast<Brush>(room->kids[0]) })
    {
        for (const auto& face : brush->faces) face->SetTextureMappingScale(30, 30);
        brush->Build();
    }
    const auto scene = CreateScene();
    scene->AddEntity(room);
    ASSERT_TRUE(scene->Save(path("room.map")) && room->SaveAsScene(path("room.pfb")));
    ASSERT_TRUE(Script("sun:SetShadows(false)"));
    ASSERT_TRUE(Shows([](const Picture& shot) { return shot.Count(IsBrick) > 20000; }));
    const Picture original = Capture();
    original.Save("brush-prefab");

    // Compares every seventh pixel, about 36,570 of them, and accepts fewer than 100 that differ.
    // A row of 640 is no multiple of 7, so the samples fall on other columns from row to row.
    const auto showsagain = [&](const Picture& shot)
    {
        int different = 0;
        for (int i = 0; i < 640 * 400; i += 7)
            different += !IsNear(shot.At(i % 640, i / 640), original.At(i % 640, i / 640));
        return different < 100;
    };
    const auto isempty = [](const Picture& shot) { return shot.Count(IsBrick) == 0; };
    // The original has to be out of the picture first, or it would pass for the loaded room.
    room->SetHidden(true);
    ASSERT_TRUE(Shows(isempty));
    const auto load = [&](const char* name)
    {
        const auto map = LoadMap(world, path(name));
        world->SetAmbientLight(Vec3(0.3f)); // a map brings its own
        return map;
    };
    const auto loaded = load("room.map");
    EXPECT_TRUE(Shows(showsagain));

    const auto street = CreateScene();
    // Each copy of the prefab is loaded without a world and moved along x, so the map must keep
    // the place of each one.
    for (const float x : { 100.3f, 200.7f })
    {
        street->AddEntity(LoadPrefab(nullptr, path("room.pfb")));
        street->entities.back()->SetPosition(x, 0, 0);
    }
    ASSERT_TRUE(street->Save(path("street.map")));
    const auto placed = load("street.map");
    for (const float x : { 100.3f, 200.7f })
    {
        // From x = 50 no room is in view, so the next picture cannot pass on what was shown
        // before. The camera then stands to each copy as it stood to the original at x = 0.
        camera->SetPosition(50, 3, -4);
        ASSERT_TRUE(Shows(isempty));
        camera->SetPosition(x, 3, -4);
        EXPECT_TRUE(Shows(showsagain)) << x;
    }
    std::filesystem::remove_all(folder);
}

TEST_F(Scenery, BevelsAreSoftAndDisplacementOpensNoCracks)
{
    const auto rock = GetLuaGlobal<std::shared_ptr<Material>>("bricks");
    // 256 steps of 0.02454 come to about one full turn, so the heights, from 0 to 1, meet without
    // a step where the texture repeats.
    rock->SetTexture(
        Draw([](int x, int y) { return Vec3(0.5f + std::sin(x * 0.02454f) * std::sin(y * 0.02454f) / 2); }),
        SLOT_DISPLACEMENT);
    rock->SetDisplacement(0.3f);
    rock->SetTessellation(true);
    camera->SetTessellation(4);

    const auto soft = CreateBoxBrush(world, 1.6f, 1.6f, 1.6f), rough = CreateBoxBrush(world, 1.8f, 1.8f, 1.8f);
    const auto prism = ToBrush(*Core::CreateCylinderConvexHull(1.6f, 1, 1.6f, 5), world);
    const auto core = CreateBoxBrush(world, 1.7f, 1.7f, 1.7f); // would show through a crack
    soft->SetMatrix(Mat4(Vec3(-2.3f, 0.8f, 0.5f), Vec3(0, 10, 0), Vec3(1)));
    prism->SetPosition(0, 0.3f, -0.3f);
    // The core shares the centre and rotation of the rough box and is 0.1 smaller, so it lies 0.05
    // under each side.
    for (const auto& brush : { rough, core }) brush->SetMatrix(Mat4(Vec3(2.3f, 0.8f, 0.5f), Vec3(0, -10, 0), Vec3(1)));
    for (const auto& brush : { soft, prism })
        for (const auto& face : brush->faces) face->SetEdgeSize(0.12f), face->SetBevel(true);
    for (const auto& face : rough->faces) face->SetSubdivision(8, 8), face->SetTextureMappingScale(200, 200);
    rough->SetMaterial(rock);
    core->SetMaterial(GetLuaGlobal<std::shared_ptr<Material>>("moss"));
    // Edge sizes, bevels and subdivision were set on finished boxes and on a prism not yet built,
    // so all three are built here.
    for (const auto& brush : { soft, prism, rough }) brush->Build();

    // The middle of the picture falls on the prism. The background has no red, so red there shows
    // that the prism is drawn, while the brick pixels stand for the rough box.
    ASSERT_TRUE(Shows([](const Picture& shot) { return shot.Count(IsBrick) > 5000 && shot.Center().x > 0.1f; }));
    picture.Save("brush-bevels");
    EXPECT_EQ(picture.Count(IsMoss), 0);
}

}
