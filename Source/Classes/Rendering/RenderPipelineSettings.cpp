/*
 * Orders draws and finds those that one call can share, both by the same two tuples of fields: the
 * pass state, which counts early, and the remaining state, which settles ties last. A field left
 * out of both would make two different states look alike.
 */
#include "Rendering/RenderPipelineSettings.h"

#include <compare>
#include <tuple>

namespace Corvane::Render
{

namespace
{

auto GetPassState(const RenderPipelineSettings& s)
{
    return std::tie(s.variant, s.subVariantB, s.forceFill, s.blend);
}

auto GetOtherState(const RenderPipelineSettings& s)
{
    return std::tie(s.polygonMode, s.subVariantA, s.alphaMask, s.depthWrite, s.cullBackFaces, s.lightBackFaces,
                    s.frontFace, s.primitiveSize, s.tessellation, s.familyNumber);
}

}

bool RenderPipelineSettings::operator<(const RenderPipelineSettings& other) const
{
    if (sortLayer != other.sortLayer) return sortLayer < other.sortLayer;
    if (depthSorted != other.depthSorted) return other.depthSorted;
    const auto depth = std::weak_order(sortDepth, other.sortDepth); // has a place for not-a-number
    // Sorted draws at depths 9 and 4 come as 9, 4; unsorted ones of equal pass state come as 4, 9
    // further down.
    if (depthSorted && depth != 0) return depth > 0;
    if (const auto state = GetPassState(*this) <=> GetPassState(other); state != 0) return state < 0;
    if (depth != 0) return depth < 0;
    if (depthTest != other.depthTest) return depthTest; // what lies over all else comes after it
    return GetOtherState(*this) < GetOtherState(other);
}

bool RenderPipelineSettings::HasStateOf(const RenderPipelineSettings& other) const
{
    return sortLayer == other.sortLayer && depthTest == other.depthTest && GetPassState(*this) == GetPassState(other) &&
           GetOtherState(*this) == GetOtherState(other);
}

}
