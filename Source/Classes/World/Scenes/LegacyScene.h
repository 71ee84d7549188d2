#pragma once

#include "World/Scenes/Scene.h"

#include <map>

namespace Corvane
{

class Brush;
class Model;

namespace Core
{

class LegacyReader;
struct LegacyRecord;

/// A scene from a map in the old binary format, versions 3 to 43, which is only ever read. `LoadLegacyMap` makes it.
///
/// Unlike other scenes it lists its entities of every depth, parents first, then its terrain, then the models into
/// which its brushes were merged. Those brushes live on unseen, for their colliders, and are saved with it.
class LegacyScene : public Scene
{
public:
    std::shared_ptr<Entity> FindEntity(const WString& name) const; ///< the first of that name

private:
    friend std::shared_ptr<Scene> Corvane::LoadLegacyMap(std::shared_ptr<World>, std::shared_ptr<Stream>, int);

    /// What lasts for the time of the load.
    struct Reading
    {
        LegacyReader& file;
        const std::shared_ptr<World> world; // may be empty
        const int flags;
        std::map<WString, std::shared_ptr<Material>> materials{}; // by the paths in the file; empty ones too
        std::unordered_set<const Entity*> listed{};
        std::vector<std::shared_ptr<Entity>> instances{}; // of prefabs, not yet started
    };

    /// Where a record stands in the hierarchy.
    struct Place
    {
        std::shared_ptr<Entity> parent;
        int index = 0;   // among its parent's records
        int ordinal = 0; // how many of those before it were members of the parent's prefab
        int depth = 0;
    };

    // LegacyScene.cpp
    void ReadScen(Reading& reading);
    void Dissolve();
    static void FinishInstances(const Reading& reading);

    // LegacySceneEntities.cpp
    void ReadEntities(Reading& reading, const std::shared_ptr<Entity>& parent, int depth);
    std::shared_ptr<Entity> ReadEntity(Reading& reading, const Place& place);
    static std::shared_ptr<Entity> ResolveReference(Reading& reading, const LegacyRecord& record, const Place& place);
    static std::shared_ptr<Entity> ReadKind(Reading& reading, const LegacyRecord& record, const Place& place);
    static void ApplySettings(Reading& reading, const LegacyRecord& record, Entity& entity);
    static std::shared_ptr<Material> FindMaterial(Reading& reading, const WString& path);

    // LegacySceneBrushes.cpp
    static std::shared_ptr<Brush> ReadBrush(Reading& reading);
    static void ReadFace(Reading& reading, Brush& brush);
    void CollapseBrushes(bool merge);

    // LegacySceneTerrain.cpp
    void ReadTerrain(Reading& reading);
};

}

}
