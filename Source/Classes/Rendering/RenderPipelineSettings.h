#pragma once

#include "Rendering/ShaderVariant.h"

#include <cstdint>
#include <memory>

namespace Corvane::Render
{

class RenderShaderFamily;

// The numbers are OpenGL's.
constexpr uint32_t FRONTFACE_CW = 0x0900, FRONTFACE_CCW = 0x0901;
constexpr uint32_t POLYGONMODE_LINE = 0x1B01, POLYGONMODE_FILL = 0x1B02;

/// The state that one draw call needs. It is also the key by which draws are grouped and ordered: by layer, then the
/// unsorted ones by state, opaque before blended, then the sorted ones from far to near.
struct RenderPipelineSettings
{
    /// A total order, whatever the depths are and whichever families have died.
    bool operator<(const RenderPipelineSettings& other) const;

    bool HasStateOf(const RenderPipelineSettings& other) const; ///< whatever the depths are: one call can draw both

    bool IsMirrored() const { return frontFace != FRONTFACE_CCW; }
    VertexVariant GetVertexVariant() const
    {
        return subVariantA ? VertexVariant::ANIMATION : subVariantB ? VertexVariant::PARTICLES : VertexVariant::PLAIN;
    }

    // A material's.
    std::weak_ptr<RenderShaderFamily> shaderFamily;
    uint64_t familyNumber = 0; // stands for the family in the order; 0 without one
    bool depthTest = true;
    bool depthWrite = true;
    bool alphaMask = false;
    bool blend = false;
    bool forceFill = false; // filled under a wireframe camera too
    bool cullBackFaces = true;
    bool lightBackFaces = false;
    bool tessellation = false; // of a material: wished for; of a batch: drawn as patches
    uint32_t polygonMode = POLYGONMODE_FILL;

    // Filled in for each batch.
    uint32_t frontFace = FRONTFACE_CCW; // turned for instances whose matrix mirrors
    int32_t variant = 1;                // how many materials the mesh blends
    int32_t primitiveSize = 3;          // vertices of a primitive or a patch
    bool subVariantA = false;           // the vertex stage for skinned meshes
    bool subVariantB = false;           // the one for particles
    bool depthSorted = false;
    int32_t sortLayer = 0;
    float sortDepth = 0;
};

}
