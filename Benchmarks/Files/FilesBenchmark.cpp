/*
 * Measures how fast the engine reads and creates files, against stdio, libzip and std::ofstream,
 * or in one case against itself. A static object fills a temporary folder before main runs and
 * makes it the working directory, so the benchmarks open their files by bare relative names. They
 * hand two closures to Compare, which times them in turns and publishes counters. ReadSparseFile
 * stands apart, as its result is memory and not time. When the program ends, the same object
 * removes the folder.
 */
#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <benchmark/benchmark.h>
#include <zip.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

/// Each benchmark runs the engine's way and a yardstick in turns and reports the ratio of their best times: below 1 the
/// engine is faster.
namespace Corvane
{

namespace fs = std::filesystem;

namespace
{

constexpr int SMALL_FILES = 5000;

double Time(const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Compare(benchmark::State& state, const std::function<void()>& engine, const std::function<void()>& yardstick)
{
    // Both start far above any real run, in seconds, so the first pass replaces them. Keeping the
    // minimum drops passes that other work on the machine has slowed. Best times of 0.02 s and
    // 0.04 s give a ratio of 0.5.
    double own = 1e9, other = 1e9;
    for (auto _ : state)
    {
        own = std::min(own, Time(engine));
        other = std::min(other, Time(yardstick));
    }
    // The time that the framework prints covers both closures together, so these counters are the
    // figures to read.
    state.counters["ratio"] = own / other;
    state.counters["engine_ms"] = own * 1000;
    state.counters["yardstick_ms"] = other * 1000;
}

/// A folder with everything that is read here, made once.
struct Folder
{
    Folder()
    {
        fs::remove_all(path);
        fs::create_directories(path / "Small");
        ChangeDir(path.string());
        std::string bytes(256 << 20, 0);
        std::mt19937 random(1);
        // One byte in 64 is random and the others stay zero, so a misread number can change the
        // sums that ReadNumbers compares. The fixed seed gives the same bytes on every run.
        for (size_t i = 0; i < bytes.size(); i += 64) bytes[i] = static_cast<char>(random());
        std::ofstream("large.bin", std::ios::binary) << bytes;
        std::ofstream("sparse.bin").put(0);
        // Only the length grows to 6 GiB here; where the file system knows sparse files, the gap
        // takes no room on the disk.
        fs::resize_file("sparse.bin", uintmax_t(6) << 30);
        for (int i = 0; i < SMALL_FILES; ++i) std::ofstream(GetName(i)) << i;

        const auto entry = CreateBuffer(4 << 20);
        std::copy_n(bytes.begin(), entry->GetSize(), entry->Data());
        const auto package = CreatePackage(u"test.zip");
        package->AddFile(u"stored", entry, 0);
        package->AddFile(u"packed", entry);
        for (int i = 0; i < SMALL_FILES; ++i) package->AddFile(GetName(i), entry ? MakeSmall(i) : nullptr);
        package->Close();
        Sleep(100); // until the folders' times are settled
    }

    ~Folder()
    {
        // The process leaves the folder before it is deleted, since some systems refuse to remove
        // a current directory.
        ChangeDir(u"/");
        fs::remove_all(path);
    }

    static std::shared_ptr<Buffer> MakeSmall(int number)
    {
        const auto buffer = CreateBuffer(200);
        buffer->PokeInt(0, number);
        return buffer;
    }

    static std::string GetName(int number) { return "Small/File" + std::to_string(number) + ".txt"; }

    const fs::path path = fs::temp_directory_path() / "corvane-benchmark";
};

void ReadNumbers(benchmark::State& state)
{
    // The sums run on over all passes and need 64 bits: 3 passes over 4194304 random bytes, each
    // the low byte of a little-endian int, can reach about 3.2 billion.
    int64_t sum = 0, other = 0;
    Compare(
        state,
        [&]
        {
            const auto stream = ReadFile(u"large.bin");
            while (!stream->Eof()) sum += stream->ReadInt();
        },
        [&]
        {
            FILE* file = fopen("large.bin", "rb");
            for (int value; fread(&value, sizeof value, 1, file) == 1;) other += value;
            fclose(file);
        });
    if (sum != other) state.SkipWithError("The sums differ.");
}

void ReadWholeFile(benchmark::State& state)
{
    Compare(
        state, [] { benchmark::DoNotOptimize(LoadBuffer(u"large.bin")); },
        []
        {
            FILE* file = fopen("large.bin", "rb");
            void* memory = malloc(256 << 20);
            benchmark::DoNotOptimize(fread(memory, 1, 256 << 20, file));
            free(memory);
            fclose(file);
        });
}

void ReadEntry(zip_t* zip, const char* name)
{
    zip_stat_t status;
    zip_stat(zip, name, 0, &status);
    zip_file_t* file = zip_fopen(zip, name, 0);
    // The size in the status is that of the unpacked entry, so one zip_fread can take it whole.
    void* memory = malloc(status.size);
    benchmark::DoNotOptimize(zip_fread(file, memory, status.size));
    zip_fclose(file);
    free(memory);
}

void ReadPackage(benchmark::State& state, const char* name)
{
    // Both archives are opened, and the name is converted, outside the closures, so only the
    // reading of the entry is timed.
    const auto package = LoadPackage(u"test.zip", LOAD_UNMANAGED | LOAD_QUIET);
    zip_t* zip = zip_open("test.zip", ZIP_RDONLY, nullptr);
    const WString path = name;
    Compare(
        state, [&] { benchmark::DoNotOptimize(package->ReadFile(path)); }, [&] { ReadEntry(zip, name); });
    zip_discard(zip);
}

void ReadSmallEntries(benchmark::State& state)
{
    const auto package = LoadPackage(u"test.zip", LOAD_UNMANAGED | LOAD_QUIET);
    zip_t* zip = zip_open("test.zip", ZIP_RDONLY, nullptr);
    std::vector<std::string> names;
    std::vector<WString> paths;
    for (int i = 0; i < SMALL_FILES; ++i) paths.emplace_back(names.emplace_back(Folder::GetName(i)));
    Compare(
        state,
        [&]
        {
            for (const WString& path : paths) benchmark::DoNotOptimize(package->ReadFile(path));
        },
        [&]
        {
            for (const std::string& name : names) ReadEntry(zip, name.c_str());
        });
    zip_discard(zip);
}

void FindInWrongCase(benchmark::State& state)
{
    std::vector<WString> right, wrong;
    // Small/File7.txt is asked for as SMALL/FILE7.TXT, for instance. Both sides use the engine's
    // ReadFile here, so a ratio near 1 means that the wrong case costs nothing extra.
    for (int i = 0; i < SMALL_FILES; ++i) wrong.push_back(right.emplace_back(Folder::GetName(i)).Upper());
    const auto read = [](const std::vector<WString>& paths)
    {
        for (const WString& path : paths) benchmark::DoNotOptimize(ReadFile(path)->ReadByte());
    };
    Compare(
        state, [&] { read(wrong); }, [&] { read(right); });
}

/// Bytes of memory that a read in the middle of a huge file takes.
void ReadSparseFile(benchmark::State& state)
{
    uint64_t most = 0;
    for (auto _ : state)
    {
        const uint64_t before = GetMemoryUsage();
        const auto stream = ReadFile(u"sparse.bin");
        // 5 GiB does not fit in 32 bits, hence the cast before the shift.
        stream->Seek(uint64_t(5) << 30);
        char bytes[16];
        stream->Read(bytes, sizeof bytes);
        const uint64_t after = GetMemoryUsage();
        // Usage may also fall in between, and the unsigned difference would then wrap round to a
        // huge number.
        most = std::max(most, after > before ? after - before : 0);
    }
    state.counters["memory_bytes"] = static_cast<double>(most);
}

/// A folder that is being filled is never listed anew for each file.
void CreateManyFiles(benchmark::State& state)
{
    const auto create = [](const std::function<void(const std::string& name)>& make)
    {
        // Each pass starts from an empty folder, so every name is new. Deleting and making the
        // folder is timed on both sides alike.
        fs::remove_all("New");
        fs::create_directory("New");
        for (int i = 0; i < SMALL_FILES; ++i) make("New/File" + std::to_string(i));
    };
    Compare(
        state, [&] { create([](const std::string& name) { CreateFile(name); }); },
        [&] { create([](const std::string& name) { std::ofstream file(name); }); });
}

BENCHMARK(ReadNumbers)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadWholeFile)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ReadPackage, stored, "stored")->Iterations(50)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ReadPackage, packed, "packed")->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadSmallEntries)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(FindInWrongCase)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadSparseFile)->Iterations(1);
BENCHMARK(CreateManyFiles)->Iterations(3)->Unit(benchmark::kMillisecond);

// The registrations above only note the functions; they run from main, after this object has been
// constructed.
const Folder folder;

}

}
