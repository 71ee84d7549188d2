/*
 * Sets up what the entity tests share: a world without a window, Lua access to it, and short
 * makers for pivots and colliding boxes. GoogleTest builds a new fixture for each test, so neither
 * entities nor the random sequence carry over. Make does the basic work, MakeSolid adds a collider
 * to its result, and Step lets the world run.
 */
#pragma once

#include "Entities/Pivot.h"
#include "Files/System.h"
#include "Physics/Collider.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "World/World.h"

#include <random>

namespace Corvane
{

/// A world without a window. Scripts know it as `world`.
class EntityFixture : public testing::Test
{
protected:
    void TearDown() override { ResetLua(); }

    testing::AssertionResult Script(const std::string& code)
    {
        SetLuaGlobal("world", world);
        return RunLua(code);
    }

    std::shared_ptr<Entity> Make(const std::shared_ptr<Entity>& parent = nullptr, const Vec3& position = {})
    {
        const auto pivot = CreatePivot(world);
        pivot->SetPosition(position);
        // Keeps the local values, so position is meant relative to parent.
        pivot->SetParent(parent, false);
        return pivot;
    }

    /// A pivot that collides and is picked as a box.
    std::shared_ptr<Entity> MakeSolid(const Vec3& position, const Vec3& size = Vec3(1), float mass = 0)
    {
        const auto solid = Make(nullptr, position);
        solid->SetCollider(CreateBoxCollider(size));
        solid->SetCollisionType(COLLISION_PROP);
        solid->SetPickMode(PICK_COLLIDER);
        solid->SetMass(mass);
        return solid;
    }

    void Step(int count = 1)
    {
        for (int i = 0; i < count; i++) world->Update();
    }

    float Number(float min, float max) { return std::uniform_real_distribution(min, max)(random); }
    Vec3 Vector(float min, float max) { return { Number(min, max), Number(min, max), Number(min, max) }; }
    bool Chance(float share = 0.5f) { return Number(0, 1) < share; }

    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    // The fixed seed repeats the same random rounds on each run, so a failing one comes back.
    std::mt19937 random{ 12 };
};

inline testing::AssertionResult Near(const Vec3& a, const Vec3& b, float tolerance = 1e-3f)
{
    // A NaN distance compares false and so counts as a failure.
    if (a.DistanceToPoint(b) <= tolerance) return testing::AssertionSuccess();
    return testing::AssertionFailure() << a.ToString().ToUtf8().c_str() << " is not " << b.ToString().ToUtf8().c_str();
}

inline testing::AssertionResult Near(const Mat4& a, const Mat4& b, float tolerance = 1e-3f)
{
    // Only xyz is compared, with the tolerance applied to each row by itself.
    for (int row = 0; row < 4; row++)
        if (auto result = Near(a[row].xyz(), b[row].xyz(), tolerance); !result) return result << " in row " << row;
    return testing::AssertionSuccess();
}

}
