/*
 * Reads a material from a stream and writes it back as JSON, with its pictures named by path or
 * packed into a block of bytes behind the text. A load runs from `Material::Load` through
 * `ReadBuiltInFormat` to `LoadJson`, where a `MaterialReader` applies the textures before the
 * plain values; data in another form goes to the registered loaders and then to plugins. A save
 * runs the other way: `SaveJson` fills the object, `AddFiles` adds the pictures that it left out,
 * and the caller commits the `FileTransaction`. Both directions share the key tables and the
 * functions that build keys.
 */
#include "Graphics/Materials/Material.h"

#include "Files/Buffer.h"
#include "Files/FileTransaction.h"
#include "Files/Json.h"
#include "Files/JsonFields.h"
#include "Graphics/Dds.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/MapTextures.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Loader.h"
#include "Loaders/Plugin.h"

#include <cfloat>

namespace Corvane
{

namespace
{

using nlohmann::json;

// Ties a JSON key to the getter that `WriteValues` calls and the setter that
// `MaterialReader::Read` calls, so an entry added to a table is both saved and loaded without
// further code.
template<class T>
struct Key
{
    const char* name;
    T (Material::*get)() const;
    void (Material::*set)(T);
};

// On loading, a missing key or one that holds no number is passed over and the material keeps what
// it had. On saving, these are written even at their default values.
constexpr Key<float> NUMBER_KEYS[] = {
    { "alphacutoff", &Material::GetAlphaCutoff, &Material::SetAlphaCutoff },
    { "blendsmoothing", &Material::GetBlendSmoothing, &Material::SetBlendSmoothing },
    { "displacementblend", &Material::GetDisplacementBlend, &Material::SetDisplacementBlend },
    { "glossiness", &Material::GetGlossiness, &Material::SetGlossiness },
    { "metallic", &Material::GetMetalness, &Material::SetMetalness },
    { "normalscale", &Material::GetNormalScale, &Material::SetNormalScale },
    { "occlusion", &Material::GetOcclusion, &Material::SetOcclusion },
    { "roughness", &Material::GetRoughness, &Material::SetRoughness },
    { "saturation", &Material::GetSaturation, &Material::SetSaturation },
    { "thickness", &Material::GetThickness, &Material::SetThickness },
};

// A load calls the setters from top to bottom, so an entry that depends on another belongs below
// it. "depthmask" and "nondirectional" stay outside of the table: the first is saved just when it
// is off, the second holds the inverse of its getter.
constexpr Key<bool> SWITCH_KEYS[] = {
    { "alphamask", &Material::GetAlphaMask, &Material::SetAlphaMask },
    { "backfaceculling", &Material::GetBackFaceCullMode, &Material::SetBackFaceCullMode },
    { "backfacelighting", &Material::GetBackFaceLighting, &Material::SetBackFaceLighting },
    { "pickmode", &Material::GetPickMode, &Material::SetPickMode },
    { "tessellation", &Material::GetTessellation, &Material::SetTessellation },
    { "transparent", &Material::GetTransparent, &Material::SetTransparent },
    { "shadow", &Material::GetShadow, &Material::SetShadow }, // after "transparent", which it overrules
};

// Of the two older forms, by slot.
constexpr std::string_view SLOT_NAMES[] = { "BASE",     "NORMAL", "METALLIC_ROUGHNESS", "DISPLACEMENT",
                                            "EMISSION", "BRDF",   "OCCLUSION" };
// The position is the slot, as in `SLOT_NAMES`: "normalTexture" fills slot 1. A name inserted
// before the end would shift the slots of existing files.
constexpr const char* NAMED_TEXTURE_KEYS[] = { "baseTexture",         "normalTexture",   "metallicRoughnessTexture",
                                               "displacementTexture", "emissionTexture", "brdfTexture" };

// By slot, for the pictures that `AddBeside` writes. Slots past the end use their number: beside
// "car.mat", slot 1 becomes "car_normal.dds" and slot 6 "car6.dds".
constexpr const char* FILE_SUFFIXES[] = { "", "_normal", "_orm", "_displacement", "_emission" };

const std::string& GetTextureKey(int slot)
{
    // Built by the first call and kept until the program ends, so the returned reference stays
    // valid. The slot goes straight into the array and must lie between 0 and 31.
    static const auto keys = []
    {
        std::array<std::string, Material::TEXTURE_SLOTS> keys;
        for (size_t i = 0; i < keys.size(); ++i) keys[i] = "texture" + std::to_string(i);
        return keys;
    }();
    return keys[slot];
}

std::string GetTextureNameKey(int slot)
{
    return "texturename" + std::to_string(slot);
}

/// Only for a texture that is clamped, filtered or decoded otherwise than a plain load of it would be.
std::string GetSamplerKey(int slot)
{
    return "texturesampler" + std::to_string(slot);
}

// Used together with a map, where materials that show the same picture find it again by this.
std::string GetTextureUuidKey(int slot)
{
    return "textureuuid" + std::to_string(slot);
}

// No answer means that the object has no sampler entry for this slot, which `LoadSampled` takes as
// a plain load.
std::optional<TextureMeta> ReadSampler(const json& object, int slot)
{
    const json& entry = GetMember(object, GetSamplerKey(slot));
    if (!entry.is_object()) return std::nullopt;
    TextureMeta meta = TextureMeta::FromJson(entry);
    // Compared with `true` instead of converted: a missing key or a value of another type then
    // counts as off and does not throw.
    meta.ignoregamma = GetMember(entry, "ignoregamma") == true;
    return meta;
}

/// As the object of its material says.
std::shared_ptr<Texture> LoadSampled(const WString& path, const json& object, int slot, int flags)
{
    const std::optional<TextureMeta> sampler = ReadSampler(object, slot);
    return sampler ? LoadTextureVariant(path, *sampler, flags) : LoadTexture(path, flags);
}

/// "./" stands for the folder of the file.
WString ExpandDot(const WString& name, const WString& file)
{
    // In "Materials/car.mat", "./wood.dds" becomes "Materials/wood.dds". Without a folder the
    // slash has to go too, since "/wood.dds" would start at the root.
    if (!name.starts_with(u"./")) return name;
    const WString folder = ExtractDir(file);
    return folder.empty() ? WString(name.substr(2)) : folder + WString(name.substr(1));
}

/// Applies a "material" object. Throws for one that is damaged.
struct MaterialReader
{
    void Read();
    void ReadNumberedTextures();
    void ReadTextureList();
    void ReadNamedTextures();
    void ReadFamily();
    void ReadVectors();

