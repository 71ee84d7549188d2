#pragma once

#include "Math/Vectors/Vec3.h"
#include "Physics/Simulation/Bullet.h"

#include <array>
#include <map>
#include <utility>
#include <vector>

namespace Corvane::Physics
{

class PhysicsNode;
class PhysicsWorld;
struct Contact;

constexpr float SLOWEST_HIT = 0.5f; // that is news in the later parts of a step

/// What a step tells of things that touch. It has several passes that find contacts: one for each player that walks,
/// and one for each of its parts.
class CollisionReports
{
public:
    explicit CollisionReports(PhysicsWorld& owner) : owner(owner) {}

    void BeginPass() { ++pass; }
    void EndStep();

    /// Whether a pass may tell of the two: only the first one that finds them.
    bool ClaimPair(const PhysicsNode& a, const PhysicsNode& b);

    void Tell(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float speed);
    void Detect(const PhysicsNode& a, const PhysicsNode& b, float seconds); ///< of two that never push each other
    void DetectPassers(); ///< before bodies go where the solver has them go

    void Forget(const PhysicsNode& node);
    void ForgetLeavers();

private:
    using Pair = std::pair<const PhysicsNode*, const PhysicsNode*>;

    /// A point that touches. One of the places stays, whether it slides, turns or rolls.
    struct Touching
    {
        std::array<btVector3, 4> places; // on each of the two, and from the middle of each
        btVector3 normal;
        size_t record;
    };

    struct Claim
    {
        int pass;
        std::vector<Touching> told;
    };

    struct Detection
    {
        Pair nodes;
        Vec3 point, normal;
        bool fresh = true;
    };

    void NoteDetection(const PhysicsNode& a, const PhysicsNode& b, const Contact& contact);
    void RepeatDetections();

    PhysicsWorld& owner;
    int pass = 0;
    std::map<Pair, Claim> claims;            // of this step
    std::vector<Detection> detections;       // of this step, and of sleepers
    std::vector<Pair> passers;               // that may detect each other on their way through this step
    std::vector<const PhysicsNode*> leavers; // that detections may name
};

}
