/*
 * Times scripts that read a list of an engine object item by item. `MakeOwner` builds an object
 * whose list has the wanted length and makes it the global `owner`; `ReadByIndex` then defines a
 * loop over that list and runs it. The rate of items should be the same at each length.
 */
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Window.h"
#include "Physics/Collider.h"
#include "Tests/Support/Script.h"
#include "World/World.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

/// With balls that lie on a floor.
std::shared_ptr<World> MakeContacts(size_t count)
{
    // Static, so the bodies outlive the call; without an owner here they would be released before
    // the script reads their contacts.
    static std::vector<std::shared_ptr<Entity>> bodies;
    const auto world = CreateWorld();
    const auto add = [&](std::shared_ptr<Collider> shape, const Vec3& place)
    {
        bodies.push_back(CreatePivot(world));
        bodies.back()->SetCollider(std::move(shape));
        bodies.back()->SetPosition(place);
    };
    add(CreateBoxCollider(500, 1, 500), Vec3(100, -0.5f, 100));
    for (size_t i = 0; i < count; ++i)
    {
        // A hundred balls to a row, 2 apart and 0.5 above the floor's top: ball 250 starts at
        // (100, 0.5, 4).
        add(CreateSphereCollider(0.5f), Vec3(2.0f * (i % 100), 0.5f, 2.0f * (i / 100)));
        bodies.back()->SetCollisionType(COLLISION_PROP);
        bodies.back()->SetMass(1);
    }
    // Contacts appear only as the world is updated; the limit of 100 steps ends the wait even if
    // some never do.
    for (int step = 0; step < 100 && world->CountCollisions() < count; ++step) world->Update();
    return world;
}

/// Gives scripts an `owner` with a list of that name and length.
void MakeOwner(const std::string& list, int count)
{
    static const auto world = CreateWorld();
    if (list == "collisions") return SetLuaGlobal("owner", MakeContacts(count));
    if (list == "particles") return SetLuaGlobal("owner", CreateParticleEmitter(world, count));
    if (list == "items")
    {
        static const auto window = CreateWindow(u"", 0, 0, 400, 700);
        static const auto gui = CreateInterface(window);
        const auto box = CreateListBox(0, 0, 400, 700, gui->background);
        for (int i = 0; i < count; ++i) box->AddItem(u"Entry");
        return SetLuaGlobal("owner", box);
    }
    const auto entity = CreatePivot(world);
    for (int i = 0; i < count; ++i)
    {
        // Counting from 100000 makes the tags distinct and equally long.
        if (list == "tags")
            entity->AddTag(WString(100000 + i));
        else
            CreatePivot(world)->SetParent(entity);
    }
    SetLuaGlobal("owner", entity);
}

/// The time for an item should not depend on their number.
void ReadByIndex(benchmark::State& state, const char* list)
{
    const auto count = static_cast<int>(state.range(0));
    MakeOwner(list, count);
    const std::string name = std::string("owner.") + list;
    // Lua evaluates the `#` once, but looks up `owner` and its list anew for each item, so the
    // cost of fetching the list is part of the figure.
    RunLua("function Read() for i = 1, #" + name + " do local item = " + name + "[i] end end");
    const auto read = GetLuaGlobal<LuaFunction>("Read");
    for (auto _ : state) CallLuaFunction(read);
    state.SetItemsProcessed(state.iterations() * count);
}

}

BENCHMARK_CAPTURE(ReadByIndex, Kids, "kids")->RangeMultiplier(4)->Range(256, 4096);
BENCHMARK_CAPTURE(ReadByIndex, Tags, "tags")->RangeMultiplier(4)->Range(256, 4096);
BENCHMARK_CAPTURE(ReadByIndex, Collisions, "collisions")->RangeMultiplier(4)->Range(256, 4096);
BENCHMARK_CAPTURE(ReadByIndex, Particles, "particles")->RangeMultiplier(4)->Range(256, 4096);
BENCHMARK_CAPTURE(ReadByIndex, Items, "items")->RangeMultiplier(4)->Range(256, 4096);
