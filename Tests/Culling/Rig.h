#pragma once

#include "Core/GameEngine.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/Culling/CullingSurface.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "Rendering/OpenGL/Nodes/RenderModel.h"
#include "Rendering/OpenGL/Nodes/RenderOctreeNode.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <random>
#include <set>

namespace Corvane
{

using namespace Culling;
using namespace Render;

/// A world of mirrors, without entities and without OpenGL. The caller's thread plays the rendering thread.
///
///     auto camera = rig.AddCamera();
///     auto model = rig.AddModel(Rig::At(0, 0, 5));
///     EXPECT_EQ(Rig::GetIds(*rig.Cull(), *camera), Rig::IdsOf(model));
class Rig
{
public:
    using Ids = std::multiset<int>;

    Rig()
    {
        root.mirror->SetBounds(root.box);
        world->SetOctree(root.mirror);
        defaultmaterial->SetShaderFamily(std::make_shared<RenderShaderFamily>());
    }

    static Mat4 At(const Vec3& position, const Vec3& rotation = {}, const Vec3& scale = Vec3(1))
    {
        return Mat4(position, rotation, scale);
    }
    static Mat4 At(float x, float y, float z) { return At(Vec3(x, y, z)); }
    static Aabb Around(const Vec3& center, float reach) { return { center - reach, center + reach }; }

    static std::shared_ptr<RenderMaterial> CreateMaterial()
    {
        const auto material = std::make_shared<RenderMaterial>();
        material->Initialize();
        return material;
    }

    /// Twelve triangles, or nine quads, in ranges that no other mesh has.
    std::shared_ptr<RenderMesh> CreateMesh(const std::shared_ptr<RenderMaterial>& material = nullptr, int corners = 3)
    {
        const auto created = std::make_shared<RenderMesh>(corners);
        created->Initialize();
        created->SetMaterial(material, 0);
        created->vertexcount = 24;
        created->indexcount = 36;
        created->secondindexcount = corners == 4 ? 54 : 0;
        created->vertexstart = 24 * ++meshes;
        created->indexstart = 100 * meshes;
        created->secondindexstart = 100 * meshes + 36;
        Post(created->surface, &CullingSurface::SetReady, true);
        return created;
    }

    std::shared_ptr<RenderCamera> AddCamera(const Mat4& matrix = {})
    {
        const auto added = std::make_shared<RenderCamera>();
        added->Initialize(world, {});
        added->SetMatrix(matrix, Vec4(1), Vec3(1));
        return added;
    }

    /// A model that casts shadows, in a box of one unit.
    std::shared_ptr<RenderModel> AddModel(const Mat4& matrix, const std::shared_ptr<RenderMesh>& shape = nullptr)
    {
        const auto model = std::make_shared<RenderModel>();
        model->SetWorld(world);
        model->SetRenderableCount(1);
        model->SetShadows(true);
        model->AddMesh(shape ? shape : mesh, 0);
        Place(*model, matrix, 0.5f);
        return model;
    }

    std::shared_ptr<RenderLight> AddLight(LightType type, const Mat4& matrix, const Vec2& range = Vec2(0.1f, 5),
                                          const Vec2& cone = Vec2(45, 35), bool shadows = false)
    {
        const auto light = std::make_shared<RenderLight>();
        light->Initialize(world, type);
        light->SetRenderableCount(1);
        light->SetShadows(shadows);
        if (type == LIGHT_BOX) light->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
        Describe(*light, range, cone);
        const bool round = type == LIGHT_POINT || type == LIGHT_SPOT;
        Place(*light, matrix, round ? range.y : (range.y + cone.x + cone.y) * matrix.GetScale().Length());
        return light;
    }

    static void Describe(RenderLight& light, const Vec2& range, const Vec2& cone)
    {
        Core::LightDescriptor descriptor = light.descriptor;
        descriptor.range = range;
        descriptor.coneAngles = cone;
        light.SetDescriptor(descriptor);
    }

    void Place(RenderNode& node, const Mat4& matrix, float reach)
    {
        const Aabb box = Around(matrix.GetTranslation(), reach);
        node.SetMatrix(matrix, Vec4(1), Vec3(1));
        node.SetBounds(box, 0);
        Enclose(node, box);
    }

