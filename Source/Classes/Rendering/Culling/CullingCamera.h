#pragma once

#include "Math/Vectors/iVec2.h"
#include "Rendering/Culling/CullingNode.h"
#include "Rendering/Culling/Lens.h"

namespace Corvane::Render
{
class RenderCamera;
}

namespace Corvane::Culling
{

class CameraVisibilityList;
class CullingBuffer;
class CullingLight;
class VisibilityList;

/// The twin of a camera. Once a step it finds what it sees, which lights reach that, and whose shadows are due.
///
/// A list is drawn until the next one comes, while the camera goes on. So with swept culling a camera that moves also
/// lists what it saw at its last cull, and what it will see three culls on if it keeps its pace.
class CullingCamera : public CullingNode
{
public:
    // Commands.
    void SetWorld(const std::shared_ptr<CullingWorld>& world) override;
    void SetRenderCamera(const std::weak_ptr<Render::RenderCamera>& camera) { renderCamera = camera; }
    void SetProjectionMode(CameraProjectionMode mode) { projectionMode = mode; }
    void SetRange(float near, float far) { range = Vec2(near, far); }
    void SetZoom(float value) { zoom = value; }
    void SetViewport(int x, int y, int width, int height); ///< all 0 for the whole target
    void SetRenderTarget(const std::shared_ptr<CullingBuffer>& buffer) { renderTarget = buffer; }
    void SetRenderMode(RenderMode mode) { renderMode = mode; }
    void SetLightingEnabled(bool value) { lightingEnabled = value; }
    void SetSweptCulling(bool value) { sweptCulling = value; }
    void SetDebugPhysicsMode(bool value) { debugPhysics = value; }

    /// Adds its view to the list, and the shadow views that this one needs. Nothing while it has no picture.
    void Cull(const CullingWorld& world, const iVec2& drawsize, VisibilityList& list);

    // As of the last cull. Depths are fractions of the far range; y counts upwards.
    const Volume* GetFrustum() const { return frusta.empty() ? nullptr : &frusta.front(); }
    Vec3 Project(const Vec3& point) const;   ///< to pixels
    Vec3 Unproject(const Vec3& point) const; ///< from fractions of the picture

    virtual const CullingLight* AsLight() const { return nullptr; }

    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
    Vec2 range{ 0.1f, 1000 };
    float zoom = 1;
    RenderMode renderMode = RENDERMODE_DEFAULT;
    bool lightingEnabled = true;
    bool debugPhysics = false;

protected:
    CameraVisibilityList& AddView(VisibilityList& list) const;

    std::weak_ptr<Render::RenderCamera> renderCamera; // never locked on this thread
    std::vector<Volume> frusta;                       // the present one first

private:
    void UpdateFrusta(const iVec2& drawsize);
    void ListCascades(View& view) const;
    void GatherLights(View& view, VisibilityList& list) const;
    std::vector<uint32_t> GatherDirectionalLights(View& view) const;

    std::shared_ptr<CullingBuffer> renderTarget;
    std::optional<iVec2> viewportSize;
    bool sweptCulling = true;

    Lens lens;       // of the last cull
    Mat4 viewMatrix; // the camera's own matrix at that time
};

}
