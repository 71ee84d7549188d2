#include "Benchmarks/Compare.h"
#include "Tests/Support/Script.h"

using namespace Corvane;

namespace
{

constexpr int STEPS = 600; // ten seconds of play

/// A level of moving things, in which each step also runs a line of script.
class Play
{
public:
    explicit Play(const std::string& line)
    {
        const std::string setup = R"(
            local world, level = CreateWorld(), {}
            for i = 1, 1000 do
                level[i] = CreatePivot(world)
                level[i]:AddComponent({ name = "Mover", Update = function(self) self.entity:Turn(0, 1, 0) end })
            end
            function Play(steps)
                for i = 1, level and steps do
                    LINE
                    world:Update(1000000)
                end
            end)";
        EXPECT_TRUE(RunLua(std::string(setup).replace(setup.find("LINE"), 4, line)));
        play = GetGlobalReference("Play");
    }

    void Run()
    {
        if (!CallLuaFunction(*LuaRead<LuaFunction>(GetLuaState(), play), { LuaWrap(GetLuaState(), STEPS) }))
            std::abort();
    }

private:
    LuaObject play;
};

/// What the script drops in each step costs little more than making it.
void Drop(benchmark::State& state, const char* line)
{
    Play with(line), without("");
    with.Run();
    Compare(
        state, 1.4, [&] { with.Run(); }, [&] { without.Run(); });
}

}

BENCHMARK_CAPTURE(Drop, Components, "CreatePivot(world):AddComponent({ name = 'Spark', Update = function() end })");
BENCHMARK_CAPTURE(Drop, Pictures, "CreatePixmap(512, 512)");
BENCHMARK_CAPTURE(Drop, Files, "ReadFile('/etc/passwd')");
