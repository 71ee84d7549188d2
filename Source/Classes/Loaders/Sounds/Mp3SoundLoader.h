#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads MP3 files, without the encoder's padding, up to where their rate or their number of channels changes.
class Mp3SoundLoader : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
