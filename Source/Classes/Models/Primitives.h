#pragma once

#include "Models/Model.h"

/// Models of simple shapes, centred on their origin. All but the plane come with a collider, by which they are picked.
///
///     auto floor = CreateBox(world, 10, 1, 10);
///     auto ball = CreateSphere(world, 0.25f, 32);
///
/// The world may be empty. Counts that make no such shape give an empty pointer.
namespace Corvane
{

std::shared_ptr<Model> CreatePlane(std::shared_ptr<World> world, float width = 1, float height = 1, int xsegs = 1,
                                   int ysegs = 1, int type = MESH_TRIANGLES);
std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float size = 1);
std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float width, float height, float depth, int xsegs = 1,
                                 int ysegs = 1, int zsegs = 1, int type = MESH_TRIANGLES);
std::shared_ptr<Model> CreateCubeSphere(std::shared_ptr<World> world, float radius = 0.5f, int segments = 8,
                                        int type = MESH_TRIANGLES);
std::shared_ptr<Model> CreateSphere(std::shared_ptr<World> world, float radius = 0.5f, int segments = 16);

// The axis is y. Without cap segments the ends stay open.
std::shared_ptr<Model> CreateCylinder(std::shared_ptr<World> world, float radius = 0.5f, float height = 1,
                                      int sides = 16, int segments = 1, int capsegments = 1);
std::shared_ptr<Model> CreateCone(std::shared_ptr<World> world, float radius = 0.5f, float height = 1, int sides = 16,
                                  int segments = 1, int capsegments = 1);

}
