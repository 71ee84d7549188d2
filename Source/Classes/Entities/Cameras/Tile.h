#pragma once

#include "Core/Object.h"
#include "Core/Weight.h"
#include "Entities/Sprites/TextLayout.h"
#include "Rendering/RenderRect.h"

#include <cmath>

namespace Corvane
{

class Camera;
class Material;

/// A rectangle, an outline or a text that is drawn over a camera's picture. A unit is a pixel and y points down.
///
///     auto bar = CreateTile(camera, 200, 16);
///     bar->SetPosition(10, 10);
///     bar->SetColor(1, 0, 0);
///
/// Tiles are drawn by their order, then by the z of their position, then as they were made. The camera holds them
/// weakly: keep a tile for as long as it shall be seen.
class Tile : public Object
{
public:
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    LuaObject Debug(lua_State*) const override { return {}; }

    std::shared_ptr<Tile> Instantiate(const std::shared_ptr<Camera>& camera) const; ///< shares the mesh
    std::shared_ptr<Tile> Copy(const std::shared_ptr<Camera>& camera) const;

    void SetPosition(const Vec3& position);
    void SetPosition(const Vec2& position) { SetPosition(position.x, position.y); }
    void SetPosition(float x, float y, float z = 0) { SetPosition(Vec3(x, y, z)); }
    Vec3 GetPosition() const { return position; }
    void SetRotation(float degrees); ///< clockwise, about the position
    float GetRotation() const { return rotation; }
    void SetScale(const Vec2& scale);
    void SetScale(float x, float y) { SetScale(Vec2(x, y)); }
    Vec2 GetScale() const { return scale; }
    void SetHandle(const Vec2& handle); ///< from the position to the corner
    void SetHandle(float x, float y) { SetHandle(Vec2(x, y)); }
    void MidHandle() { SetHandle(size * -0.5f); }
    Vec2 GetHandle() const { return handle; }
    Vec2 GetSize() const { return size; }
    const Mat4& GetMatrix() const { return matrix; } ///< from the mesh to pixels

    void SetColor(const Vec4& color) { this->color = color; }
    void SetColor(float r, float g, float b, float a = 1) { SetColor(Vec4(r, g, b, a)); }
    Vec4 GetColor() const { return color; }
    void SetMaterial(const std::shared_ptr<Material>& material) { this->material = material; }
    const std::shared_ptr<Material>& GetMaterial() const { return material; }
    const std::shared_ptr<Mesh>& GetMesh() const { return mesh; }
    bool IsOutline() const { return outline; }
    float GetCorner() const { return corner; }
    Render::RenderRect GetRect() const; ///< what the camera sends for a tile with a mesh

    void SetOrder(int order) { this->order = order; }
    int GetOrder() const { return order; }
    int GetDrawIndex() const { return drawindex; } ///< its place in the camera's last frame, from 1
    void SetHidden(bool hidden) { this->hidden = hidden; }
    bool GetHidden() const { return hidden; }

    /// x, y, width and height in the camera's pixels. Not-a-number anywhere takes the clipping away.
    void SetClipRegion(const Vec4& region);
    void SetClipRegion(float x, float y, float width, float height) { SetClipRegion(Vec4(x, y, width, height)); }
    Vec4 GetClipRegion() const { return clipregion; }

    void SetText(const WString& text); ///< only of a tile that was made with a font
    const WString& GetText() const { return text; }
    const TextStyle& GetTextStyle() const { return style; }

private:
    friend class Camera;
    friend std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>&, const Vec2&, bool, float);
    friend std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>&, const std::shared_ptr<Font>&,
                                            const WString&, int, int, float);

    void UpdateMatrix();

    Core::Weight drawing{ Core::Resource::CALLS, 10 };
    bool hidden = false;
    bool outline = false;
    int order = 0;
    int drawindex = 0;
    Vec3 position;
    Mat4 matrix;
    Vec4 color = Vec4(1, 1, 1, 1);
    Vec4 clipregion = Vec4(NAN, NAN, NAN, NAN);
    std::shared_ptr<Mesh> mesh;
    std::shared_ptr<Material> material;
    float rotation = 0;
    float corner = 0;
    Vec2 scale = Vec2(1, 1);
    Vec2 handle;
    Vec2 size;
    WString text;
    TextStyle style;
};

/// An outline is one pixel thick and lies inside the rectangle. A tile without a camera is not drawn.
std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, float width, float height,
                                 bool outline = false);
std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const Vec2& size, bool outline = false);

/// A picture on it keeps its own corners, at this many pixels, and its middle lines fill the rest.
std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const Vec2& size, bool outline, float corner);

/// Empty when there is no font or it cannot have the size.
std::shared_ptr<Tile> CreateTile(const std::shared_ptr<Camera>& camera, const std::shared_ptr<Font>& font,
                                 const WString& text, int size, int alignment = 0, float linespacing = 1.5f);

}
