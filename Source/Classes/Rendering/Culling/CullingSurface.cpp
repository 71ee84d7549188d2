#include "Rendering/Culling/CullingSurface.h"

#include "Rendering/Culling/CullingMaterial.h"

namespace Corvane::Culling
{

void CullingSurface::SetMaterial(const std::shared_ptr<CullingMaterial>& material, int slot)
{
    if (slot >= 0 && slot < std::ssize(materials)) materials[slot] = material;
}

void CullingSurface::AddLamp(const CullingLight& lamp) const
{
    for (const auto& material : materials)
        if (material) material->AddLamp(lamp);
}

}
