#pragma once

#include "Physics/Simulation/Bullet.h"

#include <span>
#include <utility>
#include <vector>

namespace Corvane::Physics
{

class PhysicsNode;
struct Body;

/// What goes its own way, whatever it meets: characters, and doors that scripts move. To the solver they have no
/// weight. Where one is struck or would squeeze something, it yields: it borrows a weight until the solver is done.
class Pushers
{
public:
    using Manifolds = std::span<btPersistentManifold* const>;

    void Yield(Manifolds touching);                         ///< where contacts have been found
    void Yield(const PhysicsNode& a, const PhysicsNode& b); ///< a character, to what the solver has it meet
    void TakeBack();                                        ///< the weights

private:
    struct Borrower
    {
        Body* body;
        int flags; // which its weight takes from it
        btTransform place;
        btVector3 velocity, spin;
        Body* footing;  // that gets its push back
        btVector3 grip; // where it does
    };

    void YieldToWhatTheySqueeze(Manifolds touching);
    void Lend(Body& body, float weight, Body* footing = nullptr, const btVector3& grip = { 0, 0, 0 });
    static void TakeBack(const Borrower& borrower);

    std::vector<Borrower> borrowers;
};

/// Two of which one may be a character: that comes first.
template<class Node>
std::pair<Node*, Node*> PutCharacterFirst(Node& a, Node& b)
{
    return a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
}

/// Whether something comes at a character, rather than that at it. Both may ride on something.
bool Strikes(const btPersistentManifold& manifold, const PhysicsNode& thing, const PhysicsNode& character);

}
