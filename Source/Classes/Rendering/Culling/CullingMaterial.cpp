/*
 * Holds the material state that shadows depend on, and passes changes on to lamps. Shadow culls
 * enter their lamps through `AddLamp`. A setter that finds a relevant difference calls
 * `RefreshShadows`, which takes a new shape number, asks those lamps for an update and forgets
 * them until they meet the material again.
 */
#include "Rendering/Culling/CullingMaterial.h"

#include "Rendering/Culling/CullingLight.h"

namespace Corvane::Culling
{

void CullingMaterial::SetColor(const Vec4& value)
{
    if (settings.alphaMask && value.w != color.w) RefreshShadows();
    color = value;
}

void CullingMaterial::SetCastShadows(bool value)
{
    if (std::exchange(castShadows, value) != value) RefreshShadows();
}

void CullingMaterial::SetTransparent(bool value)
{
    if (std::exchange(transparent, value) != value) RefreshShadows();
}

void CullingMaterial::SetPipelineSettings(const Render::RenderPipelineSettings& value)
{
    // Settings of which neither is less than the other count as equal.
    if (settings < value || value < settings) RefreshShadows();
    settings = value;
}

void CullingMaterial::SetScrolling(bool value)
{
    if (std::exchange(scrolling, value) != value) RefreshShadows();
}

uint64_t CullingMaterial::CountChange()
{
    static uint64_t changes = 0;
    return ++changes;
}

void CullingMaterial::RefreshShadows()
{
    shapeNumber = CountChange();
    for (const auto& [serial, entry] : std::exchange(lamps, {}))
        if (const auto lamp = entry.lock()) static_cast<CullingLight&>(*lamp).RequestShadowUpdate();
}

void CullingMaterial::AddLamp(const CullingLight& lamp)
{
    if (lamps.contains(lamp.serial)) return;
    // Expired lamps are swept out whenever a new one joins, so they do not pile up.
    std::erase_if(lamps, [](const auto& entry) { return entry.second.expired(); });
    lamps[lamp.serial] = std::const_pointer_cast<Object>(lamp.shared_from_this());
}

}
