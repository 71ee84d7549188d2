#pragma once

#include "Core/Weight.h"
#include "Physics/Simulation/BroadPhase.h"
#include "Physics/Simulation/IslandSolver.h"

#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace Corvane::Physics
{

class DynamicsWorld;
class PhysicsNode;
class PhysicsWorld;
struct Contact;
struct Part;
struct Surroundings;

struct Body : btRigidBody
{
    Body() : btRigidBody(0, nullptr, nullptr) {}

    btTransform stepstart = btTransform::getIdentity();
    btTransform restingplace = btTransform::getIdentity(); // since it last got anywhere
};

/// What Bullet's world is made with, and so has to be there before it.
struct DynamicsParts
{
    struct Dispatcher : btCollisionDispatcher
    {
        using btCollisionDispatcher::btCollisionDispatcher;

        btPersistentManifold* getNewManifold(const btCollisionObject* a, const btCollisionObject* b) override
        {
            btPersistentManifold* const manifold = btCollisionDispatcher::getNewManifold(a, b);
            if (manifold) manifold->m_companionIdA = ++lastmanifold; // for the solver, which needs an order
            return manifold;
        }

        DynamicsWorld* world = nullptr;
        int lastmanifold = 0;
        std::map<std::pair<const btCollisionObject*, const btCollisionShape*>, std::shared_ptr<const Surroundings>>
            surroundings; // of bodies that pass, or are on static ground, in this step
    };

    Core::Weight weight{ Core::Resource::MEMORY, 6 << 20 }; // of Bullet's pools, which are made at once
    btDefaultCollisionConfiguration configuration;
    Dispatcher dispatcher{ &configuration };
    BroadPhase broadphase;
    IslandSolver solver;
};

/// Bullet's world under the engine's rules: which pairs collide, how their materials combine, what is recorded. It uses
/// none of Bullet's process-wide callbacks, since worlds step side by side. For the source files of `Physics` only.
class DynamicsWorld : DynamicsParts, public btDiscreteDynamicsWorld
{
public:
    explicit DynamicsWorld(PhysicsWorld& owner);

    /// A body enters when it is first needed: leaving is slow, and a new body is usually changed several times.
    void Enter(PhysicsNode& node);
    void Leave(PhysicsNode& node);
    void Reenter(PhysicsNode& node);                  ///< for one with another shape
    void SetMovable(PhysicsNode& node, bool movable); ///< whether it may ever be dynamic
    void DestroyBodies();

    std::vector<PhysicsNode*> GetNodes();
    std::vector<PhysicsNode*> FindNodes(const btVector3& low,
                                        const btVector3& high); ///< whose boxes reach into this one

    /// Whether a body is on its way over what it touches. Then loose things that lie flush are one surface to it, too.
    /// What lies in a pile has no use for that, and a pile has no time.
    static bool Passes(const btCollisionObject& body);

    /// The parts in a box that a body may touch, with their places: those of one other, and of all that does not yield
    /// if that one does not. If it passes, of everything.
    std::vector<std::pair<const Part*, btTransform>> FindParts(const btCollisionObject& body,
                                                               const btCollisionObject& other, const btVector3& low,
                                                               const btVector3& high);

    void WakeAround(const btRigidBody& body);
    void DropContacts(btRigidBody& body, const btVector3& low, const btVector3& high); ///< with those there; they wake

    // Around a change of a height field's heights: what was above the ground there rises with it.
    void NoteBodiesAbove(const PhysicsNode& ground, const btVector3& low, const btVector3& high);
    void LiftNotedBodies(const PhysicsNode& ground);

    /// Whether contacts of the two may be recorded: only in the first pass of a step that finds any.
    bool ClaimPair(const PhysicsNode& a, const PhysicsNode& b);
    void BeginPass() { ++pass; }

    void NoteMove(PhysicsNode& carrier); ///< before it is placed elsewhere
    void ForgetMoves(PhysicsNode& carrier);
    void StartCarriers(float seconds); ///< those that are moved take along what is on them

    void Advance(float seconds, int substeps, int iterations);
    void EndStep(); ///< tells the owner which nodes have moved

    float longeststart = 0;                    // in this step, of what is moved and not put elsewhere
    btRigidBody anchor{ 0, nullptr, nullptr }; // for joints to the world; Bullet's own is shared by all threads

private:
    using Pair = std::pair<const PhysicsNode*, const PhysicsNode*>;
    struct Detection
    {
        Pair nodes;
        Vec3 point, normal;
        bool fresh = true;
    };

    struct Lender
    {
        btRigidBody* body;
        btTransform place;
        btVector3 velocity;
    };

    /// Something that carries, as it is at the start of a step.
    struct Leader
    {
        btRigidBody* body;
        btTransform place;
        btVector3 velocity, acceleration;
    };

    struct Bouncer
    {
        btRigidBody* body;
        btVector3 place, velocity, spin;
        float energy;
    };

    struct Way;

    /// What the middle of a part would get through.
    struct Barrier
    {
        btVector3 point; // of the body, that is held back
        btVector3 shift; // of the barrier in this step
        btVector3 back;  // which way
        float way;       // of the point against that in this step
        float depth;     // so much of it is one too many
        float time;      // when it is met, as a share of the way
        bool yields;     // the barrier
    };

    static void FilterPair(btBroadphasePair& pair, btCollisionDispatcher& dispatcher, const btDispatcherInfo& info);
    bool Collides(PhysicsNode& a, PhysicsNode& b);
    void Detect(const PhysicsNode& a, const PhysicsNode& b);
    void NoteDetection(const PhysicsNode& a, const PhysicsNode& b, const Contact& contact);
    void DetectPassers();
    void ForgetLeavers();
    void RepeatDetections();
    void LeaveStart(PhysicsNode& node);
    void CoverWay(PhysicsNode& mover);
    std::vector<Leader> FindLeaders();
    void Lead(const Leader& leader, float time, float ahead);
    void StopRiders(const PhysicsNode& carrier);
    void PushAhead(PhysicsNode& node, const PhysicsNode& mover, const Way& way);
    btVector3 FindPush(const PhysicsNode& node, const PhysicsNode& mover, const Way& own, const Way& thrust,
                       float slight);
    btVector3 FindFreeWay(const PhysicsNode& node, const PhysicsNode& mover, btTransform pose, btVector3 way);
    static bool Strikes(const btPersistentManifold& manifold, const PhysicsNode& thing, const PhysicsNode& character);
    void SolveIslands(const btContactSolverInfo& info);
    std::vector<Lender> LendMass();
    static void TakeBack(const Lender& lender);
    static bool BouncesAlone(const PhysicsNode& node);
    static bool SinksSlowly(const PhysicsNode& node);
    std::vector<Bouncer> FindBouncers();
    static void LimitBounce(const Bouncer& bouncer, float seconds);
    void ProcessContacts(btPersistentManifold& manifold, float seconds);
    static void OfferBarrier(std::optional<Barrier>& first, const btVector3& point, const btVector3& way,
                             const btVector3& shift, const btVector3& normal, float time, float room, float radius,
                             bool yields);
    static void TakeSpeed(btRigidBody& body, const Barrier& barrier, float seconds);
    bool HoldBack(const PhysicsNode& node, btTransform& end, float seconds);
    void FindGround(const PhysicsNode& node, const btVector3& from, const btVector3& way, float radius, float seconds,
                    std::optional<Barrier>& first);
    bool GoesOnBelow(const PhysicsNode& node, const btVector3& middle, const Contact& end, float radius);
    void FindObstacle(const PhysicsNode& node, const Part& part, const btVector3& from, const btVector3& way,
                      float seconds, std::optional<Barrier>& first);
    void AdmitArrivals();
    template<class Visit>
    void ForEachNodeIn(const btVector3& low, const btVector3& high, Visit visit);
    template<class Visit>
    void ForEachAwakeBody(Visit visit);

    void applyGravity() override;
    void predictUnconstraintMotion(btScalar seconds) override;
    void updateAabbs() override;
    void solveConstraints(btContactSolverInfo& info) override;
    void integrateTransforms(btScalar seconds) override;

    // Each of these walks over all bodies for something that is not used here.
    void saveKinematicState(btScalar) override {}
    void createPredictiveContacts(btScalar) override {}
    void synchronizeMotionStates() override {}

    PhysicsWorld& owner;
    std::vector<PhysicsNode*> arrivals;
    std::vector<PhysicsNode*> grounds;                    // the height fields
    std::vector<std::pair<PhysicsNode*, btScalar>> noted; // with the height of the ground below
    std::map<Pair, int> claims;                           // of this step, with their passes
    std::vector<PhysicsNode*> carriers;                   // that somebody has moved of late
    std::vector<PhysicsNode*> movers;                     // that are no longer where the last step has left them
    size_t covered = 0;                                   // of them, whose ways are clear
    int returns = 0;                                      // of those among them that were pushed on once more
    std::vector<Detection> detections;                    // of this step, and of sleepers
    std::vector<Pair> passers;                            // that may detect each other on their way through this step
    std::vector<const PhysicsNode*> leavers;              // that detections may name
    int pass = 0;
};

}
