/*
 * Checks what the simulated headset's eyes and the window show. A test puts the headset on, builds
 * a scene, may move devices in the simulated runtime, and renders until an eye's picture looks
 * right at a chosen pixel. That pixel comes from the runtime's own matrices, not from the engine's
 * cameras, so two separate calculations check each other. PutOn has to come before the first
 * frame. Points handed to the fixture are in the runtime's room, whose z axis runs against the
 * world's: a card at z 3 is looked for at z -3.
 */
#include "Tests/VR/Headset.h"

using namespace Corvane;
using namespace Colors;

namespace
{

using Eyes = Headset;

struct SmoothEyes : Headset
{
    // The 4 reaches Stage as its sample count; the plain fixture passes 1.
    SmoothEyes() : Headset(4) {}
};

/// The middle of what is red; far away when nothing is.
Vec2 FindRed(const Picture& picture)
{
    Vec2 sum;
    float count = 0;
    // Averages the coordinates of all matching pixels, so a marker over columns 4, 5 and 6 gives
    // 5. The tolerance of 0.4 also counts pixels that are only roughly red.
    for (int y = 0; y < picture.GetSize().y; ++y)
        for (int x = 0; x < picture.GetSize().x; ++x)
            if (IsNear(picture.At(x, y), RED, 0.4f)) sum += Vec2(x, y), ++count;
    // Without a match the division would be by zero; the far point fails the tolerances used here
    // instead.
    return count > 0 ? sum / count : Vec2(-1000, -1000);
}

auto HasRedAt(const Vec2& place, float tolerance)
{
    return [=](const Picture& picture) { return (FindRed(picture) - place).Length() < tolerance; };
}

/// The left one first.
std::vector<std::shared_ptr<Camera>> FindEyes(World& world)
{
    std::vector<std::shared_ptr<Camera>> eyes = world.cameras.Lock();
    // The window's camera has no render target, which tells it from the eyes. Another camera that
    // draws to a texture would be taken for an eye here.
    std::erase_if(eyes, [](const auto& camera) { return !camera->GetRenderTarget(); });
    // Sorts by the position along the eye's own i axis, not by x, so that a turned head keeps its
    // order. Turned half round, i is (-1, 0, 0): the left eye at x 0.032 gets -0.032 and still
    // comes first.
    std::ranges::sort(eyes, {}, [](const auto& eye) { return eye->matrix.i.xyz().Dot(eye->GetPosition()); });
    return eyes;
}

/// The window is 320 by 160, so it shows the rows 40 to 160 of an eye's 240 by 200.
Vec2 InWindow(const iVec2& pixel)
{
    // The middle of an eye's picture, (120, 100), becomes (120, 60) * 4/3 = (160, 80), the middle
    // of the window.
    return Vec2(pixel.x, pixel.y - 40) * (320.0f / 240);
}

}

VR_TEST(Eyes, AMarkerLandsWhereTheRuntimesMatricesPutIt)
{
    PutOn();
    camera->SetClearColor(0, 0, 1);
    const auto marker = CreateBox(world, 0.03f);
    marker->SetMaterial(CreateUnlitMaterial(RED));
    // Each pair holds a turn in radians and a point relative to the head, so the marker stays in
    // view however the head is turned.
    for (const auto& [turn, seen] :
         { std::pair(0.0f, glm::vec3(0.05f, 0.05f, -0.4f)), { 2.0f, { -0.2f, -0.25f, -0.5f } } })
    {
        const glm::mat4 head = glm::rotate(glm::translate(glm::vec3(1, 1.7f, 2)), turn, { 0.2f, 1, 0.3f });
        // Without a turn, (0.05, 0.05, -0.4) from a head at (1, 1.7, 2) is (1.05, 1.75, 1.6) in
        // the room, and the marker goes to z -1.6.
        const glm::vec3 point = head * glm::vec4(seen, 1);
        Place(Simulation::HEAD, head);
        marker->SetPosition(point.x, point.y, -point.z);
        for (const int eye : { 0, 1 })
        {
            const iVec2 pixel = Project(eye, point);
            EXPECT_TRUE(Sees(eye, HasRedAt(Vec2(pixel.x, pixel.y), 1.5f))) << "eye " << eye << ", turn " << turn;
            const auto eyecamera = FindEyes(*world).at(eye);
            const auto target = eyecamera->GetRenderTarget();
            // Projects anew at each call, because the eye's camera keeps moving until the main
            // thread has the new pose.
            const auto getoffset = [&]
            { return eyecamera->Project(marker->GetPosition(), target).xy() - Vec2(pixel.x, pixel.y); };
            EXPECT_TRUE(RunUntil([&] { return getoffset().Length() < 1.5f; })); // the main thread hears of it later
            EXPECT_EQ(eyecamera->Pick(target, pixel.x, pixel.y).entity, marker);
        }
        // The window enlarges the left eye's picture by 4/3, so an error of 1.5 pixels grows to 2;
        // hence the wider tolerance.
        EXPECT_TRUE(Shows(HasRedAt(InWindow(Project(0, point)), 2.5f)));
        // Blue here would be the clear colour given to that camera above.
        EXPECT_TRUE(IsNear(picture.At(2, 2), BLACK)); // the window's own camera draws nothing
    }
}

