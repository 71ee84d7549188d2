/*
 * Runs the VR layer against a simulated runtime and checks what the engine makes of its poses,
 * events, models and textures. The tests put the headset on, change the simulation through
 * Simulate, Place or Send, and wait where needed before they look at the engine's objects, the Lua
 * script or the picture. AwaitFrames serves the case where the renderer must act alone. Poses
 * given to Place have negative z ahead, while the engine's own positions have positive z there.
 */
#include "Audio/SoundDevice.h"
#include "Files/System.h"
#include "Models/Mesh.h"
#include "Tests/VR/Headset.h"

#include <random>

using namespace Corvane;
using namespace Colors;

namespace
{

constexpr int HEAD = Simulation::HEAD, LEFT = Simulation::LEFT, RIGHT = Simulation::RIGHT;
constexpr int PRESS = 200, RELEASE = 201, TOUCH = 202, UNTOUCH = 203, MOVE = 306;

// A square that faces the user. Its last triangle names a vertex that is missing.
constexpr VrVertex CORNERS[] = { { { -0.1f, -0.1f, 0.01f }, { 0, 0, 1 }, { 0, 1 } },
                                 { { 0.1f, -0.1f, 0.01f }, { 0, 0, 1 }, { 1, 1 } },
                                 { { 0.1f, 0.1f, 0.01f }, { 0, 0, 1 }, { 1, 0 } },
                                 { { -0.1f, 0.1f, 0.01f }, { 0, 0, 1 }, { 0, 0 } } };
constexpr uint16_t TRIANGLES[] = { 0, 1, 2, 0, 2, 3, 0, 1, 4 };
constexpr uint8_t GREEN_PIXEL[] = { 0, 255, 0, 255 };

VrModel Square(int texture)
{
    return { CORNERS, TRIANGLES, 4, 3, texture };
}

glm::mat4 At(float x, float y, float z)
{
    return glm::translate(glm::vec3(x, y, z));
}

// ASSERT leaves only this helper at the first wrong element; the calling test goes on.
void ExpectNear(const Mat4& matrix, const glm::mat4& expected)
{
    for (int i = 0; i < 16; ++i) ASSERT_NEAR(matrix[i / 4][i % 4], expected[i / 4][i % 4], 1e-3f) << "element " << i;
}

// The cast is unchecked: the entity must be a Model with at least one mesh.
std::shared_ptr<Mesh> GetMesh(const std::shared_ptr<Entity>& entity)
{
    return static_cast<Model&>(*entity).GetMesh(0);
}

struct Devices : Headset
{
    void Send(std::initializer_list<VrEvent> events)
    {
        Simulate([&](Simulation& sim) { sim.events.insert(sim.events.end(), events); });
        Settle();
    }

    /// The main thread stands still, and the renderer goes on.
    static void AwaitFrames(uint64_t count)
    {
        // Sleeping keeps the main thread from updating anything. There is no time limit, so this
        // hangs if the renderer stops.
        const auto frames = [] { return Simulate([](Simulation& sim) { return sim.frames; }); };
        for (const uint64_t end = frames() + count; frames() < end;) Sleep(1);
    }

    bool SeesGreenAt(const glm::vec3& point, bool green = true)
    {
        const iVec2 pixel = Project(0, point);
        return Sees(0,
                    [&](const Picture& seen)
                    {
                        const Vec3 color = seen.At(pixel.x, pixel.y);
                        // Green is judged against red, not by a fixed colour, since lighting
                        // changes the brightness.
                        return (color.y > color.x + 0.3f) == green;
                    });
    }
};

}

