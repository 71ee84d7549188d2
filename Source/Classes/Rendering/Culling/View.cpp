/*
 * Decides for one camera, or one light seen as a camera, whether nodes belong in its view: by
 * flags and layers, by its frusta, and by view range. Along the way it notes the casters with a
 * view range that a lamp meets, and strikes cascades off the vacant list once something falls into
 * them.
 */
#include "Rendering/Culling/View.h"

#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingWorld.h"

#include <algorithm>

namespace Corvane::Culling
{

// reflection and owner are worked out from light, so light must stay declared before them: members
// are initialised in the order of their declaration.
View::View(const CullingWorld& world, const CullingCamera& camera, std::span<const Volume> frusta,
           CameraVisibilityList& list)
    : world(world), camera(camera), light(camera.AsLight()), reflection(light && light->descriptor.type == LIGHT_PROBE),
      owner(light ? light->ownerCamera.lock() : nullptr), frusta(frusta), position(camera.GetPosition()), list(list)
{
}

bool View::Admits(const CullingNode& node) const
{
    if (node.hidden || node.renderable <= 0) return false;
    if (light && (!node.castShadows || (reflection && !node.reflection))) return false;
    // Children may be on other layers than their parent, so a mismatch refuses just a node that
    // has none.
    if (!(node.renderLayers & camera.renderLayers) && !node.HasChildren()) return false;
    // UNKNOWN passes like VISIBLE, so a node is still drawn until it is known to be hidden.
    return !node.occlusionCulling || node.occlusionStates.Get(camera.serial) != OcclusionStates::OCCLUDED;
}

bool View::SeesVolume(const Volume& volume) const
{
    return std::ranges::any_of(frusta, [&volume](const Volume& frustum) { return frustum.Intersects(volume); });
}

bool View::IsTooFar(const CullingNode& node)
{
    // Written as a negation so that NaN, like 0, means no limit.
    if (!(node.viewRange > 0)) return false;
    // A light made for one camera measures from that camera; a lamp without an owner has to ask
    // the world about its cameras.
    if (!light || owner) return node.IsBeyondViewRange(owner ? *owner : camera);
    const bool toofar = world.IsBeyondViewRanges(node);
    // Noted whether near or too far, together with the answer that this view went by.
    ranged.push_back({ std::const_pointer_cast<Object>(node.weak_from_this().lock()), toofar });
    return toofar;
}

void View::FillCascades(const Aabb& box)
{
    std::erase_if(vacant,
                  [&box](const auto& entry)
                  {
                      const auto& [cascade, place] = entry;
                      // The first box that is not wholly outside clears the flag and removes the
                      // entry, so later boxes skip this cascade.
                      cascade->vacant = place.ClassifyBox(box) == Volume::OUTSIDE;
                      return !cascade->vacant;
                  });
}

Volume::Overlap View::ClassifyBox(const Aabb& box) const
{
    Volume::Overlap overlap = Volume::OUTSIDE;
    // This relies on the order OUTSIDE, CROSSING, INSIDE: a box that crosses one frustum and lies
    // inside another counts as inside.
    for (const Volume& frustum : frusta) overlap = std::max(overlap, frustum.ClassifyBox(box));
    return overlap;
}

}
