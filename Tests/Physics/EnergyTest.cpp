/*
 * Checks that bodies get no speed or energy out of nothing: not from wedged or overtaxed joints,
 * deep overlaps, repeated script forces or great differences in mass. A test typically builds its
 * own Simulation, lets time pass and keeps the extremes that a callback of Pass sees, since a
 * short burst might not show in the final state. The bounds come from mechanics or from the speeds
 * put in. Many tests repeat this at several step rates, as longer steps let bodies and joints get
 * further out of place. Pointers to joints are held for as long as the joints are to act.
 */
#include "Entities/CComponent.h"
#include "Physics/Joint.h"
#include "Tests/Physics/Simulation.h"

#include <random>
#include <tuple>

using namespace Corvane;

namespace
{

/// A seesaw that its stand wedges in, with boxes of any weight on it, and others that fall there.
struct Seesaw : Simulation
{
    // The arm's underside lies at 1.025, just above the stand's top at 1, and the hinge at 1.1. At
    // about 9 degrees of tilt the arm meets the stand's edge, 0.15 from the middle, and there
    // hinge and contact work against each other.
    Seesaw(int seed, int frequency) : Simulation(frequency), random(seed)
    {
        // minstd_rand multiplies its state by 48271, so small seeds begin with 48271, 96542 and so
        // on, in step with the seed. Ten rounds later, neighbouring seeds no longer look alike.
        for (int n = 0; n < 10; ++n) random();
        AddFloor();
        Add(CreateBoxCollider(2, 1, 0.3f), 0, { 0, 0.5f, 0 });
        const float length = Between(3, 8), offset = Between(-0.3f, 0.3f) * length;
        const Body arm = AddBox({ Between(0.3f, 2), 0.15f, length }, { 0, 1.1f, offset });
        joint = CreateHingeJoint({ 0, 1.1f, 0 }, { 1, 0, 0 }, nullptr, arm);
        for (int n = random() % 3; n >= 0; --n)
        {
            const float size = Between(0.2f, 0.6f);
            AddBox(Vec3(size), { 0, 1.18f + size / 2, offset + (n - 1) * length * 0.3f });
        }
        // They start 1.6 above each other, more than the largest edge of 1.2, so that they do not
        // overlap at first.
        for (int n = seed % 3; n >= 0; --n)
            AddBox(Vec3(Between(0.3f, 1.2f)), { Between(-0.6f, 0.6f), 6 + n * 1.6f, Between(-2, 2) });
    }

    float Between(float low, float high) { return low + (high - low) * (random() % 10000) / 10000; }
    // The exponent is spread evenly, not the mass: 1 to 10 comes up about as often as 100 to 1000,
    // so light boxes often meet heavy ones.
    float AnyMass() { return std::pow(10.f, Between(0, 3)); }

    Body AddBox(const Vec3& size, const Vec3& position)
    {
        const Body body = Add(CreateBoxCollider(size), AnyMass(), position);
        body->SetElasticity(0.4f);
        boxes.emplace_back(body, size);
        return body;
    }

    // Sums kinetic and potential energy over the boxes, the arm included. The inertia of a box,
    // such as m * (y * y + z * z) / 12 about x, holds in its own axes, hence the spin in those. A
    // cube of mass 1 and edge 1 that spins at 6 about one axis has 36 * 2 / 12 / 2 = 3.
    float GetEnergy() const
    {
        float energy = 0;
        for (const auto& [body, size] : boxes)
        {
            const Vec3 spin = body->GetAngularVelocity(false), s = size * size;
            const float turning = Vec3(s.y + s.z, s.z + s.x, s.x + s.y).Dot(spin * spin) / 12;
            const float moving = body->GetVelocity().Dot(body->GetVelocity());
            energy += body->GetMass() * ((moving + turning) / 2 + GRAVITY * body->GetPosition().y);
        }
        return energy;
    }

    std::minstd_rand random;
    std::vector<std::pair<Body, Vec3>> boxes;
    std::shared_ptr<Joint> joint;
};

}

