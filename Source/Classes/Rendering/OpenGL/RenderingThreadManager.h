#pragma once

#include "Core/IDSystem.h"
#include "Core/ThreadManager.h"
#include "Core/WeakSet.h"
#include "Rendering/OpenGL/GraphicsDevice.h"
#include "Rendering/OpenGL/ReleasedObjects.h"
#include "Rendering/OpenGL/SharedBuffers.h"
#include "Rendering/OpenGL/StagedRecords.h"
#include "Rendering/RenderThreadResult.h"

#include <deque>
#include <unordered_set>

namespace Corvane::Culling
{
class CameraVisibilityList;
class CullingThreadManager;
class VisibilityList;
}

namespace Corvane::Render
{

struct OpenGLRenderer;
class RenderBuffer;
class RenderContext;
class RenderMaterial;
class RenderMesh;
class RenderNode;
class RenderPostEffect;
class RenderShader;
class RenderShaderFamily;
class RenderWorld;
class VRSystem;

/// The worker that draws, and the only one that touches OpenGL.
///
///     Post(manager, &RenderingThreadManager::SetContext, framebuffer->render);
///     Post(manager, &RenderingThreadManager::SetVSync, true);
///     Post(manager, &RenderingThreadManager::SetFrame, renderworld, 0, window->ClientSize(), false);
///     manager->Submit();
///     manager->GetResults(results); // RenderThreadResults of earlier frames
///
/// It waits for nobody. A step runs the commands that have come, takes a visibility list from the culling thread or
/// keeps the last one, uploads what has changed, and draws, unless the list no longer fits the camera. Mirrors reach it
/// through `Get`; all but its commands and `Submit` belongs to the rendering thread.
class RenderingThreadManager : public Core::ThreadManager
{
public:
    explicit RenderingThreadManager(const std::shared_ptr<Culling::CullingThreadManager>& culling);
    ~RenderingThreadManager() override;

    static RenderingThreadManager& Get(); ///< the engine's
    Core::ThreadManager& GetManager() { return *this; }

    // The commands of a frame; SetFrame comes last.
    void SetFrameData(std::shared_ptr<Buffer> bones);      ///< the buffer comes back with a result
    void SetContext(std::shared_ptr<RenderBuffer> target); ///< anything but a window's context ends the drawing
    void SetVSync(bool enabled) { vsync = enabled; }
    void SetFrame(std::shared_ptr<RenderWorld> world, int maxframerate, iVec2 clientsize,
                  bool unseen); ///< nobody would notice it: only a capture has it drawn
    void Pause();               ///< windows keep their pictures until the next frame

    // Commands that hand over what the engine loads once.
    void SetDefaultMaterial(std::shared_ptr<RenderMaterial> material) { defaultmaterial = std::move(material); }
    void SetTileMaterial(std::shared_ptr<RenderMaterial> material) { tilematerial = std::move(material); }
    void SetScreenQuad(std::shared_ptr<RenderMesh> mesh) { screenquad = std::move(mesh); }
    void SetRefractionEffect(std::shared_ptr<RenderPostEffect> effect) { refractioneffect = std::move(effect); }
    void SetResolveShader(std::shared_ptr<RenderShader> shader) { resolveshader = std::move(shader); }

    void SetAnisotropicFilter(float value); ///< a command too

    void ReleaseWindows(); ///< for the main thread: those that nothing draws into any more

    // For mirrors.
    void AddError(const WString& line);     ///< the main thread prints it
    void AddErrorOnce(const WString& line); ///< for what would fail again in every frame
    void AddCapture(FrameCapture capture);
    void ReturnWindows(const std::vector<uint64_t>& handles);          ///< the main thread releases them
    void QueueUpload(const std::shared_ptr<RenderMaterial>& material); ///< its block goes up before the next frame
    void StageRecord(RenderNode& node); ///< at once: for one that ends before its world's next frame
    void NoteOutdatedShadow() { hasoutdatedshadows = true; }
    bool IsComing(const RenderContext& window, const std::shared_ptr<RenderWorld>& world) const; ///< to be shown there
    void BindSharedBuffers(); ///< with the vertex array, as the engine's shaders expect them
    bool HasExtension(const std::string& name) const { return device.HasExtension(name); }
    const GraphicsCaps& GetCaps() const { return device.GetCaps(); }
    uint64_t CountListRequests() const { return requests; } ///< lists with higher numbers know of all commands so far
    uint64_t GetListNumber() const { return listnumber; }   ///< of the one that is drawn

