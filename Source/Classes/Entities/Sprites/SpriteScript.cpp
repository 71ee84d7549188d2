/*
 * Reports what a sprite holds and opens sprites to Lua. The sprite names its font and its shape,
 * and the shape names the mesh, so whoever follows the holdings reaches the shared mesh through
 * the shape. BindClass registers the view modes, the class and the functions that make sprites,
 * which pass on to their C++ namesakes.
 */
#include "Entities/Sprites/Sprite.h"

#include "Core/Holdings.h"
#include "Files/Stream.h"
#include "Graphics/Font.h"
#include "Models/Mesh.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

void Sprite::ListHoldings(Holdings& holdings) const
{
    Entity::ListHoldings(holdings);
    holdings.Add(style.font, shape);
}

void Sprite::Shape::ListHoldings(Holdings& holdings) const
{
    holdings.Add(mesh);
}

void Sprite::BindClass(lua_State* L)
{
    LuaConstants(L, { { "SPRITEVIEW_DEFAULT", SPRITEVIEW_DEFAULT },
                      { "SPRITEVIEW_BILLBOARD", SPRITEVIEW_BILLBOARD },
                      { "SPRITEVIEW_XROTATION", SPRITEVIEW_XROTATION },
                      { "SPRITEVIEW_YROTATION", SPRITEVIEW_YROTATION },
                      { "SPRITEVIEW_ZROTATION", SPRITEVIEW_ZROTATION } });
    // An entity of another kind gives an empty pointer, so scripts can test what they have.
    LuaGlobal(L, "Sprite",
              [](const std::shared_ptr<Entity>& entity) { return std::dynamic_pointer_cast<Sprite>(entity); });
    LuaClass<Sprite, Entity, Object>(L, "SpriteClass")
        .Property("size", &Sprite::GetSize)
        .Property("mesh", &Sprite::GetMesh)
        .Method("SetClipRegion", &Sprite::SetClipRegion)
        .Method("SetViewMode", &Sprite::SetViewMode)
        .Method("SetText", &Sprite::SetText)
        .Method("SetHandle", &Sprite::SetHandle);
    // Scripts cannot pass a line spacing: the lambda leaves it out, and the declaration's 1.5
    // applies. Outline and alignment may be omitted.
    LuaGlobalOverload(L, "CreateSprite",
                      LuaDefaults([](LuaCast<World> world, float width, float height, bool outline)
                                  { return CreateSprite(world, width, height, outline); },
                                  false),
                      LuaDefaults([](LuaCast<World> world, const std::shared_ptr<Font>& font, const WString& text,
                                     int size, int alignment)
                                  { return CreateSprite(world, font, text, size, alignment); },
                                  0));
    // Flags are open to the path alone; a stream loads with the declaration's LOAD_DEFAULT.
    LuaGlobalOverload(
        L, "LoadSprite",
        LuaDefaults([](LuaCast<World> world, const WString& path, int flags) { return LoadSprite(world, path, flags); },
                    LOAD_DEFAULT),
        [](LuaCast<World> world, const std::shared_ptr<Stream>& stream) { return LoadSprite(world, stream); });
}

}
