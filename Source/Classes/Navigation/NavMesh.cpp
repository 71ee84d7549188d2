#include "Navigation/NavMesh.h"

#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Navigation/Detour.h"
#include "Navigation/NavAgent.h"
#include "Navigation/NavTile.h"
#include "Navigation/TileWorkers.h"
#include "World/World.h"

namespace Corvane
{

using namespace Navigation;

std::shared_ptr<NavMesh> CreateNavMesh(std::shared_ptr<World> world, const NavSettings& settings)
{
    if (!settings.IsValid())
    {
        Print("Error: Invalid navigation mesh dimensions.");
        return nullptr;
    }
    auto navmesh = std::make_shared<NavMesh>();
    navmesh->settings = settings;
    navmesh->world = world;
    navmesh->detour = std::make_unique<Detour>();
    if (!navmesh->detour->Initialize(settings, GetTileBits(settings))) return nullptr;
    navmesh->CreateTiles();
    if (world) world->navmeshes.Add(navmesh);
    return navmesh;
}

std::shared_ptr<NavMesh> CreateNavMesh(std::shared_ptr<World> world, float height, int tilecountx, int tilecounty,
                                       int tileresolution, float voxelsize, float agentradius, float agentheight,
                                       float stepheight, float maxslope)
{
    return CreateNavMesh(std::move(world), { height, iVec2(tilecountx, tilecounty), tileresolution, voxelsize,
                                             agentradius, agentheight, stepheight, maxslope });
}

NavMesh::NavMesh() = default;

NavMesh::~NavMesh()
{
    DropBuilds();
}

void NavMesh::CreateTiles()
{
    const auto self = std::static_pointer_cast<NavMesh>(Self());
    tiles.reserve(settings.tilecount.x * settings.tilecount.y);
    for (int x = 0; x < settings.tilecount.x; x++)
        for (int y = 0; y < settings.tilecount.y; y++)
            tiles.push_back(std::make_shared<NavTile>(self, x, y, settings.GetTileBounds(x, y)));
}

const std::shared_ptr<NavTile>& NavMesh::GetTile(int x, int y) const
{
    return tiles.at(x * settings.tilecount.y + y);
}

void NavMesh::SetPosition(const Vec3& position)
{
    if (!IsFinite(position)) return;
    Mat4 moved = matrix;
    moved.t = Vec4(position, 1);
    SetMatrix(moved);
}

void NavMesh::SetRotation(const Vec3& angles)
{
    if (!IsFinite(angles)) return;
    rotation = angles;
    SetMatrix(Mat4(GetPosition(), angles, Vec3(1)));
}

void NavMesh::SetRotation(const Quat& quaternion)
{
    if (!IsFinite(quaternion)) return;
    rotation = quaternion.ToEuler();
    SetMatrix(Mat4(GetPosition(), quaternion, Vec3(1)));
}

void NavMesh::SetMatrix(const Mat4& value)
{
    matrix = value;
    inverse = value.Inverse();
    for (const Tile& tile : tiles)
        if (tile->debugmodel) tile->debugmodel->SetMatrix(matrix);
}

bool NavMesh::UpdateTiles(int frequency)
{
    if (disabled) return false;
    AddFinishedTiles();
    StartDirtyTiles();
    if (!empty) Update(1.0f / frequency);
    return false;
}

void NavMesh::Update(float seconds)
{
    if (!detour || agents.Empty() || !std::isfinite(seconds) || seconds <= 0) return;
    steplength = seconds;
    detour->crowd.update(seconds, nullptr);
    for (const auto& agent : agents.Lock()) agent->Sync();
}

void NavMesh::SetDebugging(bool enable)
{
    if (std::exchange(debugging, enable) == enable) return;
    for (const Tile& tile : tiles) tile->UpdateDebugModel(*this);
}

const std::shared_ptr<Material>& NavMesh::GetDebugMaterial(int primitive)
{
    const bool lines = primitive == MESH_LINES;
    std::shared_ptr<Material>& material = lines ? linematerial : facematerial;
    if (material) return material;
    material = CreateMaterial();
    material->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
    material->SetColor(lines ? Vec4(0, 0, 0, 1) : Vec4(0, 1, 1, 0.5f));
    material->SetTransparent(!lines);
    material->SetShadow(false);
    return material;
}

}
