#pragma once

#include "Core/ThreadManager.h"
#include "Core/WString.h"
#include "Core/WeakList.h"
#include "Core/WeakSet.h"
#include "Entities/PickInfo.h"
#include "Math/Geometry/Aabb.h"
#include "Math/Vectors/Vec4.h"
#include "Physics/Collision.h"
#include "World/EntityIndex.h"

#include <array>
#include <map>
#include <unordered_map>
#include <vector>

namespace Corvane
{

class Camera;
class DirectionalLight;
class Framebuffer;
class Light;
class Material;
class NavMesh;
class ParticleEmitter;
class PostEffect;
class Skeleton;
class Terrain;
class Texture;
class Tween;
struct AnimationStats;
struct PhysicsStats;
struct RenderStats;

namespace Animation
{
class AnimSkeleton;
}

namespace Core
{
class Clock;
class OctreeNode;
}

namespace Physics
{
class PhysicsThreadManager;
class PhysicsWorld;
struct PhysicsCollisionRecord;
}

namespace Render
{
class RenderWorld;
}

enum EnvironmentMap : int32_t
{
    ENVIRONMENTMAP_BACKGROUND = 0,
    ENVIRONMENTMAP_DIFFUSE = 1,
    ENVIRONMENTMAP_SPECULAR = 2,
    ENVIRONMENTMAP_BRDF = 3, // the look-up table that the first frame loads
};

using EntityCallback = void (*)(std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra);

/// One scene: its entities, its physics, its time and what it looks like.
///
///     auto world = CreateWorld();
///     auto camera = CreateCamera(world);
///     auto box = CreateBox(world);
///     while (!window->Closed())
///     {
///         world->Update();
///         world->Render(framebuffer);
///     }
///
/// A world owns none of its entities. They enter themselves into its registries, and into its queues when they change;
/// `Update`, `Render` and the queries work those off. So what rests costs nothing. For the main thread.
class World : public Object
{
public:
    ~World() override;

    /// One step of the game: hooks, particles, the result of the last physics step, animation, components; then the
    /// next physics step begins. While paused, it ends after the particles. A call from inside itself does nothing.
    void Update(int frequency = 60, int threads = 0, int iterations = 1, int substeps = 1);

    /// Hands a frame to the rendering thread, at the pace of the last `Update`'s frequency. Only this moves time.
    void Render(std::shared_ptr<Framebuffer> framebuffer, bool vsync = true, int maxframerate = 0);

    // Time.
    uint64_t GetTime() const; ///< milliseconds since the first frame, without the pauses
    float GetSpeed() const { return 60.0f / frequency; }
    void Pause();
    void Resume();
    bool GetPaused() const;

    // Finding entities.
    std::vector<std::shared_ptr<Entity>> GetEntities(); ///< oldest first
    std::shared_ptr<Entity> GetEntity(const String& uuid) const { return uuids.Find(uuid); }
    std::vector<std::shared_ptr<Entity>> GetTaggedEntities(const WString& tag); ///< whatever its letter case
    std::vector<std::shared_ptr<Entity>> GetEntitiesInArea(const Vec3& min, const Vec3& max); ///< those without parent
    void ForEachEntityInArea(const Aabb& area, EntityCallback callback, std::shared_ptr<Object> extra = nullptr);
    void ForEachEntityInArea(const Aabb& area, const LuaFunction& function, std::shared_ptr<Object> extra = nullptr);
    PickInfo Pick(const Vec3& p0, const Vec3& p1, float radius = 0, bool closest = false, PickFilter filter = nullptr,
                  std::shared_ptr<Object> extra = nullptr);
    PickInfo Pick(float x0, float y0, float z0, float x1, float y1, float z1, float radius = 0, bool closest = false,
                  PickFilter filter = nullptr, std::shared_ptr<Object> extra = nullptr);

    // Space.
    void SetOctreeSize(float size); ///< of the cube in which queries are fast; 1024 at first
    void UpdateOctree();            ///< places the entities that have moved
    void FlushTerrainEdits();
    void FlushNavObstacles();                          ///< tells the navigation meshes where obstacles have arrived
    void AddLinkedWorld(std::shared_ptr<World> world); ///< whose shadows this one's frames refresh too

