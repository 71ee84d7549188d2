/*
 * Keeps a map from filter to a shared effect slot, filled when a filter is first asked for. A miss
 * builds a temporary effect from the filter's preset, takes a slot, loads the effect into it and
 * deletes the effect. The reference counts steer reuse: a count of 1 means that only the map still
 * holds the slot, so it may be given to another filter or freed.
 */
#include "Audio/Reverb.h"

#include "Audio/OpenAL.h"

#include <AL/efx-presets.h>

#include <algorithm>
#include <cstdio>
#include <map>

namespace Corvane::Audio
{

namespace
{

using Preset = EFXEAXREVERBPROPERTIES;

#define CORVANE_REVERB(NAME) EFX_REVERB_PRESET_##NAME,
// The order matters: filter n uses entry n - 1.
constexpr Preset PRESETS[] = { CORVANE_REVERBS(CORVANE_REVERB) };

/// A number of a preset, and its name for the two kinds of effect.
struct Parameter
{
    float Preset::*value;
    // AL_NONE marks a number that the standard reverb lacks; Describe skips it there.
    ALenum extended, standard = AL_NONE;
};

constexpr Parameter PARAMETERS[] = {
    { &Preset::flDensity, AL_EAXREVERB_DENSITY, AL_REVERB_DENSITY },
    { &Preset::flDiffusion, AL_EAXREVERB_DIFFUSION, AL_REVERB_DIFFUSION },
    { &Preset::flGain, AL_EAXREVERB_GAIN, AL_REVERB_GAIN },
    { &Preset::flGainHF, AL_EAXREVERB_GAINHF, AL_REVERB_GAINHF },
    { &Preset::flGainLF, AL_EAXREVERB_GAINLF },
    { &Preset::flDecayTime, AL_EAXREVERB_DECAY_TIME, AL_REVERB_DECAY_TIME },
    { &Preset::flDecayHFRatio, AL_EAXREVERB_DECAY_HFRATIO, AL_REVERB_DECAY_HFRATIO },
    { &Preset::flDecayLFRatio, AL_EAXREVERB_DECAY_LFRATIO },
    { &Preset::flReflectionsGain, AL_EAXREVERB_REFLECTIONS_GAIN, AL_REVERB_REFLECTIONS_GAIN },
    { &Preset::flReflectionsDelay, AL_EAXREVERB_REFLECTIONS_DELAY, AL_REVERB_REFLECTIONS_DELAY },
    { &Preset::flLateReverbGain, AL_EAXREVERB_LATE_REVERB_GAIN, AL_REVERB_LATE_REVERB_GAIN },
    { &Preset::flLateReverbDelay, AL_EAXREVERB_LATE_REVERB_DELAY, AL_REVERB_LATE_REVERB_DELAY },
    { &Preset::flEchoTime, AL_EAXREVERB_ECHO_TIME },
    { &Preset::flEchoDepth, AL_EAXREVERB_ECHO_DEPTH },
    { &Preset::flModulationTime, AL_EAXREVERB_MODULATION_TIME },
    { &Preset::flModulationDepth, AL_EAXREVERB_MODULATION_DEPTH },
    { &Preset::flAirAbsorptionGainHF, AL_EAXREVERB_AIR_ABSORPTION_GAINHF, AL_REVERB_AIR_ABSORPTION_GAINHF },
    { &Preset::flHFReference, AL_EAXREVERB_HFREFERENCE },
    { &Preset::flLFReference, AL_EAXREVERB_LFREFERENCE },
    { &Preset::flRoomRolloffFactor, AL_EAXREVERB_ROOM_ROLLOFF_FACTOR, AL_REVERB_ROOM_ROLLOFF_FACTOR },
};

std::map<AudioFilter, std::shared_ptr<Reverb>>& GetSlots()
{
    // Never destroyed, so leaving the program makes no OpenAL calls through this map, whatever has
    // become of the context by then.
    static auto* slots = new std::map<AudioFilter, std::shared_ptr<Reverb>>;
    return *slots;
}

void Describe(ALuint effect, const Preset& preset)
{
    // OpenAL returns 0 for a name it does not know; the standard reverb then stands in, with fewer
    // parameters.
    const bool extended = alGetEnumValue("AL_EFFECT_EAXREVERB") != 0;
    // The type comes first, because it decides which parameters the effect accepts.
    alEffecti(effect, AL_EFFECT_TYPE, extended ? AL_EFFECT_EAXREVERB : AL_EFFECT_REVERB);
    for (const Parameter& parameter : PARAMETERS)
        if (const ALenum name = extended ? parameter.extended : parameter.standard)
            alEffectf(effect, name, preset.*parameter.value);
    // An integer, so it cannot go through the table of floats. The two pans below are vectors and
    // exist for the extended effect alone.
    alEffecti(effect, extended ? AL_EAXREVERB_DECAY_HFLIMIT : AL_REVERB_DECAY_HFLIMIT, preset.iDecayHFLimit);
    if (!extended) return;
    alEffectfv(effect, AL_EAXREVERB_REFLECTIONS_PAN, preset.flReflectionsPan);
    alEffectfv(effect, AL_EAXREVERB_LATE_REVERB_PAN, preset.flLateReverbPan);
}

/// A new one, or one that no speaker holds; empty when all are in use. None is deleted to make room for another:
/// OpenAL Soft would crash when the device is reset.
std::shared_ptr<Reverb> TakeSlot()
{
    ALuint slot = 0;
    if (Try([&] { alGenAuxiliaryEffectSlots(1, &slot); }) == AL_NO_ERROR) return std::make_shared<Reverb>(slot);
    auto& slots = GetSlots();
    // Takes the first idle entry in the order of the map, not the one idle longest. Extracting it
    // makes its old filter unknown again, so the next Get for that filter loads it anew.
    const auto unused = std::ranges::find_if(slots, [](const auto& entry) { return entry.second.use_count() == 1; });
    return unused != slots.end() ? slots.extract(unused).mapped() : nullptr;
}

/// Empty when it cannot be made. The slot keeps a copy of the effect.
std::shared_ptr<Reverb> LoadReverbEffect(const Preset& preset)
{
    ALuint effect = 0;
    // One Try covers both calls, since alGetError keeps the first error until it is read.
    const ALenum error = Try([&] { alGenEffects(1, &effect), Describe(effect, preset); });
    if (error != AL_NO_ERROR) std::fprintf(stderr, "OpenAL error: %s\n", alGetString(error));

    // A slot is taken only once the effect is good, so a failed effect costs no other filter its
    // slot.
    const auto reverb = error == AL_NO_ERROR ? TakeSlot() : nullptr;
    if (reverb) alAuxiliaryEffectSloti(reverb->slot, AL_EFFECTSLOT_EFFECT, static_cast<ALint>(effect));
    // After a failed alGenEffects the name is still 0, which OpenAL ignores here.
    alDeleteEffects(1, &effect);
    return reverb;
}

}

bool Reverb::IsSupported()
{
    // Stays 0 without the extension, which then counts as no support.
    ALCint sends = 0;
    if (alcIsExtensionPresent(GetDevice(), "ALC_EXT_EFX"))
        alcGetIntegerv(GetDevice(), ALC_MAX_AUXILIARY_SENDS, 1, &sends);
    return sends > 0;
}

bool Reverb::IsKnown(AudioFilter filter)
{
    return filter >= 1 && filter <= std::ssize(PRESETS);
}

std::shared_ptr<Reverb> Reverb::Get(AudioFilter filter)
{
    if (const auto known = GetSlots().find(filter); known != GetSlots().end()) return known->second;
    const auto reverb = LoadReverbEffect(PRESETS[filter - 1]);
    // A failure is not stored, so the next call tries again, perhaps after a speaker has let go of
    // a slot.
    return reverb ? GetSlots()[filter] = reverb : nullptr;
}

void Reverb::FreeUnused()
{
    // Erasing the last reference runs the destructor, which gives the slot back to OpenAL.
    std::erase_if(GetSlots(), [](const auto& entry) { return entry.second.use_count() == 1; });
}

Reverb::~Reverb()
{
    alDeleteAuxiliaryEffectSlots(1, &slot);
}

}
