/*
 * Builds small scenes with the Rig, culls them and checks the visibility list that comes out:
 * which instances a camera or light draws, in which order and in which batches. A view holds
 * shader batches, a batch covers one or more draw records, and a record leads through its
 * baseInstance to the instance data. The fixture starts with one camera; tests add models,
 * materials and further views, and cull again after a change to see its effect. The last test
 * needs no scene and checks only how pipeline settings are sorted.
 */
#include "Rendering/OpenGL/Nodes/RenderParticles.h"
#include "Rendering/OpenGL/Nodes/RenderSkeleton.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Culling/Rig.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

#include <map>

using namespace Corvane;

namespace
{

struct Batches : testing::Test, Rig
{
    /// The one batch that the camera draws.
    const ShaderBatch& CullOne()
    {
        // Kept in the member, as the returned reference points into the list and holds only until
        // the next CullOne.
        list = Cull();
        const auto& batches = FindView(*list, *camera)->shaderBatches[0];
        EXPECT_EQ(batches.size(), 1u);
        return batches.at(0);
    }

    std::shared_ptr<RenderMaterial> CreateGlass()
    {
        const auto glass = CreateMaterial();
        glass->SetTransparent(true);
        return glass;
    }

    std::shared_ptr<RenderCamera> camera = AddCamera();
    std::shared_ptr<VisibilityList> list;
};

}

TEST_F(Batches, TheArraysGiveBackEveryInstanceWithItsMeshAndMaterials)
{
    std::vector<std::shared_ptr<RenderMesh>> shapes;
    // Four kinds of mesh by n % 4: 0 has no material, 1 is two-sided, 2 has another material in
    // slot 2, and 3 is plain.
    for (int n = 0; n < 12; n++)
    {
        shapes.push_back(CreateMesh(n % 4 ? CreateMaterial() : nullptr));
        if (n % 4 == 1) shapes.back()->materials[0]->SetBackFaceCullMode(false);
        if (n % 4 == 2) shapes.back()->SetMaterial(CreateMaterial(), 2);
    }
    std::map<int, std::shared_ptr<RenderModel>> models;
    for (int n = 0; n < 100; n++)
    {
        const auto model = AddModel(At(Vec3(0, 0, 50) + RandomVector(20)), shapes[random() % shapes.size()]);
        models[model->id] = model;
    }
    // Stands where the first one does, so both have to see the same.
    const auto second = AddCamera();
    list = Cull();

    for (uint32_t record = 0; record < list->drawRecords.size(); record++)
    {
        const DrawRecord& draw = list->drawRecords[record];
        // The data of a record starts with a header. The test reads the material in entry 0, the
        // number of slots up to the last one used in entry 4, and the material of each slot in
        // entries 8 to 10, where 0 stands for none.
        const uint16_t* header = &list->instanceData[draw.baseInstance];
        const std::vector<int> ids = GetInstances(*list, record);
        EXPECT_TRUE(std::ranges::is_sorted(ids));
        EXPECT_EQ(draw.baseInstance % 8, 0u);
        for (const int id : ids) ASSERT_EQ(models.at(id)->lods[0][0], list->meshes[record]);

        const RenderMesh& shape = *list->meshes[record];
        const auto index = [&](int slot) { return shape.materials[slot] ? shape.materials[slot]->GetIndex() : 0; };
        EXPECT_EQ(std::tuple(draw.count, draw.firstIndex, draw.baseVertex, draw.materialId, draw.primitiveCount),
                  std::tuple(36, shape.indexstart, shape.vertexstart, index(0), 12));
        EXPECT_EQ(std::tuple(header[0], header[4], header[8], header[9], header[10]),
                  std::tuple(index(0), shape.materials[2] ? 3 : 1, index(0), 0, index(2)));
    }
    EXPECT_EQ(GetIds(*list, *camera).size(), 100u);
    EXPECT_EQ(GetIds(*list, *camera), GetIds(*list, *second));
    const RenderStats& s = list->stats;
    // Both cameras count: 12 meshes give 24 mesh batches and 100 models give 200 instances, with
    // 12 polygons and 24 vertices each.
    EXPECT_EQ(std::tuple(s.cameras, s.pipelines, s.meshbatches, s.instances, s.polygons, s.vertices, s.shadows),
              std::tuple(2, 6, 24, 200, 2400, 4800, 0));
}

