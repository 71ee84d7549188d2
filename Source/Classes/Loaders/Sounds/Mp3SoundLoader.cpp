#include "Loaders/Sounds/Mp3SoundLoader.h"

#include "Loaders/Sounds/SoundReading.h"

#include <mpg123.h>

#include <optional>

namespace Corvane::Core
{

namespace
{

using Bytes = std::basic_string_view<uint8_t>;

constexpr int PROVING_FRAMES = 4;
constexpr size_t HEADER_SIZE = 4, END_TAG_SIZE = 128, LEAST_FREE_SIZE = 24, MOST_FREE_SIZE = 2880;

/// Kilobits a second, by a header's index from 1 on: the layers 1, 2 and 3 of MPEG 1, then 1 and the others of MPEG 2.
constexpr int BIT_RATES[5][14] = {
    { 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448 },
    { 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384 },
    { 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320 },
    { 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256 },
    { 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160 },
};

constexpr int FREQUENCIES[] = { 44100, 48000, 32000 }; // of MPEG 1

struct Frame
{
    int kind; // version, layer and frequency
    size_t size;
};

/// In a free format the headers do not tell the size: it is `freesize`, but for the padding.
std::optional<Frame> ReadFrameHeader(Bytes data, size_t freesize)
{
    if (data.size() < HEADER_SIZE || data[0] != 0xFF || data[1] < 0xE0) return {};
    const int version = data[1] >> 3 & 3, layer = 4 - (data[1] >> 1 & 3);
    const int rateindex = data[2] >> 4, frequencyindex = data[2] >> 2 & 3, padding = data[2] >> 1 & 1;
    if (version == 1 || layer == 4 || rateindex == 15 || frequencyindex == 3 || (rateindex == 0) != (freesize != 0))
        return {};

    const int kind = (data[1] & 0x1E) << 2 | frequencyindex;
    if (freesize) return Frame{ kind, freesize + padding * (layer == 1 ? 4 : 1) };
    const bool first = version == 3;
    const int frequency = FREQUENCIES[frequencyindex] / (first ? 1 : version == 2 ? 2 : 4);
    const int bitrate = 1000 * BIT_RATES[first ? layer - 1 : layer == 1 ? 3 : 4][rateindex - 1];
    const int size = layer == 1 ? (12 * bitrate / frequency + padding) * 4
                                : (layer == 3 && !first ? 72 : 144) * bitrate / frequency + padding;
    return Frame{ kind, static_cast<size_t>(size) };
}

/// Whether enough frames of one kind follow each other without a gap, or, where that counts, fewer reach the end.
bool BeginsWithFrames(Bytes data, bool mayend, size_t freesize)
{
    const auto first = ReadFrameHeader(data, freesize);
    for (int count = 0; first && count < PROVING_FRAMES; count++)
    {
        const auto frame = ReadFrameHeader(data, freesize);
        if (!frame || frame->kind != first->kind || frame->size > data.size()) return false;
        data.remove_prefix(frame->size);
        if (mayend && (data.empty() || (data.size() == END_TAG_SIZE && data[0] == 'T'))) return true;
    }
    return first.has_value();
}

/// The size of a free format's frames without padding: the next header of their kind tells. 0 for another format.
size_t MeasureFreeFrames(Bytes data)
{
    const auto first = ReadFrameHeader(data, HEADER_SIZE);
    for (size_t size = HEADER_SIZE; first && size <= MOST_FREE_SIZE && size < data.size(); size++)
        if (const auto next = ReadFrameHeader(data.substr(size), HEADER_SIZE); next && next->kind == first->kind)
            return size < LEAST_FREE_SIZE ? 0 : size - (first->size - HEADER_SIZE);
    return 0;
}

Bytes SkipTag(Bytes data)
{
    constexpr size_t header = 10;
    if (data.size() < header || data[0] != 'I' || data[1] != 'D' || data[2] != '3') return data;
    size_t size = 0;
    for (int i = 6; i < 10; i++) size = size << 7 | (data[i] & 0x7F);
    return data.substr(std::min(header + size, data.size()));
}

/// From the first frame on; empty when the data is no MP3. The format has no signature, and a decoder would find chance
/// frames in anything.
Bytes FindFrames(Bytes data)
{
    data = SkipTag(data);
    if (const size_t size = MeasureFreeFrames(data); size && BeginsWithFrames(data, true, size)) return data;
    for (size_t start = 0; start != data.npos; start = data.find(0xFF, start + 1))
        if (BeginsWithFrames(data.substr(start), start == 0, 0)) return data.substr(start);
    return {};
}

bool Decode(Bytes frames, Sound& sound)
{
    const std::unique_ptr<mpg123_handle, void (*)(mpg123_handle*)> owner(mpg123_new(nullptr, nullptr), mpg123_delete);
    mpg123_handle* const decoder = owner.get();
    if (!decoder) return false;
    mpg123_param(decoder, MPG123_FLAGS, MPG123_QUIET | MPG123_GAPLESS, 0);
    mpg123_format_none(decoder);
    mpg123_format2(decoder, 0, MPG123_MONO | MPG123_STEREO, MPG123_ENC_SIGNED_16); // at any rate
    if (mpg123_open_feed(decoder) != MPG123_OK || mpg123_feed(decoder, frames.data(), frames.size()) != MPG123_OK)
        return false;

    long frequency = 0;
    int channels = 0;
    if (mpg123_getformat(decoder, &frequency, &channels, nullptr) != MPG123_OK) return false;

    // Whatever else the decoder says ends the sound: the data's end, damage, or another format.
    DecodedSamples samples(frames.size());
    for (int status = MPG123_OK; status == MPG123_OK;)
    {
        const std::span<char> room = samples.GetRoom();
        size_t size = 0;
        status = mpg123_read(decoder, room.data(), room.size(), &size);
        samples.Grow(size);
    }
    return samples.Upload(sound, channels, static_cast<int>(frequency));
}

}

bool Mp3SoundLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto sound = std::dynamic_pointer_cast<Sound>(asset);
    const uint64_t start = stream->GetPosition(), size = CountLeft(*stream);
    const std::string tag = ReadTag(*stream);
    if (!sound || tag.empty() || tag == "RIFF" || tag == "OggS" || size > Sound::MAX_BYTES) return false;

    const auto file = CreateUnfilledBuffer(size);
    stream->Seek(start);
    stream->Read(file->Data(), size);
    const Bytes frames = FindFrames(Bytes(reinterpret_cast<const uint8_t*>(file->Data()), size));
    return !frames.empty() && Decode(frames, *sound);
}

}
