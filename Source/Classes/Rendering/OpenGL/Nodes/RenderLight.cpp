/*
 * Extends the camera to lights, which look at the scene to draw shadow maps. Descriptor changes
 * reach the culling twin, which lists the casters; `PrepareMaps` checks such a list against the
 * cache and creates the textures, and `UpdateMatrices` derives one projection per face.
 * `BuildRecord` packs light, probe or cascade data for the shaders. `age` ties these steps
 * together: it tells whether the map is outdated or left out and what the static cache contains.
 * Whatever makes the cached depths wrong has to go through `DrawAnew`, so that both sides forget
 * them.
 */
#include "Rendering/OpenGL/Nodes/RenderLight.h"

#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingMaterial.h"
#include "Rendering/Culling/LightShape.h"
#include "Rendering/OpenGL/Nodes/RecordValues.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

#include <numbers>

namespace Corvane::Render
{

using Culling::CullingLight;

namespace
{

// What a light type needs: the slots of its record and the flag that its record carries. The type
// is the index into the table, so the rows must keep the enumeration's order.
struct Kind
{
    int slots;
    uint32_t flag;
};

/// By `LightType`.
constexpr Kind KINDS[] = {
    { 14, LIGHTFLAG_DECAL },       { 24, LIGHTFLAG_PROBE }, { 14, LIGHTFLAG_SPOT },
    { 14, LIGHTFLAG_UNKNOWN },     { 14, LIGHTFLAG_BOX },   { 18, 0 },
    { 16, LIGHTFLAG_DIRECTIONAL },
};

/// The axes of the views along +x, -x, +y, -y, +z and -z.
constexpr Mat4 FACES[] = {
    { Vec3(0, 0, -1), Vec3(0, 1, 0), Vec3(1, 0, 0), Vec3() }, { Vec3(0, 0, 1), Vec3(0, 1, 0), Vec3(-1, 0, 0), Vec3() },
    { Vec3(1, 0, 0), Vec3(0, 0, -1), Vec3(0, 1, 0), Vec3() }, { Vec3(1, 0, 0), Vec3(0, 0, 1), Vec3(0, -1, 0), Vec3() },
    { Vec3(1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, 1), Vec3() },  { Vec3(-1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, -1), Vec3() },
};

// `BuildRecord` fills an array of this length without checking, relying on the limit in
// `SetLinkedLight`. Its list of four -1 has to grow along with this number.
constexpr size_t MOST_CASCADES = 4;

float Cosine(float degrees)
{
    // 60 degrees gives 0.5; angles above 180 count as 180 and give -1, so the cosine never rises
    // again.
    return std::cos(std::clamp(degrees, 0.0f, 180.0f) * std::numbers::pi_v<float> / 180);
}

uint64_t GetHandle(const std::shared_ptr<RenderTexture>& texture)
{
    return texture ? texture->GetHandle() : 0;
}

/// A light may begin at 0; a perspective shadow cannot.
Vec2 GetPerspectiveRange(const Vec2& range)
{
    // A range of (0, 50) becomes (0.5, 50); a near plane at 0 would collapse the frustum's edges
    // to nothing.
    return { range.x > 0 ? range.x : range.y / 100, range.y };
}

}

RenderLight::RenderLight() : RenderCamera(std::make_shared<CullingLight>())
{
    recordSlots = sizeof(LightRecord) / NODE_SLOT_SIZE;
    castShadows = true;
    depthPrepass = false;
    clearMode = CLEAR_DEPTH;
    range = descriptor.range;
}

RenderLight::~RenderLight() = default;

std::shared_ptr<CullingLight> RenderLight::GetLightTwin() const
{
    return std::static_pointer_cast<CullingLight>(culling);
}

void RenderLight::Initialize(const std::shared_ptr<RenderWorld>& newworld, LightType type)
{
    // A type without a row is refused before anything is allocated, so later lookups by
    // `descriptor.type` stay inside the table.
    if (type < 0 || type >= std::ssize(KINDS)) return;
    descriptor.type = type;
    // Has to precede the camera's `Initialize`, which allocates the slots.
    recordSlots = KINDS[type].slots;
    SetFlag(NODEFLAG_PROBE, type == LIGHT_PROBE);
    RenderCamera::Initialize(newworld, {});
}

void RenderLight::Release()
{
    linkedLights.clear();
    RenderCamera::Release();
}

void RenderLight::SetDescriptor(const Core::LightDescriptor& value)
{
    Core::LightDescriptor next = value;
    next.type = descriptor.type; // the record was sized for it
    next.renderLight = SelfAs<RenderLight>();
    // The twin gets the values as they came, before an unsound shape is replaced below.
    Post(GetLightTwin(), &CullingLight::SetDescriptor, next);

    // The list that is being drawn still names the light.
    if (!Culling::HasSoundShape(next))
    {
        next.range = descriptor.range;
        next.coneAngles = descriptor.coneAngles;
    }
    // These two belong to the light as it stands; what the caller put there is ignored.
    next.shadowIndex = descriptor.shadowIndex;
    next.renderData = descriptor.renderData;
    // Compared before the move below overwrites the old descriptor.
    const bool reshaped = Differs(next.range, descriptor.range) || Differs(next.coneAngles, descriptor.coneAngles);
    descriptor = std::move(next);
    if (reshaped && age.cache) DrawAnew(); // the cache has the old projection
    range = FiniteOr(descriptor.range);
    // `MakePerspective` divides by the zoom, so it is the reciprocal of the slope: 0.5 gives 2. A
    // result that is not finite keeps the old zoom.
    if (descriptor.type == LIGHT_SPOT) zoom = FiniteOr(1 / Culling::GetShadowSlope(descriptor), zoom);
    if (descriptor.type == LIGHT_BOX) zoom = static_cast<float>(shadowMapSize);
    Changed();
}

void RenderLight::SetStatic(bool value)
{
    if (value == isStatic) return;
    RenderNode::SetStatic(value);
    DrawAnew();
}

void RenderLight::SetShadows(bool value)
{
    if (value == castShadows) return;
    RenderNode::SetShadows(value);
    DropMaps();
    DrawAnew();
}

void RenderLight::SetShadowmapSize(int size)
{
    if (size == shadowMapSize) return;
    shadowMapSize = size;
    // The new size may succeed where the old one failed. An existing map is kept here;
    // `PrepareMaps` replaces it when it can.
    mapRefused = false;
    DrawAnew();
}

void RenderLight::InvalidateShadow()
{
    age.Expire();
    RenderingThreadManager::Get().NoteOutdatedShadow();
    Post(GetLightTwin(), &CullingLight::RequestShadowUpdate);
}

void RenderLight::MarkStaticCacheDrawn(const Culling::CameraVisibilityList& casters)
{
    // The tessellation is kept so that `PrepareMaps` can notice a list that was made with a
    // different one.
    age.cache = { casters.staticCasters, casters.tessellation };
    Post(GetLightTwin(), &CullingLight::MarkStaticShadowsDrawn, casters.staticCasters);
}

void RenderLight::Follow(const RenderMaterial& material) const
{
    if (descriptor.isCascade) return; // drawn anew anyway
    // The command holds the light's twin by shared pointer, so the twin is still there when the
    // command runs.
    CullingLight::GetManager().AddCommand([twin = material.twin, lamp = GetLightTwin()] { twin->AddLamp(*lamp); });
}

void RenderLight::KeepAwake()
{
    if (descriptor.isCascade) InvalidateShadow();
}

void RenderLight::SetMaterial(const std::shared_ptr<RenderMaterial>& material)
{
    decalMaterial = material;
    Changed();
}

void RenderLight::SetProbeTextures(const std::shared_ptr<RenderTexture>& diffuse,
                                   const std::shared_ptr<RenderTexture>& specular)
{
    probeDiffuse = diffuse;
    probeSpecular = specular;
    Changed();
}

void RenderLight::SetLinkedLight(const std::shared_ptr<RenderLight>& cascade)
{
    if (!cascade) return;
    if (linkedLights.size() < MOST_CASCADES) linkedLights.push_back(cascade);
    // The sun owns its cascades, while a cascade refers back through a weak pointer; two shared
    // pointers would keep both alive forever.
    cascade->sun = SelfAs<RenderLight>();
    Post(cascade->GetLightTwin(), &CullingLight::SetLinkedLight, GetLightTwin());
    Changed();
}

void RenderLight::SetOwnerCamera(const std::shared_ptr<RenderCamera>& camera)
{
    followCamera = camera;
    Post(GetLightTwin(), &CullingLight::SetOwnerCamera,
         std::static_pointer_cast<Culling::CullingCamera>(camera ? camera->culling : nullptr));
}

void RenderLight::DrawAnew()
{
    // Clears the cache on both sides before asking for a redraw, so the next list does not count
    // on old depths. The map itself stays in use until then.
    age.cache.reset();
    Post(GetLightTwin(), &CullingLight::ForgetStaticShadows);
    InvalidateShadow();
}

void RenderLight::DropMaps()
{
    // Lets go of the references only, so a caller that kept its own, as `ShrinkMap` does, can
    // still read the texture. It asks for no redraw; callers do that where they need one.
    shadowBuffers = {};
    staticShadowBuffers = {};
    shadowMap = staticShadowMap = nullptr;
    renderTarget = nullptr;
    age.cache.reset();
    mapRefused = false;
    Changed();
}

void RenderLight::GiveUpMaps()
{
    // Freed first, because `DropMaps` clears the pointer.
    if (shadowMap) shadowMap->Free();
    DropMaps();
    DrawAnew();
}

bool RenderLight::TakeMap(RenderLight& other)
{
    // The other light must have a map. It has to match this light's full size, without halvings,
    // and its number of faces.
    if (shadowMap || other.shadowMap->size != iVec3(GetMapSize(0), GetMapSize(0), CountFaces())) return false;
    shadowBuffers = other.shadowBuffers;
    shadowMap = other.shadowMap;
    renderTarget = shadowBuffers[0];
    // The map still shows the other light's casters, so this light stays out until its
    // `UpdateMatrices` takes it back in.
    LeaveOut(true);
    Changed();
    other.DropMaps();
    other.DrawAnew();
    return true;
}

int RenderLight::GetMapSize(int halvings) const
{
    // 2048 halved twice gives 512, and the size never falls below 1 before the spare texels are
    // added.
    return std::max(shadowMapSize >> halvings, 1) + CountSpareTexels();
}

/// Rows that lie a power of two apart share a few lines of a processor's cache, and a software driver waits for memory.
/// A cascade covers as much more as it has more texels, so that these keep their size.
int RenderLight::CountSpareTexels() const
{
    constexpr int PAGE = 1024, CACHE_LINE = 16; // texels
    // Tests the size before halving, so a 2048 map halved once measures 1024 + 16 = 1040.
    return descriptor.isCascade && shadowMapSize % PAGE == 0 && TexturePools::Get().IsSoftware() ? CACHE_LINE : 0;
}

uint64_t RenderLight::CountMapBytes(int halvings) const
{
    // 64 bits from the start, as large maps with six faces exceed an int. A point light at 1024
    // takes 1024 * 1024 * 4 * 6 = 25165824 bytes, and twice that with a cache.
    const uint64_t side = GetMapSize(halvings);
    return side * side * sizeof(float) * CountFaces() * (staticShadowMap ? 2 : 1);
}

int RenderLight::ChooseMapSize() const
{
    return TexturePools::Get().FitShadowMapSize(iVec2(GetMapSize(halvings))).x;
}

void RenderLight::SetHalvings(int value)
{
    // The value is stored even without a map, for the one that is created later. Shrinking happens
    // at once; growing waits for `PrepareMaps`.
    if (std::exchange(halvings, value) == value || !shadowMap) return;
    if (const int size = ChooseMapSize(); size < shadowMap->size.x) ShrinkMap(size);
    DrawAnew();
}

/// What it shows stays, only coarser.
void RenderLight::ShrinkMap(int size)
{
    // Both copies must be taken before `DropMaps` empties the members, and the old texture is
    // freed only after its faces were copied. If no new map could be created, the loop does not
    // run.
    const auto large = shadowMap;
    const FaceBuffers faces = shadowBuffers;
    DropMaps();
    CreateMap(size);
    for (int face = 0; shadowMap && face < CountFaces(); face++) faces[face]->Blit(*shadowBuffers[face], false, true);
    large->Free();
}

bool RenderLight::PrepareMaps(const Culling::CameraVisibilityList& casters)
{
    if (!castShadows || !Culling::HasShadowMap(descriptor.type) || shadowMapSize < 1 || !IsValid()) return false;
    // A list that relies on the cache cannot be drawn once the cache is gone or differs in
    // tessellation. Returning false skips this list, and `DrawAnew` asks for a new one.
    if (casters.usesCache && (!age.cache || age.cache->tessellation != casters.tessellation)) // since they were listed
    {
        DrawAnew();
        return false;
    }
    const int size = GetMapSize(halvings);
    // Changes size only when the pools can give exactly the wanted one. A list that uses the cache
    // must wait, since `DropMaps` would throw that cache away.
    if (shadowMap && shadowMap->size.x != size && ChooseMapSize() == size && !casters.usesCache) DropMaps();
    if (!shadowMap && !mapRefused) CreateMap(ChooseMapSize());
    const bool moving = !casters.shaderBatches[0].empty(); // else the cache would be a copy of the map
    if (casters.holdsStaticCasters && moving) PrepareCache();
    // `UpdateMatrices` places a cascade by this matrix, so the projection matches the casters in
    // the list.
    listedMatrix = casters.lightMatrix;
    return shadowMap != nullptr;
}

void RenderLight::PrepareCache()
{
    if (!shadowMap || staticShadowMap || mapRefused) return;
    // Takes the map's actual size, not the requested one, so that the two match texel for texel.
    staticShadowMap = CreateShadowMap(shadowMap->size.x, 0, staticShadowBuffers);
    mapRefused = !staticShadowMap;
}

void RenderLight::CreateMap(int size)
{
    shadowMap = CreateShadowMap(size, TEXTURE_SHADOW, shadowBuffers);
    // Stays empty when creation fails: the buffers were empty before, and `CreateShadowMap`
    // returns before it fills them.
    renderTarget = shadowBuffers[0];
    mapRefused = GetHandle(shadowMap) == 0; // takes its place in a pool before the next light asks for a size
    Changed();
}

/// No shader reads a cache, so without `TEXTURE_SHADOW` it stays out of the pools.
std::shared_ptr<RenderTexture> RenderLight::CreateShadowMap(int size, int flags, FaceBuffers& faces) const
{
    const int count = CountFaces();
    const auto map = std::make_shared<RenderTexture>();
    map->Initialize(count > 1 ? TEXTURE_2D_ARRAY : TEXTURE_2D, TEXTURE_DEPTH, size, size, count, 0, false, flags,
                    TEXTUREFILTER_LINEAR, 1);
    if (map->GetName() == 0) return nullptr;
    map->SetClampMode(TEXTURECLAMP_UV);
    for (int face = 0; face < count; face++)
    {
        faces[face] = std::make_shared<RenderBuffer>();
        faces[face]->Initialize(TEXTURE_DEPTH, size, size, 0, false, 1, false);
        // One buffer for each layer, so that every face can be drawn and copied by itself.
        faces[face]->SetDepthAttachment(map, face, 0);
    }
    return map;
}

void RenderLight::UpdateMatrices(const iVec2&, bool)
{
    // Comes before the early return, so the light counts again even when its projection stays as
    // it was.
    LeaveOut(false);
    const Mat4& place = descriptor.isCascade ? listedMatrix : matrix; // a fast camera would take it past its casters
    const auto frustum = Culling::GetShadowFrustum(descriptor, place);
    if (!frustum || !Culling::HasShadowMap(descriptor.type)) return; // the last good projection stays
    SetFrustumPlanes(*frustum);
    shadowView = GetShadowView(place);
    // Only a box takes its view from the whole matrix; a point light uses just the position.
    mirrored = descriptor.type == LIGHT_BOX && place.Determinant() < 0;
    // With 16 spare texels on 1024 the factor is 1.015625, so an area 100 wide becomes 101.5625
    // and a texel still covers the same ground.
    const Vec2 area = descriptor.coneAngles * (1 + float(CountSpareTexels()) / static_cast<float>(shadowMapSize));
    projection =
        TurnUpsideDown(descriptor.type == LIGHT_BOX ? MakeOrthographic(Culling::GetShadowedRange(descriptor), area)
                                                    : MakePerspective(GetPerspectiveRange(descriptor.range), zoom, 1));
    // Here the places in `projectionView` stand for faces, so unlike a camera's they hold no
    // matrices of the last frame.
    for (int face = 0; face < CountFaces(); face++)
    {
        Mat4 eye = FACES[face];
        eye.t = matrix.t;
        const Mat4 view = descriptor.type == LIGHT_POINT ? eye.Inverse() : shadowView;
        projectionView[face] = FiniteOr(projection * view, projectionView[face]);
    }
    Changed();
}

void RenderLight::LeaveOut(bool value)
{
    if (!age.LeaveOut(value)) return;
    // The sun's record lists its cascades, so it has to be written again when one drops out or
    // returns.
    if (const auto light = sun.lock()) light->Changed();
}

bool RenderLight::HasLeftMap() const
{
    // There is no division by w, which is 1 in an orthographic projection. A centre at x = 1.2
    // lies outside the map, one at 0.4 inside.
    const Vec3 place = (projectionView[0] * Vec4(matrix.GetTranslation(), 1)).xyz();
    return shadowMap && !age.IsLeftOut() && std::max({ std::abs(place.x), std::abs(place.y), std::abs(place.z) }) > 1;
}

Mat4 RenderLight::GetShadowView(const Mat4& place) const
{
    if (descriptor.type == LIGHT_SPOT) return FiniteOr(Culling::GetAim(place).Inverse());
    return descriptor.type == LIGHT_BOX ? FiniteOr(place.Inverse()) : place;
}

void RenderLight::BuildRecord(std::byte* record)
{
    if (descriptor.type == LIGHT_PROBE)
        WriteRecord(record, GetRecordSize(), MakeProbeRecord());
    else
        WriteRecord(record, GetRecordSize(), MakeLightRecord());

    // Must follow `WriteRecord`, which would overwrite these bytes. Depending on the type, the
    // same place holds six matrices or the ids of the cascades.
    std::byte* matrices = record + offsetof(CameraRecord, projectionView);
    if (descriptor.type == LIGHT_POINT || descriptor.type == LIGHT_PROBE)
        std::memcpy(matrices, projectionView.data(), sizeof projectionView);
    if (descriptor.type == LIGHT_DIRECTIONAL)
    {
        // -1 marks an unused place. Cascades in use move to the front: if the second of three is
        // left out, the ids are first, third, -1, -1.
        std::array<int32_t, MOST_CASCADES> cascades = { -1, -1, -1, -1 };
        size_t count = 0;
        for (const auto& cascade : linkedLights)
            if (!cascade->age.IsLeftOut()) cascades[count++] = cascade->id;
        std::memcpy(matrices, cascades.data(), sizeof cascades);
    }
}

LightRecord RenderLight::MakeLightRecord() const
{
    const bool spot = descriptor.type == LIGHT_SPOT;
    const Vec2 cone = FiniteOr(descriptor.coneAngles);

    LightRecord record;
    record.camera = MakeCameraRecord();
    // With a map, the view that it was set up with counts, even if the light has moved since;
    // without one, the current matrix does.
    record.shadowView = shadowMap ? shadowView : GetShadowView(matrix);
    record.camera.view = FiniteOr(record.shadowView.Inverse());
    record.range = FiniteOr(descriptor.range);
    // A spot stores cosines of its angles, while other types pass the two numbers on unchanged;
    // `zoom` likewise carries the cascade distance for them.
    record.shape = spot ? Vec2(Cosine(cone.x), Cosine(cone.y)) : cone;
    record.zoom = spot ? zoom : FiniteOr(descriptor.cascadeDistance);
    record.shadowIndex = descriptor.shadowIndex;
    record.kind = descriptor.type;
    record.falloff = descriptor.falloff;
    record.shadowMap = GetHandle(shadowMap);
    record.depthLine = GetDepthLine();
    // A missing material and a negative index both become 0.
    record.material = decalMaterial ? std::max(decalMaterial->GetIndex(), 0) : 0;
    record.parameter = descriptor.parameterB;
    record.flags = KINDS[descriptor.type].flag;
    if (descriptor.falloff == LIGHTFALLOFF_LINEAR) record.flags |= LIGHTFLAG_LINEARFALLOFF;
    return record;
}

ProbeRecord RenderLight::MakeProbeRecord() const
{
    // Even faces are the positive directions and odd ones the negative, in the order of `FACES`.
    const auto fade = [this](int face) { return FiniteOr(descriptor.fadeDistances[face]); };

    ProbeRecord record;
    record.light = MakeLightRecord();
    // Replaces the cone and range with the probe's extents, read from the lengths of its axes: a
    // scale of (4, 2, 6) gives the shape (4, 2) and 6 in `range.x`.
    record.light.shape = Vec2(matrix.i.xyz().Length(), matrix.j.xyz().Length());
    record.light.range.x = matrix.k.xyz().Length();
    record.fadePositive = Vec4(fade(0), fade(2), fade(4), 0);
    record.fadeNegative = Vec4(fade(1), fade(3), fade(5), 0);
    record.diffuseMap = GetHandle(probeDiffuse);
    record.specularMap = GetHandle(probeSpecular);
    return record;
}

}
