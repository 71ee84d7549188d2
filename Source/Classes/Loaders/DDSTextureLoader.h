/*
 * Declares the loader that fills textures or pixmaps from files with extension dds.
 */
#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads DDS files.
class DDSTextureLoader : public Loader
{
public:
    DDSTextureLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
