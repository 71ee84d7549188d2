/*
 * Holds the settings of a material and mirrors them to a RenderMaterial through posted commands.
 * Plain setters go through Change, which stores and posts a value when it differs; CopyTo uses the
 * setters too, so that the copy's render side hears of the values. Textures, displacement and
 * tessellation reach further: they can make terrains renew their layers, brushes fit themselves
 * again and models update their drawn shape. A texture that was not found is remembered by its
 * path until its slot is set.
 */
#include "Graphics/Materials/Material.h"

#include "Brushes/Brush.h"
#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Terrain/Terrain.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderMaterial;

/// Not-a-number becomes 0 too.
static float AtLeastZero(float value)
{
    return value > 0 ? value : 0;
}

std::shared_ptr<Material> CreateMaterial()
{
    return std::make_shared<Material>();
}

std::shared_ptr<Material> CreateLostMaterial(const WString& path, const std::shared_ptr<Material>& present)
{
    if (path.empty()) return nullptr;
    // The present material is copied, so marking the result as lost does not touch the one in use.
    const auto material = present ? std::static_pointer_cast<Material>(present->Copy()) : CreateMaterial();
    material->path = path; // as it was given: the current folder may be the wrong one
    material->lost = true;
    return material;
}

std::shared_ptr<Material> HideLost(const std::shared_ptr<Material>& material)
{
    return material && material->lost ? nullptr : material;
}

Material::Material() : render(std::make_shared<RenderMaterial>())
{
    // Posted before any setter can post a command of its own.
    Post(render, &RenderMaterial::Initialize);
}

Material::~Material()
{
    Post(render, &RenderMaterial::Release);
    // Lost materials and those without a path go silently.
    if (!path.empty() && !lost) PrintAssetLine("Deleting material", path, CurrentDir());
}

void Material::Clear()
{
    // The setters are used here so that the render side is reset along with the fields. For each
    // slot this also forgets the path of a lost texture.
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot) SetTexture(nullptr, slot);
    SetDisplacementBlend(1);
    SetBlendSmoothing(0.5f);
    SetColor(1, 1, 1, 1);
    SetSpecular(Vec3(0, 0, 0));
    SetGlossiness(0);
    SetTransparent(false);
    SetDirectional(true);
    SetRoughness(1);
    SetMetalness(0);
    SetEmission(0, 0, 0);
    SetDisplacement(0.05f, -0.025f);
    SetPickMode(true);
    SetThickness(0.25f);
    SetShaderFamily(LoadDefaultShaderFamily(LOAD_QUIET));
    SetShadow(true);
}

std::shared_ptr<Asset> Material::Copy()
{
    const auto copy = CreateMaterial();
    CopyTo(*copy);
    return copy;
}

void Material::CopyTo(Material& copy) const
{
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot) copy.SetTexture(textures[slot], slot);
    copy.SetShaderFamily(shaderfamily);
    // The lost entries come after the setters above, which erase those of the slots and the family
    // that they set.
    copy.losttextures = losttextures;
    copy.lostfamily = lostfamily;
    copy.SetColor(color);
    copy.SetEmission(emission);
    // SetEmission has just raised the flag, so the source's own state is put back. The emission
    // itself follows the textures because filling or emptying its slot can change it.
    copy.emissionset = emissionset;
    copy.SetSaturation(saturation);

    copy.SetMetalness(metalness);
    copy.SetRoughness(roughness);
    copy.specular = specular;
    copy.glossiness = glossiness;
    // Both values go in one command. If neither material has ever posted them, there is nothing to
    // repeat.
    if (specularposted || copy.specularposted) copy.PostSpecular();
    copy.SetOcclusion(occlusion);
    copy.SetNormalScale(normalscale);
    copy.SetTextureScrollSpeed(texturescroll.x, texturescroll.y, texturescroll.z);
    copy.SetBlendSmoothing(blendsmoothing);
    copy.SetTessellation(tessellation);
    copy.SetDisplacement(displacement.x, displacement.y);
    copy.SetDisplacementBlend(displacementblend);

    copy.SetTransparent(transparent);
    copy.SetThickness(thickness);
    copy.SetAlphaCutoff(alphacutoff);
    copy.SetAlphaMask(alphamask);
    copy.SetShadow(shadow);
    copy.SetBackFaceCullMode(backfaceculling);
    copy.SetBackFaceLighting(backfacelighting);
    copy.SetDirectional(directional);
    copy.SetDepthTest(depthtest);
    copy.SetDepthMask(depthmask);
    copy.SetPickMode(pickmode);
    copy.properties = properties.Copy(true);
}

