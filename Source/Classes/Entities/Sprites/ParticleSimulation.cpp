// How particles start, move and become records.

#include "Entities/Sprites/ParticleEmitter.h"

#include "Math/Math.h"
#include "Models/Mesh.h"
#include "PluginSDK/half.h"
#include "Rendering/OpenGL/Nodes/RenderParticles.h"
#include "World/World.h"

#include <cmath>
#include <utility>

namespace Corvane
{

/// What the record holds becomes its previous state.
static void WriteRecord(const Particle& particle, Render::GPUParticle& record)
{
    // This has to come first, for the lines below overwrite what is saved here. After two calls in
    // one step, the first call's state is the previous one, which is what a newly emitted particle
    // needs.
    record.previousposition = record.position;
    record.previoussize = record.size;
    record.previouscolor = record.color;
    record.previousvelocity = record.velocity;
    record.previousrotation = record.rotation;

    const Vec4& color = particle.color;
    const Vec3& velocity = particle.velocity;
    record.position = { particle.position.x, particle.position.y, particle.position.z };
    // The radius is folded into the size: 1 by 2 at radius 0.5 is stored as 0.5 by 1.
    record.size = { FloatToHalf(particle.size.x * particle.radius), FloatToHalf(particle.size.y * particle.radius) };
    record.color = { FloatToHalf(color.x), FloatToHalf(color.y), FloatToHalf(color.z), FloatToHalf(color.w) };
    record.velocity = { FloatToHalf(velocity.x), FloatToHalf(velocity.y), FloatToHalf(velocity.z) };
    record.rotation = FloatToHalf(std::fmod(particle.rotation, 360.0f)); // halves tell no large angles apart
}

// Velocity changes before position, so a step already moves at its new speed. The step that takes
// the age past 1 is still written out, and Simulate empties the record in the next one.
static void Advance(Particle& particle, float seconds)
{
    if (particle.turbulence > 0)
    {
        // The random pushes go into the acceleration and stay there, so they add up over a
        // particle's life. A turbulence of 20 draws from -10 to 10 on each axis, times the step.
        const float most = particle.turbulence * 0.5f;
        particle.acceleration += Vec3{ Random(-most, most), Random(-most, most), Random(-most, most) } * seconds;
    }
    particle.velocity += particle.acceleration * seconds;
    particle.life += seconds;
    // Seconds over milliseconds, hence the 1000: a life of 0.5 with a duration of 2000 is an age
    // of 0.25.
    particle.age = particle.life / particle.duration * 1000;
    particle.color = Mix(particle.startcolor, particle.endcolor, particle.age);
    particle.radius = Mix(particle.startradius, particle.endradius, particle.age);
    particle.rotation += particle.rotationspeed * seconds;
    particle.position += particle.velocity * seconds;
    particle.active = particle.age <= 1;
}

/// From a particle's position to the farthest that a corner of its quad can turn.
static float GetReach(const Particle& particle)
{
    // The longer side counts for both, so the reach holds at any rotation. 1.4143 is just above
    // the square root of 2: size 1 by 2 at radius 0.5 reaches 0.5 * 2.8286 = 1.4143.
    const float size = std::max(std::abs(particle.size.x), std::abs(particle.size.y));
    return std::abs(particle.radius) * std::max(1.0f, size * 1.4143f);
}

void ParticleEmitter::Update(float seconds)
{
    // Emission comes first, so that new particles are moved and boxed in the same step. The first
    // step without particles still queues a shadow update, because before is true then. The bounds
    // wait for visible, as Simulate sets the cloud only when it returns true.
    Emit(seconds);
    const bool before = std::exchange(visible, Simulate(seconds));
    if (before || visible) QueueShadowUpdate();
    if (visible)
    {
        UpdateBounds(BOUNDS_GLOBAL);
        UpdateOctree();
    }
    stepped = true;
}

void ParticleEmitter::SyncParticles()
{
    if (std::exchange(stepped, false)) Post(GetRenderParticles(), &Render::RenderParticles::SetParticles, records);
}

void ParticleEmitter::Emit(float seconds)
{
    const auto world = GetWorld();
    const uint64_t now = world ? world->GetTime() : 0;
    // The world's time does not advance here, so the last emission is moved back instead: a step
    // of 0.016 makes the difference below grow by 16. Unsigned arithmetic keeps that difference
    // right even if the value wraps below 0.
    if (lastemission && world && world->GetPaused())
        *lastemission -= std::lround(seconds * 1000); // a fire burns on while time stands
    if (settings.frequency > 0 && lastemission && now - *lastemission <= static_cast<uint64_t>(settings.frequency))
        return;
    lastemission = now;
    if (!playing) return;

    // With 10 slots, next at 8 and a quantity of 4, slots 8, 9, 0 and 1 are filled, whether or not
    // their particles are still alive. The modulo needs at least one slot.
    for (int i = 0; i < settings.quantity && (looping || emitted < particles.size()); i++, emitted++)
    {
        EmitParticle(next, seconds);
        next = (next + 1) % particles.size();
    }
}

void ParticleEmitter::EmitParticle(size_t index, float seconds)
{
    Particle& particle = particles[index];
    particle.active = true;
    particle.life = particle.age = 0;
    particle.duration = static_cast<float>(settings.duration);
    particle.size = settings.size;
    particle.position = matrix * GetStartPosition();
    particle.velocity = GetStartVelocity() + GetVelocity(true);
    particle.acceleration = settings.acceleration;
    particle.turbulence = settings.turbulence;
    particle.rotation = Random(0, 360);
    // Neighbouring slots turn in opposite directions.
    particle.rotationspeed = index % 2 == 0 ? -settings.rotationspeed : settings.rotationspeed;
    particle.color = particle.startcolor = settings.color[0];
    particle.endcolor = settings.color[1];
    particle.radius = particle.startradius = settings.radius.x;
    particle.endradius = settings.radius.y;
    particle.position += particle.velocity * (seconds * Random(0, 0.5f)); // spreads one emission along its way
    WriteRecord(particle, records[index]);                                // or it would seem to come from the last one
}

/// In the emitter's space.
Vec3 ParticleEmitter::GetStartPosition() const
{
    if (emissionsource)
    {
        const size_t last = mesh->vertices.size() - 1;
        return mesh->vertices[std::min(static_cast<size_t>(Random(0, static_cast<float>(last))), last)].position;
    }
    // The point lies in a cube from -1 to 1, and for an ellipsoid whatever is outside the unit
    // sphere is pulled onto its surface: (1, 1, 0) becomes (0.707, 0.707, 0). The area is a full
    // extent, so 4 along x reaches from -2 to 2.
    Vec3 point{ Random(-1, 1), Random(-1, 1), Random(-1, 1) };
    if (settings.shape == PARTICLESHAPE_ELLIPSOID && point.Dot(point) > 1) point = point.Normalize();
    return point * settings.area * 0.5f;
}

/// In world space.
Vec3 ParticleEmitter::GetStartVelocity() const
{
    const auto spread = [](float most) { return most != 0 ? Random(-most, most) : 0; };
    const Vec3& most = settings.spread;
    // The spread bends the direction, and the last line restores the speed: (0, 10, 0) bent to
    // (10, 10, 0) ends as (7.07, 7.07, 0). A velocity of zero therefore stays zero whatever the
    // spread. The 0 in the fourth place keeps the emitter's position out, and its scale cancels in
    // the division.
    Vec3 direction = settings.velocity + Vec3{ spread(most.x), spread(most.y), spread(most.z) };
    if (!settings.globalvelocity) direction = (matrix * Vec4(direction, 0)).xyz();
    const float length = direction.Length();
    return length > 0 ? direction * (settings.velocity.Length() / length) : Vec3();
}

/// True when the particles' box is new.
bool ParticleEmitter::Simulate(float seconds)
{
    Vec3 low(INFINITY), high(-INFINITY);
    for (size_t i = 0; i < particles.size(); i++)
    {
        Particle& particle = particles[i];
        Render::GPUParticle& record = records[i];
        if (!particle.active)
        {
            // Both states lose their size, so that neither still shows the ended particle.
            if (record.size[0] != 0 || record.size[1] != 0) record.size = record.previoussize = {};
            continue;
        }
        Advance(particle, seconds);
        WriteRecord(particle, record);
        const Vec3 reach(GetReach(particle));
        low = Min(particle.position - reach, low); // in this order, not-a-number is left out
        high = Max(particle.position + reach, high);
    }
    // Without an active particle low and high keep their infinities, the difference is not finite,
    // and the old cloud stays.
    if (!IsFinite(high - low)) return false;
    cloud = Aabb(low, high);
    return true;
}

}
