/*
 * Keeps a program's modules by stage and posts each change to the renderer's mirror, which
 * receives the modules' own mirrors.
 */
#include "Graphics/Materials/Shader.h"

#include "Files/System.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/RenderShader.h"

namespace Corvane
{

std::shared_ptr<Shader> CreateShader()
{
    return std::make_shared<Shader>();
}

Shader::Shader() : render(std::make_shared<Render::RenderShader>()) {}

void Shader::SetModule(const std::shared_ptr<ShaderModule>& module, int stage)
{
    if (stage < 0 || stage >= SHADER_STAGE_COUNT) RuntimeError(u"Index out of range");
    // Setting the same module again posts nothing. A null module empties the stage.
    if (modules[stage] == module) return;
    modules[stage] = module;
    Post(render, &Render::RenderShader::SetModule, module ? module->render : nullptr, stage);
}

}
