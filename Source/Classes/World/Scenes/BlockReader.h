#pragma once

#include "Core/WString.h"

#include <type_traits>
#include <vector>

namespace Corvane
{

class Scene;
class Stream;

/// Reads binary data whose offsets and counts come from a file and may be anything.
///
///     BlockReader block(stream, scene);
///     std::vector<Vertex> vertices;
///     if (!block.Seek(offset) || !block.Read(vertices, count)) return false;
///
/// Nothing is read or allocated beyond the end of the stream, and nothing is raised: the call fails, and so does every
/// later one, so that a row of reads needs one question at its end. Others may move the stream in between.
class BlockReader
{
public:
    /// Offsets count from the base. Without a stream, or with a base beyond its end, the block is empty.
    explicit BlockReader(std::shared_ptr<Stream> stream, uint64_t base = 0);

    /// The binary block of the map that a scene is reading; without a scene, the whole stream.
    BlockReader(std::shared_ptr<Stream> stream, const std::shared_ptr<Scene>& scene);

    explicit operator bool() const { return !failed; }

    uint64_t GetSize() const { return size; }
    uint64_t GetPosition() const { return position; }
    uint64_t GetRemaining() const { return size - position; }

    /// Whether so many records are left to read. Asking is no failure.
    bool Fits(uint64_t count, uint64_t recordsize = 1) const;

    bool Seek(uint64_t offset);
    bool Skip(uint64_t bytes);
    bool ReadBytes(void* destination, uint64_t bytes);

    /// Up to a zero byte, which is consumed and must be there.
    String ReadString();

    /// A number or a plain record; as it is made by default on failure.
    template<class T>
    T Read()
    {
        static_assert(std::is_trivially_copyable_v<T>);
        T value{};
        ReadBytes(&value, sizeof(T));
        return value;
    }

    /// Replaces the list's content with so many records. On failure the list stays as it was.
    template<class T>
    bool Read(std::vector<T>& list, uint64_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (!Require(Fits(count, sizeof(T)))) return false;
        std::vector<T> records(count);
        if (!ReadBytes(records.data(), count * sizeof(T))) return false;
        list = std::move(records);
        return true;
    }

    /// Fails the reader when the caller finds a value wrong.
    bool Require(bool condition);

private:
    std::shared_ptr<Stream> stream;
    uint64_t base = 0;
    uint64_t size = 0;
    uint64_t position = 0;
    bool failed = false;
};

}
