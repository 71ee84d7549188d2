/*
 * Drives one OpenAL source per speaker: the setters pass values on to it, and several also note
 * them in fields, from which a copy is made. The source plays the samples that `buffer` keeps
 * alive, and SetSound exchanges them when the sound has others by now. The state is asked from the
 * device, with `paused` to tell a pause from an end. Distances fade by the linear model that is
 * chosen when the device opens.
 */
#include "Audio/Speaker.h"

#include "Audio/OpenAL.h"
#include "Audio/Reverb.h"
#include "Audio/Sound.h"
#include "Audio/SoundDevice.h"
#include "Files/System.h"
#include "Math/Math.h"

namespace Corvane
{

std::shared_ptr<Speaker> CreateSpeaker(const std::shared_ptr<Sound>& sound)
{
    if (!InitSoundDevice()) return nullptr;
    auto speaker = std::make_shared<Speaker>();
    const auto generate = [&] { alGenSources(1, &speaker->source); };
    // When the first try fails, stopped speakers may still occupy sources, so they are released
    // and it is tried once more. After a second failure `source` stays 0 and the speaker is
    // returned all the same, silent.
    const auto take = [&]
    {
        if (Audio::Try(generate) == AL_NO_ERROR) return true;
        ReleaseStoppedSpeakers();
        return Audio::Try(generate) == AL_NO_ERROR;
    };
    speaker->voice.Set(Core::Take(Core::Resource::VOICES, take));
    speaker->SetSound(sound);
    return speaker;
}

// The source goes before the buffer and the effect slot that it holds.
Speaker::~Speaker()
{
    if (source) alDeleteSources(1, &source);
}

std::shared_ptr<Speaker> Speaker::Copy() const
{
    auto copy = CreateSpeaker(sound);
    if (!copy) return nullptr;
    copy->SetPosition(position);
    copy->SetVolume(volume);
    copy->SetLooping(looping);
    copy->SetPitch(pitch);
    copy->SetRange(range);
    copy->SetVelocity(velocity);
    // The noted time, not the current one: a copy of a speaker that is playing starts where Play,
    // Pause or SaveState last noted it, or at 0 after Stop.
    copy->SetTime(savedtime);
    return copy;
}

void Speaker::SetSound(const std::shared_ptr<Sound>& newsound)
{
    const auto samples = newsound ? newsound->buffer : nullptr;
    if (samples != buffer)
    {
        // OpenAL refuses another buffer while the source is playing or paused.
        Stop();
        alSourcei(source, AL_BUFFER, samples ? static_cast<ALint>(samples->name) : 0);
        buffer = samples;
    }
    sound = newsound;
}

void Speaker::Play()
{
    if (!sound) return;
    SetSound(sound); // its samples are others when it was read again
    // Before the source starts, because playing it again rewinds it and the time would be lost.
    SaveState();
    alSourcePlay(source);
}

void Speaker::Pause()
{
    paused = true;
    savedtime = GetTime();
    alSourcePause(source);
}

void Speaker::Resume()
{
    const int state = GetState();
    if (!sound || state == SPEAKER_PLAYING) return;
    // Only a stopped speaker takes samples that were read again. For a paused one SetSound could
    // stop it, and its place would be gone.
    if (state == SPEAKER_STOPPED) SetSound(sound);
    paused = false;
    alSourcePlay(source);
}

void Speaker::Stop()
{
    paused = false;
    savedtime = 0;
    alSourceStop(source);
}

void Speaker::SaveState()
{
    if (!sound) return;
    paused = false;
    savedtime = GetTime();
}

int Speaker::GetState()
{
    ALint state = AL_INITIAL;
    alGetSourcei(source, AL_SOURCE_STATE, &state);
    // A stopped source leaves the flag as it was. Pause on a sound that has just ended therefore
    // reports SPEAKER_PAUSED, and PrunePlayingSpeakers keeps the speaker.
    if (state != AL_STOPPED) paused = state == AL_PAUSED;
    return state == AL_PLAYING ? SPEAKER_PLAYING : paused ? SPEAKER_PAUSED : SPEAKER_STOPPED;
}

void Speaker::SetTime(float seconds)
{
    alSourcef(source, AL_SEC_OFFSET, seconds);
}

float Speaker::GetTime() const
{
    float seconds = 0;
    alGetSourcef(source, AL_SEC_OFFSET, &seconds);
    return seconds;
}

void Speaker::SetLooping(bool value)
{
    looping = value;
    alSourcei(source, AL_LOOPING, looping);
}

void Speaker::SetVolume(float value)
{
    if (!IsFinite(value) || value < 0) return;
    volume = value;
    alSourcef(source, AL_GAIN, volume);
}

void Speaker::SetPitch(float value)
{
    if (!IsFinite(value) || value < 0 || value == pitch) return;
    pitch = value;
    alSourcef(source, AL_PITCH, pitch);
}

bool Speaker::SetFilter(AudioFilter wanted)
{
    if (wanted == filter) return true;
    if (!source || !Audio::Reverb::IsSupported()) return false;
    if (wanted != AUDIOFILTER_NONE && !Audio::Reverb::IsKnown(wanted))
    {
        Print(u"Error: Unknown audio filter");
        return false;
    }

    // The old slot may be the one that the new filter needs.
    alSource3i(source, AL_AUXILIARY_SEND_FILTER, AL_EFFECTSLOT_NULL, 0, AL_FILTER_NULL);
    // After the source has let go of the slot, as OpenAL does not delete one in use.
    reverb.reset();
    if (wanted != AUDIOFILTER_NONE) reverb = Audio::Reverb::Get(wanted);
    if (reverb) alSource3i(source, AL_AUXILIARY_SEND_FILTER, static_cast<ALint>(reverb->slot), 0, AL_FILTER_NULL);
    filter = reverb ? wanted : AUDIOFILTER_NONE;
    return filter == wanted;
}

void Speaker::SetVector(int name, const Vec3& value) const
{
    alSource3f(source, name, value.x, value.y, value.z);
}

void Speaker::SetPosition(const Vec3& value)
{
    if (IsFinite(value)) SetVector(AL_POSITION, position = value);
}

void Speaker::SetVelocity(const Vec3& value)
{
    if (IsFinite(value) && value != velocity) SetVector(AL_VELOCITY, velocity = value);
}

void Speaker::SetRange(float value)
{
    range = value;
    const bool placed = range > 0;
    if (placed)
    {
        // Full volume at the place itself, silence at `range`: with a range of 20 the gain is 1 -
        // 5 / 20 = 0.75 at distance 5.
        alSourcef(source, AL_REFERENCE_DISTANCE, 0);
        alSourcef(source, AL_ROLLOFF_FACTOR, 1);
        alSourcef(source, AL_ROOM_ROLLOFF_FACTOR, 1); // else its reverb would be heard everywhere
        alSourcef(source, AL_MAX_DISTANCE, std::min(range, std::numeric_limits<float>::max()));
    }
    // A relative source counts its position from the listener, so zero keeps it there wherever the
    // listener goes.
    alSourcei(source, AL_SOURCE_RELATIVE, !placed);
    SetVector(AL_POSITION, placed ? position : Vec3());
}

void Speaker::SetDirection(const Vec3& direction)
{
    SetVector(AL_DIRECTION, direction);
}

void Speaker::SetCone(float inner, float outer)
{
    alSourcef(source, AL_CONE_INNER_ANGLE, inner);
    alSourcef(source, AL_CONE_OUTER_ANGLE, outer);
    alSourcef(source, AL_CONE_OUTER_GAIN, 0);
}

void Speaker::SetSpatialization(int mode)
{
    // Other modes mean automatic, so the -1 of GetSpatialization can be passed back in.
    alSourcei(source, AL_SOURCE_SPATIALIZE_SOFT, mode == AL_FALSE || mode == AL_TRUE ? mode : AL_AUTO_SOFT);
}

int Speaker::GetSpatialization() const
{
    ALint mode = AL_AUTO_SOFT;
    alGetSourcei(source, AL_SOURCE_SPATIALIZE_SOFT, &mode);
    return mode == AL_AUTO_SOFT ? -1 : mode;
}

}
