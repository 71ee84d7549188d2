#pragma once

#include "Core/Object.h"
#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/DrawRecord.h"
#include "Rendering/Statistics.h"

namespace Corvane::Render
{
class RenderWorld;
}

namespace Corvane::Culling
{

class CullingBuffer;

/// What all cameras of a world see, and the shadows that are due: the result of one culling step.
///
///     list->Build(defaultmaterial);
///     list->Activate();
///     Upload(list->instanceData, list->lightIndices, list->drawRecords);
///     for (const auto& view : list->cameras) Draw(*view);
///
/// The culling thread fills it and names mirrors only weakly. From `Build` on it belongs to the rendering thread and
/// owns all that it draws.
class VisibilityList : public Object
{
public:
    VisibilityList();

    /// Once. Groups the surfaces by state and writes the arrays. Views whose camera is gone are dropped.
    void Build(const std::shared_ptr<Render::RenderMaterial>& defaultmaterial);

    /// One more view, after `Build`. The arrays have grown then.
    void Add(std::unique_ptr<CameraVisibilityList> view,
             const std::shared_ptr<Render::RenderMaterial>& defaultmaterial);

    /// Gives each camera the view that its light grid was made for. Whenever this becomes the list that is drawn.
    void Activate() const;

    const uint64_t serial; // from 1
    std::weak_ptr<Render::RenderWorld> renderWorld;
    std::shared_ptr<CullingBuffer> drawBuffer; // only to be compared
    RenderStats stats;
    std::vector<std::unique_ptr<CameraVisibilityList>> cameras;     // cameras and lights, each once
    std::vector<std::weak_ptr<Render::RenderLight>> vacantCascades; // whose shadows nobody would see
    bool castersHaveChanged = false;                                // some have come or gone since the last list

    // Written by Build.
    std::vector<uint16_t> instanceData;
    std::vector<uint32_t> lightIndices;
    std::vector<DrawRecord> drawRecords;
    std::vector<std::shared_ptr<Render::RenderMesh>> meshes;        // one for each draw record
    std::vector<std::shared_ptr<Render::RenderMaterial>> materials; // likewise; empty only without a default material
    std::vector<uint16_t> visibleSkeletons;                         // ascending, each once
};

}