    std::shared_ptr<Texture> LoadFile(const WString& name, const WString& file, int slot) const;
    std::shared_ptr<Texture> LoadEmbedded(const json& offset, int slot) const;
    std::shared_ptr<Texture> FindUnnamed(const json& entry, int slot) const;
    void ShowUnchanged(int slot);
    void ReadScale(const json& entry, int slot);
    const json* FindArray(const char* key, size_t size, const char* warning) const;

    // These references point to the arguments of `LoadJson`, so a reader must not outlive that
    // call.
    Material& material;
    const json& object;
    const std::shared_ptr<Stream>& stream;
    const int flags;
    const WString& path;
    MapTextures* const map;
    // Taken when the reader is made, before a texture moves the stream. Offsets in the object
    // count from here, not from the start of the stream.
    const uint64_t blockstart = stream ? stream->GetPosition() : 0;
};

void MaterialReader::Read()
{
    // The textures first: the file's own values overrule what they imply.
    ReadNumberedTextures();
    // The older forms follow the numbered one, so where two of them load a texture for the same
    // slot, the later one wins.
    ReadTextureList();
    ReadNamedTextures();
    ReadFamily();

    for (const auto& key : NUMBER_KEYS)
        if (const json& value = GetMember(object, key.name); value.is_number()) (material.*key.set)(value);
    for (const auto& key : SWITCH_KEYS)
        if (const json& value = GetMember(object, key.name); value.is_boolean()) (material.*key.set)(value);
    if (const json& value = GetMember(object, "depthmask"); value.is_boolean()) material.SetDepthMask(value);
    // The key holds the opposite of what the setter takes: true in the file switches `directional`
    // off.
    if (const json& value = GetMember(object, "nondirectional"); value.is_boolean())
        material.SetDirectional(value == false);
    if (const json& value = GetMember(object, "extras"); value.is_structured())
        material.properties = quillmere::table::FromJson(value);
    // Also after the textures, because `ShowUnchanged` and `ReadScale` may have set the colour,
    // the emission and the displacement that are read here.
    ReadVectors();
}

/// One that cannot be read leaves the slot as it is, and its name for a save.
std::shared_ptr<Texture> MaterialReader::LoadFile(const WString& name, const WString& file, int slot) const
{
    const WString given = ExpandDot(name.Replace(u"\\", u"/"), file);
    if (given.empty()) return nullptr;
    // `FindFile` gets the bare file name when the given one is neither a URL nor of file type 1.
    // If that finds nothing, the load is tried with the name as given.
    const WString elsewhere = IsUrl(given) || FileType(given) == 1 ? WString() : FindFile(StripDir(given));
    auto texture = LoadSampled(elsewhere.empty() ? given : elsewhere, object, slot, flags);
    // A slot that an earlier form has filled keeps its texture, and the failed name is then not
    // noted as lost.
    if (texture || material.textures[slot]) return texture;
    Material::LostTexture& lost = material.losttextures[slot];
    // The name that the file gave, not the one that the search came up with, so that a save
    // repeats the former. Its sampler entry is kept along with it.
    lost.path = given;
    lost.sampler = quillmere::table::FromJson(GetMember(object, GetSamplerKey(slot)));
    return texture;
}

std::shared_ptr<Texture> MaterialReader::LoadEmbedded(const json& offset, int slot) const
{
    if (!stream) return nullptr;
    // Checked as a double before the conversion below, because a negative or huge number does not
    // fit into `uint64_t`. With a block that starts at 200 in a stream of 1000 bytes, 799 passes
    // and 800 throws.
    if (offset < 0 || offset.get<double>() >= double(stream->GetSize() - blockstart))
        throw std::runtime_error("Texture offset lies outside of the texture block");
    stream->Seek(blockstart + offset.get<uint64_t>());
    const std::optional<TextureMeta> sampler = ReadSampler(object, slot);
    // Gamma is passed as a flag because it concerns the decoding itself; the other sampler values
    // are applied to the finished texture.
    const int gamma = sampler && sampler->ignoregamma ? LOAD_IGNORE_GAMMA : 0;
    const auto texture = LoadTexture(stream, flags | gamma | LOAD_MIPCHAIN); // there is nothing else to save it from
    if (!texture) return nullptr;
    texture->embedded = true;
    texture->name = GetText(object, GetTextureNameKey(slot));
    if (sampler) sampler->ApplyTo(*texture);
    return texture;
}

/// One without a file. Others of the map's materials may show it too.
std::shared_ptr<Texture> MaterialReader::FindUnnamed(const json& entry, int slot) const
{
    const auto load = [&] { return entry.is_number() ? LoadEmbedded(entry, slot) : nullptr; };
    const std::string uuid = map ? GetText(object, GetTextureUuidKey(slot)) : "";
    if (uuid.empty()) return load();
    // The first material that names a uuid loads the picture and hands it to `identify`; later
    // ones get the same pointer. A null result is remembered too, so the load is not repeated. An
    // entry of `true` has no data, which leaves `identify` as its one source.
    const auto [known, added] = map->read.try_emplace(uuid);
    if (added) known->second = map->identify(uuid, load());
    return known->second;
}

/// Sets the factors with which the texture of that slot is multiplied to 1.
void MaterialReader::ShowUnchanged(int slot)
{
    // With a base texture and no "color" key, the picture thus appears in its own colours. Slots
    // other than these three have no factor to reset.
    if (slot == SLOT_BASE) material.SetColor(1, 1, 1, 1);
    if (slot == SLOT_EMISSION) material.SetEmission(1, 1, 1);
    if (slot != SLOT_METALLICROUGHNESS) return;
    material.SetMetalness(1);
    material.SetRoughness(1);
}

void MaterialReader::ReadScale(const json& entry, int slot)
{
    // Read from the two older forms for the displacement slot, with an offset of 0. A
    // "displacement" pair in the object overrules it later.
    const json& scale = GetMember(entry, "scale");
    if (slot == SLOT_DISPLACEMENT && scale.is_number()) material.SetDisplacement(scale, 0);
}

void MaterialReader::ReadNumberedTextures()
{
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; ++slot)
    {
        // The type of the value tells the source: text names a file, a number is an offset into
        // the texture block, and `true` stands for a drawn texture that the file could not hold.
        const json& entry = GetMember(object, GetTextureKey(slot));
        std::shared_ptr<Texture> texture;
        if (entry.is_string())
            texture = LoadFile(entry.get<std::string>(), material.path.empty() ? path : material.path, slot);
        const bool drawn = entry.is_boolean() && entry.get<bool>();
        if (entry.is_number() || drawn) texture = FindUnnamed(entry, slot);
        // Assigned for all slots, so marks from an earlier load do not survive.
        material.drawntextures[slot] = drawn;
        // Without a texture the factors stay as they are too, so a missing picture does not whiten
        // the surface.
        if (!texture) continue;
        ShowUnchanged(slot);
        material.SetTexture(texture, slot);
    }
}

std::string GetOlderFileName(const json& entry)
{
    const std::string file = GetText(entry, "file");
    return file.empty() ? GetText(entry, "path") : file;
}

// A number is returned unchecked and `ReadTextureList` tests its range. A name gives its position,
// so "NORMAL" is 1, and one that is not in the list falls back to 0.
int GetOlderSlot(const json& entry)
{
    if (const json& slot = GetMember(entry, "slot"); slot.is_number()) return ToInt(slot);
    const auto name = std::ranges::find(SLOT_NAMES, GetText(entry, "slot"));
    return name == std::end(SLOT_NAMES) ? 0 : static_cast<int>(name - SLOT_NAMES);
}

void MaterialReader::ReadTextureList()
{
    const json& list = GetMember(object, "textures");
    if (!list.is_array()) return;
    for (const json& entry : list)
    {
        const std::string name = GetOlderFileName(entry);
        const int slot = GetOlderSlot(entry);
        if (name.empty()) continue;
        // Ends the whole load, unlike a picture that cannot be read. Entries without a file name
        // have been skipped by now, whatever their slot.
        if (slot < 0 || slot >= Material::TEXTURE_SLOTS) throw std::runtime_error("Texture index out of range");
        const auto texture = LoadFile(name, path, slot);
        if (!texture) continue;
        if (slot != SLOT_METALLICROUGHNESS) ShowUnchanged(slot); // this form leaves those two factors alone
        ReadScale(entry, slot);
        material.SetTexture(texture, slot);
    }
}

void MaterialReader::ReadNamedTextures()
{
    for (int slot = 0; slot < std::ssize(NAMED_TEXTURE_KEYS); ++slot)
    {
        const json& entry = GetMember(object, NAMED_TEXTURE_KEYS[slot]);
        if (!entry.is_object()) continue;
        if (const auto texture = LoadFile(GetOlderFileName(entry), path, slot)) material.SetTexture(texture, slot);
        // In this form the factors and the scale follow from the entry itself, even when its file
        // could not be loaded.
        ShowUnchanged(slot);
        ReadScale(entry, slot);
    }
}

void MaterialReader::ReadFamily()
{
    WString lost;
    // Both spellings occur; the lower-case one wins if it holds text.
    const char* const key = GetMember(object, "shaderfamily").is_string() ? "shaderfamily" : "shaderFamily";
    if (GetMember(object, key).is_string())
    {
        WString name = GetText(object, key);
        // A bare name such as "Glass" means "Shaders/Glass.fam".
        if (ExtractExt(name).empty()) name = u"Shaders/" + name + u".fam";
        // The folder of the material is tried first. If the file is not there, the name goes on as
        // it was written.
        if (name.starts_with(u"./") && FileType(ExpandDot(name, path)) == 1) name = ExpandDot(name, path);
        material.SetShaderFamily(name == DEFAULT_SHADER_FAMILY_PATH ? LoadDefaultShaderFamily()
                                                                    : LoadShaderFamily(name));
        // Noted before the default family steps in below. The material can then be drawn with the
        // default, while a save still writes the name that failed.
        if (!material.GetShaderFamily()) lost = name;
    }
    if (!material.GetShaderFamily()) material.SetShaderFamily(LoadDefaultShaderFamily());
    // Assigned in either case, so a name lost by an earlier load goes away when this file's family
    // loads.
    material.lostfamily = lost;
}

// Null unless the value is an array of exactly that size. A wrong size prints the warning, if one
// is given; a value of another type is passed over silently. The pointer leads into `object`.
const json* MaterialReader::FindArray(const char* key, size_t size, const char* warning) const
{
    const json& value = GetMember(object, key);
    if (value.is_array() && value.size() != size && warning) Print(warning);
    return value.is_array() && value.size() == size ? &value : nullptr;
}

void MaterialReader::ReadVectors()
{
    // An element that is text makes `get` throw and so ends the load, whereas the displacement
    // pair below is tested first and skipped.
    const auto vector = [](const json& a) { return Vec3(a[0].get<float>(), a[1].get<float>(), a[2].get<float>()); };
    if (const json* pair = FindArray("displacement", 2, nullptr);
        pair && pair->at(0).is_number() && pair->at(1).is_number())
        material.SetDisplacement(pair->at(0), pair->at(1));
    if (const json& speed = GetMember(object, "texturescroll"); speed.is_array() && speed.size() >= 3)
        material.SetTextureScrollSpeed(speed[0], speed[1], speed[2]);
    if (const json* color = FindArray("color", 4, "Warning: Color attribute must be size 4."))
        material.SetColor(color->at(0), color->at(1), color->at(2), color->at(3));
    if (const json* specular = FindArray("specular", 3, "Warning: Specular attribute must be size 3"))
        material.SetSpecular(vector(*specular));
    if (const json* emission = FindArray("emission", 3, "Warning: Emission attribute must be size 3"))
        material.SetEmission(vector(*emission));
}

/// No answer for data that is neither a JSON object nor known to a loader.
std::optional<bool> ReadBuiltInFormat(Material& material, const std::shared_ptr<Stream>& stream, int flags)
{
    // Three outcomes: true for a material that was read, false for a JSON object that is damaged,
    // none if nothing here knew the data. The last one lets `Load` go on to the plugins.
    const uint64_t start = stream->GetPosition();
    if (const json root = ParseJson(stream->Eof() ? String() : stream->ReadString()); root.is_object())
    {
        const json& object = GetMember(root, "material");
        // What follows the JSON text is the texture block. If the stream ends with the text, the
        // reader gets no stream and numbered offsets yield no texture.
        if (!object.is_object() || !material.LoadJson(object, stream->Eof() ? nullptr : stream, flags, stream->path))
            return false;
        if (stream->ondisk) material.jsonpath = RealPath(stream->path);
        return true;
    }
    for (const std::shared_ptr<Loader>& candidate : GameEngine::Get()->materialloaders)
    {
        // The JSON attempt or the loader before may have moved the stream.
        stream->Seek(start);
        if (!candidate->Load(stream, material.Self(), flags)) continue;
        material.loader = candidate;
        return true;
    }
    return std::nullopt;
}

/// JSON has no infinity and no not-a-number.
json ToJson(float value)
{
    // Infinity becomes the largest float with its sign, and not-a-number becomes 0. The latter
    // needs its own test, because `clamp` would let it through.
    return std::isnan(value) ? 0 : std::clamp(value, -FLT_MAX, FLT_MAX);
}

json ToJson(const Vec3& value)
{
    return { ToJson(value.x), ToJson(value.y), ToJson(value.z) };
}

void WriteValues(const Material& material, json& object)
{
    for (const auto& key : NUMBER_KEYS) object[key.name] = ToJson((material.*key.get)());
    for (const auto& key : SWITCH_KEYS) object[key.name] = (material.*key.get)();
    object["nondirectional"] = !material.GetDirectional();
    if (!material.GetDepthMask()) object["depthmask"] = false;

    // White is left out, as is a depth mask that is on, since a load starts from those values.
    if (const Vec4 color = material.GetColor(); color != Vec4(1, 1, 1, 1))
        object["color"] = { ToJson(color.x), ToJson(color.y), ToJson(color.z), ToJson(color.w) };
    object["emission"] = ToJson(material.GetSavedEmission());
    object["specular"] = ToJson(material.GetSpecular());
    object["texturescroll"] = ToJson(material.GetTextureScrollSpeed());
    object["displacement"] = { ToJson(material.GetDisplacement().x), ToJson(material.GetDisplacement().y) };
    if (!material.properties.IsEmpty()) object["extras"] = material.properties.ToJson();
}

std::string ToText(const WString& text)
{
    return text.ToUtf8();
}

// Shortened to "./" just for a file directly in the folder, while `NameTexture` does so for
// subfolders as well.
WString NameFamily(const WString& path, const WString& folder)
{
    const WString file = AssetKey(path);
    return !folder.empty() && ExtractDir(file) == folder ? u"./" + StripDir(file) : NameEngineFile(file);
}

WString NameTexture(const WString& path, const WString& folder)
{
    const WString file = AssetKey(path);
    // The slash keeps a folder "Materials" from matching "Materials2/wood.dds".
    // "Materials/metal/wood.dds" gives "./metal/wood.dds".
    const bool inside = !folder.empty() && file.starts_with(folder + u"/");
    return inside ? u"." + WString(file.substr(folder.size())) : RelativePath(file);
}

/// `loaded` is what the texture would get without the entry.
void WriteSampler(const Texture& texture, int slot, const TextureMeta& loaded, json& object)
{
    // The object may already hold an entry for this slot, from a lost texture or from `SaveJson`
    // before `AddFiles` embeds the same slot.
    object.erase(GetSamplerKey(slot));
    if (loaded.Describes(texture)) return;
    json& entry = object[GetSamplerKey(slot)];
    WriteMetaKeys(texture, entry);
    if (texture.gammaignored) entry["ignoregamma"] = true;
}

/// Those in its chain of pixmaps.
int CountLayers(const Texture& texture)
{
    return texture.type == TEXTURE_3D ? texture.size.z : texture.layers;
}

bool AppendFile(const WString& path, Stream& block)
{
    const std::shared_ptr<Buffer> file = LoadBuffer(path);
    if (!file) Print(u"Error: Failed to load texture data " + QuotePath(path));
    // A block that takes fewer bytes than the file has counts as a failure.
    return file && block.Write(file, 0, file->GetSize()) == file->GetSize();
}

/// At the end of the texture block: its own file, or else its pixmaps as a DDS file.
bool Embed(const Texture& texture, int slot, const std::shared_ptr<Stream>& block, json& object)
{
    // The size before anything is appended is the offset of this picture: 0 for the first and, if
    // that took 5000 bytes, 5000 for the second. So this has to come before the writing.
    object[GetTextureKey(slot)] = block->GetSize();
    // Compared with the defaults, because an embedded picture has no file with settings of its own
    // beside it.
    WriteSampler(texture, slot, {}, object);
    block->Seek(block->GetSize());
    // A texture that has a file is copied byte for byte, without encoding it anew.
    if (!texture.embedded && !texture.path.empty()) return AppendFile(texture.path, *block);
    return SaveTexture(block, texture.type, texture.mipchain, CountLayers(texture));
}

/// The same for a texture that the map may have already, for another of its materials.
bool EmbedOnce(const std::shared_ptr<Texture>& texture, int slot, const std::shared_ptr<Stream>& block,
               MapTextures& map, json& object)
{
    // The size is read before `Embed` appends, so the map notes the same offset that `Embed` puts
    // into the object.
    const auto [place, added] = map.written.try_emplace(texture, block->GetSize());
    if (added) return Embed(*texture, slot, block, object);
    object[GetTextureKey(slot)] = place->second;
    // The bytes are shared, but each material's object has to carry the sampler entry itself.
    WriteSampler(*texture, slot, {}, object);
    return true;
}

/// The chain as it is, when it cannot be compressed. Scripts may have put anything into it.
Mipchain Compress(const Texture& texture, TextureFormat format)
{
    const Mipchain& chain = texture.mipchain;
    if (texture.type == TEXTURE_3D) return chain; // few drivers take volumes of blocks
    // A missing pixmap, or a count that does not divide evenly among the layers, cannot be
    // converted level by level. The chain must not be empty for `chain[0]`; `AddFiles` skips
    // textures of that kind.
    if (std::ranges::count(chain, nullptr) || chain.size() % texture.layers) return chain;
    const Pixmap& first = *chain[0];
    // Pixmaps that are already in blocks stay as they are, and so do those smaller than one block
    // of 4 x 4.
    if (first.blocksize != 1 || !CanHaveMipmaps(first.size.x, first.size.y) || std::min(first.size.x, first.size.y) < 4)
        return chain;

    Mipchain compressed;
    for (size_t i = 0; i < chain.size(); ++i)
    {
        // Levels below the size of a block are dropped: 16 x 16 keeps 16, 8 and 4, but not 2 and
        // 1.
        if (std::min(chain[i]->size.x, chain[i]->size.y) < 4) continue;
        compressed.push_back(chain[i]->Convert(format));
        if (compressed.back()) continue;
        // The level within its layer: with 12 pixmaps in 2 layers, index 8 is level 2. One failure
        // returns the whole original chain, so a file does not mix formats.
        Print(u"Failed to convert miplevel " + WString(i % (chain.size() / texture.layers)) + u" to format " +
              WString(int(format)));
        return chain;
    }
    return compressed;
}

/// A name that another picture has gets a number, also within one save: slot 6 of "car1" and slot 0 of "car16" would
/// meet.
WString ChooseTextureFile(FileTransaction& files, int slot, const WString& path)
{
    const WString stem =
        StripExt(path) + (slot < std::ssize(FILE_SUFFIXES) ? WString(FILE_SUFFIXES[slot]) : WString(slot));
    const auto isfree = [&](const WString& file)
    { return files.IsOfTarget(path) ? files.IsFree(file) : files.IsFree(file, path); };
    WString file = stem + u".dds";
    // The numbers start at 2: "car.dds" is followed by "car_2.dds", then "car_3.dds".
    for (int number = 2; !isfree(file); ++number) file = stem + u"_" + WString(number) + u".dds";
    return file;
}

bool AddBeside(FileTransaction& files, const Texture& texture, int slot, const WString& path, json& object)
{
    const WString file = ChooseTextureFile(files, slot, path);
    // Relative to the material, so that both can be moved together.
    object[GetTextureKey(slot)] = ToText(u"./" + StripDir(file));
    // BC5 stores two channels, enough for the direction of a normal; other slots get BC7, which
    // keeps colour and alpha.
    const Mipchain chain = Compress(texture, slot == SLOT_NORMAL ? TEXTURE_BC5 : TEXTURE_BC7);
    return AddDdsFile(files, file, texture.type, chain, CountLayers(texture)) && AddTextureMeta(files, file, texture);
}

/// Somebody may have held the material since before their files were there.
void FindLostTextures(Material& material, int flags)
{
    // Iterates over a copy, so that `SetTexture` may change `losttextures` meanwhile. The sampler
    // is wrapped in a small object under the key that `LoadSampled` looks up.
    for (const auto& [slot, lost] : std::map(material.losttextures))
        if (FileType(lost.path) == 1)
            if (const auto texture =
                    LoadSampled(lost.path, { { GetSamplerKey(slot), lost.sampler.ToJson() } }, slot, flags))
                material.SetTexture(texture, slot);
}

}

