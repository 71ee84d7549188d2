/*
 * Turns the surface batches of a view into sorted draws and writes them to the arrays of the
 * VisibilityList. Each batch that can be drawn gets a pipeline key; sorting by pass and key brings
 * equal states together, so that neighbours can share one shader batch. The views of a list append
 * to the same arrays, which is why shader batches, records and light indices are found by offsets
 * taken just before each append.
 */
#include "Rendering/Culling/ViewBuilder.h"

#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace Corvane::Culling
{

using namespace Render;

namespace
{

// A terrain tile has a mesh of each kind.
constexpr int ONLY_WITHOUT_TESSELLATION = 3, ONLY_WITH_TESSELLATION = 4;

constexpr int32_t SKY_ORDER = -1;

/// In one draw record, so that a driver can be told to begin with the pixels of a crowd before it has all its vertices.
constexpr size_t MOST_INSTANCES = 2048;

/// Slot 0 holds the default block.
uint32_t GetMaterialId(const RenderMaterial* material)
{
    // A missing material and a negative index both end up at slot 0.
    return material ? std::max(material->GetIndex(), 0) : 0;
}

/// Quads that are not drawn as patches have their triangles in a second range.
bool IsTriangulated(const RenderMesh& mesh, const RenderPipelineSettings& key)
{
    return mesh.primitivesize == 4 && !key.tessellation;
}

uint32_t CountIndices(const RenderMesh& mesh, const RenderPipelineSettings& key)
{
    return IsTriangulated(mesh, key) ? mesh.secondindexcount : mesh.indexcount;
}

/// Meshes with the same lie side by side in a batch, so that one program of a software driver serves them all.
uint32_t GetFeatures(const RenderMesh& mesh)
{
    uint32_t features = 0;
    for (const auto& material : mesh.materials)
        if (material) features |= material->GetFeatures();
    return features;
}

/// Not every family has programs for patches: the unlit one has none, and no other for particles.
bool DrawsPatches(const RenderPipelineSettings& key, int corners)
{
    const ShaderVariant variant{ .masked = key.alphaMask, .primitive = corners, .vertex = key.GetVertexVariant() };
    const auto family = key.shaderFamily.lock();
    return family && family->ChooseShader(variant, true);
}

/// See-through things at one depth, such as the sprites of a flat game.
bool LieLevel(const RenderPipelineSettings& a, const RenderPipelineSettings& b)
{
    return a.depthSorted && b.depthSorted && a.sortLayer == b.sortLayer && a.sortDepth == b.sortDepth;
}

void AddSaturating(int& counter, int64_t amount)
{
    // The sum is made in 64 bits and then capped: 2147483000 plus 1000 gives 2147483647 instead of
    // wrapping to a negative number.
    counter = static_cast<int>(std::min<int64_t>(counter + amount, INT32_MAX));
}

}

// The order of equals must not follow the walk: surfaces in one plane would flicker as entities change their cells.
bool ViewBuilder::Draw::operator<(const Draw& other) const
{
    if (batch->pass != other.batch->pass) return batch->pass < other.batch->pass;
    // depthTest is swapped between the two sides, so a draw that tests depth compares as smaller
    // and comes first. With equal serials the address decides, which is the batch's position in
    // surfaceBatches.
    if (LieLevel(key, other.key)) // the later made on top, whatever their states; but what ignores depth lies over both
        return std::tie(other.key.depthTest, batch->serial, batch) <
               std::tie(key.depthTest, other.batch->serial, other.batch);
    if (key < other.key) return true;
    if (other.key < key) return false;
    // Features come after the whole key, so they group meshes without splitting a run of equal
    // state.
    return std::tie(features, batch->serial) < std::tie(other.features, other.batch->serial);
}

ViewBuilder::ViewBuilder(VisibilityList& list, CameraVisibilityList& view, const RenderWorld& world,
                         const std::shared_ptr<RenderMaterial>& defaultmaterial)
    : list(list), view(view), camera(*view.camera), world(world), defaultMaterial(defaultmaterial)
{
}

void ViewBuilder::Build()
{
    (camera.IsLight() ? list.stats.shadows : list.stats.cameras)++;
    // AddSurface and MakeKey read this to choose meshes and keys, so it must be set before the
    // first surface is added.
    view.tessellation = GetTessellation();

    // The sky is appended to surfaceBatches, which may move the whole vector. It must be there
    // before the loop below, because each Draw keeps a pointer to its batch.
    AddSky();
    draws.reserve(view.surfaceBatches.size());
    for (const SurfaceBatch& batch : view.surfaceBatches) AddSurface(batch);

    // Sorting addresses spares moving a key and a shared pointer with each swap. draws must not
    // grow from here on, or the addresses would dangle.
    std::vector<const Draw*> order(draws.size());
    std::ranges::transform(draws, order.begin(), [](const Draw& draw) { return &draw; });
    std::ranges::sort(order, [](const Draw* a, const Draw* b) { return *a < *b; });
    for (const Draw* draw : order) Write(*draw);

    if (view.lightIndices.empty()) return;
    // Taken before the insert: if earlier views left 300 indices, those of this view begin at 300.
    view.lightIndexOffset = static_cast<uint32_t>(list.lightIndices.size());
    list.lightIndices.insert(list.lightIndices.end(), view.lightIndices.begin(), view.lightIndices.end());
}

// A shadow is displaced like the picture that it falls into; a lamp's like the finest of all.
float ViewBuilder::GetTessellation() const
{
    // NaN in a camera means that it has no value of its own and follows the world.
    const auto factorof = [this](const RenderCamera& eye)
    { return std::isnan(eye.tessellation) ? world.tessellation : eye.tessellation; };

    if (!camera.IsLight()) return factorof(camera);
    if (const auto owner = static_cast<const RenderLight&>(camera).followCamera.lock()) return factorof(*owner);
    float finest = 0;
    // This follows the camera of each view in the list, so all of them must be locked before the
    // first view is built. Eyes with 0.5 and 2 give 2; without an eye the result is 0, which means
    // no tessellation.
    for (const auto& other : list.cameras)
        if (!other->camera->IsLight()) finest = std::max(finest, factorof(*other->camera));
    return finest;
}

void ViewBuilder::AddSky()
{
    if (!world.HasBackground() || !world.skyBox || !world.skyBox->materials[0]) return;
    if (!camera.skybox || !(camera.clearMode & CLEAR_COLOR)) return;
    SurfaceBatch& batch = view.surfaceBatches.emplace_back();
    batch.mesh = world.skyBox;
    batch.order = SKY_ORDER;
    // Read before the push below, since it is the index that the new entry will take. The sky
    // needs that one instance because it is written like other batches.
    batch.first = static_cast<uint32_t>(view.instances.size());
    batch.count = 1;
    view.instances.push_back(0); // no node has that id
}

void ViewBuilder::AddSurface(const SurfaceBatch& batch)
{
    auto mesh = batch.mesh.lock();
    if (!mesh || !mesh->HasGeometry()) return;
    // Of a tile's two meshes this drops the one that does not suit the view, or both would be
    // drawn over each other.
    if (mesh->terrainvalue == (view.tessellation > 0 ? ONLY_WITHOUT_TESSELLATION : ONLY_WITH_TESSELLATION)) return;
    auto key = MakeKey(batch, *mesh);
    // The count needs the finished key, because its tessellation flag decides which index range of
    // a quad mesh is used.
    if (!key || CountIndices(*mesh, *key) == 0) return;
    if (key->blend && camera.refraction) view.refractionNeeded = true;
    const uint32_t features = GetFeatures(*mesh);
    // The features were read beforehand because the mesh is moved here. The Draw now keeps it
    // alive until it is written.
    draws.push_back({ std::move(*key), &batch, std::move(mesh), features });
}

std::optional<RenderPipelineSettings> ViewBuilder::MakeKey(const SurfaceBatch& batch, const RenderMesh& mesh) const
{
    // The first material sets the state of the whole mesh. If its shader family is gone, just the
    // family and its number are borrowed from the default material; the other settings stay.
    const RenderPipelineSettings fallback = defaultMaterial ? defaultMaterial->settings : RenderPipelineSettings();
    RenderPipelineSettings key = mesh.materials[0] ? mesh.materials[0]->settings : fallback;
    if (key.shaderFamily.expired())
    {
        if (fallback.shaderFamily.expired()) return {};
        key.shaderFamily = fallback.shaderFamily;
        key.familyNumber = fallback.familyNumber;
    }
    key.sortLayer = batch.order;
    key.depthSorted = batch.sorted;
    key.sortDepth = batch.depth;
    key.subVariantA |= mesh.skinned;
    key.subVariantB |= mesh.particles;
    // DrawsPatches looks up the key's shader family, so that must be settled above. Points and
    // lines, with fewer than 3 corners, are never tessellated.
    key.tessellation = view.tessellation > 0 && mesh.primitivesize >= 3 && mesh.UsesTessellation() &&
                       DrawsPatches(key, mesh.primitivesize);
    // Depends on the tessellation flag just set: a quad keeps 4 corners as a patch and becomes 3
    // otherwise.
    key.primitiveSize = IsTriangulated(mesh, key) ? 3 : mesh.primitivesize;
    key.variant = mesh.CountMaterials();
    // -1 leaves the choice to the material; other values override it for all that this camera
    // draws.
    if (camera.backfaceCulling != -1) key.cullBackFaces = camera.backfaceCulling != 0;
    if (batch.mirrored && !mesh.particles)
        key.frontFace = FRONTFACE_CW; // particles lie in the world, not in their node
    return key;
}

void ViewBuilder::Write(const Draw& draw)
{
    const auto instances = std::span(view.instances).subspan(draw.batch->first, draw.batch->count);
    // 5000 instances become records of 2048, 2048 and 904.
    for (size_t first = 0; first < instances.size(); first += MOST_INSTANCES)
        WriteRecord(draw, instances.subspan(first, std::min(instances.size() - first, MOST_INSTANCES)));
    // Once for the whole batch, as it multiplies by all its instances; per record, large crowds
    // would count several times.
    Count(draw);
}

void ViewBuilder::WriteRecord(const Draw& draw, std::span<const uint16_t> instances)
{
    const RenderMesh& mesh = *draw.mesh;
    const auto& material = mesh.materials[0] ? mesh.materials[0] : defaultMaterial;

    auto& batches = view.shaderBatches[draw.batch->pass];
    // Only the last shader batch of the pass is compared, so equal states merge just when the sort
    // made them neighbours. As the pass is sorted first, no other pass puts records in between,
    // and a start with a count is enough to name them.
    if (batches.empty() || !batches.back().settings.HasStateOf(draw.key))
    {
        batches.push_back({ draw.key, {}, static_cast<uint32_t>(list.drawRecords.size()), 0 });
        list.stats.pipelines++;
    }
    // Replaced with each record, so the batch ends up with the material of its last one.
    batches.back().material = material;
    batches.back().recordCount++;

    // baseInstance counts 16-bit words and points at the block that WriteInstances appends below,
    // so the record has to be made first. primitiveCount goes by the mesh's first index range: 24
    // indices of quads are 6, even when triangles from the second range are drawn.
    list.drawRecords.push_back({
        .count = CountIndices(mesh, draw.key),
        .instanceCount = static_cast<uint32_t>(instances.size()),
        .firstIndex = static_cast<uint32_t>(IsTriangulated(mesh, draw.key) ? mesh.secondindexstart : mesh.indexstart),
        .baseVertex = mesh.vertexstart,
        .baseInstance = static_cast<uint32_t>(list.instanceData.size()),
        .materialId = GetMaterialId(mesh.materials[0].get()),
        .extraData = static_cast<uint32_t>(std::max(mesh.primitivedatastart, 0)),
        .primitiveCount = static_cast<uint32_t>(mesh.indexcount / mesh.primitivesize),
        .surfaceFlags = mesh.flags,
    });
    list.meshes.push_back(draw.mesh);
    list.materials.push_back(material);
    WriteInstances(MakeHeader(draw), instances);
}

InstanceHeader ViewBuilder::MakeHeader(const Draw& draw)
{
    InstanceHeader header;
    // Slots without a material get 0, the default block.
    for (int slot = 0; slot < RenderMesh::MATERIAL_SLOTS; slot++)
        header.materialIds[slot] = static_cast<uint16_t>(GetMaterialId(draw.mesh->materials[slot].get()));
    header.materialId = header.materialIds[0];
    header.materialCount = draw.key.variant;
    header.surfaceFlags = static_cast<uint16_t>(draw.mesh->flags);
    return header;
}

void ViewBuilder::WriteInstances(const InstanceHeader& header, std::span<const uint16_t> instances)
{
    constexpr size_t HEADER_WORDS = sizeof(InstanceHeader) / sizeof(uint16_t), ALIGNMENT = 8;

    const size_t start = list.instanceData.size();
    // The ids are rounded up to a multiple of 8 words, and resize fills the rest with zeros: 10
    // instances take 16 words, the last 6 of them 0.
    list.instanceData.resize(start + HEADER_WORDS + (instances.size() + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT);
    // Taken after the resize, which may have moved the data.
    uint16_t* block = list.instanceData.data() + start;
    std::memcpy(block, &header, sizeof header);
    std::ranges::copy(instances, block + HEADER_WORDS);
}

void ViewBuilder::Count(const Draw& draw)
{
    RenderStats& stats = list.stats;
    const int64_t instances = draw.batch->count;
    // Multiplied in 64 bits: 3 instances of a triangle mesh with 300 indices are 300 polygons.
    const int64_t polygons = instances * (draw.mesh->indexcount / draw.mesh->primitivesize);
    stats.meshbatches++;
    AddSaturating(stats.instances, instances);
    AddSaturating(stats.vertices, instances * draw.mesh->vertexcount);
    // A shadow's polygons are multiplied by the light's number of faces and kept apart from those
    // of the picture.
    if (camera.IsLight())
        AddSaturating(stats.shadowpolygons, polygons * static_cast<const RenderLight&>(camera).CountFaces());
    else
        AddSaturating(stats.polygons, polygons);
}

}
