#pragma once

#include "Core/Object.h"
#include "Math/Geometry/Aabb.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/iVec2.h"

#include <array>
#include <span>
#include <vector>

namespace Corvane
{

class Brush;
class Material;
class Mesh;
struct Mat4;
struct Vertex;

namespace Core
{
class ConvexHull;
}

/// One polygon of a convex hull, and so of a brush.
///
///     auto face = brush->AddFace(bricks);
///     for (int vertex : { 0, 1, 2, 3 }) face->AddIndice(vertex);
///     face->SetTextureMappingRotation(90);
///     brush->Build();
///
/// Its texture is projected: the coordinates of a point are its distances to two planes of the world, U and V. The
/// setters only store; the brush's next `Build` shows what they have changed.
class Face : public Object
{
public:
    static constexpr int MATERIAL_SLOTS = 4;
    using MappingPlanes = std::array<Plane, 2>; // U and V
    using Materials = std::array<std::shared_ptr<Material>, MATERIAL_SLOTS>;

    /// With the same corners and settings, and still linked to this face's hull; it is in no brush and in no mesh.
    std::shared_ptr<Face> Copy() const;
    std::shared_ptr<Brush> GetBrush() const { return brush.lock(); }

    // The polygon.
    int AddIndice(int vertex); ///< the new number of corners
    int CountIndices() const { return static_cast<int>(indices.size()); }
    int GetIndice(int position) const { return indices[position]; }
    int GetLocalIndex(int vertex) const; ///< its position among the corners, or -1
    int GetIndex();                      ///< among the hull's faces, or -1

    void UpdatePlane(); ///< from its corners; all zero when they span none
    bool HasPlane() const { return plane.x != 0 || plane.y != 0 || plane.z != 0; }
    void FixOrientation();
    void Flip();

    // How it looks.
    void SetMaterial(std::shared_ptr<Material> material, int slot = 0);
    std::shared_ptr<Material> GetMaterial(int slot = 0) const;
    void SetHidden(bool hide) { hidden = hide; }
    bool GetHidden() const { return hidden; }
    void SetSmoothGroups(uint32_t groups) { smoothgroups = groups; }
    uint32_t GetSmoothGroups() const { return smoothgroups; }
    void SetSubdivision(int x, int y); ///< each at least 1
    iVec2 GetSubdivision() const { return subdivision; }
    void SetEdgeSize(float size) { edgesize = size > 0 ? size : 0; } ///< the width of a band along its sides
    float GetEdgeSize() const { return edgesize; }
    void SetBevel(bool enable) { bevel = enable; } ///< bends the band's normals towards bevelled neighbours
    bool GetBevel() const { return bevel; }
    void SetMarked(bool mark);
    bool GetMarked() const { return marked; }

    // Texture mapping.
    void SetTextureMappingTranslation(float x, float y) { mappingoffset = Vec2(x, y); }
    Vec2 GetTextureMappingTranslation() const { return mappingoffset; }
    void SetTextureMappingScale(float x, float y) { mappingscale = Vec2(x, y); } ///< texels for each unit
    Vec2 GetTextureMappingScale() const { return mappingscale; }
    void SetTextureMappingRotation(float degrees) { mappingrotation = degrees; }
    float GetTextureMappingRotation() const { return mappingrotation; }
    void SetTextureMappingPlane(const Plane& plane, int index); ///< a base plane: 0 is U, 1 is V
    Plane GetTextureMappingPlane(int index) const;              ///< as the last update left it
    bool HasBasePlane(int index) const { return mappingset || givenplanes[index]; }

    /// Derives the effective planes from the base planes, which the first call chooses from the face's normal.
    void UpdateTextureMapping(const Mat4& matrix);
    void ResetTextureMapping(); ///< the next update chooses both base planes anew
    void CopyMappingFromMesh(); ///< the base planes' directions from the tangents of its own mesh

    /// Carries the base planes from one space into another, so that the texture keeps its place on what is carried.
    void TransformMappingPlanes(const Mat4& from, const Mat4& to);

    /// Its vertices in the brush's mesh, for as long as that mesh lives. Who changes them marks the mesh.
    std::span<Vertex> GetPatch() const;

    // Its own mesh, for editing tools. Changes reach the hull's merged mesh and material meshes too.
    void BuildMesh();
    Vec2 GetTexCoords(int vertex, int set = 0) const;
    void SetTexCoords(int vertex, float u, float v, int set = 0);
    void SetVertexNormal(int vertex, float x, float y, float z);
    void SetVertexPosition(int vertex, const Vec3& position); ///< the hull's vertex stays

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // What the hull's tests read stands first.
    Plane plane;              // points out of the hull; of its vertices, as the hull's last update found them
    std::vector<int> indices; // of the hull's vertices, in order around the polygon
    std::weak_ptr<Core::ConvexHull> hull;
    std::weak_ptr<Brush> brush;
    int index = -1;
    Aabb bounds; // of its vertices; a brush keeps it in `UpdateBounds`

    Materials materials; // written by SetMaterial alone
    uint32_t smoothgroups = 0;
    iVec2 subdivision{ 1, 1 };
    float edgesize = 0;
    float scalevalue = 2.56f; // only kept for the application
    bool bevel = false, hidden = false;

    // All planes are in world space. From `mappingaxis` on, all follows from the mapping above, the normal, the matrix
    // and the size of the texture, as the last `UpdateTextureMapping` found them.
    MappingPlanes mappingplane;      // the base planes
    bool mappingset = false;         // else the next update chooses those base planes that were not given
    MappingPlanes localmappingplane; // the base planes with unit normals; maps keep them
    Vec2 mappingoffset, mappingscale{ 400, 400 };
    float mappingrotation = 0;
    int mappingaxis = 0; // along which the base planes were chosen
    float mappingsign = 1;
    Vec2 texturesize;
    MappingPlanes rotatedmappingplane, scaledmappingplane;
    MappingPlanes texturemappingplane; // the effective ones: turned, scaled and moved

    // Its patch in the brush's meshes.
    std::weak_ptr<Mesh> mesh;
    int meshvertexstart = 0, meshvertexcount = 0;
    std::vector<int> edgevertices; // the outer ring of an edge band
    iVec2 builtsubdivision{ 0, 0 };
    bool builtedged = false;

    // Its own mesh, until its corners change, and where the hull's meshes repeat it.
    std::shared_ptr<Mesh> polygonmesh;
    int facemeshstart = -1;
    int materialmeshindex = -1, materialmeshstart = -1;

private:
    void ChooseBasePlanes(const Vec3& normal);
    MappingPlanes GetRotatedPlanes() const;
    void DropMesh();
    template<class Edit>
    void EditMeshVertex(int vertex, Edit edit);

    std::array<bool, 2> givenplanes = {}; // since `mappingset` was last cleared
    bool marked = false;
};

}
