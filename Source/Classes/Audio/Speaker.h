#pragma once

#include "Audio/AudioFilter.h"
#include "Core/Object.h"
#include "Core/Weight.h"
#include "Math/Vectors/Vec3.h"

namespace Corvane
{

class Entity;
class Sound;

namespace Audio
{
class Reverb;
struct SampleBuffer;
}

enum SpeakerState : int32_t
{
    SPEAKER_STOPPED = 0,
    SPEAKER_PLAYING = 1,
    SPEAKER_PAUSED = 2,
};

/// One voice: plays a sound from a place in the world, for as long as somebody holds it.
///
///     auto drip = CreateSpeaker(LoadSound(u"Sounds/drip.ogg"));
///     drip->SetPosition(Vec3(4, 2, 0));
///     drip->SetRange(20);
///     drip->SetFilter(AUDIOFILTER_REVERB_CAVE);
///     drip->Play();
///
/// A value that the device refuses changes nothing. A speaker beyond the device's number of voices stays silent and
/// stopped.
class Speaker : public Object
{
public:
    Speaker() = default; ///< see CreateSpeaker
    Speaker(const Speaker&) = delete;
    ~Speaker() override;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    /// Stopped, at the saved time; without filter, spatialization, direction and cone.
    std::shared_ptr<Speaker> Copy() const;

    void SetSound(const std::shared_ptr<Sound>& sound); ///< other samples than it has stop it
    const std::shared_ptr<Sound>& GetSound() const { return sound; }

    void Play(); ///< from the start when it is playing already
    void Pause();
    void Resume();
    void Stop();
    void SaveState(); ///< notes the time, from which a copy starts
    int GetState();   ///< a SpeakerState
    void SetTime(float seconds);
    float GetTime() const;
    void SetLooping(bool looping);
    bool GetLooping() const { return looping; }

    void SetVolume(float volume);
    float GetVolume() const { return volume; }
    void SetPitch(float pitch);
    float GetPitch() const { return pitch; }
    bool SetFilter(AudioFilter filter); ///< true when it sounds so afterwards

    void SetPosition(const Vec3& position);
    void SetVelocity(const Vec3& velocity);

    /// It fades evenly to silence at that distance. With 0 or less it sounds at the listener, wherever that is.
    void SetRange(float range);
    Vec2 GetRange() const { return { range, range }; }

    void SetDirection(const Vec3& direction); ///< zero: all around
    void SetCone(float inner, float outer);   ///< whole angles: loud within the one, silent outside the other

    /// Whether it sounds from its place: 0 never, 1 always, else only with a mono sound (-1).
    void SetSpatialization(int mode);
    int GetSpatialization() const;

    uint32_t GetSource() const { return source; } ///< OpenAL's name of the voice; 0 for none

    std::weak_ptr<Entity> entity; // that emitted it

private:
    friend std::shared_ptr<Speaker> CreateSpeaker(const std::shared_ptr<Sound>& sound);

    void SetVector(int name, const Vec3& value) const;

    uint32_t source = 0;
    Core::Weight voice{ Core::Resource::VOICES };
    std::shared_ptr<Sound> sound;
    std::shared_ptr<Audio::SampleBuffer> buffer; // that the source holds
    std::shared_ptr<Audio::Reverb> reverb;
    AudioFilter filter = AUDIOFILTER_NONE;
    bool paused = false; // also after its end
    bool looping = false;
    float savedtime = 0;
    float volume = 1, pitch = 1, range = 0;
    Vec3 position, velocity;
};

std::shared_ptr<Speaker> CreateSpeaker(const std::shared_ptr<Sound>& sound = nullptr); ///< empty without a device

}
