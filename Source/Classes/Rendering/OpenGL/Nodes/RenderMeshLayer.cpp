#include "Rendering/OpenGL/Nodes/RenderMeshLayer.h"

#include "Math/Math.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderTerrain.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Rendering/TerrainRecords.h"

#include <bit>

namespace Corvane::Render
{

namespace
{

using Record = RenderMeshLayer::Record;

enum StorageBinding
{
    BINDING_RECORDS = 8,
    BINDING_CELLS,
    BINDING_TABLE,
    BINDING_TRANSFORMS,
};

enum TextureUnit
{
    UNIT_HEIGHTS,
    UNIT_VISIBILITY,
    UNIT_VARIATIONS,
};

/// The head of a variation in the table.
struct TableEntry
{
    struct Level
    {
        uint32_t first = 0, count = 0; // of its record numbers in the table
    };

    uint32_t earlierRecords = 0;
    uint32_t levelCount = 0;
    Vec3 lodRange; // squared, like the view distance
    float viewDistance = 0;
    MeshLayerAlignment alignment{};
    uint32_t shadow = 0;
    std::array<Level, 4> levels;
};

constexpr size_t ENTRY_WORDS = 16;
static_assert(sizeof(TableEntry) == ENTRY_WORDS * sizeof(uint32_t) && sizeof(Record) == 44);

/// A mesh of one level of one variation.
struct MeshDraw
{
    RenderPipelineSettings settings;
    const RenderMaterial* material;
    Record record;
    size_t listed; // the place of its number in the table
};

float Square(float distance)
{
    return distance < 0 ? 0 : distance * distance;
}

/// Empty when it has nothing to draw for this camera.
std::optional<MeshDraw> MakeDraw(const RenderMesh& mesh, const RenderCamera& camera)
{
    const RenderMaterial* fallback = RenderingThreadManager::Get().defaultmaterial.get();
    const RenderMaterial* material = mesh.materials[0] ? mesh.materials[0].get() : fallback;
    const bool quads = mesh.primitivesize == 4;
    const int start = quads ? mesh.secondindexstart : mesh.indexstart;
    if (!fallback || !mesh.HasGeometry() || start < 0) return {};
    if (camera.IsLight()) static_cast<const RenderLight&>(camera).Follow(*material);
    if (camera.IsLight() && !material->shadow) return {};

    MeshDraw draw{ material->settings, material, {}, 0 };
    if (draw.settings.shaderFamily.expired())
    {
        draw.settings.shaderFamily = fallback->settings.shaderFamily;
        draw.settings.familyNumber = fallback->settings.familyNumber;
    }
    draw.settings.tessellation = false;
    draw.settings.primitiveSize = quads ? 3 : mesh.primitivesize;
    if (camera.backfaceCulling != -1) draw.settings.cullBackFaces = camera.backfaceCulling != 0;
    draw.record.count = quads ? mesh.secondindexcount : mesh.indexcount;
    draw.record.firstIndex = start;
    draw.record.baseVertex = mesh.vertexstart;
    draw.record.materialId = std::max(material->GetIndex(), 0);
    return draw;
}

/// Shadows show the instances and the levels that their camera sees.
Vec3 GetViewpoint(const RenderCamera& camera)
{
    const auto followed = camera.IsLight() ? static_cast<const RenderLight&>(camera).followCamera.lock() : nullptr;
    return (followed ? *followed : camera).matrix.GetTranslation();
}

uint64_t GetLargestStorage()
{
    static const GLint64 bytes = []
    {
        GLint64 limit = 0;
        glGetInteger64v(GL_MAX_SHADER_STORAGE_BLOCK_SIZE, &limit);
        return limit;
    }();
    return bytes;
}

}

void RenderMeshLayer::SetGrid(InstanceGrid cells)
{
    grid = std::move(cells);
    transformBuffer.Release(); // OpenGL may not have started
}

float RenderMeshLayer::GetMaxViewDistance(bool light) const
{
    float distance = 0;
    for (const SubLayer& subLayer : subLayers)
        if (subLayer.shadow || !light) distance = std::max(distance, subLayer.viewDistance);
    return distance;
}

bool RenderMeshLayer::Cull(RenderShader& program, const RenderCamera& camera, int face, const RenderTerrain& terrain)
{
    const float distance = GetMaxViewDistance(camera.IsLight());
    const Mat4 frame = InstanceGrid::GetFrame(terrain.matrix);
    heightTexture = terrain.material->textures[TERRAINSLOT_HEIGHTS];
    terrainId = terrain.id;
    if (!(camera.GetRenderLayers() & renderLayers) || distance == 0 || !IsFinite(frame) || terrainId < 0) return false;
    for (const auto& texture : { visibilityTexture, layerTexture })
        if (!texture || texture->GetName() == 0) return false;

    grid.resolution = terrain.resolution;
    grid.scale = terrain.matrix.GetScale();
    const Vec3 viewpoint = GetViewpoint(camera), local = frame.Inverse() * viewpoint;
    const Vec2 center(local.x, local.z);
    const InstanceGrid::Cells window = grid.GetCells(center - Vec2(distance), center + Vec2(distance));
    const iVec2 size = window.end - window.first;
    if (size.x < 1 || size.y < 1) return false;

    BuildBatches(camera, size.x * size.y);
    if (groups.empty() || !PrepareBuffers(size.x * size.y) || !program.Use()) return false;
    if (frame.Determinant() < 0)
        for (Group& group : groups) group.settings.frontFace = FRONTFACE_CW;

    program.SetUniform("CameraID", camera.id);
    program.SetUniform("PassIndex", face);
    program.SetUniform("cameraislight", uint32_t(camera.IsLight()));
    program.SetUniform("lodposition", viewpoint);
    Dispatch(program, window);
    return true;
}

/// Anew for each view: that costs next to nothing, and no record can lag behind its mesh or its material.
void RenderMeshLayer::BuildBatches(const RenderCamera& camera, uint32_t cells)
{
    std::vector<MeshDraw> draws;
    const size_t listStart = subLayers.size() * ENTRY_WORDS;
    table.clear();
    for (uint32_t slot = 0; const SubLayer& subLayer : subLayers)
    {
        const Vec3& range = subLayer.lodRange;
        TableEntry entry{ uint32_t(draws.size()),
                          uint32_t(subLayer.lods.size()),
                          Vec3(Square(range.x), Square(range.y), Square(range.z)),
                          Square(subLayer.viewDistance),
                          subLayer.alignment,
                          subLayer.shadow,
                          {} };
        for (size_t level = 0; level < subLayer.lods.size(); ++level, ++slot)
        {
            entry.levels[level].first = listStart + draws.size();
            for (const auto& mesh : subLayer.lods[level])
            {
                std::optional<MeshDraw> draw = MakeDraw(*mesh, camera);
                if (!draw) continue;
                draw->record.baseInstance = slot * cells;
                draw->record.alignment = subLayer.alignment;
                draw->listed = listStart + draws.size();
                draws.push_back(std::move(*draw));
                ++entry.levels[level].count;
            }
        }
        std::ranges::copy(std::bit_cast<std::array<uint32_t, ENTRY_WORDS>>(entry), std::back_inserter(table));
    }

    std::ranges::stable_sort(draws, std::less(), &MeshDraw::settings);
    table.resize(listStart + draws.size());
    groups.clear();
    drawRecords.clear();
    for (const MeshDraw& draw : draws)
    {
        const auto number = static_cast<uint32_t>(drawRecords.size());
        if (groups.empty() || groups.back().settings < draw.settings) groups.push_back({ draw.settings, number, {} });
        groups.back().materials.push_back(draw.material);
        drawRecords.push_back(draw.record);
        table[draw.listed] = number;
    }
}

/// Each level of each variation has room for all cells of the window.
bool RenderMeshLayer::PrepareBuffers(uint64_t cells)
{
    uint64_t bytes = 0;
    for (const SubLayer& subLayer : subLayers) bytes += subLayer.lods.size() * cells * sizeof(uint32_t);
    const uint64_t limit = std::min<uint64_t>(GetLargestStorage(), INT32_MAX);
    if (bytes > limit)
    {
        RenderingThreadManager::Get().AddErrorOnce(u"Error: A mesh layer has too many cells within its view distance");
        return false;
    }
    if (bytes > visibilityBuffer.GetSize()) visibilityBuffer.SetData(nullptr, std::min(bytes + bytes / 8, limit));

    const auto upload = [](GPUBuffer& buffer, const auto& list)
    { buffer.SetData(list.data(), std::span(list).size_bytes()); };
    if (transformBuffer.GetSize() == 0) upload(transformBuffer, grid.GetNoise());
    upload(recordBuffer, drawRecords);
    upload(tableBuffer, table);
    return true;
}

void RenderMeshLayer::Dispatch(RenderShader& program, const InstanceGrid::Cells& window)
{
    Bind(program);
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, BINDING_TABLE, tableBuffer.GetHandle());
    visibilityTexture->Bind(UNIT_VISIBILITY);
    layerTexture->Bind(UNIT_VARIATIONS);
    program.SetUniform("meshbounds", Vec4(bounds.center, bounds.radius));
    program.SetUniform("maxvariations", uint32_t(subLayers.size()));
    program.SetUniform("gridoffset", window.first);
    program.SetUniform("gridend", window.end);

