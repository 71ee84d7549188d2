/*
 * Maps shader variants to programs: SetShader fills the map, GetShader reduces the primitive to
 * the one stored, and ChooseShader tries again with `fragment` 0.
 */
#include "Rendering/OpenGL/RenderShaderFamily.h"

#include "Rendering/OpenGL/RenderShader.h"

namespace Corvane::Render
{

static std::atomic<uint64_t> families = 0;

RenderShaderFamily::RenderShaderFamily() : number(++families) {}

void RenderShaderFamily::SetShader(const std::shared_ptr<RenderShader>& shader, const ShaderVariant& variant)
{
    if (variant.primitive != 1 && variant.primitive != 3 && variant.primitive != 4) return;
    if (!shader)
    {
        shaders.erase(variant);
        return;
    }
    ShaderVariant single = variant;
    single.fragment = 0;
    // The program with `fragment` 0 has to be set first, since entries stored earlier are not
    // revisited.
    const auto first = variant.fragment ? shaders.find(single) : shaders.end();
    const bool givesway =
        !shader->HasModule(STAGE_FRAGMENT) && first != shaders.end() && first->second->HasModule(STAGE_FRAGMENT);
    shaders[variant] = givesway ? first->second : shader;
}

RenderShader* RenderShaderFamily::GetShader(ShaderVariant variant, bool tessellated) const
{
    // Untessellated triangles (3) are looked up under 1, while quads (4) keep their own entry.
    if (!tessellated && variant.primitive != 4) variant.primitive = 1;
    const auto entry = shaders.find(variant);
    return entry == shaders.end() ? nullptr : entry->second.get();
}

RenderShader* RenderShaderFamily::ChooseShader(ShaderVariant variant, bool tessellated) const
{
    variant.persurface = !bindlesstextures;
    if (RenderShader* const shader = GetShader(variant, tessellated)) return shader;
    // `persurface` stays as set above, so the second lookup differs in `fragment` alone.
    variant.fragment = 0;
    return GetShader(variant, tessellated);
}

}