std::shared_ptr<Material> LoadMaterial(const WString& path, int flags)
{
    const auto material =
        LoadAsset<Material>(path, flags, { "Loading material", "Error: Failed to load material", CurrentDir, "." });
    if (material) FindLostTextures(*material, flags);
    return material;
}

std::shared_ptr<Material> LoadMaterial(const std::shared_ptr<Stream>& stream, int flags)
{
    if (!stream) return nullptr;
    const auto material = CreateMaterial();
    // Before `Load`, because numbered textures resolve "./" against the material's own path.
    if (!stream->path.empty()) material->SetPath(RealPath(stream->path), stream->packagepath);
    material->package = stream->GetPackage();
    if (!material->Load(stream, flags))
    {
        if (!(flags & LOAD_QUIET)) PrintAssetLine("Error: Failed to load material", material->path, CurrentDir(), ".");
        material->path.clear();
        return nullptr;
    }
    if (material->path.empty()) return material;
    // `Reload` takes a time other than 0 as the sign that the material came from a file.
    material->filetime = FileTime(material->path);
    if (!(flags & LOAD_UNMANAGED)) material->AddToCache();
    return material;
}

std::shared_ptr<Material> LoadNamedMaterial(const WString& path, int flags, const std::shared_ptr<Material>& present)
{
    auto material = LoadMaterial(path, flags);
    return material ? material : CreateLostMaterial(path, present);
}

