/*
 * Decodes Ogg Vorbis into 16-bit samples and uploads them to a sound. `Load` checks the tag and
 * opens the stream with `ReadBytes` as the only callback, so the library reads straight ahead and
 * never seeks. `Decode` then collects the samples piece by piece in `DecodedSamples`.
 */
#include "Loaders/Sounds/OggSoundLoader.h"

#include "Files/System.h"
#include "Loaders/Sounds/SoundReading.h"

#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

#include <cerrno>

namespace Corvane::Core
{

namespace
{

/// The library takes "nothing, with errno set" for a failure and without it for the end.
size_t ReadBytes(void* destination, size_t size, size_t count, void* source) noexcept
{
    // The caller is a C library, which no exception may pass through.
    try
    {
        Stream& stream = *static_cast<Stream*>(source);
        const uint64_t bytes = std::min<uint64_t>(size * count, CountLeft(stream));
        if (bytes > 0) stream.Read(destination, bytes);
        errno = 0;
        return bytes / size;
    }
    catch (const std::exception&)
    {
        errno = EIO;
        return 0;
    }
}

bool Decode(OggVorbis_File& file, uint64_t filesize, Sound& sound)
{
    const int channels = ov_info(&file, -1)->channels;
    const long frequency = ov_info(&file, -1)->rate;
    if (channels > 2)
    {
        Print("Error: Unsupported number of channels " + std::to_string(channels) + ".");
        return false;
    }
    DecodedSamples samples(filesize);
    for (;;)
    {
        const std::span<char> room = samples.GetRoom();
        // Taken before the read, so that a hole inside one stream, which is an error, can be told
        // from one at a change of streams.
        const long link = ov_serialnumber(&file, -1);
        const long size = ov_read(&file, room.data(), static_cast<int>(room.size()), false, 2, true, nullptr);
        if (size == OV_HOLE && ov_serialnumber(&file, -1) != link) continue; // the seam between two chained streams
        if (size < 0)
        {
            Print(u"Error: Vorbis decoding error");
            return false;
        }
        // A piece in a new format is already in the room by now, but without `Grow` it does not
        // count.
        if (size == 0 || ov_info(&file, -1)->channels != channels || ov_info(&file, -1)->rate != frequency) break;
        samples.Grow(size);
    }
    return samples.Upload(sound, channels, static_cast<int>(frequency));
}

}

bool OggSoundLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto sound = std::dynamic_pointer_cast<Sound>(asset);
    const uint64_t start = stream->GetPosition();
    if (!sound || ReadTag(*stream) != "OggS") return false;
    // The decoder needs the tag too.
    stream->Seek(start);

    // Measured before opening, which already reads from the stream.
    const uint64_t size = CountLeft(*stream);
    OggVorbis_File file;
    if (ov_open_callbacks(stream.get(), &file, nullptr, 0, { ReadBytes, nullptr, nullptr, nullptr }) != 0) return false;
    // Made only after a successful open. With no close callback, the stream itself stays open.
    const std::unique_ptr<OggVorbis_File, int (*)(OggVorbis_File*)> closer(&file, ov_clear);
    return Decode(file, size, *sound);
}

}
