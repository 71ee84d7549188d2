#pragma once

#include "Core/String.h"

namespace Corvane
{

class Mesh;
class Stream;

/// The flat triangle meshes that terrain tiles are drawn with. Patch 1 is the full grid of 64 x 64 cells; each of the
/// next four has half the detail inside, and all points of the border: so tiles of any two levels meet without cracks.
namespace TerrainPatchData
{

/// "Source/patchN.vertexarray" holds a byte for x and one for z of each vertex, "Source/patchN.indicearray" 16-bit
/// indices, for N from 1 to 5. Empty for any other path.
std::shared_ptr<Stream> Open(const String& path);

void FillPatchMesh(Mesh& mesh, int level); ///< from patch `level` + 1

}

}
