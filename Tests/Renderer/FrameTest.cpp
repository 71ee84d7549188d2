/*
 * Checks whole frames: what cameras, lights and moving things look like, and above all that no
 * intermediate frame is wrong while the culling lists lag behind the scene. Most of the tests wait
 * for a settled picture, change the scene, collect frames with Watch until a signal appears, and
 * then examine them all. AddMaze slows culling to widen the gap between a change and its list, and
 * has to be released again through Post. Later tests look at callbacks, hooks, statistics and the
 * traffic between the main and the rendering thread.
 */
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Models/Animation/Skeleton.h"
#include "Rendering/Culling/CullingNode.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/Statistics.h"
#include "Tests/Renderer/Props.h"
#include "World/OctreeNode.h"

#include <gmock/gmock.h>

using namespace Corvane;
using namespace Colors;
using Render::OpenGLRenderer;

namespace
{

using Frames = Stage;

/// The kinds of pass that a world's hooks were told of.
struct PassLog : Object
{
    // Expects the renderer as info and this log as extra; neither cast is checked. One digit is
    // appended per call, so the string preserves the order of passes.
    static void Note(std::shared_ptr<Object> info, std::shared_ptr<Object> extra)
    {
        auto& log = static_cast<PassLog&>(*extra);
        std::lock_guard guard(log.mutex);
        log.kinds += std::to_string(static_cast<OpenGLRenderer&>(*info).passkind);
    }

    bool Contains(const std::string& text)
    {
        std::lock_guard guard(mutex);
        return kinds.find(text) != std::string::npos;
    }

    // Guards kinds, which the hooks extend while the test searches it.
    std::mutex mutex;
    std::string kinds;
};

/// It lies everywhere, and takes long to be culled.
struct Maze : Render::RenderNode
{
    struct Slow : Culling::CullingNode
    {
        // Finds nothing and merely delays, so the renderer goes on drawing an older list while the
        // scene already changes.
        void Collect(Culling::View&, bool) override { Sleep(30); }
    };
    Maze() : RenderNode(std::make_shared<Slow>()) {}
};

// Everything is posted to the renderer in order. Whoever calls this also posts Release, since the
// maze is no entity of the world.
std::shared_ptr<Maze> AddMaze(const World& world)
{
    const auto maze = std::make_shared<Maze>();
    Post(maze, &Maze::SetWorld, world.renderworld);
    // Fills both boxes, and with bounds this large none of the camera positions in these tests
    // falls outside.
    for (const int box : { 0, 1 }) Post(maze, &Maze::SetBounds, Aabb(Vec3(-1000), Vec3(1000)), box);
    Post(maze, &Maze::SetRenderableCount, 1);
    Post(maze, &Maze::SetCell, world.octree->twin);
    return maze;
}

/// A virtual screen that ends with this process.
void OpenScreen(int depth)
{
    const std::string options = "0 640x480x" + std::to_string(depth);
    FILE* const server =
        popen(("exec Xvfb -displayfd 1 -terminate -nolisten tcp -screen " + options + " 2>/dev/null").c_str(), "r");
    int number = -1;
    ASSERT_EQ(std::fscanf(server, "%d", &number), 1);
    // Has to happen before the first window is made, which looks up the display.
    setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
}

/// In a process of its own, for the renderer starts once.
[[noreturn]] void ReportStart(int depth)
{
    // Depth 0 means no display at all and 24 the one already present; other depths get a screen of
    // their own.
    const bool display = depth > 0;
    if (!display) unsetenv("DISPLAY");
    if (display && depth != 24) OpenScreen(depth);
    PrintLog log;
    const auto world = CreateWorld();
    // Without a display no window can exist, so the world is drawn into a texture.
    const auto target = display ? CreateFramebuffer(CreateWindow(u"Start", 0, 0, 64, 64)) : CreateTextureBuffer(8, 8);
    std::optional<Event> start;
    // The counter begins to move once the event has arrived and then allows four more rounds, in
    // which a second event would be noticed.
    for (int later = 0; later < 5; later += start.has_value())
    {
        world->Update();
        world->Render(target);
        while (PeekEvent())
        {
            const Event event = WaitEvent();
            // The exchange stores the new event and returns the earlier one, so the word is
            // printed from the second event on and breaks the expected text.
            if (event.id == EVENT_STARTRENDERER && std::exchange(start, event)) std::cerr << "twice ";
        }
    }
    std::cerr << "data " << start->data;
    if (const auto caps = std::dynamic_pointer_cast<Render::GraphicsCaps>(start->extra))
        std::cerr << ", OpenGL " << caps->version.x << (WString(caps->renderer) == start->text ? ", named" : "");
    // The expected text is anchored at its end, so an unforeseen error makes the test fail.
    for (const std::string& line : log.GetErrors()) std::cerr << ", " << line;
    EndProcess(0);
}

}

