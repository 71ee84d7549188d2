#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads RIFF WAVE files with 8 or 16 bits of PCM in one or two channels.
class WAVSoundLoader : public Loader
{
public:
    WAVSoundLoader() { extensions = { u"wav" }; }

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
