#pragma once

#include <cstdint>
#include <span>

namespace Corvane::Render
{

/// Memory on the GPU. It grows without a trip through main memory, and need not be bound to be written.
///
///     GPUBuffer records;
///     records.Reserve(offset + sizeof(record));
///     records.SetSubData(offset, &record, sizeof(record));
///
/// Growing gives it a new name, so bind it afterwards. For the rendering thread.
class GPUBuffer
{
public:
    explicit GPUBuffer(uint64_t size = 0) { Resize(size); }
    GPUBuffer(const GPUBuffer&) = delete;
    GPUBuffer& operator=(const GPUBuffer&) = delete;
    ~GPUBuffer() { Release(); }

    uint32_t GetHandle() const { return name; } ///< 0 while it is empty
    uint64_t GetSize() const { return size; }

    void SetData(const void* data, uint64_t bytes); ///< takes their size; without bytes it stays as it is
    bool SetSubData(uint64_t offset, const void* data, uint64_t bytes); ///< reports a write past the end
    void CopySubData(uint64_t offset, uint64_t bytes, GPUBuffer& destination, uint64_t destinationoffset) const;
    void Write(uint64_t offset, std::span<const std::byte> data); ///< grows as far as needed
    void Clear();                                                 ///< to zeros

    void Resize(uint64_t bytes);  ///< keeps what fits
    void Reserve(uint64_t bytes); ///< grows by 30 % or more, if at all
    void Release();
    void Swap(GPUBuffer& other);

private:
    uint32_t name = 0;
    uint64_t size = 0;
};

}
