/*
 * Turns a material into a JSON reference and back for entities that save one. Saving writes a path
 * if the material has a file and otherwise a number from the scene; loading tells the forms apart
 * by their JSON type, and a reference that names a package opens it before the path is looked up.
 */
#include "Entities/KindObject.h"

#include "Files/Package.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "World/Scenes/Scene.h"

namespace Corvane
{

bool KindObject::SaveMaterial(Json& reference, const std::shared_ptr<Material>& material,
                              const std::shared_ptr<Scene>& scene, const std::shared_ptr<Stream>& stream, int flags)
{
    reference = GetPath(material);
    if (!scene || (material && !material->path.empty())) return true;
    const int number = scene->AddMaterial(material, stream, flags);
    reference = number;
    // Zero is right only when there is no material; for a real one it means that the scene has not
    // written it.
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

std::shared_ptr<Package> KindObject::OpenPackage(const Json& reference)
{
    const WString path = GetText(reference, "package");
    return FileType(path) == 1 ? LoadPackage(path) : nullptr;
}

std::shared_ptr<Material> KindObject::LoadMaterialReference(const Json& reference, const std::shared_ptr<Scene>& scene,
                                                            const std::shared_ptr<Material>& present)
{
    if (reference.is_number())
    {
        const auto material = scene ? scene->GetMaterial(ToInt(reference)) : nullptr;
        if (material && present) material->TakeDrawnTextures(*present);
        return material;
    }
    const Json& path = reference.is_object() ? Member(reference, "path") : reference;
    if (!path.is_string()) return nullptr;
    // Not read again, but holding it keeps the package open while the next line searches for the
    // path.
    const auto package = OpenPackage(reference);
    const auto material = LoadNamedMaterial(ToText(path), LOAD_DEFAULT, present);
    // Keeps the package's name on a material that is marked as lost, so that SavePackedMaterial
    // can write it again.
    if (material && material->lost) material->secondpath = GetText(reference, "package");
    return material;
}

}
