#pragma once

#include "Rendering/Culling/VisibilityList.h"

#include <optional>
#include <span>

namespace Corvane::Culling
{

/// Turns the surface batches of one view into shader batches, draw records and instance data, on the rendering thread.
/// It reads only the view and the mirrors, never a twin: the culling thread may be changing those.
class ViewBuilder
{
public:
    ViewBuilder(VisibilityList& list, CameraVisibilityList& view, const Render::RenderWorld& world,
                const std::shared_ptr<Render::RenderMaterial>& defaultmaterial);

    void Build();

private:
    /// A surface batch that will be drawn.
    struct Draw
    {
        bool operator<(const Draw& other) const;

        Render::RenderPipelineSettings key;
        const SurfaceBatch* batch;
        std::shared_ptr<Render::RenderMesh> mesh;
        uint32_t features; // of its materials
    };

    float GetTessellation() const;
    void AddSky();
    void AddSurface(const SurfaceBatch& batch);
    std::optional<Render::RenderPipelineSettings> MakeKey(const SurfaceBatch& batch,
                                                          const Render::RenderMesh& mesh) const;
    void Write(const Draw& draw);
    void WriteRecord(const Draw& draw, std::span<const uint16_t> instances);
    void WriteInstances(const InstanceHeader& header, std::span<const uint16_t> instances);
    InstanceHeader MakeHeader(const Draw& draw);
    void Count(const Draw& draw);

    VisibilityList& list;
    CameraVisibilityList& view;
    const Render::RenderCamera& camera;
    const Render::RenderWorld& world;
    const std::shared_ptr<Render::RenderMaterial>& defaultMaterial;
    std::vector<Draw> draws;
};

}
