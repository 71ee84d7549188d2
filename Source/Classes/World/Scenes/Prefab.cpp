#include "World/Scenes/Prefab.h"

#include "Core/Holdings.h"
#include "Entities/Entity.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "World/Scenes/MapFile.h"
#include "World/World.h"

namespace Corvane
{

using namespace MapFile;

namespace
{

/// The uuids of the file step aside, so that each instance gets its own.
void MarkMembers(Entity& entity, const std::shared_ptr<Entity>& root)
{
    if (const auto world = entity.GetWorld()) world->uuids.Erase(entity.uuid, entity);
    if (entity.prefabuuid.empty()) entity.prefabuuid = entity.uuid;
    entity.uuid.clear();
    entity.prefabmember = true;
    entity.prefabroot = root;
    for (size_t i = 0; i < entity.kids.size(); i++)
    {
        // A map that could not name a member would bring it a second time. Without a uuid, its place serves.
        Entity& kid = *entity.kids[i];
        if (kid.prefabuuid.empty() && kid.uuid.empty()) kid.prefabuuid = entity.prefabuuid + "#" + std::to_string(i);
        MarkMembers(kid, root);
    }
}

}

Prefab::~Prefab()
{
    if (!path.empty()) Print(u"Deleting prefab " + QuotePath(path));
}

void Prefab::Clear()
{
    root.reset();
}

bool Prefab::Reload(int flags)
{
    if (!(flags & LOAD_QUIET)) PrintAssetLine("Loading prefab", path, CurrentDir());
    const auto file = ReadFile(path);
    if (!file)
    {
        PrintAssetLine("Error: Failed to load scene", path, CurrentDir());
        return false;
    }
    const bool legacy = ExtractExt(path).Lower() == u"map";
    if (!(legacy ? ReadLegacyMap(file, flags) : ReadDocument(file))) return false;
    package = file->GetPackage();
    secondpath = file->packagepath;
    return true;
}

/// All of it is kept in memory: the file may change while instances are still to be made.
bool Prefab::ReadDocument(const std::shared_ptr<Stream>& file)
{
    std::shared_ptr<Json> content;
    const auto parse = [&] { return bool(content = std::make_shared<Json>(ReadJson(file))); };
    if (!ReportJsonErrors(parse)) PrintAssetLine("Error: Failed to load prefab", path, CurrentDir());
    if (!content || !content->is_object()) return false;

    const uint64_t size = file->GetSize() - file->GetPosition();
    const auto rest = CreateBuffer(size);
    if (size != 0 && !(rest && file->Read(rest->Data(), size) == size)) return false;
    document = std::move(content);
    block = rest;
    materials.clear();
    meshes.clear();
    return true;
}

bool Prefab::ReadLegacyMap(const std::shared_ptr<Stream>& file, int flags)
{
    const auto scene = LoadLegacyMap(nullptr, file, flags);
    if (scene && scene->entities.size() == 1)
    {
        root = scene->entities[0];
        MarkMembers(*root, nullptr);
        return true;
    }
    if (flags & LOAD_QUIET) return false;
    if (scene)
        Print("Error: Prefab does not contain root entity");
    else
        PrintAssetLine("Error: Failed to load prefab", path, CurrentDir());
    return false;
}

void Prefab::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(root, materials, meshes, block);
}

std::shared_ptr<Entity> Prefab::MakeInstance(std::shared_ptr<World> world, int flags, std::shared_ptr<Object> extra)
{
    // A component may reload this prefab, or make another instance, before this one is done.
    const auto source = document;
    if (!source || !source->is_object()) return nullptr;
    const auto stream = CreateBufferStream(block, path);

    const auto scene = CreateScene();
    scene->isprefab = true;
    scene->materials = materials;
    scene->meshes = meshes;
    if (!ReportJsonErrors([&] { return scene->LoadJson(world, *source, stream, flags, extra); }))
    {
        Print(u"Error: Failed to load prefab " + QuotePath(path));
        return nullptr;
    }
    if (source == document)
    {
        materials = scene->materials;
        meshes = scene->meshes;
    }

    const auto instance = scene->entities.empty() ? nullptr : scene->entities[0];
    if (instance)
    {
        MarkMembers(*instance, instance);
        instance->prefab = std::static_pointer_cast<Prefab>(Self());
        instance->prefabpath = path;
    }
    return instance;
}

void Prefab::StartInstance(const std::shared_ptr<Entity>& root)
{
    const DocumentScope scripts;
    std::vector<std::shared_ptr<Entity>> members;
    CollectTree(root, members);
    for (const auto& member : members)
        if (member->prefabroot.lock() == root) member->StartComponents();
}

std::shared_ptr<Entity> LoadPrefab(std::shared_ptr<World> world, const WString& path, int flags,
                                   std::shared_ptr<Object> extra)
{
    const bool managed = !(flags & LOAD_UNMANAGED);
    auto prefab = managed ? std::dynamic_pointer_cast<Prefab>(FindCachedAsset(path)) : nullptr;
    if (!prefab)
    {
        prefab = std::make_shared<Prefab>();
        prefab->SetPath(RealPath(path));
        if (!prefab->Reload())
        {
            prefab->path.clear(); // what was never there is not deleted after the failure line
            return nullptr;
        }
        if (managed) prefab->AddToCache();
    }
    const bool ismap = flags & LOAD_SKIP_COMPONENT_LOAD;
    if (!ismap) flags |= LOAD_SKIP_STATIC; // who loads it by itself has yet to put it somewhere
    const auto instance = prefab->MakeInstance(std::move(world), flags, std::move(extra));
    if (instance && !ismap && !(flags & LOAD_SKIP_START_CALL)) Prefab::StartInstance(instance);
    return instance;
}

}
