#include "Entities/Cameras/Tile.h"

#include "Core/Holdings.h"
#include "Entities/Cameras/Camera.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Tile::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(mesh, material, style.font);
}

void Tile::BindClass(lua_State* L)
{
    LuaClass<Tile, Object>(L, "TileClass")
        .Overload("SetPosition", LuaDefaults(LuaAs<float, float, float>(&Tile::SetPosition), 0.0f),
                  LuaAs<const Vec2&>(&Tile::SetPosition), LuaAs<const Vec3&>(&Tile::SetPosition))
        .Method("GetPosition", &Tile::GetPosition)
        .Overload("SetScale", LuaAs<float, float>(&Tile::SetScale), LuaAs<const Vec2&>(&Tile::SetScale))
        .Method("GetScale", &Tile::GetScale)
        .Overload("SetHandle", LuaAs<float, float>(&Tile::SetHandle), LuaAs<const Vec2&>(&Tile::SetHandle))
        .Method("GetHandle", &Tile::GetHandle)
        .Method("MidHandle", &Tile::MidHandle)
        .Overload("SetColor", LuaDefaults(LuaAs<float, float, float, float>(&Tile::SetColor), 1.0f),
                  LuaAs<const Vec4&>(&Tile::SetColor))
        .Method("GetColor", &Tile::GetColor)
        .Method("SetRotation", &Tile::SetRotation)
        .Method("GetRotation", &Tile::GetRotation)
        .Method("SetOrder", &Tile::SetOrder)
        .Overload("SetClipRegion", LuaAs<float, float, float, float>(&Tile::SetClipRegion),
                  LuaAs<const Vec4&>(&Tile::SetClipRegion))
        .Method("GetClipRegion", &Tile::GetClipRegion)
        .Method("SetMaterial", [](Tile& tile, LuaCast<Material> material) { tile.SetMaterial(material); });

    using Owner = const std::shared_ptr<Camera>&;
    using Face = const std::shared_ptr<Font>&;
    LuaGlobalOverload(
        L, "CreateTile", LuaDefaults(LuaAs<Owner, float, float, bool>(&CreateTile), false),
        LuaDefaults(LuaAs<Owner, const Vec2&, bool>(&CreateTile), false),
        LuaDefaults([](Owner camera, const iVec2& size, bool outline)
                    { return CreateTile(camera, static_cast<float>(size.x), static_cast<float>(size.y), outline); },
                    false),
        [](Owner camera, Face font, int size, const WString& text) { return CreateTile(camera, font, text, size); },
        LuaDefaults(LuaAs<Owner, Face, const WString&, int, int, float>(&CreateTile), 1.5f));
}

}