bool Material::Reload(int flags)
{
    if (path.empty()) return false;
    const bool filled = filetime != 0 || !jsonpath.empty(); // it was loaded, or made by a script that named its file
    if (filled) // a file that is damaged, perhaps only just now, changes nothing: a save would make it last
    {
        // The file is read completely into a material that is then thrown away; this one is
        // touched after that has succeeded.
        const auto trial = std::make_shared<Material>();
        const auto stream = ReadFile(path);
        if (!stream || !trial->Load(stream, flags)) return false;
    }
    if (!ReloadAsset(*this, flags)) return false;
    filetime = FileTime(path);
    return true;
}

bool Material::Load(std::shared_ptr<Stream> stream, int flags)
{
    const auto kept = textures; // those that the file names again are then still in the cache
    Clear();
    // `ReadBuiltInFormat` sets it again, but just for JSON that lies on the disk.
    jsonpath.clear();
    if (!stream) return false;
    if (stream->GetPackage()) secondpath = stream->packagepath;

    const auto readconverted = [&](std::span<const char> bytes)
    {
        const auto converted = CreateBufferStream(CreateStaticBuffer(const_cast<char*>(bytes.data()), bytes.size()));
        // What a plugin returns goes through the built-in formats once. If they do not know it
        // either, that is a failure and no further plugin run.
        return ReadBuiltInFormat(*this, converted, flags).value_or(false);
    };
    const auto read = [&]
    {
        const uint64_t start = stream->GetPosition();
        // A damaged JSON object ends here with false and is not offered to plugins.
        if (const std::optional<bool> result = ReadBuiltInFormat(*this, stream, flags)) return *result;
        stream->Seek(start);
        if (Core::ImportWithPlugins(&Core::Plugin::Exports::LoadMaterial, stream, stream->path, readconverted))
            return true;
        stream->Seek(start);
        LoadTable(stream); // prints where JSON text is wrong
        return false;
    };
    return LoadGuarded(*this, read);
}