    const iVec2 size = window.end - window.first;
    const iVec3 group = program.GetWorkGroupSize();
    glDispatchCompute((size.x + group.x - 1) / group.x, (size.y + group.y - 1) / group.y, 1);
    glMemoryBarrier(GL_COMMAND_BARRIER_BIT | GL_SHADER_STORAGE_BARRIER_BIT | GL_BUFFER_UPDATE_BARRIER_BIT);
}

void RenderMeshLayer::Bind(RenderShader& shader) const
{
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, BINDING_RECORDS, recordBuffer.GetHandle());
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, BINDING_CELLS, visibilityBuffer.GetHandle());
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, BINDING_TRANSFORMS, transformBuffer.GetHandle());
    heightTexture ? heightTexture->Bind(UNIT_HEIGHTS) : RenderTexture::Unbind(UNIT_HEIGHTS);
    shader.SetUniform("terrainid", terrainId);
    shader.SetUniform("terrainresolution", grid.resolution);
    shader.SetUniform("terrainscale", grid.scale);
    shader.SetUniform("spacing", Vec2(grid.spacing));
}

/// In one call, unless the textures need more units than there are.
void RenderMeshLayer::Draw(RenderShader& shader, const Group& group, bool textured) const
{
    Bind(shader);
    glBindBuffer(GL_DRAW_INDIRECT_BUFFER, recordBuffer.GetHandle());
    TexturePools& pools = TexturePools::Get();
    const auto fits = [&](uint32_t index)
    { return !textured || pools.HasRoomForAll() || pools.Add(std::span(&group.materials[index], 1)); };

    for (uint32_t first = 0, end = 0; first < group.materials.size(); first = end)
    {
        fits(end++); // the first one always does
        while (end < group.materials.size() && fits(end)) ++end;
        pools.Bind();
        const uint32_t record = group.firstRecord + first;
        shader.SetUniform("offset", record);
        glMultiDrawElementsIndirect(GetPrimitiveMode(group.settings.primitiveSize), GL_UNSIGNED_INT,
                                    ToBufferOffset(record * sizeof(Record)), end - first, sizeof(Record));
        ++RenderingThreadManager::Get().drawcalls;
    }
}

std::vector<Record> RenderMeshLayer::ReadRecords() const
{
    std::vector<Record> records(recordBuffer.GetSize() / sizeof(Record));
    if (!records.empty()) glGetNamedBufferSubData(recordBuffer.GetHandle(), 0, recordBuffer.GetSize(), records.data());
    return records;
}

}