TEST(Energy, NoSeesawGainsAnyByItself)
{
    std::vector<int> seeds{ 55, 123, 140, 170, 191, 200, 231, 336, 393, 531, 546 }; // that wedge in badly
    for (int seed = 1; seed <= 40; ++seed) seeds.push_back(seed);
    for (const int rate : { 20, 30, 60, 240 })
        for (const int seed : seeds)
        {
            Seesaw seesaw(seed, rate);
            seesaw.Pass(0.1f);
            const float start = seesaw.GetEnergy();
            float least = start, gain = 0;
            // Compares with the lowest energy so far, not with the start, as losses in impacts
            // could hide a later gain. The series 100, 80, 86 yields a gain of 6 and breaks the
            // limit of 5, although it stays below its start.
            const auto measure = [&]
            {
                const float energy = seesaw.GetEnergy();
                gain = std::max(gain, energy - least);
                least = std::min(least, energy);
            };
            seesaw.Pass(2, measure);
            EXPECT_LT(gain, start * 0.05f) << seed << " at " << rate;
        }
}

// Let go at height 0 with no speed but its spin, the disc sinks, moves round the stand and rises
// again. Without gain or loss each rise ends at 0, and after 20 seconds even a small error per
// step would show.
TEST(Energy, AGyroscopeOnItsStandComesBackToItsHeight)
{
    for (const float spin : { 30, 100, 300, 1000 })
    {
        Simulation air;
        const auto rod = air.Add(CreateBoxCollider(1, 0.05f, 0.05f), 0.5f, { 0.5f, 0, 0 });
        const auto disc = air.Add(CreateCylinderCollider(0.5f, 0.1f, {}, { 0, 0, 90 }), 5, { 1, 0, 0 });
        const auto stand = CreateBallAndSocketJoint({}, nullptr, rod);
        const auto axle = CreateHingeJoint({ 1, 0, 0 }, { 1, 0, 0 }, rod, disc);
        disc->SetAngularVelocity(spin, 0, 0);
        air.Pass(20);
        float highest = -1;
        air.Pass(4, [&] { highest = std::max(highest, disc->GetPosition().y); });
        EXPECT_NEAR(highest, 0, 0.04f) << spin;
    }
}

// The hand draws the top crate from 3.5 down to 2, though the three crates below it need the room
// up to 3. All are pressed into each other and the floor, and must come apart without speed once
// the hand is gone.
TEST(Energy, AStrongHandThrowsNothingThatItHasPressedToTheFloor)
{
    for (const int rate : { 20, 30, 60, 120 })
    {
        Simulation simulation(rate);
        simulation.AddFloor();
        const Simulation::Body player = simulation.AddPlayer({ 0, 0, -0.9f }); // who touches them
        std::vector<Simulation::Body> crates;
        for (int n = 0; n < 4; ++n) crates.push_back(simulation.AddCube(1, { 0, n + 0.5f, 0 }));
        auto hand = CreateKinematicJoint(crates.back()->GetPosition(), crates.back());
        hand->SetMaxForce(50000);
        hand->SetMaxTorque(50000);
        hand->SetPose({ 0, 2, 0 }, Quat());
        simulation.Pass(1);
        hand.reset();
        float fastest = 0;
        for (int step = 0; step < rate / 2; ++step)
        {
            simulation.Step();
            for (const Simulation::Body& crate : crates) fastest = std::max(fastest, crate->GetVelocity().Length());
        }
        EXPECT_LT(fastest, 0.5f) << rate;
    }
}

