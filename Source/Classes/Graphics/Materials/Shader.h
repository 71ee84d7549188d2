#pragma once

#include "Core/Object.h"
#include "Rendering/ShaderVariant.h"

#include <array>

namespace Corvane
{

class ShaderModule;

namespace Render
{
class RenderShader;
}

/// A GPU program: a module for each stage that it has. Nothing is compiled until a draw needs it.
///
///     auto shader = CreateShader();
///     shader->SetModule(vertex, STAGE_VERTEX);
///     shader->SetModule(fragment, STAGE_FRAGMENT);
class Shader : public Object
{
public:
    Shader();

    void ListHoldings(Holdings& holdings) const override;

    void SetModule(const std::shared_ptr<ShaderModule>& module, int stage);

    std::array<std::shared_ptr<ShaderModule>, SHADER_STAGE_COUNT> modules;
    const std::shared_ptr<Render::RenderShader> render;
};

std::shared_ptr<Shader> CreateShader();

}
