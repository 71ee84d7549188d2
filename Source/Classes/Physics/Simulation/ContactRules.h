#pragma once

#include "Physics/Simulation/Bullet.h"

#include <vector>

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

    void Prepare(float seconds);                                 ///< all contacts, for the solver
    void Prepare(btPersistentManifold& manifold, float seconds); ///< those of two bodies
    void LetYield(const PhysicsNode& a, const PhysicsNode& b);   ///< a character, to what the solver has it meet
    void Finish(float seconds);                                  ///< with what the solver has found

private:
    struct Borrower
    {
        btRigidBody* body;
        btTransform place;
        btVector3 velocity, spin;
        btRigidBody* footing; // that gets its push back
    };

    template<class Visit>
    void ForEachManifold(Visit visit);
    template<class Visit>
    void ForEachFirmTouch(Visit visit);
    void Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach,
                float seconds);
    void Lend(btRigidBody& body, float weight, btRigidBody* footing = nullptr);
    void LetYield(const PhysicsNode& character, const PhysicsNode& thing, bool strikes);
    void LetCharactersYield();
    void LetPushersYield();
    static void TakeBack(const Borrower& borrower);
    static void ResistRolling(const btPersistentManifold& manifold, float seconds);

    btDispatcher& dispatcher;
    CollisionReports& reports;
    std::vector<Borrower> borrowers; // of a mass, until the solver is done
};

}
