// A script is input too: whatever it calls with whatever arguments gives a result or an error with a message.
//
// `--gtest_random_seed=N` draws other calls.

#include "Files/System.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Rendering/Statistics.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "Tests/Robustness/Caller.h"
#include "Tests/Robustness/Journal.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "Tests/Support/Viewer.h"

#include <filesystem>
#include <regex>
#include <set>

using namespace Corvane;

/// In place of GLX's own: the idle driver of Mesa 25 crashes when a context ends.
extern "C" void glXDestroyContext(void*, void*) {}

namespace
{

constexpr int REPEATS = 8, REPEATS_OF_PLAIN = 3; // of each form, and of one that takes nothing but its object
constexpr size_t CALLS_OF_SCENE = 1000;          // then too much of it is broken or out of sight, and a new one is made
constexpr size_t CALLS_OF_FRAME = 100;
constexpr size_t CALLS_OF_UPDATE = 20;

/// They start programs, delete files, wait or end the process, as the error of a script that is run does.
const std::set<std::string> LEFT_OUT = {
    "Command", "CreateProcess", "RunFile",     "OpenDir",    "Notify",    "Confirm",
    "Proceed", "RequestDir",    "RequestFile", "DeleteFile", "DeleteDir", "WaitEvent",
    "Sleep",   "Input",         "DebugBreak",  "RunScript",  "import",
};

/// Calls that belong together follow each other closely, and so meet what the others have left behind.
struct Subject
{
    const char* name;
    const char* calls;    // by their names; each belongs to the first subject that takes it
    const char* entities; // the props that most calls of `Entity` go to meanwhile
};

constexpr Subject SUBJECTS[] = {
    { "Entities", "^Entity|Component|Tween|Pivot|^ObjectClass", "all" },
    { "Physics", "Collider|Joint|Collision", "bodies" },
    { "Terrain", "^(Create)?Terrain|^MeshLayer", "terrains" },
    { "Navigation", "^(Create)?Nav", "bodies" },
    { "Brushes", "Brush|^Face", "brushes" },
    { "Models",
      "^(Load|Create)?(Model|Mesh)|^(Lod|Bone|Skeleton|Sequence|KeyFrame|Vertex)|"
      "^Create(Box|Cone|Cylinder|Plane|Sphere|CubeSphere)$",
      "models" },
    { "Cameras", "^(Create)?(Camera|Tile)|PostEffect", "cameras" },
    { "LightsAndSprites", "^\\w*(Light|Probe|Decal|Sprite|Particle)", "kinds" },
    { "Materials", "^\\w*(Material|Texture|Shader|Framebuffer|Asset|Anisotropic)", "models" },
    { "Worlds", "^\\w*(World|Scene|Map|Prefab|Stats|Pick|Hmd|Vr)", "all" },
    { "Sound", "Sound|Speaker|Hrtf", "bodies" },
    { "Pictures", "^\\w*(Pixmap|Icon|Font)", "all" },
    { "Widgets", "^\\w*(Widget|Interface|Window|Event|Timer|Button|Box|Label|Menu|Panel|Bar|Slider|Tabber|Text|Tree)",
      "cameras" },
    { "Files", "^\\w*(Stream|Buffer|Package|File|Dir|Path|Table|table)", "all" },
    { "Values", "", "all" },
};

size_t FindSubject(const std::string& name)
{
    static std::map<std::string, size_t> known;
    static const auto patterns = []
    {
        std::vector<std::regex> list;
        for (const Subject& subject : SUBJECTS) list.emplace_back(subject.calls);
        return list;
    }();
    const std::string head = name.substr(0, name.find_first_of(":.["));
    const auto [entry, added] = known.try_emplace(head, 0);
    while (added && !std::regex_search(head, patterns[entry->second])) entry->second++;
    return entry->second;
}

/// Ends the call as `RuntimeError` would, but before its message box.
bool SkipMessageBox(const Event& event, std::shared_ptr<Object>)
{
    throw RuntimeException(event.text.ToUtf8());
}

/// The driver takes all commands but makes no pixels, for which it would compile shaders for minutes. GALLIUM_NOOP=0
/// lets it. With its own thread, which it only has when idle like this, Mesa 22 crashes in any program that uploads
/// much with `glNamedBufferSubData`.
const int IDLE_DRIVER = setenv("GALLIUM_NOOP", "1", false) | setenv("GALLIUM_THREAD", "0", false);

class BadInput : public testing::TestWithParam<size_t>
{
protected:
    void SetUp() override
    {
        setenv("all_proxy", "http://127.0.0.1:1", true); // no download gets anywhere
        CatchErrors();
    }

    /// The newest listener is asked first, and one that stops this event ends the process.
    void CatchErrors() { ListenEvent(EVENT_ERROR, nullptr, SkipMessageBox, listening); }

    void TearDown() override
    {
        Journal::Note("the end of the script");
        ResetLua();
        world = nullptr;
        Journal::End();
        std::filesystem::current_path(start);
    }

