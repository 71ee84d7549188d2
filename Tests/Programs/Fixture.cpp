#include "Tests/Programs/Fixture.h"

#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/GL.h"

namespace Corvane::Render
{

Programs::Programs()
{
    glCreateTextures(GL_TEXTURE_2D, 1, &target);
    glTextureStorage2D(target, 1, GL_RGBA32F, SIDE, SIDE);
    glCreateFramebuffers(1, &framebuffer);
    glNamedFramebufferTexture(framebuffer, GL_COLOR_ATTACHMENT0, target, 0);
    glCreateVertexArrays(1, &vertexarray);
    pools.BeginPass();
    Put("Screen.vert", R"(#version 460
        layout(location = 0) out vec2 uv;
        void main()
        {
            uv = vec2(gl_VertexID - gl_BaseVertex & 1, gl_VertexID >> 1);
            gl_Position = vec4(uv * 2 - 1, 0, 1);
        })");
    for (const std::string name : { "Textures.glsl", "Features.glsl" })
        Put(name, LoadString(FindEngineFile("Shaders/Include/" + name)));
}

Programs::~Programs()
{
    glUseProgram(0);
    glDeleteVertexArrays(1, &vertexarray);
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteTextures(1, &target);
}

std::string Programs::IncludeTextures()
{
    return "#include \"Textures.glsl\"\n";
}

std::shared_ptr<Shader> Programs::MakeShader(const std::string& fragment)
{
    const std::string name = std::to_string(++files) + ".frag";
    Put(name, "#version 450\nlayout(location = 0) in vec2 uv;\nlayout(location = 0) out vec4 color;\n" + fragment);
    const auto shader = CreateShader();
    shader->SetModule(LoadShaderModule(u"Screen.vert"), STAGE_VERTEX);
    shader->SetModule(LoadShaderModule(name), STAGE_FRAGMENT);
    Sync();
    return shader;
}

void Programs::Draw(RenderShader& shader)
{
    ASSERT_TRUE(shader.Use()) << testing::PrintToString(TakeRendererLines());
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glBindVertexArray(vertexarray);
    glViewport(0, 0, SIDE, SIDE);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    glReadPixels(0, 0, SIDE, SIDE, GL_RGBA, GL_FLOAT, pixels.data());
}

std::shared_ptr<RenderTexture> Programs::MakeTexture(TextureType type, int side, const Vec4& color, int layers,
                                                     TextureFormat format, bool mipmaps)
{
    const auto texture = std::make_shared<RenderTexture>();
    texture->Initialize(type, format, side, side, layers, 0, mipmaps, 0, TEXTUREFILTER_LINEAR, -1);
    const auto pixmap = CreatePixmap(side, side, format);
    pixmap->Fill(color);
    for (int level = 0; level < texture->GetMipLevels(); ++level)
        for (int layer = 0; layer < texture->size.z; ++layer) texture->SetPixels(pixmap->pixels, level, layer);
    return texture;
}

}
