// What scripts make and drop is freed in time, though to Lua's collector every engine object is one small box.

#include "Core/GameEngine.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <random>

#include <malloc.h>
#include <sys/resource.h>

using namespace Corvane;

namespace
{

long CountEntries(const char* folder)
{
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

size_t GetMegabytes()
{
    const auto info = mallinfo2();
    return (info.uordblks + info.hblkhd) >> 20;
}

/// At most so many files may be open, for the length of a test.
class FileLimit
{
public:
    explicit FileLimit(rlim_t count)
    {
        getrlimit(RLIMIT_NOFILE, &old);
        const rlimit limit{ count, old.rlim_max };
        setrlimit(RLIMIT_NOFILE, &limit);
    }
    ~FileLimit() { setrlimit(RLIMIT_NOFILE, &old); }

private:
    rlimit old;
};

class Garbage : public testing::Test
{
protected:
    void TearDown() override { ResetLua(); }
};

}

/// The first test: a program that has never rendered, as a converter of models. Nothing calls for the pixels.
TEST_F(Garbage, OfTexturesIsFreedWithoutAPicture)
{
    ASSERT_FALSE(GameEngine::Get()->hasrendered);
    const size_t before = GetMegabytes();
    EXPECT_TRUE(RunLua("local pixmap = CreatePixmap(1024, 1024) "
                       "for i = 1, 200 do CreateTexture(TEXTURE_2D, 1024, 1024, TEXTURE_RGBA, { pixmap }) end"));
    EXPECT_LT(GetMegabytes(), before + 400);
}

/// As a tool that only looks into models: no step and no picture submits what the threads are told.
TEST_F(Garbage, OfEntitiesIsFreedWithoutAStep)
{
    ASSERT_FALSE(GameEngine::Get()->hasrendered);
    const size_t before = GetMegabytes();
    EXPECT_TRUE(RunLua("local world = CreateWorld() for i = 1, 20000 do CreateBox(world) end"));
    EXPECT_LT(GetMegabytes(), before + 40);
}

/// What a loop makes besides would bring the collector, too.
TEST_F(Garbage, OfOneClassAloneIsFreed)
{
    ASSERT_TRUE(
        RunLua("ball = CreateSphere(nil, 0.5, 32) world = CreateWorld() text = ('a line\\n'):rep(50000) "
               "window = CreateWindow('', 0, 0, 99, 99, GetDisplays()[1]) root = CreateInterface(window).background "
               "function Write(widget) widget:SetText(text) widget:SetParent(nil) end"));
    for (const std::string make :
         { "CreateMeshCollider(ball)", "CreateNavMesh(world, 4, 1, 1)", "Write(CreateTextArea(0, 0, 9, 9, root))" })
    {
        const size_t before = GetMegabytes();
        EXPECT_TRUE(RunLua("for i = 1, 300 do " + make + " end"));
        EXPECT_LT(GetMegabytes(), before + 60) << make;
    }
}

/// Each takes time in every step or frame until it goes.
TEST_F(Garbage, OfAgentsCamerasAndTilesIsFreedSoon)
{
    ASSERT_TRUE(RunLua(R"(
        world = CreateWorld()
        navmesh, camera = CreateNavMesh(world, 4, 1, 1), CreateCamera(world)
        function CountLeft(create, ...)
            local made, count = setmetatable({}, { __mode = "k" }), 0
            for i = 1, 5000 do made[create(...)] = true end
            for _ in pairs(made) do count = count + 1 end
            return count
        end)"));
    EXPECT_TRUE(RunLua("assert(CountLeft(CreateNavAgent, navmesh) < 1000)"));
    EXPECT_TRUE(RunLua("assert(CountLeft(CreateTile, camera, 9, 9) < 1000)"));
    EXPECT_TRUE(RunLua("assert(CountLeft(CreateCamera, world) < 100)")); // each draws all that there is
}

/// In a world of many things, beside which one camera more takes little time.
TEST_F(Garbage, OfCamerasIsFreedWithTheirPictures)
{
    ASSERT_TRUE(RunLua(R"(
        world, things = CreateWorld(), {}
        for i = 1, 9000 do things[i] = CreatePivot(world) end
        framebuffer = CreateFramebuffer(CreateWindow("", 0, 0, 640, 480, GetDisplays()[1]))
        function Show(count)
            for i = 1, 5 * count do
                if i % 5 == 1 then CreateCamera(world):SetMsaa(4) end
                world:Update()
                world:Render(framebuffer, false)
            end
        end
        Show(5))"));
    const size_t before = GetMegabytes();
    EXPECT_TRUE(RunLua("Show(40)")); // of 9 MB each
    EXPECT_LT(GetMegabytes(), before + 120);
}

TEST_F(Garbage, OfAllClassesStaysLevel)
{
    constexpr int STEPS = 20; // of each class in a row
    ASSERT_TRUE(RunLua("dofile(os.getenv('PROJECT_FOLDER') .. '/Tests/Scripting/Garbage.lua') names = {} "
                       "for name in pairs(makers) do names[#names + 1] = name end table.sort(names)"));
    auto names = GetLuaGlobal<std::vector<std::string>>("names");
    ASSERT_FALSE(names.empty());
    const PrintLog log;

    struct Use // the most of a round
    {
        size_t megabytes = 0;
        long files = 0, threads = 0;
        double seconds = 0; // of all its steps
    };
    std::vector<Use> rounds;
    for (const int seed : { 1, 2, 3 })
    {
        std::shuffle(names.begin(), names.end(), std::mt19937(seed));
        Use& use = rounds.emplace_back();
        for (const std::string& name : names)
        {
            EXPECT_TRUE(RunLua("seconds = Litter('" + name + "', " + std::to_string(STEPS) + ")")) << name;
            use.megabytes = std::max(use.megabytes, GetMegabytes());
            use.files = std::max(use.files, CountEntries("/proc/self/fd"));
            use.threads = std::max(use.threads, CountEntries("/proc/self/task"));
            use.seconds += GetLuaGlobal<double>("seconds");
        }
    }
    const Use &early = rounds[1], &late = rounds[2]; // the first one fills caches
    EXPECT_LE(late.megabytes, early.megabytes * 2);  // some pixels wait for the renderer, more or less of them
    EXPECT_LT(late.files, early.files + 50);
    EXPECT_LT(late.threads, early.threads + 10);
    EXPECT_LT(late.seconds, early.seconds * 2 + 0.1); // a busy machine
    EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
}

/// Where much is held, what little is garbage would not be collected by itself.
TEST_F(Garbage, GivesWayWhereNothingIsLeft)
{
    const FileLimit limit(CountEntries("/proc/self/fd") + 60);
    const PrintLog log;
    EXPECT_TRUE(RunLua(R"(
        local function list() return ReadFile("file") and LoadDir(".")[1] end
        for _, open in ipairs { WriteFile, ReadFile, OpenFile, io.open, io.lines, list } do
            for i = 1, 70 do assert(open("file"), i) end
        end)"));
    EXPECT_THAT(log.GetErrors(), testing::IsEmpty());

    struct Case
    {
        const char *take, *error;
    };
    for (const auto& [take, error] :
         { Case{ "local file = ReadFile('file') return file", "Error: Too many files are open." },
           { "local speaker = CreateSpeaker() speaker:SetSpatialization(1) "
             "return speaker:GetSpatialization() == 1 and speaker", // one without a voice forgets it
             "Error: All voices of the sound device are in use." } })
    {
        EXPECT_TRUE(RunLua(std::string("function Take() ") + take + R"( end
            local held = {}
            repeat held[#held + 1] = Take() until not Take())"))
            << take;
        EXPECT_EQ(log.Count(error), 1);
        EXPECT_TRUE(RunLua("assert(CreateFileSystemWatcher('.') and Take())")) << take;
    }
}

/// A long collection that helps does not keep the next one from being tried.
TEST_F(Garbage, GivesWayAgainAndAgain)
{
    const FileLimit limit(CountEntries("/proc/self/fd") + 60);
    const PrintLog log;
    EXPECT_TRUE(RunLua(R"(
        for round = 1, 4 do
            local held = { setmetatable({}, { __gc = function() Sleep(150) end }) }
            repeat held[#held + 1] = WriteFile("file") until #held > 50
            held = nil
            local files = {}
            for i = 1, 50 do files[i] = assert(ReadFile("file"), round) end
            files = nil
            assert(CreateFileSystemWatcher("."), round)
        end)"));
    EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
}
