/*
 * Binds speakers to Lua, with their playback, volume, pitch, range, place and filter, and adds the
 * function that creates them and the constants for states and filters.
 */
#include "Audio/Speaker.h"

#include "Audio/Sound.h"
#include "Core/Holdings.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Speaker::Debug(lua_State* L) const
{
    return LuaTable(L, Object::Debug(L)).Set("sound", sound);
}

void Speaker::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    // The entity is not reported, as the speaker refers to it only weakly and does not keep it
    // alive.
    holdings.Add(sound);
}

void Speaker::BindClass(lua_State* L)
{
    // SetTime, SetVelocity, SetDirection and SetCone are not bound here.
    LuaClass<Speaker, Object>(L, "Speaker")
        .Method("Copy", &Speaker::Copy)
        .Method("Stop", &Speaker::Stop)
        .Method("Resume", &Speaker::Resume)
        .Method("Pause", &Speaker::Pause)
        .Method("GetRange", &Speaker::GetRange)
        .Method("SetRange", &Speaker::SetRange)
        .Method("Play", &Speaker::Play)
        .Method("GetState", &Speaker::GetState)
        .Method("GetLooping", &Speaker::GetLooping)
        .Method("SetLooping", &Speaker::SetLooping)
        .Method("GetPitch", &Speaker::GetPitch)
        .Method("SetPitch", &Speaker::SetPitch)
        .Method("GetVolume", &Speaker::GetVolume)
        .Method("SetVolume", &Speaker::SetVolume)
        .Method("SetPosition", &Speaker::SetPosition)
        .Method("GetSpatialization", &Speaker::GetSpatialization)
        .Method("SetSpatialization", &Speaker::SetSpatialization)
        .Method("SetFilter", &Speaker::SetFilter)
        .Method("SetSound", &Speaker::SetSound);
    // Without an argument the speaker has no sound, and Play does nothing until SetSound has given
    // it one.
    LuaGlobalOverload(
        L, "CreateSpeaker", [](LuaCast<Sound> sound) { return CreateSpeaker(sound); }, [] { return CreateSpeaker(); });
    // GetState returns one of the first three; AUDIOFILTER_NONE passed to SetFilter takes a filter
    // off again.
    LuaConstants(L, { { "SPEAKER_STOPPED", SPEAKER_STOPPED },
                      { "SPEAKER_PAUSED", SPEAKER_PAUSED },
                      { "SPEAKER_PLAYING", SPEAKER_PLAYING },
                      { "AUDIOFILTER_NONE", AUDIOFILTER_NONE } });
}

}
