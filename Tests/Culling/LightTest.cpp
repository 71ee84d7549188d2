/*
 * Checks which lights and shadow casters end up in a visibility list. A test adds nodes through
 * Rig, calls Cull and reads the list as a shader would, with GetCell and ReadList, or by the ids
 * that a view holds. Reaches supplies an independent geometric answer. Motion, shadow requests and
 * static shadow caches carry over from one Cull to the next, so the number and order of the calls
 * are part of what is tested.
 */
#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Tests/Culling/RandomCamera.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace Corvane;

namespace
{

struct Lights : testing::Test, Rig
{
    /// The light list that begins at a position of the camera's words.
    static std::vector<int> ReadList(const VisibilityList& list, const RenderCamera& camera, int word)
    {
        // The word holds an offset from the view's first word to a count, and the ids follow that
        // count. If words[20] is 500 and words[500] is 2, the ids are words[501] and words[502].
        // 0xFFFFFFFF marks an empty list.
        const uint32_t* words = &list.lightIndices.at(FindView(list, camera)->lightIndexOffset);
        if (words[word] == 0xFFFFFFFF) return {};
        const uint32_t* count = words + words[word];
        return { count + 1, count + 1 + *count };
    }

    /// As a shader finds it, from a place in the picture.
    static std::vector<int> GetCell(const VisibilityList& list, const RenderCamera& camera, const Vec3& place)
    {
        const auto index = [](float share, int count)
        { return std::clamp(static_cast<int>(share * count), 0, count - 1); };
        // x = -0.6 gives 0.2 * 16 = 3.2, so column 3. The clamp keeps the edge inside: x = 1 gives
        // 16, which becomes 15.
        const int x = index(place.x / 2 + 0.5f, 16), y = index(place.y / 2 + 0.5f, 8);
        // The power gives near depths more slices: a tenth of the far range already lands in slice
        // 6, as 0.1 to the power of 0.55 is 0.28. Negative depths, which an orthographic camera
        // can have, are raised to 0 because their power would be NaN.
        const int z = index(std::pow(std::max(place.z, 0.0f) / camera.range.y, 0.55f), 24);
        // Word 0 leads to the view's global lights, so the cells start at word 1.
        return ReadList(list, camera, 1 + x + (y + z * 8) * 16);
    }

    // Shrinks the light's reach by one percent, so that rounding at a surface cannot demand a
    // light that was rightly left out. A box point at 0.498 becomes 0.503 and no longer counts.
    static bool Reaches(const RenderLight& light, const Vec3& point)
    {
        const Vec2 range = light.descriptor.range, cone = light.descriptor.coneAngles;
        const Vec3 local = light.matrix.Inverse() * point / 0.99f, way = point - light.matrix.GetTranslation();
        const auto inbox = [&local](const Vec2& area, const Vec2& depths)
        {
            return std::abs(local.x) < area.x / 2 && std::abs(local.y) < area.y / 2 && local.z > depths.x &&
                   local.z < depths.y;
        };
        const bool insphere = way.Length() < range.y * 0.99f;
        const float angle =
            std::acos(way.Normalize().Dot(light.matrix.k.xyz().Normalize())) * 180 / std::numbers::pi_v<float>;
        switch (light.descriptor.type)
        {
        case LIGHT_POINT: return insphere;
        case LIGHT_SPOT: return insphere && angle < cone.x * 0.99f;
        // A probe is a unit box sized by its matrix alone, while decals and box lights take width
        // and height from coneAngles and depth from range.
        case LIGHT_PROBE: return inbox(Vec2(1, 1), Vec2(-0.5f, 0.5f));
        default: return inbox(cone, range);
        }
    }

