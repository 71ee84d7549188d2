// How a texture is projected onto a face.

#include "Brushes/Brush.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Mesh.h"
#include "Models/RequireIndex.h"

#include <numbers>

namespace Corvane
{

namespace
{

// In each entry of the table below, the cross product of U and V points the way the face looks, so
// a texture is not mirrored between opposite sides. Only U changes its sign between the two
// entries of an axis.
struct Projection
{
    float sign;
    Face::MappingPlanes planes;
};

/// For each axis: of a face that looks along it, and of one that looks the other way.
constexpr Projection PROJECTIONS[3][2] = {
    { { 1, { Plane(0, 0, 1, 0), Plane(0, -1, 0, 0) } }, { -1, { Plane(0, 0, -1, 0), Plane(0, -1, 0, 0) } } },
    { { -1, { Plane(1, 0, 0, 0), Plane(0, 0, -1, 0) } }, { 1, { Plane(-1, 0, 0, 0), Plane(0, 0, -1, 0) } } },
    { { -1, { Plane(-1, 0, 0, 0), Plane(0, -1, 0, 0) } }, { 1, { Plane(1, 0, 0, 0), Plane(0, -1, 0, 0) } } },
};

constexpr float DEFAULT_TEXTURE_SIZE = 1024;

Plane MakePlane(const Vec3& normal, float d)
{
    return { normal.x, normal.y, normal.z, d };
}

/// The normal keeps its length, which is the texture's density.
Plane CarryMapping(const Plane& plane, const Mat4& from, const Mat4& to)
{
    // The plane is carried with a unit normal and scaled back afterwards. Length 2 with distance 6
    // travels as length 1 with distance 3. A zero normal is returned as it is, since it cannot be
    // divided by.
    const float length = plane.GetNormal().Length();
    if (!(length > 0)) return plane;
    const Plane carried = TransformPlane(MakePlane(plane.GetNormal() / length, plane.d / length), from, to);
    return MakePlane(carried.GetNormal() * length, carried.d * length);
}

}

void Face::SetTextureMappingPlane(const Plane& value, int which)
{
    RequireIndex(which, 2);
    // The effective plane is set as well, so the getter returns the new value even before the next
    // update.
    mappingplane[which] = texturemappingplane[which] = value;
    // Before the base planes are chosen, the flag protects this one from ChooseBasePlanes.
    // Afterwards no choice is made until a reset, so no flag is needed.
    if (!mappingset) givenplanes[which] = true;
}

Plane Face::GetTextureMappingPlane(int which) const
{
    RequireIndex(which, 2);
    return texturemappingplane[which];
}

void Face::ResetTextureMapping()
{
    mappingset = false;
    givenplanes = {};
}

void Face::ChooseBasePlanes(const Vec3& normal)
{
    const float x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);
    // The largest component wins, and a tie goes to the later axis: (0.7, 0.7, 0.1) gives 1, and a
    // zero normal gives 2.
    mappingaxis = x > y ? (x > z ? 0 : 2) : (y > z ? 1 : 2);
    const Projection& projection = PROJECTIONS[mappingaxis][normal[mappingaxis] < 0];
    mappingsign = projection.sign;
    // Reading a flag also clears it, so a given plane is spared for this one choice.
    for (const int which : { 0, 1 })
        if (!std::exchange(givenplanes[which], false)) mappingplane[which] = projection.planes[which];
    mappingset = true;
}

Face::MappingPlanes Face::GetRotatedPlanes() const
{
    if (mappingrotation == 0) return mappingplane;
    const float angle = mappingrotation * std::numbers::pi_v<float> / 180, sine = std::sin(angle),
                cosine = std::cos(angle);
    const Vec3 u = mappingplane[0].GetNormal(), v = mappingplane[1].GetNormal();
    // At 90 degrees U takes the direction of V, and V the opposite of the old U.
    return { MakePlane(u * cosine + v * sine, mappingplane[0].d), MakePlane(v * cosine - u * sine, mappingplane[1].d) };
}

void Face::UpdateTextureMapping(const Mat4& matrix)
{
    if (!mappingset) ChooseBasePlanes(TransformNormal(plane.GetNormal(), matrix, Mat4()));

    texturesize = Vec2(DEFAULT_TEXTURE_SIZE, DEFAULT_TEXTURE_SIZE);
    if (const auto material = GetMaterial())
    {
        const iVec3 size = material->GetTextureSize();
        // At least 1, because the scale is divided by it below.
        texturesize = Vec2(std::max(size.x, 1), std::max(size.y, 1));
        material->brushes.Insert(GetBrush());
    }

    rotatedmappingplane = GetRotatedPlanes();
    for (const int which : { 0, 1 })
    {
        const Plane &base = mappingplane[which], &rotated = rotatedmappingplane[which];
        localmappingplane[which] = Plane(base.GetNormal() * -base.d, base.GetNormal().Normalize());

        // Texels for each unit divided by texels in the texture gives repeats for each unit. A
        // scale of 400 on 1024 texels gives about 0.39, so one repeat covers 2.56 units.
        const float factor = mappingscale[which] / texturesize[which];
        scaledmappingplane[which] = MakePlane(rotated.GetNormal() * factor, rotated.d * factor);
        texturemappingplane[which] = scaledmappingplane[which];
        // Added after scaling, so the offset counts in repeats of the texture: 0.5 moves it by
        // half, whatever the scale.
        texturemappingplane[which].d += mappingoffset[which];
    }
}

/// The rotation turns the planes' normals but leaves their distances, so the distances are those of the turned planes.
void Face::TransformMappingPlanes(const Mat4& from, const Mat4& to)
{
    // Taken before the loop, which overwrites the base planes that the rotation starts from. The
    // normals are carried unturned, because the next update turns them again.
    const MappingPlanes rotated = GetRotatedPlanes();
    for (const int which : { 0, 1 })
    {
        mappingplane[which] = CarryMapping(mappingplane[which], from, to);
        if (mappingrotation != 0) mappingplane[which].d = CarryMapping(rotated[which], from, to).d;
    }
}

void Face::CopyMappingFromMesh()
{
    if (!polygonmesh || polygonmesh->vertices.empty()) return;
    // The first vertex alone decides for the whole face. The distances are kept, and without a
    // mesh of its own the face keeps its mapping.
    const Vertex& vertex = polygonmesh->vertices.front();
    mappingplane = { MakePlane(vertex.tangent, mappingplane[0].d), MakePlane(vertex.bitangent, mappingplane[1].d) };
}

}
