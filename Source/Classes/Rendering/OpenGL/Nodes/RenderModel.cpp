#include "Rendering/OpenGL/Nodes/RenderModel.h"

#include "Rendering/Culling/CullingModel.h"
#include "Rendering/OpenGL/RenderMesh.h"

namespace Corvane::Render
{

using Culling::CullingModel;

namespace
{

std::shared_ptr<CullingModel> GetTwin(const RenderModel& model)
{
    return std::dynamic_pointer_cast<CullingModel>(model.culling);
}

}

RenderModel::RenderModel() : RenderNode(std::make_shared<CullingModel>()) {}

RenderModel::RenderModel(std::shared_ptr<Culling::CullingNode> twin) : RenderNode(std::move(twin)) {}

void RenderModel::SetWorld(const std::shared_ptr<RenderWorld>& newworld)
{
    if (newworld) AllocateSlots();
    RenderNode::SetWorld(newworld);
}

void RenderModel::SetLodDistance(const Vec3& distances)
{
    Post(GetTwin(*this), &CullingModel::SetLodDistances, distances);
}

void RenderModel::AddMesh(const std::shared_ptr<RenderMesh>& mesh, int lod)
{
    if (!mesh || lod < 0) return;
    if (lod >= std::ssize(lods)) lods.resize(lod + 1);
    lods[lod].push_back(mesh);
    Post(GetTwin(*this), &CullingModel::AddSurface, mesh->surface, lod);
}

void RenderModel::ClearMeshes()
{
    for (const auto& level : lods)
        for (const auto& mesh : level) Retire(mesh);
    lods.assign(1, {});
    Post(GetTwin(*this), &CullingModel::ClearSurfaces);
}

void RenderModel::ClearLod(int lod)
{
    if (lod < 0 || lod >= std::ssize(lods)) return;
    for (const auto& mesh : lods[lod]) Retire(mesh);
    lods[lod].clear();
    Post(GetTwin(*this), &CullingModel::ClearLod, lod);
}

}
