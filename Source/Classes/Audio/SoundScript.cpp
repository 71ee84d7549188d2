/*
 * Binds sounds to Lua, with their length, playing and copying, and adds the global functions that
 * load a sound and switch HRTF.
 */
#include "Audio/Sound.h"

#include "Audio/SoundDevice.h"
#include "Audio/Speaker.h"
#include "Core/Holdings.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Sound::Debug(lua_State* L) const
{
    return LuaTable(L, Asset::Debug(L))
        .Set("length", length)
        .Set("channels", channels)
        .Set("frequency", frequency)
        .Set("bitrate", bits);
}

void Sound::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(data, speaker);
}

void Sound::BindClass(lua_State* L)
{
    LuaClass<Sound, Asset, Object>(L, "Sound")
        .Method("Length", &Sound::Length)
        .Method("Play", &Sound::Play)
        .Method("Copy", [](Sound& self) { return std::static_pointer_cast<Sound>(self.Copy()); });
    // One Lua name for both ways to load: the first argument, a path or a stream, picks the
    // function, and flags left out become LOAD_DEFAULT.
    LuaGlobalOverload(L, "LoadSound", LuaDefaults(LuaAs<const WString&, int>(&LoadSound), LOAD_DEFAULT),
                      LuaDefaults(LuaAs<const std::shared_ptr<Stream>&, int>(&LoadSound), LOAD_DEFAULT));
    LuaGlobal(L, "SetHrtf", &SetHrtf);
}

}