    std::shared_ptr<RenderLight> AddRandomLight(const Vec3& position)
    {
        constexpr LightType TYPES[] = { LIGHT_DECAL, LIGHT_PROBE, LIGHT_SPOT, LIGHT_BOX, LIGHT_POINT };
        const LightType type = TYPES[random() % 5];
        Vec3 scale(Random(0.3f, 2), Random(0.3f, 2), Random(0.3f, 2) * (Chance(0.3f) ? -1 : 1));
        if (type == LIGHT_PROBE) scale = scale * 8;
        const Vec2 cone = type == LIGHT_SPOT ? Vec2(Random(5, 120), 3) : Vec2(Random(1, 12), Random(1, 12));
        const Vec2 range(type == LIGHT_DECAL ? -1 : 0, Random(1, 15));
        return AddLight(type, At(position, RandomVector(180), scale), range, cone);
    }

    std::shared_ptr<RenderLight> AddLamp(const Mat4& matrix)
    {
        return AddLight(LIGHT_POINT, matrix, { 0.1f, 5 }, {}, true);
    }
};

}

TEST_F(Lights, ALightThatReachesAPointIsInThatPointsCell)
{
    // The second origin repeats the test where floats are coarse: near 3000 they are about 0.00024
    // apart.
    for (const Vec3& origin : { Vec3(), Vec3(3000, 0, 3000) })
    {
        std::vector<std::shared_ptr<RenderLight>> lights;
        std::vector<RandomCamera> cameras;
        for (int n = 0; n < 80; n++) lights.push_back(AddRandomLight(origin + RandomVector(n < 20 ? 6 : 30)));
        for (int n = 0; n < 14; n++) cameras.emplace_back(*this, origin + RandomVector(4));
        const auto list = Cull();

        size_t reached = 0, listed = 0;
        for (const RandomCamera& camera : cameras)
        {
            for (int n = 0; n < 500; n++)
            {
                const Vec3 place(Random(-1, 1), Random(-1, 1), Random(camera.range.x, std::min(camera.range.y, 35.0f)));
                const std::vector<int> cell = GetCell(*list, *camera.mirror, place);
                listed += cell.size();
                for (const auto& light : lights)
                {
                    if (!Reaches(*light, camera.ToWorld(place))) continue;
                    reached++;
                    // Exactly 1 also rules out an id that is listed twice.
                    ASSERT_EQ(std::ranges::count(cell, light->id.load()), 1) << "kind " << light->descriptor.type;
                }
            }
        }
        // The lower bound keeps the test from passing without ever finding a light in reach. The
        // upper one fails a cull that puts far too many lights into the cells.
        EXPECT_GT(reached, 2000u);
        EXPECT_LT(listed, reached * 5) << "the cells hold far more than they must";
    }
}

TEST_F(Lights, ACellListsDecalsThenProbesThenLamps)
{
    const auto camera = AddCamera();
    const Mat4 corner = At(-8, -6, 10);
    // Created in the reverse of the expected order, so that only sorting by kind can give the
    // right list.
    const auto point = AddLight(LIGHT_POINT, corner, { 0, 1 }), probe = AddLight(LIGHT_PROBE, corner);
    const auto decal = AddLight(LIGHT_DECAL, corner, { -0.5f, 0.5f }, { 1, 1 });
    const auto noprobes = AddCamera(), nolamps = AddCamera(), dark = AddCamera(), otherlayer = AddCamera();
    noprobes->SetRenderMode(RENDERMODE_LIGHTS);
    nolamps->SetRenderMode(RENDERMODE_PROBES);
    dark->SetCullingOption(false);
    otherlayer->SetRenderLayers(2);

    const auto list = Cull();
    // At zoom 1 the half height of the view equals the depth, so y = -0.6 at depth 10 is -6, the
    // height of the lights.
    const Vec3 place(-0.6f, -0.6f, 10);
    EXPECT_EQ(GetCell(*list, *camera, place), (std::vector<int>{ decal->id, probe->id, point->id }));
    // The opposite place must be empty, which would fail if the rows ran upside down.
    EXPECT_EQ(GetCell(*list, *camera, Vec3(-0.6f, 0.6f, 10)), std::vector<int>());
    EXPECT_EQ(GetCell(*list, *noprobes, place), (std::vector<int>{ decal->id, point->id }));
    EXPECT_EQ(GetCell(*list, *nolamps, place), std::vector<int>{ probe->id });
    EXPECT_EQ(GetCell(*list, *otherlayer, place), std::vector<int>());
    EXPECT_TRUE(FindView(*list, *dark)->lightIndices.empty());
    EXPECT_EQ(list->lightIndices.size() % 4, 0u);
}

