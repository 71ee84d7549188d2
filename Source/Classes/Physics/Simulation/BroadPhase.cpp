/*
 * Keeps the trees of Bullet's broad phase shallow and spares it long searches for pairs. New and
 * moved leaves go through a check of their depth, which builds a branch anew out of its own nodes
 * where it has grown too deep. The pair cache counts pairs in the bodies themselves, so that a
 * proxy that goes can take its pairs with it by a look at its neighbours. Proxies that came to
 * rest change trees just before Bullet's own pass, which then finds that work done.
 */
#include "Physics/Simulation/BroadPhase.h"

#include "Physics/Simulation/Body.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

namespace Corvane::Physics
{

namespace
{

/// Twice as high as it could be.
bool IsTooHigh(int height, int leaves)
{
    // For 1000 leaves the bit width is 10, so a depth of 20 still passes and 21 does not.
    return height > 2 * static_cast<int>(std::bit_width(static_cast<unsigned>(leaves)));
}

void Collect(btDbvtNode* node, std::vector<btDbvtNode*>& leaves, std::vector<btDbvtNode*>& forks)
{
    // A branch of n leaves yields n - 1 forks, exactly as many as `Join` takes to build it again.
    if (node->isleaf()) return leaves.push_back(node);
    forks.push_back(node);
    for (btDbvtNode* child : node->childs) Collect(child, leaves, forks);
}

/// A branch with half of the leaves on each side. Takes what it needs off the forks.
btDbvtNode* Join(btDbvtNode** leaves, btDbvtNode** end, std::vector<btDbvtNode*>& forks)
{
    // A lone leaf is a branch by itself and takes no fork, which also ends the recursion.
    if (end - leaves == 1) return *leaves;
    btVector3 low = leaves[0]->volume.Center(), high = low;
    for (btDbvtNode** leaf = leaves; leaf != end; ++leaf)
    {
        low.setMin((*leaf)->volume.Center());
        high.setMax((*leaf)->volume.Center());
    }
    // The axis along which the centers spread farthest, so that the halves overlap little.
    const int axis = (high - low).maxAxis();
    // Halves by number and not by place, so leaves with the same center are divided too. Five
    // leaves become two and three, and none ends up deeper than 3.
    btDbvtNode** const middle = leaves + (end - leaves) / 2;
    std::nth_element(leaves, middle, end,
                     [=](const btDbvtNode* a, const btDbvtNode* b)
                     { return a->volume.Center()[axis] < b->volume.Center()[axis]; });
    btDbvtNode* const fork = forks.back();
    forks.pop_back();
    fork->childs[0] = Join(leaves, middle, forks);
    fork->childs[1] = Join(middle, end, forks);
    fork->childs[0]->parent = fork->childs[1]->parent = fork;
    // Has to wait for both children, whose boxes are complete only now.
    Merge(fork->childs[0]->volume, fork->childs[1]->volume, fork->volume);
    return fork;
}

/// Counts the pairs that each body is in. For one that goes, Bullet looks through all pairs of the world, which is
/// seldom needed then.
struct PairCache : btHashedOverlappingPairCache
{
    template<class Change>
    auto Count(btBroadphaseProxy* a, btBroadphaseProxy* b, Change change)
    {
        // The total tells what really happened: a pair that is refused, already there or not found
        // leaves it as it was, and the bodies' counts with it.
        const int before = getNumOverlappingPairs();
        const auto result = change();
        if (const int more = getNumOverlappingPairs() - before; more != 0) // most pairs of what stays are refused
            for (const btBroadphaseProxy* proxy : { a, b }) BodyOf(proxy).pairs += more;
        return result;
    }

    btBroadphasePair* addOverlappingPair(btBroadphaseProxy* a, btBroadphaseProxy* b) override
    {
        return Count(a, b, [&] { return btHashedOverlappingPairCache::addOverlappingPair(a, b); });
    }

    void* removeOverlappingPair(btBroadphaseProxy* a, btBroadphaseProxy* b, btDispatcher* dispatcher) override
    {
        return Count(a, b, [&] { return btHashedOverlappingPairCache::removeOverlappingPair(a, b, dispatcher); });
    }

    void removeOverlappingPairsContainingProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher) override
    {
        // Bullet's search removes what it finds through the function above, so the counts fall
        // along with it.
        if (BodyOf(proxy).pairs > 0)
            btHashedOverlappingPairCache::removeOverlappingPairsContainingProxy(proxy, dispatcher);
    }

    void cleanProxyFromPairs(btBroadphaseProxy*, btDispatcher*) override {} // they go right after
};

}

