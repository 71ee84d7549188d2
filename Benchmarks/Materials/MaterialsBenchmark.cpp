/*
 * Times texture uploads and the loading and saving of materials, and checks that memory stays
 * level when materials come and go. Inputs are noise pixmaps, or files that a benchmark first
 * saves into a temporary folder. Four benchmarks go through Compare, with Submit clearing away
 * pending pixels and rendering commands where uploads or loads leave them. LoadDrawAndDrop
 * compares memory instead of time, so it sets its counters itself.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Graphics/Noise.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Viewer.h"

#include <nlohmann/json.hpp>

#include <cstring>
#include <filesystem>
#include <fstream>

/// Each benchmark runs the engine's way and a yardstick in turns and reports the ratio of their best times on the main
/// thread.
using namespace Corvane;

namespace
{

/// Lets go of what the commands of a round hold.
void Submit()
{
    // Pixels are flushed before the submit, so that commands this may add leave in the same round.
    for (const auto& texture : GameEngine::Get()->pendingtextures.Take()) texture->FlushPixels();
    GameEngine::Get()->renderingmanager->Submit();
}

std::string GetFile(const std::string& name)
{
    static const auto folder = std::filesystem::temp_directory_path() / "MaterialsBenchmark";
    std::filesystem::create_directories(folder);
    return folder / name;
}

void SetPixels(benchmark::State& state)
{
    const auto pixmap = MakeNoise(iVec2(4096, 4096), TEXTURE_RGBA, 1);
    const auto texture = CreateTexture(TEXTURE_2D, 4096, 4096);
    std::vector<std::unique_ptr<char[]>> copies;
    const auto copy = [&]
    {
        const size_t size = pixmap->pixels->GetSize();
        // Each run copies into new memory, so the cost of first touching it counts. The copies are
        // kept until the benchmark ends, 67,108,864 bytes apiece, which matters when raising the
        // iterations.
        std::memcpy(copies.emplace_back(new char[size]).get(), pixmap->pixels->Data(), size);
        benchmark::ClobberMemory();
    };
    Compare(
        state, 1.3, [&] { texture->SetPixels(pixmap); }, copy, Submit);
}

void SetSubPixels(benchmark::State& state)
{
    const auto pixmap = MakeNoise(iVec2(16, 16), TEXTURE_RGBA, 1);
    const auto stamp = [&](int side)
    {
        return [&, texture = CreateTexture(TEXTURE_2D, side, side)]
        {
            // The furthest stamp covers x 47 to 62 and y 39 to 54, so it fits the 64 * 64 texture
            // as well as the large one.
            for (int i = 0; i < 1000; ++i) texture->SetSubPixels(pixmap, 0, 0, 16, 16, i % 48, i % 40);
        };
    };
    // The large texture has 4096 times the pixels of the small one but may take just 1.2 times as
    // long: the cost has to follow the stamp, not the texture.
    Compare(state, 1.2, stamp(4096), stamp(64), Submit);
}

void LoadMaterials(benchmark::State& state)
{
    const PrintLog quiet;
    const auto model = CreateMaterial();
    model->Clear();
    model->SetColor(0.3f, 0.4f, 0.5f);
    std::vector<std::string> files;
    for (int i = 0; i < 1000; ++i) model->Save(files.emplace_back(GetFile(std::to_string(i) + ".mat")), SAVE_QUIET);

    std::vector<std::shared_ptr<Material>> kept; // so that deleting them is not measured
    const auto load = [&]
    {
        for (const std::string& file : files) kept.push_back(LoadMaterial(file, LOAD_QUIET));
    };
    const auto parse = [&]
    {
        for (const std::string& file : files) benchmark::DoNotOptimize(nlohmann::json::parse(std::ifstream(file)));
    };
    const auto uncache = [&]
    {
        // The exchange empties `kept` for the next round, while the loop holds the old list until
        // it is done. Each material is unloaded explicitly before its last reference here goes.
        for (const auto& material : std::exchange(kept, {})) material->Unload();
        Submit();
    };
    Compare(state, 3, load, parse, uncache);
}

void SaveNormalMap(benchmark::State& state)
{
    const PrintLog quiet;
    const Mipchain chain = MakeNoise(iVec2(1024, 1024), TEXTURE_RGBA, 1)->BuildMipchain();
    const auto material = CreateMaterial();
    material->SetTexture(CreateTexture(TEXTURE_2D, 1024, 1024, TEXTURE_RGBA, chain, 1, TEXTURE_MIPMAPS), SLOT_NORMAL);
    const auto convert = [&]
    {
        // Of the 11 levels from 1024 down to 1, the 9 down to 4 are converted; 2 and 1 are smaller
        // than a block of 4 * 4.
        for (const auto& level : chain)
            if (level->size.x >= 4) benchmark::DoNotOptimize(level->Convert(TEXTURE_BC5));
    };
    // Saving also has to write the file, yet may take just 1.2 times as long as the conversions
    // alone.
    Compare(
        state, 1.2, [&] { material->Save(GetFile("wall.mat")); }, convert);
}

/// The ratio is that of the memory after 1000 rounds to that after 100.
void LoadDrawAndDrop(benchmark::State& state)
{
    PrintLog quiet;
    const auto model = CreateMaterial();
    const Mipchain chain = MakeNoise(iVec2(256, 256), TEXTURE_RGBA, 1)->BuildMipchain();
    model->SetTexture(CreateTexture(TEXTURE_2D, 256, 256, TEXTURE_RGBA, chain, 1, TEXTURE_MIPMAPS));
    model->Save(GetFile("round.mat"));

    Viewer viewer(64, 64);
    viewer.frequency = 1000;
    const auto box = CreateBox(viewer.world);
    box->SetPosition(0, 0, 3);
    const auto measureafter = [&](int rounds)
    {
        for (int i = 0; i < rounds; ++i)
        {
            box->SetMaterial(LoadMaterial(GetFile("round.mat")));
            viewer.Capture();
            // The material is let go after it was drawn, and the log is cleared so that its lines
            // don't count as growth.
            box->SetMaterial(nullptr);
            quiet.Clear();
        }
        return static_cast<double>(GetMemoryUsage());
    };
    for (auto _ : state)
    {
        const double early = measureafter(100);
        // 900 rounds follow the 100 before, 1000 in total. With 200 MB after the first 100, up to
        // 220 MB at the end stay within the limit.
        state.counters["ratio"] = measureafter(900) / early;
        state.counters["limit"] = 1.1;
    }
}

}

BENCHMARK(LoadDrawAndDrop)->Iterations(1)->Unit(benchmark::kMillisecond); // first: freed memory would hide a leak
BENCHMARK(SetPixels)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(SetSubPixels)->Iterations(30)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadMaterials)->Iterations(7)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveNormalMap)->Iterations(7)->Unit(benchmark::kMillisecond);