    /// Positions in the list of calls: the subject's own, and some of all others among them.
    std::vector<size_t> Plan()
    {
        const std::vector<Call> calls = ListCalls(GetLuaState());
        std::vector<size_t> plan, ofentities;
        for (size_t i = 0; i < calls.size(); i++)
        {
            const auto& parameters = calls[i].parameters;
            const bool plain = parameters.empty() || (parameters.size() == 1 && parameters[0].kind == LuaKind::VALUE);
            if (FindSubject(calls[i].name) == GetParam())
                plan.insert(plan.end(), plain ? REPEATS_OF_PLAIN : REPEATS, i);
            if (calls[i].name.starts_with("EntityClass")) ofentities.push_back(i);
        }
        for (int i = 0; i < 150; i++) plan.push_back(ofentities[random() % ofentities.size()]);
        for (int i = 0; i < 100; i++) plan.push_back(random() % calls.size());
        std::erase_if(plan, [&](size_t i) { return LEFT_OUT.contains(calls[i].name); });
        for (size_t i = plan.size(); i > 1; i--) std::swap(plan[i - 1], plan[random() % i]);
        return plan;
    }

    void SetScene()
    {
        Journal::Note("a new scene");
        ResetLua();
        world = CreateWorld();

        const auto folder = start / (SUBJECTS[GetParam()].name + std::to_string(++scenes));
        std::filesystem::create_directory(folder);
        std::filesystem::current_path(folder);

        SetLuaGlobal("world", world);
        SetLuaGlobal("camera", CreateCamera(world));
        const auto terrain = CreateTerrain(world, 64);
        SetLuaGlobal("terrain", terrain);
        const auto meshlayer = terrain->AddMeshLayer(CreateBox(nullptr), 8); // which no script can make
        meshlayer->SetSeed(seed);                                            // not the clock's; also that of `Random`
        SetLuaGlobal("meshlayer", meshlayer);
        SetLuaGlobal("focus", SUBJECTS[GetParam()].entities);
        ASSERT_TRUE(RunLua("dofile(os.getenv('PROJECT_FOLDER') .. '/Tests/Robustness/Props.lua')"));
    }

    void Render(World& shown)
    {
        try
        {
            shown.Render(viewer.framebuffer, false, 60);
        }
        catch (const RuntimeException&) // of a hook or a listener
        {
        }
    }

    void Update()
    {
        Journal::Note("an update");
        RunLua("UpdateWorlds()"); // a component may raise errors
        Render(*world);
    }

    /// Meanwhile the script's world rests, or its hooks would run as often as chance has it. Worlds are drawn in turn:
    /// when a new one has been, the script's has too.
    void WaitForFrame()
    {
        Journal::Note("a frame");
        const auto next = CreateWorld();
        const auto camera = CreateCamera(next);
        next->RecordStats(true);
        while (next->renderstats.cameras == 0) Render(*next); // the journal sets the limit
    }

    void Play(std::span<const size_t> plan)
    {
        ASSERT_NO_FATAL_FAILURE(SetScene());
        const std::vector<Call> calls = ListCalls(GetLuaState());
        Caller caller(GetLuaState(), viewer.window.get());
        for (size_t done = 1; done <= plan.size(); done++)
        {
            const Call& call = calls[plan[done - 1]];
            const Caller::Outcome outcome = caller.Make(call, random());
            EXPECT_NE(outcome, Caller::Outcome::SILENT_ERROR) << call.name;
            if (call.name.find("Listen") != std::string::npos) CatchErrors();
            results += outcome == Caller::Outcome::RESULT;
            if (done % CALLS_OF_UPDATE == 0 || done == plan.size()) Update();
            if (done % CALLS_OF_FRAME == 0 || done == plan.size()) WaitForFrame();
        }
    }

    const std::filesystem::path start = std::filesystem::current_path();
    const std::shared_ptr<Object> listening = std::make_shared<Object>();
    const int seed = GTEST_FLAG_GET(random_seed);
    std::mt19937 random{ static_cast<uint32_t>(seed * std::size(SUBJECTS) + GetParam()) };
    PrintLog log;
    Viewer viewer{ 64, 48 };
    std::shared_ptr<World> world; // the script's
    int scenes = 0;
    size_t results = 0;
};

}

TEST_P(BadInput, GivesResultsOrErrors)
{
    Journal::Begin(std::string(SUBJECTS[GetParam()].name) + " with seed " + std::to_string(seed));
    const std::vector<size_t> plan = Plan();
    for (size_t first = 0; first < plan.size() && !HasFatalFailure(); first += CALLS_OF_SCENE)
        Play(std::span(plan).subspan(first, std::min(CALLS_OF_SCENE, plan.size() - first)));
    EXPECT_GT(results, plan.size() / 2) << "Most calls should get through.";
}

INSTANTIATE_TEST_SUITE_P(, BadInput, testing::Range<size_t>(0, std::size(SUBJECTS)),
                         [](const auto& test) { return std::string(SUBJECTS[test.param].name); });
