#pragma once

#include "Rendering/OpenGL/RenderPostEffect.h"

#include <algorithm>
#include <map>
#include <string>
#include <variant>

namespace Corvane::Render
{

class RenderMaterial;
class RenderNode;

/// What a camera gives to a uniform of one of its effects.
struct UniformValue
{
    /// Elements, or the rows of a matrix, of 1 to 4 components. The uniform's own type decides how they are sent.
    struct Numbers
    {
        std::vector<double> values;
        int components;
    };

    std::variant<Numbers, std::shared_ptr<RenderTexture>, std::shared_ptr<RenderMaterial>, std::weak_ptr<RenderNode>>
        content;
};

/// A camera's post-effects in their order, each with textures and uniforms of its own.
///
///     chain.SetEffects({ bloom, vignette }, { true, false });
///     chain.SetUniform(0, "Threshold", { UniformValue::Numbers{ { 1.5 }, 1 } });
class PostEffectChain
{
public:
    struct Link
    {
        /// Keeps the copy, with its textures, for as long as the original is the same.
        void Follow(const RenderPostEffect& original);
        bool Runs() const { return enabled && !effect.subpasses.empty(); }

        RenderPostEffect effect; // without subpasses while only uniforms have come for this place
        bool enabled = true;
        std::map<std::string, UniformValue> uniforms;
    };

    /// A place keeps its uniforms.
    void SetEffects(const std::vector<std::shared_ptr<RenderPostEffect>>& effects, const std::vector<bool>& enabled);
    void SetUniform(int index, const std::string& name, UniformValue value);
    void Clear() { links.clear(); }
    bool Runs() const { return std::ranges::any_of(links, &Link::Runs); }

    std::vector<Link> links;
};

}
