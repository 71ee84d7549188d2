#include "Rendering/Culling/CullingTerrain.h"

#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/Culling/View.h"

namespace Corvane::Culling
{

void CullingTerrain::Collect(View& view, bool testfrustum)
{
    if (idHandle) view.list.idHandles.push_back(idHandle); // the tiles read its record for as long as the list is drawn
    if (overgrown && !view.light) view.MarkShown(bounds[RECURSIVE_BOUNDS]);
    CullingNode::Collect(view, testfrustum);
}

}
