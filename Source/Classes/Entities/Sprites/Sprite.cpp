/*
 * Builds flat meshes for plain quads, outlines, pictures and text, and places them in a world as
 * entities that can be drawn and picked. A sprite reaches its mesh through a Shape, which also
 * keeps the vertex positions as first laid out and knows the sprites that use it. Instances share
 * one Shape, so a new handle or material shows on all of them, while a copy gets a Shape of its
 * own. The creating functions go through Sprite::Create, which sets the Shape before the bounds
 * are worked out from it. Changes to the geometry end in MeshChanged, which refreshes shadows,
 * bounds and octree.
 */
#include "Entities/Sprites/Sprite.h"

#include "Entities/Sprites/MaterialCache.h"
#include "Entities/Sprites/SpriteView.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Mesh.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderModel.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderModel;

/// Never destroyed, for the family would tell a renderer that is gone.
static std::shared_ptr<Material> GetUnlitMaterial(const std::shared_ptr<Texture>& texture, bool transparent)
{
    // Blending is fixed for a whole cache, hence two of them. Both are made in the first call.
    static auto& opaque = *new MaterialCache(u"Shaders/Unlit.fam", false);
    static auto& blended = *new MaterialCache(u"Shaders/Unlit.fam", true);
    return (transparent ? blended : opaque).Get(texture);
}

// The corners run from bottom left through bottom right and top right to top left, with the origin
// at the bottom left of a filled quad. The texture's v is 1 at the bottom and 0 at the top.
static std::shared_ptr<Mesh> CreateQuad(float width, float height, bool outline)
{
    const auto mesh = CreateMesh(outline ? MESH_LINES : MESH_TRIANGLES);
    // For 100 by 20, a filled quad spans 0 to 100 and 0 to 20, an outline 1 to 100 and 0 to 19.5.
    const float left = outline ? 1 : 0, top = outline ? height - 0.5f : height;
    const Vec3 normal(0, 0, -1);
    mesh->AddVertex(Vec3(left, 0, 0), normal, Vec2(0, 1));
    mesh->AddVertex(Vec3(width, 0, 0), normal, Vec2(1, 1));
    mesh->AddVertex(Vec3(width, top, 0), normal, Vec2(1, 0));
    mesh->AddVertex(Vec3(left, top, 0), normal, Vec2(0, 0));
    if (outline)
        for (uint32_t i = 0; i < 4; i++) mesh->AddPrimitive(i, (i + 1) % 4);
    else
    {
        // The two triangles share the diagonal from corner 0 to corner 2 and run the same way
        // round, so they face the same side.
        mesh->AddPrimitive(2, 1, 0);
        mesh->AddPrimitive(0, 3, 2);
    }
    mesh->UpdateTangents();
    mesh->UpdateBounds();
    return mesh;
}

std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, float width, float height, bool outline)
{
    const auto sprite = Sprite::Create(world, Sprite::Shape::Create(CreateQuad(width, height, outline)));
    // The size is cut to whole numbers while the mesh keeps the fraction: a width of 31.9 is
    // remembered as 31.
    sprite->size = iVec2(Round(std::trunc(width)), Round(std::trunc(height)));
    sprite->GetMesh()->SetMaterial(GetUnlitMaterial(nullptr, false));
    return sprite;
}

std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                     const WString& text, int size, int alignment, float linespacing)
{
    if (!font || !font->GetAtlas(size)) return nullptr;
    const TextStyle style = { font, size, alignment, linespacing };
    const auto mesh = CreateTextMesh(LayOutText(text, style, TextMetrics::Sprite));
    const auto sprite = Sprite::Create(world, Sprite::Shape::Create(mesh));
    // Text and style are kept so that SetText can lay out again. A sprite made without a font has
    // none in its style, and SetText leaves it alone.
    sprite->text = text;
    sprite->style = style;
    mesh->SetMaterial(GetUnlitMaterial(font->GetTexture(size), true));
    return sprite;
}

static std::shared_ptr<Sprite> CreatePicture(const std::shared_ptr<World>& world,
                                             const std::shared_ptr<Texture>& texture)
{
    // A texture that failed to load ends here, so both forms of LoadSprite return an empty
    // pointer. Otherwise a texel becomes one unit: 64 by 32 texels make a quad of 64 by 32.
    if (!texture) return nullptr;
    const iVec3 size = texture->GetMipmapSize(0);
    const auto sprite = CreateSprite(world, static_cast<float>(size.x), static_cast<float>(size.y));
    sprite->GetMesh()->SetMaterial(GetUnlitMaterial(texture, false));
    return sprite;
}

std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const WString& path, int flags)
{
    return CreatePicture(world, LoadTexture(path, flags));
}

std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                   int flags)
{
    return CreatePicture(world, LoadTexture(stream, flags));
}

