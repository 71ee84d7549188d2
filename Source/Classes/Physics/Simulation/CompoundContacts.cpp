#include "Physics/Simulation/CompoundContacts.h"

#include "Physics/Simulation/Bullet.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btCompoundCollisionAlgorithm.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace Corvane::Physics
{

namespace
{

class CompoundAlgorithm : public btCollisionAlgorithm, btDbvt::ICollide
{
public:
    using btCollisionAlgorithm::btCollisionAlgorithm;

    ~CompoundAlgorithm() override
    {
        for (const Member& member : members) Free(member);
    }

    void processCollision(const btCollisionObjectWrapper* first, const btCollisionObjectWrapper* second,
                          const btDispatcherInfo& info, btManifoldResult* result) override
    {
        const bool swaps = !first->getCollisionShape()->isCompound();
        const btCollisionObjectWrapper &whole = swaps ? *second : *first, &other = swaps ? *first : *second;
        FindMembers(whole, other);

        const bool isfirst = result->getBody0Internal() == whole.getCollisionObject();
        const auto show = [&](const btCollisionObjectWrapper* object)
        { isfirst ? result->setBody0Wrap(object) : result->setBody1Wrap(object); };
        const btCollisionObjectWrapper* before = isfirst ? result->getBody0Wrap() : result->getBody1Wrap();
        const auto& compound = static_cast<const btCompoundShape&>(*whole.getCollisionShape());
        for (Member& member : members)
        {
            const btTransform place = whole.getWorldTransform() * compound.getChildTransform(member.part);
            const btCollisionObjectWrapper object(&whole, compound.getChildShape(member.part),
                                                  whole.getCollisionObject(), place, -1, member.part);
            if (!member.algorithm)
                member.algorithm = m_dispatcher->findAlgorithm(&object, &other, nullptr, BT_CONTACT_POINT_ALGORITHMS);
            show(&object);
            member.algorithm->processCollision(&object, &other, info, result);
        }
        show(before);
    }

    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override
    {
        return 1; // the world sweeps by itself
    }

    void getAllContactManifolds(btManifoldArray& all) override
    {
        for (const Member& member : members)
            if (member.algorithm) member.algorithm->getAllContactManifolds(all);
    }

private:
    struct Member
    {
        int part;
        btCollisionAlgorithm* algorithm;
    };

    void FindMembers(const btCollisionObjectWrapper& whole, const btCollisionObjectWrapper& other)
    {
        const auto& compound = static_cast<const btCompoundShape&>(*whole.getCollisionShape());
        const btCollisionShape& shape = *other.getCollisionShape();
        const float reach = std::min(compound.getContactBreakingThreshold(gContactBreakingThreshold),
                                     shape.getContactBreakingThreshold(gContactBreakingThreshold));
        const btVector3 margin(reach, reach, reach);
        btVector3 low, high;
        shape.getAabb(whole.getWorldTransform().inverseTimes(other.getWorldTransform()), low, high);

        former.swap(members);
        members.clear();
        const btDbvt& tree = *compound.getDynamicAabbTree();
        tree.collideTVNoStackAlloc(tree.m_root, btDbvtVolume::FromMM(low - margin, high + margin), stack, *this);
        for (const Member& member : former)
            if (member.algorithm) Free(member);
        former.clear();
    }

    void Process(const btDbvtNode* leaf) override
    {
        const auto known = std::ranges::find(former, leaf->dataAsInt, &Member::part);
        members.push_back(
            { leaf->dataAsInt, known == former.end() ? nullptr : std::exchange(known->algorithm, nullptr) });
    }

    void Free(const Member& member)
    {
        member.algorithm->~btCollisionAlgorithm();
        m_dispatcher->freeCollisionAlgorithm(member.algorithm);
    }

    std::vector<Member> members, former; // the parts that are near
    btNodeStack stack;
};

struct CompoundAlgorithmFactory : btCollisionAlgorithmCreateFunc
{
    btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                   const btCollisionObjectWrapper*,
                                                   const btCollisionObjectWrapper*) override
    {
        static_assert(sizeof(CompoundAlgorithm) <= sizeof(btCompoundCollisionAlgorithm), "it must fit the pool");
        return new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(CompoundAlgorithm))) CompoundAlgorithm(info);
    }
};

}

void UseCompoundContacts(btCollisionDispatcher& dispatcher)
{
    static auto* const factory = new CompoundAlgorithmFactory; // worlds may still step while the program ends
    for (int other = 0; other < MAX_BROADPHASE_COLLISION_TYPES; ++other)
    {
        dispatcher.registerCollisionCreateFunc(COMPOUND_SHAPE_PROXYTYPE, other, factory);
        dispatcher.registerCollisionCreateFunc(other, COMPOUND_SHAPE_PROXYTYPE, factory);
    }
}

}
