#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads the engine's own model file (see `ModelFileLayout.h`).
class G3DModelLoader : public Loader
{
public:
    G3DModelLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
