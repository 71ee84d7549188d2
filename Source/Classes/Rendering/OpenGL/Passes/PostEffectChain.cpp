/*
 * Keeps a camera's copies of its post-effects by place, so that textures and uniforms survive when
 * the same effects are set again.
 */
#include "Rendering/OpenGL/Passes/PostEffectChain.h"

namespace Corvane::Render
{

void PostEffectChain::Link::Follow(const RenderPostEffect& original)
{
    if (effect.id != original.id) effect = original;
}

void PostEffectChain::SetEffects(const std::vector<std::shared_ptr<RenderPostEffect>>& effects,
                                 const std::vector<bool>& enabled)
{
    links.resize(effects.size());
    for (size_t place = 0; place < effects.size(); ++place)
    {
        if (effects[place]) links[place].Follow(*effects[place]);
        // Places past the end of `enabled` count as on: three effects with { false } leave the
        // second and third enabled.
        links[place].enabled = effects[place] && (place >= enabled.size() || enabled[place]);
    }
}

void PostEffectChain::SetUniform(int index, const std::string& name, UniformValue value)
{
    constexpr int MOST_EFFECTS = 1024;
    if (index < 0 || index >= MOST_EFFECTS) return;
    // A uniform may come before its effect; the place then waits without subpasses.
    if (index >= std::ssize(links)) links.resize(index + 1);
    links[index].uniforms.insert_or_assign(name, std::move(value));
}

}
