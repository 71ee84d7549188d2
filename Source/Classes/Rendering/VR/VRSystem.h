#pragma once

#include "Platform/Library.h"
#include "Rendering/Mirror.h"
#include "Rendering/VR/VrModelLoader.h"

#include <optional>

namespace Corvane::Render
{

class RenderBuffer;
class RenderCamera;
class RenderNode;
class RenderTexture;
class RenderWorld;

/// The rendering thread's connection to the VR runtime. What follows head and hands is placed here, in every frame, so
/// that tracking never waits for the main thread.
///
///     vr.Update(near, far); // waits for the poses
///     vr.PoseEye(camera);
///     ...
///     vr.Submit(camera);
///     result.vr = vr.GetState();
///
/// All but `Initialize` and the commands is for an active system only.
class VRSystem : public Mirror
{
public:
    static WString GetLibraryPath(); ///< empty when there is no such file; for any thread

    bool Initialize(); ///< silently false without a runtime or a headset; only the first call tries
    bool IsActive() const { return runtime; }
    bool HasEyes() const { return state.targetsize.x > 0; }
    bool Shows(const std::shared_ptr<RenderWorld>& seen) const { return IsActive() && world.lock() == seen; }
    bool Mirrors(const std::shared_ptr<RenderWorld>& seen) const { return HasEyes() && Shows(seen); } ///< in a window

    // Commands.
    void SetWorld(const std::shared_ptr<RenderWorld>& value) { world = value; } ///< the one that the headset shows
    void SetScale(float value) { scale = value; }
    void SetOffset(const Mat4& matrix) { offset = matrix; }
    void Rumble(int hand, int axis, int duration); ///< dropped unless the hand is there in the next frame
    void Attach(const std::shared_ptr<RenderNode>& node, int device, const Mat4& nodeoffset);
    void Detach(const RenderNode& node);
    void SetDeviceModel(int hand, std::shared_ptr<RenderNode> node,
                        std::vector<std::shared_ptr<RenderNode>> components);

    // Devices.
    void Update(float near, float far);
    void PollEvents();
    VrState GetState(); ///< tells of each press and each texture once

    // Eyes: VRSystemEyes.cpp.
    void PoseEye(RenderCamera& camera) const;
    void PoseTwin(const RenderCamera& camera) const; ///< the main thread's pose, which it has, is frames older
    void ProjectEye(RenderCamera& camera) const;
    void ShowEye(RenderBuffer& eye, RenderBuffer& window); ///< as much of its middle as fills the window
    void Submit(const RenderCamera& camera);

    static Mat4 ConvertMatrix34(const float (&matrix)[3][4]);
    static Mat4 ConvertMatrix44(const float (&matrix)[4][4]);
    static Mat4 ConvertPose(const Mat4& pose); ///< into the engine's left-handed space; the axes lose their scale

private:
    struct Pulse
    {
        int axis;
        uint16_t duration;
    };

    struct Hand
    {
        Mat4 tracked; // in the runtime's room, left-handed
        std::vector<Pulse> pulses;
        std::shared_ptr<RenderNode> model;
        std::vector<std::shared_ptr<RenderNode>> components; // empty ones for those without a model
    };

    struct Eye
    {
        Mat4 tohead;
        std::optional<Mat4> projection;
    };

    struct Attachment
    {
        std::weak_ptr<RenderNode> node;
        int device;
        Mat4 offset;
    };

    static std::optional<Mat4> ReadPose(const float (&matrix)[3][4]); ///< empty for what is no pose
    std::shared_ptr<RenderTexture> GetWholeImage(const RenderCamera& camera);

    int GetHand(int device) const; ///< -1 for none
    void ReadName(int device, std::string& name) const;
    void ReadTargetSize();
    void ReadOptics(float near, float far);
    void ReadDevices();
    void ReadController(int device, int hand);
    void ReadComponents(int device, int hand);
    void PlaceDevices();
    void PlaceNodes();

    Platform::Library library;
    const VrRuntime* runtime = nullptr;
    bool tried = false;
    std::weak_ptr<RenderWorld> world;

    float scale = 1;
    Mat4 offset;
    Mat4 head; // in the runtime's room, left-handed
    std::array<Eye, 2> eyes;
    std::array<Hand, VR_HANDS> hands;
    std::vector<Attachment> attachments;
    VrModelLoader loader;
    VrState state;
    std::shared_ptr<RenderBuffer> windowimage;                // on the way to a multisampled window
    std::array<std::shared_ptr<RenderBuffer>, 2> wholeimages; // of eyes whose textures are layers of a pool
};

}
