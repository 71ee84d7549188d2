/*
 * Puts lights through their entity interface and checks three things: what the entities report,
 * what the renderer received, and what a drawn picture shows. The plain tests read ranges, bounds
 * and intersections straight after a setter. The drawn ones build a small scene and wait through
 * Shows for a picture that meets a condition. Several concern directional lights, which keep a
 * further light with cascades for a camera; these come into being in Frame or UpdateCameras, so
 * one of the two must run before GetCameraLight is used.
 */
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Tests/Kinds/Kinds.h"

using namespace Corvane;

namespace
{

class Lights : public Stage
{
protected:
    // The box is 1 high and centred at -0.5, so its top face lies at y = 0. The caller must hold
    // the returned pointer while the floor is needed.
    std::shared_ptr<Model> AddFloor()
    {
        const auto floor = CreateBox(world, 200, 1, 200);
        floor->SetPosition(0, -0.5f, 0);
        return floor;
    }

    // Takes the pixel as a Vec3 so that the result of Camera::Project can be passed straight in;
    // the fractions are cut off and z is ignored.
    static float GetBrightness(const Picture& picture, const Vec3& pixel)
    {
        return picture.Brightness(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
    }

    // Reads the size from the light's object in the renderer, not from the entity, so limits
    // applied on the way there are seen.
    int GetDrawnSize(const Light& light)
    {
        return Ask(*this, light.GetRenderLight(), [](Render::RenderLight& mirror) { return mirror.shadowMapSize; });
    }
};

TEST_F(Lights, StartWithTheirKindsVolume)
{
    // The outside points are chosen to tell the shape from its bounds. For the point light (4, 4,
    // 0) lies within the box of -5 to 5, but 5.66 from the centre and so beyond the range of 5.
    // The spot's cone is 5 wide at z = 5, so (4, 0, 5) is in and (4, 4, 5) is out.
    const struct
    {
        LightType type;
        Vec2 range, after20;
        Vec3 min, max, inside, outside;
    } kinds[] = {
        { LIGHT_POINT, { 0.05f, 5 }, { 0.2f, 20 }, Vec3(-5), Vec3(5), { 0, 0, -4.9f }, { 4, 4, 0 } },
        { LIGHT_SPOT, { 0.1f, 10 }, { 0.2f, 20 }, { -10, -10, 0 }, { 10, 10, 10 }, { 4, 0, 5 }, { 4, 4, 5 } },
        { LIGHT_BOX, { 0, 10 }, { 0, 20 }, { -5, -5, 0 }, { 5, 5, 10 }, { 4, 4, 9 }, { 0, 0, -1 } },
        { LIGHT_PROBE, { 0.1f, 5.01f }, { 0.1f, 5.01f }, Vec3(-0.5f), Vec3(0.5f), Vec3(0.4f), { 0.6f, 0, 0 } },
    };
    // Each kind is also made without a world, since its volume must not depend on having one.
    for (const auto& kind : kinds)
        for (const auto& home : { world, std::shared_ptr<World>() })
        {
            SCOPED_TRACE(kind.type);
            const auto light = CreateLight(home, kind.type);
            EXPECT_EQ(light->GetRange(), kind.range);
            EXPECT_TRUE(Near(light->GetBounds().min, kind.min) && Near(light->GetBounds().max, kind.max));
            // Moved and turned only after the bounds were compared, as the table gives them for a
            // light at the origin. From here on the points go through the light's matrix.
            light->SetPosition(30, 2, 1);
            light->SetRotation(20, 70, 10);
            EXPECT_TRUE(light->IntersectsPoint(light->matrix * kind.inside, 0));
            EXPECT_TRUE(light->GetDescriptor().bounds.IntersectsPoint(light->matrix * kind.inside));
            EXPECT_FALSE(light->IntersectsPoint(light->matrix * kind.outside, 0));
            // One argument sets the far end, and the near end follows for point and spot lights:
            // 20 / 100 = 0.2, as 5 gave 0.05. The box light's near end stays 0, and the probe
            // ignores the call.
            light->SetRange(20);
            EXPECT_FLOAT_EQ(light->GetRange().x, kind.after20.x);
            EXPECT_EQ(light->GetRange().y, kind.after20.y);
        }
    EXPECT_ANY_THROW(CreateLight(world, LIGHT_DECAL));
    log.Clear();
}

TEST_F(Lights, ACopyHasTheSourcesVolume)
{
    const auto box = CreateBoxLight(world);
    box->SetArea(40, 2);
    const auto spot = CreateSpotLight(world);
    // The second angle may not exceed the first, so 80 comes back as 70.
    spot->SetConeAngles(70, 80);
    EXPECT_EQ(spot->GetConeAngles(), Vec2(70, 70));
    const auto decal = CreateDecal(world);
    decal->SetArea(2, 4);
    // The list needs its type spelled out, because the three pointers are of different classes.
    for (const std::shared_ptr<Entity>& source : std::initializer_list<std::shared_ptr<Entity>>{ box, spot, decal })
    {
        source->SetPosition(5, 6, 7);
        const auto kid = CreatePivot(world);
        // The kid must be attached before the copies are made, for each copy has to bring one of
        // its own.
        kid->SetParent(source);
        for (const auto& copy : { source->Copy(), source->Instantiate() })
        {
            EXPECT_TRUE(Near(copy->GetBounds().min, source->GetBounds().min));
            EXPECT_TRUE(Near(copy->GetBounds().max, source->GetBounds().max));
            EXPECT_EQ(copy->kids.size(), 1u);
        }
    }
}

// Feeds the setters zero, negative, huge, infinite and NaN values in a row, with a Frame after
// each so that the renderer gets them too. Whatever a setter makes of a value, the bounds must
// stay finite and not negative.
TEST_F(Lights, BearAnySettings)
{
    const auto spot = CreateSpotLight(world);
    const auto box = CreateBoxLight(world);
    const auto point = CreatePointLight(world);
    const auto sun = CreateDirectionalLight(world);
    const auto decal = CreateDecal(world);
    for (const float value : { 90.0f, 135.0f, 0.0f, -3.0f, 3e38f, INFINITY, NAN })
    {
        spot->SetConeAngles(value, 1);
        // The other side grows by 1 each time, so the call differs from the state already held
        // even if the odd value is turned down.
        box->SetArea(value, 1 + box->GetArea().y);
        decal->SetArea(value, 1 + decal->GetArea().y);
        point->SetRange(1 + point->GetRange().x, value);
        sun->SetShadowCascadeDistance(value);
        Frame();
        for (const Entity* entity : std::initializer_list<Entity*>{ spot.get(), box.get(), point.get() })
            EXPECT_TRUE(IsFinite(entity->bounds.size) && entity->bounds.size.x >= 0) << value;
        // A cone of 90 degrees or more would have no finite width, so the spot's angle has to be
        // limited; this also fails for a NaN.
        EXPECT_LT(spot->bounds.size.x, 1200);
    }

    // Only the outcome of the whole row is checked: after 0, -512 and 1000 the size is 512, a
    // power of two.
    for (const int size : { 0, -512, 1000 }) spot->SetShadowmapSize(size);
    EXPECT_EQ(spot->GetShadowmapSize(), 512);
    spot->SetShadows(false);
    spot->SetShadowmapSize(1 << 30);
    // The limit has to hold in the renderer, even for a size that was set while shadows were off.
    EXPECT_EQ(GetDrawnSize(*spot), Light::MAX_SHADOWMAP_SIZE);
}

TEST_F(Lights, CascadesHoldTheViewAndMoveInWholeTexels)
{
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(50, 30, 0);
    // Four times as wide as high, unlike the framebuffer passed to UpdateCameras. The cascades
    // must be fitted to the camera's own target, or points near the left and right edges would
    // fall outside them.
    const auto wide = CreateTextureBuffer(400, 100);
    camera->SetRenderTarget(wide);
    sun->UpdateCameras({ camera }, framebuffer);
    const auto& cascades = sun->GetCameraLight(camera)->GetCascades();
    ASSERT_EQ(cascades.size(), 4u);
    EXPECT_EQ(cascades[3]->GetShadowmapSize(), sun->GetShadowmapSize());
    // Kept from before the camera moves, because the size of a cascade may not depend on where the
    // camera looks. If it did, the size of a texel would change with each turn and shadow edges
    // would flicker.
    const float diameter = cascades[1]->GetArea().x;

    Seed(4);
    for (int i = 0; i < 50; i++)
    {
        camera->SetPosition(RandomVec3(30));
        camera->SetRotation(RandomVec3(180));
        sun->UpdateCameras({ camera }, framebuffer);
        // A random pixel of the wide target at a depth of 0.1 to 31, taken back into the world. It
        // is something the camera sees, so at least one cascade has to contain it.
        const Vec3 point = camera->Unproject(Vec3{ Random(400), Random(100), Random(0.1f, 31) }, wide);
        EXPECT_TRUE(std::ranges::any_of(cascades, [&](const auto& box) { return box->IntersectsPoint(point, 0); }));

        EXPECT_NEAR(cascades[1]->GetArea().x, diameter, 1e-4f);
        // Takes the cascade's position into the sun's axes and divides it by the step of 2 *
        // diameter / 1024. Across the light, x and y must come out whole, so that shadow edges do
        // not crawl as the camera moves. The z along the light is free.
        const Vec3 texels = sun->matrix.Inverse() * cascades[1]->GetPosition(true) / (2 * diameter / 1024);
        EXPECT_NEAR(texels.x, std::round(texels.x), 0.01f);
        EXPECT_NEAR(texels.y, std::round(texels.y), 0.01f);
    }
}

TEST_F(Lights, ASunServesEachCameraWhileBothLive)
{
    const auto sun = CreateDirectionalLight(world);
    sun->SetShadowmapSize(64);
    sun->SetShadowParameters(7, 8);
    sun->SetShadowCascadeDistance(10);
    auto second = CreateCamera(world);
    const auto blind = CreateCamera(world);
    // A camera that projects nothing needs no shadows, so the sun must keep no light for it.
    blind->SetProjectionMode(PROJECTION_NONE);
    Frame();
    EXPECT_FALSE(sun->GetCameraLight(blind));
    // The sun itself, and for each of the two drawing cameras one light with four cascades: 1 + 2
    // * (1 + 4) = 11. In the list of directional lights only the sun itself may appear.
    EXPECT_EQ(world->lights.Lock().size(), 11u);
    EXPECT_EQ(world->directionallights.Lock().size(), 1u);

    // Weak pointers, so that the test does not keep alive the very lights whose end it checks
    // below.
    const std::weak_ptr<DirectionalLight> own = sun->GetCameraLight(camera), other = sun->GetCameraLight(second);
    // 64 was asked for, but the renderer does not go below 128 here.
    EXPECT_EQ(GetDrawnSize(*own.lock()->GetCascades()[3]), 128);
    EXPECT_EQ(own.lock()->GetCascades()[0]->GetShadowParameters(), Vec2(7, 8));
    EXPECT_EQ(own.lock()->GetDescriptor().cascadeDistance, 10);

    // The sun is hidden only through its parent. The cascades must follow in both directions, once
    // a frame has passed.
    const auto sky = CreatePivot(world);
    sun->SetParent(sky);
    for (const bool hide : { true, false })
    {
        sky->SetHidden(hide);
        Frame();
        EXPECT_EQ(own.lock()->GetCascades()[2]->GetHidden(), hide);
    }

    // The light kept for a camera goes at once with the camera, without a frame. Switching off a
    // living camera's lighting takes effect with the next frame.
    second = nullptr;
    EXPECT_TRUE(other.expired());
    camera->SetLighting(false);
    Frame();
    EXPECT_TRUE(own.expired());
}

TEST_F(Lights, WhatASunKeepsForACameraIsNotFound)
{
    const auto sun = CreateDirectionalLight(world);
    // Gathers both the list of all entities and a search by area, so that one comparison covers
    // the two ways of finding something.
    const auto find = [&] { return std::pair(world->GetEntities(), world->GetEntitiesInArea(Vec3(-1), Vec3(1))); };
    const auto before = find();
    Frame();
    // Without this the comparison below would also pass if the sun had made nothing.
    ASSERT_TRUE(sun->GetCameraLight(camera));
    EXPECT_EQ(find(), before);
}

TEST_F(Lights, ASunsShadowFollowsItForEveryCamera)
{
    const auto floor = AddFloor();
    const auto sun = CreateDirectionalLight(world);
    sun->SetShadowmapSize(128);
    world->SetAmbientLight(0, 0, 0);
    const auto second = CreateCamera(world);
    // The second camera clears depth only; clearing colour as well could wipe out the half that
    // the first one has drawn.
    second->SetClearMode(CLEAR_DEPTH);
    // As large as one camera's viewport. Project then gives pixels within the left half, and
    // adding 160 to x gives the same spot in the right half.
    const auto half = CreateTextureBuffer(160, 240);
    std::vector<std::shared_ptr<Model>> boxes;
    for (int i = 0; i < 2; i++)
    {
        Camera& eye = i == 0 ? *camera : *second;
        eye.SetViewport(160 * i, 0, 160, 240);
        eye.SetPosition(80.0f * static_cast<float>(i), 6, 0);
        eye.SetRotation(90, 0, 0);
        boxes.emplace_back(CreateBox(world))->SetPosition(eye.position.x, 2, 0);
    }
    for (const float side : { 1.0f, -1.0f })
    {
        // At 45 degrees the shadow of a box 2 above the floor falls 2 to the side. Turning the sun
        // round swaps the dark and the lit spot, so a shadow map left from the first pass fails
        // the second.
        sun->SetRotation(45, 90 * side, 0);
        const Vec3 dark = camera->Project(Vec3(2 * side, 0, 0), half),
                   lit = camera->Project(Vec3(-2 * side, 0, 0), half);
        const auto shadowed = [&](const Picture& picture, float x)
        { return GetBrightness(picture, dark + Vec3(x, 0, 0)) < 0.5f * GetBrightness(picture, lit + Vec3(x, 0, 0)); };
        EXPECT_TRUE(Shows([&](const Picture& picture) { return shadowed(picture, 0) && shadowed(picture, 160); }));
    }
    picture.Save("sun-two-cameras");
    // A later change of the sun's colour must also reach the lights it keeps for the cameras.
    sun->SetColor(1, 0, 0);
    EXPECT_TRUE(Shows([](const Picture& picture) { return IsRed(picture.At(20, 20)); }));
}

TEST_F(Lights, ALampsShadowIsNewAfterAnAncestorOrItsLayersLeftSomethingOut)
{
    const auto floor = AddFloor(), box = CreateBox(world);
    const auto house = CreatePivot(world), room = CreatePivot(world);
    const auto lamp = CreateBoxLight(world);
    world->SetAmbientLight(0, 0, 0);
    room->SetParent(house);
    lamp->SetParent(room);
    lamp->SetPosition(0, 5, 0);
    lamp->SetRotation(90, 0, 0);
    camera->SetPosition(0, 3, 0);
    camera->SetRotation(90, 0, 0);
    box->SetPosition(2, 4, 0); // behind the camera
    box->SetRenderLayers(2);
    // Left and right are the floor under the two halves of the lamp's area. The box stands between
    // lamp and camera, so it is seen only by its shadow.
    const auto shows = [&](bool left, bool right)
    {
        return Shows([&](const Picture& picture)
                     { return IsLit(picture.At(80, 120)) == left && IsLit(picture.At(240, 120)) == right; });
    };
    ASSERT_TRUE(shows(true, false));
    house->SetHidden(true);
    // Moved while the lamp is hidden through its grandparent. When the lamp comes back the shadow
    // has to be on the left; a map kept from before would still darken the right.
    box->SetPosition(-2, 4, 0);
    ASSERT_TRUE(shows(false, false));
    house->SetHidden(false);
    ASSERT_TRUE(shows(false, true));
    // The box is on layer 2 only, so a lamp reduced to layer 1 must drop it from its shadow and
    // light both halves.
    lamp->SetRenderLayers(1);
    EXPECT_TRUE(shows(true, true));
}

TEST_F(Lights, ADecalChangesOnlyWhatLiesInItsBox)
{
    const auto floor = AddFloor();
    world->SetAmbientLight(1, 1, 1);
    camera->SetPosition(0, 4, 0);
    camera->SetRotation(90, 0, 0);
    const auto paint = CreateMaterial();
    paint->SetColor(1, 0, 0);
    const auto decal = CreateDecal(world);
    decal->SetMaterial(paint);
    decal->SetRotation(90, 0, 0);
    decal->SetPosition(1, 0, 0);
    decal->SetArea(2, 4);
    // From 4 above, one unit covers 30 pixels. The decal is 2 by 4 with its centre at x = 1, so it
    // spans 60 by 120 pixels: columns 160 to 219 and rows 60 to 179.
    EXPECT_TRUE(Shows([](const Picture& picture) { return FindPixels(picture, IsRed) == iVec4(160, 60, 219, 179); }));
    decal->SetPosition(1, 0.6f, 0);
    EXPECT_TRUE(Shows([](const Picture& picture) { return picture.Count(IsRed) == 0; }));
}

TEST_F(Lights, ServeScripts)
{
    // The script covers conversions between light classes, which give nil for the wrong kind, and
    // settings that must have no effect, such as a range on the sun. Only the probe is global,
    // because the test fetches it afterwards.
    EXPECT_TRUE(Script(R"(
        local lamp, spot, box = CreatePointLight(world), CreateSpotLight(nil), CreateBoxLight(world)
        assert(lamp:GetRange().y == 5 and PointLight(lamp) == lamp and PointLight(spot) == nil and Light(box) == box)
        lamp:SetFalloff(LIGHTFALLOFF_INVERSESQUARE)
        assert(lamp:GetFalloff() == 0)
        box:SetArea(4, 2)
        assert(box.debug.area == Vec2(4, 2))
        local sun = CreateDirectionalLight(world)
        sun:SetRange(1, 2)
        assert(sun:GetRange() == Vec2(-500, 500) and sun:GetShadowmapSize() == 1024)
        probe = CreateProbe(world)
        assert(probe.SetRange == nil and CreateDecal(world).material == nil)
        for face = -1, 6 do probe:SetFadeDistance(face + 10, face) end
    )"));
    const auto probe = GetLuaGlobal<std::shared_ptr<Probe>>("probe");
    // The loop also passed faces -1 and 6, with distances 9 and 16. Neither may land in the array
    // of six.
    EXPECT_EQ(probe->GetDescriptor().fadeDistances, (std::array<float, 6>{ 10, 11, 12, 13, 14, 15 }));
    EXPECT_EQ(probe->GetRange(), Vec2(0.1f, 5.01f));
}

}
