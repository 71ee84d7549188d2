/*
 * Lays out a small ground that navigation tests share and tells whether its south and north are
 * connected. The world and the mesh are created first and the mesh is placed before the first box,
 * since boxes go through its matrix. The mesh is left unbuilt: a test calls Build or loads tiles,
 * and Settle after later changes.
 */
#pragma once

#include "Core/Timer.h"
#include "Entities/Pivot.h"
#include "Files/System.h"
#include "Models/Primitives.h"
#include "Navigation/NavAgent.h"
#include "Navigation/NavMesh.h"
#include "Navigation/NavTile.h"
#include "Tests/Support/PrintLog.h"
#include "World/World.h"

#include <gtest/gtest.h>

namespace Corvane
{

inline float Length(const std::vector<Vec3>& path)
{
    float length = 0;
    // Starting at 1 gives 0 for an empty path or a single point.
    for (size_t i = 1; i < path.size(); i++) length += path[i].DistanceToPoint(path[i - 1]);
    return length;
}

/// A floor of 32 by 32 under a mesh of 4 by 4 tiles. Places are given in the mesh's space.
struct Yard
{
    static constexpr Vec3 SOUTH{ -6, 0, -8 }, NORTH{ -6, 0, 8 }, GAP{ 6, 1.5f, 0 };

    explicit Yard(const Vec3& position = {}, const Vec3& rotation = {})
    {
        navmesh->SetPosition(position);
        navmesh->SetRotation(rotation);
        // Its top is at -0.5 + 1 / 2 = 0.
        floor = AddBox({ 0, -0.5f, 0 }, { 32, 1, 32 });
    }

    Vec3 At(const Vec3& place) const { return navmesh->GetMatrix() * place; }

    void Put(Entity& entity, const Vec3& place, const Vec3& rotation = {}) const
    {
        entity.SetMatrix(navmesh->GetMatrix() * Mat4(place, rotation, Vec3(1)));
    }

    // The caller has to hold this box, while AddBox also keeps it in boxes.
    std::shared_ptr<Model> MakeBox(const Vec3& place, const Vec3& size, const Vec3& rotation = {}) const
    {
        auto box = CreateBox(world, size.x, size.y, size.z);
        Put(*box, place, rotation);
        return box;
    }

    std::shared_ptr<Model> AddBox(const Vec3& place, const Vec3& size, const Vec3& rotation = {})
    {
        return boxes.emplace_back(MakeBox(place, size, rotation));
    }

    /// Between south and north, open from x = 4 to 8.
    void AddWall()
    {
        // This part spans x from -16 to 4, the next from 8 to 16. A crate at GAP is 4 wide and
        // fills what is left.
        AddBox({ -6, 1.5f, 0 }, { 20, 3, 1 });
        AddBox({ 12, 1.5f, 0 }, { 8, 3, 1 });
    }

    std::shared_ptr<Model> MakeCrate(const Vec3& place = GAP) const { return MakeBox(place, { 4, 3, 1 }); }
    std::vector<Vec3> Path() const { return navmesh->PlotPath(At(SOUTH), At(NORTH)); }

    void Settle() const
    {
        // Updates once before asking, so that a change just made can start its rebuild, and again
        // after each wait.
        for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    }

    bool IsOpenOnceSettled() const
    {
        Settle();
        return !Path().empty();
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<NavMesh> navmesh = CreateNavMesh(world, 10, 4, 4);
    std::vector<std::shared_ptr<Model>> boxes;
    std::shared_ptr<Model> floor;
};

}
