#include "Rendering/Culling/CullingSurface.h"

namespace Corvane::Culling
{

void CullingSurface::SetMaterial(const std::shared_ptr<CullingMaterial>& material, int slot)
{
    if (slot >= 0 && slot < std::ssize(materials)) materials[slot] = material;
}

}
