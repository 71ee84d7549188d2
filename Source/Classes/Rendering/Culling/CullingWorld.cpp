/*
 * Fills one visibility list from all living cameras and tells whether a node is too far off for
 * those that draw. Cameras and lights are held weakly, so Cull first drops the entries whose
 * owners are gone.
 */
#include "Rendering/Culling/CullingWorld.h"

#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/VisibilityList.h"

#include <algorithm>
#include <utility>

namespace Corvane::Culling
{

std::shared_ptr<VisibilityList> CullingWorld::Cull(const std::shared_ptr<CullingBuffer>& drawbuffer)
{
    const auto isgone = [](const auto& entry) { return entry.expired(); };
    std::erase_if(cameras, isgone);
    std::erase_if(directionalLights, isgone);

    auto list = std::make_shared<VisibilityList>();
    list->drawBuffer = drawbuffer;
    list->renderWorld = renderWorld;
    // Reading clears the flag, so a change is reported in one list only.
    list->castersHaveChanged = std::exchange(castersHaveChanged, false);
    for (const auto& entry : cameras)
        if (const auto camera = entry.lock()) camera->Cull(*this, drawbuffer->size, *list);
    return list;
}

bool CullingWorld::IsBeyondViewRanges(const CullingNode& node) const
{
    // With no camera, or only hidden ones and those without a projection, the answer is true.
    return std::ranges::none_of(cameras,
                                [&node](const auto& entry)
                                {
                                    const auto camera = entry.lock();
                                    return camera && camera->projectionMode != PROJECTION_NONE &&
                                           !camera->GetHidden() && !node.IsBeyondViewRange(*camera);
                                });
}

}
