#pragma once

#include "Graphics/TextureFormat.h"
#include "Math/Vectors/Vec2.h"
#include "Rendering/Mirror.h"

#include <array>
#include <vector>

namespace Corvane::Render
{

class RenderBuffer;
class RenderShader;
class RenderTexture;

/// What a sampler of a subpass reads. From 0 on, the numbers are those of the effect's own textures.
enum SamplerSource : int
{
    SAMPLER_NONE = -1,
    SAMPLER_PREVPASS = -2,
    SAMPLER_NORMAL = -3,
    SAMPLER_DEPTH = -4,
    SAMPLER_METALLICROUGHNESS = -5,
    SAMPLER_ALBEDO = -6,
    SAMPLER_TRANSPARENCY = -7,
    SAMPLER_TRANSPARENCY_NORMAL = -8,
    SAMPLER_ZPOSITION = -9,
    SAMPLER_AVGLUMINANCE = -10,
};

struct PostEffectTexture
{
    Vec2 size{ 1, 1 }; // in parts of the camera's target
    int miplevels = 1;
    TextureFormat format = TEXTURE_RGBA16;
    std::shared_ptr<RenderTexture> texture; // made for each camera
};

/// One program that is drawn over the whole picture.
struct PostEffectSubpass
{
    std::array<std::shared_ptr<RenderShader>, 2> programs; // "fragment" and "fragmentMS"
    std::array<int, 2> blend{};                            // OpenGL's factors; no blending when one is 0
    int miplevel = 0;                                      // that it draws into
    std::array<int, 4> colorattachments{ -1, -1, -1, -1 }; // the effect's textures; without one, the next picture
    std::array<int, 8> samplers{ -1, -1, -1, -1, -1, -1, -1, -1 }; // SamplerSource
    std::shared_ptr<RenderBuffer> target;                          // of the attachments, made for each camera
};

/// The passes of a post-effect. The asset fills one before anybody else sees it; each camera works on a copy.
class RenderPostEffect : public Mirror
{
public:
    void Touch() {} ///< carries the last reference to the rendering thread

    int id = 0; // changes with every load
    bool deferindirectlighting = false;
    std::vector<PostEffectTexture> textures;
    std::vector<PostEffectSubpass> subpasses;
};

}
