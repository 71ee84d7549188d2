#pragma once

#include "Core/GameEngine.h"

namespace Corvane
{

class Stream;

/// A load flag among the loaders, which scripts do not see: the gamma that a PNG file states is not applied.
constexpr int LOAD_IGNORE_GAMMA = 1 << 30;

/// Reads one file format. The engine keeps an ordered list of loaders for each kind of asset; an asset asks them one
/// after the other until one returns true.
class Loader : public Object
{
public:
    /// Fills the asset from the stream's position on. False when the data is not in this loader's format or is damaged.
    virtual bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) = 0;

    std::vector<WString> extensions; // that the format usually has, without the dot
};

/// Adds the loaders of every built-in format. The engine calls it once when it starts.
void AddLoaders(GameEngine& engine);

}
