// What a camera adds to its picture: post-effects, tiles and GUI roots.

#include "Entities/Cameras/Camera.h"

#include "Entities/Cameras/Tile.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/RenderRect.h"
#include "World/World.h"

#include <algorithm>

namespace Corvane
{

using Render::RenderCamera;

// Post-effects

int Camera::AddPostEffect(const std::shared_ptr<PostEffect>& effect)
{
    if (!effect) return -1;
    posteffects.push_back({ effect });
    effect->cameras.Insert(This());
    InvalidatePostEffects();
    // The index is the effect's place in the chain, so the first effect gets 0. `SwitchPostEffect`
    // and `PostUniform` take the same number.
    return CountPostEffects() - 1;
}

void Camera::ClearPostEffects()
{
    posteffects.clear();
    Post(GetRenderCamera(), &RenderCamera::ClearPostEffects); // at once: uniforms of later effects do not wait either
    InvalidatePostEffects();
}

void Camera::CheckPostEffect(int index) const
{
    // The count is signed, so a negative index compares as negative. With an empty chain every
    // index is out of range.
    if (index < 0 || index >= CountPostEffects()) RuntimeError("Index out of range");
}

void Camera::SwitchPostEffect(int index, bool enabled)
{
    CheckPostEffect(index);
    // `std::exchange` gives back the former state, so enabling an effect that is already enabled
    // does not send the chain again.
    if (std::exchange(posteffects[index].enabled, enabled) != enabled) InvalidatePostEffects();
}

void Camera::InvalidatePostEffects()
{
    // A camera outside any world has nothing to register with; its chain simply stays in
    // `posteffects`.
    if (const auto world = GetWorld()) world->changedcameras.Insert(This());
}

void Camera::SyncPostEffects()
{
    std::vector<std::shared_ptr<Render::RenderPostEffect>> effects;
    std::vector<bool> enabled;
    // Disabled effects are sent too, with their flag, instead of being left out. That way each
    // effect keeps the index by which `PostUniform` addresses it.
    for (const Effect& entry : posteffects)
    {
        effects.push_back(entry.effect->render);
        enabled.push_back(entry.enabled);
    }
    Post(GetRenderCamera(), &RenderCamera::SetPostEffects, std::move(effects), std::move(enabled));
}

// Uniforms

/// Rows of equal length.
template<class T>
static Render::UniformValue Numbers(int width, std::initializer_list<T> values)
{
    // Doubles hold every int and float exactly, so one number type serves all the overloads. The
    // width splits the list into rows: nine numbers of width 3 are a 3x3 matrix, three numbers of
    // width 3 a single vector.
    return { Render::UniformValue::Numbers{ std::vector<double>(values.begin(), values.end()), width } };
}

void Camera::PostUniform(int index, const WString& name, Render::UniformValue value)
{
    // Checked before anything is posted, so a bad index raises in the caller and sends nothing.
    // The camera keeps no copy of the value; it goes to the render camera alone.
    CheckPostEffect(index);
    Post(GetRenderCamera(), &RenderCamera::SetUniform, index, std::string(name.ToUtf8()), std::move(value));
}

void Camera::SetUniform(int index, const WString& name, int value)
{
    PostUniform(index, name, Numbers(1, { value }));
}

void Camera::SetUniform(int index, const WString& name, const iVec2& value)
{
    PostUniform(index, name, Numbers(2, { value.x, value.y }));
}

void Camera::SetUniform(int index, const WString& name, const iVec3& value)
{
    PostUniform(index, name, Numbers(3, { value.x, value.y, value.z }));
}

void Camera::SetUniform(int index, const WString& name, const iVec4& value)
{
    PostUniform(index, name, Numbers(4, { value.x, value.y, value.z, value.w }));
}

void Camera::SetUniform(int index, const WString& name, float value)
{
    PostUniform(index, name, Numbers(1, { value }));
}

void Camera::SetUniform(int index, const WString& name, const Vec2& value)
{
    PostUniform(index, name, Numbers(2, { value.x, value.y }));
}

void Camera::SetUniform(int index, const WString& name, const Vec3& value)
{
    PostUniform(index, name, Numbers(3, { value.x, value.y, value.z }));
}

void Camera::SetUniform(int index, const WString& name, const Vec4& value)
{
    PostUniform(index, name, Numbers(4, { value.x, value.y, value.z, value.w }));
}

void Camera::SetUniform(int index, const WString& name, const Mat3& value)
{
    const auto& [i, j, k] = value;
    PostUniform(index, name, Numbers(3, { i.x, i.y, i.z, j.x, j.y, j.z, k.x, k.y, k.z }));
}

void Camera::SetUniform(int index, const WString& name, const Mat4& value)
{
    const auto& [i, j, k, t] = value;
    PostUniform(index, name,
                Numbers(4, { i.x, i.y, i.z, i.w, j.x, j.y, j.z, j.w, k.x, k.y, k.z, k.w, t.x, t.y, t.z, t.w }));
}

void Camera::SetUniform(int index, const WString& name, const std::shared_ptr<Texture>& texture)
{
    // The conditional has the type of `render` even for an empty texture, so the render camera
    // receives an empty pointer of that type.
    PostUniform(index, name, { texture ? texture->render : nullptr });
}

void Camera::SetUniform(int index, const WString& name, const std::shared_ptr<Material>& material)
{
    PostUniform(index, name, { material ? material->render : nullptr });
}

void Camera::SetUniform(int index, const WString& name, const std::shared_ptr<Entity>& entity)
{
    // Held weakly, so a uniform does not keep the node of a deleted entity alive.
    PostUniform(index, name, { std::weak_ptr(entity ? entity->rendernode : nullptr) });
}

// Tiles

void Camera::UpdateInterfaces(const iVec2& framesize)
{
    for (const auto& gui : interfaces.Lock())
    {
        gui->SetSize(rendertarget ? rendertarget->GetSize() : framesize);
        gui->Update();
    }
}

void Camera::AddTile(const std::shared_ptr<Tile>& tile)
{
    // Pruning waits until the vector is full, which spreads its cost over many additions.
    if (tiles.size() == tiles.capacity()) PruneTiles(); // a camera that is never drawn must not collect them
    tiles.push_back({ tile, tile.get() });
}

void Camera::PruneTiles()
{
    std::erase_if(tiles, [](const TileEntry& entry) { return entry.reference.expired(); });
    // Leaves at least half of the capacity free, so that the next full vector is a long way off.
    // With a capacity of 8 and 5 tiles alive, 10 > 8 reserves 20; with 4 alive, 8 > 8 fails and
    // the four free places are enough.
    if (2 * tiles.size() > tiles.capacity()) tiles.reserve(4 * tiles.size());
}

void Camera::SyncTiles()
{
    // What a visible tile is sorted by. The index also leads back to its entry in `tiles`.
    struct Key
    {
        int order;
        float z;
        uint32_t index;
    };

    // Must come first: the loops below follow the raw pointers, which hold only for entries whose
    // reference has not expired.
    PruneTiles();
    std::vector<Key> keys;
    keys.reserve(tiles.size());
    // A z that is not a number would break the strict ordering that `std::sort` requires, so it
    // counts as infinity and comes last within its order.
    for (uint32_t i = 0; i < tiles.size(); i++)
        if (const Tile& tile = *tiles[i].tile; !tile.hidden && tile.mesh)
            keys.push_back({ tile.order, std::isnan(tile.position.z) ? INFINITY : tile.position.z, i });
    // When the last visible tile goes, one empty list is still sent to clear the mirror. Counts of
    // 2, 0, 0 over three frames thus send two tiles, then none, then nothing at all.
    if (!std::exchange(tilessent, !keys.empty()) && keys.empty()) return;

    // A tile of order 0 and z 5 comes before one of order 1 and z 0. `std::sort` is not stable, so
    // the index settles ties in favour of the older tile.
    std::sort(keys.begin(), keys.end(),
              [](const Key& a, const Key& b) {
                  return a.order != b.order ? a.order < b.order : a.z != b.z ? a.z < b.z : a.index < b.index;
              });
    std::vector<Render::RenderRect> rects;
    rects.reserve(keys.size());
    for (const Key& key : keys)
    {
        Tile& tile = *tiles[key.index].tile;
        rects.push_back(tile.GetRect());
        // Counts from 1, as the rect is already in the list. Tiles that were skipped keep their
        // former number.
        tile.drawindex = static_cast<int>(rects.size());
    }
    Post(GetRenderCamera(), &RenderCamera::SetRenderRects, std::move(rects));
}

}