    // Physics.
    void SetGravity(float x, float y, float z);
    void SetGravity(const Vec3& gravity) { SetGravity(gravity.x, gravity.y, gravity.z); }
    Vec3 GetGravity() const { return gravity; }
    void SetCollisionResponse(int type1, int type2, int response);
    int GetCollisionResponse(int type1, int type2) const;
    void ClearCollisionResponses();
    size_t CountCollisions() const; ///< of the last physics step, between entities that live
    Collision GetCollision(size_t index) const;
    std::vector<Collision> GetCollisions() const;
    uint64_t GetPhysicsStep() const { return physicsstep; } ///< how many steps were submitted so far

    // Looks.
    void SetEnvironmentMap(std::shared_ptr<Texture> texture, int index = ENVIRONMENTMAP_BACKGROUND);
    std::shared_ptr<Texture> GetEnvironmentMap(int index = ENVIRONMENTMAP_BACKGROUND) const;
    void SetAmbientLight(const Vec3& color);
    void SetAmbientLight(float r, float g, float b) { SetAmbientLight(Vec3(r, g, b)); }
    Vec3 GetAmbientLight() const { return ambientlight; }
    void SetIblIntensity(float intensity);
    float GetIblIntensity() const { return iblintensity; }
    void SetShadowQuality(float quality);
    float GetShadowQuality() const { return shadowquality; }
    void SetTessellation(float value);
    float GetTessellation() const { return tessellation; }
    void SetLightingMode(int mode);
    int GetLightingMode() const { return lightingmode; }
    void SetPaintBrushPosition(const Vec4& position);
    void SetRenderParameters(float value, int count);

    void RecordStats(bool enable);

    /// Hooks with the ids 3 and 4 run on the rendering thread, unless they are a script's.
    void AddHook(HookID id, HookFunction callback, std::shared_ptr<Object> extra) override;
    using Object::AddHook;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    struct Statistics;
    const std::unique_ptr<Statistics> statistics; // apart, as few need to know the figures
    PhysicsStats& physicsstats;
    RenderStats& renderstats;
    AnimationStats& animationstats;

    /// What a new camera starts with. A map sets it while it loads.
    struct CameraDefaults
    {
        bool fog = false;
        Vec4 fogcolor = Vec4(1, 1, 1, 1);
        Vec2 fogrange = Vec2(0, 1000);
        Vec2 fogangle = Vec2(0, 15);
        std::vector<std::shared_ptr<PostEffect>> posteffects;
    } cameradefaults;

    // The registries, for entities to enter.
    void AddEntity(const std::shared_ptr<Entity>& entity) { entities.Add(entity); }
    void NoteLoss() { contactslost = true; } ///< an entity has gone
    void AddTag(const WString& tag, const std::shared_ptr<Entity>& entity);
    void RemoveTag(const WString& tag, const Entity* entity);

    Core::EntityIndex uuids; // of those that were asked for theirs
    Core::WeakList<Camera> cameras;
    Core::WeakList<Light> lights; // of every kind, each once
    Core::WeakList<DirectionalLight> directionallights;
    Core::WeakList<ParticleEmitter> particleemitters;
    Core::WeakList<Terrain> terrains;
    Core::WeakList<NavMesh> navmeshes;
    Core::WeakSet<Entity> componententities; // until all their components are idle
    Core::WeakSet<Entity> updateentities;    // with a function under "Update", which nobody calls
    Core::WeakSet<Entity> stepentities;      // whose `StepHook` runs in every step
    Core::WeakSet<Entity> hiddenroots;       // which the octree lacks. Some may be shown or have a parent again
    std::vector<std::shared_ptr<Tween>> tweens;
    std::weak_ptr<Entity> listener;
    bool showcolliders = false; // a camera has asked for their wireframes, which are not made before

    // The queues. An entity's own flag keeps it from entering one twice; the world clears the flag.
    void QueueShadowUpdate(const std::shared_ptr<Entity>& entity, const Aabb& bounds); ///< `shadowupdatequeued`
    void RefreshShadows(const Aabb& bounds); ///< where a caster has stood that is gone

    Core::WeakList<Entity> transformqueue; // `renderupdatequeued`
    Core::WeakList<Entity> placementqueue; // `placementqueued`
    Core::WeakList<Entity> posequeue;      // whose bodies have yet to hear of a move
    Core::WeakList<Entity> cellqueue;      // kept by the octree
    Core::WeakSet<Entity> navobstaclequeue;
    Core::WeakSet<Camera> changedcameras; // whose post-effects have changed
    Core::WeakSet<Terrain> terrainrenderqueue, terrainphysicsqueue, terraineditqueue;
    std::vector<Core::Command> animationrequests; // run on the main thread between two animation steps
    Core::WeakSet<Skeleton> requestedskeletons;   // by those, or with an animation that has yet to settle