TEST(Energy, HandsThatAreHeldInsideABarGainNone)
{
    using Case = std::pair<float, bool>; // the speed, and whether the bar holds the hands, or the world
    for (const auto& [speed, bound] :
         { Case(1.5f, true), { 1.75f, true }, { 14, false }, { 15, false }, { 16, false }, { 20, false } })
    {
        Simulation gym;
        std::vector<std::shared_ptr<Joint>> joints;
        const auto join = [&](float x, float twist, const Simulation::Body& first, const Simulation::Body& second)
        {
            joints.push_back(CreateBallAndSocketJoint({ x, 0, 0 }, first, second));
            joints.back()->SetLimits(80, twist);
        };
        const auto chest = gym.Add(CreateBoxCollider(0.5f, 0.45f, 0.25f), 25, { 0, -0.17f, 0 });
        for (const float side : { -1, 1 })
        {
            const auto arm = gym.Add(CreateBoxCollider(0.3f, 0.1f, 0.1f), 3, { side * 0.42f, 0, 0 });
            const auto hand = gym.Add(CreateBoxCollider(0.3f, 0.09f, 0.09f), 2, { side * 0.74f, 0, 0 });
            join(side * 0.26f, 40, chest, arm);
            join(side * 0.58f, 10, arm, hand);
        }
        if (bound)
        {
            gym.world->SetGravity(0, -20, 0);
            const auto hips = gym.Add(CreateBoxCollider(0.4f, 0.25f, 0.22f), 12, { 0, -0.55f, 0 });
            joints.push_back(CreateBallAndSocketJoint({ 0, -0.41f, 0 }, chest, hips));
            joints.back()->SetLimits(25, 15);
        }
        // This comes before the bar is added, so the bar gets no speed. Further down, bodies[2]
        // and bodies[4] are the hands, as chest, arm, hand, arm, hand were added in this order.
        for (const auto& body : gym.bodies)
        {
            body->SetVelocity(0, 0, speed);
            body->SetElasticity(0.4f);
        }
        // The bar is 0.05 thick and runs through the middle of the hands, which are 0.09 thick.
        // Whatever pushes them apart works against the joints that hold the hands there, and this
        // conflict must not feed speed into the body.
        const auto bar = gym.Add(CreateBoxCollider(4, 0.05f, 0.05f), 0, {});
        join(-0.88f, 40, bound ? bar : nullptr, gym.bodies[2]);
        join(0.88f, 40, bound ? bar : nullptr, gym.bodies[4]);
        float fastest = 0;
        const auto measure = [&]
        {
            for (const auto& body : gym.bodies) fastest = std::max(fastest, body->GetVelocity().Length());
        };
        gym.Pass(0.5f, measure);
        EXPECT_LT(fastest, 4 * speed) << speed;
    }
}

// Nothing holds the door up, so a second of falling would bring it to the speed GRAVITY. Put back
// again and again, it must stay below 1: the speed from each short fall may not add up.
TEST(Energy, WhatAScriptHoldsInAPlaceGainsNone)
{
    Simulation hall;
    const auto door = hall.AddCube(10, {});
    const auto hold = [&]
    {
        EXPECT_LT(door->GetVelocity().Length(), 1);
        door->SetPosition(0, 0, 0);
    };
    hall.Pass(1, hold);

    door->SetVelocity(0, 0, 9); // this stays, and so does what has been gained by falling to a gate
    door->SetPosition(0, 0, 0);
    hall.Pass(1);
    // A single move is no such hold. With one move between 1 and 0.1 seconds of falling, the door
    // keeps the speed of 1.1 seconds, and the 9 along z is untouched.
    door->SetPosition(0, 0, 0);
    hall.Pass(0.1f);
    EXPECT_TRUE(Near(door->GetVelocity(), { 0, -1.1f * GRAVITY, 9 }, 0.4f));
}

