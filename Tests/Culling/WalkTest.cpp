#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/CullingModel.h"
#include "Rendering/Culling/CullingOctreeNode.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Tests/Culling/RandomCamera.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

struct Walk : testing::Test, Rig
{
    struct Thing
    {
        std::shared_ptr<RenderModel> model;
        Aabb box, recursive;
        uint32_t layers = 1;
        bool hidden = false; // itself or by a parent
    };

    /// A model with up to three generations below it. Returns its place among the things.
    size_t AddFamily(const Vec3& position, bool hiddenabove = false, int generation = 0)
    {
        const size_t index = things.size();
        const float reach = Chance(0.05f) ? 20 : Random(0.1f, 2);
        const bool hidden = Chance(0.1f);
        Thing thing{ AddModel(At(position)), Around(position, reach), Around(position, reach), Chance(0.2f) ? 2u : 1u,
                     hidden || hiddenabove };
        Place(*thing.model, At(position), reach);
        thing.model->SetHidden(hidden);
        thing.model->SetRenderLayers(thing.layers);
        things.push_back(thing);
        while (generation < 3 && Chance(0.35f))
        {
            const size_t child = AddFamily(position + RandomVector(12), thing.hidden, generation + 1);
            Adopt(thing.model, *things[child].model);
            things[index].recursive.Merge(things[child].recursive);
        }
        Enclose(*thing.model, things[index].recursive);
        return index;
    }

    static bool SeesPartOf(const RandomCamera& camera, const Aabb& box)
    {
        for (int n = 0; n < 27; n++)
            if (camera.Sees(box.center + box.size * Vec3(n % 3 - 1, n / 3 % 3 - 1, n / 9 - 1) * 0.49f)) return true;
        return false;
    }

    std::vector<Thing> things;
};

}

TEST_F(Walk, ListsAllThatIsVisibleAndNothingThatIsFarOff)
{
    // In the middle of the octree, on its border, and far outside.
    std::vector<RandomCamera> cameras;
    for (const Vec3& place : { Vec3(30, 0, 0), Vec3(500, 0, 0), Vec3(3000, 100, -3000) })
    {
        for (int n = 0; n < 500; n++) AddFamily(place + RandomVector(n < 100 ? 15 : 150));
        for (int n = 0; n < 16; n++) cameras.emplace_back(*this, place + RandomVector(10));
    }
    for (size_t n = 0; n < cameras.size(); n++) cameras[n].mirror->SetRenderLayers(n % 3 + 1);

    const auto list = Cull();
    int visible = 0;
    for (size_t n = 0; n < cameras.size(); n++)
    {
        const Ids listed = GetIds(*list, *cameras[n].mirror);
        for (const Thing& thing : things)
        {
            const size_t count = listed.count(thing.model->id);
            const Aabb sphere = Around(thing.recursive.center, thing.recursive.radius * 1.01f);
            const bool shown = !thing.hidden && (thing.layers & (n % 3 + 1));
            const bool required = shown && SeesPartOf(cameras[n], thing.box);
            const bool allowed = shown && !cameras[n].Misses(sphere);
            ASSERT_GE(count, size_t(required)) << "camera " << n;
            ASSERT_LE(count, size_t(allowed)) << "camera " << n;
            visible += required;
        }
    }
    EXPECT_GT(visible, 1000);
}

TEST_F(Walk, SeesIntoTheFarCorners)
{
    const auto camera = AddCamera(At(4, 4, 4));
    camera->SetRange(0.1f, 200);
    const auto corner = AddModel(At(248, 184, 200)); // 360 units away
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(corner));
}

TEST_F(Walk, ALowDistanceClassIsSeenOnlyFromNearBy)
{
    const auto pebble = AddModel(At(8, 8, 8));
    const auto cell = std::make_shared<RenderOctreeNode>(), top = std::make_shared<RenderOctreeNode>();
    cell->SetBounds(Around(Vec3(8), 8));
    top->SetChild(1, 1, 1, cell);
    world->SetOctree(top);
    Post(pebble->culling, &CullingNode::SetCell, cell->culling, 1);
    const auto near = AddCamera(At(8, 8, -29)), far = AddCamera(At(8, 8, -31));

    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *near), IdsOf(pebble));
    EXPECT_EQ(GetIds(*list, *far), IdsOf());
}

