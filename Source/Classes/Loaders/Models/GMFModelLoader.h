#pragma once

#include "Loaders/Loader.h"

#include <span>

namespace Corvane
{

class ModelBase;

namespace Core
{

/// Reads GMF2, the form in which plug-ins hand over models (see `PluginSDK/Gmf.h`).
class GMFModelLoader : public Loader
{
public:
    GMFModelLoader();

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags) override;
};

/// The same for bytes in memory. The path is for messages.
bool ReadGmfModel(ModelBase& base, std::span<const char> bytes, const WString& path);

}

}
