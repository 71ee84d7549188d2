// Which materials and textures a map means. Those without files are known by uuids, as entities are: a reload finds
// them wherever they are by now, and a load makes others, unless it restores what wears them.

#include "Files/Buffer.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/MapTextures.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "World/Scenes/MapFile.h"

#include <bit>
#include <cstring>

namespace Corvane
{

using namespace MapFile;

namespace
{

using Names = std::unordered_map<std::string, std::weak_ptr<Asset>>;

/// Of all scenes, for one that reloads what another has saved. Each names the first that has it.
Names& GetNamesElsewhere()
{
    static Names names;
    return names;
}

void Insert(Names& names, const std::string& uuid, const std::shared_ptr<Asset>& asset)
{
    const bool added = names.insert_or_assign(uuid, asset).second;
    if (added && names.size() >= 1024 && std::has_single_bit(names.size())) // now and then
        std::erase_if(names, [](const auto& entry) { return entry.second.expired(); });
}

bool IsFile(const std::shared_ptr<Texture>& texture)
{
    return texture && !texture->embedded && !texture->path.empty();
}

bool HaveSamePictures(const Texture& one, const Texture& other)
{
    const auto issame = [](const auto& a, const auto& b)
    {
        return a && b && a->size == b->size && a->format == b->format && a->pixels->GetSize() == b->pixels->GetSize() &&
               std::memcmp(a->pixels->Data(), b->pixels->Data(), a->pixels->GetSize()) == 0;
    };
    return one.type == other.type && std::ranges::equal(one.mipchain, other.mipchain, issame);
}

bool LookAlike(const Material& one, const Material& other)
{
    const auto issame = [](const auto& a, const auto& b)
    { return a == b || ((!a || IsFile(a)) && (!b || IsFile(b))); }; // whose names are saved
    Json first, second;
    one.SaveJson(first, nullptr, 0, WString());
    other.SaveJson(second, nullptr, 0, WString());
    return std::ranges::equal(one.textures, other.textures, issame) && first == second;
}

/// Makes what is there look as it was saved. False when it has become something else.
bool PutBack(Texture& present, const std::shared_ptr<Texture>& saved)
{
    if (!saved) return present.IsDrawn();
    if (!HaveSamePictures(present, *saved)) return false;
    present.SetFilter(saved->filter);
    present.SetClampMode(saved->clampmode);
    return true;
}

bool PutBack(Material& present, const std::shared_ptr<Material>& saved)
{
    if (!present.path.empty()) return false;
    // A load also names the family that none stands for.
    if (!present.GetShaderFamily() && saved->GetShaderFamily() == LoadDefaultShaderFamily())
        saved->SetShaderFamily(nullptr);
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++)
    {
        const auto &texture = present.textures[slot], &other = saved->textures[slot];
        const bool nameless = other && other->uuid.empty() && !IsFile(other); // in older maps
        if (nameless && texture && HaveSamePictures(*texture, *other)) saved->SetTexture(texture, slot);
    }
    saved->TakeDrawnTextures(present);
    present.drawntextures = saved->drawntextures;
    if (!LookAlike(present, *saved)) saved->CopyTo(present);
    return true;
}

}

/// Null when nobody has had that uuid.
const std::weak_ptr<Asset>* Scene::FindAsset(const std::string& uuid) const
{
    for (const Names* names : { &assets, &std::as_const(GetNamesElsewhere()) })
        if (const auto entry = names->find(uuid); entry != names->end()) return &entry->second;
    return nullptr;
}

void Scene::AddAsset(const std::string& uuid, const std::shared_ptr<Asset>& asset)
{
    Insert(assets, uuid, asset);
    Names& elsewhere = GetNamesElsewhere();
    if (const auto entry = elsewhere.find(uuid); asset && (entry == elsewhere.end() || entry->second.expired()))
        Insert(elsewhere, uuid, asset);
}

/// For a save. What another map has brought may have the uuid of one that is here.
template<class Kind>
void Scene::NameAsset(const std::shared_ptr<Kind>& asset)
{
    const auto* const known = FindAsset(asset->uuid);
    if (asset->uuid.empty() || (known && known->lock() != asset)) asset->uuid = Uuid();
    AddAsset(asset->uuid, asset);
}

void Scene::NameMaterial(const std::shared_ptr<Material>& material)
{
    NameAsset(material);
    for (const auto& texture : material->textures)
    {
        if (!texture || IsFile(texture)) continue;
        NameAsset(texture);
        if (texture->IsDrawn() && texture->painted) GetOutput().painted.push_back(texture);
    }
}

template<class Kind>
std::shared_ptr<Kind> Scene::IdentifyAsset(const std::string& uuid, const std::shared_ptr<Kind>& saved, bool existing)
{
    const auto* const known = existing ? FindAsset(uuid) : nullptr;
    auto asset = known ? std::dynamic_pointer_cast<Kind>(known->lock()) : nullptr;
    const bool isload = !present.empty(); // which leaves alone what other scenes have
    if (!asset || (isload && IsInAnyScene(uuid, *asset)) || !PutBack(*asset, saved)) asset = saved;
    AddAsset(uuid, asset);
    return asset;
}

/// What fails leaves an empty entry, so that the numbers of the others stay right.
void Scene::ReadMaterials(const Json::array_t& list, const std::shared_ptr<Stream>& stream, int flags)
{
    const bool existing = (flags & LOAD_EXISTING_ENTITIES) || Restores();
    MapTextures textures;
    textures.identify = [&](const std::string& uuid, std::shared_ptr<Texture> saved)
    {
        if (saved) saved->uuid = uuid;
        return IdentifyAsset(uuid, saved, existing);
    };
    const std::string file = stream ? std::string(stream->path.ToUtf8()) : "";
    std::unordered_set<std::string> uuids;
    for (const Json& object : list)
    {
        Rewind(stream, binarybase);
        auto& material = materials.emplace_back(CreateMaterial());
        if (!material->LoadJson(object, stream, flags & ~LOAD_EXISTING_ENTITIES, WString(), &textures))
            material = nullptr;
        if (!material) continue;
        std::string name = GetText(object, "uuid");
        if (!name.empty() && uuids.insert(name).second)
            material->uuid = name;
        else // other programs write none, and older maps have some twice: its place in the file serves
            name = file + "#" + std::to_string(materials.size());
        material = IdentifyAsset(name, material, existing);
    }
}

}
