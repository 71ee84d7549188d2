#include "Core/GameEngine.h"

#include "Core/Timer.h"
#include "Core/Weight.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "GUI/Window.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/Loader.h"
#include "Models/Animation/AnimationThreadManager.h"
#include "Platform/Exit.h"
#include "Platform/FileSystem.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Scripting/VirtualMachine.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <utility>

namespace Corvane
{

namespace
{

EngineSettings enginesettings;

constinit std::recursive_mutex creation;
GameEngine* instance = nullptr; // from the constructor on, under the lock
constinit std::atomic<GameEngine*> complete = nullptr;

template<class T>
std::vector<std::shared_ptr<T>> GetLiving(const std::vector<std::weak_ptr<T>>& list, Mutex& lock)
{
    std::vector<std::shared_ptr<T>> living;
    std::lock_guard guard(lock);
    for (const auto& entry : list)
    {
        if (auto object = entry.lock()) living.push_back(std::move(object));
    }
    return living;
}

/// Fills what is new with the half floats 0, 0, 0, 1.
void GrowAnimationBuffer(Buffer& buffer, uint64_t size)
{
    constexpr uint64_t LAST_ROW = 0x3C00'0000'0000'0000;
    const uint64_t oldsize = buffer.GetSize();
    if (!buffer.Resize(size)) return;
    auto rows = reinterpret_cast<uint64_t*>(buffer.Data());
    std::fill(rows + oldsize / sizeof(uint64_t), rows + size / sizeof(uint64_t), LAST_ROW);
}

}

bool SetEngineSettings(const EngineSettings& settings)
{
    enginesettings = settings;
    return true;
}

void EndProcess(int code)
{
    Platform::Exit(code);
}

GameEngine* GameEngine::Get()
{
    if (GameEngine* engine = complete.load(std::memory_order_acquire)) return engine;

    std::lock_guard guard(creation); // recursive: what starts up asks for the half-built engine
    static bool attempted = false;
    if (!std::exchange(attempted, true))
    {
        Create();
        complete = instance;
    }
    return instance;
}

void GameEngine::Create()
{
    instance = new GameEngine;
    instance->Initialize();
    Platform::CatchNormalExit(); // engine threads must not outlive what they work on
    instance->LoadProject();
    instance->multithreaded = enginesettings.multithreaded;
    instance->renderingmanager->SetSingleThreaded(!instance->multithreaded);
    instance->cullingmanager->SetSingleThreaded(!instance->multithreaded);
}

void GameEngine::Initialize()
{
    Platform::SetHandleShortage([](const std::function<bool()>& open) { Take(Resource::HANDLES, open); });
    RegisterWindowClasses();
    cullingmanager = std::make_shared<Culling::CullingThreadManager>();
    renderingmanager = std::make_shared<Render::RenderingThreadManager>(cullingmanager);
    for (int i = 0; i < static_cast<int>(animationmanagers.size()); ++i)
        animationmanagers[i] = std::make_shared<Animation::AnimationThreadManager>(i);
    AddLoaders(*this);
    bufferpool = std::make_shared<Core::BufferPool>();
}

void GameEngine::LoadProject()
{
    quillmere::table file = LoadTable(CurrentDir() + u"/Corvane.json");
    settings = file.IsObject() && file["project"].IsObject() ? file["project"] : quillmere::table();

    const std::pair<const char*, const char*> defaults[] = {
        { "luaErrorCommand", "code" },
        { "luaErrorCommandArguments", "-g \"$CurrentFile\":$CurrentLine \"$BaseDir\"" },
    };
    for (const auto& [key, value] : defaults)
    {
        if (!settings[key].IsString()) settings[key] = value;
    }
}

std::vector<std::shared_ptr<Package>> GameEngine::GetPackages()
{
    return GetLiving(packages, *packagelock);
}

std::vector<std::shared_ptr<Core::Plugin>> GameEngine::GetPlugins()
{
    return GetLiving(plugins, *pluginlock);
}

/// New pictures and meshes would pile up while the renderer is held up. The first ones may take their time: they are
/// perhaps a whole level's, whose meshes count for the frame after that of its pictures.
static void AwaitPixels(GameEngine& engine)
{
    constexpr uint64_t MOST_BYTES = 8 << 20;
    constexpr double PATIENCE = 1000; // the program still answers, if slowly

    struct Frame
    {
        std::weak_ptr<void> command; // which holds it until the renderer has taken the pixels
        uint64_t bytes;
    };
    static std::deque<Frame> frames;
    const auto isbehind = []
    {
        while (!frames.empty() && frames.front().command.expired()) frames.pop_front();
        uint64_t bytes = 0;
        for (size_t i = 2; i < frames.size(); ++i) bytes += frames[i].bytes;
        return bytes > MOST_BYTES;
    };

    if (engine.pendingpixels == 0) return;
    for (const double end = PreciseMillisecs() + PATIENCE; isbehind() && PreciseMillisecs() < end;) Sleep(1);
    const auto receipt = std::make_shared<char>();
    frames.push_back({ receipt, engine.pendingpixels });
    engine.renderingmanager->AddCommand([receipt] {});
}

/// The window keeps its picture meanwhile: only a frame brings what is new to its place.
void GameEngine::RelieveRenderingBatch(uint64_t pixels)
{
    constexpr size_t LIMIT = 10000;
    constexpr uint64_t PIXELS = 32 << 20, MOST_PIXELS = 1 << 30;
    constexpr int PAUSE = 100; // more than a game needs to catch up between two frames
    pendingpixels += pixels;
    const bool renders = hasrendered && updatessincerender <= PAUSE;
    if (pendingpixels <= (renders ? MOST_PIXELS : PIXELS) && (renders || renderingmanager->CountCommands() <= LIMIT))
        return;
    FlushTextures();
    Post(renderingmanager, &Render::RenderingThreadManager::Pause);
    renderingmanager->Submit();
}

void GameEngine::FlushTextures()
{
    AwaitPixels(*this);
    for (const auto& texture : pendingtextures.Take()) texture->FlushPixels();
    pendingpixels = 0;
}

void GameEngine::WriteAnimationBuffer(int slot, const void* entries, int count)
{
    constexpr int64_t SLOT_SIZE = 4096, ENTRY_SIZE = 16, FIRST_SLOTS = 32, SLOT_STEP = 64;

    if (slot < 0) return;
    pendinguploads = 2;
    if (!animationbuffer)
    {
        animationbuffer = std::make_shared<Buffer>();
        GrowAnimationBuffer(*animationbuffer, FIRST_SLOTS * SLOT_SIZE);
    }
    const int64_t offset = slot * SLOT_SIZE;
    if (offset + SLOT_SIZE > static_cast<int64_t>(animationbuffer->GetSize()))
    {
        const int64_t slots = std::max<int64_t>(skeletonslots, slot + int64_t(1));
        GrowAnimationBuffer(*animationbuffer, (slots + SLOT_STEP - 1) / SLOT_STEP * SLOT_STEP * SLOT_SIZE);
    }
    animationbuffer->Poke(offset, entries, std::clamp<int64_t>(count * ENTRY_SIZE, 0, SLOT_SIZE));
}

void ImportScriptFolder(const WString& folder)
{
    for (const WString& name : LoadDir(folder))
    {
        const WString path = folder + u"/" + name;
        const int type = FileType(path);
        if (type == 1 && ExtractExt(path).Lower() == u"lua") import(path);
        if (type == 2) ImportScriptFolder(path);
    }
}

}