// The bodies swing, circle or bounce under forces worked out from where they are. An error in when
// a force acts would add or take a little energy in each swing. The minute before the measuring
// lets that add up, over about 95 swings of the weight.
TEST(Energy, WhatAScriptPullsBackSwingsAsWideAsEver)
{
    for (const int rate : { 30, 60, 120 })
    {
        SCOPED_TRACE(rate);
        Simulation simulation(rate);
        const Simulation::Body floor = simulation.AddFloor(), weight = simulation.AddCube(2, { 0, 9, 0 });
        const Simulation::Body compass = simulation.AddCube(6, { 0, 8, 9 }), moon = simulation.AddCube(3, { 25, 8, 0 });
        const Simulation::Body ball = simulation.Add(CreateSphereCollider(1), 4, { 0, 5, -9 });
        const Simulation::Body door = simulation.AddCube(6, { 10.5f, 8, 0 });
        const Simulation::Body sledge = simulation.AddCube(5, { 1, 0.5f, 20 }),
                               tug = simulation.AddCube(5, { 1, 0.5f, 30 });
        const Simulation::Body barge = simulation.AddCube(10, { 5, 0.5f, 30 });
        const std::shared_ptr<Joint> hinge = CreateHingeJoint({ 10, 8, 0 }, { 0, 1, 0 }, nullptr, door);
        hinge->SetFriction(0);
        for (const Simulation::Body& body : { floor, ball }) body->SetElasticity(1);
        for (const Simulation::Body& body : { floor, sledge, tug, barge }) body->SetFriction(0, 0);
        for (const Simulation::Body& body : { compass, moon, ball }) body->SetGravityMode(false);
        compass->SetRotation(0, 45, 0);
        moon->SetVelocity(0, 0, 5);
        door->SetAngularVelocity(0, 2, 0);
        int step = 0;
        std::function<void()> push = [&]
        {
            // To stay on its circle of radius 5 at speed 5, the moon needs an acceleration of 25 /
            // 5 = 5, and the pull of 125 / (5 * 5) gives just that.
            const Vec3 way = moon->GetPosition() - Vec3(20, 8, 0);
            // The rope pulls beyond a distance of 3 and pushes below it. It starts at 4, so the
            // distance should swing between 2 and 4.
            const float rope = 200 * (barge->GetPosition().x - tug->GetPosition().x - 3);
            tug->AddForce(rope, 0, 0);
            barge->AddForce(-rope, 0, 0);
            // Pushed in every second step only, the sledge feels half of the 250 on average, and
            // should still swing out to the 1 it started from.
            if (++step % 2 == 0) sledge->AddForce(-250 * sledge->GetPosition().x, 0, 0);
            // GRAVITY offsets the weight, which leaves a spring about y = 8, and the start at 9
            // gives a swing of 1.
            weight->AddForce(0, 2 * (GRAVITY - 100 * (weight->GetPosition().y - 8)), 0);
            compass->AddTorque(0, -100 * RADIANS * compass->GetRotation().y, 0);
            moon->AddForce(way * (-3 * 125 / std::pow(way.Length(), 3.f)));
            ball->AddForce(0, -4 * GRAVITY, 0);
            door->AddTorque(0, -250 * RADIANS * door->GetRotation().y, 0);
        };
        // The component gets only the address of push, so push is a named std::function that has
        // to live until the last Pass is over.
        weight->AddComponent({ .update = [](void* push) { (*static_cast<std::function<void()>*>(push))(); } }, &push);

        simulation.Pass(60);
        float widest = 0, turned = 0, farthest = 0, highest = 0, opened = 0, slid = 0, towed = 0;
        const auto measure = [&]
        {
            widest = std::max(widest, std::abs(weight->GetPosition().y - 8));
            turned = std::max(turned, std::abs(compass->GetRotation().y));
            farthest = std::max(farthest, moon->GetPosition().DistanceToPoint({ 20, 8, 0 }));
            highest = std::max(highest, ball->GetPosition().y);
            opened = std::max(opened, std::abs(door->GetRotation().y));
            slid = std::max(slid, std::abs(sledge->GetPosition().x));
            towed = std::max(towed, barge->GetPosition().x - tug->GetPosition().x);
        };
        simulation.Pass(10, measure);
        EXPECT_NEAR(widest, 1, 0.1f);
        EXPECT_NEAR(turned, 45, 3);
        EXPECT_NEAR(farthest, 5, 0.1f);
        EXPECT_NEAR(highest, 5, 0.1f);
        // The door is given 2 about its own centre but must turn about the hinge, 0.5 away. There
        // its inertia is 1 + 6 * 0.25 = 2.5 instead of 1, which leaves a speed of 0.8. Against the
        // torque of 250 this swings out to 0.8 / sqrt(250 / 2.5) = 0.08 radians, or 4.6 degrees.
        EXPECT_NEAR(opened, 4.6f, 0.2f);
        EXPECT_NEAR(slid, 1, 0.1f);
        EXPECT_NEAR(towed, 4, 0.1f);
    }
}