/// Who names a file for the material means it to be saved there. A load then finds out where it really came from.
void Material::SetPath(const WString& path, const WString& secondpath)
{
    Asset::SetPath(path, secondpath);
    // With a second path this becomes empty, and `Reload` then has just `filetime` to go by.
    jsonpath = secondpath.empty() ? path : WString();
}

bool Material::LoadJson(const json& object, const std::shared_ptr<Stream>& stream, int flags, const WString& path,
                        MapTextures* map)
{
    const auto read = [&]
    {
        MaterialReader{ *this, object, stream, flags, path, map }.Read();
        return true;
    };
    return LoadGuarded(*this, read);
}

bool Material::SaveJson(json& object, const std::shared_ptr<Stream>& stream, int, const WString& path,
                        MapTextures* map) const
{
    WriteValues(*this, object);
    // Without a path there is no folder, and no name is shortened to "./".
    const WString folder = path.empty() ? WString() : CasedPath(ExtractDir(RealPath(path)));
    // The lost name comes first, since the family in use is then a mere substitute.
    if (const WString& family = lostfamily.empty() && shaderfamily ? shaderfamily->path : lostfamily; !family.empty())
        object["shaderfamily"] = ToText(NameFamily(family, folder));

    // Before the loop over the slots, so that a texture which has taken the place of a lost one
    // overwrites its entry.
    for (const auto& [slot, texture] : losttextures)
    {
        object[GetTextureKey(slot)] = ToText(NameTexture(texture.path, folder));
        if (!texture.sampler.IsNil()) object[GetSamplerKey(slot)] = texture.sampler.ToJson();
    }
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot)
    {
        const Texture* const texture = textures[slot].get();
        if (!texture) continue;
        if (stream && texture->IsDrawn())
            Print(u"Warning: A texture that has neither a file nor a mipchain is not saved with its material.");
        if (!texture->name.empty()) object[GetTextureNameKey(slot)] = ToText(texture->name);
        // Textures with neither a file nor embedded data get no texture key here when there is a
        // path: `AddFiles` writes their pictures.
        if (!texture->embedded && !texture->path.empty())
        {
            object[GetTextureKey(slot)] = ToText(NameTexture(texture->path, folder));
            WriteSampler(*texture, slot, ReadTextureMeta(texture->path), object);
        }
        // A material in a map has no file beside which a picture from memory could be put.
        const bool homeless = path.empty() && texture->path.empty();
        // Written by the map's materials for pictures without a file of their own, so that
        // `FindUnnamed` can share them again.
        if (map && (texture->embedded || homeless)) object[GetTextureUuidKey(slot)] = std::string(texture->uuid);
        if (homeless && texture->mipchain.empty())
            object[GetTextureKey(slot)] = true; // a reload finds it in the scene
        else if ((texture->embedded || homeless) && stream &&
                 !(map ? EmbedOnce(textures[slot], slot, stream, *map, object) : Embed(*texture, slot, stream, object)))
            return false;
    }
    return true;
}

