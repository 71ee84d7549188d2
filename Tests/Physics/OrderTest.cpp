/*
 * Makes the same random scene twice, once with its setters called in a fixed sequence and once
 * shuffled after a run of detours, and expects both to move alike. A Plan holds the final values
 * of one body, and both yards read the same plans, so that only the calls differ. Either way
 * joints are made after the bodies are placed, and bodies turn static last. The other test drops a
 * cylinder and expects the same end whether other things were added before or after it.
 */
#include "Physics/Joint.h"
#include "Tests/Physics/Simulation.h"

#include <random>

using namespace Corvane;

namespace
{

using Body = Simulation::Body;
using Dice = std::mt19937;

// The roll is cut to 10000 steps, so low can come up but high can't: between 1 and 5 a roll of
// 2500 gives 2, and the largest, 9999, gives 4.9996.
float Between(Dice& dice, float low, float high)
{
    return low + (high - low) * static_cast<float>(dice() % 10000) / 10000;
}

Vec3 PointIn(Dice& dice, float reach)
{
    const float x = Between(dice, -reach, reach), y = Between(dice, -reach, reach);
    return { x, y, Between(dice, -reach, reach) };
}

/// What a body is to be, whatever comes in between.
struct Plan
{
    // Slots lie 8 apart and the offset is at most 1 on each axis, so slot 3 starts with x between
    // 23 and 25. The slot read here is the parameter, as the member is set only after place.
    explicit Plan(Dice& dice, int slot) : place(Vec3(slot * 8.f, 50, 0) + PointIn(dice, 1)), slot(slot)
    {
        turn = PointIn(dice, 80);
        scale = Vec3(Between(dice, 0.5f, 2));
        velocity = PointIn(dice, 4);
        spin = PointIn(dice, 2);
        mass = Between(dice, 1, 5);
        balanced = dice() % 4 == 0;
        walks = dice() % 4 == 0;
        ends = dice() % 5 == 0;
        hangs = !walks && dice() % 3 == 0;
    }

    Vec3 place, turn, scale, velocity, spin;
    float mass;
    int slot;
    bool balanced, walks, ends, hangs;
};

/// A random scene that is made twice: in the plain order, or shuffled and with detours.
class Yard : public Simulation
{
public:
    explicit Yard(const std::vector<Plan>& plans) : plans(plans)
    {
        parent->SetPosition(3, 2, 1);
        parent->SetRotation(0, 40, 0);
        for (size_t n = 0; n < plans.size(); ++n) bodies.push_back(CreatePivot(world));
    }

    void MakePlainly()
    {
        for (size_t n = 0; n < plans.size(); ++n)
            for (int change = 0; change < CHANGES; ++change) Apply(change, n);
        Join();
        Staticize();
    }

    void MakeInAnyOrder(Dice& dice)
    {
        for (int detour = 0; detour < 100; ++detour)
        {
            Stray(dice, *bodies[dice() % bodies.size()]);
            Apply(SCALE + dice() % (SPEED - SCALE),
                  dice() % bodies.size()); // a place or a speed that it has already is no change
            if (dice() % 8 == 0) Step();
        }
        Step();
        world->Pause();
        Step();
        world->Resume();
        // The world isn't stepped again before the compared time, so what the detours left behind
        // is replaced while nothing moves.
        ApplyShuffled(dice, PARENT, SHAPE);
        Join();
        ApplyShuffled(dice, SHAPE, CHANGES);
        Staticize();
    }

private:
    // The order has a meaning, since ranges with an exclusive end are cut from it. PARENT up to
    // SHAPE is done before the joints are made, SHAPE up to CHANGES after them, and SCALE up to
    // SPEED is what a detour may set early.
    enum Change
    {
        PARENT,
        PLACE,
        TURN,
        SCALE,
        SHAPE,
        MODE,
        MASS,
        SPEED,
        CHANGES
    };

    void ApplyShuffled(Dice& dice, int first, int end)
    {
        std::vector<std::pair<int, size_t>> changes;
        for (size_t n = 0; n < plans.size(); ++n)
            for (int change = first; change < end; ++change) changes.emplace_back(change, n);
        // Fisher-Yates: from the back, each entry changes places with itself or one before it. The
        // list mustn't be empty, as size() - 1 would wrap around.
        for (size_t n = changes.size() - 1; n > 0; --n) std::swap(changes[n], changes[dice() % (n + 1)]);
        for (const auto& [change, n] : changes) Apply(change, n);
    }

