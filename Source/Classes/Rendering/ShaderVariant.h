#pragma once

#include <compare>
#include <cstdint>

namespace Corvane
{

enum ShaderStage : int32_t
{
    STAGE_VERTEX,
    STAGE_TESSCONTROL,
    STAGE_TESSEVALUATION,
    STAGE_GEOMETRY,
    STAGE_FRAGMENT,
    STAGE_COMPUTE,
};

constexpr int SHADER_STAGE_COUNT = 6;

enum class ShaderPass : int32_t
{
    BASE,
    DEPTH,
    SHADOW,
    TRANSPARENCY,
};

/// Where a vertex stage takes its positions from.
enum class VertexVariant : int32_t
{
    PLAIN,
    ANIMATION,
    MESHLAYER,
    PARTICLES,
};

/// Which program of a shader family is meant.
struct ShaderVariant
{
    static constexpr int FRAGMENT_COUNT = 4;

    bool masked = false;
    int primitive = 1; // 1 for "default", 3 for "triangles", 4 for "quads"
    ShaderPass pass = ShaderPass::BASE;
    VertexVariant vertex = VertexVariant::PLAIN;
    bool transparent = false;
    bool persurface = false; // the file's "dynamic" group: textures are bound for each surface
    int fragment = 0;        // the number of materials of the mesh, less one

    auto operator<=>(const ShaderVariant&) const = default;
};

}