bool Material::Save(const WString& path, int flags)
{
    FileTransaction files(path);
    ReserveFiles(files);
    // The commit comes last, after all files have been added without a failure.
    return !path.empty() && AddFiles(files, path, flags) && files.Commit();
}

void Material::ReserveFiles(FileTransaction& files) const
{
    // Has to run before `AddFiles`, so that the names chosen there can avoid files that are in
    // use.
    if (!path.empty()) files.Reserve(path);
    for (const auto& texture : textures)
        if (texture && !texture->path.empty()) files.Reserve(texture->path);
}

bool Material::AddFiles(FileTransaction& files, const WString& path, int flags) const
{
    if (!(flags & SAVE_QUIET)) Print(u"Saving material " + QuotePath(RelativePath(path)));
    json root;
    json& object = root["material"];
    // Two buffers, because the JSON text comes first in the file but is complete only once the
    // block has been filled.
    const auto block = CreateBufferStream(), file = CreateBufferStream();
    if (!SaveJson(object, block, flags, path)) return false;

    const bool embed = flags & SAVE_EMBED_TEXTURES;
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot) // those that `SaveJson` cannot name, or that are to be embedded
    {
        const Texture* const texture = textures[slot].get();
        // Embedded textures are in the block already, through `SaveJson`. One without a path needs
        // pixmaps to write, and one with a path is left to its own file unless everything is to be
        // embedded.
        if (!texture || texture->embedded || (texture->path.empty() ? texture->mipchain.empty() : !embed)) continue;
        // `Embed` replaces the file name that `SaveJson` put under this key with an offset.
        if (!(embed ? Embed(*texture, slot, block, object) : AddBeside(files, *texture, slot, path, object)))
            return false;
    }

    if (!WriteJson(root, file)) return false;
    // The zero byte ends the text, so that `ReadString` stops there and the block begins right
    // behind it. Without embedded pictures the file is plain JSON.
    if (const uint64_t size = block->GetSize())
        if (!file->WriteByte(0) || file->Write(block->data, 0, size) != size) return false;
    return files.Add(path, *file->data);
}

}
