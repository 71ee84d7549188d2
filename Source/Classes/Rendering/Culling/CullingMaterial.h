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
    void RefreshShadows();

    void AddLamp(const CullingLight& lamp); ///< whose shadow view holds a surface of this material

    bool IsInvisible() const { return (settings.blend || settings.alphaMask) && color.w <= 0; }

    Render::RenderPipelineSettings settings;
    Vec4 color{ 1, 1, 1, 1 };
    bool transparent = false;
    bool castShadows = true;
    std::shared_ptr<Core::IDHandle> slot; // the rendering thread's; taken for as long as a list draws the material

private:
    std::map<uint64_t, std::weak_ptr<Object>> lamps; // by their serial numbers
};

}
