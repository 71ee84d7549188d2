/*
 * Measures how fast sounds load and how long the audio update takes, beside bare calls of the
 * decoders and OpenAL. Each benchmark goes through GetFiles first, which opens the device and
 * writes the sound files once for the whole run. Loading and SoundingEntities leave the timing to
 * Compare, while UpdateAfterManyPlays sets the update against itself after few and after many
 * plays. The limits are only reported beside the ratios; nothing here fails when one is exceeded.
 */
#include "Audio/OpenAL.h"
#include "Audio/Sound.h"
#include "Audio/SoundDevice.h"
#include "Audio/Speaker.h"
#include "Benchmarks/Compare.h"
#include "Entities/Pivot.h"
#include "Tests/Audio/Recordings.h"
#include "World/World.h"

#include <malloc.h>
#include <mpg123.h>
#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

#include <filesystem>
#include <fstream>

using namespace Corvane;

namespace
{

constexpr int FLAGS = LOAD_UNMANAGED | LOAD_QUIET, RATE = 44100;
// 180 seconds of 44,100 frames, each two channels of 16 bits: 31,752,000 bytes.
constexpr size_t SONG_BYTES = 180 * RATE * 4;

/// Three minutes of stereo, 30 MB as a WAV file, and a device that is never asked for its mix.
struct Files
{
    Files()
    {
        InitSoundDevice(
            alcLoopbackOpenDeviceSOFT(nullptr),
            { ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT, ALC_FREQUENCY, RATE });
        // The temporary stream closes at the end of the statement, so the file is complete before
        // oggenc and lame read it.
        std::ofstream(song + "wav") << MakeToneWav(180, 2);
        std::ofstream(click) << MakeToneWav(0.01f);
        const std::string command = "oggenc -Q " + song + "wav && lame --quiet " + song + "wav " + song + "mp3";
        if (std::system(command.c_str()) != 0) std::abort();
    }

    // The name ends in a dot, so that an extension can be appended directly. It must stay declared
    // before click, which is built from it.
    const std::string song = std::filesystem::temp_directory_path() / "corvane-song.", click = song + "click";
};

const Files& GetFiles()
{
    static const Files files;
    return files;
}

// Reads the header as if it were samples, as only the cost of the reading counts.
size_t ReadWav(const std::string& path, char* samples)
{
    FILE* file = std::fopen(path.c_str(), "rb");
    const size_t size = std::fread(samples, 1, SONG_BYTES, file);
    std::fclose(file);
    return size;
}

// Each call may write up to 16384 bytes past those already read, hence the spare room that Loading
// adds to the buffer. A return of 0 marks the end of the file.
size_t ReadOgg(const std::string& path, char* samples)
{
    OggVorbis_File file;
    ov_fopen(path.c_str(), &file);
    size_t size = 0;
    while (const long more = ov_read(&file, samples + size, 16384, false, 2, true, nullptr)) size += more;
    ov_clear(&file);
    return size;
}

size_t ReadMp3(const std::string& path, char* samples)
{
    mpg123_handle* decoder = mpg123_new(nullptr, nullptr);
    size_t size = 0;
    mpg123_open_fixed(decoder, path.c_str(), MPG123_STEREO, MPG123_ENC_SIGNED_16);
    mpg123_read(decoder, samples, SONG_BYTES, &size);
    mpg123_delete(decoder);
    return size;
}

// Blocks as large as a song are usually mapped on their own and appear only in hblkhd, so both
// numbers are needed.
size_t GetHeap()
{
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

void Loading(benchmark::State& state, const char* extension, size_t (*read)(const std::string&, char*), double limit)
{
    const std::string path = GetFiles().song + extension;
    const auto load = [&]
    {
        auto sound = LoadSound(path, FLAGS);
        sound->path.clear();
        return sound;
    };
    const auto bare = [&]
    {
        // Left uninitialised, so that the yardstick doesn't pay for clearing 30 MB.
        const auto samples = std::make_unique_for_overwrite<char[]>(SONG_BYTES + 16384);
        const Audio::SampleBuffer buffer;
        alBufferData(buffer.name, AL_FORMAT_STEREO16, samples.get(), static_cast<int>(read(path, samples.get())), RATE);
    };
    Compare(state, limit, load, bare);

    // Measured apart from the timing: a value of 1 means that a loaded sound holds as much heap as
    // its plain samples.
    const size_t before = GetHeap();
    const auto sound = load();
    state.counters["memory"] = static_cast<double>(GetHeap() - before) / SONG_BYTES;
}

void SoundingEntities(benchmark::State& state)
{
    const auto sound = LoadSound(GetFiles().click, LOAD_QUIET);
    const auto world = CreateWorld();
    std::vector<std::shared_ptr<Entity>> entities;
    std::vector<ALuint> sources;
    for (int i = 0; i < 1000; i++)
        sources.push_back(entities.emplace_back(CreatePivot(world))->EmitSound(sound, 50, 1, 1, true)->GetSource());
    Compare(
        state, 2, [&] { UpdateAudio(world); },
        [&]
        {
            ALint playing = 0;
            for (const ALuint source : sources)
                alSource3f(source, AL_POSITION, 1, 2, 3), alGetSourcei(source, AL_SOURCE_STATE, &playing);
        });
}

void UpdateAfterManyPlays(benchmark::State& state)
{
    const auto sound = LoadSound(GetFiles().click, LOAD_QUIET);
    const auto world = CreateWorld();
    const auto entity = CreatePivot(world);
    const auto looping = entity->EmitSound(sound, 50, 1, 1, true);
    // Plays and stops the given number of sounds, then returns the best of 20 rounds of 1,000
    // updates each.
    const auto after = [&](int calls)
    {
        for (int i = 0; i < calls; i++) sound->Play(), entity->EmitSound(sound)->Stop(), UpdateAudio(world);
        double best = 1e9;
        for (int round = 0; round < 20; round++)
            best = std::min(best, Time(
                                      [&]
                                      {
                                          for (int i = 0; i < 1000; i++) UpdateAudio(world);
                                      }));
        return best;
    };
    for (auto _ : state)
    {
        // The order matters, since the second call adds its plays to those of the first. If 1,000
        // updates take 2.0 ms after 100 plays and 2.2 ms after the rest, the ratio is 1.1.
        const double few = after(100);
        state.counters["ratio"] = after(100000) / few;
    }
    state.counters["limit"] = 1.2;
}

}

BENCHMARK_CAPTURE(Loading, Wav, "wav", ReadWav, 1.3)->Iterations(10);
BENCHMARK_CAPTURE(Loading, Ogg, "ogg", ReadOgg, 1.15)->Iterations(5);
BENCHMARK_CAPTURE(Loading, Mp3, "mp3", ReadMp3, 1.15)->Iterations(5);
BENCHMARK(SoundingEntities)->Iterations(50);
BENCHMARK(UpdateAfterManyPlays)->Iterations(1);
