#pragma once

#include "Core/Asset.h"

#include <nlohmann/json_fwd.hpp>

#include <vector>

namespace Corvane
{

class Buffer;
class Entity;
class Material;
class Mesh;
class World;

/// A tree of entities in a file of its own, which is read once and placed as often as needed.
///
///     auto door = LoadPrefab(world, u"Prefabs/door.pfb");
///
/// It lives as long as the root of one of its instances does. Like those of a model file, its instances share their
/// meshes and materials.
class Prefab : public Asset
{
public:
    ~Prefab() override;

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream>, int = LOAD_DEFAULT) override { return false; }
    std::shared_ptr<Asset> Copy() override { return nullptr; }
    void ListHoldings(Holdings& holdings) const override;

    /// The root of a new instance, whose members have uuids of their own. Empty when the file gives none.
    std::shared_ptr<Entity> MakeInstance(std::shared_ptr<World> world, int flags, std::shared_ptr<Object> extra);

    /// Starts the components of an instance that was loaded with `LOAD_SKIP_START_CALL`.
    static void StartInstance(const std::shared_ptr<Entity>& root);

private:
    bool ReadDocument(const std::shared_ptr<Stream>& file);
    bool ReadLegacyMap(const std::shared_ptr<Stream>& file, int flags);

    std::shared_ptr<Entity> root; // of a prefab in the old map format
    std::shared_ptr<nlohmann::json> document;
    std::shared_ptr<Buffer> block; // the binary data behind it

    // The file's tables, from the first instance on.
    std::vector<std::shared_ptr<Material>> materials;
    std::vector<std::shared_ptr<Mesh>> meshes;
};

std::shared_ptr<Entity> LoadPrefab(std::shared_ptr<World> world, const WString& path, int flags = LOAD_DEFAULT,
                                   std::shared_ptr<Object> extra = nullptr);

}
