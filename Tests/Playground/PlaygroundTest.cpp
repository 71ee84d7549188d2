// Plays Samples/Playground with the real keyboard and mouse. The test turns the game's loop itself and only looks into
// the level between two steps, so a slow machine makes it take longer and changes nothing else.

#include "Entities/Cameras/Camera.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "GUI/Widget.h"
#include "GUI/Window.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Math/Math.h"
#include "Tests/Input.h"
#include "Tests/Support/Picture.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>

using namespace Corvane;
using testing::AssertionResult;

namespace
{

constexpr uint64_t PATIENCE = 200000; // milliseconds
constexpr float DEGREES_PER_PIXEL = 0.2f;

const Vec3 DOORSTEP(4, 0, -1), ROOM(4, 0, 2.6f), STACK(7.2f, 0, -3.2f), POND(-14, -0.25f, -3);
constexpr float FENCE_RADIUS = 31;

float GetGroundDistance(const Vec3& a, const Vec3& b)
{
    return std::hypot(a.x - b.x, a.z - b.z);
}

bool IsDoorPaint(const Vec3& color)
{
    return color.y > color.x * 1.2f && color.z > color.x * 1.2f && color.y > color.z * 0.9f;
}

bool IsFlame(const Vec3& color)
{
    return color.x > 0.95f && color.y > 0.5f && color.z < 0.45f;
}

class Playground : public testing::Test
{
protected:
    void SetUp() override { Open(); }

    void TearDown() override
    {
        Drop();
        EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
    }

