/*
 * Checks the bytes that nodes write into their records, and the list of nodes that wait to be
 * written. A test sets up a node through Rig, builds a Record from it and reads values back by
 * byte offset, so these offsets pin down the layout. The tests call UpdateMatrices before they
 * read projections, while plain settings show at once. TakeChangedNodes also empties its list, so
 * a second call returns only what changed since.
 */
#include "PluginSDK/half.h"
#include "Rendering/OpenGL/Nodes/RenderParticles.h"
#include "Rendering/OpenGL/Nodes/RenderSkeleton.h"
#include "Tests/Culling/RandomCamera.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Corvane;

namespace
{

/// A node's record, read by its bytes.
struct Record
{
    // The 0xFF filling exposes bytes that BuildRecord leaves alone: they read as NaN in a float
    // and -1 in an int.
    explicit Record(RenderNode& node) : bytes(node.GetRecordSize(), std::byte(0xFF)) { node.BuildRecord(bytes.data()); }

    template<class T>
    T Get(size_t offset) const
    {
        T value;
        // at() checks the value's last byte, so a read over the end throws, and the pointer then
        // steps back to the first. A Vec3 at 48 checks byte 59.
        std::memcpy(&value, &bytes.at(offset + sizeof value - 1) - (sizeof value - 1), sizeof value);
        return value;
    }

    Vec4 GetHalves(size_t offset) const
    {
        const auto halves = Get<Half4>(offset);
        return { HalfToFloat(halves[0]), HalfToFloat(halves[1]), HalfToFloat(halves[2]), HalfToFloat(halves[3]) };
    }

    std::vector<std::byte> bytes;
};

struct Records : testing::Test, Rig
{
    static Vec3 ToClipSpace(const Mat4& matrix, const Vec3& point)
    {
        const Vec4 clip = matrix * Vec4(point, 1);
        return clip.xyz() / clip.w;
    }

    static testing::AssertionResult IsNear(const Vec3& value, const Vec3& expected)
    {
        if (value.DistanceToPoint(expected) < 0.005f) return testing::AssertionSuccess();
        return testing::AssertionFailure() << value.x << ", " << value.y << ", " << value.z;
    }
};

}

TEST_F(Records, ANodesRecordGivesBackItsMatrix)
{
    for (const Vec3& scale : { Vec3(1), Vec3(2, 3, 0.5f), Vec3(-1, 1, 1), Vec3(2, -3, -4), Vec3(1, 1, 0) })
    {
        // Turning around an uneven scale slants the axes, so position, rotation and scale could
        // not give this matrix back.
        const Mat4 slanted = At(Vec3(4, 5, 6), Vec3(10, 50, -70), scale) * At(Vec3(), Vec3(30, 40, 50));
        const Record record(*AddModel(slanted));
        // Each row uses 12 of its 16 bytes. The words at 12, 28, 44 and 60 carry other settings.
        const Mat4 stored(record.Get<Vec3>(0), record.Get<Vec3>(16), record.Get<Vec3>(32), record.Get<Vec3>(48));
        EXPECT_EQ(stored, slanted);
        // Squaring drops the sign, so the mirrored (-1, 1, 1) still counts as unscaled and has the
        // flag 4, while (1, 1, 0) does not.
        EXPECT_EQ(record.Get<int>(60), scale * scale == Vec3(1) ? 4 : 0);
    }
}