TEST(Energy, WhatAScriptPressesStaysWhereItIs)
{
    for (const int rate : { 20, 30, 60, 120 })
    {
        SCOPED_TRACE(rate);
        Simulation simulation(rate);
        simulation.AddFloor();
        const Simulation::Body crate = simulation.AddCube(10, { 0, 0.5f, 0 }),
                               stone = simulation.AddCube(10, { -9, 0.5f, 0 }),
                               door = simulation.AddCube(10, { 20.5f, 5, 0 });
        const std::shared_ptr<Joint> hinge = CreateHingeJoint({ 20, 5, 0 }, { 0, 1, 0 }, nullptr, door);
        hinge->SetLimits(0, 90);
        hinge->SetFriction(0);
        stone->SetFriction(0.5f, 0.5f);
        stone->SetElasticity(0.4f);
        std::vector<Simulation::Body> boards;
        std::vector<std::shared_ptr<Joint>> joints;
        const auto join = [&](float x, const Simulation::Body& board, const Simulation::Body& other)
        {
            for (const float side : { 8, 10 }) joints.push_back(CreateBallAndSocketJoint({ x, 5, side }, other, board));
        };
        // The bridge runs from the world at x = -0.25 to the world at 3.75. It starts straight,
        // without slack to sag into, so its joints must bear the push on the third board almost at
        // right angles to their pull.
        for (int n = 0; n < 8; ++n)
        {
            const Simulation::Body last = n > 0 ? boards.back() : nullptr;
            boards.push_back(simulation.Add(CreateBoxCollider(0.48f, 0.1f, 2), 2, { n * 0.5f, 5, 9 }));
            join(n * 0.5f - 0.25f, boards.back(), last);
        }
        join(3.75f, boards.back(), nullptr);
        float hop = 0, fastest = 0;
        int step = 0;
        const auto push = [&]
        {
            // This reads as (++step / 10) % 2: the first nine calls press with 2000, the next ten
            // with 10, and so on. What a strong press has pushed in may not hop when it lets go.
            crate->AddForce(0, ++step / 10 % 2 ? -10 : -2000, 0);
            boards[2]->AddForce(0, -1400, 0);
            // The sideways push of 40 comes in odd steps only and is less than half of the stone's
            // weight, so that a friction of 0.5 can hold it even while it is hardly pressed.
            stone->AddForce(step % 2 * 40, step / 10 % 2 ? -10 : -5000, 0);
            // The torque presses the door against its limit at 0 and lets go in turns.
            door->AddTorque(0, step / 10 % 2 ? 0 : -400, 0);
            hop = std::max({ hop, crate->GetVelocity().y, stone->GetVelocity().y, door->GetVelocity().Length() });
            if (step < 10 * rate) return;
            for (const Simulation::Body& board : boards) fastest = std::max(fastest, board->GetVelocity().Length());
        };
        push(); // before they have ever touched
        simulation.Pass(15, push);
        EXPECT_LT(hop, 0.1f);
        EXPECT_NEAR(stone->GetPosition().x, -9, 0.03f);
        EXPECT_LT(fastest, 0.01f);
    }
}

TEST(Energy, TowersStandStillWhereAScriptPushesNowAndThen)
{
    for (const int rate : { 20, 30, 60, 120 })
        for (const int pause : { 2, 3 })
        {
            SCOPED_TRACE(testing::Message() << rate << " steps, pushed in each " << pause);
            Simulation simulation(rate);
            simulation.AddFloor();
            std::vector<Simulation::Body> tower;
            for (int n = 0; n < 10; ++n) tower.push_back(simulation.AddCube(10, { 0, n + 0.5f, 0 }));
            int step = 0;
            float fastest = 0;
            const auto push = [&]
            {
                // Alone, the top crate would get 5 / 10 / 20 = 0.025 from one push at 20 steps,
                // above the limit of 0.02, so the tower as a whole has to take the pushes up.
                if (++step % pause == 0) tower.back()->AddForce(5, 0, 0);
                if (step < 10 * rate) return;
                for (const Simulation::Body& body : tower) fastest = std::max(fastest, body->GetVelocity().Length());
            };
            simulation.Pass(30, push);
            EXPECT_LT(fastest, 0.02f);
        }
}

TEST(Energy, ATowerThatAScriptWakesAgainAndAgainStandsStill)
{
    for (const int rate : { 20, 30 })
    {
        SCOPED_TRACE(testing::Message() << rate << " steps");
        Simulation simulation(rate);
        simulation.AddFloor();
        std::vector<Simulation::Body> tower;
        for (int n = 0; n < 10; ++n) tower.push_back(simulation.AddCube(10, { 0, n + 0.5f, 0 }));
        // Five seconds without forces let the tower come to rest before the pushes begin. After
        // that no time to settle is granted: speeds count from the first callback on.
        simulation.Pass(5);
        int step = 0;
        float fastest = 0;
        const auto push = [&]
        {
            if (++step % 10 == 0) tower.back()->AddForce(5, 0, 0);
            for (const Simulation::Body& body : tower) fastest = std::max(fastest, body->GetVelocity().Length());
        };
        simulation.Pass(10, push);
        EXPECT_LT(fastest, 0.02f);
    }
}

