/*
 * Keeps the physical state of an entity in its own fields and mirrors it to a body that is changed
 * by posted commands. Setters store a value and then post it, while CreateBody writes the stored
 * values straight into a new body, so what was set before the body existed is not lost. A moved
 * entity is queued, and SendBodyPose posts its pose ahead of the next command to the body.
 * FollowBody brings the result of a step back and merges it with what was set meanwhile, which
 * movedstep and pushedstep tell by their step numbers.
 */
#include "Audio/Speaker.h"
#include "Entities/Decomposition.h"
#include "Entities/Entity.h"
#include "Entities/EntitySpaces.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Navigation/NavGeom.h"
#include "Navigation/NavTile.h"
#include "Physics/Collider.h"
#include "Physics/Joint.h"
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

// A queued pose is flushed first, so the body gets a force or a speed with the pose that the
// entity had at the time of the call. Without a body nothing happens, so setters may call this
// unconditionally.
template<class Operation, class... Arguments>
void PostToBody(Entity& entity, Operation operation, Arguments&&... arguments)
{
    if (!entity.physicsnode) return;
    entity.SendBodyPose();
    if (const auto world = entity.GetWorld())
        world->physicsmanager->Post(entity.physicsnode, operation, std::forward<Arguments>(arguments)...);
}

/// The number of the step that is under way.
uint64_t GetPhysicsStep(const Entity& entity)
{
    const auto world = entity.GetWorld();
    return world ? world->GetPhysicsStep() : 0;
}

/// Tells the bodies at the top of a hierarchy which one they hang on.
void SendBearer(const Entity& top)
{
    // An entity without a body is passed through to its kids. The walk ends at the first body of
    // each branch, since bodies further down hang on that one or on one below it.
    if (!top.physicsnode)
    {
        for (const auto& kid : top.kids) SendBearer(*kid);
        return;
    }
    // The nearest ancestor with a body is the bearer, so pivots in between are skipped. Null tells
    // the body that it hangs on none.
    const Entity* bearer = top.parent;
    while (bearer && !bearer->physicsnode) bearer = bearer->parent;
    if (const auto world = top.GetWorld())
        world->physicsmanager->Post(top.physicsnode, &PhysicsNode::SetBearer, bearer ? bearer->physicsnode : nullptr);
}

constexpr float ROUNDING = 1e-5f; // of what was turned from one space into another and back

/// What was set while a step was under way wins over it. For each coordinate by itself: scripts write back what they
/// have read of the others.
bool KeepChanges(const Vec3& now, const Vec3& before, Vec3& after, float rounding = ROUNDING)
{
    // The allowance grows with the length of the old vector: at a length of 999 a coordinate must
    // differ by more than 1e-5 * 1000 = 0.01 to count. With a rounding of 0 any difference does.
    // Coordinates that did not change keep what the caller put into `after`.
    bool changed = false;
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(now[axis] - before[axis]) > rounding * (1 + before.Length()))
        {
            after[axis] = now[axis];
            changed = true;
        }
    return changed;
}

/// A turn wins as a whole.
bool KeepTurn(const Mat4& now, const Mat4& before, Mat4& after)
{
    // Two axes are enough, since the third follows from them in a frame that neither scales nor
    // mirrors. The merged vectors are thrown away and only the answer counts.
    Vec3 unused;
    if (!KeepChanges(now.j.xyz(), before.j.xyz(), unused) && !KeepChanges(now.k.xyz(), before.k.xyz(), unused))
        return false;
    // The translation stays that of `after`, because FollowBody has merged the place by itself
    // before.
    after = Mat4(now.i, now.j, now.k, after.t);
    return true;
}

bool HasNan(const Vec3& v)
{
    return std::isnan(v.x) || std::isnan(v.y) || std::isnan(v.z);
}

// The fields velocity and omega hold world vectors, so local values are converted on the way in
// here and on the way out in FromWorld. The default matrix stands for world space.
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
    // Stored before a body is made, because MakeBody chooses the class by it.
    physicsmode = mode;
    gltfextras["physicsmode"] = static_cast<int>(mode);
    const bool newbody = mode == PHYSICS_RIGIDBODY || mode == PHYSICS_PLAYER || mode == PHYSICS_STATICBODY;
    // The old body must go first, or CreatePhysicsNode would find it and return. Modes other than
    // these leave the present body in place.
    if (newbody || mode == PHYSICS_DISABLED) ReleaseBody();
    if (mode == PHYSICS_DISABLED) StopBody();
    if (newbody) CreatePhysicsNode();
}