TEST_F(Records, EverySettingReachesTheRecordAndHasItWritten)
{
    const auto skeleton = std::make_shared<RenderSkeleton>(12);
    const auto terrain = AddModel(Mat4());
    struct Case
    {
        std::function<void(RenderNode&)> change;
        size_t offset;
        // Packed pairs have the first value in the low half: 0x40003800 is 0.5 and 2 as half
        // floats. A clip region loses what lies left of 0, so x = -10 with width 30 leaves 20, and
        // its size stops at 65535. One wholly outside becomes 1 by 1, since a size of 0 means no
        // clipping.
        uint32_t word;
    };
    // The flags at 60 include 4 because the matrix is unscaled. Words 44 and 88 are shared: 44
    // takes a view mode, the skeleton's 12 or a terrain id, and 88 a terrain cell or the color.
    const Case cases[] = {
        { [](RenderNode& n) { n.SetRenderLayers(6); }, 12, 6 },
        { [](RenderNode& n) { n.SetDecalLayers(9); }, 28, 9 },
        { [](RenderNode& n) { n.SetFog(false); }, 60, 4 | 1 },
        { [](RenderNode& n) { n.SetStatic(true); }, 60, 4 | 2 },
        { [](RenderNode& n) { n.SetViewMode(SPRITEVIEW_YROTATION); }, 60, 4 | 128 },
        { [](RenderNode& n) { n.SetViewMode(SPRITEVIEW_YROTATION); }, 44, 3 },
        { [&](RenderNode& n) { n.SetSkeleton(skeleton); }, 44, 12 },
        { [&](RenderNode& n) { n.SetTerrainLink(terrain); }, 44, static_cast<uint32_t>(terrain->id) },
        { [&](RenderNode& n) { n.SetTerrainLink(terrain), n.SetTerrainCell(3, 5); }, 88, 3 | 5 << 16 },
        { [](RenderNode& n) { n.SetTextureMapping(0.5f, 0, 1, 1); }, 60, 4 | 1024 },
        { [](RenderNode& n) { n.SetTextureMapping(0.5f, 2, 1, 1); }, 80, 0x40003800 },
        { [](RenderNode& n) { n.SetMatrix(Mat4(), Vec4(1), Vec3(2, 0.5f, 0)); }, 72, 0x38004000 },
        { [](RenderNode& n) { n.SetClipRegion(true, iVec4(10, 20, 30, 40)); }, 112, 10 | 20 << 16 },
        { [](RenderNode& n) { n.SetClipRegion(true, iVec4(-10, 20, 30, INT32_MAX)); }, 116, 20u | 65535u << 16 },
        { [](RenderNode& n) { n.SetClipRegion(true, iVec4(-10, -10, 5, 5)); }, 116, 1 | 1 << 16 }, // hides all
        { [](RenderNode& n) { n.SetClipRegion(false, iVec4(10, 20, 30, 40)); }, 116, 0 },
    };
    for (const Case& c : cases)
    {
        const auto model = AddModel(Mat4());
        // Adding the model has already listed it. Taking the list here leaves only what the change
        // itself causes.
        world->TakeChangedNodes();
        c.change(*model);
        EXPECT_EQ(world->TakeChangedNodes(), std::vector<RenderNode*>{ model.get() }) << "case " << &c - cases;
        EXPECT_EQ(Record(*model).Get<uint32_t>(c.offset), c.word) << "case " << &c - cases;
    }
}

TEST_F(Records, ANodeThatIsGoneIsNotWritten)
{
    auto dropped = AddModel(Mat4());
    const auto released = AddModel(Mat4()), kept = AddModel(Mat4());
    dropped = nullptr;
    released->Release();
    // Both lost nodes were waiting to be written. The list holds raw pointers, so a destroyed node
    // left on it would dangle.
    EXPECT_EQ(world->TakeChangedNodes(), std::vector<RenderNode*>{ kept.get() });
    EXPECT_TRUE(world->TakeChangedNodes().empty());
}

TEST_F(Records, AStaticNodeKeepsItsPlaceButNotItsColor)
{
    const auto model = AddModel(At(1, 2, 3));
    model->SetStatic(true);
    model->SetMatrix(At(7, 7, 7), Vec4(0.5f, 2, 0, 1), Vec3(1));
    EXPECT_EQ(Record(*model).Get<Vec3>(48), Vec3(1, 2, 3));
    EXPECT_EQ(Record(*model).GetHalves(88), Vec4(0.5f, 2, 0, 1));
}

