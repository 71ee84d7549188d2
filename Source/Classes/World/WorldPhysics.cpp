/*
 * Couples the world to its physics simulation, which is changed through posted commands alone. A
 * step is a round trip: `SubmitPhysicsStep` sends the poses of moved bodies and a new stamp, and
 * `ReceivePhysicsStep` later waits for the result and hands out contacts, bodies and joint
 * offsets. Gravity, collision responses and the last contacts are also kept here, so that the
 * getters answer without asking the simulation. `InitPhysics` has to run before any command, as it
 * creates the `physicsworld` that they are aimed at.
 */
#include "World/World.h"

#include "Audio/Speaker.h"
#include "Core/GameEngine.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Physics/Joint.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Terrain/Terrain.h"

#include <utility>

namespace Corvane
{

using Physics::PhysicsWorld;

namespace
{

// A pair that is missing here, such as a trigger and a prop, answers `COLLISION_NONE`. The order
// within a pair does not matter.
constexpr struct
{
    int type1, type2, response;
} DefaultResponses[] = {
    { COLLISION_SCENE, COLLISION_PLAYER, COLLISION_COLLIDE },
    { COLLISION_PLAYER, COLLISION_PLAYER, COLLISION_COLLIDE },
    { COLLISION_PROP, COLLISION_PLAYER, COLLISION_COLLIDE },
    { COLLISION_DEBRIS, COLLISION_SCENE, COLLISION_COLLIDE },
    { COLLISION_DEBRIS, COLLISION_DEBRIS, COLLISION_NONE },
    { COLLISION_DEBRIS, COLLISION_PROP, COLLISION_COLLIDE },
    { COLLISION_SCENE, COLLISION_PROP, COLLISION_COLLIDE },
    { COLLISION_PROP, COLLISION_PROP, COLLISION_COLLIDE },
    { COLLISION_PLAYER, COLLISION_TRIGGER, COLLISION_DETECT },
    { COLLISION_PROJECTILE, COLLISION_PROP, COLLISION_COLLIDE },
    { COLLISION_PROJECTILE, COLLISION_SCENE, COLLISION_COLLIDE },
};

/// A model that was made of brushes has a mesh for each material, and its collider numbers them from 1.
std::shared_ptr<Material> FindContactMaterial(const Entity& a, const Entity& b, int meshnumber)
{
    if (meshnumber <= 0) return nullptr;
    // The number does not tell whose mesh it is, so the first brush model with enough meshes gives
    // the material. For number 3, with two meshes in `a` and four in `b`, that is `meshes[2]` of
    // `b`.
    for (const Entity* entity : { &a, &b })
    {
        const auto* model = dynamic_cast<const Model*>(entity);
        if (!model || !model->collapsedbrush) continue;
        const auto& meshes = model->lods[0]->meshes;
        if (meshnumber <= std::ssize(meshes)) return meshes[meshnumber - 1]->GetMaterial();
    }
    return nullptr;
}

void ApplyContact(const Physics::PhysicsCollisionRecord& contact)
{
    // The locks keep both entities alive until the second handler returns, even if the first one
    // drops the other entity.
    const auto a = contact.entity0.lock(), b = contact.entity1.lock();
    if (!a || !b) return;
    const auto material = FindContactMaterial(*a, *b, contact.attribute);
    a->HandleCollision(b, contact.position, contact.normal, contact.speed, material);
    b->HandleCollision(a, contact.position, -contact.normal, contact.speed, material);
}

bool IsCarried(const Entity& entity)
{
    return !entity.navagent.expired() || !entity.attachedbone.expired() || entity.GetTrackedDevice();
}

/// Else it would fall ever faster in its place, and shoot off when it is let go.
void HoldBody(Entity& entity)
{
    entity.SyncPhysicsMatrix();
    entity.SetVelocity(Vec3());
    entity.SetAngularVelocity(Vec3());
    for (const auto& speaker : entity.speakers) speaker->SetVelocity(Vec3());
}

void ApplyBody(const Physics::PhysicsBodyDescription& body, uint64_t step)
{
    const auto entity = body.entity.lock();
    // An entity whose `syncstep` is 8 ignores the result with stamp 7 and follows again from stamp
    // 8 on. Without this, a late result would overwrite its newer state.
    if (!entity || entity->syncstep > step) return;
    if (entity->GetPhysicsMode() == PHYSICS_DISABLED || entity->GetMass() == 0) return;
    if (typeid(*entity) == typeid(Terrain)) return;
    if (IsCarried(*entity)) return HoldBody(*entity);

    entity->FollowBody(body, step);
    for (const auto& speaker : entity->speakers) speaker->SetVelocity(entity->velocity);
    // The latch overrules what the body reports for a few results. With a latch of 2, two results
    // count as airborne whatever the body says, and the third goes by the body again.
    entity->airborne = body.airborne || entity->jumplatch > 0;
    entity->jumplatch = std::max(0, entity->jumplatch - 1);
    entity->crouched = body.crouched;
}

}

void World::InitPhysics()
{
    GameEngine::Get()->physicsmanagers.push_back(physicsmanager);
    physicsworld = std::make_shared<PhysicsWorld>();
    physicsmanager->world = physicsworld;
    physicsmanager->Post(physicsworld, &PhysicsWorld::Init);
    for (const auto& [type1, type2, response] : DefaultResponses) SetCollisionResponse(type1, type2, response);
}

void World::FinishPhysics()
{
    if (physicsstep > 0) physicsmanager->Submit(); // without a step there is no thread, and nothing to undo
    physicsmanager->Finish();
    std::erase(GameEngine::Get()->physicsmanagers, physicsmanager);
}

void World::SetGravity(float x, float y, float z)
{
    if (!Differs(gravity, Vec3(x, y, z))) return;
    gravity = Vec3(x, y, z);
    physicsmanager->Post(physicsworld, &PhysicsWorld::SetGravity, gravity);
}

void World::SetCollisionResponse(int type1, int type2, int response)
{
    // Types 5 and 2 are filed under (2, 5), so both orders find the same entry.
    collisionresponses[std::minmax(type1, type2)] = response;
    physicsmanager->Post(physicsworld, &PhysicsWorld::SetCollisionResponse, type1, type2, response);
}

int World::GetCollisionResponse(int type1, int type2) const
{
    const auto entry = collisionresponses.find(std::minmax(type1, type2));
    return entry != collisionresponses.end() ? entry->second : COLLISION_NONE;
}

void World::ClearCollisionResponses()
{
    collisionresponses.clear();
    physicsmanager->Post(physicsworld, &PhysicsWorld::ClearCollisionResponses);
}

size_t World::CountCollisions() const
{
    const auto isgone = [](const auto& contact) { return contact.entity0.expired() || contact.entity1.expired(); };
    // Dead contacts are dropped only after a loss was noted, so repeated calls are cheap. This
    // shifts the later ones down: an index holds until the next count that follows a loss.
    if (std::exchange(contactslost, false)) std::erase_if(contacts, isgone);
    return contacts.size();
}

Collision World::GetCollision(size_t index) const
{
    // The index must be below `CountCollisions()`. An entity that has died since the count comes
    // out as null.
    const auto& contact = contacts[index];
    Collision collision;
    collision.entity = { contact.entity0.lock(), contact.entity1.lock() };
    collision.position = contact.position;
    collision.normal = contact.normal;
    return collision;
}

std::vector<Collision> World::GetCollisions() const
{
    std::vector<Collision> collisions(CountCollisions());
    for (size_t i = 0; i < collisions.size(); ++i) collisions[i] = GetCollision(i);
    return collisions;
}

void World::ReceivePhysicsStep()
{
    // Cleared even if no step was submitted, so that old contacts are not reported a second time.
    contacts.clear();
    if (!std::exchange(stepsubmitted, false)) return;
    const auto result = std::dynamic_pointer_cast<Physics::PhysicsThreadResult>(physicsmanager->WaitResult());
    if (!result) return;

    physicsstats = result->stats;
    contacts = result->collisions; // a copy, as it may change while a component hears of one
    contactslost = true;           // perhaps, while the step ran
    // Contacts come before bodies, so collision handlers still find the entities where they stood
    // before this result.
    for (const auto& contact : result->collisions) ApplyContact(contact);
    for (const auto& body : result->bodies) ApplyBody(body, result->stamp);
    for (const auto& description : result->joints)
        if (const auto joint = description.joint.lock()) joint->offset = description.offset;
}

void World::ReleaseShapes()
{
    physicsmanager->ReleaseShapes();
}

void World::RelievePhysicsBatch()
{
    physicsmanager->ReleaseShapes();
    physicsmanager->Relieve();
}

void World::SubmitPhysicsStep(int frequency, int threads, int iterations, int substeps)
{
    // Poses go out ahead of the step, so that it starts from where the main thread has put the
    // bodies.
    posequeue.Drain([](const std::shared_ptr<Entity>& entity) { entity->SendBodyPose(); });
    // The first stamp is 1. A `physicsstep` of 0 therefore means that no step was ever submitted,
    // which `FinishPhysics` relies on.
    physicsmanager->SubmitStep({ .stamp = ++physicsstep,
                                 .frequency = frequency,
                                 .substeps = substeps,
                                 .iterations = iterations,
                                 .threads = threads });
    stepsubmitted = true;
}

}
