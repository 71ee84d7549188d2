/*
 * Limits the memory for shadow maps and checks pixels while lamps compete for it, as the view
 * moves between walls or worlds. A small box between each lamp and its wall gives the lamp one
 * point that must be lit and one that must stay dark. The tests wait until all lamps of a wall are
 * lit, then search the frames seen on the way for light in a shadow: a lamp may come late, but not
 * without its shadow. Lastly they read on the rendering thread which maps the lights hold.
 */
#include "Entities/Lights/PointLight.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/ShadowMaps.h"
#include "Tests/Renderer/Props.h"

namespace Corvane
{

/// Two walls, each with 25 lamps in front, that have room for the maps of few.
class ShadowMaps : public Stage
{
protected:
    static constexpr int SIDE = 5;
    // The unit of SetRoom, 393,216 bytes. The constructor's 30 are more than the 25 lamps of one
    // wall, but fewer than the 50 of both.
    static constexpr uint64_t MAP_BYTES = 6 * 128 * 128 * 4;

    ShadowMaps()
    {
        SetRoom(30);
        world->SetAmbientLight(0, 0, 0);
        AddWall(Vec3(), Colors::RED);
        AddWall(AWAY, Colors::GREEN);
    }

    ~ShadowMaps() override { SetRoom(0); }

    void SetRoom(int maps)
    {
        // Read once, on the first call and before the command below is queued, so it keeps the
        // amount from before any change; 0 maps brings it back.
        static const uint64_t usual = Render::ShadowMaps::Get().room;
        OnRenderingThread(*this, [=] { Render::ShadowMaps::Get().room = maps ? maps * MAP_BYTES : usual; });
    }

    void AddWall(const Vec3& place, const Vec3& color)
    {
        Add(CreateBox(world, 4, 4, 0.1f), place + Vec3(0, 0, 2.05f));
        for (int i = 0; i < SIDE * SIDE; ++i)
        {
            const Vec3 spot = GetSpot(i);
            const auto lamp = CreatePointLight(world, 0.45f);
            lamp->SetShadowmapSize(64);
            lamp->SetColor(Vec4(color * 5, 1));
            Add(lamp, place + spot - Vec3(0, 0, 0.3f));
            lamps.push_back(lamp);
            // The box hangs halfway between lamp and wall, 0.15 from each, so its shadow is twice
            // as far out and twice as large: 0.06 wide at 0.05, it darkens the wall from 0.04 to
            // 0.16 beside the spot. Offsets of 0.1 and -0.1 thus mean dark and lit.
            Add(CreateBox(world, 0.06f, 0.06f, 0.001f), place + spot + Vec3(GetSide(i) * 0.05f, 0, -0.15f));
        }
    }

    void Add(const std::shared_ptr<Entity>& entity, const Vec3& position)
    {
        entity->SetPosition(position);
        entities.push_back(entity);
    }

    /// Of the wall, in the middle of what a lamp shines on.
    static Vec3 GetSpot(int lamp) { return { (lamp % SIDE - 2) * 0.8f, (lamp / SIDE - 2) * 0.8f, 2 }; }
    static float GetSide(int lamp) { return lamp % SIDE > 2 ? -1.0f : 1.0f; } ///< on which its shadow falls

    Vec3 GetColorAt(const Picture& frame, const Vec3& point) const
    {
        const Vec3 pixel = camera->Project(camera->GetPosition() + point, framebuffer);
        return frame.At(static_cast<int>(pixel.x), static_cast<int>(pixel.y));
    }

    // Counts lamps, not pixels. With red or green only that channel matters; white adds up all
    // three, so light of either colour is found.
    int CountLit(const Picture& frame, const Vec3& color, float offset) const
    {
        int count = 0;
        for (int i = 0; i < SIDE * SIDE; ++i)
            count += GetColorAt(frame, GetSpot(i) + Vec3(GetSide(i) * offset, 0, 0)).Dot(color) > 0.2f;
        return count;
    }

