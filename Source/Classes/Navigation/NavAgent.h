#pragma once

#include "Core/Object.h"
#include "Core/Weight.h"
#include "Math/Quat.h"

#include <vector>

struct dtCrowdAgent;
struct dtCrowdAgentParams;

namespace Corvane
{

class Entity;
class NavMesh;

/// A character that walks on a navigation mesh, among the others of its crowd, and takes entities along.
///
///     auto agent = CreateNavAgent(navmesh);
///     soldier->Attach(agent);
///     agent->SetPosition(spawn);
///     if (!agent->Navigate(target)) ...
///
/// It enters the crowd with the next update or `Navigate`. `global` chooses world space in place of the mesh's. Points
/// that are not finite are refused. An agent keeps its mesh alive, not the reverse.
class NavAgent : public Object
{
public:
    NavAgent(std::shared_ptr<NavMesh> navmesh, float radius, float height); ///< see CreateNavAgent
    NavAgent(const NavAgent&) = delete;
    ~NavAgent() override;

    /// Heads for the mesh's nearest point to a point of the world. It refuses one that is further off than `distance`
    /// or has no path of `maxpoints` polygons, and walks on as before. With distance 0 it gets as near as it can.
    bool Navigate(const Vec3& target, int maxpoints = 100, float distance = 1);
    bool Navigate(float x, float y, float z, int maxpoints = 100, float distance = 1);
    void Stop();
    Vec3 GetDestination(bool global = true) const; ///< its position while it has none

    void SetPosition(const Vec3& position, bool global = true); ///< stops it
    void SetPosition(float x, float y, float z, bool global = true) { SetPosition(Vec3(x, y, z), global); }
    Vec3 GetPosition(bool global = true) const;
    void SetRotation(float yaw);
    Vec3 GetRotation(bool global = true) const;
    Quat GetQuaternion(bool global = true) const;
    Vec3 GetVelocity() const { return velocity; } ///< in the mesh's space

    void SetMaxSpeed(float speed);
    void SetMaxAcceleration(float acceleration);

    bool IsInCrowd() const { return crowdindex >= 0; }
    void Sync();                            ///< the mesh's call after each step of the crowd
    void ChangeCrowd();                     ///< the mesh's call before it replaces the crowd
    void PlaceEntity(Entity& entity) const; ///< one that is attached to it

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    const std::shared_ptr<NavMesh> navmesh;
    const float radius, height;
    std::vector<std::weak_ptr<Entity>> entities; // written by `Entity::Attach` and `Detach`

private:
    bool AddToCrowd();
    void LeaveCrowd();
    void Activate();
    bool FindGround(const Vec3& extents);
    void FollowGround();
    dtCrowdAgent& GetCrowdAgent() const;
    dtCrowdAgentParams GetParameters();
    void SetLimit(float& limit, float value);
    bool SeesAllWithin(float look) const;
    void MindNeighbours();
    void StepAside();
    bool MoveTarget(const Vec3& point);
    bool IsArriving() const;
    bool IsHeldUp() const;
    void Settle();
    void FindFarWay();
    void ShortenWay();
    void UpdateEntities();

    int crowdindex = -1;
    Vec3 position, velocity, destination; // in the mesh's space
    float yaw = 0;
    float maxspeed = 3.5f, maxacceleration = 16;
    bool navigating = false;
    bool grounded = false; // it has stood on the mesh since it was put there

    bool settled = false;     // it rests until there is room at its destination
    float nearest = INFINITY; // that it has come to it since it met them
    float patience = 0;       // seconds until it settles, unless it gets nearer

    Core::Weight step{ Core::Resource::CALLS, 10 };
};

/// A radius or height of 0 is the mesh's. Empty without a mesh.
std::shared_ptr<NavAgent> CreateNavAgent(std::shared_ptr<NavMesh> navmesh, float radius = 0, float height = 0);

}
