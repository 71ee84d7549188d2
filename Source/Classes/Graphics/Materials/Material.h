#pragma once

#include "Core/Asset.h"
#include "Core/WeakSet.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/Vec3.h"
#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/iVec3.h"
#include "Rendering/MaterialBlock.h"

#include <array>
#include <bitset>
#include <map>

namespace Corvane
{

class Brush;
class FileTransaction;
class ShaderFamily;
class Terrain;
class Texture;
struct MapTextures;

namespace Render
{
class RenderMaterial;
}

/// How a surface looks: its colours, its textures and the shaders that draw it.
///
///     auto gold = CreateMaterial();
///     gold->SetColor(1, 0.77f, 0.34f);
///     gold->SetMetalness(1);
///     gold->SetTexture(LoadTexture(u"Materials/scratches.dds"), SLOT_NORMAL);
///
/// It may be changed while it is drawn. Not-a-number counts as no change.
class Material : public Asset
{
public:
    static constexpr int TEXTURE_SLOTS = 32;

    Material();
    ~Material() override;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override; ///< to what a file without any key describes
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    void SetPath(const WString& path, const WString& secondpath = WString()) override;
    std::shared_ptr<Asset> Copy() override; ///< it shares the textures, but has no file
    void CopyTo(Material& copy) const;      ///< makes that look like this one

    /// Textures without a file are written beside the material, or into it with `SAVE_EMBED_TEXTURES`. A failure leaves
    /// all the old files as they were.
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override;

    // The two steps of `Save`, for a material that is part of a larger one. All take the first before any the second.
    void ReserveFiles(FileTransaction& files) const; ///< its own, and those of its textures
    bool AddFiles(FileTransaction& files, const WString& path, int flags) const;

    /// Reads the "material" object of the file at `path`. The stream, if any, stands at the start of its texture block.
    /// False, after an error line, for a damaged object.
    bool LoadJson(const nlohmann::json& object, const std::shared_ptr<Stream>& stream, int flags, const WString& path,
                  MapTextures* map = nullptr);

    /// Fills a "material" object for a file at `path`. Embedded textures are appended to the stream, if there is one;
    /// false when one of them cannot be written.
    bool SaveJson(nlohmann::json& object, const std::shared_ptr<Stream>& stream, int flags, const WString& path,
                  MapTextures* map = nullptr) const;

    void SetTexture(const std::shared_ptr<Texture>& texture, int index = SLOT_BASE);
    void SetNamedTexture(const std::shared_ptr<Texture>& texture, const WString& path, int index); ///< lost without one
    std::shared_ptr<Texture> GetTexture(int index = SLOT_BASE) const;
    iVec3 GetTextureSize() const; ///< of the first texture; 1024 x 1024 without any

    /// In place of those of which the map only tells that they were there, and that nobody knows any more.
    void TakeDrawnTextures(const Material& other);

    void SetShaderFamily(const std::shared_ptr<ShaderFamily>& family); ///< none: the engine's default
    std::shared_ptr<ShaderFamily> GetShaderFamily() const { return shaderfamily; }
    int GetMaterialIndex() const; ///< by which shaders know it; -1 until the renderer has given it one

    // Colours.
    void SetColor(float r, float g, float b, float a) { SetColor(Vec4(r, g, b, a)); }
    void SetColor(float r, float g, float b) { SetColor(Vec4(r, g, b, color.w)); }
    void SetColor(const Vec4& color);
    Vec4 GetColor() const { return color; }
    void SetEmission(float r, float g, float b) { SetEmission(Vec3(r, g, b)); }
    void SetEmission(const Vec3& emission); ///< until it is called, an emission texture makes it white
    Vec3 GetEmission() const { return emission; }
    Vec3 GetSavedEmission() const; ///< with that of a lost texture
    void SetSaturation(float saturation);
    float GetSaturation() const { return saturation; }

    // The surface.
    void SetMetalness(float metalness);
    float GetMetalness() const { return metalness; }
    void SetRoughness(float roughness);
    float GetRoughness() const { return roughness; }
    void SetSpecular(const Vec3& specular);
    Vec3 GetSpecular() const { return specular; }
    void SetGlossiness(float glossiness);
    float GetGlossiness() const { return glossiness; }
    void SetOcclusion(float occlusion);
    float GetOcclusion() const { return occlusion; }
    void SetNormalScale(float scale);
    float GetNormalScale() const { return normalscale; }
    void SetTextureScrollSpeed(float x, float y, float z);
    Vec3 GetTextureScrollSpeed() const { return texturescroll; }
    void SetBlendSmoothing(float smoothing); ///< of the edge between two materials of one mesh
    float GetBlendSmoothing() const { return blendsmoothing; }

