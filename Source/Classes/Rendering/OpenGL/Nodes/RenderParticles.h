#pragma once

#include "Rendering/GPUParticle.h"
#include "Rendering/OpenGL/Nodes/RenderModel.h"

namespace Corvane::Render
{

/// The mirror of a particle emitter: a model whose record goes on with one `GPUParticle` for each particle.
class RenderParticles : public RenderModel
{
public:
    // Commands.
    void SetViewMode(ParticleViewMode mode);
    void SetParticleCount(int count);                      ///< before or after SetWorld; all particles start unseen
    void SetParticles(std::vector<GPUParticle> particles); ///< exactly that many
    void SetStatic(bool) override {}                       ///< they fly on

    void BuildRecord(std::byte* record) override;

private:
    std::vector<GPUParticle> particles;
};

}
