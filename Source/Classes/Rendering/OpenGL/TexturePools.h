#pragma once

#include "Core/IDSystem.h"
#include "Core/WeakSet.h"
#include "Math/Vectors/iVec2.h"
#include "Rendering/OpenGL/ReleasedObjects.h"
#include "Rendering/OpenGL/TextureStorage.h"

#include <array>
#include <list>
#include <memory>
#include <set>
#include <span>

namespace Corvane::Render
{

class RenderBuffer;
class RenderMaterial;
class RenderTexture;

/// An array texture whose layers are lent to textures of one format, size and number of levels.
struct TexturePool
{
    TextureShape shape; // its depth is the number of layers
    uint32_t name = 0;
    Core::IDSystem layers;
    std::set<TextureStorage*> tenants;
    std::map<SamplerState, int> bindings;
};

/// Gives textures their handles, and makes handles work in draws. There is one, on the rendering thread.
///
/// With `GL_ARB_bindless_texture` a handle is the driver's. Without it, a handle names a layer of a pool and a
/// *binding*: that pool with a sampler. A few texture units take the bindings that a draw needs, and a table tells
/// `Textures.glsl` which has which. Drawing code is the same for both:
///
///     pools.BeginPass();
///     for (const auto& light : visible) pools.Pin(light->shadowhandle); // probes' maps and decals' materials too
///     for (const Surface& surface : batch)
///     {
///         if (!pools.Add(surface.materials)) // the units are full
///         {
///             pools.Bind();
///             DrawUpTo(surface);
///             pools.Add(surface.materials); // the first one after `Bind` never fails
///         }
///     }
///     pools.Bind();
///     DrawTheRest();
///
/// What a single draw cannot get reads as absent, and is reported once.
class TexturePools
{
public:
    // As in Textures.glsl.
    static constexpr int FIRST_PROBE_UNIT = 10, PROBE_UNITS = 3;
    static constexpr int FIRST_ENVIRONMENT_UNIT = 13;
    static constexpr int FIRST_SHADOW_UNIT = 16, SHADOW_UNITS = 4;
    static constexpr int FIRST_IMAGE_UNIT = 20, IMAGE_UNITS = 12;
    static constexpr int TABLE_BINDING = 7; // of the uniform buffers
    static constexpr int MOST_BINDINGS = 2000;

    static TexturePools& Get();

    /// Once, with the first context current, before any texture is made or any shader compiled.
    void Start(bool bindless);
    bool IsBindless() const { return bindless; }
    bool IsSoftware() const { return software; }                    ///< the driver draws without a GPU
    const std::string& GetShaderDefines() const { return defines; } ///< the lines that `Textures.glsl` needs

    void SetAnisotropy(float value); ///< the materials get new handles
    int GetAnisotropy() const { return anisotropy; }

    // Drawing.
    void BeginPass();          ///< nothing is pinned or added
    void Pin(uint64_t handle); ///< for every draw of the pass
    void Pin(const RenderMaterial& material);
    bool Add(std::span<const uint64_t> handles); ///< to the next draw; false, adding none, when it must be drawn first
    bool Add(uint64_t handle) { return Add({ &handle, 1 }); }
    bool Add(std::span<const RenderMaterial* const> materials); ///< null ones are passed over
    void Bind();                                                ///< in the current context, right before the draw
    void BindImages(); ///< the same for shaders that read neither shadows nor cubes: it leaves the units below 20 alone

    /// Binds the world's maps to their units, and tells the shaders of them with the next `Bind`. Null is none.
    void BindEnvironment(RenderTexture* brdf, RenderTexture* diffuse, RenderTexture* specular);

    /// Every handle works without `Pin` and `Add`: `Bind` is all that is needed. Ask after the handles have been taken.
    bool HasRoomForAll() const { return unplaced == 0; }

    /// The size that a new shadow map should have: the wanted one, or the nearest that has room when there is no unit
    /// for one more pool.
    iVec2 FitShadowMapSize(const iVec2& wanted);

