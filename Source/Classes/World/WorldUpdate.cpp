/*
 * Advances a world by one step and holds the work queues that the step empties. `Update` runs
 * script hooks, particles and terrain first, stops there when the world is paused, and otherwise
 * goes on through navigation, entity hooks, audio, the results of physics, animation and
 * components until it submits the next physics step. Terrain and navigation changes are gathered
 * in queues, so that many edits cost one synchronisation. Lists that scripts can change during a
 * walk are copied before it.
 */
#include "World/World.h"

#include "Audio/SoundDevice.h"
#include "Core/GameEngine.h"
#include "Core/Reentry.h"
#include "Core/Timer.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Tween.h"
#include "Files/System.h"
#include "Navigation/NavGeom.h"
#include "Navigation/NavMesh.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Scripting/VirtualMachine.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"

namespace Corvane
{

namespace
{

void CheckStepArguments(int frequency, int threads, int iterations, int substeps)
{
    if (threads < 0) RuntimeError(u"Threads must be zero or greater.");
    if (iterations < 0) RuntimeError(u"Iterations must be zero or greater.");
    if (substeps < 1) RuntimeError(u"Substeps must be one or greater.");
    if (frequency < 1) RuntimeError(u"Frequency must be greater than zero.");
}

}

void World::Update(int frequency, int threads, int iterations, int substeps)
{
    // A hook that calls `Update` on the same world comes back at once instead of starting a step
    // within the step.
    if (updating) return;
    const auto self = Self(); // a script may drop the world
    // Declared after `self` and so destroyed before it: the flag is released while the world
    // surely still exists.
    const Reentry inside(updating);

    CallHooks(HOOK_UPDATE);
    UpdateParticles();
    SyncTerrainRendering();
    SyncTerrainColliders();
    UpdateMeshLayers(); // they stand on those colliders
    FlushDebuggeePrints();
    // The check comes after the hooks and particles, so these have run even when an argument is
    // refused. A frequency below 1 must not reach the next line, since `UpdateParticles` divides
    // by the stored value.
    CheckStepArguments(frequency, threads, iterations, substeps);
    this->frequency = frequency;
    GameEngine::Get()->updatessincerender++;
    GameEngine::Get()->RelieveRenderingBatch();
    // A hook above may have paused the world, which then takes effect in this same call.
    if (GetPaused())
    {
        physicsmanager->SkipStep();
        return RelievePhysicsBatch();
    }

    UpdateNavigation(frequency);
    UpdateStepEntities();
    UpdateAudio(GetShared());
    // The results must be taken in before animation and components, which run between them and the
    // next submission.
    ReceivePhysicsStep();
    updateentities.Clear();
    UpdateAnimation();
    UpdateComponents();
    ReleaseShapes();
    SubmitPhysicsStep(frequency, threads, iterations, substeps);
}

void World::UpdateParticles()
{
    // Uses the frequency of the previous update, as `Update` stores the new one later. After a
    // step at 60, the first `Update(30)` still advances particles by 1/60 second.
    for (const auto& emitter : particleemitters.Lock()) emitter->Update(1.0f / frequency);
}

void World::FlushTerrainEdits()
{
    if (terraineditqueue.Empty()) return;
    for (const auto& terrain : terraineditqueue.Take()) terrain->SyncNavigation();
}

void World::FlushNavObstacles()
{
    // Terrain goes first, even when no obstacle is waiting. Each obstacle then invalidates its
    // bounds in every living navigation mesh, and `UpdateNavigation` updates the tiles afterwards.
    FlushTerrainEdits();
    if (navobstaclequeue.Empty()) return;
    const auto meshes = navmeshes.Lock();
    for (const auto& entity : navobstaclequeue.Take())
        if (Navigation::IsObstacle(*entity) && Navigation::HasGeometry(*entity))
            for (const auto& mesh : meshes) mesh->Invalidate(entity->GetBounds());
}

void World::UpdateNavigation(int frequency)
{
    FlushNavObstacles();
    for (const auto& mesh : navmeshes.Lock()) mesh->UpdateTiles(frequency);
}

void World::SyncTerrainRendering()
{
    for (const auto& terrain : terrainrenderqueue.Take()) terrain->Update();
}

void World::SyncTerrainColliders()
{
    for (const auto& terrain : terrainphysicsqueue.Take()) terrain->SyncPhysics();
}

void World::UpdateMeshLayers()
{
    for (const auto& terrain : terrains.Lock())
        for (const auto& layer : terrain->meshlayers) layer->Update();
}

void World::UpdateStepEntities()
{
    // `walk` holds weak entries, so an entity deleted by an earlier hook is skipped.
    // `UpdateComponents` uses the same list, so the two walks must not be nested.
    stepentities.CopyTo(walk);
    for (const auto& entry : walk)
        if (const auto entity = entry.lock()) entity->StepHook();
}

void World::UpdateAnimation()
{
    // Else the last frame has sent it. Without any frame, requests would pile up.
    if (!GameEngine::Get()->multithreaded || framecount == 0) SendAnimationData();
    ReceiveAnimationData();
    if (!GameEngine::Get()->multithreaded) PoseUnseenSkeletons();
}

void World::UpdateComponents()
{
    componententities.CopyTo(walk);
    for (const auto& entry : walk)
    {
        const auto entity = entry.lock();
        // An entity whose components report false leaves the list and is not visited again until
        // something adds it.
        if (entity && !entity->UpdateComponents()) componententities.Erase(entity.get());
    }
}

void World::UpdateTweens()
{
    // The copy owns its tweens, so one that is removed from the list during an update stays valid
    // to the end of the loop. Those without an entity are swept out afterwards.
    for (const auto& tween : std::vector(tweens))
        if (tween->entity) tween->Update();
    std::erase_if(tweens, [](const std::shared_ptr<Tween>& tween) { return !tween->entity; });
}

uint64_t World::GetTime() const
{
    return clock->GetElapsed();
}

void World::Pause()
{
    clock->Pause();
}

void World::Resume()
{
    clock->Resume();
}

bool World::GetPaused() const
{
    // `Update` asks this same clock, so pausing it is what holds back the steps.
    return clock->Paused();
}

}
