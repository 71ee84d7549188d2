#pragma once

#include "Files/Stream.h"

#include <algorithm>
#include <vector>

namespace Corvane
{

/// Reads plain values from a stream that may be damaged. What is not there is neither read nor given memory.
///
///     uint32_t count;
///     if (!reader.Read(count) || !reader.Append(points, count)) return false;
class CheckedReader
{
public:
    explicit CheckedReader(Stream& stream) : stream(stream), size(stream.GetSize()) {}

    uint64_t GetRemaining() const { return size - std::min(size, stream.GetPosition()); }

    template<class T>
    bool Read(T& value)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return sizeof(T) <= GetRemaining() && stream.Read(&value, sizeof(T)) == sizeof(T);
    }

    template<class T>
    bool Append(std::vector<T>& list, uint64_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (count > GetRemaining() / sizeof(T)) return false;
        const size_t first = list.size();
        list.resize(first + count);
        return count == 0 || stream.Read(&list[first], count * sizeof(T)) == count * sizeof(T);
    }

private:
    Stream& stream;
    const uint64_t size;
};

}
