#pragma once

#include "Graphics/Materials/Shader.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Tests/Graphics/Noise.h"
#include "Tests/Support/MirrorTest.h"

namespace Corvane::Render
{

/// Draws fragment shaders over a small picture of floats.
class Programs : public MirrorTest
{
protected:
    static constexpr int SIDE = 16;

    Programs();
    ~Programs() override;

    /// The text stands behind the version line and the declarations of `uv` and `color`.
    std::shared_ptr<Shader> MakeShader(const std::string& fragment);
    static std::string IncludeTextures();

    void Draw(RenderShader& shader); ///< two triangles, whose shared edge cuts through groups of pixels
    Vec4 At(int x = 0, int y = 0) const { return pixels[y * SIDE + x]; }

    /// Of one colour in every level.
    static std::shared_ptr<RenderTexture> MakeTexture(TextureType type, int side, const Vec4& color, int layers = 1,
                                                      TextureFormat format = TEXTURE_RGBA, bool mipmaps = false);

    TexturePools& pools = TexturePools::Get();
    std::vector<Vec4> pixels = std::vector<Vec4>(SIDE * SIDE);

private:
    uint32_t framebuffer = 0, target = 0, vertexarray = 0;
    int files = 0;
};

MATCHER_P(IsColor, expected, "")
{
    *result_listener << arg.x << ", " << arg.y << ", " << arg.z << ", " << arg.w;
    return (arg - expected).Length() < 0.01f;
}

}
