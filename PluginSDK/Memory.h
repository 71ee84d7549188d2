#pragma once

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

namespace PluginSDK
{

/// Reads values from a block of memory, one behind the other.
///
///     MemReader reader(data, size);
///     const auto version = reader.Read<int32_t>();
///     const std::string name = reader.ReadString();
///
/// A read that passes the end throws std::runtime_error and moves nothing: a damaged file ends in one place.
class MemReader
{
public:
    MemReader(const void* data, uint64_t size) : data(static_cast<const char*>(data)), size(size) {}

    uint64_t GetPosition() const { return position; }
    uint64_t GetSize() const { return size; }
    uint64_t GetRemaining() const { return size - position; }

    void Seek(uint64_t newposition)
    {
        if (newposition > size) Fail();
        position = newposition;
    }

    /// The next bytes, in place.
    const char* Take(uint64_t count)
    {
        if (count > size - position) Fail();
        const char* bytes = data + position;
        position += count;
        return bytes;
    }

    void Read(void* destination, uint64_t count)
    {
        const char* bytes = Take(count);
        if (count > 0) std::memcpy(destination, bytes, count);
    }

    template<class T>
    T Read()
    {
        static_assert(std::is_trivially_copyable_v<T>);
        T value;
        Read(&value, sizeof value);
        return value;
    }

    /// Text up to a zero byte, which is consumed.
    std::string ReadString()
    {
        const uint64_t remaining = size - position;
        const void* end = remaining > 0 ? std::memchr(data + position, 0, remaining) : nullptr;
        if (!end) Fail();
        const char* text = data + position;
        position = static_cast<const char*>(end) - data + 1;
        return std::string(text, static_cast<const char*>(end));
    }

private:
    [[noreturn]] static void Fail() { throw std::runtime_error("Memory accessed outside of bounds."); }

    const char* data;
    uint64_t size;
    uint64_t position = 0;
};

/// Writes values into memory that grows with them; the counterpart of `MemReader`.
class MemWriter
{
public:
    const char* GetData() const { return bytes.data(); }
    uint64_t GetSize() const { return bytes.size(); }
    uint64_t GetPosition() const { return position; }

    /// Goes back to fill in what was not known before; up to the end.
    void Seek(uint64_t newposition)
    {
        if (newposition > bytes.size()) throw std::runtime_error("Memory accessed outside of bounds.");
        position = newposition;
    }

    void Write(const void* source, uint64_t count)
    {
        if (count == 0) return;
        if (count > bytes.size() - position) bytes.resize(position + count);
        std::memcpy(bytes.data() + position, source, count);
        position += count;
    }

    template<class T>
    void Write(const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        Write(&value, sizeof value);
    }

    /// The text and a zero byte; the text itself must not hold one.
    void WriteString(const std::string& text) { Write(text.c_str(), text.size() + 1); }

private:
    std::vector<char> bytes;
    uint64_t position = 0;
};

}
