#include "Entities/Pivot.h"

namespace Corvane
{

Pivot::Pivot()
{
    collisiontype = COLLISION_NONE;
}

std::shared_ptr<Entity> Pivot::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Pivot::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Pivot::Duplicate(const std::shared_ptr<World>& world)
{
    const auto copy = CreatePivot(world);
    CopyProperties(copy);
    copy->lost = lost;
    return copy;
}

std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world)
{
    auto pivot = std::make_shared<Pivot>();
    pivot->AddToWorld(world);
    return pivot;
}

}
