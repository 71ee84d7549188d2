// The emitter's pool and settings.

#include "Entities/Sprites/ParticleEmitter.h"

#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Rendering/OpenGL/Nodes/RenderParticles.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderParticles;

static bool AcceptCount(int count)
{
    if (count > ParticleEmitter::MAX_PARTICLES)
        Print(String("Error: Particle count must not exceed ") + String(ParticleEmitter::MAX_PARTICLES) + ".");
    return count >= 1 && count <= ParticleEmitter::MAX_PARTICLES;
}

/// The shaders place each quad by the record of its number.
static std::shared_ptr<Mesh> CreateQuads(uint32_t count)
{
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    vertices.reserve(4 * count);
    indices.reserve(6 * count);
    for (uint32_t first = 0; first < 4 * count; first += 4)
    {
        for (const Vec2& uv : { Vec2(0, 1), Vec2(0, 0), Vec2(1, 0), Vec2(1, 1) })
            vertices.emplace_back(Vec3(2 * uv.x - 1, 1 - 2 * uv.y, 0), Vec3(), uv, 1);
        for (const uint32_t corner : { 0, 1, 2, 2, 3, 0 }) indices.push_back(first + corner);
    }
    const auto mesh = CreateMesh(MESH_TRIANGLES, std::move(vertices), std::move(indices));
    mesh->rendermesh->particles = true; // no command has been submitted for it yet
    return mesh;
}

std::shared_ptr<ParticleEmitter> CreateParticleEmitter(const std::shared_ptr<World>& world, int count)
{
    if (!AcceptCount(count)) return nullptr;
    const std::shared_ptr<ParticleEmitter> emitter(new ParticleEmitter);
    emitter->SetParticleCount(count);
    emitter->AddToWorld(world, false);
    emitter->SetRenderable(1);
    emitter->SetDecalLayers(0);
    if (world) world->particleemitters.Add(emitter);
    return emitter;
}

ParticleEmitter::ParticleEmitter()
{
    rendernode = std::make_shared<RenderParticles>();
    collisiontype = COLLISION_NONE;
}

std::shared_ptr<RenderParticles> ParticleEmitter::GetRenderParticles() const
{
    return std::static_pointer_cast<RenderParticles>(rendernode);
}

void ParticleEmitter::SetParticleCount(int count)
{
    if (count == CountParticles() || !AcceptCount(count)) return;
    lastemission.reset();
    next = emitted = 0;
    particles = std::vector<Particle>(count);
    update.Set(count / 10);
    records = std::vector<Render::GPUParticle>(count);

    const auto material = mesh ? mesh->materials[0] : nullptr;
    mesh = CreateQuads(count);
    mesh->SetMaterial(material);
    const auto mirror = GetRenderParticles();
    Post(mirror, &RenderParticles::ClearMeshes);
    Post(mirror, &RenderParticles::AddMesh, mesh->rendermesh, 0);
    Post(mirror, &RenderParticles::SetParticleCount, count);
    SetEmissionQuantity(settings.quantity);
}

void ParticleEmitter::SetEmissionQuantity(int quantity)
{
    settings.quantity = std::clamp(quantity, 0, CountParticles());
    UpdateParticleDuration();
}

void ParticleEmitter::SetEmissionFrequency(int milliseconds)
{
    settings.frequency = std::max(milliseconds, 0);
    UpdateParticleDuration();
}

/// The time until a slot comes round again.
void ParticleEmitter::UpdateParticleDuration()
{
    if (settings.quantity == 0) return;
    const float interval = settings.frequency > 0 ? static_cast<float>(settings.frequency) : 16.666668f;
    const float emissions = static_cast<float>(CountParticles()) / static_cast<float>(settings.quantity);
    settings.duration = Round(std::min(emissions * interval, 2e9f));
}

void ParticleEmitter::Play()
{
    if (!std::exchange(playing, true) && !looping) Reset();
}

void ParticleEmitter::Reset()
{
    lastemission.reset();
    emitted = 0;
    for (Particle& particle : particles) particle.age = particle.life = 0;
}

void ParticleEmitter::SetParticleViewMode(ParticleViewMode mode)
{
    if (std::exchange(viewmode, mode) != mode) Post(GetRenderParticles(), &RenderParticles::SetViewMode, mode);
}

Vec4 ParticleEmitter::GetParticleColor(int index) const
{
    if (index != 0 && index != 1) RuntimeError("Index out of range");
    return settings.color[index];
}

void ParticleEmitter::SetParticleVelocity(const Vec3& velocity, bool global)
{
    settings.velocity = velocity;
    settings.globalvelocity = global;
}

void ParticleEmitter::SetParticleVelocity(float x, float y, float z, bool global)
{
    SetParticleVelocity(Vec3(x, y, z), global);
}

void ParticleEmitter::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    if (material == mesh->materials[0]) return;
    mesh->SetMaterial(material);
    Entity::SetMaterial(material, recursive);
}

std::shared_ptr<Material> ParticleEmitter::GetMaterial() const
{
    return mesh ? mesh->GetMaterial() : nullptr;
}

/// Particles do not move with their emitter.
void ParticleEmitter::UpdateBounds(int flags)
{
    if (!cloud || !(flags & BOUNDS_GLOBAL)) return Entity::UpdateBounds(flags);
    bounds = *cloud;
    QueueBounds(BOUNDS_GLOBAL);
    InvalidateRecursiveBounds();
    Entity::UpdateBounds(flags & ~BOUNDS_GLOBAL);
}

// Copies

std::shared_ptr<Entity> ParticleEmitter::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> ParticleEmitter::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> ParticleEmitter::Duplicate(const std::shared_ptr<World>& world)
{
    const auto copy = CreateParticleEmitter(world, CountParticles());
    copy->SetMaterial(mesh->materials[0]);
    copy->settings = settings;
    copy->SetParticleViewMode(viewmode);
    copy->SetLooping(looping);
    CopyProperties(copy);
    return copy;
}

}
