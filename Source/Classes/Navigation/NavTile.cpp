#include "Navigation/NavTile.h"

#include "Files/System.h"
#include "Models/Model.h"
#include "Navigation/Detour.h"
#include "Navigation/NavMesh.h"
#include "Navigation/TileBuild.h"
#include "Navigation/TileData.h"

#include <cstring>

namespace Corvane::Navigation
{

namespace
{

std::shared_ptr<Model> CreateDebugModel(const NavMesh& mesh)
{
    auto model = CreateModel(mesh.GetWorld());
    model->SetNavObstacle(false);
    model->SetPickMode(PICK_NONE);
    model->SetShadows(false);
    model->SetMatrix(mesh.GetMatrix());
    model->Sync();
    return model;
}

std::shared_ptr<Mesh> CreateDebugMesh(const DebugShape& shape)
{
    std::vector<Vertex> vertices;
    vertices.reserve(shape.vertices.size());
    for (const Vec3& position : shape.vertices) vertices.emplace_back(position, Vec3(), Vec2(), 1);
    return CreateMesh(shape.primitive, std::move(vertices), shape.indices);
}

}

NavTile::NavTile(std::weak_ptr<NavMesh> navmesh, int x, int y, const Aabb& bounds)
    : x(x), y(y), bounds(bounds), navmesh(std::move(navmesh))
{
}

NavTile::~NavTile()
{
    if (debugmodel.use_count() > 1) debugmodel->SetHidden(true); // somebody found it among the world's entities
}

std::shared_ptr<NavTile> NavTile::Copy() const
{
    return std::make_shared<NavTile>(navmesh, x, y, bounds);
}

void NavTile::Invalidate()
{
    if (pending) return;
    const auto mesh = navmesh.lock();
    if (!mesh) return;
    pending = true;
    mesh->dirtytiles.push_back(std::static_pointer_cast<NavTile>(Self()));
}

void NavTile::FinishBuild()
{
    TileBuild::Result result = std::exchange(build, nullptr)->TakeResult();
    AddTile(std::move(result.data), std::move(result.shapes));
    if (result.error) Print(result.error);
}

bool NavTile::AddTile(std::vector<uint8_t> newdata, std::vector<DebugShape> newshapes)
{
    const auto mesh = navmesh.lock();
    if (!mesh) return false;
    mesh->detour->isflooded = false;
    if (reference) mesh->detour->mesh.removeTile(std::exchange(reference, 0), nullptr, nullptr);
    data = std::move(newdata);
    shapes = std::move(newshapes);
    loaded = shapesloaded = false;
    const bool given = !HasData() || GiveData(*mesh->detour);
    if (HasData()) mesh->empty = false;

    if (debugmodel) debugmodel->Clear();
    UpdateDebugModel(*mesh);
    if (!given) mesh->MakeRoom();
    return HasData();
}

bool NavTile::GiveData(Detour& detour)
{
    const int size = static_cast<int>(data.size());
    auto* const bytes = static_cast<unsigned char*>(dtAlloc(size, DT_ALLOC_PERM)); // Detour writes its links there
    if (!bytes) RuntimeError(WString("Failed to allocate memory block of size " + std::to_string(size) + "."));
    std::memcpy(bytes, data.data(), size);
    const bool added = dtStatusSucceed(detour.mesh.addTile(bytes, size, DT_TILE_FREE_DATA, 0, &reference));
    if (!added) dtFree(bytes);
    return added;
}

void NavTile::UpdateDebugModel(NavMesh& mesh)
{
    if (mesh.debugging && HasData() && (!debugmodel || debugmodel->CountMeshes() == 0)) BuildDebugModel(mesh);
    if (debugmodel) debugmodel->SetHidden(!mesh.debugging);
}

void NavTile::BuildDebugModel(NavMesh& mesh)
{
    if (shapes.empty()) shapes = DrawTileData(data, mesh.settings);
    if (!debugmodel) debugmodel = CreateDebugModel(mesh);
    for (const DebugShape& shape : shapes)
    {
        const auto part = CreateDebugMesh(shape);
        part->SetMaterial(mesh.GetDebugMaterial(shape.primitive));
        debugmodel->AddMesh(part);
    }
    debugmodel->UpdateBounds();
}

}
