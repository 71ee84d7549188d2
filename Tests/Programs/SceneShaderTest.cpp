#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/MaterialBlock.h"
#include "Rendering/NodeRecords.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/GPUBuffer.h"
#include "Rendering/OpenGL/RenderShaderModule.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Programs/Fixture.h"

#include <numeric>

namespace Corvane::Render
{

namespace
{

const std::string AsOnHardware = "#undef SOFTWARE_RENDERER\n#define SOFTWARE_RENDERER 0\n";

/// A member of a record: what shaders write for it, what OpenGL calls it, and where it lies for the engine.
struct Member
{
    const char *access, *variable;
    size_t offset, page = 0;
};

const Member Members[] = {
    { "WORLD.time", "World.time", offsetof(WorldBlock, time) },
    { "WORLD.ambientLight.x", "World.ambientLight", offsetof(WorldBlock, ambientLight) },
    { "WORLD.frame", "World.frame", offsetof(WorldBlock, frameCounter) },
    { "WORLD.iblIntensity", "World.iblIntensity", offsetof(WorldBlock, iblIntensity) },
    { "NODE(0u).renderLayers", "Nodes[0].renderLayers", offsetof(NodeRecord, renderLayers) },
    { "NODE(0u).j.x", "Nodes[0].j", offsetof(NodeRecord, j) },
    { "NODE(0u).decalLayers", "Nodes[0].decalLayers", offsetof(NodeRecord, decalLayers) },
    { "NODE(0u).k.x", "Nodes[0].k", offsetof(NodeRecord, k) },
    { "NODE(0u).index", "Nodes[0].index", offsetof(NodeRecord, index) },
    { "NODE(0u).position.x", "Nodes[0].position", offsetof(NodeRecord, position) },
    { "NODE(0u).flags", "Nodes[0].flags", offsetof(NodeRecord, flags) },
    { "NODE(0u).emission.x", "Nodes[0].emission", offsetof(NodeRecord, emission) },
    { "NODE(0u).textureMapping.x", "Nodes[0].textureMapping", offsetof(NodeRecord, textureMapping) },
    { "NODE(0u).color.x", "Nodes[0].color", offsetof(NodeRecord, color) },
    { "NODE(0u).clipRegion.x", "Nodes[0].clipRegion", offsetof(NodeRecord, clipRegion) },
    { "CAMERA(0u).viewport.x", "Cameras[0].viewport", offsetof(CameraRecord, viewport), 1 },
    { "CAMERA(0u).range.x", "Cameras[0].range", offsetof(CameraRecord, range), 1 },
    { "CAMERA(0u).zoom", "Cameras[0].zoom", offsetof(CameraRecord, zoom), 1 },
    { "CAMERA(0u).gamma", "Cameras[0].gamma", offsetof(CameraRecord, gamma), 1 },
    { "CAMERA(0u).fogColor.x", "Cameras[0].fogColor", offsetof(CameraRecord, fogColor), 1 },
    { "CAMERA(0u).fogRange.x", "Cameras[0].fogRange", offsetof(CameraRecord, fogRange), 1 },
    { "CAMERA(0u).fogAngle.x", "Cameras[0].fogAngle", offsetof(CameraRecord, fogAngle), 1 },
    { "MATRIX(MATRIX_VIEW)[0].x", nullptr, offsetof(CameraRecord, view) },
    { "MATRIX(MATRIX_CULLED_VIEW)[0].x", nullptr, offsetof(CameraRecord, culledView) },
    { "MATRIX(MATRIX_PROJECTION_VIEW)[0].x", nullptr, offsetof(CameraRecord, projectionView) },
    { "LIGHT(0u).range.x", "Lights[0].range", offsetof(LightRecord, range), 6 },
    { "LIGHT(0u).shape.x", "Lights[0].shape", offsetof(LightRecord, cone), 6 },
    { "LIGHT(0u).kind", "Lights[0].kind", offsetof(LightRecord, type), 6 },
    { "LIGHT(0u).zoom", "Lights[0].zoom", offsetof(LightRecord, coneFactor), 6 },
    { "LIGHT(0u).falloff", "Lights[0].falloff", offsetof(LightRecord, falloff), 6 },
    { "LIGHT(0u).shadowMap.x", "Lights[0].shadowMap", offsetof(LightRecord, shadowMap), 6 },
    { "LIGHT(0u).depthLine.x", "Lights[0].depthLine", offsetof(LightRecord, depthLine), 6 },
    { "LIGHT(0u).material", "Lights[0].material", offsetof(LightRecord, material), 6 },
    { "LIGHT(0u).shadowView[0].x", "Lights[0].shadowView", offsetof(LightRecord, shadowView), 6 },
    { "PROBE(0u).fadePositive.x", "Probes[0].fadePositive", offsetof(ProbeRecord, positiveFade), 11 },
    { "PROBE(0u).fadeNegative.x", "Probes[0].fadeNegative", offsetof(ProbeRecord, negativeFade), 11 },
    { "PROBE(0u).diffuseMap.x", "Probes[0].diffuseMap", offsetof(ProbeRecord, diffuseMap), 11 },
    { "PROBE(0u).specularMap.x", "Probes[0].specularMap", offsetof(ProbeRecord, specularMap), 11 },
    { "MATERIAL(0u).metalness", "Materials[0].metalness", offsetof(MaterialBlock, metalness) },
    { "MATERIAL(0u).roughness", "Materials[0].roughness", offsetof(MaterialBlock, roughness) },
    { "MATERIAL(0u).displacement.x", "Materials[0].displacement", offsetof(MaterialBlock, displacement) },
    { "MATERIAL(0u).emission.x", "Materials[0].emission", offsetof(MaterialBlock, emission) },
    { "MATERIAL(0u).flags", "Materials[0].flags", offsetof(MaterialBlock, flags) },
    { "MATERIAL(0u).scrollSpeed.x", "Materials[0].scrollSpeed", offsetof(MaterialBlock, texturescroll) },
    { "MATERIAL(0u).alphaCutoff", "Materials[0].alphaCutoff", offsetof(MaterialBlock, alphacutoff) },
    { "MATERIAL(0u).specular.x", "Materials[0].specular", offsetof(MaterialBlock, specular) },
    { "MATERIAL(0u).saturation", "Materials[0].saturation", offsetof(MaterialBlock, saturation) },
    { "MATERIAL(0u).blendSmoothing", "Materials[0].blendSmoothing", offsetof(MaterialBlock, blendsmoothing) },
    { "MATERIAL(0u).thickness", "Materials[0].thickness", offsetof(MaterialBlock, thickness) },
    { "MATERIAL(0u).occlusionNormalScale", "Materials[0].occlusionNormalScale", offsetof(MaterialBlock, occlusion) },
    { "MATERIAL_TEXTURE(0u, 0).x", "Materials[0].textures[0]", offsetof(MaterialBlock, handles) },
    { "MATERIAL_TEXTURE(1u, 3).x", nullptr, sizeof(MaterialBlock) + offsetof(MaterialBlock, handles[3]) },
};

constexpr uint32_t One = 0x3F800000; // as a float; what is added to it stays a plain number

}

class SceneShaders : public Programs
{
protected:
    /// Pixel n gets the word that is read for member n, less `One`.
    std::shared_ptr<Shader> MakeReader(const std::string& definitions)
    {
        for (const std::string name : { "Records.glsl", "RecordRows.glsl" })
            Put(name, LoadString(FindEngineFile("Shaders/Include/" + name)));
        std::string words;
        for (const Member& member : Members) words += std::string("Bits(") + member.access + "), ";
        return MakeShader(definitions + R"(#include "Records.glsl"
            uint Bits(float value) { return floatBitsToUint(value); }
            uint Bits(uint value) { return value; }
            uint Bits(int value) { return uint(value); }
            void main()
            {
                uint words[] = { )" +
                          words + R"( };
                int pixel = int(gl_FragCoord.y) * 16 + int(gl_FragCoord.x);
                color = vec4(words[min(pixel, words.length() - 1)] - 0x3F800000u);
            })");
    }
};

TEST_F(SceneShaders, TheDriverLaysTheRecordsOutAsTheEngineDoes)
{
    const auto shader = MakeReader(AsOnHardware);
    ASSERT_TRUE(shader->render->Link()) << testing::PrintToString(TakeRendererLines());
    const GLuint program = shader->render->GetName();
    for (const Member& member : Members)
    {
        if (!member.variable) continue;
        const GLenum properties[] = { GL_OFFSET, GL_TOP_LEVEL_ARRAY_STRIDE };
        GLint values[2] = { -1, -1 };
        const GLuint index = glGetProgramResourceIndex(program, GL_BUFFER_VARIABLE, member.variable);
        glGetProgramResourceiv(program, GL_BUFFER_VARIABLE, index, 2, properties, 2, nullptr, values);
        EXPECT_EQ(values[0] + member.page * values[1], member.offset) << member.variable;
    }
}

TEST_F(SceneShaders, BothWaysOfReadingFindEachMember)
{
    std::vector<uint32_t> words(sizeof(ProbeRecord) / 4);
    std::iota(words.begin(), words.end(), One);
    SharedBuffers buffers;
    buffers.Initialize();
    for (const int binding : { STORAGE_NODES, STORAGE_MATERIALS })
        buffers.storage[binding].SetData(words.data(), sizeof(ProbeRecord));

    for (const std::string& way : { AsOnHardware, std::string() })
    {
        const auto shader = MakeReader(way);
        RenderingThreadManager::Get().device.BindVertexArray();
        buffers.Bind();
        Draw(*shader->render);
        for (size_t i = 0; i < std::size(Members); i++)
            EXPECT_EQ(pixels[i].x * 4, Members[i].offset) << way << Members[i].access;
    }
}

// The pictures of the other tests show only the ways that this machine's driver takes.
TEST_F(SceneShaders, EveryStageCompilesForPoolsAndBindlessTextures)
{
    std::string files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator((AppDir() + u"/Shaders").ToUtf8()))
    {
        if (entry.is_directory() || entry.path().extension() == ".glsl" || entry.path().extension() == ".fam") continue;
        const auto module = LoadShaderModule(entry.path().string());
        ASSERT_TRUE(module) << entry.path();
        Sync();
        const std::string source = module->render->GetSource()->PeekString(0);
        for (const std::string bindless : { "0", "1" })
        {
            const std::string definitions =
                (bindless == "1" ? "#extension GL_ARB_bindless_texture : require\n" : "") +
                ("#define SOFTWARE_RENDERER 0\n#define BINDLESS_TEXTURES " + bindless + "\n");
            const std::string name = bindless + entry.path().filename().string();
            Put(name, PrepareShaderSource(source, definitions, false));
            files += " " + name;
        }
    }
    EXPECT_EQ(std::system(("glslangValidator" + files + " > log.txt").c_str()), 0) << Get("log.txt");
}

}