void Entity::CreatePhysicsNode()
{
    if (physicsnode) return;
    // ChangeMass comes here for any entity without a body, so giving a mass to one whose physics
    // is off turns it into a rigid body.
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
        // Only a player has these three values. CreateBody fills in what all bodies share.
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
    // This has to come before the scale is copied, since TakeBodyPose may update bodyscale.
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

    // The creating command goes first, as the shape, mass and speeds that follow need a body to
    // act on. From here on the fields are changed by commands only.
    PostToBody(*this, &PhysicsNode::CreateBody);
    if (collider) PostToBody(*this, &PhysicsNode::SetShape, collider->physicsshape);
    SendBearer(*this);
    // This body may now be the nearest one above bodies that hung on something higher up, or on
    // nothing.
    for (const auto& kid : kids) SendBearer(*kid);
    SendMass();
    // Speeds of zero are left out, which also keeps pushedstep from being marked without a push.
    if (velocity != Vec3()) SetVelocity(velocity);
    if (omega != Vec3()) SetAngularVelocity(omega);
    RenewJoints();
}

void Entity::ReleaseBody()
{
    if (!physicsnode) return;
    // Cleared first, or PostToBody would send a last pose to a body that is about to be destroyed.
    posequeued = false;
    PostToBody(*this, &PhysicsNode::DestroyBody);
    if (const auto home = GetWorld()) home->physicsmanager->Relieve();
    // The node is needed until its last command is posted, and must be gone before the kids look
    // for a bearer, so that they find one further up.
    physicsnode = nullptr;
    syncstep = GetPhysicsStep(*this) + 1;
    for (const auto& kid : kids) SendBearer(*kid);
    RenewJoints();
}

void Entity::RenewJoints()
{
    // GetJoints returns a list of its own, so the entity's list may change during the loop.
    for (const auto& joint : GetJoints()) joint->JoinBodies();
}

/// What nothing moves any longer is solid where it is seen.
void Entity::StopBody()
{
    // The setters also mark pushedstep. When the results of the step under way come in, FollowBody
    // then keeps the zero on each coordinate where the body had been moving.
    SetVelocity(Vec3());
    SetAngularVelocity(Vec3());
    for (const auto& speaker : speakers) speaker->SetVelocity(Vec3());
    SyncPhysicsMatrix();
    syncstep = GetPhysicsStep(*this) + 1;
}

/// A body's frame neither scales nor mirrors. What is taken out of the matrix for it is kept in `bodyscale`. Rounding
/// does not change that, or what turns with its parent would have a new shape in each step.
Mat4 Entity::TakeBodyPose()
{
    // The matrix is split into a pure rotation, which the body gets, and a scale for each axis.
    // With a bodyscale of 2, a new 2.00001 is taken for rounding, as 0.00001 is less than 1e-5 *
    // 2.00001, while 2.001 is stored.
    const Decomposition parts(matrix, scale);
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(parts.scale[axis] - bodyscale[axis]) > ROUNDING * std::abs(parts.scale[axis]))
            bodyscale[axis] = parts.scale[axis];
    // If no rotation can be had from the matrix, the entity's global quaternion takes its place.
    return Mat4(matrix.GetTranslation(), parts.HasRotation() ? parts.rotation : GetQuaternion(true), Vec3(1));
}

void Entity::SyncPhysicsMatrix()
{
    // The order of the two exchanges matters. A move made by FollowBody uses up followingbody and
    // queues nothing, because the body has that pose already. Any other move queues the entity
    // once, as posequeued stays set until SendBodyPose clears it.
    if (!physicsnode || std::exchange(followingbody, false) || std::exchange(posequeued, true)) return;
    const auto home = GetWorld();
    if (!home) return;
    home->posequeue.Add(GetSelf());
    // FollowBody compares this with the number of the step whose result it gets, to see whether
    // the entity was moved while that step ran.
    movedstep = home->GetPhysicsStep();
}

void Entity::SendBodyPose()
{
    // The flag goes down before PostToBody is called, which calls this method again and would
    // otherwise never come to an end.
    if (!std::exchange(posequeued, false)) return;
    // A statement of its own, since it may change the bodyscale that is sent along with it.
    const Mat4 pose = TakeBodyPose();
    PostToBody(*this, &PhysicsNode::SetMatrix, pose, bodyscale);
}