    // Takes its values from the plan and n alone, so calling it again asks for the same thing. Of
    // 12 bodies, 0, 3, 6 and 9 get the parent; odd ones get the cube, even ones the ball.
    void Apply(int change, size_t n)
    {
        Entity& body = *bodies[n];
        const Plan& plan = plans[n];
        switch (change)
        {
        case PARENT: return body.SetParent(n % 3 ? nullptr : parent);
        case PLACE: return body.SetPosition(plan.place, true);
        case TURN: return body.SetRotation(Quat(plan.turn), true);
        case SCALE: return body.SetScale(plan.scale);
        case SHAPE: return body.SetCollider(n % 2 ? cube : ball);
        case MODE: return body.SetPhysicsMode(plan.walks ? PHYSICS_PLAYER : PHYSICS_RIGIDBODY);
        case MASS:
            if (plan.balanced) return body.SetMass(plan.mass, 0.2f, 0, 0, 1, 2, 3);
            return body.SetMass(plan.mass);
        default: body.SetVelocity(plan.velocity); body.SetAngularVelocity(plan.spin);
        }
    }

    /// Something else on the way.
    void Stray(Dice& dice, Entity& body)
    {
        // Whatever is changed here has to be among the changes of Apply too, or the detour would
        // be carried into the comparison.
        switch (dice() % 8)
        {
        case 0: return body.SetPosition(PointIn(dice, 9));
        case 1: return body.SetRotation(PointIn(dice, 90));
        case 2: return body.SetScale(Between(dice, 0.5f, 2));
        case 3: return body.SetCollider(dice() % 2 ? mesh : nullptr);
        case 4: return body.SetPhysicsMode(dice() % 2 ? PHYSICS_DISABLED : PHYSICS_PLAYER);
        case 5: return body.SetMass(static_cast<float>(dice() % 3));
        case 6: return body.SetVelocity(PointIn(dice, 9));
        default: return body.SetParent(dice() % 2 ? parent : nullptr);
        }
    }

    /// To where they are: that has to come before.
    void Join()
    {
        for (size_t n = 0; n < plans.size(); ++n)
            if (plans[n].hangs)
                joints.push_back(CreateHingeJoint(plans[n].place + Vec3(0, 1, 0), { 1, 0, 0 }, nullptr, bodies[n]));
    }

    /// After which nothing else has any effect.
    void Staticize()
    {
        for (size_t n = 0; n < plans.size(); ++n)
            if (plans[n].ends) bodies[n]->Staticize();
    }

    // Only a reference, so the plans have to outlive the yard.
    const std::vector<Plan>& plans;
    // Kept out of bodies, whose indexes have to match those of the plans.
    const Body parent = CreatePivot(world);
    const std::shared_ptr<Collider> cube = CreateBoxCollider(1, 1, 1), ball = CreateSphereCollider(0.5f, 0.3f, 0, 0);
    const std::shared_ptr<Collider> mesh = CreateMeshBox(Vec3(1));
    std::vector<std::shared_ptr<Joint>> joints;
};

}

TEST(Order, OfCallsDoesNotMatter)
{
    for (unsigned seed = 1; seed <= 40; ++seed)
    {
        SCOPED_TRACE(seed);
        Dice dice(seed);
        std::vector<Plan> plans;
        for (int slot = 0; slot < 12; ++slot) plans.emplace_back(dice, slot);
        Yard plain(plans), shuffled(plans);
        plain.MakePlainly();
        // The dice go on from where the plans ended, so the detours can't alter what is planned.
        shuffled.MakeInAnyOrder(dice);
        plain.Pass(0.5f);
        shuffled.Pass(0.5f);
        for (size_t n = 0; n < plans.size(); ++n)
        {
            const Entity &a = *plain.bodies[n], &b = *shuffled.bodies[n];
            ASSERT_TRUE(Near(b.GetPosition(true), a.GetPosition(true), 0.01f)) << n;
            ASSERT_TRUE(Near(b.GetMatrix().i.xyz(), a.GetMatrix().i.xyz(), 0.01f)) << n;
            ASSERT_TRUE(Near(b.GetVelocity(), a.GetVelocity(), 0.01f)) << n;
        }
    }
}

TEST(Order, OfOthersDoesNotMatterToAThingByItself)
{
    for (int seed = 0; seed < 12; ++seed)
    {
        std::vector<Vec3> ends;
        for (const bool last : { false, true })
        {
            // Seeded anew in both runs, so that the can starts from the same place with the same
            // turn.
            Dice dice(seed);
            Simulation simulation;
            const auto addothers = [&]
            {
                for (int n = 0; n < 3; ++n) simulation.AddCube(1, { 12, 3 + 2.f * n, 12 });
                simulation.AddField([](float x, float z) { return std::sin(x) * std::cos(z); });
            };
            if (!last) addothers();
            const Vec3 place = PointIn(dice, 5) + Vec3(0, 8, 0), turn = PointIn(dice, 180);
            const auto can = simulation.Add(CreateCylinderCollider(0.4f, 1), 5, place, turn);
            if (last) addothers();
            simulation.Pass(4);
            ends.push_back(can->GetPosition());
        }
        EXPECT_EQ(ends[0], ends[1]) << seed;
    }
}