TEST_F(Walk, AMovingCameraAlsoSeesWhereItWasAndWillBe)
{
    const auto origin = AddModel(At(0, 0, 5));
    const auto behind = AddModel(At(100, 0, 5)), here = AddModel(At(120, 0, 5)), ahead = AddModel(At(180, 0, 5));
    const auto camera = AddCamera(At(100, 0, 0));
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(behind)) << "a new camera comes from nowhere";

    camera->SetMatrix(At(110, 0, 0), Vec4(1), Vec3(1));
    camera->SetMatrix(At(120, 0, 0), Vec4(1), Vec3(1));
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(behind, here, ahead));
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(here)) << "it rests";

    const auto right = AddModel(At(140, 0, 0));
    camera->SetMatrix(At(Vec3(120, 0, 0), Vec3(0, 20, 0)), Vec4(1), Vec3(1));
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(here, right, ahead)) << "it turns";

    camera->SetSweptCulling(false);
    camera->SetMatrix(At(100, 0, 0), Vec4(1), Vec3(1));
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(behind));
}

TEST_F(Walk, ViewRangeFollowsTheZoomAndTakesTheChildrenAlong)
{
    const auto parent = AddModel(At(0, 0, 20)), child = AddModel(At(0, 0, 20));
    Adopt(parent, *child);
    parent->SetViewRange(10);
    const auto plain = AddCamera(), zoomed = AddCamera(), flat = AddCamera();
    zoomed->SetZoom(2);
    flat->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);

    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *plain), IdsOf());
    EXPECT_EQ(GetIds(*list, *zoomed), IdsOf(parent, child));
    EXPECT_EQ(GetIds(*list, *flat), IdsOf(parent, child));
}

TEST_F(Walk, ACameraWithATargetOfItsOwnTakesItsShape)
{
    const auto beside = AddModel(At(30, 0, 10));
    const auto window = AddCamera(), wide = AddCamera();
    const auto target = std::make_shared<RenderBuffer>();
    target->culling = std::make_shared<CullingBuffer>();
    target->culling->SetSize(iVec2(400, 100));
    wide->SetRenderTarget(target, 0);

    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *window), IdsOf());
    EXPECT_EQ(GetIds(*list, *wide), IdsOf(beside));
}

TEST_F(Walk, OcclusionIsKeptForEachCamera)
{
    const auto model = AddModel(At(8, 8, 24));
    const auto first = AddCamera(), second = AddCamera();
    const auto twin = std::static_pointer_cast<CullingCamera>(first->culling);
    model->SetOcclusionCulling(true);
    manager.AddCommand([&] { model->culling->SetOcclusionState(*twin, OcclusionStates::OCCLUDED); });
    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *first), IdsOf());
    EXPECT_EQ(GetIds(*list, *second), IdsOf(model));

    model->SetOcclusionCulling(false);
    model->SetOcclusionCulling(true);
    EXPECT_EQ(GetIds(*Cull(), *first), IdsOf(model));
}

TEST_F(Walk, CollidersShowOnlyToACameraThatAsks)
{
    const auto pivot = std::make_shared<RenderNode>();
    pivot->SetWorld(world);
    pivot->AllocateSlots();
    pivot->SetRenderable();
    pivot->SetColliderMesh(CreateMesh(nullptr, 2));
    Place(*pivot, At(0, 0, 5), 1);
    const auto plain = AddCamera(), debugging = AddCamera();
    debugging->SetDebugPhysicsMode(true);

    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *plain), IdsOf());
    EXPECT_EQ(GetIds(*list, *debugging), IdsOf(pivot));
}

TEST_F(Walk, WhatIsScaledFlatIsSeenButGivesNoLight)
{
    const Mat4 flat = At(Vec3(0, 0, 5), Vec3(10, 20, 30), Vec3(1, 0, 1));
    const auto paper = AddModel(flat);
    AddLight(LIGHT_SPOT, flat);
    const auto camera = AddCamera();
    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *camera), IdsOf(paper));
    EXPECT_EQ(list->stats.lights, 0);
}

