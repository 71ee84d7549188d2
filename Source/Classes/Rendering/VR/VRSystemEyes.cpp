/*
 * Works out how each eye sees, poses and projects the eye cameras, and passes their finished
 * pictures to the runtime and the window. The runtime's projections are adapted once in
 * `ReadOptics`, and all else here reads the stored results. Eyes are rendered upside down, which
 * `Submit` declares to the runtime and `ShowEye` undoes for the window. A camera has to be posed
 * before it is projected, because the view comes from its matrix.
 */
#include "Rendering/VR/VRSystem.h"

#include "Math/Math.h"
#include "Rendering/Culling/CullingNode.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderTexture.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

// The runtime's eyes look along negative z and the engine's along positive z, so this goes in
// front of the runtime's projection.
constexpr Mat4 LOOK_ALONG_Z(Vec3(1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, -1), Vec3());
// Flips y after projection. It is its own inverse, so applying it twice gives the upright picture
// again.
constexpr Mat4 UPSIDE_DOWN(Vec3(1, 0, 0), Vec3(0, -1, 0), Vec3(0, 0, 1), Vec3());

int GetEye(const RenderCamera& camera)
{
    // Any value of `vrEye` other than 1 yields index 0.
    return camera.vrEye == 1;
}

/// The largest region in the middle of a picture that has the shape of a frame.
iVec4 Crop(const iVec2& picture, const iVec2& frame)
{
    // For a picture of 2000 by 2000 and a frame of 1600 by 900, full height would need a width of
    // 3556. That is too wide, so the region becomes 2000 by 1125, starting at (0, 437). The
    // frame's height must not be zero.
    const double aspect = static_cast<double>(frame.x) / frame.y;
    iVec2 size(static_cast<int>(std::lround(picture.y * aspect)), picture.y);
    if (size.x > picture.x) size = iVec2(picture.x, static_cast<int>(std::lround(picture.x / aspect)));
    return { (picture.x - size.x) / 2, (picture.y - size.y) / 2, size.x, size.y };
}

void BlitUpsideDown(RenderBuffer& source, const iVec4& from, RenderBuffer& target)
{
    if (!source.IsComplete() || !target.IsComplete()) return;
    // The source's rows are given from last to first, which turns the picture over while it is
    // scaled to fill the target.
    glBlitNamedFramebuffer(source.GetFramebuffer(), target.GetFramebuffer(), from.x, from.y + from.w, from.x + from.z,
                           from.y, 0, 0, target.size.x, target.size.y, GL_COLOR_BUFFER_BIT, GL_LINEAR);
}

}

void VRSystem::ReadTargetSize()
{
    uint32_t width = 0, height = 0;
    runtime->GetTargetSize(&width, &height);
    GLint most = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &most);
    // Compared as unsigned, before the casts. A size that is zero or more than OpenGL allows
    // leaves `targetsize` as it was, and without one `HasEyes` stays false.
    if (std::min(width, height) > 0 && std::max(width, height) <= static_cast<uint32_t>(most))
        state.targetsize = iVec2(static_cast<int>(width), static_cast<int>(height));
}

