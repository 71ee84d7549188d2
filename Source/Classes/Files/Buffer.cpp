/*
 * Keeps bytes in a block from the C allocator, or over memory that belongs to somebody else, and
 * builds such buffers from sizes, streams and files. Pokes, peeks and copies get their address
 * from At, which checks the range first. Growth runs through Resize and Reserve, while the
 * creating functions set the fields themselves to skip work such as zeroing. The pool passes used
 * blocks on with their old contents.
 */
#include "Files/Buffer.h"

#include "Files/Lookup.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Platform/Memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace Corvane
{

Buffer::~Buffer()
{
    if (!foreign) std::free(memory);
}

bool Buffer::Reserve(uint64_t newcapacity)
{
    // A failed realloc leaves the old block valid, so memory is replaced only after success and a
    // false result changes nothing. Callers never pass 0.
    void* moved = std::realloc(memory, newcapacity);
    if (!moved) return false;
    memory = static_cast<char*>(moved);
    capacity = newcapacity;
    weight.Set(capacity);
    return true;
}

bool Buffer::Resize(uint64_t newsize)
{
    // Must come before any growth: realloc may only get a block of its own allocator.
    if (foreign) RuntimeError(u"Cannot resize static bank.");
    if (newsize == size) return false;
    if (newsize > capacity)
    {
        // Growing by half keeps repeated small steps cheap: from capacity 100, a size of 101
        // reserves 150 and a size of 400 reserves 400. If the roomy block is refused, the exact
        // size gets a try.
        const uint64_t roomy = std::max(newsize, capacity + capacity / 2);
        if (!Reserve(roomy) && (roomy == newsize || !Reserve(newsize))) return false;
    }
    // Also covers bytes left from an earlier shrink, which keeps the block: after 8, 4 and 8
    // again, the last four are 0.
    if (newsize > size) std::memset(memory + size, 0, newsize - size);
    size = newsize;
    return true;
}

void Buffer::Clear()
{
    if (size > 0) std::memset(memory, 0, size);
}

char* Buffer::At(uint64_t offset, uint64_t count)
{
    // Subtracting instead of adding keeps huge values from wrapping round. With size 10 and offset
    // 8, a count of 2 passes and 3 does not; offset 10 passes with count 0.
    if (offset > size || count > size - offset) RuntimeError(u"Illegal buffer offset.");
    return memory + offset;
}

void Buffer::Poke(uint64_t offset, const void* source, uint64_t count)
{
    char* target = At(offset, count);
    // The source may lie in this same buffer, hence memmove.
    if (count > 0) std::memmove(target, source, count);
}

void Buffer::PokeByte(uint64_t offset, uint8_t value)
{
    Poke(offset, &value, sizeof value);
}

void Buffer::PokeShort(uint64_t offset, uint16_t value)
{
    Poke(offset, &value, sizeof value);
}

void Buffer::PokeInt(uint64_t offset, int32_t value)
{
    Poke(offset, &value, sizeof value);
}

void Buffer::PokeFloat(uint64_t offset, float value)
{
    Poke(offset, &value, sizeof value);
}

void Buffer::PokeString(uint64_t offset, const String& text)
{
    Poke(offset, text.data(), text.size());
}

template<class T>
T Buffer::Peek(uint64_t offset)
{
    T value;
    // Copying instead of casting lets a number start at any offset, aligned or not.
    std::memcpy(&value, At(offset, sizeof value), sizeof value);
    return value;
}

uint8_t Buffer::PeekByte(uint64_t offset)
{
    return Peek<uint8_t>(offset);
}

uint16_t Buffer::PeekShort(uint64_t offset)
{
    return Peek<uint16_t>(offset);
}

int32_t Buffer::PeekInt(uint64_t offset)
{
    return Peek<int32_t>(offset);
}

float Buffer::PeekFloat(uint64_t offset)
{
    return Peek<float>(offset);
}

String Buffer::PeekString(uint64_t offset)
{
    const char* text = At(offset, 0);
    // The bound stops the search at the end of the buffer when no zero byte follows.
    return text ? std::string(text, strnlen(text, size - offset)) : std::string();
}

void Buffer::CopyFrom(uint64_t offset, const std::shared_ptr<Buffer>& target, uint64_t targetoffset, uint64_t count)
{
    if (count == 0) return;
    if (!target) RuntimeError(u"Illegal buffer offset.");
    const char* from = At(offset, count);
    char* to = target->At(targetoffset, count);
    // Two ranges overlap when each starts before the other ends. Within one buffer, offsets 0 and
    // 4 pass with count 4 and fail with count 5. std::less orders pointers into different blocks
    // too.
    if (std::less<>()(from, to + count) && std::less<const char*>()(to, from + count))
        RuntimeError(u"Memory copy overlap.");
    std::memcpy(to, from, count);
}

bool Buffer::Save(const WString& path)
{
    Platform::FileReplacement replacement(Core::GetPathToWrite(path));
    return replacement.Write(memory, size) && replacement.Commit();
}

std::shared_ptr<Buffer> CreateUnfilledBuffer(uint64_t size)
{
    auto buffer = std::make_shared<Buffer>();
    if (size > 0 && !buffer->Reserve(size)) throw std::bad_alloc();
    Platform::PreferLargePages(buffer->memory, size);
    // Set directly, since Resize would zero the bytes.
    buffer->size = size;
    return buffer;
}

std::shared_ptr<Buffer> CreateBuffer(uint64_t size)
{
    auto buffer = std::make_shared<Buffer>();
    if (size == 0) return buffer;
    // Large blocks come from the system as zeros: nothing is touched before it is used.
    buffer->memory = static_cast<char*>(std::calloc(size, 1));
    if (!buffer->memory) throw std::bad_alloc();
    Platform::PreferLargePages(buffer->memory, size);
    buffer->size = buffer->capacity = size;
    buffer->weight.Set(size);
    return buffer;
}

std::shared_ptr<Buffer> CreateStaticBuffer(void* data, uint64_t size, std::shared_ptr<Object> owner)
{
    auto buffer = std::make_shared<Buffer>();
    buffer->memory = static_cast<char*>(data);
    // Capacity stays 0, which also keeps such a buffer out of the pool.
    buffer->size = data ? size : 0;
    buffer->foreign = true;
    buffer->owner = std::move(owner);
    return buffer;
}

std::shared_ptr<StreamBuffer> CreateStreamBuffer(const std::shared_ptr<Stream>& stream)
{
    return CreateStreamBuffer(stream, 0, stream ? stream->GetSize() : 0);
}

std::shared_ptr<StreamBuffer> CreateStreamBuffer(const std::shared_ptr<Stream>& stream, uint64_t offset, uint64_t size)
{
    const uint64_t available = stream ? stream->GetSize() : 0;
    if (available == 0 || offset > available || size > available - offset) return nullptr;
    auto buffer = std::make_shared<StreamBuffer>();
    if (size > 0 && !buffer->Resize(size)) throw std::bad_alloc();
    // The position is put back afterwards, so other readers of the stream go on where they were.
    const uint64_t position = stream->GetPosition();
    stream->Seek(offset);
    stream->Read(buffer->Data(), buffer->GetSize());
    stream->Seek(position);
    return buffer;
}

std::shared_ptr<Buffer> LoadBuffer(const WString& path, int)
{
    Core::FoundFile found = Core::OpenForReading(path, 1);
    // This is the entry's own buffer, not a copy: its holders share the bytes.
    if (found.entry) return found.entry->data;
    if (!found.file) return nullptr;
    auto buffer = CreateUnfilledBuffer(found.file.GetSize());
    const uint64_t count = found.file.Read(buffer->Data(), buffer->GetSize(), 0);
    if (count < buffer->GetSize()) buffer->Resize(count); // somebody cut the file meanwhile
    return buffer;
}

String LoadString(const WString& path)
{
    Core::FoundFile found = Core::OpenForReading(path, 1);
    if (found.entry) return std::string(found.entry->data->Data(), found.entry->data->GetSize());
    std::string text(found.file.GetSize(), '\0');
    text.resize(found.file.Read(text.data(), text.size(), 0));
    return text;
}

namespace Core
{

std::shared_ptr<Buffer> BufferPool::Take(uint64_t size)
{
    std::shared_ptr<Buffer> buffer;
    {
        const std::lock_guard guard(mutex);
        // A block may have up to 2.5 times the wanted size: 1000 bytes accept capacities from 1000
        // to 2500. Size 0 matches none.
        const auto fits = [size](const std::shared_ptr<Buffer>& pooled)
        { return pooled->capacity >= size && pooled->capacity / 2.5 <= size; };
        if (const auto found = std::find_if(buffers.begin(), buffers.end(), fits); found != buffers.end())
        {
            buffer = std::move(*found);
            buffers.erase(found);
        }
    }
    // Allocates after the lock is released, so other threads need not wait for it.
    if (!buffer) return CreateUnfilledBuffer(size);
    buffer->size = size;
    return buffer;
}

void BufferPool::Return(const std::shared_ptr<Buffer>& buffer)
{
    if (!buffer || buffer->capacity == 0) return;
    const std::lock_guard guard(mutex);
    // A buffer pooled twice would be handed to two takers at once.
    if (std::find(buffers.begin(), buffers.end(), buffer) != buffers.end()) return;
    // At 16 the one that has waited longest makes room.
    if (buffers.size() == 16) buffers.erase(buffers.begin());
    buffers.push_back(buffer);
}

}

}
