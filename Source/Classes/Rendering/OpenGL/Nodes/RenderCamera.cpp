/*
 * Keeps the rendering side's copy of a camera and turns it into matrices and a record. Setters
 * store what the passes read and, where culling depends on it too, post the same value to the
 * twin, which has its own copy. Once a frame `UpdateMatrices` derives projection, planes and
 * `projectionView` from that state; `BuildRecord` then packs the result. Numbers that are not
 * finite are stopped at the setters or replaced by the last good ones, so a broken input leaves
 * the previous picture standing. `RenderLight` builds on the same state and helpers but computes
 * its matrices itself.
 */
#include "Rendering/OpenGL/Nodes/RenderCamera.h"

#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/OpenGL/Nodes/RecordValues.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <atomic>

namespace Corvane::Render
{

using Culling::CullingCamera;

namespace
{

// Atomic and raised before use: the first camera gets 1, and cameras constructed on different
// threads still get different numbers.
std::atomic<uint64_t> lastSerial = 0;

/// OpenGL's cameras look along -z.
constexpr Mat4 LOOK_ALONG_Z(Vec3(1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, -1), Vec3());

Vec4 ToFloats(const iVec4& v)
{
    return { static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z), static_cast<float>(v.w) };
}

}

RenderCamera::RenderCamera() : RenderCamera(std::make_shared<CullingCamera>()) {}

RenderCamera::RenderCamera(std::shared_ptr<Culling::CullingNode> twin)
    : RenderNode(std::move(twin)), serial(++lastSerial)
{
    // The division drops a remainder, so the record has to fill whole slots. `RenderLight`
    // replaces this count before `Initialize` allocates.
    recordSlots = sizeof(CameraRecord) / NODE_SLOT_SIZE;
}

std::shared_ptr<CullingCamera> RenderCamera::GetTwin() const
{
    // Unchecked cast: a subclass has to pass the constructor a twin that derives from
    // `CullingCamera`.
    return std::static_pointer_cast<CullingCamera>(culling);
}

void RenderCamera::Initialize(const std::shared_ptr<RenderWorld>& newworld, const std::weak_ptr<Camera>& camera)
{
    mainCamera = camera;
    SetWorld(newworld);
    if (newworld) AllocateSlots();
    // The twin gets a weak pointer, so it does not keep this camera alive.
    Post(GetTwin(), &CullingCamera::SetRenderCamera, std::weak_ptr(SelfAs<RenderCamera>()));
}

void RenderCamera::Release()
{
    // Goes through the setters so that the twin is told as well; `PROJECTION_NONE` also drops the
    // buffers.
    SetProjectionMode(PROJECTION_NONE);
    SetRenderTarget(nullptr, 0);
    renderRects.clear();
    effects.Clear();
    RenderNode::Release();
}

void RenderCamera::SetProjectionMode(CameraProjectionMode mode)
{
    projectionMode = mode;
    if (mode == PROJECTION_NONE) buffers.reset();
    Post(GetTwin(), &CullingCamera::SetProjectionMode, mode);
}

void RenderCamera::SetProjectionMatrix(const Mat4& value)
{
    // In place of a matrix that is not finite, the previous custom one stays, or the current
    // `projectionView[0]` if there was none.
    customProjection = FiniteOr(value, customProjection.value_or(projectionView[0]));
    Changed();
}

void RenderCamera::SetRange(float near, float far)
{
    // The near end may be 0 or negative: (-10, 50) is taken, while (5, 5) and (-9, -1) leave the
    // old range in place.
    if (IsFinite(near) && IsFinite(far) && near < far && far > 0) range = Vec2(near, far);
    Post(GetTwin(), &CullingCamera::SetRange, near, far);
    Changed();
}

void RenderCamera::SetZoom(float value)
{
    if (IsFinite(value) && value > 0) zoom = value;
    Post(GetTwin(), &CullingCamera::SetZoom, value);
    Changed();
}

