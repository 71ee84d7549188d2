#include "Entities/KindObject.h"

#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "World/Scenes/Scene.h"

#include <algorithm>
#include <cstring>

namespace Corvane
{

bool KindObject::SaveMaterial(Json& reference, const std::shared_ptr<Material>& material,
                              const std::shared_ptr<Scene>& scene, const std::shared_ptr<Stream>& stream, int flags)
{
    reference = GetPath(material);
    if (!scene || (material && !material->path.empty())) return true;
    const int number = scene->AddMaterial(material, stream, flags);
    reference = number;
    return number > 0 || !material;
}

bool KindObject::SavePackedMaterial(Json& reference, const std::shared_ptr<Material>& material,
                                    const std::shared_ptr<Scene>& scene, const std::shared_ptr<Stream>& stream,
                                    int flags)
{
    if (!material || material->path.empty()) return SaveMaterial(reference, material, scene, stream, flags);
    reference = { { "path", GetPath(material) } };
    if (!material->secondpath.empty()) // the package itself may be gone by now
        reference["package"] = std::string(RelativePath(material->secondpath).ToUtf8());
    return true;
}

/// What a camera or `SetPixels` fills. A map only tells that it was there.
static bool IsDrawn(const std::shared_ptr<Texture>& texture)
{
    return texture && texture->path.empty() && texture->mipchain.empty();
}

static bool HaveSamePictures(const std::shared_ptr<Texture>& one, const std::shared_ptr<Texture>& other)
{
    const auto isfile = [](const auto& texture) { return !texture || (!texture->embedded && !texture->path.empty()); };
    if (one == other || (isfile(one) && isfile(other))) return true; // their names are compared
    const auto issame = [](const auto& a, const auto& b)
    {
        return a && b && a->size == b->size && a->format == b->format && a->pixels->GetSize() == b->pixels->GetSize() &&
               std::memcmp(a->pixels->Data(), b->pixels->Data(), a->pixels->GetSize()) == 0;
    };
    return one && other && one->type == other->type && one->clampmode == other->clampmode &&
           one->filter == other->filter && std::ranges::equal(one->mipchain, other->mipchain, issame);
}

static KindObject::Json Describe(const Material& material)
{
    KindObject::Json object;
    material.SaveJson(object, nullptr, 0, WString());
    object.emplace("shaderfamily", DEFAULT_SHADER_FAMILY_PATH); // what a load makes of none
    return object;
}

std::shared_ptr<Material> KindObject::PreferPresent(const std::shared_ptr<Material>& present,
                                                    const std::shared_ptr<Material>& saved)
{
    if (!present || !saved || !present->path.empty() || !saved->path.empty()) return saved;
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++)
    {
        const auto& texture = present->textures[slot];
        if (saved->drawntextures[slot] && IsDrawn(texture)) saved->SetTexture(texture, slot);
    }
    const bool same = std::ranges::equal(present->textures, saved->textures, HaveSamePictures);
    return same && Describe(*present) == Describe(*saved) ? present : saved;
}

std::shared_ptr<Package> KindObject::OpenPackage(const Json& reference)
{
    const WString path = GetText(reference, "package");
    return FileType(path) == 1 ? LoadPackage(path) : nullptr;
}

std::shared_ptr<Material> KindObject::LoadMaterialReference(const Json& reference, const std::shared_ptr<Scene>& scene,
                                                            const std::shared_ptr<Material>& present)
{
    if (reference.is_number()) return PreferPresent(present, scene ? scene->GetMaterial(ToInt(reference)) : nullptr);
    const Json& path = reference.is_object() ? Member(reference, "path") : reference;
    if (!path.is_string()) return nullptr;
    const auto package = OpenPackage(reference);
    const auto material = LoadNamedMaterial(ToText(path), LOAD_DEFAULT, present);
    if (material && material->lost) material->secondpath = GetText(reference, "package");
    return material;
}

}
