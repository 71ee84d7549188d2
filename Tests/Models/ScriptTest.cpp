#include "Tests/Models/Geometry.h"
#include "Tests/Support/Stage.h"

using namespace Corvane;

namespace
{

class ModelScript : public testing::Test
{
protected:
    ~ModelScript() override { ResetLua(); }

    PrintLog log;
};

using ModelStage = Stage;

bool IsLit(const Vec3& color)
{
    return color.x + color.y + color.z > 0.15f;
}

}

TEST_F(ModelScript, MeshesCountFromOne)
{
    EXPECT_TRUE(RunLua(R"(
        local mesh = CreateMesh()
        assert(mesh:AddVertex(1, 2, 3) == 1 and mesh:AddVertex(Vec3(4), Vec3(0, 1, 0), Vec2(5, 6)) == 2)
        assert(mesh:AddVertex(0, 0, 0, 0, 0, 1, 7, 8, 0.5) == 3)
        assert(mesh:AddPrimitive(3, 1, 2) == 1 and mesh:AddPrimitive(1, 1, 2) == 0)
        assert(mesh:GetPrimitiveVertex(1, 1) == 3 and mesh:GetVertexPosition(1) == Vec3(1, 2, 3))
        assert(mesh:GetVertexDisplacement(2) == 1 and mesh:GetVertexDisplacement(3) == 0.5)
        mesh:SetVertexTexCoords(2, 9, 10, 2)
        assert(mesh:GetVertexTexCoords(2) == Vec2(5, 6) and mesh:GetVertexTexCoords(2, 2) == Vec2(9, 10))
        local material = CreateMaterial()
        mesh:SetMaterial(material, 4)
        assert(mesh.material == nil and mesh:GetMaterial(4) ~= nil)
        mesh:SetMaterial(mesh, 4)
        assert(mesh:GetMaterial(4) == nil and mesh.bounds.max == Vec3(4))
        assert(not pcall(function() mesh.type = 4 end) and not pcall(mesh.AddVertex, mesh, 1, 2, 3, 4))
        assert(#mesh.debug.vertices == 3 and mesh.debug.vertices[1].debug.boneindices[4] == 0)

        local corners = { VertexClass.new(), VertexClass.new(), VertexClass.new() }
        corners[3].position.y = 2
        assert(CreateMesh(MESH_TRIANGLES, corners, { 0, 1, 2 }):GetVertexPosition(3).y == 2)
        assert(CreateMesh(MESH_TRIANGLES, corners, { 1, 2, 3 }) == nil and CreateMesh(3, corners, { -1, 0, 1 }) == nil)
    )"));
    EXPECT_FALSE(RunLua("CreateBox(nil):GetMesh(1):GetVertexPosition(0)"));
    EXPECT_EQ(log.Count("Vertex index out of range"), 1);
}

TEST_F(ModelScript, ModelsAndShapes)
{
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local function size(model) return model:GetMesh(1).bounds.size end
        assert(size(CreateBox(nil)) == Vec3(1) and size(CreateBox(world, 2)) == Vec3(2))
        assert(size(CreateBox(nil, 1, 2, 3)) == Vec3(1, 2, 3) and size(CreatePlane(nil, 2)) == Vec3(2, 0, 1))
        assert(CreateBox(world, 1, 1, 1, 2, 2, 2, MESH_QUADS):GetMesh(1):CountPrimitives() == 24)
        for _, create in ipairs({ CreateCylinder, CreateCone, CreateSphere, CreateCubeSphere }) do
            assert(size(create(nil)) == Vec3(1) and size(create(world, 2)).x == 4)
        end
        assert(CreateSphere(world, 1, 1) == nil and not pcall(CreateModel) and not pcall(CreateBox, world, 1, 2))

        local model = CreateModel(world)
        local mesh = model:AddMesh()
        assert(mesh.type == MESH_TRIANGLES and model:AddLod() == 2 and model:AddMesh(MESH_LINES, 0) == nil)
        model:AddMesh(mesh, 2)
        assert(#model.lods == 2 and #model.lods[2].meshes == 1 and model:CountMeshes(2) == 1 and model:CountMeshes(9) == 0)
        assert(not pcall(function() model.lods[1] = nil end) and not pcall(function() model.lods[1].meshes[2] = mesh end))
        mesh.extra = model:GetMesh(1, 2)
        assert(mesh.extra == mesh and mesh:Copy() ~= mesh)
        mesh.extra = nil
        assert(Model(model) == model and Model(CreatePivot(world)) == nil and model.base == nil)
        assert(LoadModel(nil, "missing.mdl", LOAD_QUIET) == nil and ModelBaseClass.new():Reload() == false)
    )"));
}

TEST_F(ModelStage, EditsShowInTheNextFrames)
{
    world->SetAmbientLight(1, 1, 1);
    ASSERT_TRUE(Script(R"(
        local corners = {}
        for i, p in ipairs({ Vec3(-1, -1, 0), Vec3(0, 1, 0), Vec3(1, -1, 0) }) do
            corners[i] = VertexClass.new()
            corners[i].position = p
            corners[i].normal = Vec3(0, 0, -1)
        end
        mesh = CreateMesh(MESH_TRIANGLES, corners, {})
        model = CreateModel(world)
        model:AddMesh(mesh)
        model:UpdateBounds()
        model:SetPosition(0, 0, 3)
    )"));
    ASSERT_TRUE(Shows([](const Picture& shown) { return IsLit(shown.Center()); }));
    GetLuaGlobal<std::shared_ptr<Mesh>>("mesh")->FlipFaces();
    ASSERT_TRUE(Shows([](const Picture& shown) { return !IsLit(shown.Center()); }));
    ASSERT_TRUE(Script("mesh:AddVertex(-1, -1, 0, 0, 0, -1) mesh:AddPrimitive(4, 2, 1)"));
    ASSERT_TRUE(Shows([](const Picture& shown) { return IsLit(shown.Center()); }));
}

TEST_F(ModelStage, TheShadowOfALampAtRestFollowsMeshes)
{
    ASSERT_TRUE(Script(R"(
        world:SetAmbientLight(0, 0, 0)
        wall = CreateBox(world, 20, 20, 0.1)
        wall:SetPosition(0, 0, 4)
        lamp = CreateSpotLight(world, 20)
        lamp:SetPosition(-3, 0, 1)
        lamp:SetRotation(0, 45, 0)
        lamp:SetColor(4, 4, 4)
        mesh = CreateBox(nil, 0.6):GetMesh(1)
        model = CreateModel(world)
        model:SetPosition(-1.5, 0, 2.5)
        glass = CreateMaterial()
        glass:SetTransparent(true)
    )"));
    const std::pair<const char*, bool> steps[] = {
        { "", true },
        { "model:AddMesh(mesh) model:UpdateBounds()", false },
        { "mesh:Translate(0, 1, 0)", true },
        { "mesh:Translate(0, -1, 0)", false },
        { "model:SetMaterial(glass)", true },
        { "mesh:SetMaterial(nil)", false },
        { "model:Clear()", true },
    };
    for (const auto& [edit, lit] : steps)
    {
        ASSERT_TRUE(Script(edit));
        ASSERT_TRUE(Shows([&](const Picture& shown) { return IsLit(shown.Center()) == lit; })) << edit;
    }
}

TEST_F(ModelStage, AllShapesAreDrawn)
{
    ASSERT_TRUE(Script(R"(
        world:SetAmbientLight(0.2, 0.2, 0.2)
        sun = CreateDirectionalLight(world)
        sun:SetRotation(35, 40, 0)
        shapes = { CreatePlane(world, 1, 1, 2, 2, MESH_QUADS), CreateBox(world), CreateCubeSphere(world, 0.5, 8, MESH_QUADS),
                   CreateCylinder(world), CreateCone(world), CreateSphere(world) }
        for i, shape in ipairs(shapes) do
            shape:SetPosition(((i - 1) % 3 - 1) * 1.5, i <= 3 and 0.8 or -0.8, 3)
            shape:SetRotation(i == 1 and -60 or -25, 20, 0)
        end
    )"));
    const auto shapes = world->GetEntities();
    ASSERT_TRUE(Shows(
        [&](const Picture& shown)
        {
            return std::ranges::all_of(shapes,
                                       [&](const auto& shape)
                                       {
                                           if (!std::dynamic_pointer_cast<Model>(shape)) return true;
                                           const Vec3 p = camera->Project(shape->GetPosition(), framebuffer);
                                           return IsLit(shown.At(int(p.x), int(p.y)));
                                       });
        }));
    picture.Save("shapes");
}