void Material::SetTexture(const std::shared_ptr<Texture>& texture, int index)
{
    if (index < 0 || index >= TEXTURE_SLOTS) RuntimeError(u"Texture index out of range");
    // Any valid call settles the slot, even one that sets null or the texture that is already
    // there.
    losttextures.erase(index);
    if (textures[index] == texture) return;
    // Taken before the change and compared at the end: brushes are fitted again only if the size
    // that counts has become another.
    const iVec3 size = GetTextureSize();
    textures[index] = texture;
    // Until somebody chooses an emission, a texture in this slot makes it white and an empty slot
    // black. SetEmission takes that for a choice, so the flag is lowered again.
    if (index == SLOT_EMISSION && !emissionset)
    {
        SetEmission(texture ? Vec3(1, 1, 1) : Vec3(0, 0, 0));
        emissionset = false;
    }
    Post(render, &RenderMaterial::SetTexture, texture ? texture->render : nullptr, index);
    if (texture) texture->users.Insert(std::static_pointer_cast<Material>(Self()));
    UpdateRelief();
    for (const auto& terrain : terrains.Lock()) terrain->InvalidateLayers();
    if (brushes.Empty() || GetTextureSize() == size) return;
    for (const auto& brush : brushes.Lock()) brush->FitTo(*this);
}

void Material::SetNamedTexture(const std::shared_ptr<Texture>& texture, const WString& path, int index)
{
    // A texture that was found is set as usual. Without one, an occupied slot keeps its texture,
    // and an empty slot notes the path.
    if (texture) return SetTexture(texture, index);
    if (!GetTexture(index) && !path.empty()) losttextures[index].path = path;
}

void Material::TakeDrawnTextures(const Material& other)
{
    if (drawntextures.none()) return;
    // A slot is filled if it is marked as drawn, is empty here and has a drawn texture in the
    // other material. Files and occupied slots are left alone.
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot)
        if (const auto& texture = other.textures[slot];
            drawntextures[slot] && !textures[slot] && texture && texture->IsDrawn())
            SetTexture(texture, slot);
}

std::shared_ptr<Texture> Material::GetTexture(int index) const
{
    if (index < 0 || index >= TEXTURE_SLOTS) RuntimeError(u"Texture index out of range.");
    return textures[index];
}

iVec3 Material::GetTextureSize() const
{
    // The first texture in the order of the slots decides, so changing a later one leaves the size
    // as it was. Without any texture it is 1024 by 1024.
    for (const std::shared_ptr<Texture>& texture : textures)
        if (texture) return texture->GetMipmapSize(0);
    return iVec3(1024, 1024, 1);
}

void Material::SetShaderFamily(const std::shared_ptr<ShaderFamily>& family)
{
    // Cleared before the comparison, so that setting the present family again also ends the lost
    // state.
    lostfamily.clear();
    if (shaderfamily == family) return;
    shaderfamily = family;
    Post(render, &RenderMaterial::SetShaderFamily, family ? family->render : nullptr);
}

int Material::GetMaterialIndex() const
{
    return render->GetIndex();
}

template<class T, class Operation>
void Material::Change(T& field, const T& value, Operation operation)
{
    // A value that does not differ costs no command. The field is written at once, while the
    // render side gets its own copy with the command.
    if (!Differs(field, value)) return;
    field = value;
    Post(render, operation, value);
}

void Material::SetColor(const Vec4& color)
{
    Change(this->color, color, &RenderMaterial::SetColor);
}

void Material::SetEmission(const Vec3& value)
{
    // Even a value that changes nothing counts as a choice, after which textures no longer switch
    // the emission.
    emissionset = true;
    if (!Differs(emission, value)) return;
    // Change compares once more, now without negative parts: -1 in each part of a black emission
    // becomes 0 and posts nothing.
    Change(emission, Vec3(AtLeastZero(value.x), AtLeastZero(value.y), AtLeastZero(value.z)),
           &RenderMaterial::SetEmission);
}

Vec3 Material::GetSavedEmission() const
{
    const auto lost = losttextures.find(SLOT_EMISSION);
    // Black with a lost emission texture gives the emission that was noted with the loss. Any
    // other value is given as it is.
    return emission == Vec3() && lost != losttextures.end() ? lost->second.emission : emission;
}

void Material::SetSpecular(const Vec3& value)
{
    const bool changed = Differs(specular, value);
    if (changed) specular = value;
    // Until the first command has gone out, a finite value is posted even if it equals the field.
    // After that only changes are.
    if (changed || (!specularposted && IsFinite(value))) PostSpecular();
}

void Material::SetGlossiness(float value)
{
    const bool changed = Differs(glossiness, value);
    if (changed) glossiness = value;
    if (changed || (!specularposted && IsFinite(value))) PostSpecular();
}

void Material::PostSpecular()
{
    specularposted = true;
    // Specular fills the first three parts and glossiness the fourth, so either setter sends the
    // other's present value along.
    Post(render, &RenderMaterial::SetSpecular, Vec4(specular.x, specular.y, specular.z, glossiness));
}

void Material::SetTextureScrollSpeed(float x, float y, float z)
{
    Change(texturescroll, Vec3(x, y, z), &RenderMaterial::SetTextureScrollSpeed);
}

