/*
 * Checks that picking rays, a navigation mesh and physics agree on where there is ground. For each
 * of four seeds a Heath mixes random boxes with terrain holes and builds its mesh. The test takes
 * rays as the measure on a grid of places, asks an agent about them and then drops balls there.
 * The agent comes first, while there are no balls yet. Places near an edge are left out, since the
 * three may differ there.
 */
#include "Brushes/Brush.h"
#include "Physics/Collider.h"
#include "Terrain/Terrain.h"
#include "Tests/Navigation/Yard.h"

#include <random>

using namespace Corvane;

namespace
{

/// A terrain with holes, and boxes in groups. What lets everybody through is hidden from rays too.
struct Heath
{
    explicit Heath(int seed) : random(seed)
    {
        for (int hole = 0; hole < 5; ++hole)
        {
            const int x = Throw(16, 42), z = Throw(16, 42), width = Throw(3, 6), depth = Throw(3, 6);
            // Walks a rectangle row by row: with a width of 3, n = 4 hides the tile at x + 1, z +
            // 1. The highest index is 42 + 5 = 47, inside the 64 tiles.
            for (int n = 0; n < width * depth; ++n) terrain->SetTileHidden(x + n % width, z + n / width, true);
        }
        for (int n = 0; n < 3; ++n) groups.push_back(CreatePivot(world));
        groups[1]->SetParent(groups[0]);
        for (int n = 0; n < 20; ++n) AddBox();
        // The groups move only now, after they got their boxes, so the boxes have to follow their
        // parents.
        for (const auto& group : groups)
        {
            group->SetPosition(Throw(-4, 4), Throw(0, 2) * 0.5f, Throw(-4, 4));
            group->SetRotation(0, Throw(0, 359), 0);
        }
        navmesh->Build();
    }

    int Throw(int low, int high) { return std::uniform_int_distribution(low, high)(random); }

    void AddBox()
    {
        std::shared_ptr<Entity> box = CreateBox(world);
        if (Throw(0, 3) == 0) box = CreateBoxBrush(world);
        const Vec3 scale(Throw(2, 6), Throw(1, 4) * 0.5f, Throw(2, 6)), place(Throw(-12, 12), 0, Throw(-12, 12));
        // Run below in random order, which must not matter to the result. Half the height is added
        // to the place so that a box stands on its group's level: 1.5 high, it goes up by 0.75.
        const std::function<void()> changes[] = {
            [&] { box->SetScale(scale); },
            [&] { box->SetPosition(place + Vec3(0, scale.y / 2, 0)); },
            [&] { box->SetParent(groups[Throw(0, 2)], false); },
            [&]
            {
                // Goes on at sizes 0, 5, 10 and 15, so 4 of the 20 boxes let everybody through.
                if (boxes.size() % 5) return;
                box->SetCollisionType(Throw(0, 1) ? COLLISION_TRIGGER : COLLISION_NONE);
                box->SetPickMode(PICK_NONE);
            },
        };
        std::vector<size_t> order{ 0, 1, 2, 3 };
        std::ranges::shuffle(order, random);
        for (const size_t change : order) changes[change]();
        boxes.push_back(box);
    }

    std::optional<float> CastRay(const Vec3& place) const
    {
        // Looks straight down from 20 above to 20 below; no value means that nothing was hit, as
        // over a hole.
        const PickInfo pick = world->Pick(place + Vec3(0, 20, 0), place - Vec3(0, 20, 0), 0, true);
        return pick.success ? std::optional(pick.position.y) : std::nullopt;
    }

    /// Whether rays find the same all around.
    bool IsLevel(const Vec3& place, float radius) const
    {
        const std::optional<float> height = CastRay(place);
        for (int n = 0; n < 50; ++n)
        {
            // Turns by one radian a step over five rings: for radius 0.5, n = 7 looks 0.5 * 3 / 5
            // = 0.3 away.
            const Vec3 side = Vec3(std::cos(n), 0, std::sin(n)) * (radius * (1 + n % 5) / 5);
            const std::optional<float> beside = CastRay(place + side);
            // Hitting nothing anywhere counts as level too, which keeps the places inside holes.
            if (beside.has_value() != height.has_value()) return false;
            if (height && std::abs(*beside - *height) > 0.01f) return false;
        }
        return true;
    }

    std::mt19937 random;
    // The terrain and the mesh are created with the world, so it has to be declared before them.
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 64);
    std::shared_ptr<NavMesh> navmesh = CreateNavMesh(world, 20, 4, 4);
    std::vector<std::shared_ptr<Entity>> groups, boxes;
};

}

TEST(SharedGround, RaysBallsAndAgentsFindTheSame)
{
    int holes = 0;
    for (int seed = 1; seed <= 4; ++seed)
    {
        Heath heath(seed);
        struct Drop
        {
            Vec3 place;
            std::optional<float> height;
            std::shared_ptr<Entity> ball;
        };
        std::vector<Drop> drops;
        for (int n = 0; n < 400; ++n)
        {
            // 20 by 20 places, 1.4 apart, from -13.3 to 13.3.
            const Vec3 place(1.4f * (n % 20) - 13.3f, 0, 1.4f * (n / 20) - 13.3f);
            if (heath.IsLevel(place, 0.5f)) drops.push_back({ place, heath.CastRay(place), nullptr });
        }
        const auto agent = CreateNavAgent(heath.navmesh);
        for (const auto& [place, height, ball] : drops)
        {
            if (height && !heath.IsLevel(place, 2)) continue; // a mesh leaves out what is small
            holes += !height;
            const Vec3 ground = place + Vec3(0, height.value_or(0), 0);
            agent->SetPosition(ground);
            // The goal is where the agent already stands, so the answer tells only whether the
            // mesh has ground there.
            EXPECT_EQ(agent->Navigate(ground, 100, 0.2f), height.has_value())
                << seed << ": " << ground.ToString().ToUtf8().c_str();
        }
        EXPECT_GT(drops.size(), 100u);

        for (Drop& drop : drops)
        {
            drop.ball = CreatePivot(heath.world);
            drop.ball->SetPosition(drop.place + Vec3(0, 8, 0));
            drop.ball->SetCollisionType(COLLISION_DEBRIS);
            drop.ball->SetCollider(CreateSphereCollider(0.2f));
            drop.ball->SetElasticity(0);
            drop.ball->SetMass(1);
        }
        for (int step = 0; step < 150; ++step) heath.world->Update();
        for (const auto& [place, height, ball] : drops)
        {
            // 0.2 is the ball's radius. Over a hole the ball must have fallen below -2.
            const float bottom = ball->GetPosition().y - 0.2f;
            EXPECT_TRUE(height ? std::abs(bottom - *height) < 0.05f : bottom < -2)
                << seed << ": " << bottom << " at " << place.ToString().ToUtf8().c_str();
        }
    }
    EXPECT_GT(holes, 10);
}