// A later sprite has the higher number, which PickMesh uses to decide between hits at the same
// point.
static uint64_t lastserial = 0;

Sprite::Sprite() : serial(++lastserial)
{
    // SetShape casts this node back to RenderModel without a check, so it has to be one.
    rendernode = std::make_shared<RenderModel>();
}

// SetShape registers the sprite through its own shared pointer, so it cannot run in the
// constructor. MeshChanged reads the mesh and must follow it. Callers fill in size, text and style
// after Start has run.
std::shared_ptr<Sprite> Sprite::Create(const std::shared_ptr<World>& world, const std::shared_ptr<Shape>& shape)
{
    const std::shared_ptr<Sprite> sprite(new Sprite);
    sprite->AddToWorld(world);
    sprite->SetRenderable(1);
    sprite->SetShape(shape);
    sprite->MeshChanged();
    sprite->Start();
    return sprite;
}

// The mesh

std::shared_ptr<Sprite::Shape> Sprite::Shape::Create(const std::shared_ptr<Mesh>& mesh)
{
    const auto shape = std::make_shared<Shape>();
    shape->mesh = mesh;
    shape->RecordPositions();
    return shape;
}

// To be called whenever the vertices are laid out anew, or SetHandle would put the old positions
// back.
void Sprite::Shape::RecordPositions()
{
    positions.clear();
    for (const Vertex& vertex : mesh->vertices) positions.push_back(vertex.position);
}

void Sprite::SetShape(const std::shared_ptr<Shape>& shape)
{
    // A new sprite has no old shape to leave. Otherwise it is taken off both lists first, which
    // also makes setting the same shape again harmless.
    if (const auto old = std::exchange(this->shape, shape))
    {
        old->sprites.Erase(this);
        old->mesh->users.Erase(this);
    }
    shape->sprites.Insert(std::static_pointer_cast<Sprite>(Self()));
    shape->mesh->users.Insert(GetSelf());
    const auto mirror = std::static_pointer_cast<RenderModel>(rendernode);
    // The order matters: clearing after adding would drop the new mesh.
    Post(mirror, &RenderModel::ClearMeshes);
    Post(mirror, &RenderModel::AddMesh, shape->mesh->rendermesh, 0);
}

void Sprite::MeshChanged()
{
    QueueShadowUpdate();
    UpdateBounds();
    UpdateOctree();
}

void Sprite::SetHandle(float x, float y)
{
    Mesh& mesh = *shape->mesh;
    const int count = std::min(static_cast<int>(shape->positions.size()), mesh.CountVertices());
    // The offset is added to the recorded positions and not to the present ones, so calls do not
    // add up: a handle of (5, 0) set twice still shifts by 5.
    for (int i = 0; i < count; i++) mesh.SetVertexPosition(i, shape->positions[i] + Vec3(x, y, 0));
    mesh.UpdateBounds();
    // The mesh belongs to all sprites of the shape, so each has to refresh. The mesh's bounds are
    // updated before, because GetReach reads them.
    for (const auto& sprite : shape->sprites.Lock()) sprite->MeshChanged();
}

void Sprite::SetText(const WString& text)
{
    if (!style.font || text == this->text || !style.font->GetAtlas(style.size)) return;
    this->text = text;
    std::vector<Vertex> glyphs = LayOutText(text, style, TextMetrics::Sprite);
    const auto atlas = style.font->GetTexture(style.size);
    const auto material = GetUnlitMaterial(atlas, true);
    // The mesh is overwritten in place only while no other sprite holds the shape; instances would
    // change their text as well. Otherwise, or when overwriting is refused, this sprite moves to a
    // new shape and the others keep theirs.
    if (shape.use_count() == 1 && OverwriteText(*shape->mesh, glyphs, atlas))
        shape->RecordPositions();
    else
        SetShape(Shape::Create(CreateTextMesh(std::move(glyphs))));
    shape->mesh->SetMaterial(material);
    MeshChanged();
}

/// From the origin to the farthest point of the mesh.
float Sprite::GetReach() const
{
    // The distance to the centre plus the radius: a centre at (3, 4, 0) with radius 2 gives 7. A
    // sprite without a shape yet, or bounds that are not finite, count as 0.
    const float reach = shape ? shape->mesh->bounds.center.Length() + shape->mesh->bounds.radius : 0;
    return IsFinite(reach) ? reach : 0;
}