/// As many leave it as have struck it.
TEST(Energy, BlowsGoThroughALongRowOfBalls)
{
    constexpr int COUNT = 30;
    for (const int rate : { 20, 60, 120 })
        for (const int strikers : { 1, 2 })
        {
            Simulation simulation(rate);
            simulation.world->SetGravity(0, 0, 0);
            for (int n = 0; n < COUNT; ++n)
            {
                // The strikers start 0.3 back, touching each other, and at a speed of 3 meet the
                // row after 0.1 seconds. With 2 strikers, balls 28 and 29 should end up with 3 and
                // the rest with 0.
                const bool strikes = n < strikers;
                const Simulation::Body ball =
                    simulation.Add(CreateSphereCollider(0.5f), 1, { n - (strikes ? 0.3f : 0), 0, 0 });
                ball->SetElasticity(1);
                ball->SetFriction(0, 0);
                if (strikes) ball->SetVelocity(3, 0, 0);
            }
            simulation.Pass(1);
            for (int n = 0; n < COUNT; ++n)
                EXPECT_NEAR(simulation.bodies[n]->GetVelocity().x, n < COUNT - strikers ? 0 : 3, 0.3f)
                    << n << " of " << strikers << " at " << rate;
        }
}

/// They press each other all the more while it does, but are no heavier by that. On ice, it has most of its speed left.
TEST(Energy, BricksDoNotStopTheHeavyBallThatBreaksTheirWall)
{
    for (const int rate : { 20, 60, 120 })
    {
        Simulation simulation(rate);
        simulation.world->SetGravity(0, -20, 0);
        simulation.AddFloor()->SetFriction(0, 0);
        for (int n = 0; n < 150; ++n)
        {
            const int row = n / 10;
            const Vec3 place(n % 10 + row % 2 * 0.5f, 0.25f + row * 0.5f, 0);
            simulation.Add(CreateBoxCollider(1, 0.5f, 0.5f), 10, place)->SetElasticity(0.4f);
        }
        simulation.Pass(0.5f);
        // The ball's front is 4.75 from the wall, so at 15 it strikes after about 0.3 seconds and
        // has the rest of the second to break through.
        const Simulation::Body ball = simulation.Add(CreateSphereCollider(1), 800, { 4.7f, 3, -6 });
        ball->SetElasticity(0.4f);
        ball->SetVelocity(0, 0, 15);
        simulation.Pass(1);
        EXPECT_GT(ball->GetVelocity().z, 7.5f) << rate;
    }
}

TEST(Energy, LightCratesDoNotThrowUpWhatFallsOnThem)
{
    for (const int rate : { 20, 60 })
        for (const float mass : { 300, 1000, 3000 })
        {
            Simulation simulation(rate);
            simulation.AddFloor();
            for (int n = 0; n < 3; ++n) simulation.AddCube(1, { 0, 0.5f + n, 0 });
            simulation.Pass(1);
            const Simulation::Body load = simulation.AddCube(mass, { 0, 4.5f, 0 }); // a metre above them
            // The fall of one metre takes about 0.45 seconds. The watching begins only after it,
            // as the load's start at 4.5 would break the limit of 4 by itself. At rest it lies at
            // 3.5.
            simulation.Pass(0.5f);
            float top = 0;
            simulation.Pass(2, [&] { top = std::max(top, load->GetPosition().y); });
            EXPECT_LT(top, 4) << mass << " at " << rate;
        }
}

