#include "Entities/Sprites/MaterialCache.h"

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"

namespace Corvane
{

std::shared_ptr<Material> MaterialCache::Get(const std::shared_ptr<Texture>& texture)
{
    if (materials.size() >= limit)
    {
        std::erase_if(materials, [](const auto& entry) { return entry.second.expired(); });
        limit = 2 * materials.size() + 16;
    }
    std::weak_ptr<Material>& entry = materials[texture];
    if (auto known = entry.lock()) return known;

    if (!family) family = LoadShaderFamily(familypath);
    const auto material = CreateMaterial();
    material->SetShaderFamily(family);
    if (texture) material->SetTexture(texture);
    material->SetTransparent(transparent);
    material->SetShadow(false);
    entry = material;
    return material;
}

}
