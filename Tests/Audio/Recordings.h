/*
 * Builds WAV files as strings, from single numbers up to chunks and a whole file with a sine in
 * it, so that tests can leave out, reorder or falsify any part.
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <string>

/// Sound files, made byte by byte.
namespace Corvane
{

template<class T>
std::string ToBytes(T value)
{
    // Takes the bytes as they lie in memory, which suits WAV on a little-endian machine.
    return std::string(reinterpret_cast<const char*>(&value), sizeof(value));
}

/// A sine of half the full height, the same in each channel.
inline std::string MakeTone(float seconds, int channels = 1, int bits = 16, int rate = 44100, float hertz = 441)
{
    std::string samples;
    for (int i = 0; i < std::lround(seconds * rate) * channels; i++)
    {
        // The integer division gives the samples of one frame the same time, whatever the channel.
        const double value = 0.5 * std::sin(2 * std::numbers::pi * hertz * (i / channels) / rate);
        // 8-bit samples are unsigned around 128, so this tone swings between about 64 and 192;
        // 16-bit samples are signed and reach about 16383.
        samples += bits == 8 ? ToBytes<uint8_t>(128 + std::lround(value * 127)) : ToBytes<int16_t>(value * 32767);
    }
    return samples;
}

/// Without the byte that should follow an odd size.
inline std::string MakeChunk(const std::string& tag, const std::string& data)
{
    // The size counts the data alone, without the eight bytes of tag and size.
    return tag + ToBytes<uint32_t>(data.size()) + data;
}

inline std::string MakeFormat(int channels = 1, int bits = 16, int rate = 44100, int encoding = 1,
                              const std::string& extension = "")
{
    // The bytes of one sample for all channels: 2 channels of 16 bits make 4, and at 44100 Hz
    // 176400 bytes a second.
    const int framesize = channels * bits / 8;
    return MakeChunk("fmt ", ToBytes<uint16_t>(encoding) + ToBytes<uint16_t>(channels) + ToBytes(rate) +
                                 ToBytes(rate * framesize) + ToBytes<uint16_t>(framesize) + ToBytes<uint16_t>(bits) +
                                 extension);
}

inline std::string MakeWav(const std::string& chunks)
{
    return MakeChunk("RIFF", "WAVE" + chunks);
}

inline std::string MakeToneWav(float seconds, int channels = 1, int rate = 44100)
{
    return MakeWav(MakeFormat(channels, 16, rate) + MakeChunk("data", MakeTone(seconds, channels, 16, rate)));
}

}
