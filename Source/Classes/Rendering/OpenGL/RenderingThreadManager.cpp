#include "Rendering/OpenGL/RenderingThreadManager.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Platform/Memory.h"
#include "Platform/WindowSystem.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/OpenGL/Passes/Frame.h"
#include "Rendering/OpenGL/RenderContext.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Rendering/VR/VRSystem.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Corvane::Render
{

namespace
{

template<class Record>
void Stage(StagedRecords& records, size_t index, const Record& record)
{
    std::memcpy(records.Edit(index * sizeof(Record), sizeof(Record)), &record, sizeof(Record));
}

/// Nodes and their records lie scattered, so waiting for memory would take most of the time.
void StageNodes(StagedRecords& records, const std::vector<RenderNode*>& nodes)
{
    constexpr size_t LEAD = 4, CACHE_LINE = 64;
    for (size_t i = 0; i < nodes.size(); ++i)
    {
        if (i + 2 * LEAD < nodes.size())
        {
            for (size_t offset = 0; offset < sizeof(RenderNode); offset += CACHE_LINE)
                __builtin_prefetch(reinterpret_cast<const std::byte*>(nodes[i + 2 * LEAD]) + offset);
            const std::byte* const record = records.Edit(nodes[i + LEAD]->id * NODE_SLOT_SIZE, sizeof(NodeRecord));
            __builtin_prefetch(record, 1);
            __builtin_prefetch(record + CACHE_LINE, 1);
        }
        nodes[i]->BuildRecord(records.Edit(nodes[i]->id * NODE_SLOT_SIZE, nodes[i]->GetRecordSize()));
    }
}

/// Whether something may have moved so far that a cascade shows its shadow beside it.
bool IsOutpaced(const Culling::CameraVisibilityList& view)
{
    const auto& light = static_cast<const RenderLight&>(*view.camera);
    const float texel = light.descriptor.coneAngles.x / static_cast<float>(light.GetMapSize(0));
    return light.descriptor.isCascade && light.age.IsOutpaced(texel);
}

/// The far cascades of a sun change little from frame to frame, so they take turns.
bool WaitsForPhase(const Culling::CameraVisibilityList& view, int phase)
{
    const auto& light = static_cast<const RenderLight&>(*view.camera);
    const int own = light.descriptor.cascadeIndex;
    if (view.everyFrame || own < 1 || own > 3 || own == phase || !light.shadowMap || light.age.IsUrgent()) return false;
    const auto camera = light.followCamera.lock();
    return camera && camera->realtime && GameEngine::Get()->multithreaded;
}

/// Whether it is the cascade of a camera that draws into the window.
bool ServesWindow(const RenderLight& light)
{
    const auto camera = light.followCamera.lock();
    return camera && !camera->renderTarget;
}

/// It counts for all cascades that the camera sees, also while the list does not name their casters.
void AddWay(const Culling::CameraVisibilityList& view, float way)
{
    for (const auto& entry : view.visibleLights)
        if (const auto light = entry.lock())
            for (const auto& cascade : light->linkedLights) cascade->age.AddWay(way);
}

/// The window would be blank until the next list names the one that takes its place.
bool HasLostCamera(const Culling::VisibilityList& list)
{
    return std::ranges::any_of(list.cameras,
                               [](const auto& view)
                               {
                                   const RenderCamera& camera = *view->camera;
                                   return !camera.IsLight() && !camera.renderTarget && camera.IsHidden();
                               });
}

void CountFrame(RenderWorld& world)
{
    const auto now = static_cast<uint64_t>(world.worldTime);
    ++world.sampleFrames;
    if (world.sampleTime != 0)
    {
        if (now < world.sampleTime + 1000) return;
        const auto rate = static_cast<int>(std::lround(world.sampleFrames * 1000.0 / (now - world.sampleTime)));
        world.frameRate = std::max(rate, 1);
    }
    world.sampleTime = now;
    world.sampleFrames = 0;
}

}

RenderingThreadManager::RenderingThreadManager(const std::shared_ptr<Culling::CullingThreadManager>& culling)
    : culling(culling), nodeslots(Core::CreateIDSystem()), materialslots(Core::CreateIDSystem()),
      frameinfo(std::make_shared<OpenGLRenderer>()), vr(std::make_shared<VRSystem>())
{
    workerpriority = 1;
    nodeslots->Allocate(sizeof(WorldBlock) / NODE_SLOT_SIZE);
    Stage(materialrecords, materialslots->Allocate(), MaterialBlock());
}

RenderingThreadManager::~RenderingThreadManager() = default;

RenderingThreadManager& RenderingThreadManager::Get()
{
    return *GameEngine::Get()->renderingmanager;
}

void RenderingThreadManager::SetFrameData(std::shared_ptr<Buffer> bones)
{
    if (!bones) return;
    buffers.SetBones({ reinterpret_cast<const std::byte*>(bones->Data()), bones->GetSize() });
    result.buffers.push_back(std::move(bones));
}

void RenderingThreadManager::SetContext(std::shared_ptr<RenderBuffer> target)
{
    nextcontext = std::dynamic_pointer_cast<RenderContext>(target);
}

void RenderingThreadManager::SetFrame(std::shared_ptr<RenderWorld> world, int framerate, iVec2 clientsize, bool unseen)
{
    const View next{ std::move(nextcontext), std::move(world) };
    if (unseen && state == State::ANNOUNCED && next.IsAlive() && !next.context->IsCaptured())
    {
        std::erase(waiting, next);
        if (latest == next) latest = {};
        return;
    }
    maxframerate = framerate;
    latest = next;
    if (!latest.IsAlive()) return;
    latest.world->longestWay += std::exchange(latest.world->longestStep, 0.0f);
    Core::Post(latest.world->culling, &Culling::CullingWorld::CountFrame); // to its own thread
    latest.context->FollowWindow(clientsize);
    latest.context->PromiseCaptures(latest.world);
    if (std::ranges::find(waiting, latest) == waiting.end()) waiting.push_back(latest);
}

void RenderingThreadManager::Pause()
{
    latest = {};
    waiting.clear();
}

void RenderingThreadManager::SetAnisotropicFilter(float value)
{
    TexturePools::Get().SetAnisotropy(value);
}

void RenderingThreadManager::AddError(const WString& line)
{
    result.errors.push_back(line);
}

void RenderingThreadManager::AddErrorOnce(const WString& line)
{
    if (reported.insert(line).second) AddError(line);
}

void RenderingThreadManager::AddCapture(FrameCapture capture)
{
    result.captures.push_back(std::move(capture));
}

void RenderingThreadManager::ReturnWindows(const std::vector<uint64_t>& handles)
{
    std::lock_guard guard(windowslock);
    returnedwindows.insert(returnedwindows.end(), handles.begin(), handles.end());
}

void RenderingThreadManager::ReleaseWindows()
{
    std::lock_guard guard(windowslock);
    for (const uint64_t handle : std::exchange(returnedwindows, {})) Platform::ReleaseWindow(handle);
}

void RenderingThreadManager::QueueUpload(const std::shared_ptr<RenderMaterial>& material)
{
    changedmaterials.Insert(material);
}

void RenderingThreadManager::StageRecord(RenderNode& node)
{
    StageNodes(noderecords, { &node });
}

void RenderingThreadManager::BindSharedBuffers()
{
    device.BindVertexArray();
    buffers.Bind();
}

bool RenderingThreadManager::Update(bool wait)
{
    if (!Start()) return false;
    if (GameEngine::Get()->vrrequested) vr->Initialize();
    const bool idle = !list && !culled && !latest.IsAlive();
    if (!ThreadManager::Update(wait && idle)) return false;

    SyncVisibility();
    const bool drawn = RenderFrame();
    PostPendingResult();
    if (wait && !drawn) Sleep(1);
    return true;
}

bool RenderingThreadManager::Start()
{
    if (state != State::NOT_STARTED) return state != State::FAILED;
    state = State::FAILED;
    if (WString problem; !device.Start(problem))
    {
        AddError(u"Error: Failed to start the renderer: " + problem);
        result.events.emplace_back(EVENT_STARTRENDERER, nullptr, 0, iVec2(0, 0), iVec2(0, 0), nullptr, problem);
        culling->Stop();
        PostPendingResult();
        return false;
    }
    TexturePools::Get().Start(GetCaps().bindlesstextures);
    if (TexturePools::Get().IsSoftware()) Platform::KeepFreedMemory(); // it allocates each frame's triangles anew
    buffers.Initialize();
    state = State::STARTED;
    return true;
}

bool RenderingThreadManager::RenderFrame()
{
    if (!list || listnumber < awaitedlist || (HasLostCamera(*list) && !vr->HasEyes())) return false;
    LimitFrameRate();
    if (!shown.context->MakeCurrent())
    {
        AddErrorOnce(u"Error: Failed to make the window's OpenGL context current");
        return false;
    }
    shown.context->SetVSync(vsync);
    if (std::exchange(state, State::ANNOUNCED) == State::STARTED)
        result.events.emplace_back(EVENT_STARTRENDERER, nullptr, 1, iVec2(0, 0), iVec2(0, 0),
                                   std::make_shared<GraphicsCaps>(GetCaps()), WString(GetCaps().renderer));

    const bool worn = vr->Shows(shown.world);
    if (worn) UpdateVREyes();
    const double start = PreciseMillisecs();
    framephase = framephase % 3 + 1;
    shown.world->UpdateClock();
    RecallCasters();
    const Shadows shadows = PrepareShadows();
    RenewResting();
    UpdateCameraProjections();
    UploadPendingData(*shown.world);

    const bool replaced = latest.context == shown.context && latest.world != shown.world;
    const bool changed = Frame{ *shown.context, *shown.world, *list, listnumber, replaced }.Draw(shadows);
    if (worn) SubmitVR();
    ReportFrame(static_cast<int>(std::lround(PreciseMillisecs() - start)));
    if (changed) shown.context->SwapBuffers();
    drawtime = PreciseMillisecs() - start;
    return changed;
}

void RenderingThreadManager::LimitFrameRate()
{
    if (maxframerate <= 0) return;
    constexpr double LATENESS = 1; // that a sleep may have, in milliseconds
    const double now = PreciseMillisecs();
    lastframetime = std::max(now, lastframetime + 1000.0 / maxframerate);
    if (const int rest = static_cast<int>(lastframetime - now - LATENESS); rest > 0) Sleep(rest);
    SpinWait(lastframetime - PreciseMillisecs());
}

/// A light's matrices are those of its map, so they change only when that is drawn.
RenderingThreadManager::Shadows RenderingThreadManager::PrepareShadows()
{
    const float way = std::exchange(shown.world->longestWay, 0.0f);
    for (const auto& view : list->cameras)
    {
        if (!view->camera->IsLight())
        {
            if (way > 0) AddWay(*view, way); // before its cascades follow
            continue;
        }
        auto& light = static_cast<RenderLight&>(*view->camera);
        if (light.descriptor.isCascade && !view->everyFrame && !IsOutpaced(*view)) continue;
        if (std::ranges::find(dueshadows, view.get()) != dueshadows.end()) continue;
        const bool moves = view->restless || vr->IsActive(); // hands are moved on this thread
        if (moves || light.age.IsOutdated()) dueshadows.push_back(view.get());
    }

    const bool mirrored = vr->Mirrors(shown.world);
    Shadows chosen;
    for (const auto* view : std::exchange(dueshadows, {}))
    {
        auto& light = static_cast<RenderLight&>(*view->camera);
        if (!IsSwitchedOn(light) || light.KeepsRecord()) continue;
        const bool waits = WaitsForPhase(*view, framephase) && !IsOutpaced(*view);
        if (waits || (mirrored && ServesWindow(light)))
        {
            dueshadows.push_back(view);
            continue;
        }
        light.age.TakeTurn();
        if (!light.PrepareMaps(*view)) continue;
        light.UpdateMatrices({}, false);
        light.age.Renew();
        chosen.push_back(view);
    }
    return chosen;
}

/// Cameras that are not real-time draw again when another world's picture has taken the place of theirs.
void RenderingThreadManager::RenewResting()
{
    const auto last = std::exchange(shown.context->drawnworld, shown.world);
    if (!last || last->lock() == shown.world) return;
    for (const auto& view : list->cameras)
        if (!view->camera->renderTarget) view->camera->skipRender = false;
}

void RenderingThreadManager::UpdateCameraProjections()
{
    for (const auto& view : list->cameras)
    {
        RenderCamera& camera = *view->camera;
        if (camera.IsLight() || !IsSwitchedOn(camera)) continue;
        const RenderBuffer& target = camera.renderTarget ? *camera.renderTarget : *shown.context;
        if (camera.vrEye != 0) vr->ProjectEye(camera);
        camera.UpdateMatrices(target.size, camera.DrawsUpwards(target.IsWindow()));
    }
}

void RenderingThreadManager::UpdateVREyes()
{
    const auto left = std::ranges::find(list->cameras, -1, [](const auto& view) { return view->camera->vrEye; });
    const Vec2 range = left != list->cameras.end() ? (*left)->camera->range : Vec2(0.1f, 1000);
    vr->Update(range.x, range.y);
    for (const auto& view : list->cameras)
        if (view->camera->vrEye != 0) vr->PoseEye(*view->camera);
}

void RenderingThreadManager::SubmitVR()
{
    for (const auto& view : list->cameras)
        if (view->camera->vrEye != 0 && IsSwitchedOn(*view->camera)) vr->Submit(*view->camera);
    result.vr = vr->GetState();
}

void RenderingThreadManager::UploadPendingData(RenderWorld& world)
{
    Stage(noderecords, 0, world.WriteWorldBlock());
    StageNodes(noderecords, world.TakeChangedNodes());
    recordbytes += noderecords.Upload(buffers.storage[STORAGE_NODES]);

    for (const auto& material : changedmaterials.Take())
        if (material->GetIndex() >= 0) Stage(materialrecords, material->GetIndex(), material->block);
    recordbytes += materialrecords.Upload(buffers.storage[STORAGE_MATERIALS]);
}

void RenderingThreadManager::ReportFrame(int milliseconds)
{
    RenderWorld& world = *shown.world;
    RenderThreadResult::WorldReport& report = result.worlds.emplace_back();
    report.world = world.mainWorld;
    report.stats = list->stats;
    if (std::exchange(freshlist, false)) report.visibleskeletons = list->visibleSkeletons;
    if (!world.recordStats) return;

    CountFrame(world);
    report.stats.rendertime = milliseconds;
    report.stats.framerate = world.frameRate;
}

void RenderingThreadManager::PostPendingResult()
{
    if (result.IsEmpty()) return;
    auto unread = std::static_pointer_cast<RenderThreadResult>(GetResult());
    if (!unread) unread = std::make_shared<RenderThreadResult>();
    unread->Append(std::move(result));
    PostResult(std::move(unread));
}

}
