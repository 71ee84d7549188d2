#pragma once

#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/View.h"
#include "Rendering/LightDescriptor.h"
#include "Rendering/ShadowFreshness.h"

namespace Corvane::Culling
{

/// The twin of a light, a probe or a decal. As a node it finds out whether it reaches a camera's view; as a camera it
/// finds what casts its shadow.
///
/// A shadow is culled only on request, and only once a camera sees the light: see `ShadowFreshness.h`.
class CullingLight : public CullingCamera
{
public:
    CullingLight();

    // Commands.
    void SetDescriptor(const Core::LightDescriptor& descriptor);
    void SetMatrix(const Mat4& matrix) override;
    void SetLinkedLight(const std::shared_ptr<CullingLight>& light); ///< of a cascade, the finest one first
    void SetOwnerCamera(const std::shared_ptr<CullingCamera>& camera);
    void RequestShadowUpdate();
    void MarkStaticShadowsDrawn(uint64_t casters) { request.cached = casters; } ///< as its view numbered them
    void ForgetStaticShadows() { request.cached.reset(); }                      ///< its cache is gone

    void Collect(View& view, bool testfrustum) override;
    void Register(CellRegistrations& registrations) override;
    bool IsOccluded(const CullingCamera& camera) const override;
    Mat4 GetBoundsMatrix() const override;
    const CullingLight* AsLight() const override { return this; }

    bool CanShine() const;                           ///< it has a record, and all its numbers are sound
    const Volume* GetVolume();                       ///< null for a light that has only its sphere
    std::vector<Mat4> GetNextPlaces();               ///< in frames with this list; empty when it stands still
    std::optional<Volume> GetShadowedVolume() const; ///< of a cascade: where its shadow falls
    void AddTo(CameraVisibilityList& list) const;    ///< for a list that names its id
    void CullShadow(const CullingWorld& world, VisibilityList& list); ///< when it is due

    /// In any case; a probe's are what it reflects.
    void CullCasters(const CullingWorld& world, VisibilityList& list, bool due = true);

    Core::LightDescriptor descriptor;
    std::weak_ptr<CullingLight> linkedLight; // the directional light of a cascade, which stays out of the light grid
    std::vector<std::weak_ptr<CullingLight>> cascades; // of a directional light
    bool vacant = false;                               // the camera of this cascade sees nothing where its shadow falls
    std::weak_ptr<CullingCamera> ownerCamera;          // the only one that sees it
    CasterRequest request;

private:
    bool Reaches(const View& view);
    bool IsFinestCascade() const;
    bool HaveRangesChanged(const CullingWorld& world) const;
    CameraVisibilityList& ListCasters(const CullingWorld& world, VisibilityList& list, bool due);

    Mat4 listedMatrix, previousMatrix; // of the latest list that it was in, and of the one before
    int64_t listedFrame = 0;
    std::optional<Volume> volume;
    bool volumeDirty = true;
    bool soundShape = false;
    bool owned = false;                      // still so when that camera is gone
    std::vector<RangedCaster> rangedCasters; // as they were when the shadow was last culled
};

}