/// The boxes hold the mesh however the view mode turns it about the origin.
void Sprite::UpdateBounds(int flags)
{
    if (flags & BOUNDS_LOCAL)
    {
        localbounds = Aabb(Vec3(-GetReach()), Vec3(GetReach()));
        if (collider) localbounds.Merge(collider->bounds);
        QueueBounds(BOUNDS_LOCAL);
    }
    Entity::UpdateBounds(flags & BOUNDS_GLOBAL);
    // The reach is a distance from the origin, so a box of that size round the position holds
    // every turn. A reach of 7 with a scale of (2, 3, 1) becomes 21. A box that is not finite is
    // left out, and the one from Entity stands.
    if (flags & BOUNDS_GLOBAL && viewmode != SPRITEVIEW_DEFAULT) // the scale turns with it
    {
        const Vec3 stretch = matrix.GetScale(), reach(GetReach() * std::max(stretch.x, stretch.y));
        const Vec3 low = GetPosition(true) - reach, high = GetPosition(true) + reach;
        if (IsFinite(high - low)) bounds.Merge(Aabb(low, high));
    }
    // The recursive part waits until this sprite's own box is final.
    Entity::UpdateBounds(flags & BOUNDS_RECURSIVE);
}

// Appearance

void Sprite::SetViewMode(SpriteViewMode mode)
{
    // Setting the same mode again does nothing. A new one needs MeshChanged, since the global box
    // depends on the mode.
    if (std::exchange(viewmode, mode) == mode) return;
    Post(rendernode, &Render::RenderNode::SetViewMode, mode);
    MeshChanged();
}

void Sprite::SetClipRegion(const iVec4& region)
{
    Post(rendernode, &Render::RenderNode::SetClipRegion, true, region);
}

void Sprite::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    // The material sits on the mesh, so instances that share the shape change with it.
    shape->mesh->SetMaterial(material);
    Entity::SetMaterial(material, recursive);
}

std::shared_ptr<Material> Sprite::GetMaterial() const
{
    return shape->mesh->GetMaterial();
}

// Picking

bool Sprite::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, bool recursive,
                  PickFilter filter, std::shared_ptr<Object> extra)
{
    // A sprite that the filter refuses also keeps its collider and kids from being tested.
    if (filter && !filter(GetSelf(), extra)) return false;
    if (!PickMesh(p0, p1, pick, radius, closest))
        return PickColliderAndKids(p0, p1, pick, radius, closest, recursive, filter, extra);
    // The segment now ends at the mesh hit, so collider and kids can only replace it with
    // something on the way there. Their result is ignored, for the mesh was hit in any case.
    // Without closest the first hit is enough.
    if (closest) PickColliderAndKids(p0, Vec3(pick.position), pick, radius, closest, recursive, filter, extra);
    return true;
}

bool Sprite::PickMesh(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest)
{
    if (pickmode != PICK_MESH) return false;
    // A sprite with a collision type is picked only if that type collides with itself.
    if (const auto world = GetWorld(); world && collisiontype != COLLISION_NONE)
        if (world->GetCollisionResponse(collisiontype, collisiontype) != COLLISION_COLLIDE) return false;
    if (const auto material = GetMaterial(); material && !material->GetPickMode()) return false;

    // The mesh is tested as the view mode turns it, not as the plain matrix has it.
    const Mat4 place = SpriteView::Turn(matrix, viewmode);
    const float reach = std::max(radius, 0.0f);
    Mesh& mesh = *shape->mesh;
    PickInfo hit; // nothing stays of an earlier one
    // The box is a cheap test that spares the mesh most misses.
    if (!TransformAabb(mesh.bounds, place, Mat4(), true).IntersectsLine(p0, p1, reach)) return false;
    if (!mesh.Pick(p0, p1, hit, reach, closest, place)) return false;

    // Of sprites in one plane the later made is seen. Its hit has cut the segment short there.
    const auto other = std::dynamic_pointer_cast<Sprite>(pick.entity);
    // If the sprite with serial 5 was hit at p1 and serial 3 now hits the same point, 5 stays;
    // serial 8 would replace it.
    if (other && other->serial > serial && pick.position == p1 && hit.position == p1) return false;

    hit.success = true;
    hit.entity = GetSelf();
    hit.matrix = place;
    // The caller's pick is untouched until here, so a miss leaves an earlier hit as it was.
    pick = std::move(hit);
    return true;
}

// Copies

std::shared_ptr<Entity> Sprite::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    const auto own = std::make_shared<Shape>();
    own->mesh = shape->mesh->Copy();
    // Copied and not recorded anew, because a handle may already have shifted the vertices of the
    // mesh.
    own->positions = shape->positions;
    return FinishCopy(Duplicate(world, own), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Sprite::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world, shape), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Sprite::Duplicate(const std::shared_ptr<World>& world, const std::shared_ptr<Shape>& shape)
{
    const auto copy = Create(world, shape);
    copy->size = size;
    copy->text = text;
    copy->style = style;
    // The setter also tells the copy's render node, which a plain assignment would not. It needs
    // the shape that Create has set.
    copy->SetViewMode(viewmode);
    CopyProperties(copy);
    return copy;
}

}
