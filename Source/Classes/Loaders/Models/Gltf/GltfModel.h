#pragma once

#include <memory>

namespace Corvane
{

class Model;

namespace Gltf
{

class File;

/// The scene of an opened file as a hierarchy of models outside any world. Throws for a file that is unusable.
std::shared_ptr<Model> ReadModel(File& file);

}

}
