/*
 * Binds materials, shader families and post effects to Lua, and lists for a `Holdings` collector
 * what these and shaders hold. Scripts number texture slots from 1 and C++ from 0, so the lambdas
 * behind `GetTexture` and `SetTexture` shift the number on the way in. The `texture` property
 * hands out a live view whose writes go through `SetTexture`, and assigning a whole list to it
 * takes the same way, slot by slot; `textures` gives a detached copy instead. The load functions
 * become Lua globals whose flags default to `LOAD_DEFAULT`.
 */
#include "Graphics/Materials/Material.h"

#include "Core/Holdings.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Shader.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Graphics/Materials/Texture.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

/// A view of a material's slots through which no write gets past `SetTexture`.
constexpr LuaListType SLOT_VIEW{
    .size = [](const void*) -> size_t { return Material::TEXTURE_SLOTS; },
    .push = [](lua_State* L, void* material, size_t slot)
    { return LuaConvert<std::shared_ptr<Texture>>::Push(L, static_cast<Material*>(material)->textures[slot]); },
    .set =
        [](lua_State* L, void* material, size_t slot, int value)
    {
        // The range test comes first, so a slot past the end is refused before the value is looked
        // at, and the material stays as it was.
        if (slot >= Material::TEXTURE_SLOTS) return false;
        LuaCheck(L, value, LuaConvert<std::shared_ptr<Texture>>::Parameter());
        const auto texture = LuaConvert<std::shared_ptr<Texture>>::Get(L, value);
        static_cast<Material*>(material)->SetTexture(texture, static_cast<int>(slot));
        return true;
    },
    .list = [](const void* material, Holdings& holdings)
    { holdings.objects.push_back(static_cast<const Material*>(material)); },
};

static LuaObject ViewSlots(std::shared_ptr<Material> material, lua_State* L)
{
    const LuaStack stack(L);
    // The callbacks of `SLOT_VIEW` cast their pointer straight back to `Material*`, so exactly
    // that type has to go in here.
    LuaPushList(L, SLOT_VIEW, material.get(), true, material);
    return LuaObject(L, -1);
}

// Replaces the whole set, since the array has a fixed length: an empty entry reaches `SetTexture`
// as null instead of being skipped.
static void SetSlots(Material& material, const std::array<std::shared_ptr<Texture>, Material::TEXTURE_SLOTS>& textures)
{
    for (int slot = 0; slot < Material::TEXTURE_SLOTS; slot++) material.SetTexture(textures[slot], slot);
}

// Empty slots stay in the result as null, so positions match those in the material.
static std::vector<std::shared_ptr<Texture>> CopyTextures(const Material& material)
{
    return { material.textures.begin(), material.textures.end() };
}

LuaObject Material::Debug(lua_State* L) const
{
    return LuaTable(L, Asset::Debug(L))
        .Set("textures", CopyTextures(*this))
        .Set("color", color)
        .Set("transparent", transparent)
        .Set("emission", emission)
        .Set("metalness", metalness)
        .Set("roughness", roughness)
        .Set("shaderfamily", shaderfamily);
}

void Material::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(textures, shaderfamily);
}

/// Scripts count slots from 1.
void Material::BindClass(lua_State* L)
{
    // A script's slot 3 is index 2 here. The default of 1 is applied before the shift, so a call
    // without a slot means index 0.
    const auto gettexture = [](const Material& material, int slot) { return material.GetTexture(slot - 1); };
    const auto settexture = [](Material& material, LuaCast<Texture> texture, int slot)
    { material.SetTexture(texture.object, slot - 1); };

    // `textures` has no setter, while `texture` has one. `Copy` is cast down without a check,
    // which holds as long as a material's copy is itself a `Material`. `LuaAs` names the C++
    // overload that is meant where a function such as `SetColor` has several.
    LuaClass<Material, Asset, Object>(L, "MaterialClass")
        .Overload("GetTexture", LuaDefaults(gettexture, 1))
        .Overload("SetTexture", LuaDefaults(settexture, 1))
        .Property("textures", &CopyTextures)
        .Method("Copy", [](Material& material) { return std::static_pointer_cast<Material>(material.Copy()); })
        .Property("texture", &ViewSlots, &SetSlots)
        .Method("SetShaderFamily",
                [](Material& material, LuaCast<ShaderFamily> family) { material.SetShaderFamily(family.object); })
        .Method("GetShaderFamily", &Material::GetShaderFamily)
        .Overload("SetColor", LuaAs<float, float, float, float>(&Material::SetColor),
                  LuaAs<float, float, float>(&Material::SetColor), LuaAs<const Vec4&>(&Material::SetColor))
        .Method("GetColor", &Material::GetColor)
        .Overload("SetDisplacement", LuaDefaults(&Material::SetDisplacement, 0.0f))
        .Method("SetMetalness", &Material::SetMetalness)
        .Method("GetMetalness", &Material::GetMetalness)
        .Method("SetRoughness", &Material::SetRoughness)
        .Method("GetRoughness", &Material::GetRoughness)
        .Method("SetTextureScrollSpeed", &Material::SetTextureScrollSpeed)
        .Method("GetTextureScrollSpeed", &Material::GetTextureScrollSpeed)
        .Method("SetBackFaceCullMode", &Material::SetBackFaceCullMode)
        .Method("GetBackFaceCullMode", &Material::GetBackFaceCullMode)
        .Method("SetBackFaceLighting", &Material::SetBackFaceLighting)
        .Method("GetBackFaceLighting", &Material::GetBackFaceLighting)
        .Method("SetPickMode", &Material::SetPickMode)
        .Method("GetPickMode", &Material::GetPickMode)
        .Method("SetTransparent", &Material::SetTransparent)
        .Method("GetTransparent", &Material::GetTransparent)
        .Method("SetShadow", &Material::SetShadow)
        .Method("GetShadow", &Material::GetShadow)
        .Method("SetTessellation", &Material::SetTessellation)
        .Method("GetTessellation", &Material::GetTessellation)
        .Method("SetAlphaMask", &Material::SetAlphaMask)
        .Method("GetAlphaMask", &Material::GetAlphaMask);
    LuaGlobal(L, "CreateMaterial", &CreateMaterial);
    LuaGlobalOverload(L, "LoadMaterial", LuaDefaults(LuaAs<const WString&, int>(&LoadMaterial), LOAD_DEFAULT));
}

// The modules are reported, the renderer's mirror in `render` is not.
void Shader::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(modules);
}

// `LoadShader` puts the modules it finds through `named` into `modules` as well, so both
// containers can report the same one.
void ShaderFamily::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(root, modules, programs, named);
}

// `cameras` is left out because the effect refers to them weakly.
void PostEffect::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(programs);
}

void ShaderFamily::BindClass(lua_State* L)
{
    LuaClass<ShaderFamily, Object>(L, "ShaderFamilyClass");
    LuaGlobalOverload(L, "LoadShaderFamily", LuaDefaults(&LoadShaderFamily, LOAD_DEFAULT));
}

void PostEffect::BindClass(lua_State* L)
{
    LuaClass<PostEffect, Object>(L, "PostEffectClass");
    LuaGlobalOverload(L, "LoadPostEffect", LuaDefaults(&LoadPostEffect, LOAD_DEFAULT));
}

}
