#pragma once

#include "Rendering/OpenGL/Nodes/RenderNode.h"

#include <vector>

namespace Corvane::Render
{

/// The mirror of whatever has meshes. It keeps them alive; its twin chooses the level of detail.
class RenderModel : public RenderNode
{
public:
    RenderModel();

    // Commands.
    void SetWorld(const std::shared_ptr<RenderWorld>& world) override; ///< also gives it its record
    void SetLodDistance(const Vec3& distances);
    void AddMesh(const std::shared_ptr<RenderMesh>& mesh, int lod);
    void ClearMeshes(); ///< leaves one empty level
    void ClearLod(int lod);

    std::vector<std::vector<std::shared_ptr<RenderMesh>>> lods;

protected:
    explicit RenderModel(std::shared_ptr<Culling::CullingNode> twin); ///< a CullingModel, if it is to have meshes
};

}