    // Its shape.
    void SetTessellation(bool mode);
    bool GetTessellation() const { return tessellation; }
    void SetDisplacement(float strength, float offset = 0);
    Vec2 GetDisplacement() const { return displacement; }

    /// How far from their meshes tessellation may move surfaces, for the boxes of models. It never shrinks: so a
    /// strength that swings costs nothing.
    float GetRelief() const { return relief; }

    void SetDisplacementBlend(float blend); ///< only kept and saved
    float GetDisplacementBlend() const { return displacementblend; }

    // What can be seen through it.
    void SetTransparent(bool mode); ///< what is blended casts no shadow
    bool GetTransparent() const { return transparent; }
    void SetThickness(float thickness); ///< how far it shifts what lies behind
    float GetThickness() const { return thickness; }
    void SetAlphaMask(bool mode);
    bool GetAlphaMask() const { return alphamask; }
    void SetAlphaCutoff(float cutoff);
    float GetAlphaCutoff() const { return alphacutoff; }

    // Light and depth.
    void SetShadow(bool mode);
    bool GetShadow() const { return shadow; }
    void SetBackFaceCullMode(bool mode);
    bool GetBackFaceCullMode() const { return backfaceculling; }
    void SetBackFaceLighting(bool mode);
    bool GetBackFaceLighting() const { return backfacelighting; }
    void SetDirectional(bool mode); ///< off, lights count without their angle, as on smoke
    bool GetDirectional() const { return directional; }
    void SetDepthTest(bool mode);
    bool GetDepthTest() const { return depthtest; }
    void SetDepthMask(bool mode);
    bool GetDepthMask() const { return depthmask; }
    void ForcePolygonFill(); ///< never a wireframe, from now on

    void SetPickMode(bool mode) { pickmode = mode; }
    bool GetPickMode() const { return pickmode; }

    std::array<std::shared_ptr<Texture>, TEXTURE_SLOTS> textures; // write them with `SetTexture`
    Core::WeakSet<Terrain> terrains;                              // that have it in a layer
    Core::WeakSet<Brush> brushes;                                 // that have fitted their coordinates to its texture
    const std::shared_ptr<Render::RenderMaterial> render;
    WString jsonpath; // of the JSON file on the disk that it was read from or is meant for, else empty

    // What could not be read. A save names it again, unless something else has taken its place.
    struct LostTexture
    {
        WString path;
        quillmere::table sampler{ nullptr }; // as the file has it
        Vec3 emission;                       // its factor, where that would light the whole surface
    };
    std::map<int, LostTexture> losttextures; // by slot
    WString lostfamily;
    bool lost = false; // the material itself, but for its path

    // Of a material without a file, in maps.
    String uuid;                              // maps name it so
    std::bitset<TEXTURE_SLOTS> drawntextures; // slots for which the map tells of a texture that it could not hold

private:
    template<class T, class Operation>
    void Change(T& field, const T& value, Operation operation);
    void PostSpecular();
    void UpdateRelief();

    std::shared_ptr<ShaderFamily> shaderfamily;
    Vec4 color = Vec4(1, 1, 1, 1);
    Vec3 emission, specular = Vec3(1, 1, 1), texturescroll;
    Vec2 displacement;
    float saturation = 1, metalness = 0, roughness = 1, glossiness = 1, occlusion = 0, normalscale = 1;
    float relief = 0;
    float blendsmoothing = 0.5f, displacementblend = 1, thickness = 0.25f, alphacutoff = 0.5f;
    bool tessellation = false, transparent = false, alphamask = false, shadow = true, pickmode = true;
    bool backfaceculling = true, backfacelighting = false, directional = true, depthtest = true, depthmask = true;
    bool emissionset = false;
    bool specularposted = false; // until then the mirror has "not set", whatever the getters say
};

std::shared_ptr<Material> CreateMaterial();
std::shared_ptr<Material> LoadMaterial(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Material> LoadMaterial(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

/// For a material that a map or a model names and that cannot be read. It only stands for the path, so that a save
/// names it again, and looks like the `present` one. Who asks an entity or a mesh for its material gets none.
std::shared_ptr<Material> CreateLostMaterial(const WString& path, const std::shared_ptr<Material>& present = nullptr);
std::shared_ptr<Material> HideLost(const std::shared_ptr<Material>& material);

/// A lost one when it fails.
std::shared_ptr<Material> LoadNamedMaterial(const WString& path, int flags = LOAD_DEFAULT,
                                            const std::shared_ptr<Material>& present = nullptr);

}