TEST(StartDeathTest, TellsOnceHowItWent)
{
    // This style starts the test program anew for the child instead of continuing a fork, which
    // would inherit locks but not the threads that hold them.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    std::vector<int> depths{ 24, 30 };
    if (!std::getenv("MESA_LOADER_DRIVER_OVERRIDE")) depths.push_back(16); // zink has no depth buffer to go with it
    for (const int depth : depths)
        EXPECT_EXIT(ReportStart(depth), testing::ExitedWithCode(0), "^data 1, OpenGL 4, named$") << depth;
    // A failed start is told by data 0 and exactly one error, and the process still ends normally.
    EXPECT_EXIT(ReportStart(0), testing::ExitedWithCode(0),
                "^data 0, Error: Failed to start the renderer: there is no display$");
}

TEST_F(Frames, ALitBoxCastsItsShadowOnTheFloor)
{
    const auto floor = CreateBox(world, 12, 0.2f, 12), box = CreateBox(world);
    floor->SetPosition(0, -0.1f, 0);
    // The floor's top is at height 0, so the unit box stands on it.
    box->SetPosition(0, 0.5f, 0);
    box->SetColor(1, 0.1f, 0.1f);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(40, 75, 0); // from the left
    world->SetAmbientLight(Vec3(0.05f));
    camera->SetClearColor(0.4f, 0.6f, 0.9f);
    camera->SetPosition(0, 2, -2.5f);
    camera->SetRotation(25, 0, 0);

    // Projects a point of the world to the pixel that shows it. It reads the member picture, so it
    // speaks about the latest capture.
    const auto brightness = [&](const Vec3& point)
    {
        const Vec3 pixel = camera->Project(point, framebuffer);
        return picture.Brightness(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
    };
    EXPECT_TRUE(Shows(
        [&](const Picture&) {
            // With the sun on the left, the floor left of the box is lit and the floor to the
            // right lies in its shadow.
            return brightness({ -1, 0, 0 }) > 0.7f && brightness({ 1, 0, 0 }) < 0.35f;
        }));
    // The background is the clear colour unaltered by light.
    EXPECT_TRUE(IsNear(picture.At(160, 2), Vec3(0.4f, 0.6f, 0.9f)));
    EXPECT_GT(brightness({ 0, 1, 0 }), brightness({ 0, 0.5f, -0.5f }));
    picture.Save("lit-box");
}

TEST_F(Frames, CamerasDrawInTheirOrderAndOnlyInTheirViewports)
{
    const auto second = CreateCamera(world);
    camera->SetClearColor(1, 0, 0);
    second->SetClearColor(0, 1, 0);
    second->SetViewport(0, 0, 100, 50);
    // The viewport ends at column 99 and row 49; the next column and the next row must still
    // belong to the first camera.
    ASSERT_TRUE(ShowsColor(99, 49, GREEN));
    EXPECT_TRUE(IsNear(picture.At(100, 49), RED) && IsNear(picture.At(99, 50), RED));

    // A lower order draws earlier, so the full-size red camera now covers the small one.
    second->SetOrder(-1);
    ASSERT_TRUE(ShowsColor(50, 25, RED));

    camera->SetHidden(true);
    ASSERT_TRUE(ShowsColor(50, 25, GREEN));
    // Outside the small viewport no camera clears any more, and black rather than the old red has
    // to appear.
    EXPECT_TRUE(IsNear(picture.Center(), BLACK));

    // A negative width, and numbers whose sum overflows an int, must draw nothing. The viewport
    // that follows each of them hangs over the corner, from -50 to 50, and proves that drawing
    // recovers.
    for (const iVec4& unsound : { iVec4(0, 0, -5, 20), iVec4(INT_MAX, INT_MAX, INT_MAX, INT_MAX) })
    {
        second->SetViewport(unsound);
        ASSERT_TRUE(ShowsColor(2, 2, BLACK));
        second->SetViewport(-50, -50, 100, 100);
        ASSERT_TRUE(ShowsColor(2, 2, GREEN));
    }
}

TEST_F(Frames, ACameraThatIsNotRealTimeDrawsOnceAndMissesNothing)
{
    const auto target = CreateTextureBuffer(32, 32);
    const auto spy = CreateCamera(world);
    spy->SetRenderTarget(target);
    spy->SetRealtime(false);
    spy->SetPosition(100, 0, 0);
    const auto monitor = CreateCard(world, WHITE, { 0, 0, 3 }), lamp = CreateCard(world, RED, { 2, 0, 3 });
    // The monitor in front of the main camera shows what the spy, a hundred units away, has drawn.
    monitor->lods[0]->meshes[0]->materials[0]->SetTexture(target->GetColorAttachment(0));
    ASSERT_TRUE(ShowsColor(240, 120, RED));

    auto subject = CreateCard(world, GREEN, { 100, 0, 1 }); // no list knows of it yet
    // A single request has to wait for a list that includes the new card instead of drawing with
    // one made before it.
    spy->Render();
    ASSERT_TRUE(ShowsColor(160, 120, GREEN));

    subject->SetMaterial(CreateUnlitMaterial(BLUE));
    lamp->SetHidden(true);
    // The lamp's disappearance proves that newer frames are shown. The monitor must stay green
    // meanwhile, as nobody has asked the spy to draw the blue.
    ASSERT_TRUE(ShowsColor(240, 120, BLACK));
    EXPECT_TRUE(IsNear(picture.Center(), GREEN));
    spy->Render();
    EXPECT_TRUE(ShowsColor(160, 120, BLUE));
}

TEST_F(Frames, ACutShowsNoPictureWithHoles)
{
    auto first = CreateCard(world, RED, { 0, 0, 3 }), second = CreateCard(world, GREEN, { 100, 0, 3 });
    const auto other = CreateCamera(world);
    other->SetHidden(true);
    // True if the last frame shows the wanted colour and no frame on the way was black in the
    // centre, which would mean a view drawn before its objects were known.
    const auto cutsto = [&](const Vec3& color)
    {
        const std::vector<Picture> frames = Watch([&](const Picture& last) { return last.Center() == color; });
        return !frames.empty() && frames.back().Center() == color &&
               std::ranges::count(frames, BLACK, &Picture::Center) == 0;
    };
    const auto rest = [&]
    {
        const auto countlists = [&]
        {
            uint64_t count = 0;
            OnRenderingThread(*this, [&] { count = Render::RenderingThreadManager::Get().CountListRequests(); });
            return count;
        };
        // Waits until the renderer has counted 15 more list requests, so the lists in use belong
        // to the settled view. Captures made meanwhile are fetched and dropped.
        for (const uint64_t end = countlists() + 15; countlists() < end;) framebuffer->GetCaptures();
    };

    ASSERT_TRUE(ShowsColor(160, 120, RED));
    rest();
    camera->SetPosition(100, 0, 0);
    EXPECT_TRUE(cutsto(GREEN));

    rest();
    camera->SetHidden(true);
    other->SetHidden(false);
    EXPECT_TRUE(cutsto(RED));

    // This time without a rest, so the cut comes while lists from the previous one may still be
    // under way.
    other->SetHidden(true); // at once
    camera->SetHidden(false);
    EXPECT_TRUE(cutsto(GREEN));

    {
        // What is close before the new picture was in the old one, but not what lies behind that.
        const auto ahead = CreateCard(world, YELLOW, { 50, 0, 60 }, 30);
        const auto behind = CreateCard(world, BLUE, { 50, 0, -60 }, 30);
        for (const bool reversed : { false, true, false, true })
        {
            rest();
            // The camera jumps 22 units through the middle and turns about. The two cards are 71
            // units from their respective viewpoints, so each view needs a different one.
            camera->SetPosition(50, 0, reversed ? 11 : -11);
            camera->SetRotation(0, reversed ? 180 : 0, 0);
            EXPECT_TRUE(cutsto(reversed ? BLUE : YELLOW));
        }
        // The cuts below expect the camera to look forward again.
        camera->SetRotation(0, 0, 0);
    }

    // The same cuts once more with slow culling, which leaves more frames to be drawn before the
    // right list arrives.
    const auto maze = AddMaze(*world);
    for (const bool away : { false, true, false, true })
    {
        camera->SetPosition(away ? 100 : 0, 0, 0);
        EXPECT_TRUE(cutsto(away ? GREEN : RED));
    }
    Post(maze, &Maze::Release);

    rest();
    first = second = nullptr; // the next level comes in the place of this one
    const auto next = CreateCard(world, BLUE, { 100, 0, 3 });
    camera->SetClearColor(1, 1, 1);
    const std::vector<Picture> frames = Watch([&](const Picture& last) { return last.Center() == BLUE; });
    // The old card before the new background: half of the change. Both halves have to appear in
    // the same frame.
    const auto ismixed = [](const Picture& shown) { return shown.Center() == GREEN && shown.At(2, 2) == WHITE; };
    EXPECT_EQ(std::ranges::count_if(frames, ismixed), 0);
}

TEST_F(Frames, AFigureIsInItsAnimationWhenItIsFirstSeen)
{
    KeyFrame aside;
    aside.position.x = 2;
    // Every key holds the figure two units aside, at column 240 instead of 160. Red in the centre
    // would thus be the bind pose.
    const auto waiting = CreateSequence(u"waiting", 1, std::vector(60, aside));
    // Just the final key lies aside, so this sequence must have run to its end to show the figure
    // there.
    std::vector<KeyFrame> way(24);
    way.back() = aside;
    const auto leaving = CreateSequence(u"leaving", 1, way);
    const uint64_t blendtime = 250;
    for (const auto& [hidden, mode] : { std::pair(false, ANIMATION_LOOP), std::pair(true, ANIMATION_LOOP),
                                        std::pair(false, ANIMATION_LOOP), std::pair(true, ANIMATION_ONCE) })
    {
        // Waits until the figure of the round before has gone, as it stood in the same place.
        ASSERT_TRUE(ShowsColor(240, 120, BLACK));
        const auto figure = CreateCard(world, RED, { 0, 0, 3 });
        const auto skeleton = CreateSkeleton(world);
        CreateBone(skeleton, nullptr, 0)->AddAnimation(mode == ANIMATION_LOOP ? waiting : leaving);
        skeleton->SetBindPose();
        figure->SetSkeleton(skeleton);
        const auto mesh = figure->lods[0]->meshes[0];
        // All weight goes to the first bone of a vertex, so the card moves with it as a whole.
        for (Vertex& vertex : mesh->vertices.Edit()) vertex.boneweights = { 1, 0, 0, 0 };
        mesh->SetSkinned(true);
        mesh->MarkModified();
        figure->SetHidden(hidden);
        figure->Animate(0, 1, hidden ? blendtime : 0, mode);
        const uint64_t start = world->GetTime();
        // A hidden figure gets twice the blend time before it is shown. Animation has to advance
        // while it is unseen, or it would appear halfway through the blend.
        const auto isover = [&] { return !hidden || world->GetTime() > start + 2 * blendtime; };
        ASSERT_TRUE(RunUntil(isover));

        figure->SetHidden(false);
        const std::vector<Picture> frames = Watch([](const Picture& last) { return last.At(240, 120) == RED; });
        // The centre must be black in every frame, the first one included.
        EXPECT_EQ(std::ranges::count(frames, BLACK, &Picture::Center), std::ssize(frames)) << hidden << mode;
    }
}

/// The list that is drawn meanwhile still names it.
TEST_F(Frames, WhatIsHiddenAndPutElsewhereNeverShowsThere)
{
    const auto chest = CreatePivot(world);
    chest->SetHidden(true);
    const auto hide = [](Entity& entity, bool hidden) { entity.SetHidden(hidden); };
    // Without any layer no camera draws it.
    const auto leave = [](Entity& entity, bool hidden) { entity.SetRenderLayers(hidden ? 0 : 1); };
    // From layers 3 to 2: the bit that makes it visible goes, but the mask doesn't become empty as
    // in the case before.
    const auto change = [](Entity& entity, bool hidden) { entity.SetRenderLayers(hidden ? 2 : 3); };
    const auto putaway = [&](Entity& entity, bool hidden) { entity.SetParent(hidden ? chest : nullptr); };
    // Five ways to vanish, each on its own row. Rows turn into heights by (120 - row) / 40, so row
    // 40 is y = 2 and row 200 is y = -2.
    struct
    {
        int row; // of pixels
        std::function<void(Entity& entity, bool hidden)> hide;
        std::shared_ptr<Entity> entity{};
    } cases[] = { { 40, hide, CreatePivot(world) }, { 80, hide }, { 120, leave }, { 160, putaway }, { 200, change } };
    const auto rider = CreateCard(world, GREEN, { 0, 2, 3 });
    // The first case hides a pivot that has no picture itself; its child has to vanish with it.
    rider->SetParent(cases[0].entity);
    for (auto& [row, hide, entity] : cases)
    {
        if (!entity) entity = CreateCard(world, GREEN, { 0, (120 - row) / 40.0f, 3 });
        hide(*entity, false);
    }

    const auto shows = [&](int x, const Vec3& color)
    {
        // The returned test outlives this call, so column and colour are captured by value; the
        // cases outlive both.
        return [&cases, x, color](const Picture& shown)
        { return std::ranges::all_of(cases, [&](const auto& each) { return shown.At(x, each.row) == color; }); };
    };
    const auto maze = AddMaze(*world);
    for (const bool dropped : { false, true })
    {
        ASSERT_TRUE(Shows(shows(160, GREEN)));
        for (auto& [row, hide, entity] : cases)
        {
            // Hiding comes before moving, so no moment exists in which the thing is visible at
            // column 240. An old list combined with the new position would show it there.
            hide(*entity, true);
            entity->Move(2, 0, 0);
            // In the second round the last reference held here goes too, while the old list may
            // still name the entity.
            if (dropped) entity.reset();
        }
        const std::vector<Picture> frames = Watch(shows(160, BLACK));
        for (const auto& [row, hide, entity] : cases)
            EXPECT_EQ(std::ranges::count_if(frames, [&](const Picture& shown) { return shown.At(240, row) != BLACK; }),
                      0)
                << dropped << ", " << row;
        if (dropped) break;

        // Proves that the new place would have been visible, so its emptiness before wasn't for
        // want of drawing. Then everything goes back for the second round.
        for (const auto& [row, hide, entity] : cases) hide(*entity, false);
        EXPECT_TRUE(Shows(shows(240, GREEN)));
        for (const auto& [row, hide, entity] : cases) entity->Move(-2, 0, 0);
    }
    Post(maze, &Maze::Release);
}

/// A flat game's hero. The list that is drawn meanwhile would have his back culled.
TEST_F(Frames, WhatTurnsRoundByAMirroringScaleNeverVanishes)
{
    const auto hero = CreateSprite(world, 1, 1);
    // Shifts the unit sprite by half its size, so it stays centred on its position and covers the
    // same pixels when mirrored.
    hero->SetHandle(-0.5f, -0.5f);
    hero->SetPosition(0, 0, 3);
    hero->SetMaterial(CreateUnlitMaterial(GREEN));
    const auto lamp = CreateCard(world, RED, { 2, 0, 3 });
    const auto maze = AddMaze(*world);
    for (const float side : { -1, 1, -1 })
    {
        ASSERT_TRUE(ShowsColor(160, 120, GREEN));
        hero->SetScale(side, 1, 1);
        // Mirroring leaves the picture unchanged, so the lamp is switched in the same step to mark
        // the frame in which the change has arrived.
        lamp->SetHidden(!lamp->GetHidden());
        const Vec3 signal = lamp->GetHidden() ? BLACK : RED;
        const std::vector<Picture> frames = Watch([&](const Picture& last) { return last.At(240, 120) == signal; });
        EXPECT_EQ(std::ranges::count(frames, GREEN, &Picture::Center), std::ssize(frames)) << side;
    }
    Post(maze, &Maze::Release);
}

/// A torch in a flat game. No frame may light the room from one place, with the shadows of another.
TEST_F(Frames, ALampThatAMirroringScaleTurnsRoundTakesItsShadowsAlong)
{
    const auto wall = CreateBox(world, 12, 12, 0.1f), post = CreateBox(world, 0.5f), hero = CreateBox(world, 0.01f);
    wall->SetPosition(0, 0, 3);
    post->SetPosition(0, 0, 2.5f);
    const auto torch = CreatePointLight(world);
    torch->SetParent(hero);
    // Set after the parent, so it counts from the hero: scaling the hero by -1 carries the torch
    // from x = 1 to x = -1.
    torch->SetPosition(1, 0, 1.5f);
    world->SetAmbientLight(0, 0, 0);
    // With the torch at x = 1 the post shades the wall from about -1.4 to 0.1. Column 120 shows
    // the wall near x = -1 and is dark, column 200 is lit; on the other side it is the reverse.
    const auto islit = [](int side)
    {
        const auto at = [](const Picture& shown, int x) { return shown.At(160 + x, 120).x > 0.1f; };
        return [=](const Picture& shown) { return at(shown, side * 40) && !at(shown, side * -40); };
    };
    const auto maze = AddMaze(*world);
    for (const int side : { 1, -1, 1 })
    {
        ASSERT_TRUE(Shows(islit(side)));
        const Picture before = picture;
        hero->SetScale(-side, 1, 1);
        const std::vector<Picture> frames = Watch(islit(-side));
        // A frame may equal the picture before or the one after. If more than 100 pixels differ
        // from both, light and shadow came from different places.
        const auto ismixed = [&](const Picture& shown)
        { return CountDifferences(shown, before, 0.1f) > 100 && CountDifferences(shown, frames.back(), 0.1f) > 100; };
        EXPECT_EQ(std::ranges::count_if(frames, ismixed), 0) << side;
    }
    Post(maze, &Maze::Release);
}

TEST_F(Frames, WhatTakesAnothersPlaceLeavesNoGapBesideAnotherWindow)
{
    Viewer second(160, 120);
    second.camera->SetClearColor(1, 0, 0);
    const auto maze = AddMaze(*world);
    std::vector<std::shared_ptr<Entity>> cards = { CreateCard(world, GREEN, { 0, 0, 3 }) };
    const auto watch = [&](const char* what, const Vec3& old, const Vec3& next)
    {
        // The second window is drawn before and between the frames of the first, so work for the
        // two alternates.
        second.Frame();
        const std::vector<Picture> frames = Watch(
            [&](const Picture& last)
            {
                second.Frame();
                return last.Center() == next;
            });
        // Neither the old thing nor its successor is visible, so one left before the other
        // arrived.
        const auto isgap = [&](const Picture& shown) { return shown.Center() != old && shown.Center() != next; };
        EXPECT_EQ(std::ranges::count_if(frames, isgap), 0) << what;
    };
    for (int round = 0; round < 5; round++)
    {
        ASSERT_TRUE(ShowsColor(160, 120, GREEN));
        second.Frame();
        Frame(); // whose list will know what the other window sends along
        cards.back()->SetHidden(true);
        cards.push_back(CreateCard(world, BLUE, { 0, 0, 3 }));
        watch("card", GREEN, BLUE);

        // The new camera stands at z = 10 with the cards behind it, so it shows nothing but its
        // yellow background.
        const auto former = std::exchange(camera, CreateCamera(world));
        camera->SetPosition(0, 0, 10);
        camera->SetClearColor(1, 1, 0);
        former->SetHidden(true);
        watch("camera", BLUE, YELLOW);
        // Restores the first camera and the green card, so that each round starts from the same
        // picture.
        camera = former;
        camera->SetHidden(false);
        cards.back()->SetHidden(true);
        cards[0]->SetHidden(false);
    }
    Post(maze, &Maze::Release);
}

/// Each from its own side, with its own sky.
TEST_F(Frames, CamerasThatTakeTurnsPassOnTheShadowMapsOfTheSun)
{
    // Eight turns with six cameras: the last two turns bring back the first two cameras, which had
    // to give up what they held.
    constexpr int COUNT = 6, TURNS = 8;
    constexpr size_t FRAMES = 30; // of each turn
    const auto floor = CreateBox(world, 40, 0.2f, 40), box = CreateBox(world);
    floor->SetPosition(0, -0.1f, 0);
    box->SetPosition(0, 0.5f, 0);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(40, 75, 0); // from the left
    sun->SetShadowmapSize(256);
    world->SetAmbientLight(Vec3(0.05f));
    camera->SetHidden(true);

    std::vector<std::shared_ptr<Camera>> cameras;
    for (int turn = 0; turn < TURNS; ++turn)
    {
        SCOPED_TRACE(turn);
        if (turn < COUNT) cameras.push_back(CreateCamera(world));
        // Taken after the insertion above, which may move the vector's elements.
        const auto& shown = cameras[turn % COUNT];
        // Successive turns differ in their sky, so a frame tells whether it already belongs to the
        // camera shown now.
        const Vec3 sky = turn % 2 ? BLUE : RED;
        shown->SetClearColor(sky.x, sky.y, sky.z);
        shown->SetPosition(turn % 2, 2, -2.5f - turn % COUNT * 0.1f);
        shown->SetRotation(25, 0, 0);
        shown->SetHidden(false);
        const auto brightness = [&](const Picture& frame, const Vec3& point)
        {
            const Vec3 pixel = shown->Project(point, framebuffer);
            return frame.Brightness(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
        };
        size_t count = 0, wrong = 0;
        // Counts just the frames with the new sky and ends after more than 30 of them, so late
        // mistakes are caught as well as early ones.
        const auto isdone = [&](const Picture& last) { return last.At(160, 2) == sky && ++count > FRAMES; };
        for (const Picture& frame : Watch(isdone))
            if (frame.At(160, 2) == sky)
                wrong += brightness(frame, { -1, 0, 0 }) < 0.7f || brightness(frame, { 1, 0, 0 }) > 0.35f;
        EXPECT_EQ(wrong, 0u);
        shown->SetHidden(true);
    }

    std::ptrdiff_t maps = 0;
    const auto hasmap = [](const auto& cascade)
    { return std::static_pointer_cast<Render::RenderLight>(cascade->rendernode)->shadowMap != nullptr; };
    // The shadow maps belong to the renderer's objects, so they are counted on its thread.
    OnRenderingThread(*this,
                      [&]
                      {
                          for (const auto& view : cameras)
                              maps += std::ranges::count_if(sun->GetCameraLight(view)->GetCascades(), hasmap);
                      });
    // If every camera had kept its maps, the count would reach this product.
    EXPECT_LT(maps, COUNT * DirectionalLight::CASCADE_COUNT);
}

TEST_F(Frames, WorldsThatTakeTurnsInAWindowLeaveNoBlackBetweenThem)
{
    camera->SetClearColor(1, 0, 0);
    const std::pair menu(world, camera);
    const auto match = CreateWorld();
    const auto player = CreateCamera(match);
    player->SetClearColor(0, 1, 0);
    ASSERT_TRUE(ShowsColor(5, 5, RED));
    for (int turn = 1; turn <= 4; turn++)
    {
        camera->SetHidden(true);
        // Applies to the camera that leaves. The first two turns leave it drawing continuously;
        // after that it isn't real-time, so in the last turn the menu's camera returns in that
        // state and still has to draw.
        camera->SetRealtime(turn < 3);
        // Exchanges the members that the following frames are drawn with; odd turns show the match
        // and even ones the menu.
        std::tie(world, camera) = turn % 2 ? std::pair(match, player) : menu;
        camera->SetHidden(false);
        const Vec3& color = turn % 2 ? GREEN : RED;
        const std::vector<Picture> frames = Watch([&](const Picture& last) { return last.Center() == color; });
        EXPECT_EQ(std::ranges::count(frames, BLACK, &Picture::Center), 0) << turn;
    }
}

TEST_F(Frames, ALampStaysInThePictureWhileTheLensChanges)
{
    const auto wall = CreateBox(world, 12, 12, 0.1f);
    wall->SetPosition(0, 0, 3);
    const auto lamp = CreatePointLight(world, 0.5f);
    // A small spot about 49 pixels right of the centre. Zoomed threefold it is near 147, still
    // inside the half width of 160.
    lamp->SetPosition(1.2f, 0, 2.7f);
    world->SetAmbientLight(0, 0, 0);
    const auto islit = [](const Picture& shown)
    { return shown.Count([](const Vec3& color) { return color.x > 0.1f; }) > 0; };
    ASSERT_TRUE(Shows(islit));

    const auto maze = AddMaze(*world);
    const std::function<void(bool)> changes[] = {
        [&](bool other) { camera->SetZoom(other ? 3 : 1); },
        [&](bool other) { camera->SetRange(0.1f, other ? 10 : 1000); },
    };
    for (const auto& change : changes)
    {
        int count = 0;
        const std::vector<Picture> frames = Watch(
            [&](const Picture&)
            {
                // The setting changes every four checks, so clusters or lists made for one lens
                // meet frames drawn with the other.
                change(++count % 8 < 4);
                return count == 40;
            });
        // The lamp's light may not be missing from a single frame.
        EXPECT_EQ(std::ranges::count_if(frames, islit), std::ssize(frames)) << &change - changes;
    }
    Post(maze, &Maze::Release);
}

TEST_F(Frames, AQuickTurnMissesNothingAtTheEdge)
{
    std::vector<std::shared_ptr<Entity>> wall;
    // 180 cards stand in a ring of radius 9. Two degrees are about 0.31 units there and a card is
    // 0.4 wide, so they overlap and leave no gap.
    for (int angle = 0; angle < 360; angle += 2)
    {
        const auto& card = wall.emplace_back(CreateCard(world, WHITE, Vec3(), 0.4f));
        card->SetRotation(0, angle, 0);
        card->Move(0, 0, 9);
    }
    ASSERT_TRUE(ShowsColor(1, 120, WHITE) && ShowsColor(318, 120, WHITE));
    for (const float step : { 10, -10, 5, -8 })
    {
        for (int turn = 0; turn < 15; turn++)
        {
            camera->Turn(0, step, 0);
            // The very next capture is judged, without waiting for culling to catch up. A step of
            // 10 degrees brings cards to the edge that weren't in the picture before.
            const Picture& next = Capture();
            for (int x = 1; x < 319; x++) ASSERT_TRUE(IsNear(next.At(x, 120), WHITE)) << step << ", " << x;
        }
    }
}

TEST_F(Frames, CallbacksFollowAPictureOnceOrUntilTheirObjectIsGone)
{
    // Static, because the callbacks capture nothing.
    static std::atomic<int> once, kept;
    const Render::RenderWorld::Callback countonce = [](auto, auto) { ++once; }, countkept = [](auto, auto) { ++kept; };
    auto owner = std::make_shared<Object>();
    // The last argument decides whether a callback remains after its first call; the owner given
    // to the second bounds its life.
    Post(world->renderworld, &Render::RenderWorld::AddCallback, OpenGLRenderer::DRAWN_CALLBACK, countonce, nullptr,
         false);
    Post(world->renderworld, &Render::RenderWorld::AddCallback, OpenGLRenderer::DRAWN_CALLBACK, countkept, owner, true);
    ASSERT_TRUE(RunUntil([] { return kept > 2; }));
    EXPECT_EQ(once, 1);

    owner = nullptr;
    // The counter is reset on the rendering thread, so no callback can run between the reset and
    // the frame it is meant to exclude. One whole picture later it must still be zero.
    ASSERT_TRUE(OnRenderingThread(*this, [] { kept = 0; }) && Capture());
    EXPECT_EQ(kept, 0);
}

TEST_F(Frames, HooksHearOfEveryPass)
{
    const auto passes = std::make_shared<PassLog>();
    world->AddHook(OpenGLRenderer::FRAME_HOOK, PassLog::Note, passes);
    world->AddHook(OpenGLRenderer::PASS_HOOK, PassLog::Note, passes);
    // Both hooks write to the same log, so the digits have to appear in this unbroken order.
    EXPECT_TRUE(RunUntil([&] { return passes->Contains("0120"); }));

    // Without the prepass and with a transparent card in view, the two digits between the zeros
    // have to change.
    camera->SetDepthPrepass(false);
    const auto glass = CreateCard(world, RED, { 0, 0, 3 });
    glass->lods[0]->meshes[0]->materials[0]->SetTransparent(true);
    EXPECT_TRUE(RunUntil([&] { return passes->Contains("0330"); }));
}

TEST_F(Frames, TheLimitKeepsFramesApartAndStatisticsCountThem)
{
    const auto card = CreateCard(world, RED, { 0, 0, 3 });
    world->RecordStats(true);
    const uint64_t end = Millisecs() + patience;
    // Both figures must have arrived before they are judged; the time limit keeps the loop from
    // running on if they never do.
    while ((world->renderstats.framerate == 0 || world->renderstats.polygons == 0) && Millisecs() < end)
    {
        world->Update();
        world->Render(framebuffer, false, 20);
    }
    // The limit of 20 may be exceeded by one, as a count over a period can take in a frame at its
    // edge.
    EXPECT_THAT(world->renderstats.framerate, testing::AllOf(testing::Gt(0), testing::Le(21)));
    EXPECT_EQ(world->renderstats.polygons, 12);
    EXPECT_EQ(world->renderstats.instances, 1);
}

TEST_F(Frames, ResultsThatNobodyFetchesBecomeOne)
{
    ASSERT_TRUE(Capture());
    const auto& manager = GameEngine::Get()->renderingmanager;
    std::atomic<int> steps = 0;
    for (int step = 1; step <= 5; ++step)
    {
        // The references stay valid because the loop waits for each step before going on.
        manager->AddCommand([&] { manager->AddError(WString(++steps)); });
        manager->Submit();
        while (steps < step) std::this_thread::yield();
    }

    int lines = 0;
    // The counter rises before its error is added, so the last line may come after steps already
    // reads 5; hence fetching goes on until all five have arrived.
    for (std::vector<std::shared_ptr<Object>> results; lines < 5; std::this_thread::yield())
    {
        manager->GetResults(results);
        // However many submissions went unfetched, they must have been merged, with the errors
        // complete and in order.
        ASSERT_LE(results.size(), 1u);
        if (results.empty()) continue;
        const auto& result = static_cast<Render::RenderThreadResult&>(*results[0]);
        EXPECT_LE(result.worlds.size(), 1u);
        for (const WString& line : result.errors) EXPECT_EQ(line, WString(++lines));
    }
}

TEST_F(Frames, NewPicturesDoNotPileUpWhileTheRendererIsHeldUp)
{
    constexpr int COUNT = 40;
    constexpr uint64_t MEGABYTE = 1 << 20; // each picture has four
    ASSERT_TRUE(Capture());
    const auto ended = std::make_shared<std::atomic<bool>>(false);
    // Holds the rendering thread until the flag is set. The flag is shared so that it outlives
    // this test if the command does. The three seconds are a way out in case Render waits for the
    // renderer before the flag can be set.
    GameEngine::Get()->renderingmanager->SubmitAlone(
        [ended]
        {
            for (const uint64_t end = Millisecs() + 3000; !*ended && Millisecs() < end;) Sleep(1);
        });

    const auto pixmap = CreatePixmap(1024, 1024);
    const uint64_t before = Core::Weight::GetSum(Core::Resource::MEMORY);
    uint64_t most = before;
    for (int i = 0; i < COUNT; ++i)
    {
        // The texture is dropped at once, but its four megabytes may have to stay until the
        // renderer has dealt with them.
        CreateTexture(TEXTURE_2D, 1024, 1024, TEXTURE_RGBA, { pixmap });
        world->Render(framebuffer, false);
        most = std::max(most, Core::Weight::GetSum(Core::Resource::MEMORY));
    }
    *ended = true;
    // Forty pictures make 160 megabytes. The bound allows fewer than ten of them to wait at a
    // time.
    EXPECT_LT(most, before + 40 * MEGABYTE);
}
