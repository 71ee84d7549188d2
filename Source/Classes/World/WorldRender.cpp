/*
 * Turns the state of the scene into commands for the rendering thread and submits them as one
 * batch for each `Render`. Whatever may still move something, such as hooks, late poses and
 * attachments, comes first; then the octree and the queues of changes are worked off, for all
 * worlds. Once the frame is posted, time moves on, the batch leaves, and results of earlier frames
 * are taken in. These tell which skeletons were visible, and the next animation step starts with
 * them.
 */
#include "World/World.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Files/Buffer.h"
#include "Files/Dialogs.h"
#include "Files/System.h"
#include "GUI/Window.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Mesh.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/VR/Hmd.h"
#include "Rendering/Statistics.h"
#include "World/OctreeNode.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace Corvane
{

using Render::RenderingThreadManager;

namespace
{

/// What hangs on the bones of models follows those that have moved since their last pose, also out of sight.
void PlaceAttachments(GameEngine& engine)
{
    constexpr int LONGEST_CHAIN = 4; // a horse, its rider, his hawk and its hood

    // Depending on the order of the bones, a pass may carry a move just one link further. So
    // passes repeat until nothing moves, or the longest chain is done.
    bool moved = true;
    for (int i = 0; moved && i < LONGEST_CHAIN; i++)
    {
        moved = false;
        // `|=` does not stop at the first true, as `||` would, so no bone is left out.
        for (const auto& bone : engine.ladenbones.Lock()) moved |= bone->UpdateAttachments(false);
    }
}

void WritePendingBoneData(GameEngine& engine)
{
    for (const auto& skeleton : engine.pendingskeletons.Take()) skeleton->WriteBoneData();
}

/// The renderer gets the buffer and the engine goes on with a copy, so that neither waits for the other.
void HandOverAnimationBuffer(GameEngine& engine)
{
    constexpr uint64_t SLOT_SIZE = 4096;

    if (engine.pendinguploads <= 0) return;
    engine.pendinguploads--;
    const uint64_t size = engine.animationbuffer->GetSize();
    if (size % SLOT_SIZE != 0) RuntimeError(u"Bone data must be divisible by 4096");

    // The fresh buffer needs the whole content, since bones that nobody writes before the next
    // frame must keep their data. The copy is made before the post, after which the old buffer
    // belongs to the renderer.
    auto bones = std::exchange(engine.animationbuffer, engine.bufferpool->Take(size));
    std::memcpy(engine.animationbuffer->Data(), bones->Data(), size);
    Post(engine.renderingmanager, &RenderingThreadManager::SetFrameData, std::move(bones));
}

void SubmitMeshes(GameEngine& engine)
{
    for (const auto& mesh : engine.modifiedmeshes.Take()) mesh->SendChanges();
}

bool IsOutOfSight(std::shared_ptr<Window> window)
{
    // Climbs from a child window to its parents and stops at the first that is hidden or
    // minimized. Passing the topmost one ends in null, which means in sight; so does a framebuffer
    // without a window.
    while (window && !window->GetHidden() && !window->Minimized())
        window = window->style & WINDOW_CHILD ? window->GetParent() : nullptr;
    return window != nullptr;
}

bool PaintsTexture(const std::shared_ptr<Camera>& camera)
{
    return camera->GetRenderTarget() && camera->GetProjectionMode() != PROJECTION_NONE && !camera->GetHidden(true);
}

World::SkeletonList FindSkeletons(const std::vector<uint16_t>& slots)
{
    World::SkeletonList skeletons;
    // A slot whose skeleton has gone since that frame is left out.
    for (const int slot : slots)
        if (const auto skeleton = Skeleton::FindBySlot(slot)) skeletons.push_back(skeleton->animskeleton);
    return skeletons;
}

}

void World::Render(std::shared_ptr<Framebuffer> framebuffer, bool vsync, int maxframerate)
{
    if (!framebuffer) RuntimeError(u"Framebuffer must not be NULL");
    const auto self = Self(); // a script may drop the world
    GameEngine& engine = *GameEngine::Get();

    // Hooks run first, so that what they change still gets into this frame.
    CallHooks(HOOK_RENDER);
    if (engine.multithreaded) PoseUnseenSkeletons();
    PlaceAttachments(engine);
    UpdateInterfaces(framebuffer);
    SyncCameras();
    WritePendingBoneData(engine);
    engine.hasrendered = true;
    engine.updatessincerender = 0;
    if (const auto headset = GetHmd(nullptr, false))
        headset->UpdateEyes(std::static_pointer_cast<World>(self), framebuffer, eyecameras);
    // Has to follow `WritePendingBoneData`, else the picture would lag behind with the bones of
    // the frame before.
    HandOverAnimationBuffer(engine);
    UpdateCameraLights(framebuffer);
    SyncTerrainRendering();
    UpdateMeshLayers();
    if (framecount == 0) InitRenderResources();
    engine.FlushTextures();
    framecount++;
    FlushTerrainEdits();
    UpdateOctree();
    SyncCells();
    // Without a render target, the commands so far are still sent, but no frame is posted and the
    // clock, the tweens and the animation stay where they are.
    if (!framebuffer->render) return engine.renderingmanager->Submit();

    SubmitMeshes(engine);
    UpdateMovedEntities();
    for (const auto& world : linkedworlds.Lock()) world->UpdateMovedEntities();
    for (const auto& world : engine.worlds.Lock()) // the commands of all go now, and half a change would show
    {
        world->UpdateOctree();
        world->SyncCells();
        world->SyncTransforms();
    }
    for (const auto& emitter : particleemitters.Lock()) emitter->SyncParticles();
    PostFrame(framebuffer, vsync && !engine.vractive, maxframerate);
    // The tweens follow the clock, so they work with the new time, and what they change shows in
    // the next frame.
    clock->Update(frequency);
    UpdateTweens();
    engine.renderingmanager->Submit();
    RelievePhysicsBatch();

    ReceiveRenderResults();
    // Comes after the results, which may just have replaced the list of skeletons to animate.
    if (engine.multithreaded) SendAnimationData();
}

void World::UpdateInterfaces(const std::shared_ptr<Framebuffer>& target)
{
    const iVec2 size = target->GetSize();
    for (const auto& camera : cameras.Lock()) camera->UpdateInterfaces(size);
}

void World::SyncCameras()
{
    for (const auto& camera : cameras.Lock()) camera->SyncTiles();
    for (const auto& camera : changedcameras.Take()) camera->SyncPostEffects();
}

/// A sun's shadows follow the view of each camera.
void World::UpdateCameraLights(const std::shared_ptr<Framebuffer>& target)
{
    // Locked once, so that all suns work with the same cameras.
    const auto views = cameras.Lock();
    for (const auto& light : directionallights.Lock()) light->UpdateCameras(views, target);
}

void World::SyncCells()
{
    cellqueue.Drain([](const std::shared_ptr<Entity>& entity) { Core::OctreeNode::SyncEntity(*entity); });
}

void World::SyncTransforms()
{
    transformqueue.Drain([](const std::shared_ptr<Entity>& entity) { entity->SendRenderUpdate(); });
}

void World::PostFrame(const std::shared_ptr<Framebuffer>& framebuffer, bool vsync, int maxframerate)
{
    const auto& renderer = GameEngine::Get()->renderingmanager;
    const iVec2 clientsize = framebuffer->window ? framebuffer->window->ClientSize() : iVec2(0, 0);
    Post(renderer, &RenderingThreadManager::SetContext, framebuffer->render);
    Post(renderer, &RenderingThreadManager::SetVSync, vsync);
    // While it runs, its animations and whoever listens to the renderer need every frame.
    const bool unseen = GetPaused() && !GameEngine::Get()->vrrequested && IsOutOfSight(framebuffer->window) &&
                        std::ranges::none_of(cameras.Lock(), PaintsTexture);
    // One camera that paints a texture is enough to make `unseen` false, as its picture may be
    // used elsewhere.
    Post(renderer, &RenderingThreadManager::SetFrame, renderworld, maxframerate, clientsize, unseen);
}

/// They tell of earlier frames, and of any world.
void World::ReceiveRenderResults()
{
    GameEngine& engine = *GameEngine::Get();
    std::vector<std::shared_ptr<Object>> results;
    engine.renderingmanager->ReleaseWindows();
    engine.renderingmanager->GetResults(results);
    for (const auto& object : results)
    {
        const auto result = std::dynamic_pointer_cast<Render::RenderThreadResult>(object);
        if (!result) continue;

        for (const WString& line : result->errors) Print(line);
        if (result->vr) GetHmd(nullptr, false)->Update(*result->vr);
        for (const Render::FrameCapture& capture : result->captures)
            if (const auto target = capture.framebuffer.lock()) target->captures.push_back(capture.pixels);
        for (const Event& event : result->events)
        {
            event.Emit();
            if (event.id == EVENT_STARTRENDERER && event.data == 0) // the window stays empty, and who reads the log?
                NotifyAside(u"This program cannot draw here: " + event.text + u".", u"Error");
        }
        // Closes the circle: `HandOverAnimationBuffer` takes its next buffer from this pool.
        for (const auto& buffer : result->buffers) engine.bufferpool->Return(buffer);
        for (const auto& report : result->worlds)
        {
            const auto world = report.world.lock();
            if (!world) continue;
            // With statistics off, the figures go blank instead of keeping their last values.
            world->renderstats = world->statsenabled ? report.stats : RenderStats();
            // A null list means no news, and the old one stays. An empty list does count: it
            // leaves the world with nothing to animate.
            if (report.visibleskeletons) world->SetAnimatedSkeletons(FindSkeletons(*report.visibleskeletons));
        }
    }
}

}
