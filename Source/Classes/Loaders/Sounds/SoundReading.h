#pragma once

#include "Audio/Sound.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"

#include <span>
#include <string_view>

/// What the sound loaders share.
namespace Corvane::Core
{

inline uint64_t CountLeft(Stream& stream)
{
    return stream.GetSize() - std::min(stream.GetPosition(), stream.GetSize());
}

/// Reads the next four bytes; empty when there are fewer.
std::string ReadTag(Stream& stream);

/// Samples of 16 bits, as a decoder hands them out piece by piece.
///
///     DecodedSamples samples(filesize);
///     while (const size_t size = Decode(samples.GetRoom())) samples.Grow(size);
///     return samples.Upload(sound, channels, frequency);
class DecodedSamples
{
public:
    explicit DecodedSamples(uint64_t filesize);
    std::span<char> GetRoom(); ///< behind what there is. Throws when there is more than such a file can mean
    void Grow(size_t bytes) { size += bytes; }
    bool Upload(Sound& sound, int channels, int frequency); ///< false also when there are none

private:
    std::unique_ptr<char, void (*)(void*)> memory{ nullptr, std::free };
    size_t size = 0, capacity = 0;
    const uint64_t limit;
};

}
