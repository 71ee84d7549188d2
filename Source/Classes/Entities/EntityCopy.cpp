#include "Entities/Entity.h"
#include "Models/Model.h"
#include "World/Scenes/PrefabParts.h"

namespace Corvane
{

namespace
{

void CopyMembership(const Entity& source, Entity& copy)
{
    copy.prefabuuid = source.prefabuuid;
    copy.prefabmember = source.prefabmember;
}

/// A map leaves the parts of a prefab or a model file to that file. So a copy is such a part only below a copy of the
/// whole, and else an entity of its own.
void PlaceCopy(const Entity& source, const std::shared_ptr<Entity>& copy, const std::shared_ptr<Entity>& parent)
{
    copy->islimb = source.islimb;
    if (source.prefabmember && !source.prefab && PrefabParts::FindInstance(parent.get())) CopyMembership(source, *copy);
    copy->SetParent(parent, false);
    if (const auto* const model = dynamic_cast<const Model*>(&source))
        static_cast<Model&>(*copy).ShareSkeleton(model->FindFigure());
}

}

void Entity::CopyProperties(const std::shared_ptr<Entity>& destination)
{
    Entity& copy = *destination;
    copy.name = name;
    copy.prefab = prefab;
    if (prefab) CopyMembership(*this, copy);
    copy.modelroot = modelroot;
    copy.origin = origin;
    copy.scenedata = scenedata.Copy(true);
    if (copy.scenedata.members) copy.scenedata.members->erase("parent"); // which waits for the other one
    copy.properties = properties.Copy(true);
    copy.flagvalue = flagvalue;
    copy.floatvalue = floatvalue;
    copy.boundsvalue = boundsvalue;
    copy.navobstacle = navobstacle;
    copy.pickmode = pickmode;
    for (const WString& tag : tags) copy.AddTag(tag);

    copy.position = position;
    copy.rotation = rotation;
    copy.quaternion = quaternion;
    copy.scale = scale;
    copy.localbounds = localbounds;
    copy.UpdateBounds(BOUNDS_LOCAL);
    copy.UpdateMatrix();
    copy.UpdateOctree();

    CopyAppearance(copy);
    CopyPhysics(copy);
    copy.Sync();
    CopyScriptState(copy);
}

void Entity::CopyAppearance(Entity& copy)
{
    copy.SetColor(color);
    copy.SetEmissionColor(emissioncolor);
    copy.SetTextureOffset(textureoffset);
    copy.SetTextureScale(texturescale);
    copy.SetRenderLayers(renderlayers);
    copy.SetDecalLayers(decallayers);
    copy.SetShadows(castshadows);
    copy.SetViewRange(viewrange);
    copy.SetOcclusionCulling(occlusionculling);
    copy.Entity::SetFog(fog); // a camera's `SetFog` means its own fog
    if (copy.reflection != reflection) copy.SetReflection(GetReflection());
    copy.SetHidden(hidden);
    copy.hiddenbyparent = hiddenbyparent;
}

/// The settings come first, so that the new body is made with them.
void Entity::CopyPhysics(Entity& copy)
{
    copy.SetCollisionType(collisiontype);
    copy.SetFriction(kineticfriction, staticfriction);
    copy.SetDamping(damping.x, damping.y);
    copy.SetElasticity(elasticity);
    copy.SetSoftness(softness);
    copy.SetGravityMode(gravitymode);
    copy.SetGravity(gravity);
    copy.SetSweptCollision(sweptcollision);
    if (recordcollisions) copy.RecordCollisions(true);
    copy.playerheight = playerheight;
    copy.playerradius = playerradius;
    copy.playerstepheight = playerstepheight;

    copy.SetPhysicsMode(physicsmode);
    if (physicsnode) copy.CreatePhysicsNode();
    if (collider) copy.SetCollider(collider);
    if (custommass)
        copy.SetMass(mass, masscenter.x, masscenter.y, masscenter.z, inertia.x, inertia.y, inertia.z);
    else
        copy.SetMass(mass);
    copy.SetPhysicsMode(physicsmode); // a collider or a mass switches physics on, also where the source has it off
    copy.gltfextras = gltfextras;
}

/// From the top down: each copy is in its place before it gets kids, so nothing is moved twice, and descendants with a
/// mass, which follow no parent, are not left behind.
void Entity::CopyKids(const std::shared_ptr<Entity>& destination, int mode, bool start)
{
    const auto home = destination->GetWorld();
    for (const auto& kid : std::vector(kids)) // the components' scripts may change the list
    {
        const auto copy = mode == COPY_DEEP ? kid->Copy(home, false, false) : kid->Instantiate(home, false, false);
        if (!copy) continue;
        PlaceCopy(*kid, copy, destination);
        kid->FinishCopy(copy, mode, true, start);
    }
    destination->UpdateBounds(BOUNDS_RECURSIVE);
}

std::shared_ptr<Entity> Entity::FinishCopy(const std::shared_ptr<Entity>& copy, int mode, bool recursive, bool start)
{
    if (recursive) CopyKids(copy, mode, start);
    if (start) copy->StartComponents();
    return copy;
}

std::shared_ptr<Entity> Entity::ConvertToModel(std::shared_ptr<World> home, bool recursive)
{
    const std::shared_ptr<Entity> model = CreateModel(home);
    CopyProperties(model);
    if (recursive) ConvertKidsToModels(model);
    return model;
}

void Entity::ConvertKidsToModels(const std::shared_ptr<Entity>& destination)
{
    for (const auto& kid : std::vector(kids))
    {
        if (!kid->IsSaved()) continue;
        const auto model = kid->ConvertToModel(destination->GetWorld(), false);
        PlaceCopy(*kid, model, destination);
        kid->ConvertKidsToModels(model);
    }
}

}
