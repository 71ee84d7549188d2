#pragma once

#include <cstdint>

namespace Corvane::Core
{

/// What the octree remembers in an entity that it holds. Only `OctreeNode` touches it.
class OctreeEntry
{
    friend class OctreeNode;

    static constexpr uint32_t NONE = UINT32_MAX;

    uint32_t position = NONE;      // among the entities of its cell
    uint32_t lightposition = NONE; // among the cell's light holders
    bool queued = false;           // its mirror has yet to hear of the cell
};

}
