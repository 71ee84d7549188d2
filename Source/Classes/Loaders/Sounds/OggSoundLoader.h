#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads Ogg Vorbis files, up to where their rate or their number of channels changes.
class OggSoundLoader : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