    void Open()
    {
        ASSERT_TRUE(RunLua(R"(
            package.path = os.getenv("PROJECT_FOLDER") .. "/Samples/Playground/?.lua;" .. package.path
            game = require("Game").Open("Playground")
            level = game.level)"));
        window = Read<std::shared_ptr<Window>>("game.window");
        camera = Read<std::shared_ptr<Camera>>("game.camera");
        player = Find("player"), door = Find("door"), robot = Find("robot");
        ASSERT_TRUE(window && camera && player && door && robot);
        window->Activate();
        running = true;
    }

    void Drop()
    {
        player = door = robot = camera = nullptr;
        window = nullptr;
        ResetLua();
    }

    template<class T>
    static T Read(const std::string& expression)
    {
        EXPECT_TRUE(RunLua("value = " + expression));
        return GetLuaGlobal<T>("value");
    }

    static std::shared_ptr<Entity> Find(const std::string& name)
    {
        return Read<std::shared_ptr<Entity>>("level." + name);
    }

    void Step() { running = Read<bool>("game:Step()"); }

    AssertionResult Until(const std::function<bool()>& condition)
    {
        for (const uint64_t end = Millisecs() + PATIENCE; !condition(); Step())
            if (!running || Millisecs() > end)
            {
                Input::Screenshot("playground-failure");
                return testing::AssertionFailure() << "The player is at " << player->GetPosition().ToString().ToUtf8();
            }
        return testing::AssertionSuccess();
    }

    AssertionResult Shows(const std::function<bool()>& condition)
    {
        const auto framebuffer = window->GetFramebuffer();
        framebuffer->Capture();
        return Until(
            [&]
            {
                if (framebuffer->captures.empty()) return false;
                picture = Picture(framebuffer->GetCaptures().back());
                if (condition()) return true;
                framebuffer->Capture();
                return false;
            });
    }

    /// The mean colour around a point of the world.
    Vec3 GetColorAt(const Vec3& point, int radius = 6) const
    {
        const Vec3 pixel = camera->Project(point, window->GetFramebuffer());
        return picture.Average(Round(pixel.x) - radius, Round(pixel.y) - radius, 2 * radius, 2 * radius);
    }

    void Click(const std::string& widget)
    {
        const iVec2 at = Read<std::shared_ptr<Widget>>("game.hud." + widget)->GetPosition(true);
        const Input::Rect area = Input::GetArea(window->GetHandle());
        Input::Click(area.x + at.x + 8, area.y + at.y + 8);
    }

    AssertionResult Press(int key, const std::string& news)
    {
        Input::Key(key);
        return Until([&] { return Read<bool>("game.hud.news == '" + news + "'"); });
    }

    /// By dragging, as far as the window allows at a time.
    AssertionResult Face(const Vec3& target)
    {
        const Input::Rect area = Input::GetArea(window->GetHandle());
        const int x = area.x + area.width / 2, y = area.y + area.height / 2;
        const Vec3 way = target - player->GetPosition();
        const float heading = std::atan2(way.x, way.z) * 180 / std::numbers::pi_v<float>;
        const auto turn = [&] { return DeltaAngle(Read<float>("game.player.yaw"), heading); };
        while (std::abs(turn()) > 1)
        {
            const float before = turn();
            const int pixels = std::clamp<int>(Round(before / DEGREES_PER_PIXEL), -400, 400);
            Input::Drag(x, y, x + pixels, y);
            const float after = before - static_cast<float>(pixels) * DEGREES_PER_PIXEL;
            if (auto turned = Until([&] { return std::abs(turn() - after) < 0.1f; }); !turned) return turned;
        }
        return testing::AssertionSuccess();
    }

    /// Holds the key for walking until the condition holds, then waits to stand still.
    AssertionResult WalkTowards(const Vec3& target, const std::function<bool()>& condition)
    {
        if (auto faced = Face(target); !faced) return faced;
        const AssertionResult walked = Holding({ KEY_W }, condition);
        return walked ? Until([&] { return player->GetVelocity().Length() < 0.2f; }) : walked;
    }

    AssertionResult WalkTo(const Vec3& target)
    {
        const Vec3 way = target - player->GetPosition();
        const float braking = 0.4f * way.Length();
        return WalkTowards(target, [&] { return (target - player->GetPosition()).Dot(way) < braking; });
    }

    /// Saves a long walk.
    AssertionResult Arrive(float x, float z, const Vec3& facing)
    {
        player->SetPosition(
            x,
            Read<float>("require('Level.Land').GetHeight(" + std::to_string(x) + ", " + std::to_string(z) + ")") + 0.1f,
            z);
        player->Sync();
        return Face(facing);
    }

    AssertionResult Holding(std::initializer_list<int> keys, const std::function<bool()>& condition)
    {
        for (const int key : keys) Input::KeyDown(key);
        const AssertionResult result = Until(condition);
        for (const int key : keys) Input::KeyUp(key);
        return result;
    }

    /// Presses the key, and steps until the game has had its chance to act.
    AssertionResult Tap(int key)
    {
        const AssertionResult arrived = Holding({ key }, [&] { return window->KeyDown(KeyCode(key)); });
        Step();
        return arrived;
    }

    static std::vector<Vec3> GetCratePlaces()
    {
        std::vector<Vec3> places;
        for (const auto& crate : Read<std::vector<std::shared_ptr<Entity>>>("level.crates"))
            places.push_back(crate->GetPosition());
        return places;
    }

    float GetDoorAngle() const { return std::abs(DeltaAngle(0.f, door->GetRotation().y)); }

    void LookAround();
    void TrySwitches();
    void EnterHut();
    void KnockCratesOver();
    void RunAndJump();
    void ThrowAtWalls();
    void VisitPond();

    PrintLog log;
    std::shared_ptr<Window> window;
    std::shared_ptr<Camera> camera;
    std::shared_ptr<Entity> player, door, robot;
    Picture picture;
    bool running = true;
};

void Playground::LookAround()
{
    ASSERT_TRUE(Shows([&] { return IsDoorPaint(GetColorAt(door->GetPosition())); }));
    EXPECT_TRUE(Shows([&] { return IsFlame(GetColorAt(Vec3(-2, 0.6f, -3.5f), 3)); }));
    picture.Save("playground");
    const Vec3 sky = picture.Average(860, 0, 40, 20), meadow = GetColorAt(Vec3(-1.3f, 0, -6));
    EXPECT_GT(sky.z, sky.x);
    EXPECT_GT(meadow.y, meadow.z * 1.3f);
    EXPECT_TRUE(Until([] { return Read<bool>("game.hud.rate.text:find('^%d+ frames') ~= nil"); }));
}

void Playground::TrySwitches()
{
    const auto shade = [&] { return GetColorAt(Vec3(3.4f, 4.3f, 0.5f), 2).x; }; // the gable, under its roof
    const float dark = shade();
    Click("shadows");
    ASSERT_TRUE(Shows([&] { return shade() > dark + 0.15f; }));
    Click("shadows");
    ASSERT_TRUE(Shows([&] { return shade() < dark + 0.05f; }));

    for (const int samples : { 4, 1 })
    {
        Click("multisampling");
        ASSERT_TRUE(Until([&] { return camera->GetMsaa() == samples; }));
    }
}

void Playground::EnterHut()
{
    ASSERT_TRUE(WalkTo(Vec3(3.6f, 0, -4)));
    ASSERT_TRUE(WalkTo(DOORSTEP));
    ASSERT_TRUE(Face(ROOM));
    const Vec3 doorway = door->GetPosition() + Vec3(0.2f, 0.3f, 0);
    ASSERT_TRUE(Shows([&] { return IsDoorPaint(GetColorAt(doorway, 20)); }));
    EXPECT_LT(GetDoorAngle(), 3);

    Input::Key(KEY_E);
    ASSERT_TRUE(Until([&] { return GetDoorAngle() > 90; }));
    EXPECT_GT(door->GetPosition().z, doorway.z + 0.3f) << "It opens inwards.";
    ASSERT_TRUE(Shows([&] { return !IsDoorPaint(GetColorAt(doorway, 20)); }));
    picture.Save("playground-door");

    ASSERT_TRUE(WalkTo(ROOM));
    EXPECT_NEAR(player->GetPosition().y, 0.12f, 0.05f) << "On the floor boards.";
    ASSERT_TRUE(Until([&] { return robot->GetDistance(player) < 4.5f; }));
    EXPECT_GT(robot->GetPosition().z, -2) << "It has come along.";
    ASSERT_TRUE(WalkTo(DOORSTEP - Vec3(0, 0, 1)));
}

void Playground::KnockCratesOver()
{
    const auto lies = [](const Vec3& place) { return place.y < 0.6f; };
    const auto countlying = [&] { return std::ranges::count_if(GetCratePlaces(), lies); };
    ASSERT_TRUE(WalkTo(Vec3(4.2f, 0, -6)));
    ASSERT_TRUE(WalkTo(STACK - Vec3(0, 0, 2.8f)));
    ASSERT_EQ(countlying(), 3) << "The stack stands by itself.";
    ASSERT_TRUE(WalkTowards(STACK, [&] { return countlying() > 3; }));
}

void Playground::RunAndJump()
{
    ASSERT_TRUE(Face(player->GetPosition() + Vec3(1, 0, 0)));
    ASSERT_TRUE(Holding({ KEY_D }, [&] { return player->GetVelocity().z < -3; }));
    ASSERT_TRUE(Holding({ KEY_SHIFT, KEY_W }, [&] { return player->GetVelocity().x > 5.5f; }));
    ASSERT_TRUE(Until([&] { return !player->GetAirborne() && player->GetVelocity().Length() < 0.2f; }));
    const float ground = player->GetPosition().y;
    ASSERT_TRUE(Holding({ KEY_SPACE }, [&] { return player->GetPosition().y > ground + 0.8f; }));
    ASSERT_TRUE(Until([&] { return player->GetPosition().y < ground + 0.1f; }));
}

void Playground::ThrowAtWalls()
{
    const auto ball = Find("ball");
    ASSERT_TRUE(Arrive(4, 6.05f, ROOM));
    ASSERT_TRUE(Tap(KEY_F));
    EXPECT_GT(ball->GetDistance(player), 5) << "It would have gone through the hut's back wall.";

    ASSERT_TRUE(Arrive(-FENCE_RADIUS + 3, -8, Vec3(-60, 0, -8)));
    ASSERT_TRUE(Tap(KEY_F));
    ASSERT_TRUE(Until([&] { return ball->GetVelocity().x < -10; }));
    ASSERT_TRUE(Until([&] { return ball->GetVelocity().x > 0; }));
    EXPECT_LT(GetGroundDistance(ball->GetPosition(), Vec3()), FENCE_RADIUS);
}

void Playground::VisitPond()
{
    const auto ball = Find("ball");
    ball->SetPosition(POND + Vec3(0, 0.5f, 0));
    ball->SetVelocity(0, -2, 0);
    ball->Sync();

    float lowest = 0;
    const auto comes = [&]
    {
        lowest = std::min(lowest, robot->GetPosition().y);
        return robot->GetDistance(player) < 4;
    };
    ASSERT_TRUE(Arrive(-23, -3, POND));
    ASSERT_TRUE(Until(comes));
    EXPECT_GT(lowest, POND.y) << "It goes around the water.";
    EXPECT_NEAR(ball->GetPosition().y, POND.y, 0.15f) << "It swims.";
}

}

TEST_F(Playground, CanBePlayed)
{
    ASSERT_NO_FATAL_FAILURE(LookAround());
    ASSERT_NO_FATAL_FAILURE(TrySwitches());

    const Vec3 start = player->GetPosition(), post = robot->GetPosition();
    const std::vector<Vec3> stacked = GetCratePlaces();
    const float yaw = camera->GetRotation().y;
    ASSERT_TRUE(Press(KEY_F5, "Saved"));

    ASSERT_NO_FATAL_FAILURE(EnterHut());
    ASSERT_NO_FATAL_FAILURE(KnockCratesOver());

    ASSERT_TRUE(Press(KEY_F9, "Loaded"));
    ASSERT_TRUE(Until([&] { return std::abs(DeltaAngle(camera->GetRotation().y, yaw)) < 0.1f; }));
    ASSERT_TRUE(Shows([&] { return IsDoorPaint(GetColorAt(door->GetPosition())); }));
    ASSERT_TRUE(Until([] { return Read<bool>("game.hud.banner:GetHidden()"); })); // all has had time to fall
    picture.Save("playground-loaded");
    EXPECT_LT(player->GetDistance(start), 0.1f);
    const std::vector<Vec3> restored = GetCratePlaces();
    for (size_t i = 0; i < stacked.size(); i++) EXPECT_LT(restored[i].DistanceToPoint(stacked[i]), 0.1f) << i;
    EXPECT_LT(GetGroundDistance(robot->GetPosition(), post), 0.3f);
    EXPECT_LT(GetDoorAngle(), 3);

    Input::Close(window->GetHandle());
    EXPECT_TRUE(Until([&] { return !running; }));
}

TEST_F(Playground, KeepsAllInItsPlace)
{
    ASSERT_NO_FATAL_FAILURE(RunAndJump());
    ASSERT_NO_FATAL_FAILURE(VisitPond());
    ASSERT_NO_FATAL_FAILURE(ThrowAtWalls());
}

TEST_F(Playground, ASavedGameOutlastsTheRun)
{
    ASSERT_TRUE(WalkTo(Vec3(0, 0, -7)));
    const Vec3 place = player->GetPosition();
    const int entities = Read<int>("#game.world:GetEntities()");
    ASSERT_TRUE(Press(KEY_F5, "Saved"));
    Input::Key(KEY_ESCAPE);
    ASSERT_TRUE(Until([&] { return !running; }));

    Drop();
    ASSERT_NO_FATAL_FAILURE(Open());
    Step();
    ASSERT_GT(player->GetDistance(place), 2);
    ASSERT_TRUE(Press(KEY_F9, "Loaded"));
    EXPECT_LT(player->GetDistance(place), 0.2f);
    EXPECT_EQ(Read<int>("#game.world:GetEntities()"), entities);

    std::filesystem::resize_file(Read<std::string>("GetPath(PATH_PROGRAMDATA) .. '/Corvane/playground.corvane'"), 9000);
    EXPECT_TRUE(Press(KEY_F9, "The level could not be loaded"));
}