VR_TEST(Devices, PosesComeInTheEnginesSpaceWithScaleAndOffset)
{
    PutOn();
    std::mt19937 random(7);
    const auto any = [&](float most) { return std::uniform_real_distribution(-most, most)(random); };
    const auto anywhere = [&] { return glm::rotate(At(any(3), any(3), any(3)), any(3), { any(1), any(1), any(1) }); };
    const glm::mat4 mirror = glm::scale(glm::vec3(1, 1, -1));
    for (int round = 0; round < 12; ++round)
    {
        const glm::mat4 head = anywhere(), hand = anywhere();
        const float scale = 2 + any(1.5f);
        const Vec3 position(any(50), any(50), any(50)), rotation(any(80), any(180), any(180));
        Place(HEAD, head);
        Place(LEFT, hand);
        hmd->SetScale(scale);
        hmd->SetOffset(position, rotation);
        Settle();
        Frame();

        // Read from right to left: mirror turns z around, then come scale, rotation and offset.
        // The second mirror in the expectations turns the device's own axes as well. Shrink takes
        // the scale off the head's axes but not off its position, while the controller keeps it.
        const glm::mat4 room =
            At(position.x, position.y, position.z) *
            glm::yawPitchRoll(glm::radians(rotation.y), glm::radians(rotation.x), glm::radians(rotation.z)) *
            glm::scale(glm::vec3(scale)) * mirror;
        const glm::mat4 shrink = glm::scale(glm::vec3(1 / scale));
        ExpectNear(hmd->GetMatrix(), room * head * mirror * shrink);
        ExpectNear(left->GetMatrix(), room * hand * mirror);
        // The last entity lies 0.032 to the right of the head. The room's scale applies to that
        // distance, so at scale 2 it is 0.064.
        ExpectNear(world->GetEntities().back()->matrix, room * head * At(0.032f, 0, 0) * mirror * shrink);
    }
    EXPECT_EQ(hmd->name, u"Visor");
    EXPECT_EQ(left->name, u"Left wand");

    const Mat4 last = left->GetMatrix();
    // Neither NaN nor an all-zero matrix is a pose. The controller then counts as disconnected and
    // keeps its last good matrix.
    for (const glm::mat4& bad : { At(NAN, 0, 0), glm::mat4(0) })
    {
        Place(LEFT, bad);
        Settle();
        EXPECT_TRUE(hmd->Connected() && right->Connected() && !left->Connected());
        EXPECT_EQ(left->GetMatrix(), last);
    }
}

VR_TEST(Devices, TheUserHearsFromTheHead)
{
    PutOn();
    ASSERT_TRUE(InitSoundDevice());
    camera->Listen();
    Place(HEAD, At(0, 2, -1));
    ASSERT_TRUE(Script("hmd:SetOffset(Vec3(10, 0, 0))"));
    // The head's z of -1 becomes 1, and the offset adds 10 to x.
    EXPECT_TRUE(RunUntil([] { return GetListenerPosition() == Vec3(10, 2, 1); }));
}