TEST_F(Walk, BadNumbersSpoilOnlyTheirOwnerAndOnlyWhileTheyLast)
{
    const PrintLog log;
    const auto good = AddModel(At(0, 0, 5)), child = AddModel(At(0, 0, 6));
    Adopt(good, *child);
    const auto lamp = AddLight(LIGHT_POINT, At(0, 0, 5));
    const auto witness = AddCamera();

    std::vector<std::shared_ptr<RenderModel>> models;
    std::vector<std::shared_ptr<RenderCamera>> cameras;
    std::vector<std::shared_ptr<RenderLight>> lights;
    const auto camera = [&] { return cameras.emplace_back(AddCamera()); };
    const auto light = [&](LightType type) {
        return lights.emplace_back(AddLight(type, At(0, 0, 5), { 0.1f, 5 }, { 45, 35 }, true));
    };
    for (const float bad : { NAN, INFINITY, 0.0f, -1.0f })
    {
        camera()->SetZoom(bad);
        camera()->SetRange(0.1f, bad);
        camera()->SetRange(bad, 100);
        for (const LightType type : { LIGHT_POINT, LIGHT_SPOT, LIGHT_BOX })
            Describe(*light(type), { 0, bad }, { 45, 35 });
        for (const LightType type : { LIGHT_DECAL, LIGHT_SPOT, LIGHT_BOX })
            Describe(*light(type), { 0, 5 }, { bad, 35 });
        if (bad < 0) continue; // that mirrors
        for (const Mat4& matrix : { At(Vec3(0, 0, 5), Vec3(), Vec3(1, bad, 1)), At(0, bad != 0 ? bad : NAN, 5) })
        {
            models.push_back(AddModel(bad != 0 ? matrix : At(Vec3(0, 0, 5), Vec3(), Vec3(0))));
            camera()->SetMatrix(matrix, Vec4(1), Vec3(1));
            Place(*light(LIGHT_POINT), matrix, 5);
        }
    }
    camera()->SetViewport(0, 0, 100, 0);
    camera()->SetViewport(0, 0, -100, 100);
    camera()->SetRange(50, 10);
    child->SetMatrix(At(NAN, 0, 0), Vec4(1), Vec3(1));
    good->SetBounds(Around(Vec3(NAN), 1), 1);

    auto list = Cull();
    EXPECT_EQ(list->cameras.size(), 1u);
    EXPECT_EQ(GetIds(*list, *witness), IdsOf(good));
    EXPECT_EQ(list->stats.lights, 1);

    for (const auto& model : models) Place(*model, At(0, 0, 5), 1);
    for (const auto& mended : lights)
    {
        Describe(*mended, { 0.1f, 5 }, { 45, 35 });
        Place(*mended, At(0, 0, 5), 5);
    }
    for (const auto& mended : cameras)
    {
        mended->SetMatrix(Mat4(), Vec4(1), Vec3(1));
        mended->SetZoom(1);
        mended->SetRange(0.1f, 100);
        mended->SetViewport(0, 0, 0, 0);
    }
    list = Cull();
    for (const auto& mended : cameras) EXPECT_EQ(GetIds(*list, *mended).size(), models.size() + 1);
    EXPECT_EQ(FindView(*list, *witness)->visibleLights.size(), lights.size() + 1);

    size = iVec2(0, 0); // a minimised window
    EXPECT_TRUE(Cull()->cameras.empty());
    EXPECT_TRUE(log.GetLines().empty());
}

TEST_F(Walk, AChildOutlivesItsParent)
{
    const auto camera = AddCamera();
    auto parent = AddModel(At(0, 0, 5));
    const auto child = AddModel(At(0, 0, 5));
    Adopt(parent, *child);
    parent->SetHidden(true);
    EXPECT_TRUE(child->IsHidden());

    const std::weak_ptr<CullingNode> twin = parent->culling;
    std::exchange(parent, nullptr)->Release();
    Place(*child, At(0, 0, 5), 1);
    EXPECT_FALSE(child->IsHidden());
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(child));
    EXPECT_TRUE(twin.expired());
}

TEST_F(Walk, UnprojectUndoesProject)
{
    std::vector<RandomCamera> cameras;
    for (int n = 0; n < 12; n++) cameras.emplace_back(*this, RandomVector(10));
    Cull();
    for (const RandomCamera& camera : cameras)
    {
        const auto& twin = static_cast<const CullingCamera&>(*camera.mirror->culling);
        const Vec3 point = camera.ToWorld(Vec3(-0.5f, 0.8f, camera.range.y / 2));
        EXPECT_LT(twin.Project(point).DistanceToPoint(Vec3(0.25f * camera.size.x, 0.9f * camera.size.y, 0.5f)), 0.05f);
        EXPECT_LT(twin.Unproject(Vec3(0.25f, 0.9f, 0.5f)).DistanceToPoint(point), 0.01f);
    }
}

TEST_F(Walk, RegistrationsFollowTheCells)
{
    const auto moving = AddModel(At(8, 8, 8)), still = AddModel(At(-40, 8, 8));
    const auto count = [this](CellRegistrations::ShadowClass kind)
    {
        const auto& batches = world->culling->octree->GetSubtreeRegistrations().batches[kind];
        return batches.empty() ? 0 : batches.begin()->second.size();
    };
    Cull();
    EXPECT_EQ(count(CellRegistrations::MOVING_SHADOW), 2u);

    still->SetStatic(true);
    moving->Release();
    Cull();
    EXPECT_EQ(count(CellRegistrations::MOVING_SHADOW), 0u);
    EXPECT_EQ(count(CellRegistrations::STATIC_SHADOW), 1u);
}
