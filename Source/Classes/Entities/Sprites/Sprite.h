#pragma once

#include "Core/Asset.h"
#include "Core/WeakSet.h"
#include "Entities/Entity.h"
#include "Entities/Sprites/TextLayout.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec4.h"
#include "Rendering/CameraModes.h"

namespace Corvane
{

/// A flat quad, outline or text in the world, which may turn towards the camera. It is not lit.
///
///     auto tree = LoadSprite(world, u"tree.png"); // one unit for each pixel
///     tree->SetHandle(-0.5f * tree->GetSize().x, 0);
///     tree->SetScale(0.01f);
///     tree->SetViewMode(SPRITEVIEW_YROTATION);
///
/// A quad reaches from its origin along +x and +y and faces -z. Instances share the mesh, and with it handle and
/// material, until one of them gets another text.
class Sprite : public Entity
{
public:
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void SetViewMode(SpriteViewMode mode);
    SpriteViewMode GetViewMode() const { return viewmode; }
    void SetHandle(float x, float y);        ///< shifts the mesh from where it was built, until the text changes
    void SetClipRegion(const iVec4& region); ///< x, y, width and height in pixels
    void SetText(const WString& text);       ///< only of a sprite that was made with a font
    const WString& GetText() const { return text; }
    iVec2 GetSize() const { return size; } ///< zero for a text
    const std::shared_ptr<Mesh>& GetMesh() const { return shape->mesh; }

    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    std::shared_ptr<Material> GetMaterial() const override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius = 0, bool closest = false,
              bool recursive = true, PickFilter filter = nullptr, std::shared_ptr<Object> extra = nullptr) override;
    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;

private:
    friend std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>&, float, float, bool);
    friend std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>&, const std::shared_ptr<Font>&,
                                                const WString&, int, int, float);

    /// What instances share.
    struct Shape : Object
    {
        void ListHoldings(Holdings& holdings) const override;

        std::shared_ptr<Mesh> mesh;
        std::vector<Vec3> positions; // of the vertices, without the handle
        Core::WeakSet<Sprite> sprites;

        static std::shared_ptr<Shape> Create(const std::shared_ptr<Mesh>& mesh);
        void RecordPositions();
    };

    Sprite();
    static std::shared_ptr<Sprite> Create(const std::shared_ptr<World>& world, const std::shared_ptr<Shape>& shape);
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world, const std::shared_ptr<Shape>& shape);
    void SetShape(const std::shared_ptr<Shape>& shape);
    void MeshChanged();
    float GetReach() const;
    bool PickMesh(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest);

    const uint64_t serial; // sprites that were made later have higher ones
    std::shared_ptr<Shape> shape;
    SpriteViewMode viewmode = SPRITEVIEW_DEFAULT;
    iVec2 size;
    WString text;
    TextStyle style;
};

std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, float width, float height,
                                     bool outline = false);

/// Empty when there is no font or it cannot have the size.
std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                     const WString& text, int size, int alignment = 0, float linespacing = 1.5f);

/// A quad of a picture's size that shows it. Empty when it does not load.
std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                   int flags = LOAD_DEFAULT);

}
