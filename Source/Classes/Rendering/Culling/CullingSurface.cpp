/*
 * Stamps a mesh's twin with a number from CullingMaterial::CountChange when its readiness, switch,
 * layers or materials are set, and adds the materials' own numbers to it on request.
 */
#include "Rendering/Culling/CullingSurface.h"

#include "Rendering/Culling/CullingMaterial.h"

#include <algorithm>

namespace Corvane::Culling
{

void CullingSurface::SetReady(bool value)
{
    ready = value;
    shapeNumber = CullingMaterial::CountChange();
}

void CullingSurface::SetSwitch(bool value)
{
    tessellated = value;
    shapeNumber = CullingMaterial::CountChange();
}

void CullingSurface::SetRenderLayers(uint32_t layers)
{
    renderLayers = layers;
    shapeNumber = CullingMaterial::CountChange();
}

void CullingSurface::SetMaterial(const std::shared_ptr<CullingMaterial>& material, int slot)
{
    // Slots other than 0 to 3 are ignored and leave the number as it is.
    if (slot < 0 || slot >= std::ssize(materials)) return;
    materials[slot] = material;
    shapeNumber = CullingMaterial::CountChange();
}

void CullingSurface::AddLamp(const CullingLight& lamp) const
{
    for (const auto& material : materials)
        if (material) material->AddLamp(lamp);
}

uint64_t CullingSurface::GetShapeNumber() const
{
    // The sum also moves when a material changes by itself, which need not know its surfaces.
    uint64_t number = shapeNumber;
    for (const auto& material : materials)
        if (material) number += material->shapeNumber;
    return number;
}

bool CullingSurface::IsRestless() const
{
    return std::ranges::any_of(materials,
                               [this](const auto& material) { return material && material->IsRestless(tessellated); });
}

}
