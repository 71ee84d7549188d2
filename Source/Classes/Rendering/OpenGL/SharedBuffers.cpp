#include "Rendering/OpenGL/SharedBuffers.h"

#include "Rendering/GPUVertex.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/TexturePools.h"

namespace Corvane::Render
{

namespace
{

struct Attribute
{
    int components;
    GLenum type;
    size_t offset;
};

/// By location. The displacement straddles the last two.
constexpr Attribute VERTEX_LAYOUT[] = {
    { 3, GL_FLOAT, offsetof(GPUVertex, position) },
    { 4, GL_FLOAT, offsetof(GPUVertex, texcoords) },
    { 2, GL_UNSIGNED_INT, offsetof(GPUVertex, frame) },
    { 4, GL_UNSIGNED_BYTE, offsetof(GPUVertex, color) },
    { 4, GL_UNSIGNED_BYTE, offsetof(GPUVertex, boneweights) },
    { 4, GL_UNSIGNED_BYTE, offsetof(GPUVertex, displacement) + 1 },
};

}

void SharedBuffers::Initialize()
{
    constexpr uint64_t KI_B = 1024;
    storage[STORAGE_INSTANCES].Resize(128 * KI_B);
    storage[STORAGE_NODES].Resize(4096 * KI_B);
    storage[STORAGE_NODES].Clear();
    vertices.Resize(768 * KI_B);
    indices.Resize(32 * KI_B);
    draws.Resize(20 * KI_B);
    if (TexturePools::Get().IsSoftware()) glCreateTextures(GL_TEXTURE_BUFFER, rowtextures.size(), rowtextures.data());
}

void SharedBuffers::DescribeVertices()
{
    for (GLuint location = 0; const auto& [components, type, offset] : VERTEX_LAYOUT)
    {
        if (type == GL_FLOAT)
            glVertexAttribFormat(location, components, type, GL_FALSE, offset);
        else
            glVertexAttribIFormat(location, components, type, offset);
        glVertexAttribBinding(location, 0);
        glEnableVertexAttribArray(location++);
    }
}

void SharedBuffers::Bind() const
{
    for (int binding = 0; binding < STORAGE_COUNT; ++binding)
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, binding, storage[binding].GetHandle());
    for (size_t binding = 0; binding < rowtextures.size() && rowtextures[binding]; ++binding)
    {
        glTextureBuffer(rowtextures[binding], GL_RGBA32UI, storage[binding].GetHandle());
        glBindTextureUnit(FIRST_ROW_UNIT + binding, rowtextures[binding]);
    }
    glBindVertexBuffer(0, vertices.GetHandle(), 0, sizeof(GPUVertex));
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices.GetHandle());
    glBindBuffer(GL_DRAW_INDIRECT_BUFFER, draws.GetHandle());
}

void SharedBuffers::SetBones(std::span<const std::byte> pose)
{
    if (pose.empty()) return;
    GPUBuffer &newer = storage[STORAGE_BONES], &older = storage[STORAGE_PREVIOUSBONES];
    newer.Swap(older);
    newer.SetData(pose.data(), pose.size());

    const uint64_t known = older.GetSize(); // skeletons behind it have no earlier pose
    if (known >= pose.size()) return;
    older.Resize(pose.size());
    newer.CopySubData(known, pose.size() - known, older, known);
}

}
