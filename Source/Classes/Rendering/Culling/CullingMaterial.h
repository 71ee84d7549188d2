#pragma once

#include "Math/Vectors/Vec4.h"
#include "Rendering/Mirror.h"
#include "Rendering/RenderPipelineSettings.h"

#include <map>

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Culling
{

class CullingLight;

/// What decides whether, and in which batch, a material's surfaces are drawn.
///
/// A lamp keeps its shadow map until it is told otherwise, and no entity hears of a change to its material. So the
/// material remembers the lamps that have met it, and tells them.
class CullingMaterial : public Twin
{
public:
    // Commands.
    void SetColor(const Vec4& value);
    void SetCastShadows(bool value);
    void SetTransparent(bool value);
    void SetPipelineSettings(const Render::RenderPipelineSettings& value);
    void SetScrolling(bool value);
    void RefreshShadows();

    static uint64_t CountChange(); ///< to a mesh's shadow; each has a number of its own

    void AddLamp(const CullingLight& lamp); ///< whose shadow view holds a surface of this material

    /// Whether its mask or its relief wanders over the mesh.
    bool IsRestless(bool tessellated) const
    {
        return scrolling && (settings.alphaMask || settings.tessellation || tessellated);
    }
    bool IsInvisible() const { return (settings.blend || settings.alphaMask) && color.w <= 0; }

    Render::RenderPipelineSettings settings;
    Vec4 color{ 1, 1, 1, 1 };
    bool transparent = false;
    bool castShadows = true;
    bool scrolling = false;
    uint64_t shapeNumber = 0;
    std::shared_ptr<Core::IDHandle> slot; // the rendering thread's; taken for as long as a list draws the material

private:
    std::map<uint64_t, std::weak_ptr<Object>> lamps; // by their serial numbers
};

}