VR_TEST(Devices, ButtonsAndAxesReachTheScript)
{
    PutOn();
    Send({ { PRESS, LEFT, 33, 0, 0 }, { TOUCH, RIGHT, 32, 0, 0 } });
    // ButtonHit is used up by reading, so the second call is false, while ButtonDown lasts until
    // the release. GetHmd must return the same object, or note would be lost.
    EXPECT_TRUE(Script(R"(
        assert(left:ButtonDown(VRBUTTON_TRIGGER) and not right:ButtonDown(VRBUTTON_TRIGGER))
        assert(left:ButtonHit(VRBUTTON_TRIGGER) and not left:ButtonHit(VRBUTTON_TRIGGER))
        assert(right:ButtonTouched(VRBUTTON_TOUCHPAD))
        hmd.note = 5
        assert(GetHmd(nil).note == 5 and #hmd.controllers == 2 and hmd.model == nil))"));

    // The trigger is still held from before, so this press is no new hit.
    Send({ { PRESS, LEFT, 33, 0, 0 }, { RELEASE, LEFT, 33, 0, 0 }, { UNTOUCH, RIGHT, 32, 0, 0 } });
    EXPECT_FALSE(left->ButtonHit(33) || left->ButtonDown(33) || right->ButtonTouched(32));

    // A click within one frame, and later frames that the main thread reads together with it.
    Simulate([](Simulation& sim) { sim.events = { { PRESS, RIGHT, 2, 0, 0 }, { RELEASE, RIGHT, 2, 0, 0 } }; });
    // Further frames pass before the main thread looks, and they must not wipe out the hit.
    AwaitFrames(4);
    Settle();
    EXPECT_TRUE(right->ButtonHit(VRBUTTON_GRIP) && !right->ButtonDown(VRBUTTON_GRIP));

    // The right controller reports its axes as state; the left has none, so its values come from
    // MOVE events.
    Simulate([](Simulation& sim) { sim.devices[RIGHT].axes[1][0] = 0.5f, sim.devices[LEFT].hasaxes = false; });
    Send({ { MOVE, LEFT, 32, 0.25f, -1 } });
    EXPECT_TRUE(Script(R"(assert(right:GetAxis(VRAXIS_TRIGGER).x == 0.5 and left:GetAxis(VRAXIS_TOUCHPAD).y == -1))"));

    // Numbers out of range, unknown devices, the head, a NaN and an unlisted event code must leave
    // no trace. The NaN spoils its whole event, so the valid 1 beside it is dropped too.
    Send({ { PRESS, LEFT, 200, 0, 0 },
           { PRESS, LEFT, 64, 0, 0 },
           { TOUCH, LEFT, -1, 0, 0 },
           { PRESS, 64, 1, 0, 0 },
           { PRESS, -1, 1, 0, 0 },
           { PRESS, HEAD, 1, 0, 0 },
           { MOVE, LEFT, 37, 1, 1 },
           { MOVE, LEFT, 31, 1, 1 },
           { MOVE, LEFT, 33, NAN, 1 },
           { 101, LEFT, 1, 0, 0 } });
    // The getters must cope with numbers outside the range as well. Axis 1 is left out because the
    // touchpad still holds (0.25, -1).
    EXPECT_TRUE(Script(R"(
        for n = -2, 202 do
            assert(not (left:ButtonDown(n) or left:ButtonHit(n) or left:ButtonTouched(n) or right:ButtonHit(n)), n)
            assert(n == 1 or left:GetAxis(n) == Vec2(0, 0), n)
        end)"));
}

VR_TEST(Devices, PulsesAreSentAtOnceOrNever)
{
    PutOn();
    // Without a valid pose a pulse is dropped, not kept: Rumble(1) must not turn up after the
    // controller returns.
    Simulate([](Simulation& sim) { sim.devices[LEFT].pose.valid = 0; });
    Settle();
    ASSERT_TRUE(Script("left:Rumble(1) right:Rumble(0) right:Rumble(4, 65536) right:Rumble(1, -5) right:Rumble(5)"));
    Settle();
    Place(LEFT, At(0, 0, 0));
    ASSERT_TRUE(Script("left:Rumble(2, 7) left:Rumble(-1)"));
    Settle();
    // A missing duration means 1000, 65536 is cut to 65535 and -5 to 0, while 5 and -1 as first
    // argument send nothing.
    const std::vector<Simulation::Pulse> sent = {
        { RIGHT, 0, 1000 }, { RIGHT, 4, 65535 }, { RIGHT, 1, 0 }, { LEFT, 2, 7 }
    };
    EXPECT_EQ(Simulate([](Simulation& sim) { return sim.pulses; }), sent);
}

VR_TEST(Devices, AModelWithComponentsAppearsLitAndFollows)
{
    Simulate(
        [](Simulation& sim)
        {
            sim.devices[LEFT].model = "wand";
            // The second component names no model and so gives no kid, and the third hangs 0.3
            // lower. The right controller has a model without components. The huge texture number
            // could not serve as an index into a list.
            sim.components["wand"] = { { "square" }, {}, { "square", MakePose(At(0, -0.3f, 0)) } };
            sim.devices[RIGHT].model = "square";
            sim.models["square"] = { Square(2'000'000'000) };
            sim.textures[2'000'000'000] = { { GREEN_PIXEL, 1, 1, 0 } };
        });
    Place(LEFT, At(-0.5f, 0, -1));
    Place(RIGHT, At(0.3f, 0, -1));
    PutOn();
    ASSERT_TRUE(Script("world:SetAmbientLight(0, 0, 0) sun = CreateDirectionalLight(world) sun:SetRotation(0, 20, 0)"));
    EXPECT_TRUE(SeesGreenAt({ 0.3f, 0, -1 }) && SeesGreenAt({ -0.5f, 0, -1 }) && SeesGreenAt({ -0.5f, -0.3f, -1 }));
    picture.Save("vr-controllers");
    ASSERT_TRUE(Script("assert(#left.model.kids == 2 and #right.model.kids == 0)"));
    // The triangle with the missing vertex is gone, and z has changed sign from the 0.01 in
    // CORNERS.
    EXPECT_EQ(GetMesh(right->model)->CountPrimitives(), 2);
    EXPECT_EQ(GetMesh(right->model)->GetVertexPosition(0).z, -0.01f);

    // The first component loses its pose and must vanish. A quarter turn moves the other from 0.3
    // below the controller to 0.3 right of it: -1 + 0.3 = -0.7.
    Simulate([](Simulation& sim) { sim.components["wand"][0].pose.valid = 0; });
    Place(LEFT, glm::rotate(At(-1, 0, -1), glm::half_pi<float>(), { 0, 0, 1 }));
    EXPECT_TRUE(SeesGreenAt({ -0.7f, 0, -1 }) && SeesGreenAt({ -1, 0, -1 }, false));

    right->model->SetHidden(true);
    // Test and script both let go of the old world, so the models have to move to the new one,
    // with the hidden flag intact.
    world = CreateWorld(); // the next level
    ASSERT_TRUE(Script("world = nil collectgarbage()"));
    ASSERT_TRUE(RunUntil([&] { return left->model->GetWorld() == world; }));
    Settle();
    EXPECT_TRUE(SeesGreenAt({ -0.7f, 0, -1 }) && right->model->GetHidden());
}

VR_TEST(Devices, EveryTextureFormatIsTakenAndBadOnesAreNot)
{
    // Room for the largest case, 6 by 6 pixels of 8 bytes in RGBA16.
    const std::vector<uint8_t> bytes(6 * 6 * 8, 0x3c);
    const std::pair<VrTexture, TextureFormat> cases[] = {
        { { bytes.data(), 6, 6, 0 }, TEXTURE_RGBA },     { { bytes.data(), 6, 6, 1 }, TEXTURE_BC2 },
        { { bytes.data(), 2, 2, 2 }, TEXTURE_BC4 },      { { bytes.data(), 8, 8, 3 }, TEXTURE_BC7 },
        { { bytes.data(), 8, 4, 4 }, TEXTURE_BC7_SRGB }, { { bytes.data(), 6, 6, 5 }, TEXTURE_RGBA16 },
        { { bytes.data(), 4, 4, 6 }, TEXTURE_UNKNOWN },  { { bytes.data(), 4, 4, -1 }, TEXTURE_UNKNOWN },
        { { nullptr, 4, 4, 0 }, TEXTURE_UNKNOWN },       { { bytes.data(), 0, 4, 0 }, TEXTURE_UNKNOWN },
    };
    constexpr const char* NAMES[] = { "0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "late" };
    // LATE is 10, one past the cases, and also the position of the name "late". Its texture is
    // held back at first, so the model must appear without it and receive that material later.
    static constexpr int LATE = std::size(cases);
    Simulate(
        [&](Simulation& sim)
        {
            sim.devices[LEFT].model = "all";
            sim.devices[RIGHT].model = "never loads";
            for (int i = 0; i <= LATE; ++i)
            {
                sim.components["all"].push_back({ NAMES[i] });
                sim.models[NAMES[i]] = { Square(i) };
                if (i != LATE) sim.textures[i] = { cases[i].first };
            }
        });
    PutOn();
    ASSERT_TRUE(RunUntil([&] { return left->model != nullptr; }));
    for (int i = 0; i < LATE; ++i)
    {
        const auto material = GetMesh(left->model->kids.at(i))->GetMaterial();
        EXPECT_EQ(material ? material->textures[0]->format : TEXTURE_UNKNOWN, cases[i].second) << i;
    }
    Simulate([](Simulation& sim) { sim.textures[LATE] = { { GREEN_PIXEL, 1, 1, 0 } }; });
    EXPECT_TRUE(RunUntil([&] { return GetMesh(left->model->kids.at(LATE))->GetMaterial() != nullptr; }));
    // Nothing is registered under this model's name, and the left model must not wait for it.
    EXPECT_FALSE(right->model);
}

VR_TEST(Devices, WhatIsAttachedFollowsFarFromWhereItWasMade)
{
    PutOn();
    const auto card = CreateCard(world, RED, { 0, 0.3f, 0 }, 0.1f),
               kid = CreateCard(world, GREEN, { 0.3f, 0, 0 }, 0.1f);
    const auto visor = CreateCard(world, BLUE, { 0, -0.5f, 1 }, 0.1f);
    kid->SetParent(card);
    SetLuaGlobal("card", card);
    SetLuaGlobal("visor", visor);
    // Attaching keeps the offset of that moment: the card stays 0.3 above the left controller, and
    // its kid goes with it.
    ASSERT_TRUE(Script("assert(card:Attach(left) and visor:Attach(hmd))"));
    Place(HEAD, At(2000, 0, 0));
    Place(LEFT, At(2000, 0, -1));
    EXPECT_TRUE(SeesAt(0, { 2000, 0.3f, -1 }, RED) && SeesAt(1, { 2000.3f, 0, -1 }, GREEN));
    EXPECT_TRUE(SeesAt(0, { 2000, -0.5f, -1 }, BLUE));
    EXPECT_TRUE(card->Attach(left)); // keeps its offset

    // Without the main thread.
    Place(LEFT, At(1999.5f, 0, -1));
    // There is no Settle here, so the cards can only have moved if the renderer applied the new
    // pose itself.
    AwaitFrames(2);
    const iVec2 above = Project(0, { 1999.5f, 0.3f, -1 }), beside = Project(0, { 1999.8f, 0, -1 });
    EXPECT_TRUE(IsNear(LookAt(0).At(above.x, above.y), RED) && IsNear(LookAt(0).At(beside.x, beside.y), GREEN));

    Settle();
    // The Settle before lets the main thread catch up with the controller first. After Detach the
    // card rests where it last was, 0.3 above (1999.5, 0, 1), though the controller goes back to
    // the origin.
    card->Detach();
    Settle();
    Place(LEFT, At(0, 0, 0));
    Settle();
    EXPECT_FALSE(card->GetTrackedDevice());
    EXPECT_EQ(card->GetPosition(), Vec3(1999.5f, 0.3f, 1));
    EXPECT_TRUE(SeesAt(0, { 1999.5f, 0.3f, -1 }, RED));
}