void Entity::FollowBody(const Physics::PhysicsBodyDescription& body, uint64_t step)
{
    Mat4 pose = body.matrix;
    bool moved = false;
    // If the step took the body from x = 1 to 1.5 while a script changed y from 0 to 3, the entity
    // ends up at x = 1.5 and y = 3. Without a move in this step the body's pose is taken as it is.
    if (movedstep == step)
    {
        const Mat4 now = TakeBodyPose();
        Vec3 place = pose.GetTranslation();
        // At the top of a hierarchy the place is compared exactly. Below a parent it has been
        // through the parent's space, so a tenth of the usual rounding is allowed.
        moved =
            KeepChanges(now.GetTranslation(), body.before.matrix.GetTranslation(), place, parent ? ROUNDING / 10 : 0);
        pose.t = Vec4(place, 1);
        moved |= KeepTurn(now, body.before.matrix, pose);
    }
    // The pose carries no scale, so it is put back on the axes: the entity's own at the top, and
    // below a parent the one that TakeBodyPose took out of the matrix.
    const Vec3 exactscale = scale, size = parent ? bodyscale : scale;
    followingbody = true;
    SetMatrix(Mat4(pose.i.xyz() * size.x, pose.j.xyz() * size.y, pose.k.xyz() * size.z, pose.GetTranslation()));
    // Cleared here as well, in case SetMatrix did not get as far as SyncPhysicsMatrix. A flag left
    // standing would swallow the next move.
    followingbody = false;
    scale = exactscale; // rounding must not add up over the steps
    // A merged pose is not the one the body has, so it must be sent back.
    if (moved) SyncPhysicsMatrix();

    Vec3 speed = body.velocity, spin = body.omega;
    // Without a push in this step the body's speeds are simply taken over, and no command is
    // posted.
    if (pushedstep != step)
    {
        velocity = speed;
        omega = spin;
        return;
    }
    // If a script set (2, 0, 0) to (2, 5, 0) while the step slowed the body to (1.9, 0, 0), the
    // body gets (1.9, 5, 0).
    KeepChanges(velocity, body.before.velocity, speed);
    KeepChanges(omega, body.before.omega, spin);
    SetVelocity(speed);
    SetAngularVelocity(spin);
}

void Entity::Sync()
{
    // SendRenderUpdate uses up this flag and makes the render node snap to the new transform.
    syncflag = true;
    QueueRenderUpdate();
    PostToBody(*this, &PhysicsNode::Sync);
    syncstep = GetPhysicsStep(*this) + 1;
}

void Entity::UpdatePhysicsHidden()
{
    SetBodiesHidden(GetHidden(true));
    SendBearer(*this);
}

void Entity::SetBodiesHidden(bool hide)
{
    PostToBody(*this, &PhysicsNode::SetHidden, hide);
    // The hidden state is handed down, so a kid that is hidden by itself stays so when its parent
    // is shown.
    for (const auto& kid : kids) kid->SetBodiesHidden(hide || kid->hidden);
}

void Entity::Staticize(bool recursive)
{
    // Set before SendMass runs, which then posts a mass of 0. The mass field keeps its value.
    isstatic = true;
    QueueRenderUpdate();
    if (mass > 0)
    {
        StopBody();
        SendMass();
    }
    if (!recursive) return;
    for (const auto& kid : kids) kid->Staticize(true);
}

std::vector<std::shared_ptr<Joint>> Entity::GetJoints() const
{
    // Joints that no longer exist are left out of the result, but their entries stay in the list.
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

    // With no shape, mass or joint there is nothing left for a body to do. A mass or a joint keeps
    // it, and it gets an empty shape.
    if (!collider && mass == 0 && GetJoints().empty()) ReleaseBody();
    // Only a body that exists needs the shape posted. The other branches make one, and CreateBody
    // sends the collider stored above. With physics off, the shape decides whether that body is
    // static or rigid.
    if (physicsnode)
        PostToBody(*this, &PhysicsNode::SetShape, collider ? collider->physicsshape : nullptr);
    else if (collider && physicsmode == PHYSICS_DISABLED)
        SetPhysicsMode(collider->IsStaticOnly() ? PHYSICS_STATICBODY : PHYSICS_RIGIDBODY);
    else if (collider)
        CreatePhysicsNode();

    if (mass > 0 && physicsmode != PHYSICS_PLAYER && collider && collider->IsStaticOnly()) StopBody();
    SendColliderMesh();
    UpdateBounds();
}

void Entity::SendColliderMesh()
{
    const auto home = GetWorld();
    // Goes on without a collider if an outline was sent before, which must then be replaced by
    // null.
    if (!home || !home->showcolliders || (!collider && !colliderrenderable)) return;
    const auto outline = collider ? collider->GetDebugMesh(MESH_LINES) : nullptr;
    Post(rendernode, &RenderNode::SetColliderMesh, outline ? outline->rendermesh : nullptr);
    // Only the first outline raises the renderable count, or each new collider would be counted
    // again.
    if (std::exchange(colliderrenderable, true)) return;
    SetRenderable(1);
    Post(rendernode, &RenderNode::AllocateSlots);
    QueueRenderUpdate();
}

// Settings

void Entity::SetMass(float value)
{
    // An equal mass still counts as a change after a custom layout, because this overload replaces
    // that layout.
    if (std::isnan(value) || (value == mass && !custommass)) return;
    custommass = false;
    ChangeMass(value);
}

