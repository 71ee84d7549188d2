/*
 * Takes a finished culling result over to rendering: weak camera references become owning ones, a
 * ViewBuilder fills the shared arrays view by view, and cameras receive the matrix they were
 * culled with. Activate follows camera pointers that Build or Add has set, so it has to come after
 * them.
 */
#include "Rendering/Culling/VisibilityList.h"

#include "Rendering/Culling/ViewBuilder.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"

#include <algorithm>
#include <atomic>

namespace Corvane::Culling
{

namespace
{

std::atomic<uint64_t> lastSerial = 0;

}

VisibilityList::VisibilityList() : serial(++lastSerial) {}

void VisibilityList::Build(const std::shared_ptr<Render::RenderMaterial>& defaultmaterial)
{
    const auto world = renderWorld.lock();
    // All are locked before the first is built, because a lamp's tessellation is taken from the
    // cameras of the other views.
    for (const auto& view : cameras) view->camera = view->renderCamera.lock();
    // Without a world every view goes, so the loop below never dereferences a null one.
    std::erase_if(cameras, [&world](const auto& view) { return !world || !view->camera; });

    for (const auto& view : cameras)
    {
        ViewBuilder(*this, *view, *world, defaultmaterial).Build();
        visibleSkeletons.insert(visibleSkeletons.end(), view->visibleSkeletons.begin(), view->visibleSkeletons.end());
    }
    // unique removes equal neighbours only, hence the sort: 7, 3, 7 becomes 3, 7.
    std::ranges::sort(visibleSkeletons);
    visibleSkeletons.erase(std::ranges::unique(visibleSkeletons).begin(), visibleSkeletons.end());
}

void VisibilityList::Add(std::unique_ptr<CameraVisibilityList> view,
                         const std::shared_ptr<Render::RenderMaterial>& defaultmaterial)
{
    const auto world = renderWorld.lock();
    view->camera = view->renderCamera.lock();
    if (!world || !view->camera) return;
    ViewBuilder(*this, *view, *world, defaultmaterial).Build();
    cameras.push_back(std::move(view));
}

void VisibilityList::Activate() const
{
    for (const auto& view : cameras)
    {
        if (view->camera->IsLight()) continue;
        view->camera->culledViewMatrix = view->viewMatrix;
        view->camera->Changed();
    }
}

}
