#pragma once

#include "Physics/Simulation/Bullet.h"

#include <span>

namespace Corvane::Physics
{

class CollisionReports;
class PhysicsNode;

/// Which bodies push each other, and what their contacts are made of.
class ContactRules
{
public:
    explicit ContactRules(CollisionReports& reports) : reports(reports) {}

    bool Collides(PhysicsNode& a, PhysicsNode& b, float seconds);
    static void Wake(PhysicsNode& character, const PhysicsNode& other); ///< where that comes at it

    void Prepare(btPersistentManifold& manifold, float seconds); ///< the contacts of two bodies, for the solver
    void ReportHits(const btPersistentManifold& manifold);       ///< that the solver has found
    void Finish(std::span<btPersistentManifold* const> touching, float seconds); ///< with what the solver has found

private:
    void Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach);
    static void ResistRolling(const btPersistentManifold& manifold, float seconds);

    CollisionReports& reports;
};

}
