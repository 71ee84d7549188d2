/*
 * Turns an old binary map into a scene. The load reads the properties, the entities and the
 * terrain, and only then applies the environment to the world. Afterwards it dissolves marked
 * entities, merges brushes and finishes the prefab instances. Damage found by the reader surfaces
 * as an exception, which ends the load with a printed message and a null result.
 */
#include "World/Scenes/LegacyScene.h"

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "World/Scenes/LegacyReader.h"
#include "World/Scenes/MapFile.h"
#include "World/Scenes/Prefab.h"
#include "World/World.h"

#include <optional>
#include <set>

namespace Corvane
{

using Core::LegacyReader;
using Core::LegacyScene;
using quillmere::table;

namespace
{

/// Notes a file as being read. A map may name any map as a prefab, itself too.
class OpenMap
{
public:
    explicit OpenMap(const WString& path) : key(AssetKey(path))
    {
        // Throwing here means that this object's destructor never runs, so the key stays in the
        // set for the outer load that put it there.
        if (!keys.insert(key).second) throw LegacyReader::Error("Scene file refers to itself.");
    }
    OpenMap(const OpenMap&) = delete;
    ~OpenMap() { keys.erase(key); }

private:
    // Shared by all loads, so that a nested one sees the files that the loads around it have open.
    static inline std::set<WString> keys;
    const WString key;
};

struct Environment
{
    Vec3 ambientlight;
    float gravity = 0;
    WString skybox;
    bool fog = false;
    Vec4 fogcolor;
    Vec2 fogangle, fogrange;
};

/// Pairs of square images, each with all its smaller levels.
void SkipImages(LegacyReader& file)
{
    const int size = file.ReadInt(), pairs = file.ReadCount(8);
    if (pairs == 0) return;
    // A size below 1 must not reach the loop: a negative one would turn into a huge unsigned
    // number.
    file.Require(size >= 1);
    uint64_t pixels = 0;
    // A size of 4 gives 16 + 4 + 1 = 21 pixels, so one pair takes 21 * 2 * 4 = 168 bytes. The sum
    // fits into 64 bits for any int.
    for (uint64_t side = size; side >= 1; side /= 2) pixels += side * side;
    file.Skip(pixels, uint64_t(pairs) * 2 * 4);
}

Environment ReadProperties(LegacyReader& file)
{
    Environment environment;
    environment.ambientlight = file.Read<Vec3>();
    file.SkipWords(2);
    environment.gravity = file.ReadFloat();
    file.SkipWords(2 + 4 * 9);
    if (file.version >= 22) file.ReadLine();
    if (file.version == 23 || file.version == 24) file.ReadLine();
    // An entry takes at least 9 bytes: a line of one byte or more and two words.
    for (int n = file.version >= 25 ? file.ReadCount(9) : 0; n > 0; n--)
    {
        file.ReadLine();
        file.SkipWords(2);
    }
    if (file.version >= 27) environment.skybox = file.ReadLine();
    file.SkipWordsSince(27, 2);
    file.SkipWordsSince(32, 6);
    // Older maps leave the fog at its defaults, and ApplyEnvironment checks the version again so
    // as not to pass these on.
    if (file.version < 43) return environment;
    environment.fog = file.ReadBool();
    environment.fogcolor = file.Read<Vec4>();
    environment.fogangle = file.Read<Vec2>();
    environment.fogrange = file.Read<Vec2>();
    return environment;
}

std::shared_ptr<Texture> LoadSkybox(const WString& path)
{
    if (path.empty()) return nullptr;
    if (ExtractExt(path).Lower() != u"mat") return LoadTexture(path);
    const auto material = LoadMaterial(path);
    // A material serves only as the way to its texture. Null means that there is no skybox to set.
    return material ? material->GetTexture() : nullptr;
}

template<class Vector>
table ToArray(const Vector& vector)
{
    return table::FromJson(MapFile::ToNumbers(vector));
}

/// Gravity and fog are only told to the application.
void ApplyEnvironment(const Environment& environment, int version, World* world, Scene& scene)
{
    scene.ambientlight = environment.ambientlight; // a save writes the scene's
    table& extras = scene.extras;
    extras["ambientlight"] = ToArray(environment.ambientlight);
    // The file has a single number for gravity, which becomes the y of a vector: -9.8 is stored as
    // 0, -9.8, 0.
    extras["gravity"] = ToArray(Vec3(0, environment.gravity, 0));
    // Without a world the scene still gets its ambient light and gravity, but neither skybox nor
    // fog.
    if (!world) return;
    world->SetAmbientLight(environment.ambientlight);
    // A skybox that is named but does not load leaves the world's map alone, and its path is noted
    // among the scene's lost things.
    if (const auto skybox = LoadSkybox(environment.skybox))
        world->SetEnvironmentMap(skybox);
    else if (!environment.skybox.empty())
        scene.lost["skybox"]["path"] = std::string(environment.skybox.ToUtf8());
    if (version < 43) return;
    extras["fogmode"] = environment.fog;
    extras["fogcolor"] = ToArray(environment.fogcolor);
    extras["fogangle"] = ToArray(environment.fogangle);
    extras["fogrange"] = ToArray(environment.fogrange);
}

/// They keep their places in the world, and their order.
void HandKidsToParent(Entity& entity)
{
    const auto parent = entity.GetParent();
    // A copy, because the entity's own list changes while its kids move out.
    const auto kids = entity.kids;
    for (auto kid = kids.rbegin(); kid != kids.rend(); ++kid) (*kid)->SetParent(parent); // the last leaves fastest
    // Kids A, B, C arrive behind the parent's own as C, B, A; turning that tail round restores
    // their order. Without a parent they become roots and there is no list to mend.
    if (parent) std::reverse(parent->kids.end() - std::ssize(kids), parent->kids.end());
}

}

std::shared_ptr<Scene> LoadLegacyMap(std::shared_ptr<World> world, std::shared_ptr<Stream> stream, int flags)
{
    if (!stream) return nullptr;
    try
    {
        // Held until the function returns, so it covers the prefabs that are loaded while the
        // entities are read.
        const OpenMap open(stream->path);
        const DocumentScope document(MapFile::GetTrustedPlace(stream));
        LegacyReader file(stream);
        LegacyScene::Reading reading{ file, std::move(world), flags };
        const auto scene = std::make_shared<LegacyScene>();
        scene->path = stream->path;
        scene->ReadScen(reading);
        stream->Close();
        scene->Dissolve();
        // With LOAD_SKIP_STATIC the step still runs, but is told not to merge.
        scene->CollapseBrushes(!(flags & LOAD_SKIP_STATIC));
        scene->FinishInstances(reading);
        return scene;
    }
    catch (const LegacyReader::Error& error)
    {
        Print("Error: " + std::string(error.what()));
        return nullptr;
    }
}

std::shared_ptr<Entity> LegacyScene::FindEntity(const WString& name) const
{
    const auto found =
        std::ranges::find_if(entities, [&](const auto& entity) { return entity && entity->name == name; });
    // Empty entries are passed over, and null is returned when no name matches.
    return found != entities.end() ? *found : nullptr;
}

/// The world's environment changes last, so that a damaged file leaves it alone.
void LegacyScene::ReadScen(Reading& reading)
{
    LegacyReader& file = reading.file;
    file.Seek(file.sections.properties);
    // The images open the section in every version, so they are passed over, and checked, even
    // when no properties are read after them.
    SkipImages(file);
    const auto environment = file.version >= 16 ? std::optional(ReadProperties(file)) : std::nullopt;

    file.Seek(file.sections.entities);
    ReadEntities(reading, nullptr, 0);
    if (file.version >= 17) ReadTerrain(reading);
    if (environment) ApplyEnvironment(*environment, file.version, reading.world.get(), *this);
}

void LegacyScene::Dissolve()
{
    // All kids move before anything is erased. With nested marked entities the kids climb further:
    // if P and its kid Q both dissolve, P hands Q to its own parent, and Q then hands its kids to
    // that same parent.
    for (const auto& entity : entities)
        if (entity->dissolve) HandKidsToParent(*entity);
    std::erase_if(entities, [](const auto& entity) { return entity->dissolve; });
}

/// Only now do the prefabs stand where they belong, in a level that is whole.
void LegacyScene::FinishInstances(const Reading& reading)
{
    if (!(reading.flags & LOAD_SKIP_STATIC))
    {
        // The trees of all instances are gathered before the first member is made static. Only
        // members whose stored "static" value is true are affected.
        std::vector<std::shared_ptr<Entity>> members;
        for (const auto& instance : reading.instances) MapFile::CollectTree(instance, members);
        for (const auto& member : members)
            if (const table* value = MapFile::FindMember(member->scenedata, "static"); value && *value == true)
                member->Staticize();
    }
    if (!reading.world) return; // a map that is read as a prefab is never placed
    for (const auto& instance : reading.instances) Prefab::StartInstance(instance);
}

}
