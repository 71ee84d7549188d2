#include "Entities/Pivot.h"

namespace Corvane
{

Pivot::Pivot()
{
    collisiontype = COLLISION_NONE;
}

std::shared_ptr<Entity> Pivot::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    const auto copy = CreatePivot(world);
    CopyProperties(copy);
    return FinishCopy(copy, COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Pivot::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    const auto copy = CreatePivot(world);
    CopyProperties(copy);
    return FinishCopy(copy, COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world)
{
    auto pivot = std::make_shared<Pivot>();
    pivot->AddToWorld(world);
    return pivot;
}

}
