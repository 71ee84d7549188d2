#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfRig.h"

namespace Corvane::Gltf
{

/// Gives the rig's skeleton a sequence on every bone for each of the file's animations, sampled 60 times a second.
void ReadAnimations(File& file, Nodes& nodes, Rig& rig, Skeleton* skeleton);

}
