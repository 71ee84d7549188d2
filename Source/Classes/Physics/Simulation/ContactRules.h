#pragma once

#include "Physics/Simulation/Bullet.h"

#include <vector>

namespace Corvane::Physics
{

class CollisionReports;
class PhysicsNode;
struct Body;

/// Which bodies push each other, and what their contacts are made of.
class ContactRules
{
public:
    ContactRules(btDispatcher& dispatcher, CollisionReports& reports) : dispatcher(dispatcher), reports(reports) {}

    bool Collides(PhysicsNode& a, PhysicsNode& b, float seconds);

    void Prepare(float seconds);                                 ///< all contacts, for the solver
    void Prepare(btPersistentManifold& manifold, float seconds); ///< those of two bodies
    void LetYield(const PhysicsNode& a, const PhysicsNode& b);   ///< a character, to what the solver has it meet
    void Finish(float seconds);                                  ///< with what the solver has found

private:
    struct Borrower
    {
        Body* body;
        btTransform place;
        btVector3 velocity, spin;
        Body* footing;  // that gets its push back
        btVector3 grip; // where it does
    };

    template<class Visit>
    void ForEachManifold(Visit visit);
    void Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach,
                float seconds);
    void Lend(Body& body, float weight, Body* footing = nullptr, const btVector3& grip = { 0, 0, 0 });
    void LetCharactersYield();
    void LetPushersYield();
    static void TakeBack(const Borrower& borrower, float seconds);
    static void ResistRolling(const btPersistentManifold& manifold, float seconds);

    btDispatcher& dispatcher;
    CollisionReports& reports;
    std::vector<Borrower> borrowers; // of a mass, until the solver is done
};

}
