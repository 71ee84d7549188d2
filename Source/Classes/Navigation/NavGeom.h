#pragma once

#include "Math/Mat4.h"

#include <memory>
#include <vector>

namespace Corvane
{

class Entity;
class Mesh;
class NavMesh;

namespace Navigation
{

class NavTile;

/// One piece of a tile's input. The mesh is never changed, so a worker may read it; only the main thread may drop it.
struct NavGeom
{
    std::shared_ptr<const Mesh> mesh; // of triangles
    Mat4 matrix;                      // into the navigation mesh's space
    bool solid = false;               // there is no room in it
};

/// By its own flag. What lets everybody through is none, unless it was told to be one. Whatever walks with an agent or
/// was told to be none takes out all below it.
bool IsObstacle(const Entity& entity);
bool HasGeometry(const Entity& entity); ///< it has a collider or is a terrain

/// The colliders and terrains near a tile. Their entities remember the tile, and have it rebuilt when they change.
std::vector<NavGeom> GatherObstacles(const NavMesh& navmesh, const std::shared_ptr<NavTile>& tile);

/// Adds the instances of mesh layers that are obstacles.
void GatherMeshLayers(const NavMesh& navmesh, const NavTile& tile, std::vector<NavGeom>& geometry);

}

}