void Entity::SetMass(float value, float cx, float cy, float cz, float ixx, float iyy, float izz)
{
    const Vec3 center(cx, cy, cz), moments(ixx, iyy, izz);
    const bool known = custommass && center == masscenter && moments == inertia;
    if (std::isnan(value) || (value == mass && known)) return;
    custommass = true;
    masscenter = center;
    inertia = moments;
    ChangeMass(value);
}

void Entity::ChangeMass(float value)
{
    // Found out before the old mass is overwritten. A negative value ends up as 0 and stops the
    // entity too.
    const bool stops = mass > 0 && value <= 0;
    mass = std::max(value, 0.0f);
    if (physicsnode)
        SendMass();
    else
        CreatePhysicsNode();
    if (stops) StopBody();
    if (physicsnode) gltfextras["mass"] = value;
}

void Entity::SendMass()
{
    const float moving = isstatic ? 0 : mass;
    if (custommass)
        PostToBody(*this, &PhysicsNode::SetMassLayout, moving, masscenter, inertia);
    else
        PostToBody(*this, &PhysicsNode::SetMass, moving);
}

void Entity::SetCollisionType(int type, bool recursive)
{
    if (std::exchange(collisiontype, type) != type)
    {
        PostToBody(*this, &PhysicsNode::SetCollisionType, type);
        gltfextras["collisiontype"] = type;
        if (navobstacle) UpdateNavObstacle();
    }
    // The kids are told even if this entity had the type already, since theirs may differ.
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetCollisionType(type, true);
}

void Entity::SetFriction(float kinetic, float resting)
{
    if (!Differs(Vec2(kinetic, resting), GetFriction())) return;
    kineticfriction = kinetic;
    staticfriction = resting;
    // Without a body the values wait in the fields, where CreateBody picks them up.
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
    // The exchange stores the new value and returns the old one, so a command goes out only on a
    // change.
    if (std::exchange(gravitymode, enable) != enable) PostToBody(*this, &PhysicsNode::SetGravityMode, enable);
}

void Entity::SetGravity(const Vec3& value)
{
    // NaN does not equal itself, so without the second test a repeated NaN would be posted each
    // time.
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
    // Makes FollowBody merge this speed with the result of the step under way instead of
    // overwriting it.
    pushedstep = GetPhysicsStep(*this);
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
    pushedstep = GetPhysicsStep(*this);
    PostToBody(*this, &PhysicsNode::SetOmega, omega);
}

Vec3 Entity::GetAngularVelocity(bool global) const
{
    return FromWorld(*this, omega, global);
}

Vec3 Entity::GetPointVelocity(const Vec3& point) const
{
    // The turn adds the cross product of omega and the arm from the entity's position. An omega of
    // (0, 0, 2) and an arm of (3, 0, 0) add (0, 6, 0).
    return velocity + omega.Cross(point - GetPosition(true));
}

void Entity::AddForce(const Vec3& force, bool global)
{
    // Unlike a speed, a force is not kept in the entity, so without a body it is lost.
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
    // The flag goes along with the vectors, so no conversion to world space is done here.
    PostToBody(*this, &PhysicsNode::AddPointForce, force, point, global);
}

void Entity::SetInput(float angle, float move, float strafe, float jump, bool crouch, float maxaccel, float maxdecel)
{
    if (physicsmode != PHYSICS_PLAYER) return;
    if (jump > 0)
    {
        // Both are set at once, without waiting for a step to carry out the jump.
        jumplatch = 1;
        airborne = true;
    }
    // The command belongs to PhysicsPlayer and is posted without PostToBody, so a queued pose is
    // not flushed ahead of it.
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
    // True only if the key is new, so the first call updates the hierarchy even when the flag
    // keeps its value.
    const bool first = gltfextras.insert_or_assign("navobstacle", enable).second; // it counts that it was told
    if (std::exchange(navobstacle, enable) != enable || first) UpdateNavHierarchy();
}

/// The old place is known by the tiles that were built around it, the new one when the world works off its queue.
void Entity::UpdateNavObstacle()
{
    const auto home = GetWorld();
    if (!home || home->navmeshes.Empty()) return;
    // Done even if the entity is no obstacle any more, as the tiles built around it are out of
    // date then too.
    InvalidateNavTiles();
    if (Navigation::IsObstacle(*this)) home->navobstaclequeue.Insert(GetSelf());
}

void Entity::UpdateNavHierarchy()
{
    if (const auto home = GetWorld(); !home || home->navmeshes.Empty()) return;
    UpdateNavObstacle();
    for (const auto& kid : kids) kid->UpdateNavHierarchy();
}

void Entity::InvalidateNavTiles()
{
    // Tiles that are gone are skipped. Emptying the list makes a second call do nothing until
    // tiles are entered again.
    for (const auto& entry : navtiles)
        if (const auto tile = entry.lock()) tile->Invalidate();
    navtiles.clear();
}

}