    const Vec3 AWAY{ 20, 0, 0 };
    std::vector<std::shared_ptr<Entity>> entities;
    std::vector<std::shared_ptr<Light>> lamps;
};

TEST_F(ShadowMaps, EachLampInViewHasOneAndNoneIsWrongForAFrameWhenOthersHaveTakenItsRoom)
{
    // Each step builds on the state that the ones before it left. An empty step only sends the
    // camera to the other wall: even steps look at red, odd ones at green.
    const std::function<void()> steps[] = {
        [] {},
        [] {},
        [] {},
        [&] { SetRoom(8); },
        [] {},
        [&] { SetRoom(30); },
        [&] { std::ranges::for_each(entities, [](const auto& entity) { entity->Staticize(); }); },
        [] {},
        [&] { Add(CreateBox(world, 0.01f), Vec3(0, 0, 1.9f)), Add(CreateBox(world, 0.01f), AWAY + Vec3(0, 0, 1.9f)); },
        [&] { SetRoom(8); },
        [&] { world->SetShadowQuality(0.5f); },
        [&] { world->SetShadowQuality(1); },
        [&] { SetRoom(30); },
        [] {},
        [&] { SetRoom(2), std::ranges::for_each(lamps, [](const auto& lamp) { lamp->SetShadowmapSize(512); }); },
        [] {},
    };
    for (const auto& step : steps)
    {
        SCOPED_TRACE(&step - steps);
        step();
        const bool away = (&step - steps) % 2 != 0;
        const Vec3 color = away ? Colors::GREEN : Colors::RED;
        camera->SetPosition(away ? AWAY : Vec3());
        // Counts the frames with all 25 lit, not necessarily in a row; the sixth ends the watch.
        int settled = 0;
        const auto frames =
            Watch([&](const Picture& frame) { return CountLit(frame, color, -0.1f) == SIDE * SIDE && ++settled > 5; });
        for (const Picture& frame : frames)
            ASSERT_EQ(CountLit(frame, Colors::WHITE, 0.1f), 0) << "frame " << &frame - frames.data();

        bool fits = false;
        // Sums up the lamps of both walls, so maps kept for the one out of view count against the
        // room as well.
        const auto count = [&]
        {
            uint64_t bytes = 0;
            for (const auto& lamp : lamps)
            {
                const auto light = std::static_pointer_cast<Render::RenderLight>(lamp->rendernode);
                if (light->shadowMap) bytes += light->CountMapBytes(light->halvings);
            }
            fits = bytes <= Render::ShadowMaps::Get().room;
        };
        // New caches are counted with the next list.
        EXPECT_TRUE(RunUntil([&] { return OnRenderingThread(*this, count) && fits; }));
        frames.back().Save("shadow-maps");
    }
}

TEST_F(ShadowMaps, GoFromOneWorldToTheNext)
{
    const auto next = CreateWorld();
    // The pairs keep both worlds and their cameras alive while the fixture's members point to one
    // of them. AddWall fills `world`, so the switch has to come before it.
    const std::pair menu(world, camera), match(next, CreateCamera(next));
    std::tie(world, camera) = match;
    world->SetAmbientLight(0, 0, 0);
    camera->SetClearColor(0, 0, 0);
    AddWall(Vec3(), Colors::GREEN);
    for (int turn = 0; turn < 4; turn++)
    {
        SCOPED_TRACE(turn);
        std::tie(world, camera) = turn % 2 ? match : menu;
        const Vec3 color = turn % 2 ? Colors::GREEN : Colors::RED;
        int settled = 0;
        const auto frames =
            Watch([&](const Picture& frame) { return CountLit(frame, color, -0.1f) == SIDE * SIDE && ++settled > 5; });
        for (const Picture& frame : frames)
            ASSERT_EQ(CountLit(frame, Colors::WHITE, 0.1f), 0) << "frame " << &frame - frames.data();

        int whole = 0, others = 0;
        ASSERT_TRUE(OnRenderingThread(*this,
                                      [&]
                                      {
                                          for (const auto& lamp : lamps)
                                          {
                                              const auto light =
                                                  std::static_pointer_cast<Render::RenderLight>(lamp->rendernode);
                                              const bool shown = lamp->GetWorld() == world;
                                              // Only maps that were never halved count. The first
                                              // world has 50 lamps, so the 25 out of view would
                                              // spoil the sum if they kept whole maps.
                                              if (light->shadowMap) (shown ? whole : others) += light->halvings == 0;
                                          }
                                      }));
        EXPECT_EQ(whole, SIDE * SIDE);
        EXPECT_EQ(others, 0);
    }
}

}
