/*
 * Checks that the engine's C++ records and its shaders agree on where the members of a scene's
 * data lie, and that the stock shaders compile. One table, MEMBERS, feeds the first two tests: one
 * asks the driver for the offsets, the other fills the buffers with numbered words, draws, and
 * takes from pixel n the place that was read for row n. The last test draws nothing: it writes
 * each stage out in two variants and hands them all to glslangValidator in one run.
 */
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/MaterialBlock.h"
#include "Rendering/NodeRecords.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/GPUBuffer.h"
#include "Rendering/OpenGL/RenderShaderModule.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Programs/Fixture.h"

#include <numeric>
#include <set>

namespace Corvane::Render
{

namespace
{

// GLSL does not let a macro be defined anew with another value, so one set earlier in the source
// has to go first.
const std::string AS_ON_HARDWARE = "#undef SOFTWARE_RENDERER\n#define SOFTWARE_RENDERER 0\n";

/// A member of a record: what shaders write for it, what OpenGL calls it, and where it lies for the engine.
struct Member
{
    // `access` is pasted into the reading shader. Where `variable` is null, the layout test passes
    // over the row.
    const char *access, *variable;
    // `offset` counts bytes from the start of the record. `page` is the number of array strides to
    // add to the offset that OpenGL tells, for members that lie further into a record.
    size_t offset, page = 0;
};

// Each has one name for all of them.
#define IN_WORLD(member)                                                                                               \
    {                                                                                                                  \
        "WORLD." #member, "World." #member, offsetof(WorldBlock, member)                                               \
    }
#define IN_NODE(member)                                                                                                \
    {                                                                                                                  \
        "NODE(0u)." #member, "Nodes[0]." #member, offsetof(NodeRecord, member)                                         \
    }
// The last number is the page: what OpenGL tells for a camera's member is one stride short of its
// offset in CameraRecord.
#define IN_CAMERA(member)                                                                                              \
    {                                                                                                                  \
        "CAMERA(0u)." #member, "Cameras[0]." #member, offsetof(CameraRecord, member), 1                                \
    }
#define IN_LIGHT(member)                                                                                               \
    {                                                                                                                  \
        "LIGHT(0u)." #member, "Lights[0]." #member, offsetof(LightRecord, member), 6                                   \
    }
#define IN_PROBE(member)                                                                                               \
    {                                                                                                                  \
        "PROBE(0u)." #member, "Probes[0]." #member, offsetof(ProbeRecord, member), 11                                  \
    }
#define IN_MATERIAL(member)                                                                                            \
    {                                                                                                                  \
        "MATERIAL(0u)." #member, "Materials[0]." #member, offsetof(MaterialBlock, member)                              \
    }

// The number of a row is also the number of the pixel that shows it. The last row reads from the
// second material and so checks the step between blocks: its offset is one whole MaterialBlock
// plus that of textures[3].
const Member MEMBERS[] = {
    IN_WORLD(time),
    IN_WORLD(interpolation),
    IN_WORLD(ambientLight),
    IN_WORLD(frame),
    IN_WORLD(iblIntensity),

    IN_NODE(i),
    IN_NODE(renderLayers),
    IN_NODE(j),
    IN_NODE(decalLayers),
    IN_NODE(k),
    IN_NODE(index),
    IN_NODE(position),
    IN_NODE(flags),
    IN_NODE(emission),
    IN_NODE(textureMapping),
    IN_NODE(color),
    IN_NODE(clipRegion),

    IN_CAMERA(viewport),
    IN_CAMERA(range),
    IN_CAMERA(zoom),
    IN_CAMERA(gamma),
    IN_CAMERA(fogColor),
    IN_CAMERA(fogRange),
    IN_CAMERA(fogAngle),
    { "MATRIX(MATRIX_VIEW)", nullptr, offsetof(CameraRecord, view) },
    { "MATRIX(MATRIX_CULLED_VIEW)", nullptr, offsetof(CameraRecord, culledView) },
    { "MATRIX(MATRIX_PROJECTION_VIEW)", nullptr, offsetof(CameraRecord, projectionView) },

    IN_LIGHT(range),
    IN_LIGHT(shape),
    IN_LIGHT(kind),
    IN_LIGHT(zoom),
    IN_LIGHT(falloff),
    IN_LIGHT(shadowMap),
    IN_LIGHT(depthLine),
    IN_LIGHT(material),
    IN_LIGHT(shadowView),

    IN_PROBE(fadePositive),
    IN_PROBE(fadeNegative),
    IN_PROBE(diffuseMap),
    IN_PROBE(specularMap),

    IN_MATERIAL(color),
    IN_MATERIAL(metalness),
    IN_MATERIAL(roughness),
    IN_MATERIAL(displacement),
    IN_MATERIAL(emission),
    IN_MATERIAL(flags),
    IN_MATERIAL(scrollSpeed),
    IN_MATERIAL(alphaCutoff),
    IN_MATERIAL(specular),
    IN_MATERIAL(saturation),
    IN_MATERIAL(blendSmoothing),
    IN_MATERIAL(thickness),
    { "MATERIAL(0u).occlusionNormalScale", "Materials[0].occlusionNormalScale", offsetof(MaterialBlock, occlusion) },
    { "MATERIAL_TEXTURE(0u, 0)", "Materials[0].textures[0]", offsetof(MaterialBlock, textures) },
    { "MATERIAL_TEXTURE(1u, 3)", nullptr, sizeof(MaterialBlock) + offsetof(MaterialBlock, textures[3]) },
};

constexpr uint32_t ONE = 0x3F800000; // as a float; what is added to it stays a plain number

/// Those of the records' members that have a name.
std::set<std::string> ListVariables(GLuint program)
{
    std::set<std::string> names;
    GLint count = 0;
    glGetProgramInterfaceiv(program, GL_BUFFER_VARIABLE, GL_ACTIVE_RESOURCES, &count);
    for (GLint index = 0; index < count; index++)
    {
        char name[128] = {};
        glGetProgramResourceName(program, GL_BUFFER_VARIABLE, index, sizeof name, nullptr, name);
        const std::string_view text = name;
        // Members have a dot in their names, as in World.time. Names without one, and those with
        // ".unused", are left out and need no row in the table.
        if (text.find('.') != text.npos && text.find(".unused") == text.npos) names.insert(name);
    }
    return names;
}

}

class SceneShaders : public Programs
{
protected:
    /// Pixel n gets the word that is read for member n, less `ONE`.
    std::shared_ptr<Shader> MakeReader(const std::string& definitions)
    {
        // The engine's own includes are copied to the test's folder, so the macros under test are
        // the real ones.
        for (const std::string name : { "Records.glsl", "RecordRows.glsl" })
            Put(name, LoadString(FindEngineFile("Shaders/Include/" + name)));
        std::string words;
        for (const Member& member : MEMBERS) words += std::string("Bits(") + member.access + "), ";
        // The overloads of Bits get the first word of a member without changing its bits; for a
        // vector or matrix that is the first component, which lies at the member's offset. Pixels
        // are numbered in rows of 16, so x = 3, y = 2 shows row 35. Pixels past the last row
        // repeat it, which keeps the index in range.
        return MakeShader(definitions + R"(#include "Records.glsl"
            uint Bits(float value) { return floatBitsToUint(value); }
            uint Bits(vec2 value) { return floatBitsToUint(value.x); }
            uint Bits(vec3 value) { return floatBitsToUint(value.x); }
            uint Bits(vec4 value) { return floatBitsToUint(value.x); }
            uint Bits(mat4 value) { return floatBitsToUint(value[0].x); }
            uint Bits(uint value) { return value; }
            uint Bits(uvec2 value) { return value.x; }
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
    const auto shader = MakeReader(AS_ON_HARDWARE);
    ASSERT_TRUE(shader->render->Link()) << testing::PrintToString(TakeRendererLines());
    const GLuint program = shader->render->GetName();
    std::set<std::string> unlisted = ListVariables(program);
    for (const Member& member : MEMBERS)
    {
        if (!member.variable) continue;
        unlisted.erase(member.variable);
        const GLenum properties[] = { GL_OFFSET, GL_TOP_LEVEL_ARRAY_STRIDE };
        // These stay -1 if OpenGL does not know the name, and then match neither offset nor
        // stride.
        GLint values[2] = { -1, -1 };
        const GLuint index = glGetProgramResourceIndex(program, GL_BUFFER_VARIABLE, member.variable);
        glGetProgramResourceiv(program, GL_BUFFER_VARIABLE, index, 2, properties, 2, nullptr, values);
        EXPECT_EQ(values[0] + member.page * values[1], member.offset) << member.variable;
        // The first letter tells the block: World is no array and has stride 0, Materials step by
        // one block, and Nodes, Cameras, Lights and Probes share a step of two node slots.
        const GLint stride = *member.variable == 'W'   ? 0
                             : *member.variable == 'M' ? sizeof(MaterialBlock)
                                                       : 2 * NODE_SLOT_SIZE;
        EXPECT_EQ(values[1], stride) << member.variable;
    }
    // What is left is known to the driver but has no row, so neither test would look at it.
    EXPECT_THAT(unlisted, testing::IsEmpty()) << "Say above where these lie.";
}

TEST_F(SceneShaders, BothWaysOfReadingFindEachMember)
{
    std::vector<uint32_t> words(sizeof(ProbeRecord) / 4);
    // Word n holds ONE + n and so tells where it was read: a member at byte 20 gets word 5,
    // 0x3F800005, its pixel shows 5, and 5 * 4 is 20 again.
    std::iota(words.begin(), words.end(), ONE);
    SharedBuffers buffers;
    buffers.Initialize();
    for (const int binding : { STORAGE_NODES, STORAGE_MATERIALS })
        buffers.storage[binding].SetData(words.data(), sizeof(ProbeRecord));

    // Both passes read the same buffers, so a difference between them can come only from the
    // shader.
    for (const std::string& way : { AS_ON_HARDWARE, std::string() })
    {
        const auto shader = MakeReader(way);
        RenderingThreadManager::Get().device.BindVertexArray();
        buffers.Bind();
        Draw(*shader->render);
        for (size_t i = 0; i < std::size(MEMBERS); i++)
            EXPECT_EQ(pixels[i].x * 4, MEMBERS[i].offset) << way << MEMBERS[i].access;
    }
}

// The pictures of the other tests show only the ways that this machine's driver takes.
TEST_F(SceneShaders, EveryStageCompilesForPoolsAndBindlessTextures)
{
    std::string files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator((AppDir() + u"/Shaders").ToUtf8()))
    {
        // Includes are not stages, and families only list programs, so neither can be compiled
        // alone.
        if (entry.is_directory() || entry.path().extension() == ".glsl" || entry.path().extension() == ".fam") continue;
        const auto module = LoadShaderModule(entry.path().string());
        ASSERT_TRUE(module) << entry.path();
        Sync();
        const std::string source = module->render->GetSource()->PeekString(0);
        for (const std::string bindless : { "0", "1" })
        {
            // GLSL wants #extension before any code, so it leads the definitions.
            const std::string definitions =
                (bindless == "1" ? "#extension GL_ARB_bindless_texture : require\n" : "") +
                ("#define SOFTWARE_RENDERER 0\n#define BINDLESS_TEXTURES " + bindless + "\n");
            // The digit in front keeps the two variants apart. The file's extension stays last,
            // since glslangValidator tells the stage by it: Sky.frag gives 0Sky.frag and
            // 1Sky.frag.
            const std::string name = bindless + entry.path().filename().string();
            Put(name, PrepareShaderSource(source, definitions, false));
            files += " " + name;
        }
    }
    // The exit code is not 0 if any one of the files fails, and the log then says which.
    EXPECT_EQ(std::system(("glslangValidator" + files + " > log.txt").c_str()), 0) << Get("log.txt");
}

}
