#pragma once

// For the source files of this folder alone.

#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <AL/efx.h>

#include "Core/Weight.h"

namespace Corvane::Audio
{

ALCdevice* GetDevice(); ///< null while it is closed

/// Makes calls and says how they went. The errors of earlier calls, which nobody asks for, do not count.
template<class Function>
ALenum Try(Function calls)
{
    alGetError();
    calls();
    return alGetError();
}

/// Samples inside OpenAL. A sound shares them with its copies and with the speakers that play them.
struct SampleBuffer
{
    SampleBuffer() { alGenBuffers(1, &name); }
    SampleBuffer(const SampleBuffer&) = delete;
    ~SampleBuffer() { alDeleteBuffers(1, &name); }

    ALuint name = 0;
    Core::Weight weight{ Core::Resource::MEMORY };
};

}
