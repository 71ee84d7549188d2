/*
 * Draws scenes and weighs the processor time or heap they take. In the comparisons `Compare` gives
 * subject and yardstick turns and reports the ratio of their times. Scenes such as `Crowd` and
 * `LitWall` draw their first frames while being built, so that first-time work stays out of the
 * figures. The benchmarks of lamps and of many rounds have no yardstick: they read the heap, the
 * former less a baseline that is taken once per process.
 */
#include "Entities/Lights/PointLight.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/RenderContext.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Renderer/Props.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <random>

using namespace Corvane;
using namespace Render;

// Everything runs on one thread, with OpenGL current between the frames. Times are those of all threads of the process,
// for a software driver draws on threads of its own. The counter "ratio" is what matters.

namespace
{

// The value itself is not used: initialising this constant makes the call, so that the setting is
// in place before a benchmark builds its viewer.
const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

constexpr int UNPACED = 1000000;
constexpr int MESHES = 5000;

double Measure(const std::function<void()>& work)
{
    // The clock counts processor time, so sleeping costs nothing. `glFinish` comes before the
    // second reading, or work still queued would be billed to whoever is measured next. With a
    // million ticks a second, as in POSIX, 5000 ticks give 5 ms.
    const std::clock_t start = std::clock();
    work();
    glFinish();
    return 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC;
}

/// In turns, each after a round that is not counted. Nor is `prepare`, which comes before the subject.
void Compare(
    benchmark::State& state, const std::function<void()>& subject, const std::function<void()>& yardstick,
    const std::function<void()>& prepare = [] {})
{
    double ours = 0, theirs = 0;
    for (auto _ : state)
    {
        // The uncounted round takes the cost of caches and state that the other side left behind.
        // `prepare` runs again before the counted one, since the first may use up what it set.
        prepare(), Measure(subject);
        prepare(), ours += Measure(subject);
        Measure(yardstick), theirs += Measure(yardstick);
    }
    state.counters["ms"] = ours / state.iterations();
    state.counters["yardstick_ms"] = theirs / state.iterations();
    state.counters["ratio"] = ours / theirs;
}

struct Set : Viewer
{
    Set() : Viewer(800, 600) { frequency = UNPACED; }

    // Keeps the entities alive as long as the scene; being a member of the derived part, it is
    // emptied before the viewer is destroyed.
    std::vector<std::shared_ptr<Entity>> entities;
};

/// Boxes that fill the view, each with a mesh of its own.
struct Crowd : Set
{
    Crowd(int materialcount, bool lit)
    {
        std::vector<std::shared_ptr<Material>> materials;
        for (int i = 0; i < materialcount; ++i)
        {
            materials.push_back(lit ? CreateMaterial() : CreateUnlitMaterial());
            materials.back()->SetTexture(texture = CreatePlainTexture(Vec3(i % 8, i / 8 % 8, 7 - i / 64) / 7.0f, 64));
        }
        for (int i = 0; i < MESHES; ++i)
        {
            const auto box = CreateBox(world, 0.9f);
            box->SetCollider();
            box->SetMaterial(materials[i % materialcount]);
            // Eighty to a row, the last of the 63 rows half full: box 4999 is in column 39 of row
            // 62, at (-0.5, 31, 33).
            box->SetPosition(i % 80 - 39.5f, i / 80 - 31.0f, 33);
            entities.push_back(box);
        }
        camera->SetDepthPrepass(lit);
        Frame(), Frame();
    }

