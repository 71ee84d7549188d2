#include "Physics/Simulation/BroadPhase.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace Corvane::Physics
{

namespace
{

/// Twice as high as it could be.
bool IsTooHigh(int height, int leaves)
{
    return height > 2 * static_cast<int>(std::bit_width(static_cast<unsigned>(leaves)));
}

void Collect(btDbvtNode* node, std::vector<btDbvtNode*>& leaves, std::vector<btDbvtNode*>& forks)
{
    if (node->isleaf()) return leaves.push_back(node);
    forks.push_back(node);
    for (btDbvtNode* child : node->childs) Collect(child, leaves, forks);
}

/// A branch with half of the leaves on each side. Takes what it needs off the forks.
btDbvtNode* Join(btDbvtNode** leaves, btDbvtNode** end, std::vector<btDbvtNode*>& forks)
{
    if (end - leaves == 1) return *leaves;
    btVector3 low = leaves[0]->volume.Center(), high = low;
    for (btDbvtNode** leaf = leaves; leaf != end; ++leaf)
    {
        low.setMin((*leaf)->volume.Center());
        high.setMax((*leaf)->volume.Center());
    }
    const int axis = (high - low).maxAxis();
    btDbvtNode** const middle = leaves + (end - leaves) / 2;
    std::nth_element(leaves, middle, end,
                     [=](const btDbvtNode* a, const btDbvtNode* b)
                     { return a->volume.Center()[axis] < b->volume.Center()[axis]; });
    btDbvtNode* const fork = forks.back();
    forks.pop_back();
    fork->childs[0] = Join(leaves, middle, forks);
    fork->childs[1] = Join(middle, end, forks);
    fork->childs[0]->parent = fork->childs[1]->parent = fork;
    Merge(fork->childs[0]->volume, fork->childs[1]->volume, fork->volume);
    return fork;
}

}

btBroadphaseProxy* BroadPhase::createProxy(const btVector3& low, const btVector3& high, int shape, void* object,
                                           int group, int mask, btDispatcher* dispatcher)
{
    btBroadphaseProxy* proxy = btDbvtBroadphase::createProxy(low, high, shape, object, group, mask, dispatcher);
    Flatten(static_cast<btDbvtProxy*>(proxy)->leaf);
    return proxy;
}

void BroadPhase::setAabb(btBroadphaseProxy* proxy, const btVector3& low, const btVector3& high,
                         btDispatcher* dispatcher)
{
    const unsigned before = m_updates_done;
    btDbvtBroadphase::setAabb(proxy, low, high, dispatcher);
    if (m_updates_done != before) Flatten(static_cast<btDbvtProxy*>(proxy)->leaf);
}

/// What rests would go to a second tree, in a row once more.
void BroadPhase::calculateOverlappingPairs(btDispatcher* dispatcher)
{
    btDbvtBroadphase::calculateOverlappingPairs(dispatcher);
    m_stageCurrent = 0;
}

/// If a leaf has come to lie too deep, builds the smallest branch around it anew that is to blame.
void BroadPhase::Flatten(btDbvtNode* leaf)
{
    btDbvt& tree = m_sets[DYNAMIC_SET];
    int depth = 0;
    for (const btDbvtNode* node = leaf; node->parent; node = node->parent) ++depth;
    if (!IsTooHigh(depth, tree.m_leaves)) return;

    btDbvtNode* branch = leaf;
    for (int height = 0, count = 1; branch->parent && !IsTooHigh(height, count); ++height)
    {
        btDbvtNode* const fork = branch->parent;
        count += btDbvt::countLeaves(fork->childs[fork->childs[0] == branch]);
        branch = fork;
    }
    std::vector<btDbvtNode*> leaves, forks;
    btDbvtNode* const parent = branch->parent;
    const bool side = parent && parent->childs[1] == branch;
    Collect(branch, leaves, forks);
    branch = Join(leaves.data(), leaves.data() + leaves.size(), forks);
    branch->parent = parent;
    (parent ? parent->childs[side] : tree.m_root) = branch;
}

}
