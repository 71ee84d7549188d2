#pragma once

#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Passes/PostEffectChain.h"
#include "Rendering/RenderRect.h"

#include <limits>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Corvane
{
class Camera;
}

namespace Corvane::Culling
{
class CullingCamera;
class Volume;
}

namespace Corvane::Render
{

class CameraBuffers;
class RenderBuffer;
class RenderPostEffect;
class RenderTexture;

/// The mirror of a camera: its projection, and all the switches that the passes read.
///
///     camera->UpdateMatrices(window->GetSize(), true);
///     const Vec4 clip = camera->projectionView[0] * Vec4(point, 1);
class RenderCamera : public RenderNode
{
public:
    RenderCamera();

    // Commands: life.
    void Initialize(const std::shared_ptr<RenderWorld>& world, const std::weak_ptr<Camera>& camera);
    void Release() override;

    // Commands: what it sees.
    void SetProjectionMode(CameraProjectionMode mode);

    /// Projection times view, in the direction of the target's rows; stays, wherever the camera goes.
    void SetProjectionMatrix(const Mat4& matrix);
    void SetRange(float near, float far);
    void SetZoom(float zoom);
    void SetViewport(int x, int y, int width, int height); ///< all 0 for the whole target
    void SetRenderTarget(const std::shared_ptr<RenderBuffer>& buffer, int face);
    void SetClipPlane(const Plane& plane, int index); ///< only plane 0 cuts
    void SetRenderMode(RenderMode mode);
    void SetCullingOption(bool lighting);
    void SetSweptCulling(bool value);
    void SetDebugPhysicsMode(bool value);
    void SetBackfaceCulling(int value) { backfaceCulling = value; } ///< -1 leaves it to the materials

    // Commands: how and when it draws.
    void SetClearMode(int mode) { clearMode = mode; }
    void SetClearColor(const Vec4& color) { clearColor = color; }
    void SetFog(bool enabled, const Vec2& range, const Vec4& color, const Vec2& angle);
    void SetGamma(float value);
    void SetSkybox(bool value) { skybox = value; }
    void SetMsaa(int samples);
    void SetDepthPrepass(bool value) { depthPrepass = value; }
    void SetWireframe(bool value) { wireframe = value; }
    void SetRefraction(bool value) { refraction = value; }
    void SetSsr(bool value) { ssr = value; }
    void SetTessellation(float factor); ///< not-a-number leaves it to the world
    void SetOrder(int value) { order = value; }
    void SetRealtime(bool value);
    void Render(); ///< has one that is not real-time drawn once, from a list that knows the world as it is now
    void SetRenderRects(std::vector<RenderRect> rects) { renderRects = std::move(rects); }
    void SetVrEye(int eye) { vrEye = eye; }

    // Commands: post-effects. Lights ignore them.
    void SetPostEffects(const std::vector<std::shared_ptr<RenderPostEffect>>& chain, const std::vector<bool>& enabled);
    void ClearPostEffects() { effects.Clear(); } ///< with their uniforms
    void SetUniform(int effect, const std::string& name, UniformValue value);

    // For the rendering thread.
    virtual bool IsLight() const { return false; }
    bool HasFog() const { return fogColor.w > 0; }
    bool HasClipPlane() const { return clipPlane.x != 0 || clipPlane.y != 0 || clipPlane.z != 0; }
    Vec2 GetDepthLine() const; ///< of a perspective: z is x * w + y; else 0
    bool NeedsBuffers() const { return msaaSamples > 1 || ssr || refraction || effects.Runs(); }

    /// Whether its pictures begin with the lowest row, as a window's do. Effects always find them so.
    bool DrawsUpwards(bool window) const { return window || effects.Runs(); }

    /// Once a frame, with the size of what it draws into.
    virtual void UpdateMatrices(const iVec2& targetsize, bool upwards);
    void BuildRecord(std::byte* record) override;

    // To be read on the rendering thread.
    const uint64_t serial;            // cameras that were made later have higher ones
    std::weak_ptr<Camera> mainCamera; // only ever locked on the main thread
    CameraProjectionMode projectionMode = PROJECTION_PERSPECTIVE;
    Vec2 range{ 0.1f, 1000 }; // like the zoom, the last one that gave a picture
    float zoom = 1;
    iVec4 viewport;
    bool viewportSet = false;
    std::shared_ptr<RenderBuffer> renderTarget; // empty: the window
    int renderTargetFace = 0;
    RenderMode renderMode = RENDERMODE_DEFAULT;
    int backfaceCulling = -1;
    int clearMode = CLEAR_COLOR | CLEAR_DEPTH;
    Vec4 clearColor;
    float gamma = 2.2f;
    float tessellation = std::numeric_limits<float>::quiet_NaN();
    int msaaSamples = 1;
    bool skybox = true;
    bool depthPrepass = true;
    bool wireframe = false;
    bool refraction = false;
    bool ssr = false;
    bool realtime = true;
    int order = 0;
    int vrEye = 0; // -1 left, 1 right
    std::vector<RenderRect> renderRects;
    PostEffectChain effects;

    // Written by UpdateMatrices.
    Mat4 projection;
    bool mirrored = false;              // its view turns the winding of all that it sees
    std::array<Mat4, 6> projectionView; // this frame's at 0, the last one's at 2; a point light has one for each face
    std::array<Plane, 6> frustumPlanes; // near, far, right, left, top, bottom; positive inside

    // Written by the frame.
    Mat4 culledViewMatrix; // to the light grid of the list that is drawn; `VisibilityList::Activate` sets it
    bool skipRender = false;
    uint64_t lastStaleList = 0;             // when it is not real-time, it waits for a list with a higher number
    std::shared_ptr<CameraBuffers> buffers; // dropped when the camera is switched off

protected:
    explicit RenderCamera(std::shared_ptr<Culling::CullingNode> twin);

    std::shared_ptr<Culling::CullingCamera> GetTwin() const;
    CameraRecord MakeCameraRecord() const;
    void SetFrustumPlanes(const Culling::Volume& frustum);

    // With clip space's y up, as for a window.
    static Mat4 MakePerspective(const Vec2& range, float zoom, float aspect);
    static Mat4 MakeOrthographic(const Vec2& range, const Vec2& size);
    static Mat4 TurnUpsideDown(Mat4 projection);

private:
    Vec2 fogRange{ 0, 1000 };
    Vec4 fogColor{ 1, 1, 1, 0 };
    Vec2 fogAngle{ 0, 15 };
    Plane clipPlane;
    std::optional<Mat4> customProjection;
};

}
