/*
 * Supplies what the world tests share: a fixture with a world, a log and a small target to draw
 * to, and a component whose reactions are set as functions. A test moves its world on with Step,
 * draws with Frame and looks at the entities in between. When it ends, errors left in the log make
 * it fail.
 */
#pragma once

#include "Entities/Component.h"
#include "Entities/Pivot.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Models/Primitives.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "World/World.h"

#include <gmock/gmock.h>

namespace Corvane
{

/// A component that does what a test tells it to.
struct Behaviour : Component
{
    void Update() override { onupdate ? onupdate() : Component::Update(); }
    void Collide(const std::shared_ptr<Entity>& other, const Vec3& position, const Vec3& normal, float) override
    {
        touched.push_back(other.get());
        if (oncollide) oncollide(position, normal);
    }

    std::function<void()> onupdate;
    std::function<void(const Vec3& position, const Vec3& normal)> oncollide;
    // Plain pointers, so that the record keeps no entity alive. They may outlast their entities
    // and serve for comparing only.
    std::vector<const Entity*> touched;
};

inline std::shared_ptr<Behaviour> AddBehaviour(const std::shared_ptr<Entity>& entity,
                                               std::function<void()> onupdate = nullptr)
{
    auto behaviour = std::make_shared<Behaviour>();
    behaviour->onupdate = std::move(onupdate);
    entity->AppendComponent(behaviour);
    return behaviour;
}

/// A world without a window.
class WorldTest : public testing::Test
{
protected:
    void TearDown() override
    {
        // A test that provokes errors has to clear the log itself before it gets here.
        ResetLua();
        EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
    }

    void Step(int count)
    {
        for (int i = 0; i < count; i++) world->Update();
    }

    /// Everything that a frame does but drawing.
    void Frame(const std::shared_ptr<World>& of)
    {
        // Made at the first frame, so tests that only update create no buffer; later frames of
        // whichever world reuse it.
        if (!target) target = CreateTextureBuffer(8, 8);
        of->Render(target);
    }
    void Frame() { Frame(world); }

    std::shared_ptr<Model> MakeBox(const Vec3& position, float mass = 0)
    {
        auto box = CreateBox(world);
        box->SetPosition(position);
        if (mass > 0) box->SetMass(mass);
        return box;
    }

    /// Its top is at height 0.
    std::shared_ptr<Model> MakeFloor()
    {
        auto floor = CreateBox(world, 20, 1, 20);
        // The box is 1 high, so its top is at -0.5 + 0.5 = 0, and a unit box resting on it has its
        // centre at 0.5.
        floor->SetPosition(0, -0.5f, 0);
        floor->SetCollisionType(COLLISION_SCENE);
        return floor;
    }

    // Declared before the world, so it is built first and destroyed after it.
    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Framebuffer> target;
};

}
