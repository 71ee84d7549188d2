// Changes of a brush's shape and of its textures.

#include "Brushes/Brush.h"
#include "Math/Math.h"
#include "Models/Mesh.h"

namespace Corvane
{

// The shape

void Brush::MoveVertices(const Vec3& factor, const Vec3& offset)
{
    VerticesChanged();
    // Scales before it shifts, so the offset itself is not scaled: with factor 2 and offset 1, a
    // coordinate of 3 becomes 7.
    for (int i = 0; i < CountVertices(); i++) hull->SetVertex(i, hull->vertices[i] * factor + offset, true);
    UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
    UpdateOctree();
}

void Brush::TranslateVertices(float x, float y, float z)
{
    MoveVertices(Vec3(1), Vec3(x, y, z));
}

void Brush::ScaleVertices(float x, float y, float z)
{
    MoveVertices(Vec3(x, y, z), Vec3());
}

void Brush::ScaleHull(float x, float y, float z)
{
    VerticesChanged();
    hull->Scale(x, y, z);
}

void Brush::CenterPivot()
{
    UpdateBounds(BOUNDS_GLOBAL);
    const Vec3 center = bounds.center, offset = matrix.Inverse() * center;
    // Checked before anything changes: an offset that is not finite, as a matrix without an
    // inverse may give, would spoil all vertices.
    if (isstatic || !IsFinite(offset)) return;
    // The vertices go back by as much as the position goes forward, so no corner moves in the
    // world. Unturned and unscaled at x = 10 with the box centred on 12, the offset is 2: a vertex
    // at 3 becomes 1, the position 12, and both give 13.
    MoveVertices(Vec3(1), -offset);
    SetPosition(center, true);
    Build();
}

void Brush::ApplyTransform()
{
    if (isstatic) return;
    VerticesChanged();
    for (int i = 0; i < CountVertices(); i++) hull->SetVertex(i, matrix * hull->vertices[i], true);
    hull->UpdatePlanes();
    // A mirroring matrix, such as a scale of -1 along one axis, turns the winding of the faces
    // round.
    if (matrix.Determinant() < 0) hull->OrientFaces();
    UpdateBounds(BOUNDS_LOCAL);
    SetMatrix(Mat4(), true);
    mappedmatrix = Mat4();
}

// Materials and textures

void Brush::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    for (const auto& face : faces) face->SetMaterial(material);
    for (const auto& mesh : meshes) mesh->SetMaterial(material);
    if (!meshes.empty()) ProjectTextures(mappedmatrix); // whose scale depends on the texture's size
    QueueShadowUpdate();
    Entity::SetMaterial(std::move(material), recursive);
}

void Brush::FitTo(const Material& material)
{
    const auto shows = [&](const auto& face) { return face->GetMaterial().get() == &material; };
    if (!meshes.empty() && std::ranges::any_of(faces, shows)) ProjectTextures(mappedmatrix);
}

std::shared_ptr<Material> Brush::GetMaterial() const
{
    const auto differs = [this](const auto& face) { return face->GetMaterial() != faces[0]->GetMaterial(); };
    return faces.empty() || std::ranges::any_of(faces, differs) ? nullptr : faces[0]->GetMaterial();
}

std::shared_ptr<Mesh> Brush::GetMaterialMesh(const std::shared_ptr<Material>& material)
{
    for (const auto& mesh : materialmeshes)
        if (mesh->materials[0] == material) return mesh;
    materialmeshes.emplace_back(CreateMesh(MESH_TRIANGLES))->SetMaterial(material);
    return materialmeshes.back();
}

void Brush::SetFaceScaleValue(float value)
{
    if (!Differs(value, facescalevalue)) return;
    facescalevalue = value;
    for (const auto& face : faces) face->scalevalue = value;
    UpdateTextureCoordinates();
}

void Brush::ResetTextureMapping()
{
    for (const auto& face : faces) face->ResetTextureMapping();
}

void Brush::TransformMappingPlanes(const Mat4& from, const Mat4& to)
{
    for (const auto& face : faces) face->TransformMappingPlanes(from, to);
}

void Brush::AdjustTextureMapping(float x, float y, float z, int kind, bool aboutpivot, float px, float py, float pz)
{
    if (kind == MAPPING_MOVE)
    {
        // Moving by 2 along a scaled mapping normal of length 0.5 lowers that axis's offset by 1;
        // the planes themselves stay.
        for (const auto& face : faces)
            for (const int axis : { 0, 1 })
                face->mappingoffset[axis] -= face->scaledmappingplane[axis].GetNormal().Dot(Vec3(x, y, z));
        return;
    }

    Mat4 turn, space = matrix;
    if (kind == MAPPING_TURNX) turn.RotationX(x);
    if (kind == MAPPING_TURNY) turn.RotationY(-y);
    if (kind == MAPPING_TURNZ) turn.RotationZ(z);
    if (aboutpivot) space.MakeTranslation(px, py, pz);
    // Takes the planes into that space and brings them back through the turned one, so they end up
    // turned in the world.
    TransformMappingPlanes(Mat4(), space);
    TransformMappingPlanes(space * turn, Mat4());
}

bool PlanesMatch(const Plane& a, const Plane& b)
{
    // The normals may differ by about 8 degrees, whose cosine is 0.99; opposite ones do not match.
    // The distances are compared as stored, without dividing by the normal's length.
    return a.GetNormal().Normalize().Dot(b.GetNormal().Normalize()) >= 0.99f && std::abs(a.d - b.d) <= 0.01f;
}

}
