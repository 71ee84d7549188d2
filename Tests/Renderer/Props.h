#pragma once

#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Support/Stage.h"

#include <filesystem>
#include <fstream>

namespace Corvane
{

namespace Colors
{
inline const Vec3 BLACK(0, 0, 0), WHITE(1, 1, 1), RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1), YELLOW(1, 1, 0);
}

inline std::shared_ptr<Material> CreateUnlitMaterial(const Vec3& color = Colors::WHITE)
{
    const auto material = CreateMaterial();
    material->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
    material->SetColor(color.x, color.y, color.z);
    return material;
}

/// A thin unlit box. Through the stage's camera, a unit at z = 3 is 40 pixels.
inline std::shared_ptr<Model> CreateCard(const std::shared_ptr<World>& world, const Vec3& color, const Vec3& position,
                                         float size = 1)
{
    const auto card = CreateBox(world, size, size, 0.001f);
    card->SetMaterial(CreateUnlitMaterial(color));
    card->SetPosition(position);
    return card;
}

inline std::shared_ptr<Texture> CreatePlainTexture(const Vec3& color, int size = 4)
{
    const auto pixmap = CreatePixmap(size, size);
    pixmap->Fill(Vec4(color.x, color.y, color.z, 1));
    return CreateTexture(TEXTURE_2D, size, size, TEXTURE_RGBA, { pixmap });
}

/// The line by which a shader in the current folder takes in one of the engine's files.
inline std::string Include(const std::string& name)
{
    const std::filesystem::path path = FindEngineFile(WString("Shaders/Include/" + name)).ToUtf8();
    return "#include \"" + std::filesystem::relative(path).string() + "\"\n";
}

/// Writes a fragment shader with the samplers `A` and `B`, the coordinates `uv` and the result `image`, and gives the
/// member of a subpass that names it.
inline std::string WriteFragment(const std::string& body, const std::string& declarations = "",
                                 const std::string& key = "fragment")
{
    static int count = 0;
    const std::string path = "effect" + std::to_string(++count) + ".frag";
    const char* const sampler = key == "fragment" ? "sampler2D" : "sampler2DMS";
    std::ofstream(path) << "#version 450\n"
                        << "layout(binding = 0) uniform sampler2D A;\n"
                        << "layout(binding = 1) uniform " << sampler << " B;\n"
                        << "layout(location = 0) in vec2 uv;\n"
                        << "layout(location = 0) out vec4 image;\n"
                        << declarations << "\nvoid main() { " << body << " }\n";
    return '"' + key + "\": \"" + path + '"';
}

/// `members` are the further ones, as JSON.
inline std::string Subpass(const std::string& fragments, const std::string& members = R"("samplers": ["PREVPASS"])")
{
    return "{ " + members + R"(, "shader": { "float32": { )" + fragments + " } } }";
}

inline std::shared_ptr<PostEffect> MakeEffect(const std::vector<std::string>& subpasses,
                                              const std::string& textures = "")
{
    static int count = 0;
    const std::string path = "effect" + std::to_string(++count) + ".fx";
    std::string list;
    for (const std::string& subpass : subpasses) list += (list.empty() ? "" : ", ") + subpass;
    std::ofstream(path) << R"({ "posteffect": { "textures": [)" << textures << R"(], "subpasses": [)" << list
                        << "] } }";
    return LoadPostEffect(WString(path));
}

inline std::shared_ptr<PostEffect> MakePassThrough()
{
    return MakeEffect({ Subpass(WriteFragment("image = texture(A, uv);")) });
}

/// Runs the function between two frames, and waits for it.
inline bool OnRenderingThread(Viewer& viewer, const std::function<void()>& function)
{
    const auto done = std::make_shared<std::atomic<bool>>(false);
    GameEngine::Get()->renderingmanager->AddCommand([function, done] { function(), *done = true; });
    return viewer.RunUntil([&] { return done->load(); });
}

/// What a camera draws into the buffer next.
inline Picture CaptureTexture(Viewer& viewer, Framebuffer& buffer)
{
    buffer.Capture();
    return viewer.RunUntil([&] { return !buffer.captures.empty(); }) ? Picture(buffer.GetCaptures().back()) : Picture();
}

/// Pixels that differ clearly.
inline int CountDifferences(const Picture& a, const Picture& b, float tolerance = 0.02f)
{
    int count = 0;
    for (int y = 0; y < a.GetSize().y; ++y)
        for (int x = 0; x < a.GetSize().x; ++x) count += !IsNear(a.At(x, y), b.At(x, y), tolerance);
    return count;
}

}
