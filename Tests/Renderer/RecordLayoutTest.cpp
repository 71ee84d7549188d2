/*
 * Checks that the byte offsets and array strides GLSL gives to the records in Records.glsl agree
 * with the C++ structs that the engine fills. One table pairs each shader name with an offsetof,
 * and a compute shader built from the same table reads every listed member; it is linked but not
 * run. OpenGL's reflection then tells where each member lies. These calls need a current context,
 * so the whole check goes to the rendering thread and the test waits for it.
 */
#include "Files/Path.h"
#include "Rendering/MaterialBlock.h"
#include "Rendering/NodeRecords.h"
#include "Rendering/OpenGL/GL.h"
#include "Tests/Renderer/Props.h"

#include <sstream>

using namespace Corvane;
using namespace Render;

namespace
{

// Ties a name in the shader to a place in a C++ struct, as the two sides may call the same thing
// differently: `Lights[0].shape` is `cone`.
struct Member
{
    const char* name; // as OpenGL knows it
    size_t offset;
};

// Shaders see a long record as pages of 128 bytes.
constexpr size_t Page = 2 * NodeSlotSize, CameraPage = Page, LightPage = 6 * Page, ProbePage = 11 * Page;

// Offsets of cameras, lights and probes count from the start of their page: LightPage is 6 * 128 =
// 768, so a light member at byte 784 would be expected at 16. The numbers are unsigned, so a
// member that moved in front of its page would wrap to a huge offset and match nothing.
constexpr Member Members[] = {
    { "World.time", offsetof(WorldBlock, time) },
    { "World.interpolation", offsetof(WorldBlock, interpolation) },
    { "World.ambientLight", offsetof(WorldBlock, ambientLight) },
    { "World.frame", offsetof(WorldBlock, frameCounter) },
    { "World.iblIntensity", offsetof(WorldBlock, iblIntensity) },
    { "Nodes[0].i", offsetof(NodeRecord, i) },
    { "Nodes[0].renderLayers", offsetof(NodeRecord, renderLayers) },
    { "Nodes[0].j", offsetof(NodeRecord, j) },
    { "Nodes[0].decalLayers", offsetof(NodeRecord, decalLayers) },
    { "Nodes[0].k", offsetof(NodeRecord, k) },
    { "Nodes[0].index", offsetof(NodeRecord, index) },
    { "Nodes[0].position", offsetof(NodeRecord, position) },
    { "Nodes[0].flags", offsetof(NodeRecord, flags) },
    { "Nodes[0].emission", offsetof(NodeRecord, emission) },
    { "Nodes[0].textureMapping", offsetof(NodeRecord, textureMapping) },
    { "Nodes[0].color", offsetof(NodeRecord, color) },
    { "Nodes[0].clipRegion", offsetof(NodeRecord, clipRegion) },
    { "Cameras[0].viewport", offsetof(CameraRecord, viewport) - CameraPage },
    { "Cameras[0].range", offsetof(CameraRecord, range) - CameraPage },
    { "Cameras[0].zoom", offsetof(CameraRecord, zoom) - CameraPage },
    { "Cameras[0].gamma", offsetof(CameraRecord, gamma) - CameraPage },
    { "Cameras[0].fogColor", offsetof(CameraRecord, fogColor) - CameraPage },
    { "Cameras[0].fogRange", offsetof(CameraRecord, fogRange) - CameraPage },
    { "Cameras[0].fogAngle", offsetof(CameraRecord, fogAngle) - CameraPage },
    { "Lights[0].range", offsetof(LightRecord, range) - LightPage },
    { "Lights[0].shape", offsetof(LightRecord, cone) - LightPage },
    { "Lights[0].kind", offsetof(LightRecord, type) - LightPage },
    { "Lights[0].zoom", offsetof(LightRecord, coneFactor) - LightPage },
    { "Lights[0].falloff", offsetof(LightRecord, falloff) - LightPage },
    { "Lights[0].shadowMap", offsetof(LightRecord, shadowMap) - LightPage },
    { "Lights[0].depthLine", offsetof(LightRecord, depthLine) - LightPage },
    { "Lights[0].material", offsetof(LightRecord, material) - LightPage },
    { "Lights[0].shadowView", offsetof(LightRecord, shadowView) - LightPage },
    { "Probes[0].fadePositive", offsetof(ProbeRecord, positiveFade) - ProbePage },
    { "Probes[0].fadeNegative", offsetof(ProbeRecord, negativeFade) - ProbePage },
    { "Probes[0].diffuseMap", offsetof(ProbeRecord, diffuseMap) - ProbePage },
    { "Probes[0].specularMap", offsetof(ProbeRecord, specularMap) - ProbePage },
    { "Materials[0].color", offsetof(MaterialBlock, color) },
    { "Materials[0].metalness", offsetof(MaterialBlock, metalness) },
    { "Materials[0].roughness", offsetof(MaterialBlock, roughness) },
    { "Materials[0].displacement", offsetof(MaterialBlock, displacement) },
    { "Materials[0].emission", offsetof(MaterialBlock, emission) },
    { "Materials[0].flags", offsetof(MaterialBlock, flags) },
    { "Materials[0].scrollSpeed", offsetof(MaterialBlock, texturescroll) },
    { "Materials[0].alphaCutoff", offsetof(MaterialBlock, alphacutoff) },
    { "Materials[0].specular", offsetof(MaterialBlock, specular) },
    { "Materials[0].saturation", offsetof(MaterialBlock, saturation) },
    { "Materials[0].blendSmoothing", offsetof(MaterialBlock, blendsmoothing) },
    { "Materials[0].thickness", offsetof(MaterialBlock, thickness) },
    { "Materials[0].occlusionNormalScale", offsetof(MaterialBlock, occlusion) },
    { "Materials[0].textures[0]", offsetof(MaterialBlock, handles) },
};

/// As a GPU gets the records, whichever driver runs the test.
GLuint LinkReaderOfAllMembers()
{
    std::stringstream source;
    source << "#version 450\n#define SOFTWARE_RENDERER 0\n"
           << std::ifstream(FindEngineFile(u"Shaders/Include/Records.glsl").ToUtf8()).rdbuf()
           << "layout(local_size_x = 1) in; layout(std430, binding = 7) buffer Sink { float sum; }; void main() {";
    // Adding each member to a value in a buffer makes it count as used, so the linker has no
    // ground to drop it. float() takes the first component of a vector, so one form serves scalars
    // and vectors.
    for (const Member& member : Members) source << "sum += float(" << member.name << ");";
    source << "}";
    // str() returns a temporary; the named copy keeps the characters alive behind the pointer that
    // OpenGL reads.
    const std::string text = source.str();
    const char* const pointer = text.c_str();
    return glCreateShaderProgramv(GL_COMPUTE_SHADER, 1, &pointer);
}

// Asks for one property of a buffer variable. The -1 that stays when the name is unknown becomes
// the largest size_t, which equals no offset or stride in the table.
size_t Reflect(GLuint program, const char* member, GLenum property)
{
    GLint value = -1;
    const GLuint index = glGetProgramResourceIndex(program, GL_BUFFER_VARIABLE, member);
    if (index != GL_INVALID_INDEX)
        glGetProgramResourceiv(program, GL_BUFFER_VARIABLE, index, 1, &property, 1, nullptr, &value);
    return value;
}

}

TEST_F(Stage, ShadersFindEveryMemberOfARecordWhereTheEngineWritesIt)
{
    const auto check = []
    {
        const GLuint program = LinkReaderOfAllMembers();
        for (const auto& [name, offset] : Members)
        {
            // `World` is no array, which OpenGL reports as stride 0. Materials follow each other
            // by whole blocks, the other records by pages of 128 bytes, however long the C++
            // struct is.
            const size_t stride = *name == 'W' ? 0 : *name == 'M' ? sizeof(MaterialBlock) : Page;
            EXPECT_EQ(Reflect(program, name, GL_OFFSET), offset) << name;
            EXPECT_EQ(Reflect(program, name, GL_TOP_LEVEL_ARRAY_STRIDE), stride) << name;
        }
        glDeleteProgram(program);
    };
    EXPECT_TRUE(OnRenderingThread(*this, check));
}
