#include "Entities/Entity.h"

#include "Entities/Component.h"
#include "Files/System.h"
#include "Physics/Joint.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "World/OctreeNode.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderNode;

Entity::Entity() = default;

// Weak references to this entity have expired by now, and nothing here may raise an error.
Entity::~Entity()
{
    for (const auto& component : components) component->entity.reset();
    const auto home = GetWorld();
    if (home) home->NoteLoss();
    if (octreenode)
    {
        if (home && castshadows && renderablecount > 0) home->RefreshShadows(recursivebounds);
        octreenode->DetachEntity(this);
    }
    InvalidateNavTiles();
    for (const auto& entry : std::exchange(joints, {}))
        if (const auto joint = entry.lock()) joint->Break();
    ReleaseKids();
    Post(rendernode, &RenderNode::Release);
    ReleaseBody();
}

void Entity::AddToWorld(const std::shared_ptr<World>& home, bool listed)
{
    CreateRenderNode();
    world = home;
    if (!home) return;
    if (listed) home->AddEntity(GetSelf());
    UpdateOctree();
    Post(rendernode, &RenderNode::SetWorld, home->renderworld);
    Enqueue(UNSENT_TRANSFORM | BOUNDS_ALL);
    QueueShadowUpdate();
}

String Entity::GetUuid()
{
    if (uuid.empty()) uuid = Uuid();
    const auto isself = [this](const Entity& entity) { return &entity == this; };
    if (const auto home = GetWorld(); home && !home->uuids.Find(uuid, isself)) home->uuids.Insert(uuid, GetSelf());
    return uuid;
}

void Entity::UnlockUpdates(int mode)
{
    if (--updatelock != 0) return;
    if (mode == UNLOCK_START) Start();
    if (mode == UNLOCK_UPDATEMATRIX) UpdateMatrix(true);
}

void Entity::FinishLoad(bool recursive)
{
    if (!recursive) return;
    for (const auto& kid : std::vector(kids)) kid->FinishLoad(true);
}

void Entity::RecurseKids(std::shared_ptr<Object> target)
{
    for (const auto& kid : kids) kid->RecurseKids(target);
}

void Entity::Orphan()
{
    const auto self = GetSelf(); // the parent may be the last owner
    SetParent(nullptr);
    SetHidden(true);
    SetPhysicsMode(PHYSICS_DISABLED);
}

void Entity::RegisterUpdate()
{
    if (const auto home = GetWorld()) home->updateentities.Insert(GetSelf());
}

bool Entity::IsSaved() const
{
    if (!properties.IsObject() || !properties.members) return true;
    const auto save = properties.members->find("save");
    return save == properties.members->end() || !save->second.IsBoolean() || save->second.boolean;
}

void Entity::AddTag(const WString& tag)
{
    const auto place = std::lower_bound(tags.begin(), tags.end(), tag);
    if (place == tags.end() || *place != tag) tags.insert(place, tag);
    if (const auto home = GetWorld()) home->AddTag(tag, GetSelf());
}

void Entity::RemoveTag(const WString& tag)
{
    const auto place = std::lower_bound(tags.begin(), tags.end(), tag);
    if (place == tags.end() || *place != tag) return;
    const WString removed = *place; // the argument may be that very element
    tags.erase(place);
    if (const auto home = GetWorld()) home->RemoveTag(removed, this);
}

void Entity::ClearTags()
{
    while (!tags.empty()) RemoveTag(tags.back());
}

}
