#pragma once

#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

/// Sweeps of a sphere against triangles, boxes and spheres, and the tree of boxes that `MeshCollider` keeps. Any number
/// of threads may call them at a time.
namespace Corvane
{

/// The points origin + t * direction for t from 0 to 1.
struct Segment
{
    Vec3 origin, direction;

    Vec3 At(float t) const { return origin + direction * t; }
};

/// Two corners and no more. A new one holds nothing.
struct MeshColliderBox
{
    Vec3 min{ std::numeric_limits<float>::infinity() }, max = -min;

    void Merge(const Vec3& point) { Merge({ point, point }); }
    void Merge(const MeshColliderBox& box);
    bool Overlaps(const MeshColliderBox& box) const; ///< touching counts
    Vec3 GetCorner(int index) const;                 ///< bits 0, 1 and 2 choose the maximum of x, y and z
    MeshColliderBox Transform(const Mat4& matrix) const;
};

/// A box's sides, each by four corners that face outward.
inline constexpr int BOX_FACES[6][4] = { { 2, 3, 1, 0 }, { 3, 7, 5, 1 }, { 7, 6, 4, 5 },
                                         { 6, 2, 0, 4 }, { 6, 7, 3, 2 }, { 0, 1, 5, 4 } };

/// The best contact so far. A test changes it only for one that is no farther.
struct MeshColliderHit
{
    float t = 1;
    Vec3 normal;
    int triangle = -1;
};

struct MeshColliderNode
{
    MeshColliderBox box;
    uint32_t first = 0; // of a leaf: its place in `entries`; else the right child. The left child is the next node
    uint32_t count = 0; // of a leaf's triangles; 0 for every other node
};

struct MeshColliderData
{
    static constexpr int MAX_DEPTH = 64;

    std::vector<Vec3> positions;
    std::vector<std::array<uint32_t, 3>> triangles;
    std::vector<MeshColliderNode> nodes; // depth first
    std::vector<uint32_t> entries;       // the leaves' triangles

    std::array<Vec3, 3> GetCorners(uint32_t triangle) const;
    std::span<const uint32_t> GetEntries(const MeshColliderNode& leaf) const;
    void AddLeaf(std::span<const uint32_t> list);
};

// Each tells whether it changed the hit. A sphere that starts more than 0.001 inside a surface does not hit it.
bool SweepTriangle(MeshColliderHit& hit, const Segment& segment, float radius, const std::array<Vec3, 3>& corners);
bool SweepBox(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderBox& box);
bool SweepSphere(MeshColliderHit& hit, const Segment& segment, float radius, const Vec3& center, float otherradius);
bool SweepMesh(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderData& mesh, bool closest);

/// Like `SweepSphere`, but only from outside and only when strictly nearer.
bool IntersectSphere(MeshColliderHit& hit, const Segment& segment, float radius, const Vec3& center, float otherradius);

/// Against a mesh that is placed by a matrix. Segment, radius and hit are in the space around it.
bool SweepMesh(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderData& mesh,
               const Mat4& matrix, bool closest);

/// Whether an edge of q passes through p.
bool EdgeCrossesTriangle(const std::array<Vec3, 3>& p, const std::array<Vec3, 3>& q);

/// Whether triangles of the two cross; the matrix leads from a's space into b's. Those in one plane do not.
bool MeshesOverlap(const MeshColliderData& a, const MeshColliderData& b, const Mat4& matrix);

/// The Hamilton product Rz(-c) Rx(-a) Ry(b), of angles in radians.
Quat QuatFromAngles(float a, float b, float c);

}