TEST_F(Batches, ACrowdIsSpreadOverSeveralRecordsAndCountedOnce)
{
    std::vector<std::shared_ptr<RenderModel>> models;
    std::vector<int> ids;
    for (int n = 0; n < 5000; n++) ids.push_back(models.emplace_back(AddModel(At(0, 0, 50)))->id);
    std::ranges::sort(ids);

    // How the 5000 are split is left open, but the records together must give each id once.
    EXPECT_GT(CullOne().recordCount, 1u);
    EXPECT_EQ(GetOrder(*list, *camera), ids);
    EXPECT_EQ(std::tuple(list->stats.meshbatches, list->stats.instances), std::tuple(1, 5000));
}

TEST_F(Batches, LevelsOfDetail)
{
    const auto model = AddModel(Mat4());
    for (int lod = 1; lod < 5; lod++) model->AddMesh(CreateMesh(), lod);

    struct Case
    {
        float distance, zoom;
        bool perspective;
        int lod;
    };
    // Zoom works against distance: 40 at zoom 2 gets level 1, like 20 at zoom 1. Without
    // perspective, at the same distance of 40, zooms of 60, 20 and 1e-9 lead to levels 0, 2 and 4.
    const Case cases[] = { { 10, 1, true, 0 }, { 20, 1, true, 1 },   { 40, 1, true, 2 },   { 500, 1, true, 3 },
                           { 40, 2, true, 1 }, { 40, 60, false, 0 }, { 40, 20, false, 2 }, { 40, 1e-9f, false, 4 } };
    std::vector<std::pair<std::shared_ptr<RenderCamera>, int>> views;
    for (const Case& c : cases)
    {
        const auto& eye = views.emplace_back(AddCamera(At(0, 0, -c.distance)), c.lod).first;
        eye->SetZoom(c.zoom);
        if (!c.perspective) eye->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    }
    views.emplace_back(AddLight(LIGHT_BOX, At(0, 0, -1), { 0, 10 }, { 100, 100 }, true), 0);
    // Takes level 1 from its owner, the camera at distance 20, while the light above has no owner
    // and gets level 0.
    const auto cascade = AddLight(LIGHT_BOX, At(0, 0, -1), { 0, 10 }, { 10, 10 }, true);
    cascade->SetOwnerCamera(views[1].first);
    views.emplace_back(cascade, 1);

    list = Cull();
    for (size_t n = 0; n < views.size(); n++)
    {
        const ShaderBatch& batch = FindView(*list, *views[n].first)->shaderBatches[0].at(0);
        EXPECT_EQ(list->meshes[batch.firstRecord], model->lods[views[n].second][0]) << "case " << n;
    }
}

TEST_F(Batches, DrawsTheSkyThenWhatIsOpaqueThenGlassFromFarToNear)
{
    const auto glass = CreateMesh(CreateGlass()), smoke = CreateMesh(CreateGlass());
    smoke->particles = true; // another vertex stage must not come before the depth
    const auto near = AddModel(At(0, 0, 3), glass), far = AddModel(At(0, 0, 9), glass);
    const auto between = AddModel(At(0, 0, 6), smoke), solid = AddModel(At(0, 0, 4));
    const auto late = AddModel(At(0, 0, 20), CreateMesh());
    // late is solid, but with this value it is drawn after the glass.
    late->SetCullingValue(1);
    // Looks back from z = 30, so the order of the glass turns round: near is 27 away, between 24
    // and far 21.
    const auto flat = AddCamera(At(Vec3(0, 0, 30), Vec3(0, 180, 0)));
    flat->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    flat->SetSkybox(false);
    camera->SetRefraction(true);
    world->SetSkyBox(CreateMesh(CreateMaterial()));
    world->SetEnvironmentMap(std::make_shared<RenderTexture>(), 0);

    list = Cull();
    EXPECT_EQ(GetOrder(*list, *camera), (std::vector<int>{ 0, solid->id, far->id, between->id, near->id, late->id }));
    EXPECT_EQ(GetOrder(*list, *flat), (std::vector<int>{ solid->id, near->id, between->id, far->id, late->id }));
    EXPECT_TRUE(FindView(*list, *camera)->refractionNeeded);
    EXPECT_FALSE(FindView(*list, *flat)->refractionNeeded);

    // The sky, id 0 in the order above, goes with the environment map, though its mesh is still
    // set.
    world->SetEnvironmentMap(nullptr, 0);
    EXPECT_FALSE(GetIds(*Cull(), *camera).contains(0));
}