    bool Update(bool wait) override;
    void UploadPendingData(RenderWorld& world); ///< its block, and the records of nodes and materials that have changed

    const std::shared_ptr<Culling::CullingThreadManager> culling;

    GraphicsDevice device;
    ReleasedObjects released;
    SharedBuffers buffers;

    const std::shared_ptr<Core::IDSystem> nodeslots;     // of 64 bytes; the first two hold the world block
    const std::shared_ptr<Core::IDSystem> materialslots; // the first one holds the default block

    std::shared_ptr<RenderMaterial> defaultmaterial, tilematerial; // empty before the first frame
    std::shared_ptr<RenderMesh> screenquad;
    std::shared_ptr<RenderPostEffect> refractioneffect;
    std::shared_ptr<RenderShader> resolveshader;
    const std::shared_ptr<OpenGLRenderer> frameinfo;
    const std::shared_ptr<VRSystem> vr;
    uint64_t drawcalls = 0, recordbytes = 0; // made for scenes, and uploaded, so far

private:
    using Shadows = std::vector<const Culling::CameraVisibilityList*>;

    /// A world that is to be seen in a window.
    struct View
    {
        bool operator==(const View&) const = default;
        bool IsAlive() const;

        std::shared_ptr<RenderContext> context;
        std::shared_ptr<RenderWorld> world;
    };

    bool Start();
    bool RenderFrame(); ///< false when nothing new was shown
    void LimitFrameRate();
    Shadows PrepareShadows();
    void RenewResting();
    void UpdateCameraProjections();
    void UpdateVREyes();
    void SubmitVR();
    void ReportFrame(int milliseconds);
    void PostPendingResult();

    // The exchange with the culling thread: RenderingVisibility.cpp.
    void SyncVisibility();
    void SyncThreads();
    bool IsListOutrun() const;
    bool HasSceneGone() const;
    bool IsViewMissing(float share, bool waited) const;
    void ForgetDeadViews();
    void SendCullingData();
    void ReceiveList();
    void AcceptList(std::shared_ptr<Culling::VisibilityList> next);
    void DropList();
    void RecallCasters();
    void DeleteReleasedObjects();

    enum class State
    {
        NOT_STARTED,
        STARTED,
        ANNOUNCED, // EVENT_STARTRENDERER has been sent
        FAILED,
    };
    State state = State::NOT_STARTED;

    std::shared_ptr<RenderContext> nextcontext; // from SetContext to SetFrame
    View latest;                                // named last
    std::deque<View> waiting;                   // named since they were last culled
    std::optional<View> culled;                 // the culling thread is at work on it
    View shown;                                 // which the list was made for
    std::shared_ptr<Culling::VisibilityList> list;
    uint64_t requests = 0, listnumber = 0;
    uint64_t awaitedlist = 0; // the window keeps its picture until the list of this number has come
    uint64_t lastcut = 0;     // up to this number, lists do not know of a camera's last cut
    bool iscut = false;       // that one shows another place than the picture does
    double culltime = 0;      // that a list takes, in milliseconds, but for the odd one that was held up
    bool freshlist = false;   // it has not been drawn yet
    Shadows dueshadows;       // its views of lights that have not been drawn yet
    bool hasoutdatedshadows = true;

    bool vsync = true;
    int maxframerate = 0;
    double lastframetime = 0;
    double drawtime = 0; // of the last frame, in milliseconds
    int framephase = 0;  // 1, 2, 3, 1, ...

    std::mutex windowslock;
    std::vector<uint64_t> returnedwindows;

    Core::WeakSet<RenderMaterial> changedmaterials;
    StagedRecords noderecords, materialrecords;
    RenderThreadResult result; // not posted yet
    std::unordered_set<std::u16string> reported;
};

}
