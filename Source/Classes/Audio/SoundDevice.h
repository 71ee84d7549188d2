#pragma once

#include "Math/Mat4.h"

#include <memory>
#include <vector>

/// The one output device of the process, and the listener on it. The first sound or speaker opens it. For the main
/// thread.
///
///     SetHrtf(true);      // for headphones
///     camera->Listen();   // from now on the world's updates move the listener
namespace Corvane
{

class World;

bool InitSoundDevice(); ///< false after a line that says why; the next call tries again

/// Takes over a device that was opened elsewhere, such as one that mixes into memory. `attributes` are pairs of name
/// and value that its context needs.
bool InitSoundDevice(void* device, std::vector<int> attributes);

void CloseSoundDevice(); ///< no sound and no speaker may be left

/// Filters the mix as a head does, so that headphones tell above from below. True when it is as asked afterwards.
bool SetHrtf(bool enable);

void PlaceListener(const Mat4& matrix);  ///< it looks along k, whatever the scale
void UpdateListener(const World& world); ///< to where the user hears from now; stays without a listener there
Vec3 GetListenerPosition();

/// A world's step: speakers follow their entities, the listener its own, and what has ended is let go.
void UpdateAudio(const std::shared_ptr<World>& world);

/// Parts the sounds that `Sound::Play` started from their speakers, once those have stopped.
void PrunePlayingSpeakers();

void ReleaseStoppedSpeakers(); ///< those, and what entities have emitted, for who needs a voice before the next step

}
