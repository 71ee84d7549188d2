#include "Entities/Cameras/Tile.h"

#include "Entities/Cameras/Camera.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Mesh.h"

#include <numbers>

namespace Corvane
{

/// Pixels count downward, the mesh's y upward.
static void AddQuad(Mesh& mesh, float x, float y, float width, float height)
{
    const uint32_t first = mesh.CountVertices();
    for (const Vec2& uv : { Vec2(0, 0), Vec2(1, 0), Vec2(1, 1), Vec2(0, 1) })
        mesh.AddVertex(Vec3(x + uv.x * width, -(y + uv.y * height), 0), Vec3(0, 0, -1), uv);
    mesh.AddPrimitive(first, first + 2, first + 1);
    mesh.AddPrimitive(first + 2, first + 3, first);
}

static void AddOutline(Mesh& mesh, float width, float height)
{
    const float w = std::trunc(width), h = std::trunc(height);
    AddQuad(mesh, 0, 0, w, 1);
    AddQuad(mesh, std::trunc(width - 1), 0, 1, h);
    AddQuad(mesh, 0, std::trunc(height - 1), w, 1);
    AddQuad(mesh, 0, 0, 1, h);
}

static void AddPatches(Mesh& mesh, float width, float height, float corner)
{
    const float columns[] = { 0, corner, width - corner, width }, rows[] = { 0, corner, height - corner, height };
    const float parts[] = { 0, 0.5f, 0.5f, 1 }; // of the picture
    for (int row = 0; row < 4; row++)
        for (int column = 0; column < 4; column++)
            mesh.AddVertex(Vec3(columns[column], -rows[row], 0), Vec3(0, 0, -1), Vec2(parts[column], parts[row]));
    for (const uint32_t first : { 0, 1, 2, 4, 5, 6, 8, 9, 10 })
    {
        mesh.AddPrimitive(first, first + 5, first + 1);
        mesh.AddPrimitive(first + 5, first + 4, first);
    }
}

static Vec2 GetTextSize(const std::vector<Vertex>& glyphs, const TextStyle& style)
{
    float width = 0;
    for (const Vertex& vertex : glyphs) width = std::max(width, vertex.position.x);
    return Vec2(width, static_cast<float>(style.size));
}

static std::shared_ptr<Material> CreateTextMaterial(const std::shared_ptr<Texture>& atlas)
{
    const auto material = CreateMaterial();
    material->SetTexture(atlas);
    material->SetTransparent(true);
    return material;
}

std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const Vec2& size, bool outline, float corner)
{
    const auto tile = std::make_shared<Tile>();
    tile->size = size;
    tile->outline = outline;
    tile->corner = corner;
    tile->mesh = CreateMesh(MESH_TRIANGLES);
    if (corner > 0)
        AddPatches(*tile->mesh, size.x, size.y, corner);
    else if (outline)
        AddOutline(*tile->mesh, size.x, size.y);
    else
        AddQuad(*tile->mesh, 0, 0, size.x, size.y);
    tile->mesh->UpdateTangents();
    tile->UpdateMatrix();
    if (camera) camera->AddTile(tile);
    return tile;
}

std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, float width, float height, bool outline)
{
    return CreateTile(camera, Vec2(width, height), outline, 0);
}

std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const Vec2& size, bool outline)
{
    return CreateTile(camera, size, outline, 0);
}

std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const std::shared_ptr<Font>& font,
                                 const WString& text, int size, int alignment, float linespacing)
{
    if (!font || !font->GetAtlas(size)) return nullptr;
    const auto tile = std::make_shared<Tile>();
    tile->text = text;
    tile->style = { font, size, alignment, linespacing };

    std::vector<Vertex> glyphs = LayOutText(text, tile->style, TextMetrics::Tile);
    tile->size = GetTextSize(glyphs, tile->style);
    tile->material = CreateTextMaterial(font->GetTexture(size));
    tile->mesh = CreateTextMesh(std::move(glyphs));
    tile->mesh->SetMaterial(tile->material);
    tile->UpdateMatrix();
    if (camera) camera->AddTile(tile);
    return tile;
}

std::shared_ptr<Tile> Tile::Instantiate(const std::shared_ptr<Camera>& camera) const
{
    const auto tile = std::make_shared<Tile>(*this);
    tile->drawindex = 0;
    if (camera) camera->AddTile(tile);
    return tile;
}

std::shared_ptr<Tile> Tile::Copy(const std::shared_ptr<Camera>& camera) const
{
    const auto tile = Instantiate(camera);
    if (mesh) tile->mesh = mesh->Copy();
    return tile;
}

void Tile::SetText(const WString& text)
{
    if (!style.font || text == this->text || !style.font->GetAtlas(style.size)) return;
    this->text = text;
    std::vector<Vertex> glyphs = LayOutText(text, style, TextMetrics::Tile);
    size = GetTextSize(glyphs, style);

    const auto atlas = style.font->GetTexture(style.size);
    auto lettering = mesh->GetMaterial();
    if (const auto old = lettering->GetTexture(); old != atlas) // it has grown, or the font was loaded again
    {
        lettering = CreateTextMaterial(atlas);
        if (material && material->GetTexture() == old) material = lettering;
    }
    if (mesh.use_count() > 1 || !OverwriteText(*mesh, glyphs, atlas)) mesh = CreateTextMesh(std::move(glyphs));
    mesh->SetMaterial(lettering);
}

void Tile::SetPosition(const Vec3& position)
{
    this->position = position;
    UpdateMatrix();
}

void Tile::SetRotation(float degrees)
{
    if (!Differs(rotation, degrees)) return;
    rotation = degrees;
    UpdateMatrix();
}

void Tile::SetScale(const Vec2& scale)
{
    this->scale = scale;
    UpdateMatrix();
}

void Tile::SetHandle(const Vec2& handle)
{
    this->handle = handle;
    UpdateMatrix();
}

void Tile::SetClipRegion(const Vec4& region)
{
    const bool none = std::isnan(region.x) || std::isnan(region.y) || std::isnan(region.z) || std::isnan(region.w);
    clipregion = none ? Vec4(NAN, NAN, NAN, NAN) : region;
}

void Tile::UpdateMatrix()
{
    const float angle = rotation * (std::numbers::pi_v<float> / 180), c = std::cos(angle), s = std::sin(angle);
    matrix.i = Vec4(c, s, 0, 0) * scale.x;
    matrix.j = Vec4(s, -c, 0, 0) * scale.y;
    matrix.t.x = matrix.i.x * handle.x - matrix.j.x * handle.y + position.x;
    matrix.t.y = matrix.i.y * handle.x - matrix.j.y * handle.y + position.y;
}

Render::RenderRect Tile::GetRect() const
{
    Render::RenderRect rect = { matrix, mesh->rendermesh, material ? material->render : nullptr, clipregion };
    rect.matrix.i.w = color.x;
    rect.matrix.j.w = color.y;
    rect.matrix.k.w = color.z;
    rect.matrix.t.w = color.w;
    return rect;
}

}