void RenderCamera::SetViewport(int x, int y, int width, int height)
{
    // Four zeros only clear the flag; `UpdateMatrices` then takes the target's size instead of the
    // rectangle.
    viewportSet = x != 0 || y != 0 || width != 0 || height != 0;
    if (viewportSet) viewport = iVec4(x, y, width, height);
    Post(GetTwin(), &CullingCamera::SetViewport, x, y, width, height);
}

void RenderCamera::SetRenderTarget(const std::shared_ptr<RenderBuffer>& buffer, int face)
{
    renderTarget = buffer;
    renderTargetFace = face;
    Post(GetTwin(), &CullingCamera::SetRenderTarget, buffer ? buffer->culling : nullptr);
}

void RenderCamera::SetClipPlane(const Plane& plane, int index)
{
    if (index != 0) return;
    clipPlane = IsFinite(plane.GetNormal()) && IsFinite(plane.d) ? plane : Plane();
    Changed();
}

void RenderCamera::SetRenderMode(RenderMode mode)
{
    renderMode = mode;
    Post(GetTwin(), &CullingCamera::SetRenderMode, mode);
}

void RenderCamera::SetCullingOption(bool lighting)
{
    Post(GetTwin(), &CullingCamera::SetLightingEnabled, lighting);
}

void RenderCamera::SetSweptCulling(bool value)
{
    Post(GetTwin(), &CullingCamera::SetSweptCulling, value);
}

void RenderCamera::SetDebugPhysicsMode(bool value)
{
    Post(GetTwin(), &CullingCamera::SetDebugPhysicsMode, value);
}

void RenderCamera::SetFog(bool enabled, const Vec2& newrange, const Vec4& color, const Vec2& angle)
{
    const bool shown = enabled && IsFinite(newrange) && IsFinite(color) && IsFinite(angle);
    // `HasFog` looks at the alpha alone, so switching fog off empties the colour and leaves the
    // last range and angle.
    fogColor = shown ? color : Vec4();
    if (shown)
    {
        fogRange = newrange;
        fogAngle = angle;
    }
    Changed();
}

void RenderCamera::SetGamma(float value)
{
    if (IsFinite(value) && value > 0) gamma = value;
    Changed();
}

void RenderCamera::SetMsaa(int samples)
{
    // The lower bound is applied last, so the result is at least 1 whatever the driver reports.
    // With a limit of 8, 16 becomes 8 and 0 becomes 1.
    msaaSamples = std::max(std::min(samples, RenderingThreadManager::Get().GetCaps().maxsamples), 1);
}

void RenderCamera::SetTessellation(float factor)
{
    if (!IsLight()) tessellation = factor;
}

void RenderCamera::SetRealtime(bool value)
{
    realtime = value;
    skipRender = !value;
}

void RenderCamera::Render()
{
    // A second call before the camera is drawn finds the flag already cleared and keeps the
    // earlier number, so the wait for a fresh list does not start over.
    if (std::exchange(skipRender, false)) lastStaleList = RenderingThreadManager::Get().CountListRequests();
}

void RenderCamera::SetPostEffects(const std::vector<std::shared_ptr<RenderPostEffect>>& chain,
                                  const std::vector<bool>& enabled)
{
    if (!IsLight()) effects.SetEffects(chain, enabled);
}

void RenderCamera::SetUniform(int effect, const std::string& name, UniformValue value)
{
    if (!IsLight()) effects.SetUniform(effect, name, std::move(value));
}

Mat4 RenderCamera::MakePerspective(const Vec2& range, float zoom, float aspect)
{
    // At zoom 1 the top edge equals the near distance, which is 90 degrees from bottom to top;
    // zoom 2 halves the edge, for about 53 degrees.
    const float top = range.x / zoom;
    Mat4 projection;
    projection.Frustum(-top * aspect, top * aspect, -top, top, range.x, range.y);
    return projection * LOOK_ALONG_Z;
}

