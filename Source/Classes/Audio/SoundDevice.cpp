/*
 * Holds the OpenAL device and context in file-wide variables, opens them on first need and moves
 * the listener on them. A listener placed too early waits in `earlylistener` until there is a
 * context. The settings a context was made with are kept, because switching HRTF resets the device
 * with the whole list again. A world's step moves the speakers of entities first, then the
 * listener, and lets go of stopped speakers last.
 */
#include "Audio/SoundDevice.h"

#include "Audio/OpenAL.h"
#include "Audio/Reverb.h"
#include "Audio/Sound.h"
#include "Audio/Speaker.h"
#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "Files/System.h"
#include "Rendering/VR/Hmd.h"
#include "World/World.h"

#include <optional>
#include <utility>

namespace Corvane
{

namespace
{

constexpr int MONO_SOURCES = 1024, STEREO_SOURCES = 64;

ALCdevice* device = nullptr;
ALCcontext* context = nullptr;
std::vector<int> settings; // of the context
bool hrtf = false;
std::optional<Mat4> earlylistener; // placed before there was a device

/// The context's settings and some more, as OpenAL takes them.
std::vector<ALCint> ListAttributes(std::initializer_list<int> more)
{
    // Pairs of name and value, then the 0 that ends them. With the two source counts as the only
    // settings and { ALC_HRTF_SOFT, ALC_FALSE } added, that makes 4 + 2 + 1 = 7 numbers.
    std::vector<ALCint> list = settings;
    list.insert(list.end(), more);
    list.push_back(0);
    return list;
}

bool HasHrtfs()
{
    ALCint count = 0;
    alcGetIntegerv(device, ALC_NUM_HRTF_SPECIFIERS_SOFT, 1, &count);
    if (count == 0) Print(u"Error: No HRTFs found");
    return count > 0;
}

void UpdateSoundEntities()
{
    auto& entities = GameEngine::Get()->soundentities;
    for (const auto& entity : entities.Lock())
    {
        entity->UpdateSpeakers();
        if (entity->speakers.empty()) entities.Erase(entity.get());
    }
}

}

ALCdevice* Audio::GetDevice()
{
    return device;
}

bool InitSoundDevice()
{
    return device || InitSoundDevice(alcOpenDevice(nullptr), {});
}

bool InitSoundDevice(void* opened, std::vector<int> attributes)
{
    CloseSoundDevice();
    device = static_cast<ALCdevice*>(opened);
    if (!device)
    {
        Print(u"Error: Failed to initialize sound device.");
        return false;
    }

    settings = std::move(attributes);
    settings.insert(settings.end(), { ALC_MONO_SOURCES, MONO_SOURCES, ALC_STEREO_SOURCES, STEREO_SOURCES });
    context = alcCreateContext(device, ListAttributes({}).data());
    if (!context)
    {
        // `device` must not stay set without a context: the next InitSoundDevice() would take it
        // for ready.
        CloseSoundDevice();
        Print(u"Failed to initialize sound context.");
        return false;
    }
    alcMakeContextCurrent(context);
    alDistanceModel(AL_LINEAR_DISTANCE);
    // Only now, as listener calls act on the current context. The exchange empties the optional,
    // so a device opened later does not get this old place.
    if (const auto matrix = std::exchange(earlylistener, std::nullopt)) PlaceListener(*matrix);
    return true;
}

void CloseSoundDevice()
{
    if (context)
    {
        // Done while the context is still current; after that it is released, since a current
        // context cannot be destroyed.
        Audio::Reverb::FreeUnused();
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(std::exchange(context, nullptr));
    }
    if (device) alcCloseDevice(std::exchange(device, nullptr));
    hrtf = false;
}

bool SetHrtf(bool enable)
{
    // SetHrtf(false) at the start ends here and opens no device.
    if (enable == hrtf) return true;
    if (!InitSoundDevice() || !alcIsExtensionPresent(device, "ALC_SOFT_HRTF")) return false;
    if (enable && !HasHrtfs()) return false;

    const auto attributes = enable ? ListAttributes({ ALC_HRTF_SOFT, ALC_TRUE, ALC_HRTF_ID_SOFT, 0 })
                                   : ListAttributes({ ALC_HRTF_SOFT, ALC_FALSE });
    if (!alcResetDeviceSOFT(device, attributes.data()))
    {
        Print(u"Error: Failed to reset sound device");
        Print(std::string(alcGetString(device, alcGetError(device))));
        return false;
    }
    hrtf = enable;
    return true;
}

void PlaceListener(const Mat4& matrix)
{
    if (!device)
    {
        earlylistener = matrix;
        return;
    }

    // Up is turned round: that makes the engine's left-handed space OpenAL's right-handed one.
    const Vec3 position = matrix.t.xyz(), at = matrix.k.xyz().Normalize(), up = -matrix.j.xyz().Normalize();
    // Direction first, then up. An unrotated matrix, with k (0, 0, 1) and j (0, 1, 0), gives 0, 0,
    // 1, 0, -1, 0.
    const float orientation[] = { at.x, at.y, at.z, up.x, up.y, up.z };
    alListener3f(AL_POSITION, position.x, position.y, position.z);
    alListenerfv(AL_ORIENTATION, orientation);
}

Vec3 GetListenerPosition()
{
    Vec3 position;
    if (device) alGetListener3f(AL_POSITION, &position.x, &position.y, &position.z);
    return position;
}

void UpdateAudio(const std::shared_ptr<World>& world)
{
    if (!device) return;
    UpdateSoundEntities();
    UpdateListener(*world);
    PrunePlayingSpeakers();
}

void UpdateListener(const World& world)
{
    if (GameEngine::Get()->vractive)
        PlaceListener(GetHmd(nullptr, false)->GetMatrix());
    else if (const auto listener = world.listener.lock())
        PlaceListener(listener->matrix);
}

void ReleaseStoppedSpeakers()
{
    UpdateSoundEntities();
    PrunePlayingSpeakers();
}

void PrunePlayingSpeakers()
{
    auto& speakers = GameEngine::Get()->soundspeakers;
    for (const auto& speaker : speakers.Lock())
    {
        if (speaker->GetState() != SPEAKER_STOPPED) continue;
        // Sound and speaker hold each other, so neither would be freed without this cut. The
        // comparison spares a sound that has another speaker by now.
        if (const auto& sound = speaker->GetSound(); sound && sound->speaker == speaker) sound->speaker.reset();
        speakers.Erase(speaker.get());
    }
}

}
