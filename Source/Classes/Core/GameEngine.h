#pragma once

#include "Core/Event.h"
#include "Core/IDSystem.h"
#include "Core/Thread.h"
#include "Core/WeakList.h"
#include "Core/WeakSet.h"
#include "Table/Table.h"

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

namespace Corvane
{

class Bone;
class Buffer;
class Entity;
class Loader;
class Material;
class Mesh;
class Package;
class PostEffect;
class Shader;
class ShaderFamily;
class Skeleton;
class Speaker;
class Texture;
class Timer;
class Window;
class World;

/// What can be chosen before the engine starts.
struct EngineSettings
{
    bool multithreaded = true;
};

/// Has an effect only before the first `GameEngine::Get`.
bool SetEngineSettings(const EngineSettings& settings);

/// Ends the process at once: output is flushed, no thread is waited for, no destructor runs. A global `std::ofstream`
/// loses its text, also when a program returns from `main` or calls `exit` once the engine exists: close it before.
[[noreturn]] void EndProcess(int code);

namespace Animation
{
class AnimationThreadManager;
}

namespace Culling
{
class CullingThreadManager;
}

namespace Physics
{
class PhysicsShape;
class PhysicsThreadManager;
}

namespace Render
{
class RenderingThreadManager;
}

namespace Core
{

class BufferPool;
class Plugin;
struct EventSystem;
std::shared_ptr<EventSystem> CreateEventSystem();

/// The one engine object of the process. It owns what is engine-wide and is never destroyed.
///
///     auto engine = GameEngine::Get(); // made by the first call
///
/// No shared pointer owns it. The thread that made it is the main thread: it handles the window system's messages and
/// runs scripts.
class GameEngine : public Object
{
public:
    static GameEngine* Get();

    bool IsMainThread() const { return std::this_thread::get_id() == mainthread; }

    /// The loaded packages and plug-ins that somebody still owns, oldest first.
    std::vector<std::shared_ptr<Package>> GetPackages();
    std::vector<std::shared_ptr<Plugin>> GetPlugins();

    /// Counts bytes of pixels that have joined the commands for the rendering thread, which wait for the next
    /// `World::Render`. In a program that does not render, or not any more, those would pile up for ever: then they go
    /// at once.
    void RelieveRenderingBatch(uint64_t pixels = 0);
    void FlushTextures(); ///< the last step before they go

    /// Copies bone matrices (`count` entries of 16 bytes, at most 256) into a skeleton's slot of the animation buffer.
    void WriteAnimationBuffer(int slot, const void* entries, int count);

    bool multithreaded = true;
    const std::shared_ptr<EventSystem> events = CreateEventSystem(); // listeners and queue

    // Each worker starts with the first commands that it is given.
    std::shared_ptr<Culling::CullingThreadManager> cullingmanager;
    std::shared_ptr<Render::RenderingThreadManager> renderingmanager;
    std::array<std::shared_ptr<Animation::AnimationThreadManager>, 64> animationmanagers;

    std::vector<std::shared_ptr<Loader>> textureloaders, soundloaders, modelloaders, materialloaders;
    std::shared_ptr<BufferPool> bufferpool;

    const std::shared_ptr<Mutex> packagelock = CreateMutex(), pluginlock = CreateMutex();
    std::vector<std::weak_ptr<Package>> packages; // under packagelock
    std::vector<std::weak_ptr<Plugin>> plugins;   // under pluginlock
    std::vector<WString> overlays;                // folders that are searched before the disk, the last one first

    std::map<int64_t, std::weak_ptr<Timer>> timers; // by the platform's timer
    IDSystem timerids;

    std::vector<std::weak_ptr<Window>> windows;
    std::map<uint64_t, std::weak_ptr<Window>> windowmap; // by the window system's id
    bool suppresssuperkey = true; // keeps the left Super key from the desktop while a fullscreen window is active

    std::shared_ptr<Buffer> animationbuffer; // 4096 bytes for each skeleton slot
    int pendinguploads = 0;
    int skeletonslots = 0; // handed out so far

    WeakList<World> worlds;
    std::vector<std::shared_ptr<Physics::PhysicsThreadManager>> physicsmanagers; // of the worlds that live

    // Colliders die on any thread, their shapes on that of the next world that steps.
    std::mutex releasedshapeslock;
    std::vector<std::shared_ptr<Physics::PhysicsShape>> releasedPhysicsShapes;

    WeakSet<Mesh> reshapedmeshes; // whose models have boxes that may not fit them any more
    WeakSet<Bone> ladenbones;     // to which something has been attached

    // What the next `World::Render` sends to the rendering thread.
    WeakSet<Mesh> modifiedmeshes;
    WeakSet<Skeleton> pendingskeletons; // with bone data that is not in the animation buffer yet
    WeakSet<Texture> pendingtextures;
    uint64_t pendingpixels = 0; // bytes

    // What all worlds draw with. Made on first need.
    std::shared_ptr<Material> defaultmaterial, default2dmaterial, spritematerial;
    std::shared_ptr<ShaderFamily> unlitfamily;
    std::shared_ptr<Mesh> placeholdermesh;
    std::shared_ptr<PostEffect> refractioneffect;
    std::shared_ptr<Shader> meshlayercullingshader;
    bool hasrendered = false;   // a world's `Render` has run
    int updatessincerender = 0; // of all worlds

    WeakSet<Speaker> soundspeakers; // that `Sound::Play` has started
    WeakSet<Entity> soundentities;  // that have speakers of their own

    std::atomic<bool> vrrequested = false; // read by the rendering thread when it starts
    bool vractive = false;                 // a headset has been found

    quillmere::table settings; // "project" of Corvane.json, completed with defaults

private:
    GameEngine() = default;
    static void Create();
    void Initialize();
    void LoadProject();

    const std::thread::id mainthread = std::this_thread::get_id();
};

}

using Core::GameEngine;

/// Imports every script below a folder.
void ImportScriptFolder(const WString& folder);

}