Mat4 RenderCamera::MakeOrthographic(const Vec2& range, const Vec2& size)
{
    Mat4 projection;
    projection.Ortho(-size.x / 2, size.x / 2, size.y / 2, -size.y / 2, -range.x, -range.y);
    return projection * LOOK_ALONG_Z;
}

Mat4 RenderCamera::TurnUpsideDown(Mat4 projection)
{
    // Negates the y that each column contributes, so clip space's y changes sign and x, z and w
    // stay. Doing it twice restores the matrix.
    for (Vec4* const image : { &projection.i, &projection.j, &projection.k, &projection.t }) image->y = -image->y;
    return projection;
}

Vec2 RenderCamera::GetDepthLine() const
{
    // With `MakePerspective`, clip w is the view's z, so `k.w` is 1; an orthographic projection
    // has 0 there. Turning upside down touches neither value.
    return projection.k.w == 1 ? Vec2(projection.k.z, projection.t.z) : Vec2();
}

void RenderCamera::UpdateMatrices(const iVec2& targetsize, bool upwards)
{
    // Saved before anything below overwrites them. A second call in one frame would lose the last
    // frame's matrix.
    projectionView[2] = projectionView[0];
    projectionView[3] = projectionView[1];
    if (customProjection)
    {
        // The custom matrix already fits the target's own rows. It needs turning only when effects
        // make a buffer be drawn upwards.
        const bool turned = upwards && renderTarget && !renderTarget->IsWindow();
        projectionView[0] = turned ? TurnUpsideDown(*customProjection) : *customProjection;
    }
    Changed();

    const Vec4 area = ToFloats(viewportSet ? viewport : iVec4(0, 0, targetsize.x, targetsize.y));
    const Culling::Lens lens{ projectionMode, range, zoom, Vec2(area.z, area.w) };
    const auto frustum = lens.GetFrustum(matrix);
    if (!frustum) return; // the last good projection stays
    SetFrustumPlanes(*frustum);
    // The planes still come from range, zoom and viewport, while `projection` and `mirrored` keep
    // their earlier values.
    if (customProjection) return;

    Mat4 next = lens.IsPerspective() ? MakePerspective(range, zoom, area.z / area.w)
                                     : MakeOrthographic(range, lens.size / zoom);
    // Negative when an odd number of axes is flipped, as with a scale of (-1, 1, 1).
    mirrored = matrix.Determinant() < 0;
    if (!upwards) next = TurnUpsideDown(next);
    projection = FiniteOr(next, projection);
    projectionView[0] = FiniteOr(projection * matrix.Inverse(), projectionView[0]);
}

void RenderCamera::SetFrustumPlanes(const Culling::Volume& frustum)
{
    // Copies as many planes as the member holds, so the volume must supply at least six, in the
    // order that the header gives.
    std::copy_n(frustum.GetPlanes().begin(), frustumPlanes.size(), frustumPlanes.begin());
}

void RenderCamera::BuildRecord(std::byte* record)
{
    WriteRecord(record, GetRecordSize(), MakeCameraRecord());
}

CameraRecord RenderCamera::MakeCameraRecord() const
{
    CameraRecord record;
    record.node = MakeNodeRecord();
    record.viewport = ToFloats(viewport);
    record.range = range;
    record.zoom = zoom;
    record.gamma = gamma;
    record.fogColor = fogColor;
    record.fogRange = fogRange;
    record.fogAngle = fogAngle;
    record.view = FiniteOr(matrix.Inverse());
    record.culledView = culledViewMatrix;
    // The count is the record's own, which may be smaller than the six matrices kept here.
    std::copy_n(projectionView.begin(), record.projectionView.size(), record.projectionView.begin());
    record.frustumPlanes = frustumPlanes;
    record.clipPlane = clipPlane;
    return record;
}

}
