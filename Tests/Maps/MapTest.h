/*
 * Provides the fixture that the map tests build on, with a component that records what happens to
 * it. The constructor registers Spy as a component factory, so that maps which name it can be
 * loaded. A test then writes entities as JSON or puts live ones into a scene, loads the result and
 * compares saved files by their two parts, the JSON and the binary rest.
 */
#pragma once

#include "Entities/Component.h"
#include "Entities/Pivot.h"
#include "Files/Json.h"
#include "Models/Primitives.h"
#include "Models/Model.h"
#include "Tests/Support/MirrorTest.h"
#include "World/Scenes/Prefab.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

namespace Corvane
{

using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Notes the calls that it gets in `journal`. Maps know it as "Spy".
struct Spy : Component
{
    // Shared by all spies and emptied by MapTest's constructor, so that calls from one test do not
    // show up in the next.
    static inline std::vector<std::string> journal;

    Spy() { name = u"Spy"; }

    void Note(const std::string& call) { journal.push_back(call + " " + std::string(GetEntity()->name.ToUtf8())); }
    void Start() override { Note("start"); }

    bool Load(quillmere::table& properties, std::shared_ptr<Stream>, std::shared_ptr<Scene> scene, int,
              std::shared_ptr<Object>) override
    {
        Note("load");
        values = properties.Copy(true);
        target = scene->GetEntity(values["target"].text);
        return true;
    }

    bool Save(quillmere::table& properties, std::shared_ptr<Stream>, std::shared_ptr<Scene>, int,
              std::shared_ptr<Object>) override
    {
        // Hands over the values even when `refuses` makes the save report failure.
        properties = values;
        return !refuses;
    }

    std::any CallMethod(const std::shared_ptr<Component>&, const WString& method, const std::vector<std::any>&) override
    {
        inputs.push_back(method.ToUtf8());
        return {};
    }

    quillmere::table values;
    std::weak_ptr<Entity> target;
    std::vector<std::string> inputs;
    bool refuses = false;
};

class MapTest : public MirrorTest
{
protected:
    MapTest()
    {
        Spy::journal.clear();
        ComponentFactories()[u"Spy"] = [] { return std::make_shared<Spy>(); };
    }

    void TearDown() override
    {
        ComponentClasses().clear();
        MirrorTest::TearDown();
    }

    static std::shared_ptr<Spy> AddSpy(const std::shared_ptr<Entity>& entity)
    {
        const auto spy = std::make_shared<Spy>();
        entity->AppendComponent(spy);
        return spy;
    }

    // Expects the spy as first component: at() throws if there is none, the cast if it is of
    // another type.
    static Spy& GetSpy(const std::shared_ptr<Entity>& entity) { return dynamic_cast<Spy&>(*entity->components.at(0)); }

    static std::shared_ptr<Scene> MakeScene(std::initializer_list<std::shared_ptr<Entity>> entities)
    {
        const auto scene = CreateScene();
        for (const auto& entity : entities) scene->AddEntity(entity);
        return scene;
    }

    static void PutEntities(const std::string& file, const std::string& objects)
    {
        Put(file, R"({ "scene": { "entities": [)" + objects + "] } }");
    }

    std::shared_ptr<Scene> LoadEntities(const std::string& objects, int flags = LOAD_DEFAULT)
    {
        PutEntities("made.corvane", objects);
        return LoadMap(world, u"made.corvane", flags);
    }

    /// A saved file as any other program would read it: the document without "base", and all from the zero byte on.
    static std::pair<json, std::string> Split(const std::string& file)
    {
        const std::string bytes = Get(file);
        // Without a zero byte find() gives npos, and min() turns that into the file's size: the
        // whole file is JSON and the second part is empty.
        const size_t end = std::min(bytes.find('\0'), bytes.size());
        json document = json::parse(bytes.substr(0, end));
        document["scene"].erase("base");
        return { document, bytes.substr(end) };
    }

    static void ExpectSameMap(const std::string& one, const std::string& other)
    {
        // The diff of equal documents is an empty patch, "[]". Cutting it at 2000 characters keeps
        // a failure readable, and EXPECT_TRUE keeps the binary part out of the output.
        EXPECT_EQ(json::diff(Split(one).first, Split(other).first).dump().substr(0, 2000), "[]");
        EXPECT_TRUE(Split(one).second == Split(other).second);
    }

    std::shared_ptr<World> world = CreateWorld();
};

}