    // For RenderTexture.
    std::unique_ptr<TextureStorage> CreateStorage(const TextureShape& shape); ///< empty when the driver refuses
    void Retire(std::unique_ptr<TextureStorage> storage); ///< from any thread; it is freed with the released objects
    void Delete(std::unique_ptr<TextureStorage> storage); ///< at once; may leave another context current
    void Trim(); ///< after some were freed: pools that hold little by now give back their room
    uint64_t GetHandle(TextureStorage& storage, const SamplerState& state);
    uint32_t GetSampler(const SamplerState& state);

    Core::WeakSet<RenderTexture> sampled; // the textures whose handles follow the anisotropy
    Core::WeakSet<RenderBuffer> drawn;    // the buffers whose framebuffers keep the old copy of a pool that has grown

    size_t CountPools() const { return pools.size(); }
    uint64_t largestpool = 512 << 20; // bytes beyond which a pool does not grow

private:
    /// A pool with a sampler.
    struct Binding
    {
        TexturePool* pool = nullptr; // null while the number is free
        uint32_t sampler = 0;
        int group = 0;
        int unit = -1;       // within its group
        uint64_t needed = 0; // the last draw that asked for it
        bool pinned = false;
    };

    /// Whose unit a binding may take.
    enum class Claim
    {
        FREE,
        IDLE,   // of one that the next draw does not need
        PINNED, // or of one that is only pinned
    };

    /// The units for one kind of sampler.
    struct UnitGroup
    {
        int first;
        std::vector<int> bindings; // 0 where a unit is free
    };

    bool MoveIntoPool(TextureStorage& storage, bool keeppixels);
    bool TakeLayers(TexturePool& pool, TextureStorage& storage);
    bool Grow(TexturePool& pool, int layers);
    bool Resize(TexturePool& pool, int layers);
    int CountMostLayers(const TexturePool& pool) const;
    void SetName(TextureStorage& storage, uint32_t name);
    uint64_t MakePoolHandle(TextureStorage& storage, SamplerState state);
    void Free(TextureStorage& storage);
    void FreePool(TexturePool& pool);
    int GetBinding(TexturePool& pool, const SamplerState& state);
    uint64_t MakeBindlessHandle(TextureStorage& storage, const SamplerState& state);
    void MakeHandlesResident();
    void EndResidency(const TextureStorage& storage); ///< may leave another context current

    int FindBinding(uint64_t handle) const;
    bool Need(uint64_t handle);
    bool Place(int number, Claim claim);
    void PlacePins();
    void SetUnit(int number, int unit);
    void ReportShortage();
    void BindTable();
    std::vector<uint32_t> MakeTable() const;
    void BindGroup(const UnitGroup& group) const;

    bool bindless = false, software = false;
    std::string defines;
    int anisotropy = 1, largestanisotropy = 1, mostlayers = 2048;
    uint64_t revisions = 0;
    bool hasfreed = false; // layers of a pool, since the last Trim
    std::map<SamplerState, uint32_t> samplers;
    std::list<TexturePool> pools;

    std::vector<Binding> bindings = std::vector<Binding>(1); // 0 is none
    UnitGroup groups[3] = { { FIRST_IMAGE_UNIT, std::vector<int>(IMAGE_UNITS) },
                            { FIRST_SHADOW_UNIT, std::vector<int>(SHADOW_UNITS) },
                            { FIRST_PROBE_UNIT, std::vector<int>(PROBE_UNITS) } };
    int unplaced = 0; // bindings without a unit
    std::vector<int> pins;
    uint64_t draw = 1;
    bool drawempty = true, shortagereported = false;
    bool tablechanged = true;
    uint32_t tablebuffer = 0;

    std::array<uint32_t, 4> environment = {};

    // With bindless textures.
    std::set<uint64_t> livehandles, floatcubes;
    std::map<ContextId, std::vector<uint64_t>> notresident;
};

}
