#pragma once

#include "Core/WString.h"

namespace PluginSDK
{
struct GMFFile;
}

namespace Corvane
{

class Entity;
class Model;

namespace Core
{

/// Adds the hierarchy depth first, with each mesh and material once. A material is named by its path if it has one.
void FillGmf(PluginSDK::GMFFile& file, const Entity& model);

/// Through the first plug-in that saves files with the path's extension. A failure leaves the old file as it was.
bool SaveModelWithPlugin(const std::shared_ptr<Model>& model, const WString& path, int flags,
                         const std::shared_ptr<Object>& extra);

}

}
