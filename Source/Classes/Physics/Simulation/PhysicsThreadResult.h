#pragma once

#include "Core/Object.h"
#include "Math/Mat4.h"
#include "Rendering/Statistics.h"

#include <vector>

namespace Corvane
{
class Entity;
class Joint;
}

namespace Corvane::Physics
{

struct BodyMotion
{
    Mat4 matrix; // neither scales nor mirrors
    Vec3 velocity;
    Vec3 omega; // radians a second
};

struct PhysicsBodyDescription : BodyMotion
{
    std::weak_ptr<Entity> entity;
    BodyMotion before; // as the main thread knew it when it submitted the step
    bool airborne = false, crouched = false;
};

struct PhysicsJointDescription
{
    std::weak_ptr<Joint> joint;
    float offset = 0;
};

struct PhysicsCollisionRecord
{
    std::weak_ptr<Entity> entity0, entity1;
    Vec3 position;
    Vec3 normal;        // toward the first
    float speed = 0;    // of the two against each other, along the normal
    int attribute = -1; // of a triangle mesh: the polygon that is touched. 0 for a pair that only detects
};

/// What one step did. It keeps no entity and no joint alive.
class PhysicsThreadResult : public Object
{
public:
    std::vector<PhysicsBodyDescription> bodies;  // those that moved, each once
    std::vector<PhysicsJointDescription> joints; // those whose bodies have ever moved
    std::vector<PhysicsCollisionRecord> collisions;
    PhysicsStats stats;
    uint64_t stamp = 0;
};

}
