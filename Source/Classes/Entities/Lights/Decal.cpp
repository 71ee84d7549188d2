/*
 * Projects a material through a render light, with its width and height held in a light
 * descriptor's cone angles. A change of area recomputes the bounds, and UpdateBounds then posts
 * the descriptor with them; the material travels by a call of its own. Both ways of copying start
 * from CreateDecal, so a copy gets its own render light.
 */
#include "Entities/Lights/Decal.h"

#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderLight;

std::shared_ptr<Decal> CreateDecal(const std::shared_ptr<World>& world)
{
    const auto decal = std::make_shared<Decal>();
    if (world) Post(decal->GetRenderLight(), &RenderLight::Initialize, world->renderworld, LIGHT_DECAL);
    decal->AddToWorld(world, false);
    decal->SetRenderable(1);
    // Sends the area and bounds that follow from the constructor's values, which have not been
    // posted as a whole before.
    decal->AreaChanged();
    return decal;
}

Decal::Decal()
{
    rendernode = std::make_shared<RenderLight>();
    collisiontype = COLLISION_NONE;
    descriptor.range = Vec2(-0.5f, 0.5f);
    descriptor.coneAngles = Vec2(1, 1);
}

std::shared_ptr<RenderLight> Decal::GetRenderLight() const
{
    return std::static_pointer_cast<RenderLight>(rendernode);
}

void Decal::SetArea(float width, float height)
{
    if (!Differs(GetArea(), Vec2(width, height))) return;
    descriptor.coneAngles = Vec2(width, height);
    AreaChanged();
}

void Decal::AreaChanged()
{
    UpdateBounds();
    UpdateOctree();
}

void Decal::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    if (material == this->material) return;
    this->material = material;
    Post(GetRenderLight(), &RenderLight::SetMaterial, material ? material->render : nullptr);
    Entity::SetMaterial(material, recursive);
}

std::shared_ptr<Material> Decal::GetMaterial() const
{
    return HideLost(material);
}

void Decal::UpdateBounds(int flags)
{
    if (flags & BOUNDS_LOCAL)
    {
        // An area of 4 by 2 gives a box from (-2, -1, -0.5) to (2, 1, 0.5). One that is not finite
        // shrinks to a line along z, which keeps not-a-number out of the bounds.
        const Vec2 half = IsFinite(GetArea()) ? GetArea() * 0.5f : Vec2();
        localbounds = Aabb(-half.x, -half.y, -0.5f, half.x, half.y, 0.5f);
        if (collider) localbounds.Merge(collider->bounds);
        QueueBounds(BOUNDS_LOCAL);
    }
    // The local flag is taken out, or the base method would be asked for the local box again.
    Entity::UpdateBounds(flags & ~BOUNDS_LOCAL);
    if (!(flags & BOUNDS_GLOBAL)) return;
    descriptor.bounds = bounds;
    Post(GetRenderLight(), &RenderLight::SetDescriptor, descriptor);
}

std::shared_ptr<Entity> Decal::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Decal::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Decal::Duplicate(const std::shared_ptr<World>& world)
{
    const auto copy = CreateDecal(world);
    copy->SetMaterial(material);
    copy->SetArea(GetArea().x, GetArea().y);
    CopyProperties(copy);
    return copy;
}

}
