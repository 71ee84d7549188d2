/*
 * Stores a terrain as JSON fields plus raw blocks of map texels in a stream, and reads both back.
 * Saving goes through the layers first, because the ones left out decide how the paint is
 * renumbered, then appends the maps and notes where each begins. Loading restores the entity,
 * checks the blocks before it touches the ground, rebuilds the layers and only then reads the
 * maps. What follows from the maps, such as the height range and the hole counts, is renewed after
 * that. A vertical scale from the file may end up in the heights instead of on the entity.
 */
#include "Entities/Decomposition.h"
#include "Entities/KindObject.h"
#include "Files/Package.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Terrain/TerrainGround.h"
#include "World/Scenes/BlockReader.h"
#include "World/Scenes/Scene.h"

#include <cmath>
#include <unordered_set>

namespace Corvane
{

using nlohmann::json;

namespace
{

// Indexes both `MAPS` and `Blocks`, so the rows of that table must keep this order. It is also the
// order of the maps in the stream.
enum MapIndex
{
    HEIGHTS,
    MATERIALS,
    ALPHAS,
    HOLES,
    MAP_COUNT,
};

// The format of a row limits the size of a block on loading and is used for a map that has to be
// created.
constexpr struct
{
    const char* key;
    std::shared_ptr<Pixmap> TerrainGround::*map;
    TextureFormat format;
} MAPS[MAP_COUNT] = {
    { "heightmap", &TerrainGround::heightmap, TEXTURE_R16 },
    { "materialmap", &TerrainGround::materialmap, TEXTURE_RGBA8_UINT },
    { "alphamap", &TerrainGround::alphamap, TEXTURE_RGBA },
    { "visibilitymap", &TerrainGround::visibilitymap, TEXTURE_LUMINANCE },
};

// A range of bytes, counted from the start of the stream.
struct Block
{
    uint64_t position, size;
};

using Blocks = std::array<std::optional<Block>, MAP_COUNT>;

bool DropsAny(const std::vector<bool>& kept)
{
    return std::ranges::count(kept, false) > 0;
}

/// Gives the paint the numbers that its layers have once some are left out. Those lose their weight.
void Renumber(Pixmap& materialmap, Pixmap& alphamap, const std::vector<bool>& kept)
{
    // The new number for each old one, or -1 for a layer that is left out. With kept = {true,
    // false, true}, 0 stays 0, 1 becomes -1 and 2 becomes 1. Numbers past the end of the list
    // count as kept and move up too, so 3 becomes 2.
    std::array<int, 256> numbers;
    for (int old = 0, next = 0; old < 256; ++old) numbers[old] = old >= std::ssize(kept) || kept[old] ? next++ : -1;

    const auto layers = GetTexels<LayerTexel>(materialmap), weights = GetTexels<LayerTexel>(alphamap);
    for (size_t point = 0; point < layers.size(); ++point)
    {
        LayerTexel newlayers{}, newweights{}; // without gaps: a layer's weight is that of the first channel to name it
        for (int k = 0, used = 0; k < 4; ++k)
        {
            const int number = numbers[layers[point][k]];
            // A channel without weight is free, so its number means nothing. With the numbers
            // above, layers {2, 1, 0, 0} with weights {100, 155, 0, 0} become {1, 0, 0, 0} with
            // {100, 0, 0, 0}; the lost 155 is not shared out among the others.
            if (number < 0 || weights[point][k] == 0) continue;
            newlayers[used] = static_cast<uint8_t>(number);
            newweights[used++] = weights[point][k];
        }
        layers[point] = newlayers;
        weights[point] = newweights;
    }
}

// Writing

json ToJson(const Vec3& values)
{
    // JSON has no NaN, so null takes its place; `ReadLayerSettings` turns it back.
    const auto number = [](float value) { return std::isnan(value) ? json() : json(value); };
    return json::array({ number(values.x), number(values.y), number(values.z) });
}

/// Tells for each layer whether it is in the list. None when a material refuses to be written.
std::optional<std::vector<bool>> SaveLayers(const std::vector<TerrainLayer>& layers, json& list,
                                            const std::shared_ptr<Scene>& scene, const std::shared_ptr<Stream>& stream,
                                            int flags)
{
    std::vector<bool> kept;
    list = json::array();
    for (const TerrainLayer& layer : layers)
    {
        const auto& material = layer.material;
        // Without a scene, a material can only be referred to by its path. A layer with no
        // material at all is kept.
        kept.push_back(!material || !material->path.empty() || scene);
        if (!kept.back())
        {
            Print("Error: Cannot save terrain material layer " + std::to_string(kept.size() - 1) +
                  " because the material path is empty");
            // The layer is missing from the list but has its entry in `kept`, whose indices must
            // stay those of the paint's old numbers.
            continue;
        }
        json& object = list.emplace_back(json{ { "scale", layer.scale },
                                               { "slopeconstraints", ToJson(layer.slopeconstraints) },
                                               { "heightconstraints", ToJson(layer.heightconstraints) },
                                               { "mapping", int(layer.mapping) } });
        if (material && !KindObject::SavePackedMaterial(object["material"], material, scene, stream, flags))
            return std::nullopt;
    }
    return kept;
}

bool SaveMaps(const TerrainGround& ground, const std::vector<bool>& kept, json& object, Stream& stream)
{
    std::array<std::shared_ptr<Pixmap>, MAP_COUNT> maps;
    for (int i = 0; i < MAP_COUNT; ++i) maps[i] = ground.*MAPS[i].map;
    if (maps[MATERIALS] && DropsAny(kept))
    {
        // The ground still has all its layers after a save, so the renumbering works on extracted
        // maps and leaves the terrain's own paint alone.
        for (const int i : { MATERIALS, ALPHAS }) maps[i] = maps[i]->Extract(0, 0, maps[i]->size.x, maps[i]->size.y);
        Renumber(*maps[MATERIALS], *maps[ALPHAS], kept);
    }

    // The blocks go behind whatever the stream already holds, and the positions noted below count
    // from its start.
    stream.Seek(stream.GetSize());
    for (int i = 0; i < MAP_COUNT; ++i)
    {
        if (!maps[i]) continue;
        const uint64_t size = maps[i]->pixels->GetSize();
        // The position has to be taken before the write moves it. A map that does not exist gets
        // no entry, which is how loading knows of its absence.
        object[MAPS[i].key] = { { "position", stream.GetPosition() },
                                { "datasize", size },
                                { "format", int(MAPS[i].format) },
                                { "size", { maps[i]->size.x, maps[i]->size.y } } };
        if (stream.Write(maps[i]->pixels->Data(), size) != size) return false;
    }
    return true;
}

// Reading

float ToFloat(const json& number)
{
    // Converting a double beyond the range of float is undefined in C++. A number such as 1e300
    // therefore becomes the largest float.
    constexpr double LARGEST = std::numeric_limits<float>::max();
    return static_cast<float>(std::clamp(number.get<double>(), -LARGEST, LARGEST));
}

bool IsTriple(const json& value)
{
    return value.is_array() && value.size() == 3;
}

/// An entity's vertical scale, when it has one. It is not applied, but baked into the heights.
json* FindVerticalScale(json& object)
{
    // The result points into the object itself, which lets `LoadEntity` swap the value in place.
    const auto scale = object.find("scale");
    return scale != object.end() && scale->is_array() && scale->size() >= 3 ? &(*scale)[1] : nullptr;
}

float ReadVerticalScale(json& object, float present)
{
    const json* const value = FindVerticalScale(object);
    if (!value) return present;
    // A string carries the bits of the float as an integer: 1065353216, which is 0x3F800000, gives
    // 1.
    if (value->is_string()) return std::bit_cast<float>(static_cast<uint32_t>(Dec(value->get<std::string>())));
    return value->is_number_float() ? ToFloat(*value) : 1;
}

/// The file has placed them under a scale that the terrain no longer has. Others were not moved by the load.
void StretchListedKids(Entity& terrain, const json& list, float factor)
{
    // A scale of 0 on either side makes the factor 0, infinite or NaN. No placement could be
    // recovered from that, so the kids stay where they are.
    if (!list.is_array() || factor == 1 || !std::isnormal(factor)) return;
    std::unordered_set<std::string> listed;
    for (const json& object : list) listed.emplace(GetText(object, "uuid"));

    const Mat4 stretch(Vec3(), Vec3(), Vec3(1, factor, 1));
    // Goes over a copy of the list, so that changes to the terrain's kids during the loop cannot
    // upset it.
    for (const auto& kid : std::vector(terrain.kids))
    {
        if (kid->uuid.empty() || !listed.contains(kid->uuid)) continue;
        const bool wasstatic = std::exchange(kid->isstatic, false); // a load moves static ones too
        // The stretch stands on the left and so acts along the terrain's vertical axis, however
        // the kid is turned. With a file scale of 2 and a terrain scale of 1, a kid at height 3
        // moves to 6, where the file's scale had put it.
        const Mat4 local = stretch * kid->GetMatrix(false);
        const Decomposition parts(local, kid->scale);
        kid->LockUpdates(); // else the bodies below it would stay in place
        kid->SetPosition(local.GetTranslation());
        if (parts.HasRotation()) kid->SetRotation(parts.rotation);
        kid->SetScale(parts.scale);
        kid->isstatic = wasstatic;
        kid->UpdateMatrix(true);
        kid->UnlockUpdates();
        kid->Sync();
    }
}

void ReadLayerSettings(const json& object, TerrainLayer& layer)
{
    const auto limit = [](const json& value) { return value.is_number() ? ToFloat(value) : NAN; };
    const auto triple = [&](const json& list) { return Vec3(limit(list[0]), limit(list[1]), limit(list[2])); };
    // A slope list with anything but numbers and nulls is ignored as a whole, while in a height
    // list such an element just becomes NaN.
    const auto usable = [](const json& value) { return value.is_number() || value.is_null(); };

    // Settings that are absent or of the wrong type leave the layer's present values.
    if (const json& scale = GetMember(object, "scale"); scale.is_number()) layer.scale = ToFloat(scale);
    if (const json& mapping = GetMember(object, "mapping"); mapping.is_number())
        layer.mapping = TerrainMappingMode(ToInt(mapping));
    if (const json& slope = GetMember(object, "slopeconstraints");
        IsTriple(slope) && std::ranges::all_of(slope, usable))
        layer.slopeconstraints = triple(slope);
    if (const json& height = GetMember(object, "heightconstraints"); IsTriple(height))
        layer.heightconstraints = triple(height);
}

/// None, after an error line, when one of them fits neither its map nor the stream.
std::optional<Blocks> FindBlocks(const json& object, const iVec2& resolution, uint64_t streamsize)
{
    Blocks blocks;
    for (int i = 0; i < MAP_COUNT; ++i)
    {
        const json& description = GetMember(object, MAPS[i].key);
        const json &start = GetMember(description, "position"), &length = GetMember(description, "datasize");
        // A map without a usable description simply has no block; that is not an error.
        if (!start.is_number() || !length.is_number()) continue;

        // As doubles, a negative value stays negative and the sum of the two cannot wrap around,
        // as it could with unsigned integers.
        const double position = start.get<double>(), size = length.get<double>();
        const double room = TextureMemorySize(resolution.x, resolution.y, 1, MAPS[i].format);
        // Written as a negation so that NaN fails as well. The limit comes from the terrain's
        // present resolution: heights of 512 by 512 points have room for 524288 bytes. A shorter
        // block is accepted.
        if (!(position >= 0 && size >= 0 && size <= room && position + size <= streamsize) || room == 0)
        {
            Print(std::string("Error: The terrain's block \"") + MAPS[i].key + "\" is damaged");
            return std::nullopt;
        }
        blocks[i] = Block{ static_cast<uint64_t>(position), static_cast<uint64_t>(size) };
    }
    return blocks;
}

void ReadBlocks(TerrainGround& ground, const Blocks& blocks, BlockReader& reader)
{
    for (int i = 0; i < MAP_COUNT; ++i)
    {
        if (!blocks[i]) continue;
        std::shared_ptr<Pixmap>& map = ground.*MAPS[i].map;
        if (!map) map = CreatePixmap(ground.resolution, MAPS[i].format);
        // Failures are not reported here; `Load` asks the reader once all is done. A block shorter
        // than its map leaves the remaining texels as they were.
        if (reader.Seek(blocks[i]->position)) reader.ReadBytes(map->pixels->Data(), blocks[i]->size);
    }
}

}

bool Terrain::Save(json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                   std::shared_ptr<Object> extra)
{
    if (!prefab) // whose file has the ground
    {
        json member = { { "size", { resolution.x, resolution.y } }, { "texturesize", texturesize } };
        if (!stream) return false;
        const auto kept = SaveLayers(ground->layers, member["layers"], scene, stream, flags);
        if (!kept || !SaveMaps(*ground, *kept, member, *stream) || !SaveMeshLayers(member, stream)) return false;
        // Attached only when all parts have been written, so a failed save leaves no half-filled
        // member in the object.
        object["terrain"] = std::move(member);
    }
    return Entity::Save(object, std::move(stream), std::move(scene), flags, std::move(extra));
}

bool Terrain::Load(json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                   std::shared_ptr<Object> extra)
{
    const json& member = GetMember(object, "terrain");
    // A member of a prefab may come without ground data, and then only the entity is loaded. For
    // other terrains the absence is a failure.
    if (prefabmember && !member.is_object()) return Entity::Load(object, stream, scene, flags, std::move(extra));

    const float savedscale = ReadVerticalScale(object, scale.y);
    const float newscale = KeepsVerticalScale() ? scale.y : savedscale;
    // Heights times the file's scale must equal new heights times the new scale. With 2 in the
    // file and 1 on the terrain, the factor is 2 and a height of 10 becomes 20. The comparison
    // also avoids 0 / 0.
    const float factor = savedscale == newscale ? 1 : savedscale / newscale; // that goes into the heights
    if (!LoadEntity(object, newscale, stream, scene, flags, std::move(extra)) || !member.is_object()) return false;
    BlockReader reader(stream, scene);
    // Must come before the layers and maps are changed, so that a damaged block leaves the ground
    // untouched.
    const std::optional<Blocks> blocks = FindBlocks(member, resolution, reader.GetSize());
    if (!blocks) return false;

    const std::vector<bool> kept = LoadLayers(GetMember(member, "layers"), scene);
    if (KindObject::RestoresStandards(object, flags)) // without the maps that there were not
    {
        if (!(*blocks)[HEIGHTS]) ClearHeightmap();
        if (!(*blocks)[MATERIALS] && !(*blocks)[ALPHAS]) ClearLayerMaps();
        if (!(*blocks)[HOLES]) ClearHoles();
    }
    ReadBlocks(*ground, *blocks, reader);
    StretchListedKids(*this, GetMember(object, "kids"), factor);
    // Only heights that came from the file take the factor; those already in the ground have their
    // scale.
    if ((*blocks)[HEIGHTS]) HeightsReplaced(factor);
    if ((*blocks)[HOLES]) HolesReplaced();
    if ((*blocks)[MATERIALS] || (*blocks)[ALPHAS])
    {
        // The file may hold just one of the two paint maps, but the code below needs both.
        CreatePaintMaps();
        // Numbers from the file refer to the file's list, including elements that did not become
        // layers. Without a material map from the file there are no such numbers to correct.
        if ((*blocks)[MATERIALS] && DropsAny(kept)) Renumber(*ground->materialmap, *ground->alphamap, kept);
        MarkPaint(ground->GetWhole());
    }
    if (!reader)
    {
        Print("Error: Failed to read the terrain's maps");
        return false;
    }

    return LoadMeshLayers(member, reader);
}

/// Maps give the heights their scale. Only a terrain that a script has scaled takes it back, and one whose ground
/// others share, each with a scale of its own.
bool Terrain::KeepsVerticalScale() const
{
    return isstatic || (scale.y == 1 && ground->users.size() == 1);
}

/// With that vertical scale in place of the file's.
bool Terrain::LoadEntity(json& object, float verticalscale, std::shared_ptr<Stream> stream,
                         std::shared_ptr<Scene> scene, int flags, std::shared_ptr<Object> extra)
{
    json stored;
    // The base class reads the scale from the object, so the replacement has to be in there during
    // the call. The caller gets its own value back afterwards.
    if (json* const vertical = FindVerticalScale(object)) stored = std::exchange(*vertical, verticalscale);
    const bool loaded = Entity::Load(object, std::move(stream), std::move(scene), flags, std::move(extra));
    // Looked up again because the load receives the object as mutable, and the earlier pointer
    // might no longer hold.
    if (json* const vertical = FindVerticalScale(object)) *vertical = std::move(stored);
    return loaded;
}

/// Tells for each element of the list whether it has become a layer.
std::vector<bool> Terrain::LoadLayers(const json& list, const std::shared_ptr<Scene>& scene)
{
    // Without a list the present layers stay, and the empty result makes `Load` skip the
    // renumbering.
    if (!list.is_array()) return {};
    const auto former = std::exchange(ground->layers, {}); // keeps their materials from being read anew
    InvalidateLayers();

    std::vector<bool> kept;
    for (const json& object : list)
    {
        if (CountLayers() == MAX_LAYERS)
        {
            Print("Error: A terrain may have up to 255 layers");
            // The elements that are not reached must count as dropped. `Renumber` would otherwise
            // take their numbers for kept ones.
            kept.resize(list.size(), false);
            break;
        }
        // The size of `kept` is the index of the current element, so the former material at the
        // same place is offered for reuse.
        const auto present = kept.size() < former.size() ? former[kept.size()].material : nullptr;
        const auto material = KindObject::LoadMaterialReference(GetMember(object, "material"), scene, present);
        kept.push_back(material != nullptr);
        if (material) ReadLayerSettings(object, FindLayer(AddLayer(material)));
    }
    return kept;
}

}
