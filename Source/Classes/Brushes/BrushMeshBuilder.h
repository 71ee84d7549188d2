#pragma once

#include "Brushes/Brush.h"

namespace Corvane
{

/// Gives each visible face of a brush a patch in the brush's meshes, without texture coordinates.
///
///     BrushMeshBuilder(brush).Build();    // the hull's planes, orientation and edges are up to date
///
/// A face with four corners becomes a grid of quads, any other a fan of triangles. With an edge size, the grid or fan
/// covers an inset polygon, and a band joins it to the sides. The order of a patch's vertices is part of the map
/// format: stored values are carried over by position.
class BrushMeshBuilder
{
public:
    explicit BrushMeshBuilder(Brush& brush);

    void Build();

    static double CountVertices(const Face& face); ///< of its patch, if it is to have one

private:
    /// A corner of the face at hand, with the side that leads to the next one.
    struct Corner
    {
        Vec3 position;
        Vec3 inset;       // on the band's inner border; without a band the same
        Vec3 direction;   // of the corner's normal, the same for all bevelled faces that meet there
        Vec3 bevelnormal; // of the neighbour beyond the side when both are bevelled, else zero
        float weight;     // of displacement, at the corner
        float sideweight; // and along the side
    };

    void SurveyEdges();
    void CountVertexUses();
    int FindEdge(int a, int b) const;

    void BuildPatch(Face& target);
    std::vector<Vec4> GetPaintedValues() const;
    std::shared_ptr<Mesh> ChooseMesh(int type);
    void SurveyCorners();
    void InsetCorners();
    const Corner& GetCorner(int position) const { return corners[position % corners.size()]; }

    void AddFan();
    void AddDividedFan();
    void AddInsetFan();
    void AddFanBand();
    void AddGrid();
    void AddBandedGrid();
    void AddBandVertex(int row, int column, int rows, int columns);
    float GetBandStep(int step, int steps, const Vec3& from, const Vec3& to) const;
    float GetGridWeight(int row, int column, int rows, int columns) const;

    int AddVertex(const Vec3& position, const Vec3& normal, float weight);
    int AddCenter();
    void AddPrimitive(std::initializer_list<int> vertices);

    Brush& brush;
    const Core::ConvexHull& hull;
    std::vector<std::pair<uint64_t, int>> edges; // their keys in order, with their numbers
    std::vector<Vec3> beveldirections;           // for each vertex, of any length
    std::vector<int> vertexuses;                 // by how many visible faces

    // The face at hand.
    Face* face = nullptr;
    Mesh* mesh = nullptr;
    Vec3 normal;
    std::vector<Corner> corners;
};

}