    std::shared_ptr<Texture> texture;
};

void ManyMaterialsAgainstOne(benchmark::State& state)
{
    Crowd many(500, true), one(1, true);
    Compare(
        state, [&] { many.Frame(); }, [&] { one.Frame(); });
    // Read after `Compare`, so the difference is that of one further frame. A lit crowd has the
    // depth prepass on, hence two passes.
    const uint64_t before = RenderingThreadManager::Get().drawcalls;
    many.Frame();
    state.counters["calls_for_two_passes"] = RenderingThreadManager::Get().drawcalls - before;
}
BENCHMARK(ManyMaterialsAgainstOne)->Iterations(10);

/// Reads the engine's buffers, and of the records only the position.
GLuint CreateBareProgram()
{
    // The vertex shader looks up the node of each draw: base instance 6 reads `instances[11]`,
    // whose low 16 bits are the node's number. A node takes eight vectors and the fourth holds its
    // position, so node 5 has it in `nodes[43]`. Passing z as w gives the perspective, and 0.75 is
    // 600 / 800, the shape of the view.
    const std::pair<GLenum, const char*> sources[] = {
        { GL_VERTEX_SHADER, R"(#version 450
            #extension GL_ARB_shader_draw_parameters : require
            layout(std430, binding = 0) readonly buffer A { uint instances[]; };
            layout(std430, binding = 1) readonly buffer B { vec4 nodes[]; };
            layout(location = 0) in vec3 position;
            layout(location = 1) in vec2 coordinates;
            out vec2 uv;
            void main()
            {
                vec3 p = position + nodes[(instances[gl_BaseInstanceARB / 2 + 8] & 0xFFFFu) * 8u + 3u].xyz;
                gl_Position = vec4(p.x * 0.75, p.y, p.z - 0.2, p.z);
                uv = coordinates;
            })" },
        { GL_FRAGMENT_SHADER, R"(#version 450
            layout(binding = 0) uniform sampler2D picture;
            in vec2 uv;
            out vec4 color;
            void main() { color = texture(picture, uv); })" },
    };
    const GLuint program = glCreateProgram();
    for (const auto& [stage, source] : sources)
    {
        const GLuint shader = glCreateShader(stage);
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        glAttachShader(program, shader);
    }
    glLinkProgram(program);
    return program;
}

// The bare call binds no vertex array, storage buffer or indirect buffer: it relies on those that
// the crowd's frame left bound. The constructor draws, and `Compare` runs the subject first, so
// there has been such a frame.
void UnlitFrameAgainstABareCall(benchmark::State& state)
{
    Crowd crowd(1, false);
    const GLuint program = CreateBareProgram();
    const auto bare = [&]
    {
        glUseProgram(program);
        crowd.texture->render->Bind(0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // The null pointer means offset 0 in the bound indirect buffer. OpenGL reads five 32-bit
        // values, 20 bytes, of each command; the stride of 44 skips the rest.
        glMultiDrawElementsIndirect(GL_TRIANGLES, GL_UNSIGNED_INT, nullptr, MESHES, 44);
        static_cast<RenderContext&>(*crowd.framebuffer->render).SwapBuffers();
    };
    Compare(
        state, [&] { crowd.Frame(); }, bare);
}
BENCHMARK(UnlitFrameAgainstABareCall)->Iterations(10);

void MovedNodesAgainstAPlainLoop(benchmark::State& state)
{
    Set set;
    const auto model = CreateBox(nullptr);
    model->SetCollider();
    while (set.entities.size() < 10000) set.entities.push_back(model->Instantiate(set.world));
    set.camera->SetPosition(0, 0, 10);
    set.Frame();
    std::ranges::shuffle(set.entities, std::mt19937());
    // Plain pointers, valid only while `set.entities` keeps the entities.
    std::vector<RenderNode*> nodes;
    for (const auto& entity : set.entities) nodes.push_back(entity->rendernode.get());

    GPUBuffer buffer;
    const auto rebuild = [&] { RenderingThreadManager::Get().UploadPendingData(*set.world->renderworld); };
    std::vector<NodeRecord> records(nodes.size());
    const auto plain = [&]
    {
        for (size_t i = 0; i < nodes.size(); ++i)
        {
            const Mat4& m = nodes[i]->matrix;
            NodeRecord& record = records[i] = {};
            record.i = Vec3(m.i.x, m.i.y, m.i.z), record.j = Vec3(m.j.x, m.j.y, m.j.z);
            record.k = Vec3(m.k.x, m.k.y, m.k.z), record.position = Vec3(m.t.x, m.t.y, m.t.z);
        }
        buffer.Write(0, std::as_bytes(std::span(records)));
    };
    // All nodes are marked as changed before each rebuild, outside the timing; otherwise the
    // counted rebuild would come after one that had already dealt with them.
    Compare(state, rebuild, plain, [&] { std::ranges::for_each(nodes, &RenderNode::Changed); });

    const uint64_t before = RenderingThreadManager::Get().recordbytes;
    set.Frame();
    state.counters["bytes_at_rest"] = RenderingThreadManager::Get().recordbytes - before;
}
BENCHMARK(MovedNodesAgainstAPlainLoop)->Iterations(50);

struct LitWall : Set
{
    explicit LitWall(int lights)
    {
        entities.push_back(CreateBox(world, 40, 30, 1));
        entities.back()->SetPosition(0, 0, 12.5f);
        for (int i = 0; i < lights; ++i)
        {
            // Spreads the lights over 200 cells. With 200 lights each cell gets one; of ten, light
            // 9 goes to 9 * 20 + 9 = 189, column 9 of row 9, so that they form a diagonal. More
            // than 200 would make the divisor 0.
            const int place = i * (200 / lights) + i % (200 / lights);
            entities.push_back(CreatePointLight(world, 0.8f));
            entities.back()->SetShadows(false);
            entities.back()->SetPosition((place % 20 - 9.5f) * 1.6f, (place / 20 - 4.5f) * 2.4f, 11.7f);
        }
        Frame(), Frame();
    }
};

void ManyLightsAgainstFew(benchmark::State& state)
{
    LitWall many(200), few(10);
    Compare(
        state, [&] { many.Frame(); }, [&] { few.Frame(); });
}
BENCHMARK(ManyLightsAgainstFew)->Iterations(5);

/// With those of textures: the software driver has them from the heap.
double CountBytes()
{
    // Large blocks, which glibc maps one by one, are counted in `hblkhd` and not in `uordblks`, so
    // it takes both.
    const auto heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
}

/// A street of lamps, or a square that the view holds whole.
struct Lamps : Set
{
    explicit Lamps(int count, int columns)
    {
        Add(CreateBox(world, 2000, 1, 200), Vec3(0, -0.5f, 0));
        for (int i = 0; i < count; ++i)
        {
            const Vec3 place(i % columns * 5.0f, 0, i / columns * 5.0f);
            Add(CreatePointLight(world, 5), place + Vec3(0, 2, 0));
            Add(CreateBox(world, 0.4f), place + Vec3(1, 0.2f, 0));
        }
        camera->SetRotation(25, 0, 0);
        Frame();
    }

    void Add(const std::shared_ptr<Entity>& entity, const Vec3& position)
    {
        entity->SetPosition(position);
        entities.push_back(entity);
    }
};

/// Beyond what one lamp takes; called before there are more.
double CountLampBytes()
{
    // The temporary lives to the end of the full expression, so the heap is read while the one
    // lamp still stands. Being static, the baseline is taken at the first call only.
    static const double first = (Lamps(1, 1), CountBytes());
    return CountBytes() - first;
}

void MemoryOnAWalkPastLamps(benchmark::State& state)
{
    const auto count = static_cast<int>(state.range());
    for (auto _ : state)
    {
        CountLampBytes();
        Lamps street(count, count);
        // Lamps are 5 apart and steps 2.5: for 21 lamps the camera makes 42 steps and ends at
        // 102.5, just past the last lamp at 100.
        for (int i = 0; i < 2 * count; ++i)
        {
            street.camera->SetPosition(i * 2.5f, 3, -6);
            street.Frame();
        }
        state.counters["MiB_a_lamp"] = CountLampBytes() / count / (1 << 20);
    }
}
BENCHMARK(MemoryOnAWalkPastLamps)->Arg(21)->Arg(61)->Arg(101)->Iterations(1);

void LampsWithShadowsInOneView(benchmark::State& state)
{
    CountLampBytes();
    const auto count = static_cast<int>(state.range());
    Lamps square(count, 10);
    square.camera->SetPosition(22, 30, -20);
    square.Frame(), square.Frame();
    double time = 0;
    for (auto _ : state)
    {
        for (const auto& entity : square.entities) entity->Turn(0, 1, 0);
        time += Measure([&] { square.Frame(); });
    }
    state.counters["ms_a_lamp"] = time / state.iterations() / count;
    state.counters["MiB_a_lamp"] = CountLampBytes() / count / (1 << 20);
}
BENCHMARK(LampsWithShadowsInOneView)->Arg(25)->Arg(100)->Arg(400)->Iterations(5);

void MemoryAfterManyRounds(benchmark::State& state)
{
    Viewer viewer(64, 64);
    viewer.frequency = UNPACED;
    const auto effect = MakePassThrough();
    const auto run = [&](int rounds)
    {
        while (rounds-- > 0)
        {
            const auto camera = CreateCamera(viewer.world);
            camera->AddPostEffect(effect);
            const auto light = CreatePointLight(viewer.world, 10);
            light->SetShadowmapSize(64);
            const auto box = CreateBox(viewer.world);
            box->SetPosition(0, 0, 3);
            const auto material = CreateMaterial();
            material->SetTexture(CreatePlainTexture(Colors::RED, 128));
            box->SetMaterial(material);
            viewer.Frame();
        }
        viewer.Frame(), viewer.Frame();
        return CountBytes();
    };
    for (auto _ : state)
    {
        // `early` is read after 100 rounds and `late` after 1000 in all, so a ratio near 1 means
        // that rounds leave nothing behind. A second iteration would start with those 1000 already
        // done.
        const double early = run(100), late = run(900);
        state.counters["MiB"] = late / (1 << 20);
        state.counters["ratio"] = late / early;
    }
}
BENCHMARK(MemoryAfterManyRounds)->Iterations(1);

}
