#include "Rendering/OpenGL/Nodes/RenderParticles.h"

#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <cstring>

namespace Corvane::Render
{

void RenderParticles::SetViewMode(ParticleViewMode mode)
{
    SetFlag(NODEFLAG_VELOCITYPARTICLES, mode == PARTICLES_VELOCITY);
}

void RenderParticles::SetParticleCount(int count)
{
    count = std::max(count, 0);
    if (count == std::ssize(particles)) return;
    particles.assign(count, {});
    recordSlots = static_cast<int>(sizeof(NodeRecord) / NODE_SLOT_SIZE) + count;
    if (!world.expired()) AllocateSlots();
    Changed();
}

void RenderParticles::SetParticles(std::vector<GPUParticle> records)
{
    if (records.size() != particles.size())
    {
        RenderingThreadManager::Get().AddErrorOnce(u"Error: Source/Classes/Rendering/OpenGL/RenderParticles: line 42");
        return;
    }
    particles = std::move(records);
    Changed();
}

void RenderParticles::BuildRecord(std::byte* record)
{
    RenderModel::BuildRecord(record);
    if (!particles.empty())
        std::memcpy(record + sizeof(NodeRecord), particles.data(), particles.size() * sizeof(GPUParticle));
}

}
