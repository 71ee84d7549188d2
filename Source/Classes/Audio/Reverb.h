#pragma once

#include "Audio/AudioFilter.h"

#include <memory>

namespace Corvane::Audio
{

/// One of the device's effect slots, with a reverb in it. All speakers that choose the filter share it.
///
/// There are fewer slots than filters. One that no speaker holds stays, with its tail, until its room is needed.
class Reverb
{
public:
    static bool IsSupported();
    static bool IsKnown(AudioFilter filter);
    static std::shared_ptr<Reverb> Get(AudioFilter filter); ///< of a known filter; empty when it cannot be made
    static void FreeUnused();

    explicit Reverb(uint32_t slot) : slot(slot) {}
    Reverb(const Reverb&) = delete;
    ~Reverb();

    const uint32_t slot;
};

}
