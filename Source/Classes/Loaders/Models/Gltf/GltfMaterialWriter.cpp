/*
 * Turns the materials collected in an export stream into the "materials", "textures" and "images"
 * of a glTF document. A material is first saved in the engine's own form; then its factors,
 * switches and textures are written as glTF members, and what is left of the own form goes under
 * "extras". One writer serves the whole document, so embedded image bytes and the set of used
 * extensions are shared between materials. The primitives must have been written and tagged
 * before, since the last step replaces their tags by material numbers.
 */
#include "Loaders/Models/Gltf/GltfMaterialWriter.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/Models/Gltf/GltfFormat.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <optional>
#include <set>

namespace Corvane::Gltf
{

namespace
{

using nlohmann::json;

// About 1 / 2.2, the power that encodes a linear color channel for the file: 0.5 becomes about
// 0.73.
constexpr float COLOR_POWER = 0.45454544f;

std::string ToText(const WString& text)
{
    return text.ToUtf8();
}

// The comparison is false for NaN, so NaN becomes 0 just as a negative number does; 1.7 becomes 1.
float Saturate(float value)
{
    return value > 0 ? std::min(value, 1.0f) : 0;
}

/// The member of the material's own form is dropped when glTF can hold its values, and stays when they are clamped.
void DropIfCarried(json& own, const char* key, std::initializer_list<float> values)
{
    // A metalness of 0.4 equals its clamped value and is dropped from the own form. One of 1.5
    // stays there, and so does NaN, which equals nothing.
    if (std::ranges::all_of(values, [](float value) { return value == Saturate(value); })) own.erase(key);
}

void WriteFactors(const Material& material, json& object, json& own)
{
    json& surface = object["pbrMetallicRoughness"];
    const Vec4 color = material.GetColor();
    const Vec3 emission = material.GetSavedEmission();
    const auto encode = [](float value) { return std::pow(Saturate(value), COLOR_POWER); };
    // White is what glTF assumes when the factor is missing. Alpha is clamped but not encoded, as
    // it is no color.
    if (color != Vec4(1, 1, 1, 1))
        surface["baseColorFactor"] = { encode(color.x), encode(color.y), encode(color.z), Saturate(color.w) };
    // glTF takes a missing metallic or roughness factor as 1, so both are written whatever their
    // value.
    surface["metallicFactor"] = Saturate(material.GetMetalness());
    surface["roughnessFactor"] = Saturate(material.GetRoughness());
    if (emission != Vec3())
        object["emissiveFactor"] = { Saturate(emission.x), Saturate(emission.y), Saturate(emission.z) };

    // These compare the material's raw values, not the encoded ones. The reader loads the own form
    // after the factors, so a value that stays here is still at hand unclamped.
    DropIfCarried(own, "color", { color.x, color.y, color.z, color.w });
    DropIfCarried(own, "metallic", { material.GetMetalness() });
    DropIfCarried(own, "roughness", { material.GetRoughness() });
    DropIfCarried(own, "emission", { emission.x, emission.y, emission.z });
}

void WriteSwitches(const Material& material, json& object, json& own)
{
    // glTF has a single alpha mode, and blending goes first: a material with both settings becomes
    // "BLEND" and gets no cutoff.
    const bool blended = material.GetTransparent(), masked = !blended && material.GetAlphaMask();
    object["doubleSided"] = !material.GetBackFaceCullMode();
    object["alphaMode"] = blended ? "BLEND" : masked ? "MASK" : "OPAQUE";
    if (masked) object["alphaCutoff"] = Saturate(material.GetAlphaCutoff());
    // A switch cannot be clamped, so these two go without the test that the factors need.
    own.erase("backfaceculling");
    own.erase("transparent");
    if (blended && material.GetShadow()) own.erase("shadow"); // read back, it would give the glass a shadow
}

/// The one that a texture needs for an image which plain glTF does not know.
const char* GetImageExtension(const WString& path)
{
    // The ending is compared in lower case, so "Wood.DDS" counts as well. Null means that plain
    // glTF can name the image.
    const WString kind = ExtractExt(path).Lower();
    return kind == "dds" ? DDS_EXTENSION : kind == "basis" ? BASIS_EXTENSION : nullptr;
}

class MaterialWriter
{
public:
    MaterialWriter(json& document, ExportStream& stream, Core::ExportFiles& files, bool embed)
        : document(document), stream(stream), files(files), embed(embed)
    {
    }

