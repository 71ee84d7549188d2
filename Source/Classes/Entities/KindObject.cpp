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
static bool IsDrawn(const Texture& texture)
{
    return texture.path.empty() && texture.mipchain.empty();
}

static bool AreFiles(const std::shared_ptr<Texture>& one, const std::shared_ptr<Texture>& other)
{
    const auto isfile = [](const auto& texture) { return !texture || (!texture->embedded && !texture->path.empty()); };
    return isfile(one) && isfile(other);
}

static bool HaveSamePictures(const Texture& one, const Texture& other)
{
    const auto issame = [](const auto& a, const auto& b)
    {
        return a && b && a->size == b->size && a->format == b->format && a->pixels->GetSize() == b->pixels->GetSize() &&
               std::memcmp(a->pixels->Data(), b->pixels->Data(), a->pixels->GetSize()) == 0;
    };
    return one.type == other.type && one.clampmode == other.clampmode && one.filter == other.filter &&
           std::ranges::equal(one.mipchain, other.mipchain, issame);
}

/// Scripts may go on to draw into the textures that are there. A load also names the family that none stands for.
static void KeepObjects(const Material& present, Material& saved)
{
    if (!present.GetShaderFamily() && saved.GetShaderFamily() == LoadDefaultShaderFamily())
        saved.SetShaderFamily(nullptr);
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++)
    {
        const auto &texture = present.textures[slot], &other = saved.textures[slot];
        if (!texture || AreFiles(texture, other)) continue;
        if (saved.drawntextures[slot] ? IsDrawn(*texture) : other && HaveSamePictures(*texture, *other))
            saved.SetTexture(texture, slot);
    }
}

static bool LookAlike(const Material& one, const Material& other)
{
    const auto issame = [](const auto& a, const auto& b) { return a == b || AreFiles(a, b); }; // whose names are saved
    KindObject::Json first, second;
    one.SaveJson(first, nullptr, 0, WString());
    other.SaveJson(second, nullptr, 0, WString());
    return std::ranges::equal(one.textures, other.textures, issame) && first == second;
}

std::shared_ptr<Material> KindObject::PreferPresent(const std::shared_ptr<Material>& present,
                                                    const std::shared_ptr<Material>& saved)
{
    if (!present || !saved || present == saved || !present->path.empty() || !saved->path.empty()) return saved;
    KeepObjects(*present, *saved);
    const bool named = !saved->uuid.empty(); // but for older maps
    if (named && saved->uuid != present->uuid) return saved;
    if (LookAlike(*present, *saved)) return present;
    if (!named) return saved;
    saved->CopyTo(*present);
    return present;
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
