/*
 * Makes the particle emitter and its particles usable from Lua. BindClass is the way in: it builds
 * one class object and passes it by reference to two helpers, which hang the emitter's methods on
 * it, then binds the particle type and adds global functions and constants. Small lambdas stand
 * where a script may pass fewer values than the C++ method takes. ListHoldings stands apart from
 * the binding and reports objects that an emitter holds.
 */
#include "Entities/Sprites/ParticleEmitter.h"

#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

using Emitter = ParticleEmitter;
using EmitterClass = LuaClass<Emitter, Entity, Object>;

// SetEmissionArea exists twice in C++, so its bare address would be ambiguous. LuaAs names the
// parameter types and thereby picks the overload.
static void BindEmission(EmitterClass& emitter)
{
    emitter.Method("SetParticleCount", &Emitter::SetParticleCount)
        .Method("CountParticles", &Emitter::CountParticles)
        .Method("SetEmissionQuantity", &Emitter::SetEmissionQuantity)
        .Method("GetEmissionQuantity", &Emitter::GetEmissionQuantity)
        .Method("SetEmissionFrequency", &Emitter::SetEmissionFrequency)
        .Method("GetEmissionFrequency", &Emitter::GetEmissionFrequency)
        .Method("SetEmissionShape", &Emitter::SetEmissionShape)
        .Method("GetEmissionShape", &Emitter::GetEmissionShape)
        .Overload("SetEmissionArea", LuaAs<const Vec3&>(&Emitter::SetEmissionArea),
                  LuaAs<float, float, float>(&Emitter::SetEmissionArea))
        .Method("GetEmissionArea", &Emitter::GetEmissionArea)
        .Method("SetLooping", &Emitter::SetLooping)
        .Method("Play", &Emitter::Play)
        .Method("Pause", &Emitter::Pause);
}

// The short forms fill a pair from one argument: SetParticleRadius(0.5) starts and ends at 0.5,
// and SetParticleSize(2) gives 2 by 2. Default arguments are lost when the address of a method is
// taken, so LuaDefaults states the false of SetParticleVelocity again and has to agree with the
// header.
static void BindParticleSettings(EmitterClass& emitter)
{
    emitter.Property("material", &Emitter::GetMaterial)
        .Method("SetMaterial", [](Emitter& emitter, LuaCast<Material> material) { emitter.SetMaterial(material); })
        .Method("GetMaterial", &Emitter::GetMaterial)
        .Method("SetParticleViewMode", &Emitter::SetParticleViewMode)
        .Method("GetParticleViewMode", &Emitter::GetParticleViewMode)
        .Overload("SetParticleColor", &Emitter::SetParticleColor,
                  [](Emitter& emitter, const Vec4& color) { emitter.SetParticleColor(color, color); })
        .Overload("GetParticleColor", &Emitter::GetParticleColor)
        .Overload("SetParticleRadius", &Emitter::SetParticleRadius,
                  [](Emitter& emitter, float radius) { emitter.SetParticleRadius(radius, radius); })
        .Method("GetParticleRadius", &Emitter::GetParticleRadius)
        .Overload("SetParticleSize", &Emitter::SetParticleSize,
                  [](Emitter& emitter, float size) { emitter.SetParticleSize(size, size); })
        .Method("GetParticleSize", &Emitter::GetParticleSize)
        .Method("SetParticleRotation", &Emitter::SetParticleRotation)
        .Overload("SetParticleVelocity",
                  LuaDefaults(LuaAs<float, float, float, bool>(&Emitter::SetParticleVelocity), false),
                  LuaDefaults(LuaAs<const Vec3&, bool>(&Emitter::SetParticleVelocity), false))
        .Method("GetParticleVelocity", &Emitter::GetParticleVelocity)
        .Method("SetParticleRandomVelocity", &Emitter::SetParticleRandomVelocity)
        .Overload("SetParticleAcceleration", LuaAs<const Vec3&>(&Emitter::SetParticleAcceleration),
                  LuaAs<float, float, float>(&Emitter::SetParticleAcceleration))
        .Method("GetParticleAcceleration", &Emitter::GetParticleAcceleration)
        .Method("SetParticleTurbulence", &Emitter::SetParticleTurbulence)
        .Method("GetParticleTurbulence", &Emitter::GetParticleTurbulence);
}

// The age is not among the fields, but a script can work it out as life / duration * 1000, for
// life counts seconds and duration milliseconds: 0.5 and 2000 give 0.25.
static void BindParticle(lua_State* L)
{
    LuaClass<Particle>(L, "ParticleClass")
        .Field("size", &Particle::size)
        .Field("active", &Particle::active)
        .Field("life", &Particle::life)
        .Field("duration", &Particle::duration)
        .Field("position", &Particle::position)
        .Field("velocity", &Particle::velocity)
        .Field("acceleration", &Particle::acceleration)
        .Field("startcolor", &Particle::startcolor)
        .Field("endcolor", &Particle::endcolor)
        .Field("color", &Particle::color)
        .Field("radius", &Particle::radius)
        .Field("rotation", &Particle::rotation)
        .Field("turbulence", &Particle::turbulence)
        .Field("rotationspeed", &Particle::rotationspeed)
        .Field("startradius", &Particle::startradius)
        .Field("endradius", &Particle::endradius);
}

void ParticleEmitter::ListHoldings(Holdings& holdings) const
{
    Entity::ListHoldings(holdings);
    // The material is not added here, since the mesh holds it.
    holdings.Add(emissionsource, mesh);
}

void ParticleEmitter::BindClass(lua_State* L)
{
    EmitterClass emitter(L, "ParticleEmitterClass");
    // The vector is private. Its address can be taken here because BindClass is a member, which
    // the free helpers above are not.
    emitter.ReadField("particles", &Emitter::particles);
    BindEmission(emitter);
    BindParticleSettings(emitter);
    BindParticle(L);
    // The count goes on as it is, so 0 or anything above 4194304, which is 1 << 22, yields an
    // empty pointer.
    LuaGlobalOverload(L, "CreateParticleEmitter",
                      [](LuaCast<World> world, int count) { return CreateParticleEmitter(world, count); });
    // A cast under the name of the class: an entity of another kind gives an empty pointer.
    LuaGlobal(L, "ParticleEmitter",
              [](const std::shared_ptr<Entity>& entity) { return std::dynamic_pointer_cast<Emitter>(entity); });
    LuaConstants(L, { { "PARTICLES_BILLBOARD", PARTICLES_BILLBOARD },
                      { "PARTICLES_VELOCITY", PARTICLES_VELOCITY },
                      { "PARTICLESHAPE_ELLIPSOID", PARTICLESHAPE_ELLIPSOID },
                      { "PARTICLESHAPE_BOX", PARTICLESHAPE_BOX } });
}

}
