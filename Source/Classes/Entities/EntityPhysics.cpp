#include "Entities/Decomposition.h"
#include "Entities/Entity.h"
#include "Entities/EntitySpaces.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Navigation/NavGeom.h"
#include "Navigation/NavTile.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/PhysicsPlayer.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "World/World.h"

namespace Corvane
{

using Physics::PhysicsNode;
using Physics::PhysicsPlayer;
using Render::RenderNode;

namespace
{

template<class Operation, class... Arguments>
void PostToBody(Entity& entity, Operation operation, Arguments&&... arguments)
{
    if (!entity.physicsnode) return;
    entity.SendBodyPose();
    if (const auto world = entity.GetWorld())
        world->physicsmanager->Post(entity.physicsnode, operation, std::forward<Arguments>(arguments)...);
}

bool HasNan(const Vec3& v)
{
    return std::isnan(v.x) || std::isnan(v.y) || std::isnan(v.z);
}

Vec3 ToWorld(const Entity& entity, const Vec3& vector, bool global)
{
    return global ? vector : TransformVector(vector, entity.matrix, Mat4());
}

Vec3 FromWorld(const Entity& entity, const Vec3& vector, bool global)
{
    return global ? vector : TransformVector(vector, Mat4(), entity.matrix);
}

}

// The body

void Entity::SetPhysicsMode(PhysicsMode mode)
{
    if (mode == physicsmode) return;
    physicsmode = mode;
    gltfextras["physicsmode"] = static_cast<int>(mode);
    const bool newbody = mode == PHYSICS_RIGIDBODY || mode == PHYSICS_PLAYER || mode == PHYSICS_STATICBODY;
    if (newbody || mode == PHYSICS_DISABLED) ReleaseBody();
    if (newbody) CreatePhysicsNode();
}

void Entity::CreatePhysicsNode()
{
    if (physicsnode) return;
    if (physicsmode == PHYSICS_DISABLED) physicsmode = PHYSICS_RIGIDBODY;
    physicsnode = MakeBody();
    if (physicsnode) CreateBody();
}

/// Empty in a mode that has no simulation.
std::shared_ptr<PhysicsNode> Entity::MakeBody()
{
    switch (physicsmode)
    {
    case PHYSICS_RIGIDBODY:
    case PHYSICS_KINEMATICBODY:
    case PHYSICS_STATICBODY: return std::make_shared<PhysicsNode>();
    case PHYSICS_PLAYER:
    {
        auto player = std::make_shared<PhysicsPlayer>();
        player->height = playerheight;
        player->radius = playerradius;
        player->stepheight = playerstepheight;
        return player;
    }
    default: return nullptr;
    }
}

void Entity::CreateBody()
{
    PhysicsNode& body = *physicsnode; // no command names it yet
    body.entity = GetSelf();
    body.matrix = TakeBodyPose();
    body.scale = bodyscale;
    body.mass = mass;
    body.damping = damping;
    body.kineticfriction = kineticfriction;
    body.staticfriction = staticfriction;
    body.elasticity = elasticity;
    body.softness = softness;
    body.gravity = gravity;
    body.gravitymode = gravitymode;
    body.collisiontype = collisiontype;
    body.sweptcollision = sweptcollision;
    body.recordcollisions = collisionreporting;
    body.hidden = GetHidden(true);
    if (const auto home = GetWorld()) body.world = home->physicsworld;

    PostToBody(*this, &PhysicsNode::CreateBody);
    if (collider) PostToBody(*this, &PhysicsNode::SetShape, collider->physicsshape);
    PostToBody(*this, &PhysicsNode::SetMass, mass);
}

void Entity::ReleaseBody()
{
    posequeued = false;
    PostToBody(*this, &PhysicsNode::DestroyBody);
    physicsnode = nullptr;
}

/// A body's frame neither scales nor mirrors. What is taken out of the matrix for it is kept in `bodyscale`.
Mat4 Entity::TakeBodyPose()
{
    const Decomposition parts(matrix, scale);
    bodyscale = parts.scale;
    return Mat4(matrix.GetTranslation(), parts.HasRotation() ? parts.rotation : GetQuaternion(true), Vec3(1));
}

void Entity::SyncPhysicsMatrix()
{
    if (!physicsnode || std::exchange(followingbody, false) || std::exchange(posequeued, true)) return;
    if (const auto home = GetWorld()) home->posequeue.Add(GetSelf());
}

void Entity::SendBodyPose()
{
    if (!std::exchange(posequeued, false)) return;
    const Mat4 pose = TakeBodyPose();
    PostToBody(*this, &PhysicsNode::SetMatrix, pose, bodyscale);
}

void Entity::FollowBody(const Mat4& pose)
{
    SendBodyPose(); // a move since the step began still reaches the body
    const Vec3 exactscale = scale, size = parent ? bodyscale : scale;
    followingbody = true;
    SetMatrix(Mat4(pose.i.xyz() * size.x, pose.j.xyz() * size.y, pose.k.xyz() * size.z, pose.GetTranslation()));
    followingbody = false;
    scale = exactscale; // rounding must not add up over the steps
}

void Entity::Sync()
{
    syncflag = true;
    QueueRenderUpdate();
    PostToBody(*this, &PhysicsNode::Sync);
    if (const auto home = GetWorld()) syncstep = home->GetPhysicsStep() + 1;
}

void Entity::UpdatePhysicsHidden()
{
    SetBodiesHidden(GetHidden(true));
}

void Entity::SetBodiesHidden(bool hide)
{
    PostToBody(*this, &PhysicsNode::SetHidden, hide);
    for (const auto& kid : kids) kid->SetBodiesHidden(hide || kid->hidden);
}

void Entity::Staticize(bool recursive)
{
    isstatic = true;
    QueueRenderUpdate();
    if (!recursive) return;
    for (const auto& kid : kids) kid->Staticize(true);
}

std::vector<std::shared_ptr<Joint>> Entity::GetJoints() const
{
    std::vector<std::shared_ptr<Joint>> alive;
    for (const auto& entry : joints)
        if (auto joint = entry.lock()) alive.push_back(std::move(joint));
    return alive;
}

// The collider

void Entity::SetCollider(std::shared_ptr<Collider> shape)
{
    if (shape == collider) return;
    if (shape && !shape->IsFinalized()) RuntimeError(u"Mesh collider must be finalized before using it.");
    collider = std::move(shape);

    if (!collider && mass == 0) ReleaseBody();
    if (physicsnode)
        PostToBody(*this, &PhysicsNode::SetShape, collider ? collider->physicsshape : nullptr);
    else if (collider && physicsmode == PHYSICS_DISABLED)
        SetPhysicsMode(collider->IsStaticOnly() ? PHYSICS_STATICBODY : PHYSICS_RIGIDBODY);
    else if (collider)
        CreatePhysicsNode();

    SendColliderMesh();
    UpdateBounds();
}

void Entity::SendColliderMesh()
{
    const auto home = GetWorld();
    if (!home || !home->showcolliders || (!collider && !colliderrenderable)) return;
    const auto outline = collider ? collider->GetDebugMesh(MESH_LINES) : nullptr;
    Post(rendernode, &RenderNode::SetColliderMesh, outline ? outline->rendermesh : nullptr);
    if (std::exchange(colliderrenderable, true)) return;
    SetRenderable(1);
    Post(rendernode, &RenderNode::AllocateSlots);
    QueueRenderUpdate();
}

// Settings

void Entity::SetMass(float value)
{
    if (!Differs(value, mass)) return;
    mass = std::max(value, 0.0f);
    custommass = false;
    if (physicsnode)
        PostToBody(*this, &PhysicsNode::SetMass, mass);
    else
        CreatePhysicsNode();
    if (physicsnode) gltfextras["mass"] = value;
}

void Entity::SetMass(float value, float cx, float cy, float cz, float ixx, float iyy, float izz)
{
    SetMass(value);
    custommass = true;
    masscenter = Vec3(cx, cy, cz);
    inertia = Vec3(ixx, iyy, izz);
}

void Entity::SetCollisionType(int type, bool recursive)
{
    if (std::exchange(collisiontype, type) != type)
    {
        PostToBody(*this, &PhysicsNode::SetCollisionType, type);
        gltfextras["collisiontype"] = type;
    }
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetCollisionType(type, true);
}

void Entity::SetFriction(float kinetic, float resting)
{
    if (!Differs(Vec2(kinetic, resting), GetFriction())) return;
    kineticfriction = kinetic;
    staticfriction = resting;
    if (!physicsnode) return;
    PostToBody(*this, &PhysicsNode::SetFriction, kinetic, resting);
    gltfextras["kineticFriction"] = kinetic;
    gltfextras["staticFriction"] = resting;
}

void Entity::SetDamping(float linear, float angular)
{
    if (!Differs(Vec2(linear, angular), damping)) return;
    damping = Vec2(linear, angular);
    PostToBody(*this, &PhysicsNode::SetDamping, linear, angular);
    gltfextras["linearDamping"] = linear;
    gltfextras["angularDamping"] = angular;
}

void Entity::SetElasticity(float value)
{
    if (!Differs(value, elasticity)) return;
    elasticity = value;
    PostToBody(*this, &PhysicsNode::SetElasticity, value);
    if (physicsnode) gltfextras["elasticity"] = value;
}

void Entity::SetSoftness(float value)
{
    if (!Differs(value, softness)) return;
    softness = value;
    PostToBody(*this, &PhysicsNode::SetSoftness, value);
}

void Entity::SetGravityMode(bool enable)
{
    if (std::exchange(gravitymode, enable) != enable) PostToBody(*this, &PhysicsNode::SetGravityMode, enable);
}

void Entity::SetGravity(const Vec3& value)
{
    if (value == gravity || (HasNan(value) && HasNan(gravity))) return;
    gravity = value;
    PostToBody(*this, &PhysicsNode::SetGravity, value);
}

void Entity::SetSweptCollision(bool enable)
{
    if (std::exchange(sweptcollision, enable) != enable) PostToBody(*this, &PhysicsNode::SetSweptCollision, enable);
}

void Entity::SetCollisionReporting(bool enable)
{
    if (std::exchange(collisionreporting, enable) != enable)
        PostToBody(*this, &PhysicsNode::SetRecordCollisions, enable);
}

void Entity::RecordCollisions(bool record)
{
    recordcollisions = record;
    if (record) SetCollisionReporting(true); // it goes off with the first collision that nobody wants
}

// Motion

void Entity::SetVelocity(const Vec3& value, bool global)
{
    velocity = ToWorld(*this, value, global);
    PostToBody(*this, &PhysicsNode::SetVelocity, velocity);
}

Vec3 Entity::GetVelocity(bool global) const
{
    return FromWorld(*this, velocity, global);
}

void Entity::SetAngularVelocity(float x, float y, float z, bool global)
{
    SetAngularVelocity(Vec3(x, y, z), global);
}

void Entity::SetAngularVelocity(const Vec3& value, bool global)
{
    omega = ToWorld(*this, value, global);
    PostToBody(*this, &PhysicsNode::SetOmega, omega);
}

Vec3 Entity::GetAngularVelocity(bool global) const
{
    return FromWorld(*this, omega, global);
}

Vec3 Entity::GetPointVelocity(const Vec3& point) const
{
    return velocity + omega.Cross(point - GetPosition(true));
}

void Entity::AddForce(const Vec3& force, bool global)
{
    PostToBody(*this, &PhysicsNode::AddForce, ToWorld(*this, force, global));
}

void Entity::AddTorque(const Vec3& torque, bool global)
{
    PostToBody(*this, &PhysicsNode::AddTorque, ToWorld(*this, torque, global));
}

void Entity::AddPointForce(float fx, float fy, float fz, float px, float py, float pz, bool global)
{
    AddPointForce(Vec3(fx, fy, fz), Vec3(px, py, pz), global);
}

void Entity::AddPointForce(const Vec3& force, const Vec3& point, bool global)
{
    PostToBody(*this, &PhysicsNode::AddPointForce, force, point, global);
}

void Entity::SetInput(float angle, float move, float strafe, float jump, bool crouch, float maxaccel, float maxdecel)
{
    if (physicsmode != PHYSICS_PLAYER) return;
    if (jump > 0)
    {
        jumplatch = 1;
        airborne = true;
    }
    const auto player = std::dynamic_pointer_cast<PhysicsPlayer>(physicsnode);
    const auto home = GetWorld();
    if (!player || !home) return;
    const PhysicsPlayer::ControllerInput input{ .angle = angle,
                                                .strafe = strafe,
                                                .move = move,
                                                .jump = jump,
                                                .crouch = crouch,
                                                .maxaccel = maxaccel,
                                                .maxdecel = maxdecel };
    home->physicsmanager->Post(player, &PhysicsPlayer::SetInput, input);
}

// Navigation

void Entity::SetNavObstacle(bool enable)
{
    if (enable == navobstacle) return;
    navobstacle = enable;
    UpdateNavHierarchy();
    gltfextras["navobstacle"] = enable;
}

/// The old place is known by the tiles that were built around it, the new one when the world works off its queue.
void Entity::UpdateNavObstacle()
{
    const auto home = GetWorld();
    if (!home || home->navmeshes.Empty()) return;
    InvalidateNavTiles();
    if (Navigation::IsObstacle(*this)) home->navobstaclequeue.Insert(GetSelf());
}

void Entity::UpdateNavHierarchy()
{
    if (const auto home = GetWorld(); !home || home->navmeshes.Empty()) return;
    UpdateNavObstacle();
    for (const auto& kid : kids)
        if (kid->navobstacle) kid->UpdateNavHierarchy();
}

void Entity::InvalidateNavTiles()
{
    for (const auto& entry : navtiles)
        if (const auto tile = entry.lock()) tile->Invalidate();
    navtiles.clear();
}

}
