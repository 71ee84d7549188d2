/*
 * Makes the engine's materials from the "materials", "textures" and "images" of a glTF file, on
 * demand. Get looks up the material of a primitive and keeps the result, so primitives with the
 * same number share it. For a new one the textures are read first, then the values, which depend
 * on the textures that were found, and last the engine's own form from "extras". Images are kept
 * by the place of their bytes and by their sampling, because a texture carries its own sampler
 * settings. What the engine cannot show is reported through the file's Omit.
 */
#include "Loaders/Models/Gltf/GltfMaterials.h"

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/TextureFile.h"
#include "Loaders/Loader.h"
#include "Math/Math.h"

namespace Corvane::Gltf
{

namespace
{

// Sampler constants of OpenGL, which glTF stores as numbers.
constexpr uint64_t NEAREST = 9728, CLAMP_TO_EDGE = 33071, MIRRORED_REPEAT = 33648;

struct TextureReference
{
    int slot;
    // Refers into the document, so it must not be kept longer than that.
    const json& reference;
};

const json& GetDisplacement(const json& material)
{
    return GetObject(GetExtension(material, DISPLACEMENT_EXTENSION), "displacementTexture");
}

// The order counts. The first texture that is present decides the mapping of the material, and
// occlusion has to follow metallic-roughness, with which ReadTextures compares it. Missing
// textures are null here.
std::array<TextureReference, 6> GetReferences(const json& material)
{
    const json& surface = GetObject(material, "pbrMetallicRoughness");
    return { { { SLOT_BASE, GetObject(surface, "baseColorTexture") },
               { SLOT_NORMAL, GetObject(material, "normalTexture") },
               { SLOT_METALLICROUGHNESS, GetObject(surface, "metallicRoughnessTexture") },
               { SLOT_DISPLACEMENT, GetDisplacement(material) },
               { SLOT_EMISSION, GetObject(material, "emissiveTexture") },
               { SLOT_OCCLUSION, GetObject(material, "occlusionTexture") } } };
}

Mapping ReadMapping(const json& reference)
{
    const json& transform = GetExtension(reference, TRANSFORM_EXTENSION);
    Mapping mapping;
    // The transform's set goes before that of the reference: with 0 in the reference and 1 in the
    // transform, the texture reads set 1.
    mapping.set = GetCount(transform, "texCoord", GetCount(reference, "texCoord"));
    mapping.rotation = GetNumber(transform, "rotation", 0);
    GetNumbers(transform, "scale", { &mapping.scale.x, &mapping.scale.y });
    GetNumbers(transform, "offset", { &mapping.offset.x, &mapping.offset.y });
    return mapping;
}

/// The material would fetch what they name.
void ForgetWebAddresses(json& value)
{
    // Slashes and case are evened out for the test alone, and a string that is no web address
    // stays as it was written.
    if (value.is_string() && IsUrl(WString(value.get<std::string>()).Replace(u"\\", u"/").Lower())) value = nullptr;
    if (!value.is_structured()) return;
    // Goes down through lists and objects at any depth, but leaves what is under "extras"
    // untouched.
    for (const auto& member : value.items())
        if (member.key() != "extras") ForgetWebAddresses(member.value());
}

}

const Look& Materials::Get(const json& primitive)
{
    const json& list = file.GetAll("materials");
    const std::optional<size_t> index = GetIndex(primitive, "material", list.size());
    // A primitive without a material is kept under the empty index and gets a Look whose material
    // is null. The reference handed out stays valid, because a map does not move its entries.
    if (!looks.contains(index)) looks[index] = index ? Read(list[*index]) : Look();
    return looks[index];
}

Look Materials::Read(const json& object)
{
    const auto material = CreateMaterial();
    material->name = GetString(object, "name");
    const Mapping mapping = ReadTextures(object, *material);
    // Must follow ReadTextures, since the emission depends on whether its texture was loaded.
    ReadValues(object, *material);
    ReadOwnForm(object, *material);
    // A null has no items, so a material without extensions passes.
    for (const auto& extension : GetObject(object, "extensions").items())
        if (extension.key() != DISPLACEMENT_EXTENSION) file.Omit("material extensions");
    return { material, mapping };
}

Mapping Materials::ReadTextures(const json& object, Material& material)
{
    std::optional<Mapping> first;
    for (const auto& [slot, reference] : GetReferences(object))
    {
        if (reference.is_null()) continue;
        const Mapping mapping = ReadMapping(reference);
        if (!first) first = mapping;
        if (mapping != *first) file.Omit("more than one mapping in a material");
        // If the base color is scaled by 2 and the emission is not, the emission texture is left
        // out. A normal texture in the same place is still loaded and follows the first mapping.
        if (mapping != *first && slot >= SLOT_EMISSION) continue;

        const auto texture = GetTexture(reference);
        // Also reached when textures are skipped by flag: the slot keeps the path, so the material
        // still knows which file belongs there.
        if (!texture) material.SetNamedTexture(nullptr, GetTexturePath(reference), slot);
        if (!texture) continue;
        if (slot == SLOT_OCCLUSION) material.SetOcclusion(GetNumber(reference, "strength", 1));
        // Pointers can be compared, as GetImage gives the same texture for the same image and
        // sampling. Occlusion packed into the metallic-roughness texture then needs no slot of its
        // own, only its strength.
        if (slot != SLOT_OCCLUSION || texture != material.textures[SLOT_METALLICROUGHNESS])
            material.SetTexture(texture, slot);
    }
    return first.value_or(Mapping());
}

void Materials::ReadValues(const json& object, Material& material)
{
    const json& surface = GetObject(object, "pbrMetallicRoughness");
    Vec4 color(1, 1, 1, 1);
    GetNumbers(surface, "baseColorFactor", { &color.x, &color.y, &color.z, &color.w });
    // An own export stores the color encoded by WriteFactors; in other files it is linear already.
    material.SetColor(file.ownexport ? sRgbToLinear(color) : color);
    material.SetMetalness(GetNumber(surface, "metallicFactor", 1));
    material.SetRoughness(GetNumber(surface, "roughnessFactor", 1));

    Vec3 emission;
    GetNumbers(object, "emissiveFactor", { &emission.x, &emission.y, &emission.z });
    // True when the file names an emissive texture that is not in its slot, be it failed, skipped
    // or left out for its mapping.
    const bool lost = !GetObject(object, "emissiveTexture").is_null() && !material.textures[SLOT_EMISSION];
    material.SetEmission(lost ? Vec3() : emission); // the factor alone would light the whole surface
    // The factor waits with the lost texture instead of being dropped.
    if (const auto texture = material.losttextures.find(SLOT_EMISSION); texture != material.losttextures.end())
        texture->second.emission = emission;

    material.SetNormalScale(GetNumber(GetObject(object, "normalTexture"), "scale", 1));
    if (const json& displacement = GetDisplacement(object); !displacement.is_null())
        material.SetDisplacement(GetNumber(displacement, "strength", 0), GetNumber(displacement, "offset", 0));

    material.SetBackFaceCullMode(!GetFlag(object, "doubleSided"));
    // A missing mode matches neither name, which leaves the material opaque.
    material.SetTransparent(GetString(object, "alphaMode") == "BLEND");
    material.SetAlphaMask(GetString(object, "alphaMode") == "MASK");
    material.SetAlphaCutoff(GetNumber(object, "alphaCutoff", 0.5f));
}

void Materials::ReadOwnForm(const json& object, Material& material)
{
    // A copy, because ForgetWebAddresses changes it before the material sees it.
    json own = GetExtra(object, "corvane");
    if (own.is_null()) own = json::object();
    ForgetWebAddresses(own);
    material.LoadJson(own, nullptr, file.flags & LOAD_QUIET, file.path);
}

Materials::Sampler Materials::ReadSampler(const json& texture)
{
    const json& object = file.GetEntry(texture, "sampler", "samplers");
    Sampler sampler{ .nearest = GetCount(object, "magFilter") == NEAREST };
    // The axes are bits, so clamping both sets both. Mirrored repeat is reported and leaves its
    // bit clear, just as plain repeat does.
    for (const auto& [key, axis] : { std::pair("wrapS", TEXTURECLAMP_U), std::pair("wrapT", TEXTURECLAMP_V) })
    {
        if (GetCount(object, key) == CLAMP_TO_EDGE) sampler.clampmode |= axis;
        if (GetCount(object, key) == MIRRORED_REPEAT) file.Omit("mirrored repeat");
    }
    return sampler;
}

std::shared_ptr<Texture> Materials::GetTexture(const json& reference)
{
    // The index is checked before the flag is looked at, so a file without a valid one is treated
    // alike with and without textures.
    const json& object = file.GetAll("textures")[RequireIndex(reference, "index", file.GetAll("textures").size())];
    if (file.flags & LOAD_SKIP_TEXTURES) return nullptr;
    const Sampler sampler = ReadSampler(object);
    // The DDS original is tried first. The plain image serves when there is no original or it
    // fails to load.
    for (const json* source : { &GetExtension(object, DDS_EXTENSION), &object })
    {
        const json& image = file.GetEntry(*source, "source", "images");
        const auto texture = image.is_null() ? nullptr : GetImage(image, sampler);
        if (!texture) continue;
        // A texture from inside the model has no path to be known by, so it takes the name of the
        // first entry that uses it.
        if (texture->path.empty() && texture->name.empty()) texture->name = GetString(object, "name");
        return texture;
    }
    return nullptr;
}

/// Empty for one inside the model.
WString Materials::GetTexturePath(const json& reference)
{
    const json& object = file.GetAll("textures")[RequireIndex(reference, "index", file.GetAll("textures").size())];
    // Prefers the original in the same way as GetTexture, so the path names the file that was
    // tried first.
    const json &original = file.GetEntry(GetExtension(object, DDS_EXTENSION), "source", "images"),
               &image = original.is_null() ? file.GetEntry(object, "source", "images") : original;
    const std::string& uri = GetString(image, "uri");
    return uri.starts_with("data:") ? WString() : Core::ResolveModelFile(file.path, file.FindName(uri));
}

std::shared_ptr<Texture> Materials::GetImage(const json& image, const Sampler& sampler)
{
    const std::string& uri = GetString(image, "uri");
    // The prefix keeps kinds apart: an image file called "3" gets the key "uri 3", while buffer
    // view 3 gets "3".
    auto& textures = images[uri.empty() ? std::to_string(GetCount(image, "bufferView")) : "uri " + uri];
    // A null may be found here too, so a failed image is not loaded again for the same sampling.
    if (const auto known = textures.find(sampler); known != textures.end()) return known->second;

    const std::shared_ptr<Texture> other = textures.empty() ? nullptr : textures.begin()->second;
    if (!textures.empty() && !other) return nullptr; // its failure has been reported
    std::shared_ptr<Texture> texture;
    // No path means that the bytes came from inside the model. For a second sampling the pixels
    // are taken from the texture made before, which kept its mipchain, instead of being decoded
    // again.
    if (other && other->path.empty())
    {
        texture = std::make_shared<Texture>();
        FillTexture(*texture, other->type, other->mipchain, other->layers, {}, LOAD_MIPCHAIN);
    }
    else
        texture = LoadImage(image, sampler == Sampler());

    if (texture && sampler.clampmode) texture->SetClampMode(sampler.clampmode);
    if (texture && sampler.nearest) texture->SetFilter(TEXTUREFILTER_NEAREST);
    return textures[sampler] = texture;
}

/// Only a texture that will not be changed may be `shared` through the cache.
std::shared_ptr<Texture> Materials::LoadImage(const json& image, bool shared)
{
    const int flags = LOAD_IGNORE_GAMMA | (file.flags & (LOAD_QUIET | LOAD_MIPCHAIN));
    const std::string& uri = GetString(image, "uri");
    std::shared_ptr<Buffer> bytes = DecodeDataUri(uri);
    // No bytes but an address means a file beside the model. Without an address the image lies in
    // a buffer view.
    if (!bytes && !uri.empty())
        return Core::LoadModelTexture(file.path, file.FindName(uri), flags | (shared ? 0 : LOAD_UNMANAGED));
    if (!bytes)
    {
        // A view into the file's data, which has to stay in place while the texture is being
        // loaded.
        const std::string_view view = file.GetView(image);
        bytes = CreateStaticBuffer(const_cast<char*>(view.data()), view.size());
    }

    const auto texture = LoadTexture(CreateBufferStream(bytes), flags | LOAD_MIPCHAIN); // so that it can be saved
    if (!texture && !(flags & LOAD_QUIET))
        Print(u"Error: Failed to load a texture inside model " + Core::DescribeModelFile(file.path));
    return texture;
}

}
