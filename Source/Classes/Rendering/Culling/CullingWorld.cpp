#include "Rendering/Culling/CullingWorld.h"

#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/VisibilityList.h"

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
    for (const auto& entry : cameras)
        if (const auto camera = entry.lock()) camera->Cull(*this, drawbuffer->size, *list);
    return list;
}

}
