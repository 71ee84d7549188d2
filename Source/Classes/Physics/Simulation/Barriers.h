#pragma once

namespace Corvane::Physics
{

class DynamicsWorld;
class PhysicsNode;

constexpr float SLIGHT_WAY = 0.25f; // of its inner radius: such a step gets nothing through a wall

/// Bullet tests only where bodies end up, and a small one is through a floor by then. Takes back so much of the way of
/// a step that the middle of each part stays where its contacts still push it out on its own side. For the source files
/// of `Physics` only.
void HoldBack(DynamicsWorld& world, const PhysicsNode& node, float seconds);

/// The first that stops a body by the end of a substep, if any does. It meets others only behind that.
const PhysicsNode* FindBarrier(DynamicsWorld& world, const PhysicsNode& node, float seconds);

}
