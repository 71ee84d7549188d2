/*
 * Checks that the physics does not depend on where a world lies, how it is turned or mirrored, or
 * in what order it is made. A seed gives a Playground its blocks and inputs once, in the
 * constructor, and Wander only reads them, so each run replays the same scene. Wander carries the
 * scene into a view's frame, steers the character through it and carries the place it reaches
 * back, to be compared with that of the plain view.
 */
#include "Tests/Physics/Simulation.h"

#include <array>
#include <random>

using namespace Corvane;

namespace
{

/// The same scene, seen from elsewhere.
struct View
{
    const char* name;
    float heading = 0;
    Vec3 place = {};
    bool mirrored = false, reversed = false; // in the order in which things are made
};

const View VIEWS[] = {
    { "turned by 23", 23 },
    { "turned by 135", 135 },
    { "mirrored", 0, {}, true },
    { "far away", 0, { 3000, 0, -3000 } },
    { "far away and turned", 67, { -3000, 0, 3000 } },
    { "made in another order", 0, {}, false, true },
};

// The standard fixes the numbers of mt19937 but not those of its distributions, so Between does
// the scaling itself and a seed keeps its scene whatever the standard library.
struct Dice : std::mt19937
{
    using std::mt19937::mt19937;
    float Between(float low, float high) { return low + (high - low) * static_cast<float>((*this)() % 10000) / 10000; }
};

/// A floor with walls, steps, ramps and cliffs, some of which somebody moves. A character wanders about.
class Playground
{
public:
    explicit Playground(int seed)
    {
        Dice dice(seed);
        blocks.push_back({ .size = { 80, 1, 80 }, .position = { 0, -0.5f, 0 } });
        for (int n = 0; n < 30; ++n)
        {
            Block block{ .size = { dice.Between(0.5f, 6), dice.Between(0.1f, 3), dice.Between(0.2f, 6) },
                         .position = { dice.Between(-12, 12), 0, dice.Between(-12, 12) } };
            block.ofmesh = dice() % 2;
            block.rotation = { dice() % 3 == 0 ? dice.Between(-70, 70) : 0, dice.Between(0, 360), 0 };
            if (dice() % 5 == 0) block.speed = { dice.Between(-3, 3), 0, dice.Between(-3, 3) };
            // The character starts at the origin. The largest block, 6 by 3 by 6, reaches 4.5 from
            // its centre, so one more than 5 away leaves at least 0.5 free.
            if (block.position.Length() > 5) blocks.push_back(block);
        }
        for (int n = 0; n < 6; ++n)
            inputs.push_back({ dice.Between(0, 360), dice() % 4 ? dice.Between(0.5f, 8) : 0, dice() % 4 ? 0 : 6.f });
    }

    /// Tells where the character gets to, in the scene's own space.
    Vec3 Wander(const View& view, int frequency) const
    {
        Simulation simulation(frequency);
        const Mat4 frame(view.place, Vec3(0, view.heading, 0), Vec3(1));
        const float side = view.mirrored ? -1 : 1;
        const auto mirror = [=](const Vec3& v) { return Vec3(side * v.x, v.y, v.z); };

        Simulation::Body player;
        std::vector<Simulation::Body> bodies(blocks.size());
        // Index blocks.size() stands for the player, who comes last, or first in a reversed view.
        // As bodies has its full size beforehand, block n finds its body in either order.
        const auto make = [&](size_t n)
        {
            if (n == blocks.size()) return void(player = simulation.AddPlayer(frame * Vec3()));
            const Block& block = blocks[n];
            // Mirroring x turns a rotation about y the other way, but not one about x.
            const Vec3 rotation(block.rotation.x, side * block.rotation.y, 0);
            bodies[n] = simulation.Add(block.ofmesh ? CreateMeshBox(block.size) : CreateBoxCollider(block.size), 0, {});
            bodies[n]->SetMatrix(frame * Mat4(mirror(block.position), rotation, Vec3(1)));
        };
        for (size_t n = 0; n <= blocks.size(); ++n) make(view.reversed ? blocks.size() - n : n);
        simulation.Pass(0.2f);

        for (const Input& input : inputs)
        {
            float jump = input.jump;
            const auto lead = [&]
            {
                player->SetInput(view.heading + side * input.heading, input.speed, 0, std::exchange(jump, 0.f));
                // The w of 0 keeps the frame's place out of the movement, which would otherwise
                // throw blocks thousands of units away.
                for (size_t n = 0; n < blocks.size(); ++n)
                    if (blocks[n].speed != Vec3())
                        bodies[n]->Translate((frame * Vec4(mirror(blocks[n].speed) / frequency, 0)).xyz(), true);
            };
            simulation.Pass(0.5f, lead);
        }
        // What was applied last is undone first, and mirror is its own inverse.
        return mirror(frame.Inverse() * player->GetPosition(true));
    }

private:
    struct Block
    {
        Vec3 size, position, rotation = {}, speed = {};
        bool ofmesh = false;
    };

    struct Input
    {
        float heading, speed, jump;
    };

    std::vector<Block> blocks;
    std::vector<Input> inputs;
};

}

/// Rounding decides on which side a character passes a corner that it meets head on. These seeds lead to none.
TEST(Direction, ACharacterGetsToTheSamePlaceWhereverItsWorldIs)
{
    for (int seed = 1; seed <= 9; ++seed)
    {
        const int frequency = std::array{ 30, 60, 120 }[seed % 3];
        const Playground playground(seed);
        const Vec3 place = playground.Wander({}, frequency);
        for (const View& view : VIEWS)
            EXPECT_TRUE(Near(playground.Wander(view, frequency), place, 0.1f)) << seed << ", " << view.name;
    }
}