TEST_F(Lights, ATurningCameraHasTheLightsThatItIsAboutToSee)
{
    const auto camera = AddCamera();
    const auto light = AddLight(LIGHT_POINT, At(20, 0, 0), { 0, 1 });
    Cull();
    const Mat4 turned = At(Vec3(), Vec3(0, 20, 0));
    camera->SetMatrix(turned, Vec4(1), Vec3(1));
    // After the turn the light is 20 * cos 20 = 18.8 to the side at depth 20 * sin 20 = 6.8,
    // outside the picture. x = 1 picks the last column, on the side that turns towards it.
    const Vec3 beside(1, 0, (turned.Inverse() * Vec3(20, 0, 0)).z);
    // Only the first cull after the turn sees motion. The second finds the camera at rest and must
    // drop the light again.
    EXPECT_EQ(GetCell(*Cull(), *camera, beside), std::vector<int>{ light->id });
    EXPECT_EQ(GetCell(*Cull(), *camera, beside), std::vector<int>());
}

TEST_F(Lights, AMovingLightIsInTheCellsThatItIsAboutToReach)
{
    struct Move
    {
        std::shared_ptr<RenderLight> light;
        Mat4 matrix;
        // Two more steps of the same size lead here. The point light goes from -8 to -5, then
        // would reach -2 and 1; the spot turns from 90 to 135, then would reach 180 and 225
        // degrees.
        Vec3 next;
    };
    const auto camera = AddCamera();
    const Vec3 beacon(0, 0, 20);
    const Move moves[] = {
        { AddLight(LIGHT_POINT, At(-8, 0, 10), { 0, 1 }), At(-5, 0, 10), Vec3(1, 0, 10) },
        { AddLight(LIGHT_BOX, At(0, -8, 10), { 0, 1 }, { 1, 1 }), At(0, -5, 10), Vec3(0, 1, 10.5f) },
        { AddLight(LIGHT_SPOT, At(beacon, Vec3(0, 90, 0)), { 0, 9 }, { 5, 5 }), At(beacon, Vec3(0, 135, 0)),
          Vec3(-5, 0, 15) },
    };
    const auto count = [&](const VisibilityList& list, const Move& move)
    {
        const float height = move.next.z, width = height * static_cast<float>(size.x) / static_cast<float>(size.y);
        const Vec3 place(move.next.x / width, move.next.y / height, move.next.z);
        return std::ranges::count(GetCell(list, *camera, place), move.light->id.load());
    };
    const auto before = Cull();
    for (const Move& move : moves) Place(*move.light, move.matrix, 9);
    // The order matters: the first cull sees the step, the second sees lights at rest.
    const auto moving = Cull(), after = Cull();
    for (const Move& move : moves)
    {
        EXPECT_EQ(count(*before, move), 0) << &move - moves;
        EXPECT_EQ(count(*moving, move), 1) << &move - moves;
        EXPECT_EQ(count(*after, move), 0) << &move - moves;
    }
}

