#pragma once

#include "Core/WString.h"
#include "Core/Weight.h"

#include <mutex>
#include <vector>

namespace Corvane
{

class Stream;

namespace Core
{
class BufferPool;
}

/// A block of bytes.
///
///     auto buffer = CreateBuffer(8);
///     buffer->PokeInt(4, 1);
///     buffer->Save(u"one.bin");
///
/// Access outside of the size is a runtime error. Numbers are little-endian.
class Buffer : public Object
{
public:
    Buffer() = default;
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() override;

    virtual char* Data() { return memory; }
    virtual uint64_t GetSize() { return size; }

    /// New bytes are 0. False when the buffer has that size already or memory is short; an error over foreign memory.
    virtual bool Resize(uint64_t size);
    virtual void Clear(); ///< sets every byte to 0

    virtual void Poke(uint64_t offset, const void* source, uint64_t size);
    virtual void PokeByte(uint64_t offset, uint8_t value);
    virtual void PokeShort(uint64_t offset, uint16_t value);
    virtual void PokeInt(uint64_t offset, int32_t value);
    virtual void PokeFloat(uint64_t offset, float value);
    virtual void PokeString(uint64_t offset, const String& text); ///< without a zero byte at the end

    virtual uint8_t PeekByte(uint64_t offset);
    virtual uint16_t PeekShort(uint64_t offset);
    virtual int32_t PeekInt(uint64_t offset);
    virtual float PeekFloat(uint64_t offset);
    virtual String PeekString(uint64_t offset); ///< up to a zero byte or the end

    /// Copies from this buffer into the target, whatever the name says.
    virtual void CopyFrom(uint64_t offset, const std::shared_ptr<Buffer>& target, uint64_t targetoffset, uint64_t size);

    virtual bool Save(const WString& path); ///< replaces the file in one step: a failure leaves the old one whole

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

protected:
    friend std::shared_ptr<Buffer> CreateStaticBuffer(void*, uint64_t, std::shared_ptr<Object>);
    friend std::shared_ptr<Buffer> CreateBuffer(uint64_t);
    friend std::shared_ptr<Buffer> CreateUnfilledBuffer(uint64_t);
    friend class Core::BufferPool;

    template<class T>
    T Peek(uint64_t offset);
    char* At(uint64_t offset, uint64_t size);
    bool Reserve(uint64_t size);

    char* memory = nullptr;
    uint64_t size = 0;
    uint64_t capacity = 0; // allocated bytes; 0 over foreign memory
    bool foreign = false;
    std::shared_ptr<Object> owner; // of foreign memory
    Core::Weight weight{ Core::Resource::MEMORY };
};

/// The bytes that a stream held when the buffer was made.
class StreamBuffer : public Buffer
{
};

std::shared_ptr<Buffer> CreateBuffer(uint64_t size); ///< all 0; throws std::bad_alloc when memory is short

/// A buffer whose bytes are still to be written by the caller.
std::shared_ptr<Buffer> CreateUnfilledBuffer(uint64_t size);

/// Over memory that is neither copied nor freed; the owner is kept alive.
std::shared_ptr<Buffer> CreateStaticBuffer(void* data, uint64_t size, std::shared_ptr<Object> owner = nullptr);

/// Empty for an empty stream or a range that it does not hold.
std::shared_ptr<StreamBuffer> CreateStreamBuffer(const std::shared_ptr<Stream>& stream);
std::shared_ptr<StreamBuffer> CreateStreamBuffer(const std::shared_ptr<Stream>& stream, uint64_t offset, uint64_t size);

/// A whole file as `ReadFile` finds it, packages included. Empty when it is missing.
std::shared_ptr<Buffer> LoadBuffer(const WString& path, int flags = 0);
String LoadString(const WString& path);

namespace Core
{

/// Keeps buffers that are done with for the next who needs one. Any thread.
class BufferPool : public Object
{
public:
    std::shared_ptr<Buffer> Take(uint64_t size); ///< of exactly this size; the bytes are whatever was there
    void Return(const std::shared_ptr<Buffer>& buffer);

private:
    std::mutex mutex;
    std::vector<std::shared_ptr<Buffer>> buffers;
};

}

}