    json Write(const Material& material);
    void ListExtensions();

private:
    void WriteTextures(const Material& material, json& object);
    std::optional<size_t> WriteTexture(const Texture& texture, int slot);
    json NameImages(const Texture& texture, int slot);
    size_t NameLost(const WString& path);
    json EmbedImage(const Texture& texture);

    // The document, stream and files are held by reference and must outlive the writer.
    json& document;
    ExportStream& stream;
    Core::ExportFiles& files;
    const bool embed;
    std::map<const Texture*, size_t> views; // of embedded images, whose bytes are stored once
    // Holds views, not copies, so the names put in must outlive the writer.
    std::set<std::string_view> extensions;
};

json MaterialWriter::Write(const Material& material)
{
    json object, own;
    // Has to come first, because the steps below erase from it what the glTF members carry.
    material.SaveJson(own, nullptr, SAVE_DEFAULT, WString());
    if (const WString name = material.name.empty() ? StripAll(material.path) : material.name; !name.empty())
        object["name"] = ToText(name);
    WriteFactors(material, object, own);
    WriteSwitches(material, object, own);
    WriteTextures(material, object);
    // Runs over all slots, written or not, and takes out "texture0", "texturesampler0" and so on.
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++)
        for (const char* key : { "texture", "texturesampler" }) own.erase(key + std::to_string(slot));
    object["extras"]["corvane"] = std::move(own);
    return object;
}

void MaterialWriter::WriteTextures(const Material& material, json& object)
{
    // Kept for one material: a texture in two of its slots gets one entry. An empty result is
    // remembered too, so a failed image is not tried again for the next slot.
    std::map<const Texture*, std::optional<size_t>> written;
    const auto write = [&](int slot, const std::string& place)
    {
        const Texture* const texture = material.textures[slot].get();
        const auto lost = material.losttextures.find(slot);
        std::optional<size_t> index;
        if (texture && !written.contains(texture)) written[texture] = WriteTexture(*texture, slot);
        // A texture that is present goes before a lost one in the same slot, even when no entry
        // could be made for it.
        if (texture)
            index = written[texture];
        else if (lost != material.losttextures.end())
            index = NameLost(lost->second.path);
        // A JSON pointer creates the objects on its way, so "extensions" need not exist yet.
        if (index) object[json::json_pointer(place + "/index")] = *index;
        return index.has_value();
    };
    write(SLOT_BASE, "/pbrMetallicRoughness/baseColorTexture");
    write(SLOT_NORMAL, "/normalTexture");
    write(SLOT_METALLICROUGHNESS, "/pbrMetallicRoughness/metallicRoughnessTexture");
    if (write(SLOT_DISPLACEMENT, "/extensions/" + std::string(DISPLACEMENT_EXTENSION) + "/displacementTexture"))
    {
        json& displacement = object["extensions"][DISPLACEMENT_EXTENSION]["displacementTexture"];
        displacement["strength"] = material.GetDisplacement().x;
        displacement["offset"] = material.GetDisplacement().y;
        extensions.insert(DISPLACEMENT_EXTENSION);
    }
    write(SLOT_EMISSION, "/emissiveTexture");
    const bool lostocclusion = material.losttextures.contains(SLOT_OCCLUSION);
    // Occlusion above 0 without a texture of its own names the metallic-roughness texture instead.
    // When the file is read back, ReadTextures sees that both are the same texture and leaves the
    // occlusion slot empty.
    if (material.GetOcclusion() > 0 || lostocclusion)
        write(material.textures[SLOT_OCCLUSION] || lostocclusion ? SLOT_OCCLUSION : SLOT_METALLICROUGHNESS,
              "/occlusionTexture");
}

std::optional<size_t> MaterialWriter::WriteTexture(const Texture& texture, int slot)
{
    json object = embed ? EmbedImage(texture) : NameImages(texture, slot);
    // Without an image, a texture that came from a file is still named by that file; one that has
    // no file gets no entry.
    if (const WString file = Core::GetOwnFile(texture); object.is_null())
        return file.empty() ? std::nullopt : std::optional(NameLost(file));
    if (!texture.name.empty()) object["name"] = ToText(texture.name);
    return Append(document, "textures", std::move(object));
}

/// The texture object, or null when there is no image for it.
json MaterialWriter::NameImages(const Texture& texture, int slot)
{
    const char* const extension = GetImageExtension(Core::GetOwnFile(texture));
    const WString image = files.AddImage(texture, slot);
    if (image.empty()) return {};
    const WString original = extension ? files.AddOriginal(texture) : WString();
    if (extension && original.empty()) return {};

    // A dds or basis texture gets two images: a plain one as "source" for readers without the
    // extension, and the original file inside the extension.
    json object = { { "source", Append(document, "images", { { "uri", ToUri(image) } }) } };
    if (!extension) return object;
    object["extensions"][extension]["source"] = Append(document, "images", { { "uri", ToUri(original) } });
    extensions.insert(extension);
    return object;
}

/// The texture object of an image that is not there at the moment.
size_t MaterialWriter::NameLost(const WString& path)
{
    const json source = { { "source", Append(document, "images", { { "uri", ToUri(files.GetName(path)) } }) } };
    const char* const extension = GetImageExtension(path);
    // With an extension, the lost image is named inside it alone, as there is no plain image to
    // put beside it.
    if (!extension) return Append(document, "textures", source);
    extensions.insert(extension);
    return Append(document, "textures", { { "extensions", { { extension, source } } } });
}

json MaterialWriter::EmbedImage(const Texture& texture)
{
    const bool jpeg = Core::IsJpeg(Core::GetOwnFile(texture));
    // A texture met again in another material reuses its buffer view, but gets an image entry of
    // its own. JPEG files go in byte for byte, and the rest are encoded as PNG.
    if (!views.contains(&texture))
    {
        const auto file = jpeg ? LoadBuffer(texture.path) : Core::EncodePng(texture);
        if (!file || file->GetSize() == 0) return {};
        views[&texture] = WriteView(document, stream, Core::GetBytes(*file));
    }
    const json image = { { "mimeType", jpeg ? "image/jpeg" : "image/png" }, { "bufferView", views[&texture] } };
    return { { "source", Append(document, "images", image) } };
}

void MaterialWriter::ListExtensions()
{
    // Append makes the list at the first name it is given, so a document that uses none of them
    // gets no empty "extensionsUsed".
    for (const char* name : { DDS_EXTENSION, BASIS_EXTENSION, DISPLACEMENT_EXTENSION })
        if (extensions.contains(name)) Append(document, "extensionsUsed", name);
}

}

void WriteMaterials(json& document, ExportStream& stream, Core::ExportFiles& files, bool embed)
{
    // Without materials there are no tags to replace. Going on would also add a null "meshes" to a
    // document that has none, as [] creates what it looks up.
    if (stream.materials.empty()) return;
    // A pass of its own, so that the files know all textures before the first image is added.
    // Embedded images need no file.
    for (const auto& material : stream.materials)
        for (const auto& texture : material->textures)
            if (!embed && texture) files.Reserve(*texture);

    MaterialWriter writer(document, stream, files, embed);
    // Materials are appended in the stream's order, so tag 2 ends up as entry 2. This holds as
    // long as the list starts empty.
    for (const auto& material : stream.materials) Append(document, "materials", writer.Write(*material));
    writer.ListExtensions();

    for (json& mesh : document["meshes"])
    {
        for (json& primitive : mesh["primitives"])
        {
            // A mesh without a material was not tagged, and its primitive stays without one.
            if (!primitive.contains("materialID")) continue;
            // Undoes the Hex of WritePrimitive. The tag is removed afterwards, as glTF has no such
            // member.
            primitive["material"] = Dec(primitive["materialID"].get<std::string>());
            primitive.erase("materialID");
        }
    }
}

}
