#pragma once

#include "Rendering/Mirror.h"
#include "Rendering/ShaderVariant.h"

#include <map>

namespace Corvane::Render
{

class RenderShader;

/// The programs of a shader family, by variant.
///
///     ShaderVariant variant{ .masked = settings.alphaMask, .primitive = 3, .pass = ShaderPass::DEPTH };
///     RenderShader* shader = family->ChooseShader(variant, settings.tessellation);
class RenderShaderFamily : public Mirror
{
public:
    RenderShaderFamily();

    void SetBindlessTextures(bool mode) { bindlesstextures = mode; }

    /// A program without a fragment stage gives way to the one for a single material, if that has one.
    void SetShader(const std::shared_ptr<RenderShader>& shader, const ShaderVariant& variant);

    /// `primitive` counts the corners of the mesh's primitives. Quads have their own programs; others only when they
    /// are tessellated. Null when there is none.
    RenderShader* GetShader(ShaderVariant variant, bool tessellated) const;

    /// For a draw: sets `persurface` as the family needs it, and falls back on the program for a single material.
    RenderShader* ChooseShader(ShaderVariant variant, bool tessellated) const;

    const std::map<ShaderVariant, std::shared_ptr<RenderShader>>& GetShaders() const { return shaders; }

    const uint64_t number;        // from 1 on, never used twice: orders batches. Any thread may read it
    bool bindlesstextures = true; // its shaders take handles; else a material's first eight textures are bound

private:
    std::map<ShaderVariant, std::shared_ptr<RenderShader>> shaders;
};

}
