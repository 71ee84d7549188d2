#pragma once

class btCollisionDispatcher;

namespace Corvane::Physics
{

/// Replaces Bullet's way of meeting triangles. That gathers one point a step for each triangle and keeps four for the
/// whole surface, so bodies tremble on uneven ground and run into the seams of a flat floor. Here every step finds all
/// points anew, by clipping the side of the body that faces a triangle against it.
///
/// Boxes, hulls, and cylinders that stand still are met by their faces too: there Bullet's single points and unsteady
/// normals set round bodies rolling, and keep stacks of hulls awake.
///
/// What lies flush and does not yield is one surface, however many things it is made of. So each contact is found with
/// a look at what else is there: the ends of pieces behind their neighbours' tops count for nothing, and no seam has an
/// edge.
void UseSurfaceContacts(btCollisionDispatcher& dispatcher);

}