VR_TEST(SmoothEyes, AMultisampledWindowShowsTheLeftEyeToo)
{
    PutOn();
    const auto marker = CreateCard(world, RED, { 0, 0.2f, 1 }, 0.1f);
    EXPECT_TRUE(Shows(HasRedAt(InWindow(Project(0, { 0, 0.2f, -1 })), 2.5f)));
}

VR_TEST(Eyes, ALampShinesAtTheEdgeOfAWideView)
{
    PutOn();
    // The table keeps each wall and lamp reachable after its loop locals are gone. Ambient light
    // is off, so brightness can only come from the lamps.
    ASSERT_TRUE(Script(R"(
        world:SetAmbientLight(0, 0, 0)
        things = {}
        for _, x in ipairs { -9.3, 9.3 } do
            local wall, lamp = CreateBox(world, 1, 1, 0.01), CreatePointLight(world)
            wall:SetPosition(x, 0, 5)
            lamp:SetPosition(x, 0, 4.7)
            lamp:SetRange(0.05, 0.8)
            lamp:SetColor(4, 4, 4)
            things[wall] = lamp
        end)"));
    for (const int eye : { 0, 1 })
    {
        // The lamps are at a tangent of 9.3 / 5 = 1.86, just inside the outer limit of 2. Each eye
        // reaches that far on its own side only, so the left one looks at -9.3, near column 12 of
        // 240.
        const iVec2 pixel = Project(eye, { eye ? 9.3f : -9.3f, 0, -5 });
        EXPECT_TRUE(Sees(eye, [&](const Picture& seen) { return seen.Brightness(pixel.x, pixel.y) > 0.3f; }));
    }
}

VR_TEST(Eyes, SunShadowAndSkyFollowTheHead)
{
    // Both x faces are red, so the check to the side holds for either eye; the last colour is the
    // one seen along the world's negative z.
    const auto faces = { RED, RED, BLUE, BLACK, YELLOW, Vec3(0.5f, 0.7f, 1) };
    std::vector<std::shared_ptr<Pixmap>> sky;
    for (const Vec3& color : faces) sky.emplace_back(CreatePixmap(4, 4))->Fill(Vec4(color, 1));
    SetLuaGlobal("sky", CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, sky, 6));
    Simulate([](Simulation& sim) { sim.width = 480, sim.height = 400; });
    // The half turn makes the head look along the room's positive z, which is the world's negative
    // z. Being 300 away from the origin shows whether the sky stays centred on the head.
    Place(Simulation::HEAD, glm::rotate(glm::translate(glm::vec3(300, 1.7f, 0)), glm::pi<float>(), { 0, 1, 0 }));
    PutOn();
    ASSERT_TRUE(Script(R"(
        world:SetEnvironmentMap(sky, ENVIRONMENTMAP_BACKGROUND)
        sun = CreateDirectionalLight(world)
        sun:SetRotation(90, 0, 0)
        ground, box = CreateBox(world, 12, 1, 12), CreateBox(world)
        ground:SetPosition(300, -0.5, -3)
        box:SetPosition(300, 1.2, -3)
        box:SetRotation(20, 30, 0)
        box:SetColor(0.9, 0.3, 0.1))"));
    for (const int eye : { 0, 1 })
    {
        // The ground's top is at y 0. One point is right below the box, the other 1.5 to its side.
        const iVec2 shade = Project(eye, { 300, 0, 3 }), sunlit = Project(eye, { 301.5f, 0, 3 });
        EXPECT_TRUE(Sees(eye, [&](const Picture& seen)
                         { return seen.Brightness(sunlit.x, sunlit.y) > seen.Brightness(shade.x, shade.y) + 0.2f; }));
        EXPECT_TRUE(SeesAt(eye, { 300, 500, 1000 }, Vec3(0.5f, 0.7f, 1)));
        // Seen from x 300 these are 1500 to the side and 1000 ahead, so x dominates and picks a
        // side face. The half turn puts the right eye's outer side at the smaller x.
        EXPECT_TRUE(SeesAt(eye, { eye ? -1200 : 1800, 300, 1000 }, RED));
        picture.Save(eye ? "vr-right-eye" : "vr-left-eye");
    }
    Capture().Save("vr-window");
}

VR_TEST(Eyes, ATorchInTheHandShinesWhereItIsHeldAndAnEyeRunsItsEffects)
{
    PutOn();
    ASSERT_TRUE(Script(R"(
        world:SetAmbientLight(0, 0, 0)
        wall, torch = CreateBox(world, 20, 20, 0.01), CreateSpotLight(world)
        wall:SetPosition(0, 0, 3)
        torch:SetRange(0.1, 1000)
        torch:SetConeAngles(15, 10)
        torch:SetColor(2, 0, 0)
        torch:Attach(left))"));
    for (const float x : { -1.0f, 1.0f })
    {
        Place(Simulation::LEFT, glm::translate(glm::vec3(x, 0, 0)));
        // The mirrored point must be dark, so a beam that stays put or moves the wrong way fails.
        EXPECT_TRUE(SeesAt(0, { x, 0, -3 }, RED) && SeesAt(0, { -x, 0, -3 }, BLACK)) << x;
    }

    Place(Simulation::LEFT, glm::translate(glm::vec3(1, 0.8f, 0)));
    // Swaps red and green, so the red light turns green only where the effect has run.
    const auto swap = MakeEffect({ Subpass(WriteFragment("image = texture(A, uv).grba;")) });
    for (const auto& eye : world->cameras.Lock()) eye->AddPostEffect(swap);
    // The hand is now above the middle; an effect that turned the picture upside down would light
    // the lower point instead.
    for (const int eye : { 0, 1 })
        EXPECT_TRUE(SeesAt(eye, { 1, 0.8f, -3 }, GREEN) && SeesAt(eye, { 1, -0.8f, -3 }, BLACK)) << eye;
}

VR_TEST(Eyes, AMonitorShowsWhatAnEyeSeesAndSpoilsNeither)
{
    PutOn();
    const auto left = CreateCard(world, RED, { -0.5f, 0.5f, 3 }), right = CreateCard(world, GREEN, { 0.5f, 0.5f, 3 });
    ASSERT_TRUE(SeesAt(0, { -0.5f, 0.5f, -3 }, RED));
    std::vector<std::shared_ptr<Model>> monitors;
    for (const int eye : { 0, 1 })
    {
        const auto target = FindEyes(*world).at(eye)->GetRenderTarget();
        monitors.push_back(CreateCard(world, WHITE, { eye - 0.5f, -0.7f, 3 }));
        // Each monitor stands within the scene and shows an eye's target, so an eye draws a
        // surface textured with its own picture.
        monitors.back()->GetMesh(0)->GetMaterial()->SetTexture(target->GetColorAttachment());
    }
    Settle();
    // The change comes after the monitors are in use; a picture left from before still has red
    // here and cannot pass.
    left->GetMesh(0)->GetMaterial()->SetColor(0, 0, 1);
    for (const int eye : { 0, 1 })
        EXPECT_TRUE(SeesAt(eye, { -0.5f, 0.5f, -3 }, BLUE) && SeesAt(eye, { 0.5f, 0.5f, -3 }, GREEN)) << eye;
}

VR_TEST(Eyes, ThePlayersWorldAloneIsInTheHeadset)
{
    PutOn();
    Viewer audience;
    audience.camera->SetClearColor(0, 1, 0);
    ASSERT_TRUE(audience.RenderUntil([](const Picture& shown) { return IsNear(shown.Center(), GREEN); }));
    auto card = CreateCard(world, RED, { 0, 0, 3 }, 20);
    const auto isalone = [&](const Vec3& color)
    {
        // Waits for the colour first, since a change takes some frames to arrive. After that a
        // single wrong picture in 20 rounds is a failure.
        if (!SeesAt(0, { 0, 0, -3 }, color) || !SeesAt(1, { 0, 0, -3 }, color)) return false;
        for (int i = 0; i < 20; ++i)
        {
            if (!IsNear(audience.Capture().Center(), GREEN) || !IsNear(Capture().Center(), color)) return false;
            for (const int eye : { 0, 1 })
                if (!IsNear(LookAt(eye).Center(), color)) return false;
        }
        return true;
    };
    EXPECT_TRUE(isalone(RED));
    const auto last = std::exchange(world, CreateWorld()); // the next level comes while the last one is still there
    card = CreateCard(world, YELLOW, { 0, 0, 3 }, 20);
    EXPECT_TRUE(isalone(YELLOW));
}
