#pragma once

#include "Core/Object.h"
#include "Math/Geometry/Aabb.h"

#include <vector>

namespace Corvane
{

class Model;
class NavMesh;
class Stream;

namespace Navigation
{

class TileBuild;
struct Detour;

/// Lines or triangles of a tile's debug display, in the navigation mesh's space.
struct DebugShape
{
    int primitive = 0; // corners of each
    std::vector<Vec3> vertices;
    std::vector<uint32_t> indices;
};

/// One cell of a navigation mesh's grid: its polygons, the build that will replace them, and their display.
///
///     if (const auto& tile = navmesh->GetTile(x, y); tile->HasData()) tile->Save(stream);
///     ...
///     other->GetTile(x, y)->Load(stream);
///
/// A tile whose mesh is gone does nothing.
class NavTile : public Object
{
public:
    NavTile(std::weak_ptr<NavMesh> navmesh, int x, int y, const Aabb& bounds);
    ~NavTile() override;

    void ListHoldings(Holdings& holdings) const override;

    std::shared_ptr<NavTile> Copy() const; ///< for the same place, without data
    void Invalidate();                     ///< the coming updates rebuild it

    bool HasData() const { return !data.empty(); } ///< it has polygons; a rebuild under way changes nothing here
    void Save(const std::shared_ptr<Stream>& stream) const;

    /// Reads at the stream's position. Damaged data give an error line and false, and leave the tile empty.
    bool Load(const std::shared_ptr<Stream>& stream);

    const std::shared_ptr<Model>& GetDebugModel() const { return debugmodel; } ///< empty until it is first shown

    const int x, y;    // column and row
    const Aabb bounds; // in the mesh's space

private:
    friend class Corvane::NavMesh;

    /// Replaces the polygons; no data remove them. False when the tile has none afterwards.
    bool AddTile(std::vector<uint8_t> data, std::vector<DebugShape> shapes);
    bool GiveData(Detour& detour); ///< false when that can't number all tiles and polygons
    void FinishBuild();
    void UpdateDebugModel(NavMesh& mesh);
    void BuildDebugModel(NavMesh& mesh);

    const std::weak_ptr<NavMesh> navmesh;
    std::vector<uint8_t> data; // as Detour got them
    uint32_t reference = 0;    // of Detour's tile
    bool pending = false;      // it is among the mesh's dirty tiles
    bool loaded = false;       // the map that is being read had it up to date
    bool shapesloaded = false; // a map held them, so the next one does too
    std::unique_ptr<TileBuild> build;
    std::vector<DebugShape> shapes;
    std::shared_ptr<Model> debugmodel;
};

}

}
