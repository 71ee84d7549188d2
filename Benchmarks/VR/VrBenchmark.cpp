/*
 * Times the VR system on simulated devices and watches its memory. The main function turns
 * multithreading off and equips the simulation before a benchmark opens a Set, which is a viewer
 * whose headset, eyes and first controller model are ready. The benchmarks then drive frames or
 * updates and report a ratio beside its limit as counters; they do not enforce the limit
 * themselves.
 */
#include "Benchmarks/Allocations.h"
#include "Benchmarks/Compare.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Pivot.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/VR/Hmd.h"
#include "Rendering/VR/VRSystem.h"
#include "Tests/Renderer/Props.h"
#include "Tests/VR/Installation.h"

#include <malloc.h>

using namespace Corvane;

// Everything runs on one thread. Frames are timed over all threads of the process, for a software driver has its own.

namespace
{

constexpr int SIZE = 800, UNPACED = 1000000;
constexpr VrVertex CORNERS[] = { { { 0, 0, 0 }, {}, {} }, { { 0.1f, 0, 0 }, {}, {} }, { { 0, 0.1f, 0 }, {}, {} } };
constexpr uint16_t TRIANGLE[] = { 0, 1, 2 };

void Equip(Simulation& sim)
{
    sim.width = sim.height = SIZE;
    sim.readsback = false;
    // Tangents of -1 and 1 are 45 degrees to either side, so the view is symmetrical and 90
    // degrees wide.
    for (auto& tangents : sim.tangents) std::ranges::copy(std::array{ -1.0f, 1.0f, -1.0f, 1.0f }, tangents);
    for (auto& device : sim.devices)
    {
        if (device.kind == 0) device.kind = 3;
        device.model = "wand";
    }
    // Twelve components share one part, which is a single triangle.
    sim.components["wand"].assign(12, { "part" });
    sim.models["part"] = { { CORNERS, TRIANGLE, 3, 1, -1 } };
}

/// A world whose eyes are open. The first one gets the controllers' models.
struct Set : Viewer
{
    Set() : Viewer(400, 400), hmd(GetHmd(world))
    {
        frequency = UNPACED;
        camera = nullptr;
        // Waits for what is still loading, so that it does not fall into a measured frame.
        RunUntil([&] { return hmd->controllers[0]->model && !GetCameras().empty(); });
    }

    std::vector<std::shared_ptr<Camera>> GetCameras() const { return world->cameras.Lock(); }

    void Furnish()
    {
        entities.push_back(CreateDirectionalLight(world));
        entities.back()->SetRotation(40, 30, 0);
        for (int i = 0; i < 400; ++i)
        {
            entities.push_back(CreateBox(world, 0.9f));
            // A grid of 20 by 20 around the middle, one unit apart: box 45 is at x = 5 - 9.5 =
            // -4.5 and y = 2 - 9.5 = -7.5.
            entities.back()->SetPosition(i % 20 - 9.5f, i / 20 - 9.5f, 10);
        }
    }

    double TimeFrame()
    {
        // The first frame and glFinish clear away work that is still queued, or the clock would
        // count it for the second.
        Frame(), glFinish();
        const std::clock_t start = std::clock();
        Frame(), glFinish();
        return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    }

