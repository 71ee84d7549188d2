#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads the common image formats through FreeImage.
class FITextureLoader : public Loader
{
public:
    FITextureLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
