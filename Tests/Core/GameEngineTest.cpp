#include "Core/GameEngine.h"
#include "Core/Thread.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>
#include <sstream>
#include <thread>

using namespace Corvane;

namespace
{

/// The engine starts once a process, so each of these tests makes one of its own.
class EngineStart : public testing::Test
{
protected:
    EngineStart()
    {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        std::filesystem::create_directories("start");
        std::filesystem::remove("start/Corvane.json");
    }
};

void CheckSettings(const char* project, const std::string& command, const std::string& arguments)
{
    std::filesystem::current_path("start");
    if (project) std::ofstream("Corvane.json") << project;
    quillmere::table& settings = GameEngine::Get()->settings;
    const bool right =
        settings["luaErrorCommand"].text == command && settings["luaErrorCommandArguments"].text == arguments;
    std::exit(right ? 0 : 1);
}

}

TEST_F(EngineStart, ReadsTheProjectFile)
{
    const std::string arguments = "-g \"$CurrentFile\":$CurrentLine \"$BaseDir\"";
    const struct
    {
        const char* project;
        std::string command, arguments;
    } cases[] = {
        { nullptr, "code", arguments },
        { "{\"project\": {\"luaErrorCommand\": \"kate\", \"other\": 1}}", "kate", arguments },
        { "{\"project\": {\"luaErrorCommand\": 5, \"luaErrorCommandArguments\": \"-x\"}}", "code", "-x" },
        { "{\"project\": 5}", "code", arguments },
        { "{\"project\": ", "code", arguments },
        { "[1, 2]", "code", arguments },
        { "{}", "code", arguments },
    };
    for (const auto& test : cases)
    {
        EXPECT_EXIT(CheckSettings(test.project, test.command, test.arguments), testing::ExitedWithCode(0), "")
            << (test.project ? test.project : "no file");
    }
}

TEST_F(EngineStart, KeepsExitCodeAndOutput)
{
    const auto end = [](void (*function)(int))
    {
        if (!std::freopen("start/output.txt", "w", stdout)) return;
        const auto worker = CreateThread([] { Sleep(60000); }); // nobody waits for it
        Print(u"last line");
        function(7);
    };
    for (void (*const function)(int) : std::initializer_list<void (*)(int)>{ &std::exit, &EndProcess })
    {
        EXPECT_EXIT(end(function), testing::ExitedWithCode(7), "");
        std::stringstream output;
        output << std::ifstream("start/output.txt").rdbuf();
        EXPECT_TRUE(output.str().ends_with("last line\n")) << output.str();
    }
}

#ifdef __SANITIZE_ADDRESS__
TEST_F(EngineStart, LeaksAreStillFound)
{
    const auto leak = []
    {
        GameEngine::Get();
        [[maybe_unused]] static int* volatile kept = new int[100];
        kept = nullptr;
        std::exit(0);
    };
    EXPECT_EXIT(
        leak(), [](int status) { return status != 0; }, "detected memory leaks");
}
#endif

TEST(GameEngine, EveryManagerHasAWorker)
{
    GameEngine* engine = GameEngine::Get();
    std::vector<std::shared_ptr<Core::ThreadManager>> managers = { engine->cullingmanager, engine->renderingmanager };
    managers.insert(managers.end(), engine->animationmanagers.begin(), engine->animationmanagers.end());
    std::mutex mutex;
    std::set<std::thread::id> workers;
    for (const auto& manager : managers)
    {
        manager->AddCommand([&] { std::lock_guard guard(mutex); workers.insert(std::this_thread::get_id()); });
        manager->Submit();
    }
    for (const auto& manager : managers) manager->Finish();
    EXPECT_EQ(workers.size(), 66u);
    EXPECT_EQ(engine->animationmanagers[63]->index, 63);
}

TEST(GameEngine, AnimationBufferHoldsWhatIsWritten)
{
    GameEngine* engine = GameEngine::Get();
    const std::vector<char> entries(300 * 16, 7);
    engine->WriteAnimationBuffer(-1, entries.data(), 1);
    EXPECT_FALSE(engine->animationbuffer);
    engine->WriteAnimationBuffer(31, entries.data(), 1);
    EXPECT_EQ(engine->pendinguploads, 2);
    Buffer& buffer = *engine->animationbuffer;
    EXPECT_EQ(buffer.GetSize(), 131072);
    engine->WriteAnimationBuffer(70, entries.data(), 300); // more than a slot holds
    EXPECT_EQ(buffer.GetSize(), 2 * 262144);

    const auto byte = [&](int slot, int offset) { return buffer.PeekByte(slot * 4096 + offset); };
    EXPECT_EQ(byte(31, 15), 7);
    EXPECT_EQ(byte(70, 0), 7);
    EXPECT_EQ(byte(70, 4095), 7);
    for (const int slot : { 0, 32, 71, 127 })
    {
        EXPECT_EQ(byte(slot, 0), 0);
        EXPECT_EQ(byte(slot, 7), 0x3C) << "the half floats 0, 0, 0, 1";
    }
}
