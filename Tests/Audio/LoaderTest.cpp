/*
 * Feeds the sound loader with WAV files built in memory and with Ogg and MP3 files that the
 * command line encoders oggenc and lame make from them. The tests cover what must load and how it
 * sounds, what must be refused and with which message, what damaged files may do, and how loaded
 * sounds are shared and reloaded. Playback is judged through Listening, by pitch and loudness.
 */
#include "Loaders/Sounds/SoundReading.h"
#include "Tests/Audio/Listening.h"

#include <random>

namespace Corvane
{

using testing::ElementsAre;
using testing::IsEmpty;

class SoundFiles : public Listening
{
protected:
    /// The command reads in.wav and writes out.
    static std::string Encode(const std::string& command, const std::string& wav)
    {
        // The command finds its input by name in the test's folder, and a second call overwrites
        // both files, so the result is read back at once.
        Put("in.wav", wav);
        EXPECT_EQ(std::system(command.c_str()), 0);
        return Get("out");
    }

    static std::string ToOgg(const std::string& wav, int serial = 1)
    {
        return Encode("oggenc -Q -s " + std::to_string(serial) + " -o out in.wav", wav);
    }

    static std::string ToMp3(const std::string& wav, const std::string& options = "")
    {
        return Encode("lame --quiet " + options + " in.wav out", wav);
    }
};

TEST_F(SoundFiles, SoundLikeTheToneThatTheyHold)
{
    const std::string tone = MakeChunk("data", MakeTone(0.5f)), stereo = MakeToneWav(0.5f, 2);
    // Half a second at 22050 Hz in 8 bits is 11025 bytes, and the list has 3, so both chunks have
    // odd sizes and would need a padding byte.
    const std::string odd = MakeChunk("data", MakeTone(0.5f, 1, 8, 22050)), list = MakeChunk("LIST", "abc");
    // In the extensible format the real encoding stands in the first two bytes of the sub-format,
    // here 1, after eight bytes of other fields.
    const std::string pcmguid = std::string(8, 0) + ToBytes<uint16_t>(1) + std::string(14, 0);
    const struct
    {
        const char* name;
        std::string file;
        // Where a file changes its format on the way, the first part decides: the chained Ogg is
        // 0.3 s and 0.2 s of mono, and the stereo part behind them must not add to the 0.5 s.
        SoundFormat format;
    } cases[] = {
        { "mono", MakeWav(MakeFormat() + tone), SOUND_MONO16 },
        { "stereo", stereo, SOUND_STEREO16 },
        { "8 bits", MakeWav(MakeFormat(2, 8) + MakeChunk("data", MakeTone(0.5f, 2, 8))), SOUND_STEREO8 },
        { "padded", MakeWav(list + '\0' + MakeFormat(1, 8, 22050) + odd + '\0' + list), SOUND_MONO8 },
        { "not padded", MakeWav(list + odd + MakeFormat(1, 8, 22050) + "abc"), SOUND_MONO8 },
        { "extensible", MakeWav(MakeFormat(1, 16, RATE, 0xFFFE, pcmguid) + tone), SOUND_MONO16 },
        { "streamed", MakeWav(MakeFormat() + "data" + ToBytes(-1) + MakeTone(0.5f) + "x"), SOUND_MONO16 },
        { "streamed without sizes", MakeWav(MakeFormat() + MakeChunk("data", "")) + MakeTone(0.5f), SOUND_MONO16 },
        { "Ogg", ToOgg(stereo), SOUND_STEREO16 },
        { "chained Ogg", ToOgg(MakeToneWav(0.3f)) + ToOgg(MakeToneWav(0.2f), 2) + ToOgg(stereo, 3), SOUND_MONO16 },
        { "MP3", ToMp3(stereo), SOUND_STEREO16 },
        { "tagged MP3", ToMp3(MakeToneWav(0.5f, 1, 22050), "-V2 --add-id3v2 --tt Title"), SOUND_MONO16 },
        { "free-format MP3", ToMp3(stereo, "--freeformat -b 205"), SOUND_STEREO16 },
        { "MP3 that changes", ToMp3(stereo) + ToMp3(MakeToneWav(0.5f, 1, 22050)), SOUND_STEREO16 },
    };
    for (const auto& [name, file, format] : cases)
    {
        SCOPED_TRACE(name);
        const auto sound = Load(file);
        ASSERT_TRUE(sound);
        EXPECT_EQ(sound->format, format);
        EXPECT_NEAR(sound->Length(), 0.5f, 0.001f);
        const auto speaker = CreateSpeaker(sound);
        speaker->Play();
        const Heard heard = Hear(0.4f);
        EXPECT_NEAR(heard.hertz, 441, 5);
        // A sine with a peak of 0.5 has a root mean square of 0.5 / 1.414, or 0.35. A mono sound
        // is shared between the ears and is lower in each.
        EXPECT_NEAR(heard.left, sound->channels == 2 ? 0.35f : 0.22f, 0.04f);
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

TEST_F(SoundFiles, WhatIsRefusedSaysWhyAndDoesNotComeBackAsNoise)
{
    // The data chunk carries a playable MP3, so a refused WAV must stay refused although frames
    // that could be decoded lie further on.
    const std::string mp3 = ToMp3(MakeToneWav(0.5f)), data = MakeChunk("data", mp3);
    std::string noise(1 << 20, 0), pattern, holed = ToOgg(MakeToneWav(20));
    std::ranges::generate(noise, std::mt19937(1));
    for (int i = 0; i < 4096; i++) pattern += "\xFF\xFB\4\4"; // such a header needs frames of some size behind it
    // One flipped bit breaks the checksum of an Ogg page, which leaves a hole in the stream.
    holed[holed.size() / 2] ^= 1;
    // A null reason means that only the general line with the file name is logged, without a line
    // before it.
    const std::pair<std::string, const char*> cases[] = {
        { MakeWav(MakeFormat(1, 24) + data), "Unsupported bit rate 24." },
        { MakeWav(MakeFormat(6) + data), "Unsupported number of channels 6." },
        { MakeWav(MakeFormat(1, 8, 8000, 6) + data), "Unsupported audio format 6." },
        { MakeWav(MakeFormat()), "No data chunk found." },
        { MakeWav(data), "No format chunk found." },
        { MakeWav(MakeChunk("fmt ", "ab") + data), "The format chunk is too short." },
        { holed, "Vorbis decoding error" },
        { ToOgg(MakeToneWav(0.5f, 6)), "Unsupported number of channels 6." },
        { MakeWav(MakeFormat(1, 16, 0) + data), nullptr },
        { "OggS" + mp3, nullptr },
        { noise, nullptr },
        { pattern, nullptr },
        { "", nullptr },
    };
    for (const auto& [file, reason] : cases)
    {
        log.Clear();
        Put("bad.wav", file);
        EXPECT_FALSE(LoadSound(u"bad.wav", LOAD_QUIET));
        std::vector<std::string> lines = { "Error: Failed to load sound \"bad.wav\"" };
        if (reason) lines.insert(lines.begin(), std::string("Error: ") + reason);
        EXPECT_EQ(log.GetLines(), lines);
    }
}

TEST_F(SoundFiles, AFewBytesBecomeNoHoursOfSound)
{
    Core::DecodedSamples samples(300'000);
    const auto decode = [&]
    {
        // Each pass declares the whole free room as filled, so the total keeps growing; it must
        // end in an exception before the passes run out.
        for (int i = 0; i < 30'000; ++i) samples.Grow(samples.GetRoom().size());
    };
    EXPECT_THROW(decode(), std::length_error);
}

TEST_F(SoundFiles, ACutFilePlaysWhatItHasAndAChangedOneDoesNoHarm)
{
    // The files are short and of a low rate because each is loaded about twice per byte.
    const std::string wav = MakeToneWav(0.6f, 1, 8000);
    for (const std::string& file : { MakeToneWav(0.01f, 2, 8000), ToOgg(wav), ToMp3(wav, "-b 8") })
    {
        float longest = 0;
        for (size_t i = 0; i <= file.size(); i++)
        {
            const auto cut = Load(file.substr(0, i));
            if (cut) longest = std::max(longest, cut->Length());
            // Since the maximum was just updated, this fails as soon as a longer piece of the file
            // gives a shorter sound than a smaller piece did.
            ASSERT_TRUE(!cut || cut->Length() == longest) << i;
            std::string changed = file;
            // Inverts one byte after another; the last pass wraps round to the first. The result
            // does not matter, only that loading returns.
            changed[i % file.size()] ^= 0xFF;
            Load(changed);
        }
        EXPECT_EQ(longest, Load(file)->Length());
    }
    const std::string ogg = ToOgg(MakeToneWav(20));
    EXPECT_GT(Load(ogg.substr(0, ogg.size() * 3 / 4))->Length(), 5);
    EXPECT_EQ(log.Count("Error: Read"), 0);
}

TEST_F(SoundFiles, AreSharedCopiedAndReloadedUnderTheirSpeakers)
{
    Put("Tone.wav", MakeToneWav(1));
    auto sound = LoadSound(u"Tone.wav");
    // The same file under another spelling of its name gives the same object, while an unmanaged
    // load makes one of its own.
    EXPECT_EQ(LoadSound(u"tone.WAV"), sound);
    EXPECT_NE(LoadSound(u"Tone.wav", LOAD_UNMANAGED | LOAD_QUIET), sound);
    const auto copy = std::static_pointer_cast<Sound>(sound->Copy());
    const auto speaker = CreateSpeaker(sound);
    speaker->Play();

    const uint32_t old = sound->GetBuffer();
    // Four bytes are no sound, so the reload fails and must leave the old buffer in use.
    Put("Tone.wav", "RIFF");
    EXPECT_TRUE(!sound->Reload() && sound->GetBuffer() == old && sound->Length() > 0);
    float heard = 441;
    // A reload does not touch what is already playing. In the first pass the speaker still gives
    // 441 Hz and turns to 882 only after it is stopped and started; in the second it goes from 882
    // to 1764 in the same way, by Resume.
    for (const auto& [start, hertz] : { std::pair(&Speaker::Play, 882.0f), std::pair(&Speaker::Resume, 1764.0f) })
    {
        Put("Tone.wav", MakeWav(MakeFormat() + MakeChunk("data", MakeTone(1, 1, 16, RATE, hertz))));
        ASSERT_TRUE(sound->Reload());
        EXPECT_NEAR(Hear().hertz, heard, 11);
        speaker->Stop();
        (*speaker.*start)();
        heard = hertz;
        EXPECT_NEAR(Hear().hertz, heard, 11);
    }
    // The copy was made before the reloads and still holds the first tone.
    speaker->SetSound(copy);
    speaker->Play();
    EXPECT_NEAR(Hear().hertz, 441, 11);

    // The speaker and the copy must both let go before the first buffer can be gone.
    speaker->SetSound(nullptr);
    copy->Clear();
    EXPECT_FALSE(alIsBuffer(old));
    log.Clear();
    sound.reset();
    EXPECT_THAT(log.GetLines(), ElementsAre("Deleting sound \"Tone.wav\""));
}

}
