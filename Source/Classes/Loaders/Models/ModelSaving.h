#pragma once

#include "Core/WString.h"

#include <functional>

namespace Corvane
{

class Entity;

namespace Core
{

enum ModelFormat : unsigned
{
    FORMAT_GLTF = 1,
    FORMAT_MDL = 2,
    FORMAT_OBJ = 4,
    FORMAT_PLUGIN = 8,
};

/// One line names what the model and its kids have and the format does not keep, unless `SAVE_QUIET` is set.
void WarnOfOmissions(const Entity& model, const WString& path, ModelFormat format, int flags);

/// Runs the writing part of a save, and warns of omissions when it has succeeded:
///
///     return SaveGuarded(model, path, FORMAT_OBJ, flags, [&] { return Write(files) && files.Commit(); });
///
/// What the function throws becomes one error line and false; so does its own false, for files that cannot be written.
bool SaveGuarded(const Entity& model, const WString& path, ModelFormat format, int flags,
                 const std::function<bool()>& write);

}

}
