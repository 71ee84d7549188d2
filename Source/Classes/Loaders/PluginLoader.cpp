/*
 * Hands a file to the plug-in and turns the bytes that come back into a model or a texture. The
 * asset's dynamic type picks both the plug-in's function and the receiver that parses the output
 * into that asset. An asset of another type is refused.
 */
#include "Loaders/PluginLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureFile.h"
#include "Loaders/Models/GMFModelLoader.h"
#include "Loaders/Models/ModelLoading.h"
#include "Loaders/Plugin.h"
#include "Models/ModelBase.h"

namespace Corvane::Core
{

bool PluginLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    // The lock keeps the plug-in alive until the import has returned.
    const std::shared_ptr<Plugin> library = plugin.lock();
    if (!library) return false;
    if (!dynamic_cast<Asset*>(asset.get())) RuntimeError(u"Source\\Classes\\Loaders\\Loader.cpp: line 23");
    const auto import = [&](Plugin::Importer importer, const Plugin::Receiver& receive)
    {
        // A null function refuses the file before anything is taken from the stream.
        return library->exports.*importer &&
               library->Import(importer, *TakeRest(stream), stream->path, receive).value_or(false);
    };

    if (const auto base = dynamic_cast<ModelBase*>(asset.get()))
        return import(&Plugin::Exports::LoadModel,
                      [&](std::span<const char> bytes) { return ReadGmfModel(*base, bytes, stream->path); });
    if (const auto texture = dynamic_cast<Texture*>(asset.get()))
        return import(&Plugin::Exports::LoadTexture, [&](std::span<const char> bytes)
                      { return ReadPluginTexture(*texture, bytes, stream->path, flags) == PluginTexture::LOADED; });
    return false;
}

}
