/*
 * Gives physics tests a world of their own, with helpers to fill it, run it and compare positions.
 * The Add functions make entities and keep them in bodies. Time goes on only through Step, which
 * Pass and FallsAsleep call in a loop.
 */
#pragma once

#include "Entities/EntitySpaces.h"
#include "Entities/Pivot.h"
#include "Math/Math.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "PluginSDK/half.h"
#include "Rendering/Statistics.h"
#include "World/World.h"

#include <gtest/gtest.h>

namespace Corvane
{

constexpr float GRAVITY = 9.81f, RADIANS = 0.017453293f;

// Measures the straight distance, not each axis. A distance that is not a number fails, as the
// comparison with it is false.
inline testing::AssertionResult Near(const Vec3& actual, const Vec3& expected, float tolerance)
{
    if (actual.DistanceToPoint(expected) <= tolerance) return testing::AssertionSuccess();
    return testing::AssertionFailure() << actual.ToString().ToUtf8().c_str() << " is not "
                                       << expected.ToString().ToUtf8().c_str();
}

inline std::vector<Vec3> BoxCorners(const Vec3& size, const Vec3& center = {})
{
    std::vector<Vec3> corners;
    // Each bit of k picks the side on one axis: 5 is 101 in binary, so x and z are at +0.5 and y
    // is at -0.5 of the size.
    for (int k = 0; k < 8; ++k) corners.push_back(center + size * (Vec3(k & 1, k >> 1 & 1, k >> 2) - 0.5f));
    return corners;
}

inline std::shared_ptr<Collider> CreateMeshBox(const Vec3& size, const Vec3& center = {})
{
    return CreateMeshCollider(CreateBoxCollider(size, center)->physicsshape->GetFaces());
}

/// A world that is never drawn. Its time is that of its steps.
struct Simulation
{
    using Body = std::shared_ptr<Entity>;

    explicit Simulation(int frequency = 60, int substeps = 1) : frequency(frequency), substeps(substeps)
    {
        world->SetGravity(0, -GRAVITY, 0);
    }

    /// Without damping and bounce, so that the formulas hold.
    Body Add(const std::shared_ptr<Collider>& collider, float mass, const Vec3& position, const Vec3& rotation = {})
    {
        const Body body = bodies.emplace_back(CreatePivot(world));
        body->SetPosition(position);
        body->SetRotation(rotation);
        body->SetCollisionType(COLLISION_PROP);
        body->SetCollider(collider);
        body->SetMass(mass);
        body->SetDamping(0, 0);
        body->SetElasticity(0);
        return body;
    }

    Body AddCube(float mass, const Vec3& position) { return Add(CreateBoxCollider(1, 1, 1), mass, position); }
    // The middle lies half the height below 0, which puts the upper side at 0.
    Body AddFloor() { return Add(CreateBoxCollider(100, 1, 100), 0, { 0, -0.5f, 0 }); }

    Body AddPlayer(const Vec3& position)
    {
        const Body body = bodies.emplace_back(CreatePivot(world));
        body->SetPosition(position);
        body->SetPhysicsMode(PHYSICS_PLAYER);
        body->SetCollisionType(COLLISION_PLAYER);
        body->SetMass(70);
        return body;
    }

    /// 32 by 32 cells around the origin.
    Body AddField(const std::function<float(float x, float z)>& height)
    {
        const auto collider = CreateHeightfieldCollider({ 32, 1, 32 });
        auto samples = std::make_shared<std::vector<uint16_t>>();
        // x runs fastest, and both go from -16 to 15: sample 33 is x = -15, z = -15.
        for (int n = 0; n < 32 * 32; ++n) samples->push_back(FloatToHalf(height(n % 32 - 16, n / 32 - 16)));
        world->physicsmanager->Post(collider->physicsshape, &Physics::PhysicsShape::SetHeightFieldElevations, 0, 0, 32,
                                    32, samples);
        return Add(collider, 0, {});
    }

    // Empties the caller's pointer before the search, so it has to be a copy: an element of bodies
    // itself would no longer be found.
    void Remove(Body& body) { std::erase(bodies, std::exchange(body, nullptr)); }

    /// Results come one step late.
    void Step() { world->Update(frequency, 0, 1, substeps); }

    void Pass(float seconds, const std::function<void()>& eachstep = nullptr)
    {
        // Rounded to whole steps: 0.1 seconds at 60 a second are 6.
        for (int step = Round(seconds * frequency); step > 0; --step)
        {
            Step();
            if (eachstep) eachstep();
        }
    }

    bool FallsAsleep(float seconds = 10)
    {
        world->RecordStats(true);
        // Goes first because a count that still reads 0 would end the loop below at once.
        Pass(0.1f);
        for (int step = 0; step < seconds * frequency && world->physicsstats.activebodies > 0; ++step) Step();
        return world->physicsstats.activebodies == 0;
    }

    const int frequency, substeps;
    // Declared before bodies, so that the list of bodies is destroyed first.
    std::shared_ptr<World> world = CreateWorld();
    std::vector<Body> bodies;
};

}