TEST_F(Records, NoBadNumberGetsIn)
{
    for (const float bad : { NAN, INFINITY, 0.0f })
    {
        const auto light = AddLight(LIGHT_SPOT, Mat4());
        for (const std::shared_ptr<RenderCamera>& camera : { AddCamera(), std::shared_ptr<RenderCamera>(light) })
        {
            camera->UpdateMatrices(size, true);
            const Mat4 good = camera->projectionView[0];
            Describe(*light, Vec2(bad), Vec2(bad));
            camera->SetRange(bad, bad);
            camera->SetZoom(bad);
            camera->SetFog(true, Vec2(bad), Vec4(bad), Vec2(bad));
            // 1e9 is finite but above 65504, the largest half float, so it would become infinite
            // if it were stored unclamped.
            camera->SetMatrix(At(Vec3(), Vec3(), Vec3(bad)), Vec4(bad, 1e9f, 1, 1), Vec3(bad));
            camera->UpdateMatrices(iVec2(800, 0), true);

            const Record record(*camera);
            EXPECT_EQ(record.Get<Mat4>(384), good);
            EXPECT_TRUE(IsFinite(record.GetHalves(88)) && IsFinite(record.GetHalves(72)) &&
                        IsFinite(record.Get<Vec3>(32)));
            // Floats that were never written would fail here too, as their filling is NaN. Only
            // the word at 236 is exempt.
            for (size_t offset = 140; offset < 768; offset += 4)
                EXPECT_TRUE(offset == 236 || IsFinite(record.Get<float>(offset))) << offset;
        }
        EXPECT_EQ(Record(*light).Get<Vec2>(768), Vec2(0.1f, 5));
    }
}

TEST_F(Records, ACamerasMatricesAndPlanesAgreeWithItsPicture)
{
    for (int n = 0; n < 30; n++)
    {
        const RandomCamera camera(*this, RandomVector(10));
        const bool window = n % 2;
        camera.mirror->UpdateMatrices(size, window);
        const Record record(*camera.mirror);
        const auto project = [&](const Vec3& place)
        { return ToClipSpace(record.Get<Mat4>(384), camera.ToWorld(place)); };
        // y keeps its sign for a window and is negated otherwise.
        const float up = window ? 1 : -1, middle = (camera.range.x + camera.range.y) / 2;
        EXPECT_TRUE(IsNear(project(Vec3(0.5f, 0.25f, camera.range.x)), Vec3(0.5f, 0.25f * up, -1)));
        EXPECT_TRUE(IsNear(project(Vec3(-1, 1, camera.range.y)), Vec3(-1, up, 1)));

        // Each place is outside one plane only, in the order near, far, right, left, top, bottom.
        // The near step is just 0.05: from 0.1 it stays in front of the eye, while a larger one
        // would go behind it and past the side planes as well.
        const Vec3 beyond[] = { { 0, 0, camera.range.x - 0.05f },
                                { 0, 0, camera.range.y + 1 },
                                { 1.1f, 0, middle },
                                { -1.1f, 0, middle },
                                { 0, 1.1f, middle },
                                { 0, -1.1f, middle } };
        for (int plane = 0; plane < 6; plane++)
            for (int point = 0; point < 6; point++)
                EXPECT_EQ(record.Get<Plane>(640 + 16 * plane).DistanceToPoint(camera.ToWorld(beyond[point])) < 0,
                          plane == point);
    }
}

