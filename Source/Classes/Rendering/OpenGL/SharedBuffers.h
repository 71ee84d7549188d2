#pragma once

#include "Rendering/OpenGL/GPUBuffer.h"

#include <array>

namespace Corvane::Render
{

/// Where shaders find their storage buffers.
enum StorageBinding : int
{
    STORAGE_INSTANCES,     // of the visibility list
    STORAGE_NODES,         // the world block, then the nodes' records
    STORAGE_MATERIALS,     // their blocks, by slot
    STORAGE_LIGHTGRID,     // of the visibility list
    STORAGE_BONES,         // the newer pose
    STORAGE_PREVIOUSBONES, // the one before
    STORAGE_PRIMITIVES,    // the meshes' values for each primitive
    STORAGE_SPARE,
    STORAGE_COUNT,
};

/// The buffers that all drawing reads: every mesh, node and material lies in them, so that draws bind nothing.
struct SharedBuffers
{
    void Initialize();

    // Both for the current context and its vertex array.
    static void DescribeVertices();
    void Bind() const;

    /// Keeps the pose before it.
    void SetBones(std::span<const std::byte> pose);

    std::array<GPUBuffer, STORAGE_COUNT> storage;
    GPUBuffer vertices; // of GPUVertex
    GPUBuffer indices;  // of 32 bits
    GPUBuffer draws;    // the visibility list's draw records

    /// Laid out like `indices`, but vertices in one place all count as the first of them: a program that reads only
    /// positions shades 8 corners of a box and not 24. Kept for a software driver alone.
    GPUBuffer weldedindices;

private:
    /// A software driver reads textures five times as fast as storage buffers, so there the first buffers are also
    /// offered as textures of 16-byte rows, from this unit on.
    static constexpr int FIRST_ROW_UNIT = 32;
    std::array<uint32_t, STORAGE_BONES + 1> rowtextures{};
};

}
