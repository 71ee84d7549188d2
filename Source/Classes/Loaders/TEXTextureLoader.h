#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads TEX files: a header, then for each mipmap level and each face its size and pixels.
class TEXTextureLoader : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