TEST_F(Records, ACameraRemembersTheLastFrameAndTheLightGridOfItsList)
{
    const auto camera = AddCamera(At(0, 0, -3));
    Cull()->Activate();
    camera->UpdateMatrices(size, true);
    const Mat4 before = camera->projectionView[0], custom = At(1, 2, 3);
    const float far = camera->range.y, zoom = camera->zoom;
    camera->SetMatrix(At(5, 0, 0), Vec4(1), Vec3(1));
    camera->SetRange(1, far / 2);
    camera->SetZoom(zoom * 2);
    camera->UpdateMatrices(size, true);
    const Record record(*camera);
    EXPECT_EQ(record.Get<Mat4>(256), At(-5, 0, 0));
    // The grid matrix keeps the pose, zoom and range from the time of the cull. From z = -3 this
    // point is at the old far depth, so z is 1. It is halfway up the old picture, which gives 0.25
    // because the grid's y runs from -0.5 to 0.5.
    const Vec4 top = record.Get<Mat4>(320) * Vec4(0, 0.5f * far / zoom, far - 3, 1);
    EXPECT_FLOAT_EQ(top.y / top.w, 0.25f);
    EXPECT_FLOAT_EQ(top.z, 1);
    EXPECT_EQ(record.Get<Mat4>(512), before);

    camera->SetProjectionMatrix(custom);
    camera->UpdateMatrices(size, true);
    // A custom matrix replaces the whole product, so the camera's place at x = 5 has no part in
    // it.
    EXPECT_EQ(Record(*camera).Get<Mat4>(384), custom);
}

TEST_F(Records, EachKindOfLightHasItsSizeAndBits)
{
    const std::tuple<LightType, size_t, int> kinds[] = { { LIGHT_DECAL, 896, 512 }, { LIGHT_PROBE, 1536, 256 },
                                                         { LIGHT_SPOT, 896, 32 },   { LIGHT_BOX, 896, 128 },
                                                         { LIGHT_POINT, 1152, 0 },  { LIGHT_DIRECTIONAL, 1024, 16 } };
    for (const auto& [type, bytes, bits] : kinds)
    {
        // The light lasts only for this statement, which is enough because Record keeps its own
        // bytes.
        const Record record(*AddLight(type, Mat4()));
        EXPECT_EQ(std::tuple(record.bytes.size(), record.Get<int>(788), record.Get<int>(828)),
                  std::tuple(bytes, type, bits | 8));
    }

    const Record spot(*AddLight(LIGHT_SPOT, Mat4(), { 1, 9 }, { 60, 0 }));
    // The angles are stored as cosines, cos 60 = 0.5 and cos 0 = 1, followed by 1 / tan 60 =
    // 0.57735.
    EXPECT_TRUE(
        IsNear(Vec3(spot.Get<float>(776), spot.Get<float>(780), spot.Get<float>(792)), Vec3(0.5f, 1, 0.57735f)));

    const auto probe = AddLight(LIGHT_PROBE, At(Vec3(), Vec3(), Vec3(2, 3, 4)));
    Core::LightDescriptor faded = probe->descriptor;
    faded.fadeDistances = { 1, 2, 3, 4, 5, 6 };
    probe->SetDescriptor(faded);
    const Record box(*probe);
    EXPECT_EQ(Vec3(box.Get<float>(776), box.Get<float>(780), box.Get<float>(768)), Vec3(2, 3, 4));
    // The six distances are dealt out in turn: the first, third and fifth to 1408, the others to
    // 1424.
    EXPECT_EQ(std::pair(box.Get<Vec3>(1408), box.Get<Vec3>(1424)), std::pair(Vec3(1, 3, 5), Vec3(2, 4, 6)));
    EXPECT_LT(box.Get<int>(60), 0);

    const auto sun = AddLight(LIGHT_DIRECTIONAL, Mat4());
    sun->SetLinkedLight(AddLight(LIGHT_BOX, Mat4()));
    using Cascades = std::array<int, 4>;
    EXPECT_EQ(Record(*sun).Get<Cascades>(384), (Cascades{ sun->linkedLights[0]->id, -1, -1, -1 }));
    // Six lights are linked now, but the four slots of 4 bytes from 384 on end at 400, where no
    // fifth id may be written.
    for (int n = 0; n < 5; n++) sun->SetLinkedLight(AddLight(LIGHT_BOX, Mat4()));
    EXPECT_EQ(Record(*sun).Get<float>(400), 0) << "a fifth cascade";
}