TEST_F(Batches, GlassOfOneStateIsDrawnInOneCallWhateverItsDepths)
{
    const auto near = AddModel(At(0, 0, 3), CreateMesh(CreateGlass())), far = AddModel(At(0, 0, 9), near->lods[0][0]);
    // CullOne also checks that there is a single batch. The two share a mesh but get a record
    // each, as the far one has to come first.
    EXPECT_EQ(CullOne().recordCount, 2u);
    EXPECT_EQ(GetOrder(*list, *camera), (std::vector<int>{ far->id, near->id }));
}

TEST_F(Batches, OfGlassAtOneDepthTheLaterMadeLiesOnTopWhateverHappensToOthers)
{
    // Without perspective all of them are equally deep at z = 5, wherever they stand in x.
    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    const auto glass = CreateMesh(CreateGlass()), twosided = CreateMesh(CreateGlass());
    // Gives under another pipeline state than its neighbours, so sorting equal depths by state
    // would break the order.
    twosided->materials[0]->SetBackFaceCullMode(false);
    auto first = AddModel(At(1, 0, 5), glass);
    const auto under = AddModel(At(2, 0, 5), twosided), middle = AddModel(At(3, 0, 5), glass);
    const auto over = AddModel(At(4, 0, 5), CreateMesh(CreateGlass()));
    const std::vector<int> order{ under->id, middle->id, over->id };

    first->Release();
    EXPECT_EQ(GetOrder(*Cull(), *camera), order) << "another one is gone";
    Place(*under, At(-9, 0, 5), 0.5f);
    Place(*under, At(2, 0, 5), 0.5f);
    EXPECT_EQ(GetOrder(*Cull(), *camera), order) << "one went and came";
    // Mirroring changes the batch settings of over, which must not move it either.
    over->SetMatrix(At(Vec3(4, 0, 5), {}, Vec3(-1, 1, 1)), Vec4(1), Vec3(1));
    EXPECT_EQ(GetOrder(*Cull(), *camera), order) << "one turned round";
}

TEST_F(Batches, QuadsAreTrianglesUnlessTheyAreTessellated)
{
    const auto material = CreateMaterial();
    material->SetTessellation(true);
    const auto quads = CreateMesh(material, 4);
    const auto model = AddModel(At(0, 0, 5), quads);
    const auto drawn = [this]
    {
        const RenderPipelineSettings key = CullOne().settings;
        return std::tuple<bool, int, int, int>(key.tessellation, key.primitiveSize, list->drawRecords[0].count,
                                               list->drawRecords[0].firstIndex);
    };
    // 36 indices are 9 quads, each cut into 2 triangles: 9 * 2 * 3 = 54, read from the second
    // index range.
    const auto triangles = std::tuple(false, 3, 54, quads->secondindexstart);
    EXPECT_EQ(drawn(), triangles);
    world->SetTessellation(2);
    EXPECT_EQ(drawn(), triangles); // the family cannot

    const auto family = std::make_shared<RenderShaderFamily>();
    // Now the material, the world and a shader for primitives of 4 all allow tessellation. The
    // camera's 0 further down is enough to end it.
    family->SetShader(std::make_shared<RenderShader>(), { .primitive = 4 });
    material->SetShaderFamily(family);
    EXPECT_EQ(drawn(), std::tuple(true, 4, 36, quads->indexstart));
    camera->SetTessellation(0);
    EXPECT_EQ(drawn(), triangles);
}

TEST_F(Batches, ATerrainTileShowsOneOfItsTwoMeshes)
{
    const auto plain = CreateMesh(), fine = CreateMesh();
    plain->SetTerrainValue(3);
    fine->SetTerrainValue(4);
    const auto tile = AddModel(At(0, 0, 5), plain);
    // Both meshes sit in level 0, so it is the terrain values 3 and 4, together with the world's
    // tessellation, that decide which one is drawn.
    tile->AddMesh(fine, 0);
    EXPECT_EQ(Cull()->meshes, std::vector{ plain });
    world->SetTessellation(1);
    EXPECT_EQ(Cull()->meshes, std::vector{ fine });
}

TEST_F(Batches, MirroredInstancesHaveTheirFrontTurned)
{
    // A scale of -1 on one axis reverses the winding of the triangles, so without a turned front
    // the wrong side would be culled.
    const Mat4 mirrored = At(Vec3(0, 0, 5), Vec3(), Vec3(-1, 1, 1));
    const auto plain = AddModel(At(0, 0, 5)), turned = AddModel(mirrored);
    const auto glass = AddModel(mirrored, CreateMesh(CreateGlass()));
    const auto light = AddLight(LIGHT_POINT, At(0, 1, 5), { 0.1f, 5 }, {}, true);
    list = Cull();
    EXPECT_EQ(GetIds(*list, *camera), IdsOf(plain, turned, glass));
    // The glass is missing here, as it casts no shadow.
    EXPECT_EQ(GetIds(*list, *light), IdsOf(plain, turned));
    for (const auto& view : list->cameras)
        for (const ShaderBatch& batch : view->shaderBatches[0])
            for (const int id : GetInstances(*list, batch.firstRecord))
                EXPECT_EQ(batch.settings.IsMirrored(), id != plain->id);
}