    // The mirrors, which are changed through commands alone.
    const std::shared_ptr<Render::RenderWorld> renderworld;
    const std::shared_ptr<Physics::PhysicsThreadManager> physicsmanager;
    std::shared_ptr<Physics::PhysicsWorld> physicsworld;

    std::shared_ptr<Core::OctreeNode> octree;

    // The animation step, which `Update` and `Render` drive. At most one world's step is under way.
    using SkeletonList = std::vector<std::shared_ptr<Animation::AnimSkeleton>>;
    void SetAnimatedSkeletons(SkeletonList skeletons); ///< those that the renderer has seen
    void SendAnimationData();
    void ReceiveAnimationData();

private:
    friend std::shared_ptr<World> CreateWorld();

    /// Where a shadow caster stood before it changed.
    struct MovedEntity
    {
        Aabb bounds;
        std::weak_ptr<Entity> entity;
    };

    World();
    std::shared_ptr<World> GetShared() { return std::static_pointer_cast<World>(Self()); }
    void PruneTags();

    // WorldUpdate.cpp
    void UpdateParticles();
    void SyncTerrainRendering();
    void UpdateMeshLayers();
    void SyncTerrainColliders();
    void UpdateNavigation(int frequency);
    void UpdateStepEntities();
    void UpdateAnimation();
    void UpdateComponents();
    void UpdateTweens();

    // WorldAnimation.cpp
    bool RunAnimationRequests(); ///< false during a step
    void PoseUnseenSkeletons();  ///< what starts out of sight gets there before a picture can show it

    // WorldPhysics.cpp
    void InitPhysics();
    void ReceivePhysicsStep();
    void ReleaseShapes();
    void RelievePhysicsBatch();
    void SubmitPhysicsStep(int frequency, int threads, int iterations, int substeps);
    void FinishPhysics();

    // WorldSpace.cpp
    void CreateOctree(float size);
    void UpdateMovedEntities();
    void MergeMovesOfDeadEntities();

    // WorldResources.cpp
    void InitEnvironment();
    void InitRenderResources();

    // WorldRender.cpp
    void UpdateInterfaces(const std::shared_ptr<Framebuffer>& target);
    void SyncCameras();
    void UpdateCameraLights(const std::shared_ptr<Framebuffer>& target);
    void SyncCells();
    void SyncTransforms();
    void PostFrame(const std::shared_ptr<Framebuffer>& framebuffer, bool vsync, int maxframerate);
    static void ReceiveRenderResults();

    Core::WeakList<Entity> entities;
    std::unordered_map<std::u16string, Core::WeakSet<Entity>> tags; // in lower case
    size_t taglimit = 0;                                            // the size at which dead entries are looked for
    std::vector<std::weak_ptr<Entity>> walk;                        // the copy of a set that `Update` is going through

    const std::shared_ptr<Core::Clock> clock;
    int frequency = 60;
    bool updating = false;
    uint64_t framecount = 0;

    Vec3 gravity = Vec3(0, -9.81f, 0);
    std::map<std::pair<int, int>, int> collisionresponses; // the smaller type first
    uint64_t physicsstep = 0;
    bool stepsubmitted = false;
    mutable std::vector<Physics::PhysicsCollisionRecord> contacts; // of the last step. They keep no entity alive
    mutable bool contactslost = false;                             // an entity has gone since

    float octreesize = 0;
    std::vector<MovedEntity> movedentities;
    size_t movedlimit = 0; // the size at which records of dead entities are merged
    Core::WeakList<World> linkedworlds;

    std::array<std::shared_ptr<Texture>, 7> environmentmaps;
    std::shared_ptr<Material> skymaterial;
    std::shared_ptr<Mesh> skyquad, skybox, cube, sphere;
    std::array<std::shared_ptr<Camera>, 2> eyecameras; // left and right, while a headset is in use
    Vec3 ambientlight;
    float iblintensity = 1;
    float shadowquality = 1;
    float tessellation = 0;
    int lightingmode = 1;
    bool statsenabled = false;

    std::shared_ptr<const SkeletonList> animatedskeletons; // never changed: a step under way shares it
};

std::shared_ptr<World> CreateWorld();

}