TEST(Energy, WhatAScriptPressesSomewhereOrHoldsUpRests)
{
    for (const int rate : { 20, 30, 60 })
        for (const float press : { 0.3f, 2.f, 20.f, 100.f }) // beside its weight
        {
            SCOPED_TRACE(testing::Message() << rate << " steps, " << press);
            Simulation simulation(rate);
            simulation.AddFloor();
            simulation.Add(CreateBoxCollider(4, 1, 4), 0, { 0, 5, 0 });
            const Simulation::Body held = simulation.Add(CreateSphereCollider(0.4f), 5, { 0, 4, 0 });
            const Simulation::Body lying = simulation.AddCube(5, { 9, 0.5f, 0 });
            const Simulation::Body thrown = simulation.AddCube(1, { 20, 2, 0 }),
                                   blown = simulation.AddCube(1, { 30, 2, 0 });
            const Simulation::Body hovering = simulation.AddCube(3, { 40, 2, 0 });
            for (const Simulation::Body& body : { thrown, blown }) body->SetVelocity(0, 9, 0);
            for (const Simulation::Body& body : { held, lying }) body->SetElasticity(0.4f);
            const auto push = [&]
            {
                // One weight keeps the ball in the air, and press times as much again holds it to
                // the ceiling, whose underside is at 4.5. With its radius of 0.4 it should rest at
                // 4.1.
                held->AddForce(0, 5 * GRAVITY * (1 + press), 0);
                lying->AddForce(5 * GRAVITY * std::min(press, 0.3f), -5 * GRAVITY * press, 0);
                // So small a force moves next to nothing. It shows whether a body that a script
                // pushes flies any differently from one that it leaves alone.
                blown->AddForce(0.001f, 0, 0);
                hovering->AddForce(0, 3 * GRAVITY, 0);
            };
            push();
            // Thrown up at 9, the two need about 1.8 seconds to come back to their height, so they
            // are compared in flight.
            simulation.Pass(1.5f, push);
            EXPECT_NEAR(thrown->GetPosition().y, blown->GetPosition().y, 0.001f);
            EXPECT_NEAR(thrown->GetVelocity().y, blown->GetVelocity().y, 0.001f);
            simulation.Pass(4, push);
            float fastest = 0;
            const auto measure = [&]
            {
                push();
                for (const Simulation::Body& body : { held, lying, hovering })
                    fastest = std::max(fastest, body->GetVelocity().Length());
            };
            simulation.Pass(2, measure);
            EXPECT_LT(fastest, 0.01f);
            EXPECT_NEAR(held->GetPosition().y, 4.1f, 0.01f);
            EXPECT_NEAR(hovering->GetPosition().y, 2, 0.001f);
        }
}

TEST(Energy, OnePushOfAScriptGivesItsSpeedToWhatLiesOrFlies)
{
    for (const int rate : { 20, 30, 60, 120 })
    {
        SCOPED_TRACE(rate);
        Simulation simulation(rate);
        simulation.AddFloor();
        const Simulation::Body lying = simulation.AddCube(5, { 0, 0.5f, 0 }),
                               flying = simulation.AddCube(5, { 9, 9, 0 });
        flying->SetGravityMode(false);
        simulation.Pass(1);
        // Over one step of 1 / rate, this force gives a mass of 5 the speed 2: at 20 steps, 200 *
        // 0.05 / 5.
        for (const Simulation::Body& body : { lying, flying }) body->AddForce(0, 5 * 2 * rate, 0);
        simulation.Step();
        simulation.Step();
        // Two steps are over when step is 1, yet only one step of gravity is taken off: the crate
        // that lay on the floor is expected to leave it with the full 2.
        for (int step = 1; step < 4; ++step, simulation.Step())
        {
            EXPECT_NEAR(lying->GetVelocity().y, 2 - GRAVITY * step / rate, 0.02f);
            EXPECT_NEAR(flying->GetVelocity().y, 2, 0.001f);
        }
    }
}