TEST_F(Records, ShadowMatricesCoverTheirLights)
{
    const Vec3 place(3, 4, 5);
    const auto point = AddLight(LIGHT_POINT, At(place, Vec3(20, 30, 40), Vec3(1, 2, 3)), { 0, 8 });
    point->UpdateMatrices({}, false);
    const Vec3 turns[] = { { 0, 90, 0 }, { 0, -90, 0 }, { -90, 0, 0 }, { 90, 0, 0 }, { 0, 0, 0 }, { 0, 180, 0 } };
    for (int face = 0; face < 6; face++)
    {
        // The corner leaves out the light's turn and scale, as the faces stay aligned with the
        // world. Each face spans 90 degrees, so its half size at depth 8 is 8 and (8, 4, 8) lands
        // at x = 1, y = 0.5, negated, and the far end.
        const Vec3 corner = At(place, turns[face]) * Vec3(8, 4, 8);
        EXPECT_TRUE(IsNear(ToClipSpace(Record(*point).Get<Mat4>(384 + 64 * face), corner), Vec3(1, -0.5f, 1))) << face;
    }

    const Mat4 matrix = At(place, Vec3(20, 30, 40));
    // Both lights end at the same corner: 8 * tan 45 = 8 for the spot and 16 / 2 = 8 for the box.
    const auto spot = AddLight(LIGHT_SPOT, matrix, { 1, 8 }, { 45, 35 }),
               box = AddLight(LIGHT_BOX, matrix, { -2, 8 }, { 16, 16 });
    for (const auto& light : { spot, box })
    {
        light->UpdateMatrices({}, false);
        EXPECT_TRUE(IsNear(ToClipSpace(Record(*light).Get<Mat4>(384), matrix * Vec3(8, 4, 8)), Vec3(1, -0.5f, 1)));
        EXPECT_TRUE(IsNear(Record(*light).Get<Mat4>(832) * place, Vec3()));
    }
}

TEST_F(Records, ParticlesFollowTheirEmitterAndIdsStayEven)
{
    const auto emitter = std::make_shared<RenderParticles>();
    emitter->SetParticleCount(5);
    emitter->SetWorld(world);
    emitter->SetParticleCount(99);
    emitter->SetViewMode(PARTICLES_VELOCITY);
    std::vector<GPUParticle> particles(99);
    particles.back().position = { 1, 2, 3 };
    emitter->SetParticles(particles);
    // A vector that does not match the count of 99 must be ignored as a whole, so the last
    // particle read below is still the one from the first call.
    emitter->SetParticles(std::vector<GPUParticle>(500));

    const Record record(*emitter);
    // 128 bytes and 99 particles of 64 make 101 units of 64, which are rounded up to an even 102.
    EXPECT_EQ(record.bytes.size(), 102u * 64);
    EXPECT_EQ(record.Get<Vec3>(128 + 98 * 64), Vec3(1, 2, 3));
    EXPECT_EQ(record.Get<int>(60), 4 | 256);
    EXPECT_EQ(AddModel(Mat4())->id % 2, 0);
}

TEST_F(Records, TheWorldCountsFramesAndRunsCallbacks)
{
    world->SetAmbientLight(Vec3(0.1f, 0.2f, 0.3f));
    world->UpdateClock();
    world->WriteWorldBlock();
    const WorldBlock block = world->WriteWorldBlock();
    EXPECT_EQ(std::tuple(block.frame, block.interpolation, block.ambientLight),
              std::tuple(1, 0, Vec3(0.1f, 0.2f, 0.3f)));

    // Being static, it can be used by lambdas without a capture. The reset lets the test run again
    // in the same process.
    static int calls;
    calls = 0;
    auto extra = std::make_shared<Object>();
    world->AddCallback(
        1, [](auto, auto) { calls += 1; }, nullptr, false);
    world->AddCallback(
        1, [](auto, auto) { calls += 10; }, nullptr, true);
    world->AddCallback(
        1, [](auto, auto) { calls += 100; }, extra, true);
    world->RunCallbacks(1);
    extra = nullptr;
    world->RunCallbacks(1);
    // The first callback runs once and adds 1, the second repeats and adds 20. The third would
    // repeat too, but the world does not keep extra alive, so it adds 100 only once.
    EXPECT_EQ(calls, 121);
}
