/*
 * Copies the PCM samples of a RIFF file into a sound without converting them. `Load` walks through
 * the chunks in whatever order they come, keeps the format and the samples, and passes over the
 * others. The sound is touched only when both have been found. `ReadFormat` refuses what the sound
 * could not take over as it is.
 */
#include "Loaders/Sounds/WAVSoundLoader.h"

#include "Files/System.h"
#include "Loaders/Sounds/SoundReading.h"

#include <optional>

namespace Corvane::Core
{

namespace
{

constexpr uint16_t PLAIN_PCM = 1, EXTENSIBLE = 0xFFFE;

/// The start of the chunk "fmt ".
struct Format
{
    uint16_t encoding, channels;
    uint32_t frequency, byterate;
    uint16_t blockalign, bits;
};

// The chunk is read straight into the struct, so its fields must lie as in the file, without gaps.
static_assert(sizeof(Format) == 16);

bool Fail(const std::string& reason)
{
    Print("Error: " + reason);
    return false;
}

/// An extensible format names its encoding in the first bytes of a GUID further on.
bool ReadFormat(Stream& stream, uint64_t size, Format& format)
{
    constexpr uint64_t extension = 8; // bytes between the two
    if (size < sizeof(format)) return Fail("The format chunk is too short.");
    stream.Read(&format, sizeof(format));
    // This takes 16 + 8 + 2 = 26 bytes. A shorter chunk keeps the extensible encoding and is
    // refused below.
    if (format.encoding == EXTENSIBLE && size >= sizeof(format) + extension + sizeof(format.encoding))
    {
        stream.Seek(stream.GetPosition() + extension);
        format.encoding = stream.ReadShort();
    }

    if (format.channels != 1 && format.channels != 2)
        return Fail("Unsupported number of channels " + std::to_string(format.channels) + ".");
    if (format.bits != 8 && format.bits != 16) return Fail("Unsupported bit rate " + std::to_string(format.bits) + ".");
    if (format.encoding != PLAIN_PCM) return Fail("Unsupported audio format " + std::to_string(format.encoding) + ".");
    return true;
}

/// A chunk of odd size is followed by a zero, which some writers forget.
void SkipPadding(Stream& stream, uint64_t size)
{
    // A byte other than zero already belongs to the next tag, so the stream steps back onto it.
    if (size % 2 == 1 && CountLeft(stream) > 0 && stream.ReadByte() != 0) stream.Seek(stream.GetPosition() - 1);
}

}

bool WAVSoundLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto sound = std::dynamic_pointer_cast<Sound>(asset);
    if (!sound || ReadTag(*stream) != "RIFF" || CountLeft(*stream) < 4) return false;
    const uint32_t filesize = stream->ReadInt();
    // In a plain file without samples the size is 36, which puts this at 8 + 36 = 44, just where
    // the header of "data" ends. The sum has 64 bits so that a huge size does not wrap.
    const uint64_t fileend = stream->GetPosition() + filesize;
    if (ReadTag(*stream) != "WAVE") return false;

    std::optional<Format> format;
    std::shared_ptr<Buffer> samples;
    // A chunk's tag and size take 8 bytes, and fewer at the end are ignored.
    while (CountLeft(*stream) >= 8)
    {
        const std::string tag = ReadTag(*stream);
        const uint32_t claimed = stream->ReadInt();
        // Who writes into a pipe cannot go back to fill in the sizes: some leave those of a file without samples.
        const bool unfinished = tag == "data" && claimed == 0 && fileend <= stream->GetPosition();
        // A size beyond the end of the file is cut to what is there.
        const uint64_t left = CountLeft(*stream), size = unfinished ? left : std::min<uint64_t>(claimed, left);
        const uint64_t end = stream->GetPosition() + size;
        if (tag == "fmt " && !ReadFormat(*stream, size, format.emplace())) return false;
        if (tag == "data")
        {
            if (size > Sound::MAX_BYTES) return Fail("The sound is too long.");
            samples = CreateUnfilledBuffer(size);
            if (size > 0) stream->Read(samples->Data(), size);
        }
        // Wherever the branches above stopped reading, the next chunk is looked for behind this
        // one.
        stream->Seek(end);
        SkipPadding(*stream, size);
    }
    if (!samples) return Fail("No data chunk found.");
    if (!format) return Fail("No format chunk found.");

    sound->channels = format->channels;
    sound->frequency = static_cast<int>(format->frequency);
    sound->bits = format->bits;
    sound->data = std::move(samples);
    return sound->UploadBuffer();
}

}