// Two passes are needed: both eyes share one zoom, so the widest tangent of either must be known
// before a lens can be measured against it.
void VRSystem::ReadOptics(float near, float far)
{
    if (!HasEyes()) return;
    const float aspect = static_cast<float>(state.targetsize.x) / static_cast<float>(state.targetsize.y);
    float reach = 0; // the tangent of half the even view's height
    for (int i = 0; i < std::ssize(eyes); ++i)
    {
        float tangents[4] = {}, projection[4][4] = {}, tohead[3][4] = {};
        runtime->GetTangents(i, tangents);
        runtime->GetProjection(i, near, far, projection);
        runtime->GetEyeToHead(i, tohead);

        // Sideways tangents are divided by the aspect to compare them with upright ones. At an
        // aspect of 0.9, 1.26 sideways counts as 1.4 and outdoes 1.1 upwards, giving a zoom of
        // about 0.714.
        for (const float tangent : { tangents[0] / aspect, tangents[1] / aspect, tangents[2], tangents[3] })
            if (IsFinite(tangent)) reach = std::max(reach, std::abs(tangent));
        // A projection that is not finite is passed over, and the eye keeps its last one.
        if (const Mat4 matrix = ConvertMatrix44(projection); IsFinite(matrix))
            eyes[i].projection = UPSIDE_DOWN * matrix * LOOK_ALONG_Z;
        eyes[i].tohead = ReadPose(tohead).value_or(eyes[i].tohead);
    }
    if (std::isnormal(reach)) state.zoom = 1 / reach;
    for (int i = 0; i < std::ssize(eyes); ++i)
    {
        const Mat4 lens = UPSIDE_DOWN * eyes[i].projection.value_or(Mat4());
        // How much the eye's own lens magnifies against the even view. With even tangents of 1.26
        // and 1.1 and the zoom of 0.714, this gives about 1 across and 1.27 upwards.
        const Vec2 stretch = Vec2(lens.i.x * aspect, lens.j.y) / state.zoom;
        if (eyes[i].projection && std::isnormal(stretch.x) && std::isnormal(stretch.y))
            state.lenses[i] = { stretch, Vec2(lens.k.x, lens.k.y) };
    }
}

void VRSystem::PoseEye(RenderCamera& camera) const
{
    if (camera.zoom != state.zoom) camera.SetZoom(state.zoom);
    camera.Carry(state.eyes[GetEye(camera)]);
}

void VRSystem::PoseTwin(const RenderCamera& camera) const
{
    // The culling twin gets the very matrix that `PoseEye` gives the camera, so that what is
    // culled fits what is drawn.
    Post(camera.culling, &Culling::CullingNode::SetMatrix, state.eyes[GetEye(camera)]);
}

void VRSystem::ProjectEye(RenderCamera& camera) const
{
    // Until the runtime has given a usable projection, the camera's own stays in force.
    camera.projection = eyes[GetEye(camera)].projection.value_or(camera.projection);
    camera.SetProjectionMatrix(camera.projection * camera.matrix.Inverse());
}

void VRSystem::ShowEye(RenderBuffer& eye, RenderBuffer& window)
{
    const iVec2 size = window.size;
    // A window without area has nothing to show, and its height would be a divisor in `Crop`.
    if (size.x < 1 || size.y < 1) return;
    if (window.GetSamples() == 1) return BlitUpsideDown(eye, Crop(eye.size, size), window);

    // Nothing can be scaled into a multisampled buffer.
    if (!windowimage || windowimage->size != size)
    {
        // The image has the window's size and a single sample, so scaling and turning happen on
        // the way into it. It is kept until the window's size changes.
        windowimage = std::make_shared<RenderBuffer>();
        windowimage->Initialize(TEXTURE_RGBA, size.x, size.y, 1, false, 1, false);
    }
    BlitUpsideDown(eye, Crop(eye.size, size), *windowimage);
    windowimage->Blit(window, true, false);
}

/// A runtime takes a texture for what its name says. Once something in the world shows the eye, that may be a layer of
/// a pool.
std::shared_ptr<RenderTexture> VRSystem::GetWholeImage(const RenderCamera& camera)
{
    const auto texture = camera.renderTarget ? camera.renderTarget->GetColorAttachment(0) : nullptr;
    // When both names agree, the texture is no layer of a pool and goes out without a copy.
    if (!texture || texture->GetLayers().name == texture->GetName()) return texture;
    auto& copy = wholeimages[GetEye(camera)];
    if (!copy || copy->size != camera.renderTarget->size)
    {
        copy = CreateRenderBuffer(camera.renderTarget->size);
        copy->SetColorAttachment(CreateImage(texture->format, copy->size), 0, 0, 0);
    }
    camera.renderTarget->Blit(*copy, true, false);
    return copy->GetColorAttachment(0);
}

void VRSystem::Submit(const RenderCamera& camera)
{
    constexpr float TOP_ROW_FIRST[] = { 0, 1, 1, 0 };
    const auto texture = GetWholeImage(camera);
    if (!texture || texture->GetName() == 0) return;
    // Sends off the pending drawing commands before the runtime is given the texture they draw
    // into.
    glFlush();
    runtime->Submit(GetEye(camera), texture->GetName(), TOP_ROW_FIRST);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

}