void Flatten(btDbvt& tree, btDbvtNode* leaf)
{
    int depth = 0;
    for (const btDbvtNode* node = leaf; node->parent; node = node->parent) ++depth;
    // The usual way out, after a mere climb to the root.
    if (!IsTooHigh(depth, tree.m_leaves)) return;

    btDbvtNode* branch = leaf;
    // Climbs until a branch is too high for its leaves, at the latest at the root. In a plain row,
    // where a single leaf joins at each fork, that is at height 9 with 10 leaves, and the new
    // branch is 4 high.
    for (int height = 0, count = 1; branch->parent && !IsTooHigh(height, count); ++height)
    {
        btDbvtNode* const fork = branch->parent;
        // The index is 1 if the branch is child 0, and 0 otherwise: that of its sibling.
        count += btDbvt::countLeaves(fork->childs[fork->childs[0] == branch]);
        branch = fork;
    }
    std::vector<btDbvtNode*> leaves, forks;
    // Read before `Join`, which uses the old forks again and overwrites their links.
    btDbvtNode* const parent = branch->parent;
    const bool side = parent && parent->childs[1] == branch;
    Collect(branch, leaves, forks);
    branch = Join(leaves.data(), leaves.data() + leaves.size(), forks);
    // `Join` leaves the link of its topmost node to the caller. The boxes farther up still fit, as
    // the leaves below them are the same.
    branch->parent = parent;
    (parent ? parent->childs[side] : tree.m_root) = branch;
}

BroadPhase::BroadPhase() : btDbvtBroadphase(new PairCache)
{
    // Bullet would otherwise release only a cache that it has made itself, and this one would
    // leak.
    m_releasepaircache = true;
}

btBroadphaseProxy* BroadPhase::createProxy(const btVector3& low, const btVector3& high, int shape, void* object,
                                           int group, int mask, btDispatcher* dispatcher)
{
    btBroadphaseProxy* proxy = btDbvtBroadphase::createProxy(low, high, shape, object, group, mask, dispatcher);
    // Bullet puts new leaves into the dynamic tree, whether the body will move or not.
    Flatten(m_sets[DYNAMIC_SET], static_cast<btDbvtProxy*>(proxy)->leaf);
    return proxy;
}

/// Nearly all of its pairs are with what is around it now.
void BroadPhase::destroyProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher)
{
    struct Neighbours : btDbvt::ICollide
    {
        void Process(const btDbvtNode* leaf) override { found.push_back(static_cast<btDbvtProxy*>(leaf->data)); }
        std::vector<btDbvtProxy*> found;
    } neighbours;
    for (const btDbvt& tree : m_sets)
        if (BodyOf(proxy).pairs > 0)
            tree.collideTV(tree.m_root, static_cast<btDbvtProxy*>(proxy)->leaf->volume, neighbours);
    // The search also finds the proxy's own leaf. Neighbours without a pair do no harm to the
    // counts. If a pair with something farther off is left, the count stays above 0 and Bullet's
    // function below looks through them all.
    for (btDbvtProxy* other : neighbours.found)
        if (other != proxy) m_paircache->removeOverlappingPair(proxy, other, dispatcher);
    btDbvtBroadphase::destroyProxy(proxy, dispatcher);
}

void BroadPhase::setAabb(btBroadphaseProxy* proxy, const btVector3& low, const btVector3& high,
                         btDispatcher* dispatcher)
{
    auto& own = *static_cast<btDbvtProxy*>(proxy);
    const bool rested = own.stage == STAGECOUNT;
    // Goes up when Bullet changes the leaf in the dynamic tree. A small move within the margin
    // around its box does not, and leaves the depth alone.
    const unsigned before = m_updates_done;
    btDbvtBroadphase::setAabb(proxy, low, high, dispatcher);
    if (rested || m_updates_done != before) Flatten(m_sets[DYNAMIC_SET], own.leaf);
}

/// What has come to rest goes to a tree of its own. Bullet would do that too, but then spend many steps on its depth.
void BroadPhase::calculateOverlappingPairs(btDispatcher* dispatcher)
{
    btDbvtProxy*& resting = m_stageRoots[STAGECOUNT];
    // The stage that Bullet is about to enter, whose proxies have not moved since it was last
    // there. Bullet finds the list empty and so starts no optimizing of the fixed tree.
    btDbvtProxy* next = std::exchange(m_stageRoots[(m_stageCurrent + 1) % STAGECOUNT], nullptr);
    // Bullet would set this when it moves proxies itself. The new boxes lack the margin, so some
    // pairs may no longer overlap.
    m_needcleanup |= next != nullptr;
    while (btDbvtProxy* const proxy = next)
    {
        m_sets[DYNAMIC_SET].remove(proxy->leaf);
        proxy->leaf = m_sets[FIXED_SET].insert(btDbvtVolume::FromMM(proxy->m_aabbMin, proxy->m_aabbMax), proxy);
        Flatten(m_sets[FIXED_SET], proxy->leaf);
        proxy->stage = STAGECOUNT;
        // Read before the links are changed to put the proxy at the head of the resting list.
        next = proxy->links[1];
        proxy->links[0] = nullptr;
        proxy->links[1] = std::exchange(resting, proxy);
        if (proxy->links[1]) proxy->links[1]->links[0] = proxy;
    }
    btDbvtBroadphase::calculateOverlappingPairs(dispatcher);
}

}