TEST_F(Lights, ASunIsGlobalForItsCameraAndItsCascadesOnlyCastShadows)
{
    const auto camera = AddCamera(), other = AddCamera();
    const auto box = AddModel(At(0, 0, -5));
    // Without an owner camera a directional light must appear in neither camera's list.
    const auto users = AddLight(LIGHT_DIRECTIONAL, Mat4(), { -500, 500 }, { 45, 35 }, true);
    const auto sun = AddLight(LIGHT_DIRECTIONAL, At(0, 0, -9000), { -500, 500 }, { 45, 35 }, true);
    const auto cascade = AddLight(LIGHT_BOX, At(0, 0, 4), { -500, 500 }, { 10, 10 }, true);
    sun->SetOwnerCamera(camera);
    cascade->SetOwnerCamera(camera);
    sun->SetLinkedLight(cascade);

    const auto list = Cull();
    EXPECT_EQ(ReadList(*list, *camera, 0), std::vector<int>{ sun->id });
    EXPECT_EQ(ReadList(*list, *other, 0), std::vector<int>());
    // The cascade's box covers this place, yet it is not listed as a lamp. Its own view does hold
    // the model behind the camera, whose shadow may fall into the picture.
    EXPECT_EQ(GetCell(*list, *camera, Vec3(0, 0, 4)), std::vector<int>());
    EXPECT_EQ(GetIds(*list, *cascade), IdsOf(box));
    EXPECT_EQ(list->stats.shadows, 1);

    sun->SetHidden(true);
    EXPECT_EQ(ReadList(*Cull(), *camera, 0), std::vector<int>());
}

TEST_F(Lights, TheFinestCascadeIsTheFirstWhoseShadowIsSeen)
{
    const auto camera = AddCamera();
    const auto sun = AddLight(LIGHT_DIRECTIONAL, Mat4(), { -500, 500 }, { 45, 35 }, true);
    sun->SetOwnerCamera(camera);
    std::vector<std::shared_ptr<RenderLight>> cascades;
    for (const float size : { 10, 20, 40 })
    {
        // At size / 2 ahead of the camera, the cascades serve the depths 0 to 10, 0 to 20 and 0 to
        // 40.
        const auto cascade = AddLight(LIGHT_BOX, At(0, 0, size / 2), { -500, 500 }, Vec2(size), true);
        Core::LightDescriptor descriptor = cascade->descriptor;
        descriptor.isCascade = true;
        cascade->SetDescriptor(descriptor);
        cascade->SetOwnerCamera(camera);
        sun->SetLinkedLight(cascade);
        cascades.push_back(cascade);
    }
    // For each cascade: left out, drawn in turn, or drawn in every frame.
    const auto getuse = [&]
    {
        std::string use;
        const auto list = Cull();
        for (const auto& cascade : cascades)
        {
            const auto* const view = FindView(*list, *cascade);
            use += !view ? '-' : view->everyFrame ? 'F' : 'T';
            const auto isit = [&](const auto& entry) { return entry.lock() == cascade; };
            EXPECT_EQ(std::ranges::any_of(list->vacantCascades, isit), !view);
            // Asks for the shadow again, since a later Cull also leaves out shadows whose request
            // has run out.
            cascade->InvalidateShadow();
        }
        return use;
    };
    const auto thing = AddModel(At(0, 0, 18));
    // Depth 18 is past the first cascade but within the second, which is then drawn in every frame
    // while the coarser one takes turns.
    EXPECT_EQ(getuse(), "-FT");
    Place(*thing, At(0, 0, 30), 0.5f);
    EXPECT_EQ(getuse(), "--F");
    Place(*thing, At(0, 0, 4), 0.5f);
    EXPECT_EQ(getuse(), "FTT");
    // With no visible object to receive a shadow, the coarsest cascade is still kept.
    Place(*thing, At(0, 0, -4), 0.5f);
    EXPECT_EQ(getuse(), "--F") << "the camera does not see it";
}

