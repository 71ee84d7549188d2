#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads the older model file: a tree of chunks with nodes, surfaces, bones and animations. It shares the extension
/// "mdl" with the engine's own file.
class MDLModelLoader : public Loader
{
public:
    static constexpr int LOAD_SKIP_SURFACES = 0x800; // for those who want only the animations

    MDLModelLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

}