TEST_F(Batches, LeavesOutWhatCannotBeDrawn)
{
    const auto clear = CreateGlass();
    clear->SetColor(Vec4(1, 1, 1, 0));
    const auto unready = CreateMesh(), emptied = CreateMesh(), elsewhere = CreateMesh();
    Post(unready->surface, &CullingSurface::SetReady, false);
    emptied->indexcount = 0;
    elsewhere->SetRenderLayers(2);
    const auto model = AddModel(At(0, 0, 5));
    // All of them hang on one model that is in view, beside the mesh it was made with, so each
    // mesh has to be judged by itself: zero alpha, a surface that is not ready, no indices,
    // another render layer.
    for (const auto& shape : { CreateMesh(clear), unready, emptied, elsewhere }) model->AddMesh(shape, 0);

    EXPECT_EQ(CullOne().recordCount, 1u);
    EXPECT_EQ(list->stats.meshbatches, 1);
    // The one mesh left uses the default material, and without shaders it goes as well.
    defaultmaterial->SetShaderFamily(nullptr);
    EXPECT_TRUE(Cull()->drawRecords.empty());
}

TEST_F(Batches, ReportsTheSkeletonsInView)
{
    const auto second = AddCamera();
    const auto skin = CreateMesh();
    skin->SetSkinned(true);
    std::vector<std::shared_ptr<RenderModel>> models;
    for (const auto& [id, z] : { std::pair(7, 5.0f), { 7, 6.0f }, { 2, 5.0f }, { 9, -5.0f } })
    {
        const auto skeleton = std::make_shared<RenderSkeleton>(id);
        models.emplace_back(AddModel(At(0, 0, z), skin))->SetSkeleton(skeleton);
    }
    EXPECT_TRUE(CullOne().settings.subVariantA);
    // Two models share skeleton 7 and two cameras see them, yet it is listed once. 9 is behind the
    // cameras, and the result is sorted.
    EXPECT_EQ(list->visibleSkeletons, (std::vector<uint16_t>{ 2, 7 }));
}

TEST_F(Batches, ANodeBeyondSixteenBitsIsLeftOutAndReportedOnce)
{
    const PrintLog log;
    const auto first = AddModel(At(0, 0, 5));
    auto emitter = std::make_shared<RenderParticles>();
    emitter->SetParticleCount(131072);
    emitter->SetWorld(world);
    std::vector<std::shared_ptr<RenderModel>> more = { first };
    while (more.back()->id < 131072) more.push_back(AddModel(At(0, 0, -5)));
    // Instance data has 16 bits for each entry, so up to 65535. This id is at least 131072, which
    // cut to 16 bits would become 0 and pass for another node.
    Place(*more.back(), At(0, 0, 5), 1);

    // A first pass, so that the single error below shows that the second one did not report it
    // again.
    Cull();
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf(first));
    EXPECT_EQ(log.GetErrors().size(), 1u);

    emitter = nullptr;
    more.clear();
    Cull(); // the next test gets their numbers
}

TEST(PipelineSettings, AreOrderedTotallyWhateverTheDepth)
{
    std::vector<RenderPipelineSettings> keys;
    // NAN compares false with everything, so a plain < on the depth would not give the strict
    // order that sort requires.
    for (const float depth : { -1.0f, 2.0f, 5.0f, INFINITY, NAN })
    {
        for (int bits = 0; bits < 16; bits++)
        {
            RenderPipelineSettings& key = keys.emplace_back();
            key.sortDepth = depth;
            key.depthSorted = bits & 1;
            key.depthTest = bits & 2;
            key.variant = bits & 4 ? 2 : 1;
            key.familyNumber = bits & 8;
        }
    }
    std::ranges::sort(keys, std::less<>());
    // The 5 * 16 = 80 keys all differ, some only in depth, so of two different ones exactly one
    // must be smaller, even where depthSorted is off.
    for (size_t a = 0; a < keys.size(); a++)
        for (size_t b = 0; b < keys.size(); b++) ASSERT_EQ(keys[a] < keys[b], a < b);
}
