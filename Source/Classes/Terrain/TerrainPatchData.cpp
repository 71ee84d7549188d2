/*
 * Builds the five flat patch meshes in code and hands them out either as streams under file-like
 * names or as a filled Mesh. Patch does the work in its constructor: a coarser interior first,
 * then a ring on each side that ties it to the full-detail border. Both go through AddCorners,
 * which numbers the points as they first appear.
 */
#include "Terrain/TerrainPatchData.h"

#include "Files/Stream.h"
#include "Models/Mesh.h"
#include "Terrain/TerrainGrid.h"

namespace Corvane::TerrainPatchData
{

namespace
{

constexpr int SIDE = TerrainGrid::TILE_SIZE;
// Level 1 has 32 x 32 interior and 256 border points, 1280 in all, padded to 1284; level 4 has 16
// + 256 = 272 and needs no padding.
constexpr size_t VERTEX_COUNTS[] = { 4225, 1284, 1470, 516, 272 }; // the arrays are padded to these

struct Point
{
    int x, z;
};

class Patch
{
public:
    explicit Patch(int level) : spacing(1 << level), inset(spacing / 2)
    {
        AddInterior();
        // At level 0 the inset is 0 and the interior already reaches the border, so there is no
        // ring.
        for (int side = 0; level > 0 && side < 4; ++side) AddRingSide(side);
        // The padding repeats the last vertex, and no index refers to it.
        vertices.resize(VERTEX_COUNTS[level], vertices.back());
    }

    std::vector<std::array<uint8_t, 2>> vertices;
    std::vector<uint16_t> indices;

private:
    void AddInterior()
    {
        for (int z = inset; z < SIDE - inset; z += spacing)
        {
            for (int x = inset; x < SIDE - inset; x += spacing)
            {
                const Point first{ x, z }, last{ x + spacing, z + spacing };
                // Both triangles share the diagonal on which x and z have advanced equally, the
                // one where CellWalk::TestCell divides a cell.
                AddCorners({ first, { x, last.z }, last, last, { last.x, z }, first });
            }
        }
    }

    /// Joins the points of the border to the nearest ones of the interior. It is made for z = 0 and turned into place.
    void AddRingSide(int side)
    {
        const auto turn = [side](Point point)
        {
            // A quarter turn about the middle of the tile: (0, 0) goes to (64, 0), then (64, 64),
            // then (0, 64).
            for (int n = 0; n < side; ++n) point = { SIDE - point.z, point.x };
            return point;
        };
        for (int outer = 0, inner = inset; outer < SIDE;)
        {
            const Point border = turn({ outer, 0 }), interior = turn({ inner, inset });
            // The interior side advances once the border is halfway to its next point. At level 1
            // `inner` starts at 1, so the border goes 0, 1, 2 and then `inner` moves to 3.
            // `border` and `interior` are taken before that step, which changes the counters.
            const bool innersturn = outer == inner + inset;
            const Point next = turn(innersturn ? Point{ inner += spacing, inset } : Point{ ++outer, 0 });
            AddCorners({ border, interior, next });
        }
    }

    void AddCorners(std::initializer_list<Point> corners)
    {
        for (const auto [x, z] : corners)
        {
            // Looks up the point by its place, so that triangles share vertices; -1 marks one
            // without a number yet.
            int& number = numbers[z * (SIDE + 1) + x];
            if (number < 0)
            {
                number = static_cast<int>(vertices.size());
                vertices.push_back({ uint8_t(x), uint8_t(z) });
            }
            indices.push_back(static_cast<uint16_t>(number));
        }
    }

    const int spacing, inset;
    std::vector<int> numbers = std::vector<int>((SIDE + 1) * (SIDE + 1), -1);
};

template<class T>
std::shared_ptr<Stream> MakeStream(const std::vector<T>& array)
{
    const auto stream = CreateBufferStream();
    stream->Write(array.data(), array.size() * sizeof(T));
    // Back to the start, for the reader to begin with the first element.
    stream->Seek(0);
    return stream;
}

}

std::shared_ptr<Stream> Open(const String& path)
{
    for (int level = 0; level < std::ssize(VERTEX_COUNTS); ++level)
    {
        const std::string name = "Source/patch" + std::to_string(level + 1);
        const std::string& wanted = path;
        if (wanted == name + ".vertexarray") return MakeStream(Patch(level).vertices);
        if (wanted == name + ".indicearray") return MakeStream(Patch(level).indices);
    }
    return nullptr;
}

// The level must be from 0 to 4, as it selects the vertex count unchecked.
void FillPatchMesh(Mesh& mesh, int level)
{
    const Patch patch(level);
    mesh.indices.Edit().assign(patch.indices.begin(), patch.indices.end());
    std::vector<Vertex>& vertices = mesh.vertices.Edit();
    vertices.assign(patch.vertices.size(), {});
    for (size_t i = 0; i < patch.vertices.size(); ++i)
    {
        Vertex& vertex = vertices[i];
        vertex.position = Vec3(patch.vertices[i][0], 0, patch.vertices[i][1]);
        vertex.normal = Vec3(0, 1, 0);
        vertex.tangent = Vec3(1, 0, 0);
        vertex.bitangent = Vec3(0, 0, -1);
    }
    mesh.UpdateBounds();
    mesh.MarkModified();
}

}
