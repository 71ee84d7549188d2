#include "Rendering/OpenGL/GPUBuffer.h"

#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <algorithm>
#include <utility>

namespace Corvane::Render
{

void GPUBuffer::SetData(const void* data, uint64_t bytes)
{
    if (bytes == 0) return;
    if (!name) glCreateBuffers(1, &name);
    glNamedBufferData(name, bytes, data, GL_DYNAMIC_DRAW);
    size = bytes;
}

bool GPUBuffer::SetSubData(uint64_t offset, const void* data, uint64_t bytes)
{
    if (bytes == 0 || !name) return true;
    if (offset > size || bytes > size - offset)
    {
        RenderingThreadManager::Get().AddErrorOnce(u"Error: GPU buffer write error");
        return false;
    }
    glNamedBufferSubData(name, offset, bytes, data);
    return true;
}

void GPUBuffer::CopySubData(uint64_t offset, uint64_t bytes, GPUBuffer& destination, uint64_t destinationoffset) const
{
    if (bytes > 0 && name && destination.name)
        glCopyNamedBufferSubData(name, destination.name, offset, destinationoffset, bytes);
}

void GPUBuffer::Write(uint64_t offset, std::span<const std::byte> data)
{
    if (data.empty()) return;
    Reserve(offset + data.size());
    SetSubData(offset, data.data(), data.size());
}

void GPUBuffer::Clear()
{
    if (name) glClearNamedBufferData(name, GL_R8, GL_RED, GL_UNSIGNED_BYTE, nullptr);
}

void GPUBuffer::Resize(uint64_t bytes)
{
    if (bytes == size) return;
    GPUBuffer resized;
    resized.SetData(nullptr, bytes);
    CopySubData(0, std::min(size, bytes), resized, 0);
    Swap(resized);
}

void GPUBuffer::Reserve(uint64_t bytes)
{
    if (bytes > size) Resize(std::max(bytes, size * 13 / 10));
}

void GPUBuffer::Release()
{
    if (name) RenderingThreadManager::Get().released.Add(ReleasedObjects::BUFFER, std::exchange(name, 0));
    size = 0;
}

void GPUBuffer::Swap(GPUBuffer& other)
{
    std::swap(name, other.name);
    std::swap(size, other.size);
}

}
