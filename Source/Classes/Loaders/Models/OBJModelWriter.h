#pragma once

#include "Core/WString.h"

namespace Corvane
{

class Model;

namespace Core
{

/// Writes the first level of the model and its kids, merged by material, as Wavefront OBJ. A material library and the
/// base and normal textures go beside it. A failure leaves the old files as they were.
bool SaveObjFile(Model& model, const WString& path, int flags);

}

}
