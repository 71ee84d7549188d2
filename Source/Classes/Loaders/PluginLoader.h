#pragma once

#include "Loaders/Loader.h"

namespace Corvane::Core
{

/// Reads the models and textures that a plug-in converts. Once the plug-in is gone it refuses every file.
class PluginLoader : public Loader
{
public:
    explicit PluginLoader(std::weak_ptr<Plugin> plugin) : plugin(std::move(plugin)) {}

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;

    const std::weak_ptr<Plugin> plugin;
};

}
