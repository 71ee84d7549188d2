/*
 * Loads sounds, moves their samples into OpenAL and plays them. Loading offers the stream to each
 * registered loader in turn until one accepts it. UploadBuffer turns raw data with its bits,
 * channels and frequency into a SampleBuffer and drops the data. Copies and reloads then pass that
 * buffer on by shared pointer, so samples are not duplicated. Play keeps one speaker per sound and
 * reuses it.
 */
#include "Audio/Sound.h"

#include "Audio/OpenAL.h"
#include "Audio/SoundDevice.h"
#include "Audio/Speaker.h"
#include "Files/Buffer.h"
#include "Graphics/LoadAsset.h"
#include "Loaders/Loader.h"

#include <algorithm>

namespace Corvane
{

namespace
{

struct Layout
{
    int bits, channels;
    SoundFormat format;
    ALenum name;
};

constexpr Layout LAYOUTS[] = {
    { 8, 1, SOUND_MONO8, AL_FORMAT_MONO8 },
    { 8, 2, SOUND_STEREO8, AL_FORMAT_STEREO8 },
    { 16, 1, SOUND_MONO16, AL_FORMAT_MONO16 },
    { 16, 2, SOUND_STEREO16, AL_FORMAT_STEREO16 },
};

}

Sound::~Sound()
{
    if (!path.empty()) PrintAssetLine("Deleting sound", path, CurrentDir());
}

void Sound::Clear()
{
    buffer.reset();
    data.reset();
    length = 0;
    channels = format = frequency = bits = 0;
}

bool Sound::Reload(int flags)
{
    if (path.empty() || !InitSoundDevice()) return false;
    if (!(flags & LOAD_QUIET)) PrintAssetLine("Loading sound", path, CurrentDir());
    // Reads into a separate sound, so a failed reload leaves the present samples as they were.
    const auto fresh = ReadAgain(*this, flags);
    if (fresh) TakeSamples(*fresh);
    return fresh != nullptr;
}

bool Sound::Load(std::shared_ptr<Stream> stream, int flags)
{
    if (!stream || !InitSoundDevice()) return false;
    return LoadGuarded(*this,
                       [&]
                       {
                           const uint64_t start = stream->GetPosition();
                           for (const auto& candidate : GameEngine::Get()->soundloaders)
                           {
                               if (candidate->Load(stream, Self(), flags)) return true;
                               // A loader that refused may have read some of the stream; the next
                               // must begin at the same place.
                               stream->Seek(start);
                           }
                           return false;
                       });
}

std::shared_ptr<Asset> Sound::Copy()
{
    auto copy = std::make_shared<Sound>();
    copy->TakeSamples(*this);
    return copy;
}

// Shares the buffer and copies what describes it. Neither the path nor data still waiting for its
// upload comes along.
void Sound::TakeSamples(const Sound& other)
{
    buffer = other.buffer;
    length = other.length;
    channels = other.channels;
    format = other.format;
    frequency = other.frequency;
    bits = other.bits;
}

bool Sound::UploadBuffer()
{
    const auto fits = [this](const Layout& layout) { return layout.bits == bits && layout.channels == channels; };
    const Layout* layout = std::ranges::find_if(LAYOUTS, fits);
    // Each failure clears the sound, so no description remains without samples.
    if (layout == std::end(LAYOUTS) || !data || data->GetSize() > MAX_BYTES) return Clear(), false;

    // A cut-off last frame is dropped: 10 bytes of 16-bit stereo have frames of 4 bytes, so 2
    // frames or 8 bytes are uploaded.
    const int framesize = bits / 8 * channels, frames = static_cast<int>(data->GetSize()) / framesize;
    const auto upload = [&]
    {
        // Always a new buffer: copies may share the old one, and OpenAL refuses to refill a buffer
        // that a source is using.
        buffer = std::make_shared<Audio::SampleBuffer>();
        alBufferData(buffer->name, layout->name, data->Data(), frames * framesize, frequency);
    };
    if (Audio::Try(upload) != AL_NO_ERROR) return Clear(), false;

    buffer->weight.Set(data->GetSize());
    // OpenAL has its own copy by now.
    data.reset();
    format = layout->format;
    // In seconds: 44100 frames at 22050 Hz last 2.
    length = static_cast<float>(static_cast<double>(frames) / frequency);
    return true;
}

uint32_t Sound::GetBuffer() const
{
    return buffer ? buffer->name : 0;
}

std::shared_ptr<Speaker> Sound::Play()
{
    // Playing again takes the same speaker, so a sound does not overlap itself through this
    // method.
    if (!speaker) speaker = CreateSpeaker();
    const auto own = speaker; // the prune lets go of one that could not start
    if (!own) return nullptr;
    own->SetSound(std::static_pointer_cast<Sound>(Self()));
    own->Play();
    GameEngine::Get()->soundspeakers.Insert(own);
    PrunePlayingSpeakers();
    return own;
}

std::shared_ptr<Sound> LoadSound(const WString& path, int flags)
{
    if (path.empty() || !InitSoundDevice()) return nullptr;
    return LoadAsset<Sound>(
        path, flags,
        { .before = nullptr, .failure = "Error: Failed to load sound", .folder = CurrentDir, .loud = true });
}

std::shared_ptr<Sound> LoadSound(const std::shared_ptr<Stream>& stream, int flags)
{
    if (!stream || !InitSoundDevice()) return nullptr;
    auto sound = std::make_shared<Sound>();
    sound->path = stream->path;
    sound->package = stream->GetPackage();
    if (!(flags & LOAD_QUIET) && !sound->path.empty()) PrintAssetLine("Loading sound", sound->path, CurrentDir());
    if (sound->Load(stream, flags)) return sound;
    // Without a path the destructor does not report the deletion of a sound that never loaded.
    sound->path.clear();
    return nullptr;
}

}
