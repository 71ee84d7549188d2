/*
 * Steps particle emitters by hand with Update and looks at the particles, at the records packed
 * for the renderer, and at a drawn picture. An emitter has a fixed number of slots that bursts
 * fill in turn, so how long a particle lives follows from slots, quantity and frequency. Most
 * tests call Update directly to control the time step; those that need the renderer go through
 * Frame or Shows.
 */
#include "Entities/Sprites/ParticleEmitter.h"
#include "PluginSDK/half.h"
#include "Rendering/Mirror.h"
#include "Tests/Kinds/Kinds.h"

#include <cstring>

using namespace Corvane;

namespace
{

constexpr float STEP = 1 / 60.0f;

// Each test starts with a fresh emitter of ten slots.
class Particles : public Stage
{
protected:
    // Members are initialised before this body runs, so the emitter already exists when the seed
    // is set. Only random numbers drawn after that repeat from run to run.
    Particles() { Seed(6); }

    int CountAlive() const
    {
        return static_cast<int>(std::ranges::count(emitter->GetParticles(), true, &Particle::active));
    }

    const std::shared_ptr<ParticleEmitter> emitter = CreateParticleEmitter(world, 10);
};

TEST_F(Particles, LiveUntilTheirSlotComesRound)
{
    emitter->SetParticleCount(100);
    EXPECT_EQ(emitter->GetParticleDuration(), 1667);
    emitter->SetEmissionQuantity(4);
    emitter->SetEmissionFrequency(50);
    // Duration is slots / quantity * frequency in milliseconds: 100 / 4 * 50 = 1250. The negative
    // quantity that follows leaves this as it was, while 1000 is cut to the number of slots.
    EXPECT_EQ(emitter->GetParticleDuration(), 1250);
    emitter->SetEmissionQuantity(-3);
    EXPECT_EQ(emitter->GetParticleDuration(), 1250);
    emitter->SetEmissionQuantity(1000);
    EXPECT_EQ(emitter->GetEmissionQuantity(), 100);

    emitter->SetParticleCount(ParticleEmitter::MAX_PARTICLES + 1);
    EXPECT_EQ(emitter->CountParticles(), 100);
    // Both calls are made only because the first returns null; had it succeeded, || would have
    // skipped the second.
    EXPECT_FALSE(CreateParticleEmitter(world, INT32_MAX) || CreateParticleEmitter(world, 0));
    EXPECT_EQ(log.GetErrors().size(), 2u);
    log.Clear();
}

TEST_F(Particles, AOneShotEmitsEachSlotOnce)
{
    emitter->SetEmissionQuantity(3);
    emitter->SetLooping(false);
    for (int burst = 0; burst < 2; burst++)
    {
        // Each Update brings one burst of three until the slots run out. The fourth has only one
        // slot left, and the fifth must not begin again at slot 0.
        for (const int emitted : { 3, 6, 9, 10, 10 })
        {
            emitter->Update(0.001f);
            EXPECT_EQ(CountAlive(), emitted);
        }
        for (int i = 0; i < 10; i++) emitter->Update(STEP);
        EXPECT_EQ(CountAlive(), 0);
        // A dead particle's record must have no size, now or in the previous step. Joining the two
        // with | lets one comparison check both.
        for (const auto& record : emitter->GetRecords()) EXPECT_EQ(record.size[0] | record.previoussize[1], 0);
        // Pause and Play rearm a finished one-shot, which the second pass of the outer loop proves
        // by counting again from 3.
        emitter->Pause();
        emitter->Play();
    }
}

TEST_F(Particles, AOneShotStartsAnewWhileItsLastParticlesLive)
{
    emitter->SetEmissionQuantity(3);
    emitter->SetLooping(false);
    for (int i = 0; i < 4; i++) emitter->Update(0.001f);
    emitter->Pause();
    // All ten slots are still alive at this point, so counting live particles would show nothing.
    // The new colour is given only to particles emitted after Play and so marks those of the
    // second run.
    emitter->SetParticleColor(Vec4(1, 0, 0, 1), Vec4(1, 0, 0, 1));
    emitter->Play();
    for (const int emitted : { 3, 6, 9, 10, 10 })
    {
        emitter->Update(0.001f);
        EXPECT_EQ(std::ranges::count(emitter->GetParticles(), Vec4(1, 0, 0, 1), &Particle::startcolor), emitted);
    }
}

TEST_F(Particles, AnExplosionGoesOffAtOnceAsDoItsCopies)
{
    emitter->SetEmissionQuantity(10);
    emitter->SetEmissionFrequency(60000); // which no world's time here has reached
    emitter->SetLooping(false);
    // The first burst may not wait for the interval of 60000 to pass.
    emitter->Update(STEP);
    EXPECT_EQ(CountAlive(), 10);

    // An instance has to start its own clock in the same way, or it would stay empty for that
    // whole interval.
    const auto copy = std::static_pointer_cast<ParticleEmitter>(emitter->Instantiate(world, false, false));
    copy->Update(STEP);
    EXPECT_TRUE(copy->GetParticles()[0].active);
}

TEST_F(Particles, RecordsHoldThisStepAndTheLast)
{
    // Turbulence would add chance to the motion, and the exact values below could not be foretold.
    emitter->SetParticleTurbulence(0);
    emitter->SetParticleSize(2, 4);
    emitter->SetParticleColor(Vec4(1, 0.5f, 0.25f, 1), Vec4(0, 0, 0, 0));
    emitter->SetParticleVelocity(1, 2, 3);
    for (int i = 0; i < 10; i++) emitter->Update(STEP);
    emitter->SetPosition(100, 0, 0);
    emitter->Update(STEP); // slot 0 starts anew, far from its last particle

    const Particle& particle = emitter->GetParticles()[0];
    float floats[16];
    uint16_t halves[32];
    // One record is 64 bytes, read twice: as floats for the two positions, as half floats for the
    // rest.
    std::memcpy(floats, emitter->GetRecords().data(), 64);
    std::memcpy(halves, emitter->GetRecords().data(), 64);
    EXPECT_EQ(Vec3(floats[0], floats[1], floats[2]), particle.position);
    // The previous position is reckoned back from the new one by one step of velocity. Taken from
    // the slot's former particle it would lie 100 away, and the new one would seem to streak
    // across the scene.
    EXPECT_TRUE(Near(Vec3(floats[4], floats[5], floats[6]), particle.position - Vec3(1, 2, 3) * STEP));
    const float fade = 1 - particle.age, turned = particle.rotation;
    // Byte offsets, each with the values expected from there on. Size, colour and the group of
    // velocity and rotation are held for this step and for the last. The colour fades from its
    // start to zero, so the previous one is the start colour itself. Rotation falls by 5 a second,
    // hence the higher value before.
    const std::pair<int, std::vector<float>> expected[] = {
        { 12, { 1, 2 } },
        { 28, { 1, 2 } },
        { 32, { fade, fade / 2, fade / 4, fade, 1, 0.5f, 0.25f, 1 } },
        { 48, { 1, 2, 3, turned, 1, 2, 3, turned + 5 * STEP } },
    };
    // Halves are two bytes, so the byte offset is divided by 2. The tolerance is a thousandth of
    // the value, as a half rounds by up to 1 / 2048 of it.
    for (const auto& [offset, values] : expected)
        for (size_t i = 0; i < values.size(); i++)
            EXPECT_NEAR(HalfToFloat(halves[offset / 2 + i]), values[i], values[i] / 1000) << offset + 2 * i;
}

TEST_F(Particles, SpinEvenlyForMinutes)
{
    // So long an interval keeps slot 0 from being used again during the 200 seconds.
    emitter->SetEmissionFrequency(1000000);
    emitter->SetParticleRotation(360);
    for (int i = 0; i < 200 * 60; i++) emitter->Update(STEP);
    const float turned = emitter->GetParticles()[0].rotation;
    ASSERT_LT(turned, -70000);
    // 200 seconds at 360 degrees make about -72000, beyond the 65504 a half float can hold. The
    // record must therefore drop whole turns, which the remainder allows for. Between 256 and 512
    // halves lie 0.25 apart, so rounding may cost 0.125.
    EXPECT_NEAR(std::remainder(HalfToFloat(emitter->GetRecords()[0].rotation) - turned, 360), 0, 0.2f);
}

TEST_F(Particles, StartInTheirShapeAtTheirSpeed)
{
    emitter->SetParticleCount(300);
    emitter->SetEmissionQuantity(300);
    emitter->SetEmissionArea(2, 4, 6);
    emitter->SetParticleRandomVelocity(5, 0, 0);
    emitter->SetRotation(90, 0, 0);
    emitter->SetScale(3);
    for (const auto shape : { PARTICLESHAPE_ELLIPSOID, PARTICLESHAPE_BOX })
    {
        emitter->SetEmissionShape(shape);
        // A step of no length emits all 300 without moving them, so the positions are those they
        // start from.
        emitter->Update(0);
        float farthest = 0, widest = 0;
        for (const Particle& particle : emitter->GetParticles())
        {
            // Back in the emitter's space and divided by half the area, the ellipsoid's surface
            // lies at length 1 and the box's corners at 1.73. The box must exceed 1 clearly,
            // though 300 random points need not reach a corner.
            farthest = std::max(farthest, (emitter->matrix.Inverse() * particle.position / Vec3(1, 2, 3)).Length());
            widest = std::max(widest, particle.velocity.x);
            // Speed stays 10 in spite of the scale of 3 and the random part. With 5 sideways on 10
            // forwards, shortened back to 10, forwards becomes 10 * 10 / 11.18 = 8.94 and sideways
            // 4.47. That gives the limits of 8.9 and 4.
            ASSERT_NEAR(particle.velocity.Length(), 10, 1e-3f);
            ASSERT_GT(particle.velocity.z, 8.9f);
        }
        EXPECT_NEAR(farthest, shape == PARTICLESHAPE_BOX ? 1.6f : 1, shape == PARTICLESHAPE_BOX ? 0.14f : 1e-3f);
        EXPECT_GT(widest, 4);
    }
}

TEST_F(Particles, BoundsHoldEveryQuadAlsoAfterAMove)
{
    emitter->SetParticleSize(1, 6);
    for (int i = 0; i < 8; i++) emitter->Update(STEP);
    // Particles already in flight stay where they are when the emitter moves. Its bounds must go
    // on holding them, or they would vanish from view.
    emitter->SetPosition(500, 0, 0);
    for (const Particle& particle : emitter->GetParticles())
    {
        // Uses the length of the diagonal for each axis, so that the box holds the quad whichever
        // way it is turned.
        const Vec3 corner(particle.size.Length() * particle.radius);
        const Aabb quad(particle.position - corner, particle.position + corner);
        EXPECT_TRUE(!particle.active || emitter->GetBounds(BOUNDS_RECURSIVE).ContainsAabb(quad));
    }
    for (const float value : { NAN, INFINITY })
    {
        emitter->SetParticleAcceleration(value, 0, 0);
        // Twelve frames, more than there are slots, let the bad acceleration work on the particles
        // before the bounds are read.
        for (int i = 0; i < 12; i++) Frame();
        EXPECT_TRUE(IsFinite(emitter->GetBounds().size));
    }
}

TEST_F(Particles, StepsThatNobodyDrawsDoNotPileUp)
{
    // One frame first, so that commands from setting up are not counted below.
    Frame();
    Core::ThreadManager& renderer = Render::Mirror::GetManager();
    const size_t before = renderer.CountCommands();
    for (int i = 0; i < 50; i++) emitter->Update(STEP);
    EXPECT_EQ(renderer.CountCommands(), before);
}

TEST_F(Particles, RiseFadeAndDie)
{
    // The fixture's own emitter would otherwise show up in the picture.
    emitter->Pause();
    // Particles reach the script as copies, so setting a radius there changes nothing. The copy of
    // the source becomes the global fountain, and the source itself is paused so that only the
    // copy is drawn.
    ASSERT_TRUE(Script(R"(
        local material = CreateMaterial()
        material:SetShaderFamily(LoadShaderFamily("Shaders/Unlit.fam"))
        material:SetTransparent(true)
        local source = CreateParticleEmitter(world, 60)
        source:SetMaterial(material)
        source:SetPosition(0, -2, 4)
        source:SetParticleVelocity(0, 5, 0)
        source:SetParticleRadius(0.1)
        source:SetParticleTurbulence(0)
        source:SetParticleColor(Vec4(1, 0, 0, 1), Vec4(1, 0, 0, 0))
        source.particles[1].radius = 9
        assert(source.particles[1].radius == 0 and source:GetParticleColor(1).w == 0)
        fountain = ParticleEmitter(source:Copy(world))
        source:Pause()
        assert(fountain.material == material and #fountain.particles == 60)
    )"));
    // At distance 4 a unit is 30 pixels, which puts the source at row 180. Row 172 is just above
    // it and still red. Row 45 is 4.5 units up, near the end of the 5 units a particle rises in
    // its second, so it has mostly faded.
    EXPECT_TRUE(
        Shows([](const Picture& picture)
              { return IsRed(picture.At(160, 172)) && IsLit(picture.At(160, 45)) && picture.At(160, 45).x < 0.8f; }));
    picture.Save("particles");
    ASSERT_TRUE(Script("fountain:Pause()"));
    const auto fountain = GetLuaGlobal<std::shared_ptr<ParticleEmitter>>("fountain");
    Frame();
    // Pausing takes the fountain out of the picture but does not kill its particles, so both are
    // checked.
    EXPECT_GT(std::ranges::count(fountain->GetParticles(), true, &Particle::active), 50);
    EXPECT_TRUE(Shows([](const Picture& picture) { return picture.Count(IsLit) == 0; }));
}

}
