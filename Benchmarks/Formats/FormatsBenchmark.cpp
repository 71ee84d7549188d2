/*
 * Times loading and saving a model of a million triangles and loading a large DDS texture, each
 * against a yardstick of plain file reads, writes or copies. Every benchmark first writes its own
 * input to the temporary folder, so none depends on another having run. Compare gets the engine's
 * work and the yardstick as closures.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <filesystem>

/// The floor for a model is reading its file into a buffer, plus one copy of its finished vertices and indices.
using namespace Corvane;

namespace
{

WString GetFile(const std::string& name)
{
    return (std::filesystem::temp_directory_path() / ("FormatsBenchmark" + name)).string();
}

std::shared_ptr<Model> SaveMillionTriangles(const WString& path)
{
    const auto model = CreateModel(nullptr);
    // 1000 by 500 cells of two triangles each make the million.
    model->AddMesh(CreatePlaneMesh(1, 1, 1000, 500));
    model->Save(path, SAVE_QUIET);
    return model;
}

void DoFloor(const WString& path, const Mesh& mesh)
{
    const auto file = LoadBuffer(path);
    std::vector<Vertex> vertices = mesh.vertices;
    std::vector<uint32_t> indices = mesh.indices;
    // Without these two the compiler could drop the copies, as nothing reads them.
    benchmark::DoNotOptimize(vertices.data());
    benchmark::DoNotOptimize(indices.data());
}

void LoadNativeFile(benchmark::State& state)
{
    const WString path = GetFile(".mdl");
    const auto model = SaveMillionTriangles(path);
    const auto load = [&]
    {
        // A fresh object for each pass, so nothing is left in it from the pass before.
        const auto base = std::make_shared<ModelBase>();
        if (!base->Load(ReadFile(path), LOAD_QUIET)) state.SkipWithError("The model does not load");
        base->path.clear();
    };
    Compare(state, 3, load, [&] { DoFloor(path, *model->GetMesh(0)); });
}

void SaveNativeFile(benchmark::State& state)
{
    const WString path = GetFile(".mdl");
    const auto model = SaveMillionTriangles(path);
    // Read once, ahead of the comparison, so that the allowance for saving is a plain write of the
    // same bytes plus three floors.
    const auto bytes = LoadBuffer(path);
    const auto allowance = [&]
    {
        bytes->Save(path);
        for (int i = 0; i < 3; i++) DoFloor(path, *model->GetMesh(0));
    };
    Compare(
        state, 1, [&] { model->Save(path, SAVE_QUIET); }, allowance);
}

void LoadDdsTexture(benchmark::State& state)
{
    const WString path = GetFile(".dds");
    CreatePixmap(4096, 4096)->Save(path, SAVE_BUILD_MIPMAPS);
    // Both live outside the closures, so the loaded objects are still held when a closure returns;
    // tidy lets go of them.
    std::shared_ptr<Texture> texture;
    std::shared_ptr<Buffer> file;
    const auto tidy = [&]
    {
        texture->path.clear();
        texture = nullptr;
        file = nullptr;
        GameEngine::Get()->renderingmanager->Submit();
    };
    Compare(
        state, 3, [&] { texture = LoadTexture(path, LOAD_QUIET | LOAD_UNMANAGED); }, [&] { file = LoadBuffer(path); },
        tidy);
}

}

BENCHMARK(LoadNativeFile)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveNativeFile)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadDdsTexture)->Iterations(5)->Unit(benchmark::kMillisecond);