TEST_F(Lights, AShadowIsCulledWhenAskedForAndForSomeFramesMore)
{
    const auto camera = AddCamera(), second = AddCamera();
    const auto lamp = AddLamp(At(0, 0, -50));
    const auto probe = AddLight(LIGHT_PROBE, At(0, 0, 5), { 0.1f, 5 }, {}, true);
    const auto caster = AddModel(At(0, 0, -2));
    const auto rests = [&]
    {
        // A request lives for a number of counted frames. Four must use it up, so that the closing
        // Cull finds no shadow.
        for (int frame = 0; frame < 4; frame++) world->culling->CountFrame(), Cull();
        return Cull()->stats.shadows == 0;
    };
    lamp->InvalidateShadow();
    EXPECT_EQ(Cull()->stats.shadows, 0) << "nobody sees the lamp";

    Place(*lamp, At(0, 0, 2), 5);
    EXPECT_EQ(Cull()->stats.shadows, 1) << "the request has waited";
    EXPECT_TRUE(rests());

    lamp->InvalidateShadow();
    const RenderStats s = Cull()->stats;
    // The caster is behind both cameras and adds no visible polygons. Its 12 triangles count for
    // each of the lamp's 6 faces, and only once although two cameras see the lamp.
    EXPECT_EQ(std::tuple(s.shadows, s.shadowpolygons, s.polygons, s.instances), std::tuple(1, 6 * 12, 0, 1));
    // Without CountFrame no frame passes, so repeated culls do not use up the request.
    for (int list = 0; list < 9; list++) EXPECT_EQ(Cull()->stats.shadows, 1) << "the next frame may move the caster on";
    EXPECT_TRUE(rests());
}

TEST_F(Lights, AShadowHoldsOnlyCastersInReach)
{
    const auto camera = AddCamera();
    // The scale of 0.01 must not shrink the range: from z = 2 the light still reaches 12, past the
    // caster at 8 but short of the model at 14. The one at x = 6 is 45 degrees off the axis,
    // outside the cone of 20.
    const auto spot = AddLight(LIGHT_SPOT, At(Vec3(0, 0, 2), Vec3(), Vec3(0.01f)), { 0.1f, 10 }, { 20, 10 }, true);
    const auto caster = AddModel(At(0, 0, 8)), beside = AddModel(At(6, 0, 8)), beyond = AddModel(At(0, 0, 14));
    const auto ghost = AddModel(At(0, 0, 8)), ghostschild = AddModel(At(0, 0, 8));
    ghost->SetShadows(false);
    // The child keeps its own shadow setting but is left out through its parent.
    Adopt(ghost, *ghostschild);
    const auto material = CreateMaterial();
    material->SetShadow(false);
    const auto painted = AddModel(At(0, 0, 8), CreateMesh(material));
    EXPECT_EQ(GetIds(*Cull(), *spot), IdsOf(caster));
}

