#pragma once

#include "Entities/Entity.h"
#include "Rendering/CameraModes.h"
#include "Rendering/GPUParticle.h"

#include <optional>

namespace Corvane
{

namespace Render
{
class RenderParticles;
}

enum ParticleEmissionShape : int32_t
{
    PARTICLESHAPE_ELLIPSOID = 0,
    PARTICLESHAPE_BOX = 1,
};

/// One particle, in world space. Times are seconds and angles degrees.
struct Particle
{
    float age = 0; // from 0 to 1 over its duration
    Vec2 size;     // times the radius
    bool active = false;
    float life = 0;     // since it was emitted
    float duration = 0; // milliseconds
    Vec3 position, velocity, acceleration;
    Vec4 startcolor = Vec4(1, 1, 1, 1), endcolor = Vec4(1, 1, 1, 1), color = Vec4(1, 1, 1, 1);
    float radius = 0;
    float rotation = 0;
    float turbulence = 0.1f;
    float rotationspeed = 5;
    float startradius = 0, endradius = 0;
};

/// Emits, moves and draws a fixed number of particles.
///
///     auto smoke = CreateParticleEmitter(world, 200);
///     smoke->SetMaterial(LoadMaterial(u"Materials/smoke.mat"));
///     smoke->SetParticleVelocity(0, 1, 0);
///     smoke->SetParticleRadius(0.2f, 1);
///
/// The slots are used in a ring, and a particle lives until its slot comes round again: count, quantity and frequency
/// decide how long. The settings of particles hold for those emitted afterwards.
class ParticleEmitter : public Entity
{
public:
    static constexpr int MAX_PARTICLES = 1 << 22;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // Emission

    void SetParticleCount(int count); ///< another count ends all particles
    int CountParticles() const { return static_cast<int>(particles.size()); }
    const std::vector<Particle>& GetParticles() const { return particles; }
    const std::vector<Render::GPUParticle>& GetRecords() const { return records; }
    void SetEmissionQuantity(int quantity); ///< particles at a time
    int GetEmissionQuantity() const { return settings.quantity; }
    void SetEmissionFrequency(int milliseconds); ///< between two emissions; 0 emits in every update
    int GetEmissionFrequency() const { return settings.frequency; }
    int GetParticleDuration() const { return settings.duration; } ///< milliseconds
    void SetEmissionShape(ParticleEmissionShape shape) { settings.shape = shape; }
    ParticleEmissionShape GetEmissionShape() const { return settings.shape; }
    void SetEmissionArea(const Vec3& area) { settings.area = area; }
    void SetEmissionArea(float x, float y, float z) { SetEmissionArea(Vec3(x, y, z)); }
    Vec3 GetEmissionArea() const { return settings.area; }

    /// While there is one, particles start at vertices of the emitter's own mesh.
    void SetEmissionSource(const std::shared_ptr<Object>& source) { emissionsource = source; }

    void SetLooping(bool looping) { this->looping = looping; } ///< false emits each slot once
    bool GetLooping() const { return looping; }
    void Play();                      ///< after a pause; starts anew when not looping
    void Pause() { playing = false; } ///< those that are alive go on
    void Reset();

    // Particles

    void SetParticleViewMode(ParticleViewMode mode);
    ParticleViewMode GetParticleViewMode() const { return viewmode; }
    void SetParticleColor(const Vec4& start, const Vec4& end) { settings.color = { start, end }; }
    Vec4 GetParticleColor(int index) const; ///< 0 at the start, 1 at the end
    void SetParticleSize(float x, float y) { settings.size = Vec2(x, y); }
    Vec2 GetParticleSize() const { return settings.size; }
    void SetParticleRadius(float start, float end) { settings.radius = Vec2(start, end); }
    Vec2 GetParticleRadius() const { return settings.radius; }
    void SetParticleRotation(float speed) { settings.rotationspeed = speed; } ///< degrees per second
    void SetParticleVelocity(const Vec3& velocity, bool global = false);
    void SetParticleVelocity(float x, float y, float z, bool global = false);
    Vec3 GetParticleVelocity() const { return settings.velocity; }
    void SetParticleRandomVelocity(float x, float y, float z) { settings.spread = Vec3(x, y, z); } ///< keeps the speed
    void SetParticleAcceleration(const Vec3& acceleration) { settings.acceleration = acceleration; }
    void SetParticleAcceleration(float x, float y, float z) { SetParticleAcceleration(Vec3(x, y, z)); }
    Vec3 GetParticleAcceleration() const { return settings.acceleration; }
    void SetParticleTurbulence(float turbulence) { settings.turbulence = turbulence; }
    float GetParticleTurbulence() const { return settings.turbulence; }

    /// One step of so many seconds; the world makes one in each of its updates.
    void Update(float seconds);

    /// Sends the records of the last step, once. The world calls it when it renders, so that the steps of a world that
    /// nobody draws do not pile up.
    void SyncParticles();

    // Entity

    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    std::shared_ptr<Material> GetMaterial() const override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;
    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;

private:
    friend std::shared_ptr<ParticleEmitter> CreateParticleEmitter(const std::shared_ptr<World>&, int);

    /// What a copy takes over.
    struct Settings
    {
        int quantity = 1;
        int frequency = 0;
        int duration = 1000;
        ParticleEmissionShape shape = PARTICLESHAPE_ELLIPSOID;
        Vec3 area;
        Vec3 velocity = Vec3(0, 10, 0);
        bool globalvelocity = false;
        Vec3 spread;
        Vec3 acceleration;
        float turbulence = 20;
        float rotationspeed = 5;
        std::array<Vec4, 2> color = { Vec4(1, 1, 1, 1), Vec4(1, 1, 1, 0) };
        Vec2 radius = Vec2(0.5f, 0.5f);
        Vec2 size = Vec2(1, 1);
    };

    ParticleEmitter();
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world);
    std::shared_ptr<Render::RenderParticles> GetRenderParticles() const;
    void UpdateParticleDuration();
    void Emit(float seconds);
    void EmitParticle(size_t index, float seconds);
    Vec3 GetStartPosition() const;
    Vec3 GetStartVelocity() const;
    bool Simulate(float seconds);

    Settings settings;
    ParticleViewMode viewmode = PARTICLES_BILLBOARD;
    bool looping = true;
    bool playing = true;
    bool stepped = false; // since the records were last sent
    bool visible = false; // there are particles
    std::shared_ptr<Object> emissionsource;
    std::shared_ptr<Mesh> mesh; // a quad for each particle; holds the material
    std::vector<Particle> particles;
    Core::Weight update{ Core::Resource::CALLS };
    std::vector<Render::GPUParticle> records;
    size_t next = 0;                      // the slot that is emitted next
    size_t emitted = 0;                   // since the start, after which a one-shot goes through all slots once
    std::optional<uint64_t> lastemission; // world time; none: the next one is due at once
    std::optional<Aabb> cloud;            // round the particles, when there last were any
};

/// Empty for a count below 1 and, with an error line, above `MAX_PARTICLES`.
std::shared_ptr<ParticleEmitter> CreateParticleEmitter(const std::shared_ptr<World>& world, int count);

}
