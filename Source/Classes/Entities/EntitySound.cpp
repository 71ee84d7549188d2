#include "Audio/Sound.h"
#include "Audio/SoundDevice.h"
#include "Audio/Speaker.h"
#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "World/World.h"

namespace Corvane
{

/// A sound that is over before the listener can have come into its range.
static bool IsBrief(const Sound& sound)
{
    return sound.channels == 1 && sound.Length() < 3;
}

std::shared_ptr<Speaker> Entity::EmitSound(const std::shared_ptr<Sound>& sound, float range, float volume, float pitch,
                                           bool loop)
{
    if (const auto home = GetWorld()) UpdateListener(*home); // it may have moved since the last step
    if (range > 0 && sound && !loop && IsBrief(*sound) && GetDistance(GetListenerPosition()) > range) return nullptr;
    const auto speaker = CreateSpeaker(sound);
    if (!speaker) return nullptr;

    speaker->SetPosition(GetPosition(true));
    speaker->SetVolume(volume);
    speaker->SetPitch(pitch);
    speaker->SetLooping(loop);
    speaker->SetRange(range);
    speaker->SetSpatialization(1);
    speaker->entity = GetSelf();
    speaker->Play();
    GameEngine::Get()->soundentities.Insert(GetSelf());
    return speakers.emplace_back(speaker);
}

void Entity::UpdateSpeakers()
{
    // One without a range sounds at the listener; a position would count from there.
    for (const auto& speaker : speakers)
        if (speaker->GetRange().x > 0) speaker->SetPosition(GetPosition(true));
    std::erase_if(speakers, [](const auto& speaker)
                  { return speaker.use_count() == 1 && speaker->GetState() == SPEAKER_STOPPED; });
}

void Entity::Listen()
{
    if (const auto owner = GetWorld()) owner->listener = GetSelf();
    PlaceListener(matrix);
}

}