void Material::SetDisplacement(float strength, float offset)
{
    // Tested here as well as in Change, so that an unchanged displacement does not make the
    // terrains renew their layers.
    if (!Differs(displacement, Vec2(strength, offset))) return;
    Change(displacement, Vec2(strength, offset), &RenderMaterial::SetDisplacement);
    UpdateRelief();
    for (const auto& terrain : terrains.Lock()) terrain->InvalidateLayers();
}

void Material::SetDisplacementBlend(float blend)
{
    // Nothing is posted: this value stays on this side.
    if (Differs(displacementblend, blend)) displacementblend = blend;
}

void Material::SetThickness(float thickness)
{
    Change(this->thickness, AtLeastZero(thickness), &RenderMaterial::SetThickness);
}

void Material::SetTransparent(bool mode)
{
    if (transparent == mode) return;
    Change(transparent, mode, &RenderMaterial::SetTransparent);
    // The field keeps its value while the render side is told false for a transparent material.
    // Turning transparency off again sends the kept value.
    Post(render, &RenderMaterial::SetShadow, shadow && !transparent);
}

void Material::SetShadow(bool mode)
{
    shadow = mode;
    Post(render, &RenderMaterial::SetShadow, mode);
}

void Material::SetAlphaMask(bool mode)
{
    // The mask is switched through the cutoff: with a cutoff of 0.5, off sends 0 and on sends 0.5.
    // The field keeps 0.5 throughout.
    if (std::exchange(alphamask, mode) != mode)
        Post(render, &RenderMaterial::SetAlphaCutoff, mode ? alphacutoff : 0.0f);
}

void Material::SetAlphaCutoff(float cutoff)
{
    if (!Differs(alphacutoff, cutoff)) return;
    alphacutoff = cutoff;
    // Without the mask the new cutoff waits in the field until SetAlphaMask sends it.
    if (alphamask) Post(render, &RenderMaterial::SetAlphaCutoff, cutoff);
}

void Material::SetSaturation(float saturation)
{
    Change(this->saturation, saturation, &RenderMaterial::SetSaturation);
}

void Material::SetMetalness(float metalness)
{
    Change(this->metalness, metalness, &RenderMaterial::SetMetalness);
}

void Material::SetRoughness(float roughness)
{
    Change(this->roughness, roughness, &RenderMaterial::SetRoughness);
}

void Material::SetOcclusion(float occlusion)
{
    Change(this->occlusion, occlusion, &RenderMaterial::SetOcclusion);
}

void Material::SetNormalScale(float scale)
{
    Change(normalscale, scale, &RenderMaterial::SetNormalScale);
}

void Material::SetBlendSmoothing(float smoothing)
{
    Change(blendsmoothing, smoothing, &RenderMaterial::SetBlendSmoothing);
}

void Material::SetTessellation(bool mode)
{
    Change(tessellation, mode, &RenderMaterial::SetTessellation);
    UpdateRelief();
}

void Material::UpdateRelief()
{
    // Strength and offset count by their amounts, whatever their signs: 0.05 and -0.025 reach
    // 0.075.
    const float reach = std::abs(displacement.x) + std::abs(displacement.y);
    // The negated comparison also turns away not-a-number, and the last test infinity, which no
    // later reach could exceed.
    if (!tessellation || !textures[SLOT_DISPLACEMENT] || !(reach > relief) || !std::isfinite(reach)) return;
    // The first reach is stored as it is, later ones doubled, so that a slowly rising displacement
    // rarely disturbs the models. Going from 0.075 to 0.08 stores 0.16, and nothing more happens
    // until the reach exceeds that. A smaller reach does not lower it.
    relief = relief > 0 ? 2 * reach : reach;
    // Goes through the models of every world without asking whether they use this material, which
    // is why the tests above matter for speed.
    for (const auto& world : GameEngine::Get()->worlds.Lock())
        for (const auto& entity : world->GetEntities())
            if (const auto model = std::dynamic_pointer_cast<Model>(entity)) model->DrawnShapeChanged();
}

void Material::SetBackFaceCullMode(bool mode)
{
    Change(backfaceculling, mode, &RenderMaterial::SetBackFaceCullMode);
}

void Material::SetBackFaceLighting(bool mode)
{
    Change(backfacelighting, mode, &RenderMaterial::SetBackFaceLighting);
}

void Material::SetDirectional(bool mode)
{
    Change(directional, mode, &RenderMaterial::SetDirectional);
}

void Material::SetDepthTest(bool mode)
{
    Change(depthtest, mode, &RenderMaterial::SetDepthTest);
}

void Material::SetDepthMask(bool mode)
{
    Change(depthmask, mode, &RenderMaterial::SetDepthMask);
}

void Material::ForcePolygonFill()
{
    // No field records this, so CopyTo does not pass it on to a copy.
    Post(render, &RenderMaterial::SetAlwaysFill);
}

}