TEST_F(Lights, AStaticLightGetsItsStaticCastersUntilTheyAreCachedAndAgainWhenTheyChange)
{
    const auto camera = AddCamera();
    const auto lamp = AddLamp(At(0, 0, 5));
    decltype(Cull()) list;
    const auto wall = AddModel(At(1, 0, 5)), door = AddModel(At(1, 0, 5));
    wall->SetStatic(true);
    Adopt(wall, *door);
    const auto passes = [&]
    {
        lamp->InvalidateShadow();
        list = Cull();
        // Pass 0 holds the moving casters and pass 1 the static ones. The flag is set when a
        // static light's view brings the casters to fill its cache.
        return std::tuple(GetIds(*list, *lamp, 0), GetIds(*list, *lamp, 1), FindView(*list, *lamp)->holdsStaticCasters);
    };
    // The door is still a moving caster below a static wall, so being static is not inherited.
    EXPECT_EQ(passes(), std::tuple(IdsOf(door), IdsOf(wall), false));
    lamp->SetStatic(true);
    EXPECT_EQ(passes(), std::tuple(IdsOf(door), IdsOf(wall), true));
    lamp->MarkStaticCacheDrawn(*FindView(*list, *lamp));
    EXPECT_EQ(passes(), std::tuple(IdsOf(door), IdsOf(), false));

    const auto material = CreateMaterial();
    material->SetAlphaCutoff(0.5f);
    const auto bars = CreateMesh(material);
    const auto fence = AddModel(At(1, 0, 5), bars);
    fence->SetStatic(true);
    // The entries build on each other, so their order matters: layer 2 on bars hides the fence
    // until the lamp's mask becomes 3. The first does nothing because adding the fence was the
    // change. Some, such as the cutoff, keep the same casters but must still bring them back, as
    // the shadow's shape may differ.
    const std::pair<std::function<void()>, Ids> changes[] = {
        { [] {}, IdsOf(wall, fence) },
        { [&] { fence->SetShadows(false); }, IdsOf(wall) },
        { [&] { fence->SetShadows(true); }, IdsOf(wall, fence) },
        { [&] { wall->SetRenderLayers(0); }, IdsOf(fence) },
        { [&] { wall->SetRenderLayers(1); }, IdsOf(wall, fence) },
        { [&] { material->SetAlphaCutoff(0.2f); }, IdsOf(wall, fence) },
        { [&] { fence->SetTextureMapping(0.5f, 0, 1, 1); }, IdsOf(wall, fence) },
        { [&] { fence->SetMatrix(At(1, 0, 5), Vec4(1, 1, 1, 0.5f), Vec3()); }, IdsOf(wall, fence) },
        { [&] { fence->SetStatic(false), fence->SetStatic(true); }, IdsOf(wall, fence) },
        { [&] { bars->SetRenderLayers(2); }, IdsOf(wall) },
        { [&] { lamp->SetRenderLayers(3); }, IdsOf(wall, fence) },
        { [&] { fence->SetHidden(true); }, IdsOf(wall) },
    };
    for (const auto& [change, expected] : changes)
    {
        change();
        EXPECT_EQ(passes(), std::tuple(IdsOf(door), expected, true)) << "change " << &change - &changes[0].first;
        lamp->MarkStaticCacheDrawn(*FindView(*list, *lamp));
        EXPECT_EQ(passes(), std::tuple(IdsOf(door), IdsOf(), false));
    }

    lamp->SetShadows(false); // drops the cache
    lamp->SetShadows(true);
    // The last entry left the fence hidden, so the wall is alone.
    EXPECT_EQ(passes(), std::tuple(IdsOf(door), IdsOf(wall), true));
}

TEST_F(Lights, AProbesViewHoldsOnlyWhatReflects)
{
    const auto probe = AddLight(LIGHT_PROBE, Mat4());
    const auto shown = AddModel(At(0, 0, 2)), unshown = AddModel(At(0, 0, -2));
    unshown->SetReflection(false);
    Cull();

    // Culled by hand into a separate list: the world is set first, CullCasters gathers, and Build
    // follows before the ids are read.
    VisibilityList list;
    list.renderWorld = world;
    static_cast<CullingLight&>(*probe->culling).CullCasters(*world->culling, list);
    list.Build(defaultmaterial);
    EXPECT_EQ(GetIds(list, *probe), IdsOf(shown));
}

TEST_F(Lights, TheLampBelowALightShowsWhenItsConeDoesNot)
{
    const auto camera = AddCamera();
    // The range of 10 reaches into the picture from z = -1, but the cone points backwards.
    // Dropping the light must depend on the cone and must not take its child along.
    const auto spot = AddLight(LIGHT_SPOT, At(Vec3(0, 0, -1), Vec3(0, 180, 0)), { 0.1f, 10 }, { 20, 10 });
    const auto lamp = AddModel(At(0, 0, 2));
    Adopt(spot, *lamp);
    const auto list = Cull();
    EXPECT_EQ(GetIds(*list, *camera), IdsOf(lamp));
    EXPECT_EQ(list->stats.lights, 0);
}
