/*
 * Plays speakers and sounding entities into the memory device and checks by ear what their
 * settings do. The tests go from place, volume, pitch and cone over states, copies, reverbs and
 * HRTF to lifetime, limits, scripts and a machine without a sound device. Since time passes only
 * in Hear, a sound ends only after enough of it has been asked for, and it is freed by a later
 * world update.
 */
#include "Audio/Reverb.h"
#include "Core/GameEngine.h"
#include "Entities/Pivot.h"
#include "Models/Primitives.h"
#include "Tests/Audio/Listening.h"
#include "World/World.h"

namespace Corvane
{

class Speakers : public Listening
{
protected:
    // The members are ready by now: the base class has opened the device, and the tone is declared
    // before the speaker that takes it.
    Speakers() { speaker->SetLooping(true); }

    const std::shared_ptr<Sound> tone = Load(MakeToneWav(0.5f));
    std::shared_ptr<Speaker> speaker = CreateSpeaker(tone);
    const std::shared_ptr<World> world = CreateWorld();
};

TEST_F(Speakers, RightIsRightUntilTheListenerTurnsRound)
{
    const auto ear = CreatePivot(world), bird = CreatePivot(world);
    ear->SetPosition(10, 0, 10);
    // The scale of the listener must not disturb which side a sound comes from.
    ear->SetScale(3);
    ear->Listen();
    bird->SetPosition(12, 0, 10);
    // The tone is a stereo one, which must be placed in space like a mono one.
    ASSERT_TRUE(bird->EmitSound(Load(MakeToneWav(0.5f, 2)), 20, 1, 1, true));
    Heard heard = Hear();
    EXPECT_GT(heard.right, 3 * heard.left);

    bird->SetPosition(8, 0, 10);
    world->Update();
    heard = Hear();
    EXPECT_GT(heard.left, 3 * heard.right);

    // The bird stays where it is; only the listener's half turn brings it back to the right ear.
    ear->Turn(0, 180, 0);
    world->Update();
    heard = Hear();
    EXPECT_GT(heard.right, 3 * heard.left);
}

TEST_F(Speakers, EachSettingIsHeard)
{
    speaker->SetRange(10);
    // Almost at the listener, so that distance takes next to nothing from the loudness that the
    // steps are compared with.
    speaker->SetPosition(Vec3(0, 0, 0.001f));
    speaker->Play();
    const float full = Hear().GetLoudness();
    // The steps build on each other. At 5 of a range of 10 half the loudness is left, and half the
    // volume makes that 0.25. The negative volume and the NaNs must change nothing. Moving away at
    // a quarter of the speed of sound lowers the pitch by 1 / 1.25, to 0.8. The cone is heard when
    // it points back at the listener and not when it points away, and with a range of 4 the
    // speaker at 5 is silent.
    const struct
    {
        std::function<void(Speaker&)> change;
        float loudness, hertz = 441;
    } steps[] = {
        { [](Speaker& s) { s.SetPosition(Vec3(0, 0, 5)); }, 0.5f },
        { [](Speaker& s) { s.SetVolume(0.5f); }, 0.25f },
        { [](Speaker& s) { s.SetVolume(-1), s.SetPitch(NAN), s.SetPosition(Vec3(NAN)); }, 0.25f },
        { [](Speaker& s) { s.SetVolume(1), s.SetPitch(2); }, 0.5f, 882 },
        { [](Speaker& s) { s.SetPitch(1), s.SetVelocity(Vec3(0, 0, 343.3f / 4)); }, 0.5f, 441 * 0.8f },
        { [](Speaker& s) { s.SetVelocity(Vec3()), s.SetCone(45, 90), s.SetDirection(Vec3(0, 0, -1)); }, 0.5f },
        { [](Speaker& s) { s.SetDirection(Vec3(0, 0, 1)); }, 0 },
        { [](Speaker& s) { s.SetDirection(Vec3()), s.SetRange(4); }, 0 },
    };
    for (const auto& step : steps)
    {
        SCOPED_TRACE(&step - steps);
        step.change(*speaker);
        const Heard heard = Hear(0.2f);
        EXPECT_NEAR(heard.GetLoudness() / full, step.loudness, 0.03f);
        // Silence has no pitch to compare.
        EXPECT_TRUE(step.loudness == 0 || std::abs(heard.hertz - step.hertz) < 8) << heard.hertz;
    }
    // A range of 0 switches the fading with distance off.
    speaker->SetRange(0);
    EXPECT_GE(Hear().GetLoudness(), full);
}

TEST_F(Speakers, GoThroughTheirStates)
{
    speaker->SetLooping(false);
    // Longer than the tone of 0.5 s, so a speaker that plays without looping comes to its end,
    // while a paused one must stay paused.
    const auto wait = [](Speaker&) { Hear(0.6f); };
    // Each step starts from the state that the last one left. Pause on a speaker that has not
    // played yet leaves it stopped, and setting the sound that it already has does not interrupt
    // it.
    const std::pair<std::function<void(Speaker&)>, SpeakerState> steps[] = {
        { &Speaker::Pause, SPEAKER_STOPPED },
        { &Speaker::Play, SPEAKER_PLAYING },
        { [&](Speaker& s) { s.SetSound(tone); }, SPEAKER_PLAYING },
        { &Speaker::Pause, SPEAKER_PAUSED },
        { wait, SPEAKER_PAUSED },
        { &Speaker::Resume, SPEAKER_PLAYING },
        { wait, SPEAKER_STOPPED },
        { &Speaker::Pause, SPEAKER_PAUSED },
        { &Speaker::Stop, SPEAKER_STOPPED },
        { [](Speaker& s) { s.SetLooping(true), s.Play(), Hear(0.6f); }, SPEAKER_PLAYING },
        { [](Speaker& s) { s.SetSound(nullptr), s.Play(); }, SPEAKER_STOPPED },
    };
    for (const auto& step : steps)
    {
        step.first(*speaker);
        EXPECT_EQ(speaker->GetState(), step.second) << &step - steps;
        // The state must agree with what is heard: only a playing speaker makes a sound.
        EXPECT_EQ(Hear(0.01f).GetLoudness() > SILENCE, step.second == SPEAKER_PLAYING) << &step - steps;
    }
}

TEST_F(Speakers, ACopyGoesOnFromTheSavedTime)
{
    speaker->SetRange(10);
    speaker->SetPosition(Vec3(-5, 0, 0));
    speaker->Play();
    const Heard first = Hear(0.2f);
    // Silences the original, so that what is heard later comes from the copy alone.
    speaker->Pause();
    const auto copy = speaker->Copy();
    EXPECT_EQ(copy->GetState(), SPEAKER_STOPPED);
    copy->Play();
    EXPECT_NEAR(copy->GetTime(), speaker->GetTime(), 0.001f);
    // 0.6 s is more than the whole tone, so an equal loudness shows that looping, range and
    // position were copied too.
    EXPECT_NEAR(Hear(0.6f).left, first.left, 0.005f);
}

TEST_F(Speakers, EveryReverbHasATailAndTheSlotsSufficeInTurn)
{
    const auto click = Load(MakeToneWav(0.03f));
    speaker->SetSound(click);
    speaker->SetLooping(false);
    const auto tail = [&]
    {
        speaker->Play();
        // With the 1024 frames that Hear drops first, this passes about 0.043 s, more than the
        // click of 0.03 s. What is measured next can only be the tail.
        Hear(0.02f);
        return Hear(0.1f).GetLoudness();
    };
    EXPECT_LT(tail(), SILENCE);
    for (int filter = 1; filter <= 70; filter++)
    {
        ASSERT_TRUE(speaker->SetFilter(static_cast<AudioFilter>(filter))) << filter;
        EXPECT_GT(tail(), SILENCE / 10) << filter;
        speaker->SetFilter(AUDIOFILTER_NONE);
        // Frees by hand for the first two filters only. The other 68 are more than the 64 that can
        // be in use at once, so slots without a user must be taken over on their own.
        if (filter < 3) Audio::Reverb::FreeUnused();
    }
    EXPECT_TRUE(SetHrtf(true) && SetHrtf(false)); // the device can still be reset
    EXPECT_FALSE(speaker->SetFilter(static_cast<AudioFilter>(71)));
    EXPECT_THAT(log.GetErrors(), testing::ElementsAre("Error: Unknown audio filter"));

    std::vector<std::shared_ptr<Speaker>> choir;
    // Each speaker holds a different filter, and the 65th finds no slot.
    for (int filter = 1; filter <= 65; filter++)
        EXPECT_EQ(choir.emplace_back(CreateSpeaker())->SetFilter(static_cast<AudioFilter>(filter)), filter <= 64);
    // This filter is number 9, which the choir already uses, so it can be shared although the
    // slots are full.
    EXPECT_TRUE(speaker->SetFilter(AUDIOFILTER_REVERB_CAVE));
}

TEST_F(Speakers, BeyondItsRangeThereIsNoReverbEither)
{
    speaker->SetRange(10);
    ASSERT_TRUE(speaker->SetFilter(AUDIOFILTER_REVERB_CAVE));
    speaker->Play();
    EXPECT_GT(Hear().GetLoudness(), SILENCE);
    speaker->SetPosition(Vec3(0, 0, 10));
    // The reverb of what was heard before the move has to fade first; after that neither the tone
    // nor new reverb may come through.
    Hear(8); // the tail
    EXPECT_LT(Hear().GetLoudness(), SILENCE);
}

TEST_F(Speakers, WhoHasJustArrivedHearsWhatSoundsThere)
{
    const auto ear = CreatePivot(world), bell = CreatePivot(world);
    ear->Listen();
    // No world update follows the move, yet the sound must be placed by the new position: seen
    // from the origin, the bell would be far beyond its range of 10.
    ear->SetPosition(100, 0, 0);
    bell->SetPosition(102, 0, 0);
    ASSERT_TRUE(bell->EmitSound(tone, 10));
    const Heard heard = Hear();
    // The added threshold keeps two silent ears from passing.
    EXPECT_GT(heard.right, 2 * heard.left + SILENCE);
}

TEST_F(Speakers, OnlyWhatMovesSoundsLower)
{
    // Three ways to end the motion, after each of which the pitch must be back at 441 Hz.
    const std::function<void(Entity&)> stops[] = {
        [](Entity& siren) { siren.SetVelocity(Vec3()); },
        [](Entity& siren) { siren.SetMass(0); },
        [](Entity& siren) { siren.SetPhysicsMode(PHYSICS_DISABLED); },
    };
    for (const auto& stop : stops)
    {
        const auto siren = CreateBox(world);
        const auto run = [&]
        {
            for (int i = 0; i < 3; i++) world->Update(60, 0, 1, 1);
        };
        siren->SetMass(1);
        // Moving away at 60 m/s gives 441 * 343.3 / 403.3, about 375 Hz, which is below the 400
        // checked here.
        siren->SetVelocity(0, 0, 60);
        siren->EmitSound(tone, 1000, 1, 1, true);
        run();
        EXPECT_LT(Hear(0.2f).hertz, 400) << &stop - stops;
        stop(*siren);
        run();
        EXPECT_NEAR(Hear(0.2f).hertz, 441, 8) << &stop - stops;
    }
}

// Uses the plain fixture, because Speakers would hold a sound and a speaker of the device that is
// closed here. The choice of listener is made without a device and must take effect once one is
// opened.
TEST_F(Listening, AListenerMayBeChosenBeforeTheFirstSoundOpensTheDevice)
{
    CloseSoundDevice();
    const auto world = CreateWorld();
    const auto ear = CreatePivot(world), bell = CreatePivot(world);
    ear->SetPosition(100, 0, 0);
    bell->SetPosition(98, 0, 0);
    ear->Listen();

    OpenDevice();
    ASSERT_TRUE(bell->EmitSound(Load(MakeToneWav(0.3f)), 10));
    const Heard heard = Hear();
    EXPECT_GT(heard.left, 2 * heard.right + SILENCE);
}

TEST_F(Speakers, WhatNobodyHoldsPlaysToItsEndAndIsFreed)
{
    const auto bell = CreatePivot(world);
    std::weak_ptr<Sound> sound;
    // Weak pointers, so that the test itself does not keep these alive.
    std::weak_ptr<Speaker> emitted = bell->EmitSound(tone);
    {
        const auto loaded = Load(MakeToneWav(0.3f));
        sound = loaded;
        // While the sound's own speaker plays, a second call returns that speaker and makes no new
        // one.
        EXPECT_EQ(loaded->Play(), loaded->Play());
    }
    const auto held = bell->EmitSound(tone);
    // Three speakers are playing, but the bell counts once for its two.
    EXPECT_EQ(GameEngine::Get()->soundspeakers.Size() + GameEngine::Get()->soundentities.Lock().size(), 2);
    // An update in the middle of the sounds must not free them.
    world->Update();
    EXPECT_FALSE(sound.expired() || emitted.expired());
    // Longer than both the 0.5 s and the 0.3 s tone, so the next update may free what has ended.
    // The speaker that the test holds stays with the bell.
    Hear(0.6f);
    world->Update();
    EXPECT_TRUE(sound.expired() && emitted.expired());
    EXPECT_THAT(bell->speakers, testing::ElementsAre(held));

    bell->SetPosition(20, 0, 0);
    // At 20 with a range of 10 a single sound could not be heard and is not started. A looping one
    // is, since the listener may come closer before it ends.
    EXPECT_FALSE(bell->EmitSound(tone, 10));
    EXPECT_TRUE(bell->EmitSound(tone, 10, 1, 1, true));
}

TEST_F(Speakers, OneBeyondTheLimitStaysStoppedAndKeepsNothing)
{
    std::vector<std::shared_ptr<Speaker>> all;
    while (all.emplace_back(CreateSpeaker())->GetSource()) continue;
    EXPECT_GE(all.size(), 1024);
    const auto late = tone->Play();
    EXPECT_EQ(late->GetState(), SPEAKER_STOPPED);
    EXPECT_FALSE(late->SetFilter(AUDIOFILTER_REVERB_CAVE));
    // Nothing but this pointer may hold the speaker; in a list of playing speakers it would wait
    // for an end that does not come.
    EXPECT_EQ(late.use_count(), 1);
}

TEST_F(Speakers, HrtfChangesTheMixAndCanBeTakenBack)
{
    speaker->SetRange(100);
    speaker->SetPosition(Vec3(1, 0, 0));
    speaker->Play();
    const Heard plain = Hear();
    // Switched while the speaker plays, which has to go on in the new mix.
    ASSERT_TRUE(SetHrtf(true));
    EXPECT_GT(Hear().left, plain.left + 0.02f); // low tones bend around a head
    ASSERT_TRUE(SetHrtf(false));
    EXPECT_NEAR(Hear().left, plain.left, 0.005f);
}

TEST_F(Speakers, ScriptsLoadPlayAndEmit)
{
    Put("Tone.wav", MakeToneWav(0.5f));
    SetLuaGlobal("world", world);
    // The script loads the sound once from a stream and once by its path. An entity lists its
    // newest speaker first, and an emitted sound has a range of 50 unless one is given. Both
    // speakers stand to the left.
    ASSERT_TRUE(RunLua(R"(
        local sound = LoadSound(ReadFile("Tone.wav"))
        assert(sound:Copy():Length() == 0.5 and sound.debug.bitrate == 16)
        assert(CreateSpeaker(world).debug.sound == nil and CreateSpeaker():GetSpatialization() == -1)
        pivot = CreatePivot(world)
        pivot:SetPosition(-3, 0, 0)
        local first, second = pivot:EmitSound(sound), pivot:EmitSound(LoadSound("Tone.wav"), 20, 0.5)
        assert(pivot.speakers[1] == second and pivot.speakers[2] == first and first:GetRange().y == 50)
        assert(second:SetFilter(AUDIOFILTER_REVERB_WOODEN_ALCOVE) and second:GetState() == SPEAKER_PLAYING)
        assert(AUDIOFILTER_REVERB_CAVE == 9 and AUDIOFILTER_REVERB_WOODEN_ALCOVE == 70))"));
    const Heard heard = Hear();
    EXPECT_GT(heard.left, 2 * heard.right);
}

TEST(NoSoundCardDeathTest, EverythingElseGoesOn)
{
    // In this style the child starts the program anew, so the variable below is set before a
    // device could have been opened.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = []
    {
        setenv("ALSOFT_DRIVERS", "wave", 1); // which has no file to write
        PrintLog log;
        const auto world = CreateWorld();
        const auto pivot = CreatePivot(world);
        pivot->Listen();
        world->Update();
        // Listening, updating and switching HRTF off must neither need a device nor try to open
        // one.
        const bool untouched = SetHrtf(false) && log.GetLines().empty();
        const bool refused = !LoadSound(u"any.wav") && !CreateSpeaker() && !pivot->EmitSound(nullptr) && !SetHrtf(true);
        world->Update();
        // Each of the four refused calls tries the device again and logs one error. The chain
        // above stops at the first call that succeeds, which would also make the count wrong.
        EndProcess(untouched && refused && log.Count("Error: Failed to initialize sound device.") == 4 ? 0 : 1);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}
