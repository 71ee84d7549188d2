#pragma once

#include "Core/Asset.h"

namespace Corvane
{

class Buffer;
class Speaker;

namespace Audio
{
struct SampleBuffer;
}

enum SoundFormat : int32_t
{
    SOUND_MONO8 = 1,
    SOUND_STEREO8 = 2,
    SOUND_MONO16 = 3,
    SOUND_STEREO16 = 4,
    SOUND_MONO32 = 7, // the device takes neither of these two
    SOUND_STEREO32 = 8,
};

/// A recording, decoded and ready to be played.
///
///     LoadSound(u"Sounds/click.wav")->Play();    // lives until it has ended
///     fire->EmitSound(crackle, 20, 1, 1, true);   // from a place in the world
class Sound : public Asset
{
public:
    static constexpr uint64_t MAX_BYTES = 0x7FFFFFFF; // of the samples

    ~Sound() override;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override; ///< speakers keep what they play until they are given a sound again
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< shares the samples

    float Length() const { return length; }

    /// Plays it on its own speaker, from the start when that is playing already. Empty without a device.
    std::shared_ptr<Speaker> Play();

    /// For loaders: hands `data` to the device, as `channels`, `frequency` and `bits` describe it, and works out the
    /// length and the format. When the device refuses, the sound is cleared.
    bool UploadBuffer();

    uint32_t GetBuffer() const; ///< OpenAL's name of the samples; 0 for none

    std::shared_ptr<Buffer> data; // interleaved; unsigned with 8 bits, signed with 16. Only until the upload
    float length = 0;             // seconds
    int channels = 0;
    int format = 0; // a SoundFormat
    int frequency = 0;
    int bits = 0;
    std::shared_ptr<Audio::SampleBuffer> buffer;
    std::shared_ptr<Speaker> speaker; // of `Play`, which holds the sound in turn until it has stopped

private:
    void TakeSamples(const Sound& other);
};

/// WAV, Ogg Vorbis or MP3. Empty when the file is none of them, and without a device.
std::shared_ptr<Sound> LoadSound(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Sound> LoadSound(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT); ///< not cached

}
