#include "Core/Timer.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/CullingNode.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Culling/Rig.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

struct CullingThread : testing::Test, Rig
{
};

}

TEST_F(CullingThread, TheFrameNumberComesBeforeAllCommands)
{
    int64_t first = 0, second = 0;
    manager.AddCommand([&] { first = manager.GetFrame(); });
    const auto list = Cull();
    manager.AddCommand([&] { second = manager.GetFrame(); });
    const int64_t after = manager.GetFrame();
    Cull();
    EXPECT_EQ(first, after);
    EXPECT_EQ(second, first + 1);
    EXPECT_EQ(list->drawBuffer, buffer);
    EXPECT_EQ(list->renderWorld.lock(), world);
}

TEST_F(CullingThread, KeepsItsPace)
{
    const double start = PreciseMillisecs();
    for (int n = 0; n < 4; n++) Cull();
    EXPECT_GE(PreciseMillisecs() - start, 3 * 29);
}

TEST_F(CullingThread, OneThreadMakesTheSameList)
{
    std::vector<std::shared_ptr<RenderNode>> nodes = { AddCamera() };
    for (int n = 0; n < 200; n++) nodes.push_back(AddModel(At(RandomVector(30)), n % 2 ? mesh : CreateMesh()));
    for (int n = 0; n < 20; n++) nodes.push_back(AddLight(LIGHT_SPOT, At(RandomVector(30))));
    const auto threaded = Cull();

    const auto single = std::make_shared<CullingThreadManager>();
    single->SetSingleThreaded(true);
    single->RequestList(nullptr, nullptr, size);
    EXPECT_FALSE(single->TakeList());
    single->RequestList(world->culling, buffer, size);
    const auto list = single->TakeList();
    ASSERT_TRUE(list);
    list->Build(defaultmaterial);
    EXPECT_GT(list->stats.instances, 10);
    EXPECT_EQ(list->drawRecords, threaded->drawRecords);
    EXPECT_EQ(list->instanceData, threaded->instanceData);
    EXPECT_EQ(list->lightIndices, threaded->lightIndices);
}

TEST_F(CullingThread, AListKeepsWhatItDrawsAndTheSlotsOfItsNodes)
{
    const auto camera = AddCamera();
    auto model = AddModel(At(0, 0, 5), CreateMesh());
    const std::weak_ptr<RenderMesh> shape = model->lods[0][0];
    const Ids ids = IdsOf(model);

    Request();
    std::exchange(model, nullptr)->Release(); // while the request is under way
    auto list = Receive();
    EXPECT_EQ(GetIds(*list, *camera), ids);
    EXPECT_EQ(GetIds(*Cull(), *camera), IdsOf());

    std::vector<std::shared_ptr<RenderModel>> others(50);
    for (auto& other : others) EXPECT_FALSE(ids.contains((other = AddModel(Mat4()))->id));
    EXPECT_FALSE(shape.expired());
    list = nullptr;
    EXPECT_TRUE(shape.expired());
}

TEST_F(CullingThread, AListThatWasAskedForBeforeThingsEndedFindsThemAsTheyWere)
{
    const auto camera = AddCamera();
    auto paint = CreateMaterial(), poster = CreateMaterial();
    const int index = paint->GetIndex();
    auto model = AddModel(At(0, 0, 5), CreateMesh(paint));
    auto decal = AddLight(LIGHT_DECAL, At(0, 0, 5), { -1, 1 }, { 2, 2 });
    decal->SetMaterial(poster);
    const std::weak_ptr<Object> ended[] = { paint, poster, model, decal };

    Request();
    decal->SetMaterial(nullptr); // its record was written with the poster, and is not written again
    std::exchange(model, nullptr)->Release();
    std::exchange(decal, nullptr)->Release();
    std::exchange(paint, nullptr)->Release();
    std::exchange(poster, nullptr)->Release();
    const auto list = Receive();
    EXPECT_EQ(list->drawRecords.at(0).materialId, index);
    for (const auto& object : ended) EXPECT_FALSE(object.expired()) << "ended " << &object - ended;

    Cull();
    EXPECT_TRUE(ended[1].expired() && ended[3].expired()); // the others are still this list's
}

TEST_F(CullingThread, AListThatWasAskedForBeforeAChangeIsBuiltWithWhatIsThereNow)
{
    const auto camera = AddCamera();
    const auto shape = CreateMesh(CreateMaterial());
    const auto model = AddModel(At(0, 0, 5), shape);
    world->SetSkyBox(CreateMesh(CreateMaterial()));

    Request();
    const auto glass = CreateMaterial();
    glass->SetTransparent(true);
    glass->SetBackFaceCullMode(false);
    shape->SetMaterial(glass, 0);
    world->SetEnvironmentMap(std::make_shared<RenderTexture>(), 0); // shown at once by a list that knows a sky
    const auto list = Receive();
    ASSERT_EQ(GetOrder(*list, *camera), (std::vector<int>{ 0, model->id }));
    const RenderPipelineSettings& drawn = FindView(*list, *camera)->shaderBatches[0].back().settings;
    EXPECT_TRUE(drawn.blend && !drawn.cullBackFaces);
}

// For the sanitizers above all.
TEST_F(CullingThread, BearsEndlessChangeAndLeavesNothingBehind)
{
    const PrintLog log;
    std::vector<std::weak_ptr<Object>> made;
    {
        Rig rig;
        std::vector<std::shared_ptr<RenderNode>> nodes;
        std::array<std::shared_ptr<RenderMesh>, 4> shapes;
        std::shared_ptr<VisibilityList> list;
        int instances = 0, shadows = 0;
        for (int step = 0; step < 30; step++)
        {
            rig.Request();
            const auto material = CreateMaterial();
            material->SetTransparent(Chance(0.3f));
            shapes[step % 4] = rig.CreateMesh(material);
            made.push_back(shapes[step % 4]);
            shapes[0]->SetMaterial(material, step % 4);
            for (int n = 0; n < 60; n++)
            {
                const Mat4 matrix = At(RandomVector(20), RandomVector(180));
                if (n == 0)
                    nodes.push_back(rig.AddCamera(matrix));
                else if (n < 10)
                    nodes.push_back(rig.AddLight(LightType(n % 7), matrix, { 0.1f, 8 }, { 30, 20 }, true));
                else
                    nodes.push_back(rig.AddModel(matrix, shapes[n % 4]));
                made.insert(made.end(), { nodes.back(), nodes.back()->culling });
                const auto& other = nodes[random() % nodes.size()];
                if (other != nodes.back() && Chance(0.3f)) Adopt(other, *nodes.back());
                other->SetMatrix(matrix, Vec4(1), Vec3(1));
            }
            std::erase_if(nodes, [this](const auto& node) { return Chance(0.2f) && (node->Release(), true); });
            list = rig.Receive();
            instances += list->stats.instances;
            shadows += list->stats.shadows;
            for (RenderNode* node : rig.world->TakeChangedNodes())
                node->BuildRecord(std::vector<std::byte>(node->GetRecordSize()).data());
        }
        EXPECT_GT(instances, 100);
        EXPECT_GT(shadows, 10);
        made.push_back(rig.world->culling);
    }
    Cull();
    EXPECT_EQ(std::ranges::count_if(made, [](const auto& object) { return !object.expired(); }), 0);
    EXPECT_TRUE(log.GetLines().empty());
}
