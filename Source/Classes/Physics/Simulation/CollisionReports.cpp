/*
 * Gathers what touches during a step and hands it to the owner as collision records. Contacts of
 * the solver come in point by point, and those of later passes are matched with the points already
 * told. Detections need only one contact for a pair; fast pairs that miss each other wait for a
 * sweep along the way that the solver has given them. The end of the step repeats the detections
 * between sleepers before it clears the claims that all of this shares.
 */
#include "Physics/Simulation/CollisionReports.h"

#include "Physics/Simulation/Body.h"
#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <functional>

namespace Corvane::Physics
{

bool CollisionReports::ClaimPair(const PhysicsNode& a, const PhysicsNode& b)
{
    // An existing claim keeps its pass: a pair claimed in pass 0 gets true for the rest of that
    // pass and false in pass 1. The pointers are sorted, so the order of the two nodes does not
    // matter.
    return claims.try_emplace(std::minmax({ &a, &b }, std::less()), Claim{ pass, {} }).first->second.pass == pass;
}

/// Each point that touches in a step once, with the hardest of its speeds. In the later parts of a step, only a hit is
/// news.
void CollisionReports::Tell(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float speed)
{
    constexpr float SAME_PLACE = 0.05f, SAME_WAY = 0.5f;
    const bool isfirst = ClaimPair(a, b);
    if (!isfirst && (a.IsCharacter() || b.IsCharacter())) return; // that has told of it by itself
    const btVector3 &point = contact.m_positionWorldOnB, &normal = contact.m_normalWorldOnB;
    // The point as seen from each body, turning with it and not. One that stays is enough: below a
    // rolling ball the contact wanders over both surfaces, but keeps its place under the center.
    const std::array places{ contact.m_localPointA, contact.m_localPointB, point - a.body->getCenterOfMassPosition(),
                             point - b.body->getCenterOfMassPosition() };
    const auto issame = [&](const Touching& other)
    {
        bool stays = false;
        for (size_t n = 0; n < places.size(); ++n) stays |= places[n].distance(other.places[n]) < SAME_PLACE;
        // Unit normals that are 0.5 apart differ by about 29 degrees.
        return stays && normal.distance(other.normal) < SAME_WAY;
    };
    std::vector<Touching>& told = claims.at(std::minmax({ &a, &b }, std::less())).told;
    if (!isfirst)
    {
        const auto same = std::ranges::find_if(told, issame);
        if (same != told.end()) return owner.RaiseSpeed(same->record, speed);
        if (speed < SLOWEST_HIT) return;
    }
    const int attribute = b.solid->hastriangles ? contact.*ATTRIBUTE : -1;
    // The record is kept with the point, so that a later pass can raise its speed instead of
    // adding another.
    told.push_back({ places, normal, owner.AddCollision(a, b, ToVec3(point), ToVec3(normal), speed, attribute) });
}

void CollisionReports::Detect(const PhysicsNode& a, const PhysicsNode& b, float seconds)
{
    const auto contacts = FindContacts(a.GetPlacedSolid(), b.GetPlacedSolid(), 1);
    if (!contacts.empty()) return NoteDetection(a, b, contacts[0]);
    const btVector3 way = (a.body->getLinearVelocity() - b.body->getLinearVelocity()) * seconds;
    // With a relative speed of 10 and a step of 0.02 the way is 0.2: a core with an inner radius
    // of 0.1 could slip past between two tests, one of 0.3 is not swept.
    const auto isthin = [&](const PhysicsNode& node)
    { return node.IsDynamic() && node.solid->core && way.length() > node.solid->core->innerradius; };
    if (isthin(a) || isthin(b)) passers.emplace_back(&a, &b);
}

void CollisionReports::NoteDetection(const PhysicsNode& a, const PhysicsNode& b, const Contact& contact)
{
    if (!ClaimPair(a, b)) return;
    owner.AddCollision(a, b, contact.point, contact.normal, 0, 0);
    detections.push_back({ { &a, &b }, contact.point, contact.normal });
}

/// What is fast can be on the other side of a trigger in the next step.
void CollisionReports::DetectPassers()
{
    for (const auto& [a, b] : std::exchange(passers, {}))
    {
        const auto getway = [](const PhysicsNode& node)
        {
            // `stepend` is the place of the body, which the solid's frame sets off from the node's
            // pose. Without the inverse, that offset would count as way. Turns are left out.
            const btTransform frame = node.solid->frame.inverse();
            const bool moves = node.IsDynamic() && node.body->isActive();
            return moves ? (node.body->stepend * frame).getOrigin() - node.GetPose().getOrigin() : btVector3(0, 0, 0);
        };
        const auto contacts = Sweep(a->GetPlacedSolid(), { getway(*a) }, b->GetPlacedSolid(), { getway(*b) }, 1);
        if (!contacts.empty()) NoteDetection(*a, *b, contacts[0]);
    }
}

void CollisionReports::EndStep()
{
    // Comes before the claims are cleared, since they show which pairs were found anew.
    RepeatDetections();
    claims.clear();
    pass = 0;
}

void CollisionReports::Forget(const PhysicsNode& node)
{
    // Just the address is kept, to be compared and never followed.
    if (!detections.empty()) leavers.push_back(&node);
}

/// Before they could come back. Thousands that go at once are looked for together.
void CollisionReports::ForgetLeavers()
{
    if (leavers.empty()) return;
    std::ranges::sort(leavers);
    const auto isgone = [&](const PhysicsNode* node) { return std::ranges::binary_search(leavers, node); };
    std::erase_if(detections, [&](const Detection& d) { return isgone(d.nodes.first) || isgone(d.nodes.second); });
    leavers.clear();
}

/// Pairs of sleepers are not tested, and what lies in a trigger is there still.
void CollisionReports::RepeatDetections()
{
    // Has to come first, as the nodes of the remaining detections are followed below.
    ForgetLeavers();
    std::erase_if(detections,
                  [&](Detection& detection)
                  {
                      // One from this step has been reported already and only loses its mark. From
                      // the next step on it is reported again with the same point, until one of
                      // the two wakes or is hidden.
                      if (std::exchange(detection.fresh, false)) return false;
                      const auto& [a, b] = detection.nodes;
                      if (a->body->IsAwake() || b->body->IsAwake() || a->hidden || b->hidden) return true;
                      if (claims.contains(std::minmax({ a, b }, std::less()))) return true; // found anew
                      owner.AddCollision(*a, *b, detection.point, detection.normal, 0, 0);
                      return false;
                  });
}

}
