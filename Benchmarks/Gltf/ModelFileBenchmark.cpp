/*
 * Measures loading and saving of model files against work that is hard to avoid, or against the
 * same load at a tenth of the size. Each benchmark first writes its input into a temporary folder,
 * then gives Compare a limit, the engine's way and a yardstick. Ground supplies the geometry of
 * the large files, Document assembles the glTF, and Store turns it into a file whose path Load
 * takes. The mesh that RunFloor copies comes from a load before the measurement, so it has the
 * engine's finished layout. Where Tidy is passed, it submits the rendering commands that a run
 * leaves behind.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Loaders/ImageDecoder.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Gltf/Document.h"

#include <draco/compression/decode.h>

#include <charconv>
#include <filesystem>
#include <fstream>
#include <random>

/// The floor of a load is reading the file into a buffer and copying the finished vertices and indices once.
using namespace Corvane;

namespace
{

/// A rolling ground of a million triangles.
struct Ground
{
    // 709 points a side give 708 * 708 = 501,264 squares of two triangles each: 1,002,528
    // triangles on 502,681 vertices.
    static constexpr uint32_t SIDE = 709;

    Ground()
    {
        for (uint32_t i = 0; i < SIDE * SIDE; i++)
        {
            const float x = float(i % SIDE) * 0.137f, z = float(i / SIDE) * 0.137f;
            // The height is sin(x) + cos(z), with slopes cos(x) and -sin(z); the normal takes
            // their negatives, with 1 for y.
            const Vec3 normal = Vec3(-std::cos(x), 1, std::sin(z)).Normalize();
            positions.insert(positions.end(), { x, std::sin(x) + std::cos(z), z });
            normals.insert(normals.end(), { normal.x, normal.y, normal.z });
            texcoords.insert(texcoords.end(), { x / 7, z / 7 });
            // A point closes the square towards the previous column and row, so the first column
            // and row add nothing. The first to do so is i = 710, with the corners 710, 1, 709 and
            // 0.
            if (i % SIDE > 0 && i > SIDE)
                indices.insert(indices.end(), { i, i - SIDE, i - 1, i - 1, i - SIDE, i - SIDE - 1 });
        }
    }

    std::vector<float> positions, normals, texcoords;
    std::vector<uint32_t> indices;
};

std::string GetFile(const std::string& name)
{
    static const auto folder = std::filesystem::temp_directory_path() / "ModelFileBenchmark";
    std::filesystem::create_directories(folder);
    return folder / name;
}

std::string Store(const std::string& name, const Document& document)
{
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // a reader gets the path.
    std::ofstream(GetFile(name), std::ios::binary) << document.ToGlb();
    return GetFile(name);
}

// Makes a new ModelBase for each call and aborts on failure, since a failed load would pass for a
// fast one. The cast is unchecked: base->model has to be a Model.
std::shared_ptr<Model> Load(const WString& path)
{
    const auto base = std::make_shared<ModelBase>();
    if (!base->Load(ReadFile(path), LOAD_QUIET)) std::abort();
    base->path.clear();
    return std::static_pointer_cast<Model>(base->model);
}

void Tidy()
{
    GameEngine::Get()->renderingmanager->Submit();
}

// The buffer and the copy live until the function returns, so freeing them is part of the floor
// too.
void RunFloor(const WString& path, const Mesh& mesh)
{
    const auto file = LoadBuffer(path);
    std::pair<std::vector<Vertex>, std::vector<uint32_t>> copy(mesh.vertices, mesh.indices);
    benchmark::DoNotOptimize(copy);
}

std::string StoreGround()
{
    const Ground ground;
    Document document;
    json primitive = { { "indices", document.AddAccessor(ground.indices, 1) } };
    primitive["attributes"] = { { "POSITION", document.AddAccessor(ground.positions, 3) },
                                { "NORMAL", document.AddAccessor(ground.normals, 3) },
                                { "TEXCOORD_0", document.AddAccessor(ground.texcoords, 2) } };
    document.Add("nodes", { { "mesh", document.AddMesh(primitive) } });
    return Store("ground.glb", document);
}

// Three corners without indices and without a node: the callers add nodes that use mesh 0 or
// copies of its primitive.
Document MakeTriangle()
{
    Document document;
    document.AddMesh({ { "attributes", { { "POSITION", document.AddAccessor({ 0, 0, 0, 1, 0, 0, 0, 1, 0 }, 3) } } } });
    return document;
}

void LoadGlb(benchmark::State& state)
{
    const WString path = StoreGround();
    const auto mesh = Load(path)->GetMesh(0);
    Compare(
        state, 3, [&] { Load(path); }, [&] { RunFloor(path, *mesh); }, Tidy);
}

/// Against the bare decoder and the floor together.
void LoadDraco(benchmark::State& state)
{
    const Ground ground;
    Document document;
    document.Add("nodes",
                 { { "mesh", document.AddMesh(document.Pack(ground.positions, ground.normals, ground.indices)) } });
    const WString path = Store("draco.glb", document);
    const auto mesh = Load(path)->GetMesh(0);
    const auto decode = [&]
    {
        draco::DecoderBuffer buffer;
        // The decoder reads from the first byte of the binary, so the packed mesh has to stay the
        // first thing in it. Decoding moves the position within the buffer, hence a new one for
        // each run.
        buffer.Init(document.binary.data(), document.binary.size());
        if (!draco::Decoder().DecodeMeshFromBuffer(&buffer).ok()) std::abort();
        RunFloor(path, *mesh);
    };
    Compare(
        state, 1.3, [&] { Load(path); }, decode, Tidy);
}

/// The yardstick is the whole allowance: storing the finished bytes, and 3 times the floor.
void SaveGlb(benchmark::State& state)
{
    const WString source = StoreGround(), target = GetFile("saved.glb");
    const auto model = Load(source);
    // Saved once in advance, so that `bytes` holds what the engine really writes.
    model->Save(target, SAVE_QUIET);
    const auto bytes = LoadBuffer(target);
    const auto allowance = [&]
    {
        bytes->Save(target);
        for (int i = 0; i < 3; i++) RunFloor(target, *model->GetMesh(0));
    };
    Compare(
        state, 1, [&] { model->Save(target, SAVE_QUIET); }, allowance);
}

void LoadObj(benchmark::State& state)
{
    const WString path = GetFile("ground.obj");
    Load(StoreGround())->Save(path, SAVE_QUIET);
    const auto text = LoadBuffer(path);
    const auto parse = [&]
    {
        float sum = 0, number = 0;
        // In "1/25 " the first call stops at the slash, next++ steps over it, and the second call
        // reads 25. For a lone minus from_chars returns its start, so next++ still moves on and
        // the loop ends.
        for (const char *next = text->Data(), *end = next + text->GetSize(); next < end; next++)
        {
            if (*next != '-' && (*next < '0' || *next > '9')) continue;
            next = std::from_chars(next, end, number).ptr;
            sum += number;
        }
        benchmark::DoNotOptimize(sum);
    };
    Compare(
        state, 4, [&] { Load(path); }, parse, Tidy);
}

void LoadManyNodes(benchmark::State& state)
{
    const auto store = [](int count)
    {
        Document document = MakeTriangle();
        for (int i = 0; i < count; i++) document.Add("nodes", { { "mesh", 0 }, { "translation", { i, 0, 0 } } });
        return WString(Store(std::to_string(count) + ".glb", document));
    };
    const WString many = store(10000), few = store(1000);
    std::vector<std::shared_ptr<Model>> kept;
    const auto tidy = [&]
    {
        kept.clear();
        Tidy();
    };
    // Ten times the nodes may take 15 times as long: linear work gives about 10, quadratic work
    // about 100.
    Compare(
        state, 15, [&] { kept.push_back(Load(many)); }, [&] { kept.push_back(Load(few)); }, tidy);
}

void LoadSharedImages(benchmark::State& state)
{
    std::mt19937 random(1);
    const auto pixmap = CreatePixmap(2048, 2048); // smooth with some grain, like a photograph
    // The largest value is 2047 / 9 + 7 = 234, so no channel overflows a byte.
    for (int y = 0; y < 2048; y++)
        for (int x = 0; x < 2048; x++)
            pixmap->WritePixel(x, y,
                               Rgba(x / 9 + random() % 8, y / 9 + random() % 8, (x + y) / 18 + random() % 8, 255));
    std::string png = ToPng(*pixmap);

    Document document = MakeTriangle();
    for (int i = 0; i < 4; i++)
        document.Add("textures", { { "source", document.Add("images", { { "bufferView", document.AddView(png) } }) } });
    // Each of the 4 textures serves 5 of the 20 materials. The yardstick decodes 4 images, so
    // decoding once per material would cost about 5 times as much and break the limit of 1.6.
    for (int i = 0; i < 20; i++)
    {
        json primitive = document.root["meshes"][0]["primitives"][0];
        primitive["material"] = document.Add("materials", { { "normalTexture", { { "index", i % 4 } } } });
        document.Add("nodes", { { "mesh", document.AddMesh(primitive) } });
    }
    const WString path = Store("images.glb", document);
    const auto decode = [&]
    {
        std::vector<Bitmap> bitmaps;
        for (int i = 0; i < 4; i++)
        {
            // FreeImage takes a pointer to mutable bytes, which is why `png` is not const.
            FIMEMORY* const memory = FreeImage_OpenMemory(reinterpret_cast<BYTE*>(png.data()), DWORD(png.size()));
            bitmaps.push_back(Own(FreeImage_LoadFromMemory(FIF_PNG, memory)));
            FreeImage_CloseMemory(memory);
        }
    };
    Compare(
        state, 1.6, [&] { Load(path); }, decode, Tidy);
}

// With a fixed count the library runs the function once; otherwise it would repeat the costly
// preparation while it searches for a count.
BENCHMARK(LoadGlb)->Iterations(4)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadDraco)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveGlb)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadObj)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadManyNodes)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadSharedImages)->Iterations(3)->Unit(benchmark::kMillisecond);

}
