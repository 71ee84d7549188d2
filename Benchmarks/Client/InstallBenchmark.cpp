/*
 * Times a whole installation by the client against curl and bsdtar fetching and unpacking the same
 * files. Build creates the content once, serves it from this process and writes the list of
 * downloads for curl. Each round then clears the output folders before either side runs, so that
 * neither finds files already in place. A failing step aborts the program, since a broken install
 * would otherwise pass for a fast one.
 */
#include "Client/InstallPanel.h"
#include "Client/Settings.h"
#include "Core/Thread.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Tests/Service/WebService.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

namespace fs = std::filesystem;
using namespace Corvane;

namespace
{

/// A build of 1 GB in 2,000 files, one of them an archive, served from this process.
class Build
{
public:
    Build() : folder(fs::temp_directory_path() / "install-benchmark")
    {
        // Programs that follow the XDG convention keep their user data below this folder, where
        // Clear can delete it.
        setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
        fs::create_directories(folder / "archived");
        // Half a megabyte of random bytes, which compression can't shrink. The fixed seed repeats
        // them in each run.
        std::string bytes(512 << 10, 0);
        std::mt19937 random(1);
        for (char& byte : bytes) byte = static_cast<char>(random());
        // The 1,899 plain files share this one string, so serving them doesn't take a gigabyte of
        // memory.
        const auto shared = std::make_shared<const std::string>(bytes);
        ServiceContent::Channel channel{ "Stable", 2000, {} };
        // Fifty files to a folder: number 120 becomes common/Files2/120. With the 100 archived
        // files and the archive itself that makes 2,000.
        for (int i = 0; i < 1899; ++i)
            channel.files.push_back(
                { "common/Files" + std::to_string(i / 50) + "/" + std::to_string(i), shared, 1000 });
        for (int i = 0; i < 100; ++i) std::ofstream(folder / "archived" / std::to_string(i)) << bytes;
        // The option -a chooses the format by the suffix, here zip.
        RunProgram(
            { u"bsdtar", u"-C", (folder / "archived").string(), u"-a", u"-cf", (folder / "a.zip").string(), u"." });
        const auto archive = std::make_shared<const std::string>(LoadString((folder / "a.zip").string()));
        channel.files.push_back({ "common/a.zip", archive, 1000 });
        ServiceContent content;
        content.accounts = { { .email = "a", .password = "a", .name = "a", .token = "token" } };
        content.channels = { channel };
        // The service must exist before its address can go into the environment and into curl's
        // list.
        service = std::make_unique<WebService>(content);
        setenv("CORVANE_SITE", service->GetAddress().c_str(), 1);
        WriteCurlConfiguration(channel);
    }

    ~Build() { fs::remove_all(folder); }

    /// What the client does, without its window.
    void Install() const
    {
        const auto page = std::make_shared<Hub::InstallPanel>();
        page->mutex = CreateMutex();
        const auto job = std::make_shared<Hub::InstallPanel::DownloadInfo>();
        job->token = "token";
        job->script = CreateBufferStream();
        job->panel = page;
        job->mutex = page->mutex;
        if (!page->InstallJob(WString((folder / "installed").string()), u"Stable", job)) std::abort();
        // What InstallJob has left in the script belongs to the installation, so running it counts
        // towards the time.
        job->script->data->Save((folder / "script").string());
        if (RunProgram({ u"sh", (folder / "script").string() }) != 0) std::abort();
    }

    /// One curl process for all files, then the unpacking.
    void Fetch() const
    {
        // Clear has removed this folder, and bsdtar needs it to exist for -C.
        fs::create_directories(folder / "fetched");
        const WString target = (folder / "fetched").string();
        if (RunProgram({ u"curl", u"-s", u"--create-dirs", u"-K", (folder / "curl").string() }) != 0) std::abort();
        if (RunProgram({ u"bsdtar", u"-xmf", target + u"/a.zip", u"-C", target }) != 0) std::abort();
    }

    void Clear() const
    {
        for (const char* name : { "installed", "fetched", "data" }) fs::remove_all(folder / name);
        fs::create_directories(folder / "installed");
    }

private:
    // Writes a pair of url and output for each file. Cutting 7 characters drops "common/", so the
    // archive lands as a.zip directly in the folder, where Fetch unpacks it.
    void WriteCurlConfiguration(const ServiceContent::Channel& channel) const
    {
        std::ofstream file(folder / "curl");
        for (const auto& one : channel.files)
            file << "url = \"" << service->GetAddress()
                 << "/appdata/taldric/?action=download&version=Stable&authtoken=token&file=" << one.name
                 << "\"\noutput = \"" << (folder / "fetched" / one.name.substr(7)).string() << "\"\n";
    }

    const fs::path folder;
    std::unique_ptr<WebService> service;
};

// Uses a clock rather than the thread's processor time, as much of the work happens in child
// processes and in waiting for data.
double Time(const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// Compares an install with curl and bsdtar on the same files, in turns: the ratio of the best times.
void InstallBuild(benchmark::State& state)
{
    const Build build;
    double own = 1e9, other = 1e9, memory = 0;
    for (auto _ : state)
    {
        build.Clear();
        other = std::min(other, Time([&] { build.Fetch(); }));
        build.Clear();
        const uint64_t before = GetMemoryUsage();
        own = std::min(own, Time([&] { build.Install(); }));
        // Converted before subtracting, so that a shrinking process gives a negative number and
        // doesn't wrap around. Unlike the times, this is the value of the last round.
        memory = static_cast<double>(GetMemoryUsage()) - static_cast<double>(before);
    }
    state.counters["ratio"] = own / other;
    state.counters["install_s"] = own;
    state.counters["curl_s"] = other;
    state.counters["memory_MB"] = memory / (1 << 20);
}

}

BENCHMARK(InstallBuild)->Iterations(3)->Unit(benchmark::kMillisecond);
