#pragma once

#include "Math/Vectors/Vec3.h"
#include "Rendering/GPUVertex.h"
#include "Rendering/Mirror.h"

#include <array>
#include <vector>

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Culling
{
class CullingSurface;
}

namespace Corvane::Render
{

class RenderMaterial;

/// A mesh on the rendering thread: its materials, and its ranges in the buffers that all meshes share.
///
///     auto mirror = std::make_shared<RenderMesh>(3);
///     Post(mirror, &RenderMesh::Initialize);
///     Post(mirror, &RenderMesh::Modify, vertices, indices, triangulated, box.min, box.max, values);
///
/// Visibility lists own the meshes that they draw, so a range is given back only when nothing names it any more.
class RenderMesh : public Mirror
{
public:
    static constexpr int MATERIAL_SLOTS = 4;

    explicit RenderMesh(int primitivesize = 3);

    void Initialize();
    void Release() {} ///< carries the last reference to the rendering thread

    /// `secondindices` are the triangles of a mesh of quads. Without vertices or indices there is nothing to draw.
    void Modify(std::vector<GPUVertex> vertices, std::vector<uint32_t> indices, std::vector<uint32_t> secondindices,
                Vec3 min, Vec3 max, std::vector<uint32_t> primitivedata);

    /// Draws the ranges of an equal mesh that is never modified again, until it is modified itself.
    void Adopt(std::shared_ptr<RenderMesh> original);

    void SetMaterial(std::shared_ptr<RenderMaterial> material, int slot);
    void SetRenderLayers(int layers);
    void SetSurfaceFlags(uint32_t value);
    void SetSkinned(bool value);
    void SetTessellated(bool value);
    void SetTerrainValue(int value);

    int CountMaterials() const; ///< up to the last slot that is set; at least 1
    bool UsesTessellation() const;
    bool HasGeometry() const { return vertexcount > 0 && indexcount > 0; }
    int GetVertexCount() const { return vertexcount; }
    int GetIndexCount() const { return indexcount; }

    /// Once, with whatever program is in use.
    void Draw() const;

    const std::shared_ptr<Culling::CullingSurface> surface;
    int primitivesize; // 1 to 4 vertices

    // For the main thread, set by its maker.
    bool common = false;                // there may well be equal ones
    std::shared_ptr<const void> source; // what an original for others was made from

    std::array<std::shared_ptr<RenderMaterial>, MATERIAL_SLOTS> materials; // an empty first slot: the default material
    uint32_t flags = 0;                                                    // bit 0: tessellated
    int renderlayers = -1;
    bool skinned = false, tessellated = false;
    bool particles = false; // its quads are placed by the record of an emitter; set by its maker
    int terrainvalue = 0;   // 3: drawn only without tessellation, 4: only with it
    Vec3 boundsmin, boundsmax;

    // In elements of the shared buffers; -1 without a range.
    int vertexstart = -1, indexstart = -1, secondindexstart = -1, primitivedatastart = -1;
    int vertexcount = 0, indexcount = 0, secondindexcount = 0;

private:
    std::shared_ptr<Core::IDHandle> vertexrange, indexrange, secondindexrange, primitiverange;
    std::shared_ptr<RenderMesh> original; // that has the same ranges
};

}
