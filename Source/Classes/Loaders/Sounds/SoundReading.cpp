#include "Loaders/Sounds/SoundReading.h"

#include <stdexcept>

namespace Corvane::Core
{

std::string ReadTag(Stream& stream)
{
    std::string tag(CountLeft(stream) < 4 ? 0 : 4, 0);
    if (!tag.empty()) stream.Read(tag.data(), tag.size());
    return tag;
}

/// Music becomes some 50 times as long, silence may become more.
DecodedSamples::DecodedSamples(uint64_t filesize)
    : limit(std::min(std::max<uint64_t>(64 << 20, filesize * 200), Sound::MAX_BYTES))
{
}

// A large block costs nothing until it is written, and realloc moves its pages without copying. The first stays below
// 32 MiB, up to which malloc hands the same pages to the next load; fresh ones cost a third of the decoding.
std::span<char> DecodedSamples::GetRoom()
{
    constexpr size_t step = 16384, small = 256 << 10, large = 31 << 20;
    if (size > limit) throw std::length_error("The sound is too long.");
    if (capacity - size < step)
    {
        capacity = capacity == 0 ? small : 2 * size + large;
        char* const grown = static_cast<char*>(std::realloc(memory.get(), capacity));
        if (!grown) throw std::bad_alloc();
        memory.release();
        memory.reset(grown);
    }
    return { memory.get() + size, step };
}

bool DecodedSamples::Upload(Sound& sound, int channels, int frequency)
{
    if (size == 0) return false;
    sound.channels = channels;
    sound.frequency = frequency;
    sound.bits = 16;
    sound.data = CreateStaticBuffer(memory.get(), size); // the upload lets go of it, however it ends
    return sound.UploadBuffer();
}

}