    /// Sets the recursive box of a node without a parent, and gives it the smallest cell that holds that.
    void Enclose(RenderNode& node, const Aabb& box)
    {
        node.SetBounds(box, 1);
        Cell* cell = &root;
        while (cell->box.size.x > 16)
        {
            Cell& child = cell->GetChildAt(box.center);
            if (!IsFinite(box.center) || !child.box.ContainsAabb(box)) break;
            cell = &child;
        }
        node.SetCell(cell->mirror);
    }

    static void Adopt(const std::shared_ptr<RenderNode>& parent, RenderNode& child)
    {
        child.SetCell(nullptr);
        child.SetParent(parent);
    }

    void Request()
    {
        RenderingThreadManager::Get().released.BeginList();
        manager.RequestList(world->culling, buffer, size);
    }

    /// Waits for the list that was asked for, and builds it. What no list names any more is gone then.
    std::shared_ptr<VisibilityList> Receive()
    {
        std::shared_ptr<VisibilityList> list;
        while (!(list = manager.TakeList())) Sleep(1);
        list->Build(defaultmaterial);
        RenderingThreadManager::Get().released.DeleteShared();
        return list;
    }

    std::shared_ptr<VisibilityList> Cull()
    {
        Request();
        return Receive();
    }

    static const CameraVisibilityList* FindView(const VisibilityList& list, const RenderCamera& camera)
    {
        for (const auto& view : list.cameras)
            if (view->camera.get() == &camera) return view.get();
        return nullptr;
    }

    /// The nodes of one draw, read as a shader reads them.
    static std::vector<int> GetInstances(const VisibilityList& list, uint32_t record)
    {
        const DrawRecord& draw = list.drawRecords.at(record);
        std::vector<int> ids;
        for (uint32_t n = 0; n < draw.instanceCount; n++)
            ids.push_back(2 * list.instanceData.at(draw.baseInstance + 16 + n));
        return ids;
    }

    /// In the order in which they are drawn.
    static std::vector<int> GetOrder(const VisibilityList& list, const RenderCamera& camera, int pass = 0)
    {
        std::vector<int> ids;
        if (const auto* view = FindView(list, camera))
            for (const ShaderBatch& batch : view->shaderBatches[pass])
                for (uint32_t n = 0; n < batch.recordCount; n++)
                    for (const int id : GetInstances(list, batch.firstRecord + n)) ids.push_back(id);
        return ids;
    }

    static Ids GetIds(const VisibilityList& list, const RenderCamera& camera, int pass = 0)
    {
        const std::vector<int> ids = GetOrder(list, camera, pass);
        return { ids.begin(), ids.end() };
    }

    template<class... Nodes>
    static Ids IdsOf(const Nodes&... nodes)
    {
        return Ids{ static_cast<int>(nodes->id)... };
    }

    float Random(float least, float most) { return std::uniform_real_distribution<float>(least, most)(random); }
    Vec3 RandomVector(float reach) { return { Random(-reach, reach), Random(-reach, reach), Random(-reach, reach) }; }
    bool Chance(float share) { return Random(0, 1) < share; }

private:
    struct Cell
    {
        Cell& GetChildAt(const Vec3& point)
        {
            const int x = point.x > box.center.x, y = point.y > box.center.y, z = point.z > box.center.z;
            auto& child = children[4 * x + 2 * y + z];
            if (child) return *child;
            const Vec3 corner = box.min + box.size * Vec3(x, y, z) / 2;
            child = std::make_unique<Cell>(Aabb(corner, corner + box.size / 2));
            child->mirror->SetBounds(child->box);
            mirror->SetChild(x, y, z, child->mirror);
            return *child;
        }

        Aabb box;
        std::shared_ptr<RenderOctreeNode> mirror = std::make_shared<RenderOctreeNode>();
        std::array<std::unique_ptr<Cell>, 8> children = {};
    };

    int meshes = 0;
    Cell root{ Around(Vec3(), 512) };

public:
    CullingThreadManager& manager = *GameEngine::Get()->cullingmanager;
    std::shared_ptr<RenderWorld> world = CreateRenderWorld();
    std::shared_ptr<CullingBuffer> buffer = std::make_shared<CullingBuffer>();
    iVec2 size{ 800, 600 };
    std::shared_ptr<RenderMaterial> defaultmaterial = CreateMaterial();
    std::shared_ptr<RenderMesh> mesh = CreateMesh();
    std::mt19937 random{ 17 };
};

}
