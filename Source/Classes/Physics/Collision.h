#pragma once

#include "Core/Object.h"
#include "Math/Vectors/Vec3.h"

#include <array>

namespace Corvane
{

class Entity;

enum PhysicsMode : int32_t
{
    PHYSICS_DISABLED = 0,
    PHYSICS_RIGIDBODY = 1,
    PHYSICS_PLAYER = 2,
    PHYSICS_SOFTBODY = 3,
    PHYSICS_KINEMATICBODY = 4,
    PHYSICS_STATICBODY = 6, // chosen for a collider that can only be static; scripts have no name for it
};

/// The kinds of bodies that a new world knows. Any other number is a kind too.
enum CollisionType : int32_t
{
    COLLISION_NONE = 0,
    COLLISION_PROP = 1,
    COLLISION_SCENE = 2,
    COLLISION_PLAYER = 3,
    COLLISION_TRIGGER = 4,
    COLLISION_DEBRIS = 5,
    COLLISION_PROJECTILE = 6,
};

/// How two kinds of bodies respond to each other. With 0 they do not.
enum CollisionResponse : int32_t
{
    COLLISION_COLLIDE = 1,
    COLLISION_DETECT = 2, // they pass through each other, and that is reported
};

enum ColliderShape : int32_t
{
    COLLIDER_NONE = 0,
    COLLIDER_BOX = 1,
    COLLIDER_CYLINDER = 2,
    COLLIDER_CONE = 3,
    COLLIDER_SPHERE = 4,
    COLLIDER_CAPSULE = 5,
    COLLIDER_CHAMFERCYLINDER = 6,
    COLLIDER_CONVEXHULL = 7,
    COLLIDER_MESH = 8,
    COLLIDER_COMPOUND = 9,
    COLLIDER_HEIGHTFIELD = 10,
};

/// One point at which two shapes touch.
struct Collision
{
    void ListHoldings(Holdings& holdings) const;
    static void BindClass(lua_State* L);

    std::array<std::shared_ptr<Entity>, 2> entity; // the one that was tested, the one that it touches
    Vec3 position;
    Vec3 normal; // toward the first
    float penetration = 0;
    int attributeA = -1, attributeB = -1; // of a triangle mesh: the polygon that is touched
    float timeOfImpact = 0;               // of a swept test: the share of the motion that comes before the contact
};

}
