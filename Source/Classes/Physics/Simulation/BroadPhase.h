#pragma once

#include "Physics/Simulation/Bullet.h"

namespace Corvane::Physics
{

/// Bullet's tree of the boxes around bodies, kept flat. A row of them that came, or moved, one after the other would
/// make it as deep as the row is long.
class BroadPhase : public btDbvtBroadphase
{
public:
    BroadPhase();

    btBroadphaseProxy* createProxy(const btVector3& low, const btVector3& high, int shape, void* object, int group,
                                   int mask, btDispatcher* dispatcher) override;
    void destroyProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher) override;
    void setAabb(btBroadphaseProxy* proxy, const btVector3& low, const btVector3& high,
                 btDispatcher* dispatcher) override;
    void calculateOverlappingPairs(btDispatcher* dispatcher) override;

private:
    void Flatten(btDbvtNode* leaf);
};

}