TEST(Energy, ALiftThatPressesAChainToTheCeilingShootsNothingAway)
{
    constexpr float SPEED = 12;
    for (const int rate : { 30, 60, 120 })
        for (unsigned seed = 1; seed <= 15; ++seed)
        {
            Simulation shaft(rate);
            std::minstd_rand random(seed * 7919);
            std::vector<std::shared_ptr<Joint>> joints;
            Simulation::Body last;
            for (int n = 0; n < 8; ++n)
            {
                const float mass = std::pow(10.f, random() % 1000 * 0.001f);
                const auto link = shaft.Add(CreateCapsuleCollider(0.1f, 0.5f), mass, { 0, 0.25f + n * 0.5f, 0 });
                if (last) joints.push_back(CreateBallAndSocketJoint({ 0, n * 0.5f, 0 }, last, link));
                last = link;
            }
            shaft.Add(CreateBoxCollider(6, 1, 6), 0, { 0, 5.5f, 0 });
            const auto lift = shaft.Add(CreateBoxCollider(5, 1, 5), 0, { 0, -0.5f, 0 });
            float fastest = 0;
            const auto rise = [&]
            {
                lift->Translate(0, SPEED / rate, 0);
                for (const auto& body : shaft.bodies) fastest = std::max(fastest, body->GetVelocity().Length());
            };
            // The chain is 4 long and the ceiling's underside is at 5. The lift rises by 4 in this
            // time and leaves 1 of room, so the straight chain has to buckle. At 30 steps the lift
            // moves 0.4 at a time.
            shaft.Pass(4 / SPEED, rise);
            EXPECT_LT(fastest, 3 * SPEED) << seed << " at " << rate;
        }
}

TEST(Energy, AStraightChainIsNotFlungByWhoWalksAwayWithItsEnd)
{
    // Each entry holds whether a player or a pivot pulls, the pace, and the speed that the links
    // must stay below.
    for (const auto& [walks, pace, limit] : { std::tuple(true, 4.f, 16.f), { true, 6, 32 }, { false, 4, 16 } })
        for (const int rate : { 20, 30, 60, 120 })
            for (const int links : { 2, 3, 8 })
            {
                Simulation quay(rate);
                const auto post = quay.Add(CreateBoxCollider(0.3f, 2, 0.3f), 0, { 0, 1, 0 });
                quay.AddFloor();
                const Vec3 start(0, 0, links * 0.5f + 1);
                const auto puller = walks ? quay.AddPlayer(start) : CreatePivot(quay.world);
                puller->SetPosition(start);
                std::vector<std::shared_ptr<Joint>> joints;
                std::vector<Simulation::Body> chain{ post };
                // The joint is made before push_back, since it needs the old size and back of the
                // chain. With only the post in it, the joint lies at z = 0.25, and each later one
                // 0.5 further.
                const auto join = [&](const Simulation::Body& next)
                {
                    joints.push_back(
                        CreateBallAndSocketJoint({ 0, 1, chain.size() * 0.5f - 0.25f }, chain.back(), next));
                    chain.push_back(next);
                };
                for (int n = 1; n <= links; ++n)
                    join(quay.Add(CreateBoxCollider(0.1f, 0.1f, 0.45f), 1, { 0, 1, n * 0.5f }));
                join(puller);
                float fastest = 0, fastestpuller = 0;
                const auto pull = [&](float speed)
                {
                    fastestpuller = std::max(fastestpuller, puller->GetVelocity().Length());
                    if (walks)
                        puller->SetInput(0, speed);
                    else
                        puller->Translate(0, 0, speed / rate);
                    for (int n = 1; n <= links; ++n) fastest = std::max(fastest, chain[n]->GetVelocity().Length());
                };
                quay.Pass(0.5f);
                // The chain is already straight and cannot follow. In 2 seconds at pace 4 the
                // puller would get 8 away, and the overstretched joints must not turn that into
                // speed.
                quay.Pass(2, [&] { pull(pace); });
                for (int n = 1; n <= links; ++n) // torn, but between the two
                    EXPECT_LT(std::abs(chain[n]->GetPosition().x), 1) << links << " at " << rate;
                // The puller comes back until it is 0.3 nearer to the post than at its start,
                // which gives the chain some slack, and stops there. Now the joints have to close
                // again.
                quay.Pass(5, [&] { pull(puller->GetPosition().z > start.z - 0.3f ? -pace : 0); });
                EXPECT_LT(fastest, limit) << links << " at " << rate;
                EXPECT_LT(fastestpuller, pace + 0.1f) << links << " at " << rate; // nor does it fling him
                // Joints sit 0.25 from a link's centre, so the far end of one link and the near
                // end of the next must coincide. The joints to the post and to the puller are not
                // looked at.
                for (int n = 1; n < links; ++n)
                {
                    const Vec3 end = TransformPoint({ 0, 0, 0.25f }, chain[n], nullptr);
                    EXPECT_TRUE(Near(TransformPoint({ 0, 0, -0.25f }, chain[n + 1], nullptr), end, 0.05f))
                        << links << " at " << rate;
                }
            }
}