    std::shared_ptr<Hmd> hmd;
    std::vector<std::shared_ptr<Entity>> entities;
};

void UpdateAgainstAnEmptyFrame(benchmark::State& state)
{
    constexpr int ROUNDS = 1000;
    Set set;
    const auto update = [&vr = *Render::RenderingThreadManager::Get().vr]
    {
        for (int i = 0; i < ROUNDS; ++i)
        {
            // A tiny step in each round, so that an update finds a new pose.
            Simulate([](Simulation& sim) { sim.devices[Simulation::LEFT].pose.matrix[0][3] += 1e-5f; });
            vr.Update(0.1f, 1000);
        }
    };
    // The times start high because the loop keeps the smallest, which is the one least disturbed
    // by other work. The allocations are a sum over all timed updates.
    double own = 1e9, frame = 1e9, allocated = 0;
    for (auto _ : state)
    {
        frame = std::min(frame, set.TimeFrame());
        // A round off the clock, so that what only the first updates allocate is not counted.
        update();
        const int64_t before = allocations;
        own = std::min(own, Time(update) / ROUNDS);
        allocated += allocations - before;
    }
    state.counters = { { "ratio", own / frame }, { "limit", 0.01 }, { "us", own * 1e6 }, { "allocations", allocated } };
}
BENCHMARK(UpdateAgainstAnEmptyFrame)->Iterations(10);

void EyesAgainstTwoCameras(benchmark::State& state)
{
    Set eyes, plain;
    // GetCameras gives a list of its own, so the cameras created in here do not lengthen the loop.
    // Each hidden eye is replaced by an ordinary camera with a target of SIZE by SIZE.
    for (const auto& eye : plain.GetCameras())
    {
        eye->SetHidden(true);
        const auto camera = CreateCamera(plain.world);
        camera->SetRenderTarget(CreateTextureBuffer(SIZE, SIZE));
        // Holds the camera once the loop's own pointer is gone.
        plain.entities.push_back(camera);
    }
    eyes.Furnish();
    plain.Furnish();
    double own = 1e9, other = 1e9;
    for (auto _ : state)
    {
        own = std::min(own, eyes.TimeFrame());
        other = std::min(other, plain.TimeFrame());
    }
    state.counters = { { "ratio", own / other }, { "limit", 1.15 }, { "ms", own * 1000 } };
}
BENCHMARK(EyesAgainstTwoCameras)->Iterations(10);

void MemoryAfterManyFrames(benchmark::State& state)
{
    Set set;
    set.framebuffer = CreateFramebuffer(set.window = CreateWindow(u"Small", 0, 0, 32, 32));
    for (const auto& eye : set.GetCameras()) eye->SetRenderTarget(CreateTextureBuffer(16, 16));
    const auto run = [&](int frames)
    {
        for (int i = 0; i < frames; ++i)
        {
            Simulate(
                [&](Simulation& sim)
                {
                    // Events 200 and 201 take turns for the same number, which moves on after
                    // both: frames 0 and 1 send 0, frames 2 and 3 send 1, and after 128 frames it
                    // starts over.
                    sim.events.push_back({ 200 + i % 2, Simulation::LEFT, i / 2 % 64, 0, 0 });
                    // Invalid in every third frame, so that losing and finding the controller is
                    // part of the run.
                    sim.devices[Simulation::RIGHT].pose.valid = i % 3;
                    // What gathers in the simulation's own list would look like memory that the
                    // engine keeps.
                    sim.pulses.clear();
                });
            const auto& hand = set.hmd->controllers[i % 2];
            const auto held = CreatePivot(set.world);
            hand->Rumble(VRAXIS_TRIGGER);
            held->Attach(hand);
            set.Frame();
            // In the other four of five frames the pivot is still attached when its pointer here
            // goes, so both endings are covered.
            if (i % 5 == 0) held->Detach();
        }
        const auto heap = mallinfo2();
        // Bytes in use in the allocator's arenas, and those in blocks that it mapped singly.
        return static_cast<double>(heap.uordblks + heap.hblkhd);
    };
    for (auto _ : state)
    {
        // The first is measured after 1000 frames, the second after 10000 in all. Their order
        // matters, as both runs age the same set.
        const double early = run(1000), late = run(9000);
        state.counters = { { "ratio", late / early }, { "limit", 1.05 }, { "KiB_more", (late - early) / 1024 } };
    }
}
// Once only: a second pass would start with a set that has already aged.
BENCHMARK(MemoryAfterManyFrames)->Iterations(1);

}

int main(int count, char** arguments)
{
    // Outside the installed copy this process only passes its arguments on, without the program's
    // name, and turns the result into an exit code.
    if (!IsInstalledCopy()) return RunInstalledCopy({ arguments + 1, arguments + count }) ? 0 : 1;
    SetEngineSettings({ .multithreaded = false });
    Simulate(Equip);
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
