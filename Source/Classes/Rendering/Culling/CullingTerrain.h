#pragma once

#include "Rendering/Culling/CullingNode.h"

namespace Corvane::Culling
{

/// The twin of a terrain. It has no surfaces: the tiles are culled as its children.
class CullingTerrain : public CullingNode
{
public:
    void SetOvergrown(bool value) { overgrown = value; } ///< it has mesh layers, which nobody culls on this thread
    void Collect(View& view, bool testfrustum) override;

private:
    bool overgrown = false;
};

}
