#pragma once

#include "Physics/Simulation/Bullet.h"

namespace Corvane::Physics
{

/// A row of leaves that come one after the other makes Bullet's trees as deep as it is long. If this one has come to
/// lie too deep, builds the smallest branch around it anew that is to blame.
void Flatten(btDbvt& tree, btDbvtNode* leaf);

/// Bullet's two trees of the boxes around bodies, kept flat in whatever order these come, move and rest.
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
};

}
