#pragma once

#include "Math/Vectors/Vec4.h"
#include "Rendering/Mirror.h"
#include "Rendering/RenderPipelineSettings.h"

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Culling
{

/// What decides whether, and in which batch, a material's surfaces are drawn.
class CullingMaterial : public Twin
{
public:
    void SetColor(const Vec4& value) { color = value; }
    void SetCastShadows(bool value) { castShadows = value; }
    void SetTransparent(bool value) { transparent = value; }
    void SetPipelineSettings(const Render::RenderPipelineSettings& value) { settings = value; }

    bool IsInvisible() const { return (settings.blend || settings.alphaMask) && color.w <= 0; }

    Render::RenderPipelineSettings settings;
    Vec4 color{ 1, 1, 1, 1 };
    bool transparent = false;
    bool castShadows = true;
    std::shared_ptr<Core::IDHandle> slot; // the rendering thread's; taken for as long as a list draws the material
};

}
