#pragma once

#include "Physics/Simulation/Bullet.h"

namespace Corvane::Physics
{

class CollisionReports;
class PhysicsNode;

/// Which bodies push each other, and what their contacts are made of.
class ContactRules
{
public:
    ContactRules(btDispatcher& dispatcher, CollisionReports& reports) : dispatcher(dispatcher), reports(reports) {}

    bool Collides(PhysicsNode& a, PhysicsNode& b, float seconds);
    static void Wake(PhysicsNode& character, const PhysicsNode& other); ///< where that comes at it

    void Prepare(float seconds);                                 ///< all contacts, for the solver
    void Prepare(btPersistentManifold& manifold, float seconds); ///< those of two bodies
    void ReportHits(const btPersistentManifold& manifold);       ///< that the solver has found
    void Finish(float seconds);                                  ///< with what the solver has found

private:
    void Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach);
    static void ResistRolling(const btPersistentManifold& manifold, float seconds);

    btDispatcher& dispatcher;
    CollisionReports& reports;
};

}
