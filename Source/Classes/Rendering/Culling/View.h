#pragma once

#include "Core/Object.h"
#include "Rendering/Culling/Volume.h"
#include "Rendering/LightDescriptor.h"

#include <vector>

namespace Corvane::Culling
{

class CameraVisibilityList;
class CullingCamera;
class CullingLight;
class CullingNode;
class CullingWorld;

/// A caster that no lamp may show unless a camera is near.
struct RangedCaster
{
    std::weak_ptr<Object> node;
    bool tooFar;
};

/// One camera's walk through its world: what every node is tested against, and where it goes when it passes.
///
/// A camera that moves has three frusta, of where it was, is and will be. What any of them holds is seen.
struct View
{
    View(const CullingWorld& world, const CullingCamera& camera, std::span<const Volume> frusta,
         CameraVisibilityList& list);

    /// By its flags, layers and occlusion state alone: whether the node or a child of it can be in this view.
    bool Admits(const CullingNode& node) const;

    bool SeesSphere(const Vec3& center, float radius) const
    {
        for (const Volume& frustum : frusta)
            if (frustum.IntersectsSphere(center, radius)) return true;
        return false;
    }
    bool SeesVolume(const Volume& volume) const;

    /// By its view range, which counts from the cameras that show the picture, not from a lamp.
    bool IsTooFar(const CullingNode& node);
    Volume::Overlap ClassifyBox(const Aabb& box) const;

    /// With the box of whatever the camera draws.
    void MarkShown(const Aabb& box)
    {
        if (!vacant.empty()) FillCascades(box);
    }

    const CullingWorld& world;
    const CullingCamera& camera;
    const CullingLight* const light;            // the same camera, in a shadow view
    const bool reflection;                      // that light is a probe
    const std::shared_ptr<CullingCamera> owner; // the camera that that light exists for
    const std::span<const Volume> frusta;
    const Vec3 position;

    CameraVisibilityList& list;
    std::vector<std::pair<CullingLight*, Volume>> vacant;             // the cascades where nothing has been met yet
    std::vector<RangedCaster> ranged;                                 // that a lamp has met
    std::array<std::vector<CullingLight*>, LIGHT_DIRECTIONAL> lights; // that were met, by kind

private:
    void FillCascades(const Aabb& box);
};

}
