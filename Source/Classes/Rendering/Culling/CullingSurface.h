#pragma once

#include "Rendering/Mirror.h"

#include <array>

namespace Corvane::Render
{
class RenderMesh;
}

namespace Corvane::Culling
{

class CullingLight;
class CullingMaterial;

/// The twin of a mesh.
class CullingSurface : public Twin
{
public:
    void SetMesh(const std::weak_ptr<Render::RenderMesh>& value) { mesh = value; }
    void SetReady(bool value); ///< after each upload: whether the mesh has geometry
    void SetSwitch(bool value);
    void SetRenderLayers(uint32_t layers);
    void SetMaterial(const std::shared_ptr<CullingMaterial>& material, int slot); ///< slot 0 empty: the default one

    void AddLamp(const CullingLight& lamp) const; ///< to its materials
    uint64_t GetShapeNumber() const;              ///< another one after each change to its shadow
    bool IsRestless() const;                      ///< its shadow changes without a word

    std::weak_ptr<Render::RenderMesh> mesh; // never locked on this thread
    std::array<std::shared_ptr<CullingMaterial>, 4> materials;
    uint32_t renderLayers = ~0u;
    bool ready = false;
    bool tessellated = false;

private:
    friend class CameraVisibilityList;

    uint64_t shapeNumber = 0;

    // Where the list that is being filled has this surface's batches, by pass and mirroring. Saves a look-up.
    uint64_t batchList = 0;
    std::array<int32_t, 4> batches = {};
};

}
