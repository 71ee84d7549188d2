/*
 * Tests of models: their levels, shared meshes, bounds, collapsing, baked scales, picks, and
 * loading from files and maps. The first tests build small trees in memory and compare volumes,
 * bounds and normals with numbers worked out by hand, or with a plain loop over all triangles.
 * Those on ModelFile put their own loaders into the engine while the fixture lives and write tiny
 * text files, so that caching, failures and reloads can be followed through the log and a count of
 * reads. Models loaded from one path share an asset, reached through base, and its meshes.
 */
#include "Entities/Cameras/Camera.h"
#include "Entities/Pivot.h"
#include "Graphics/Materials/Material.h"
#include "Loaders/Loader.h"
#include "Math/Geometry/Triangle.h"
#include "Models/ModelBase.h"
#include "Physics/Collider.h"
#include "Tests/Models/Geometry.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

using namespace Corvane;
using testing::ElementsAre;

namespace
{

std::shared_ptr<Model> CreateMeshBox(const std::shared_ptr<World>& world, float size = 1)
{
    // Takes over the mesh alone; whatever else CreateBox sets up is dropped with the model it
    // returns.
    const auto model = CreateModel(world);
    model->AddMesh(CreateBox(nullptr, size)->GetMesh(0));
    model->UpdateBounds();
    return model;
}

/// Reads files such as "box 2": a box of that size with a limb. It leaves the current folder, as loaders do.
class BoxLoader : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int) override
    {
        // One byte more than is read, so the text stays terminated for stof. The size is therefore
        // a single digit.
        char text[6] = {};
        if (stream->GetSize() < 5 || stream->Read(text, 5) != 5 || !std::string_view(text).starts_with("box "))
            return false;
        // Counted once the header fits, before the number is read, so a damaged file counts too.
        reads++;
        ChangeDir(u"/");
        const auto root = CreateMeshBox(nullptr, std::stof(text + 4)); // throws for what is no digit
        CreateMeshBox(nullptr)->SetParent(root);
        root->kids[0]->islimb = true;
        // The cast is unchecked, so this loader may be used for model assets only.
        std::static_pointer_cast<ModelBase>(asset)->model = root;
        return true;
    }

    int reads = 0;
};

class Refuser : public Loader
{
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>&, int) override
    {
        // Leaves the stream at its end. The next loader can read the file only if the stream is
        // rewound between the two.
        stream->Seek(stream->GetSize());
        return false;
    }
};

class ModelFile : public FolderTest
{
protected:
    // After the swap the member holds the engine's own list, which the destructor gives back
    // before the members are destroyed.
    ModelFile() { GameEngine::Get()->modelloaders.swap(loaders); }
    ~ModelFile() override { GameEngine::Get()->modelloaders.swap(loaders); }

    PrintLog log;
    std::shared_ptr<BoxLoader> loader = std::make_shared<BoxLoader>();
    // The order matters: the one that refuses is asked first, so each successful load has gone
    // past a refusal.
    std::vector<std::shared_ptr<Loader>> loaders{ std::make_shared<Refuser>(), loader };
};

}

TEST(Model, LevelsAndWhatCopiesKeepOfThem)
{
    PrintLog log;
    const auto model = CreateMeshBox(nullptr);
    const auto far = CreateBox(nullptr, 50)->GetMesh(0);
    // Missing levels in between are created, so with the lines added to level 5 below there are
    // six, some of them empty.
    for (const int lod : { -1, 2, 4 }) model->AddMesh(far, lod);
    model->UpdateBounds();
    model->SetLodDistance(1, 2, 3);
    // Level 0 alone decides the bounds; the box of 50 on a farther level doesn't count.
    EXPECT_EQ(model->localbounds.size, Vec3(1));
    EXPECT_FALSE(model->AddMesh(0) || model->AddMesh(5) || model->AddMesh(3, -1) || model->AddMesh(3, INT_MAX));
    EXPECT_TRUE(model->AddMesh(MESH_LINES, 5));
    EXPECT_EQ(model->lods.size(), 6u);
    EXPECT_EQ(model->AddLod(CreateModel(nullptr)), -1);
    EXPECT_THAT(log.GetLines(), ElementsAre("Error: Models may have up to 4 Lods"));
    EXPECT_ERROR(model->GetMesh(0, 1), "Index out of range");

    const auto instance = std::static_pointer_cast<Model>(model->Instantiate());
    const auto copy = std::static_pointer_cast<Model>(model->Copy());
    EXPECT_EQ(instance->GetMesh(0, 2), far);
    EXPECT_NE(copy->GetMesh(0, 2), far);
    // An instance shares its meshes with the model, while a copy gets meshes of its own with equal
    // content.
    EXPECT_EQ(copy->GetMesh(0, 2)->indices, far->indices);
    for (const auto& other : { instance, copy })
    {
        // Of the six levels, 0 to 2 come along. Level 1 is empty and keeps its place, but nothing
        // from the empty level 3 on is taken over.
        EXPECT_EQ(other->lods.size(), 3u);
        EXPECT_EQ(other->GetLodDistance(), Vec3(1, 2, 3));
        EXPECT_EQ(other->GetBounds().size, Vec3(1));
    }
    // Index 3 is the fourth and last place. The new level uses the instance's mesh itself, which
    // is the model's.
    EXPECT_EQ(copy->AddLod(instance), 3);
    EXPECT_EQ(copy->GetMesh(0, 3), model->GetMesh(0));
    instance->Clear();
    EXPECT_TRUE(instance->lods.size() == 1 && model->CountMeshes() == 1);
}

TEST(Model, InstancesReachAsFarAsTheMeshThatTheyShare)
{
    const auto world = CreateWorld();
    const auto model = CreateMeshBox(world);
    const auto instance = model->Instantiate(world);
    // The model stays at the origin, so a ray at x = 10 can meet only the instance.
    instance->SetPosition(10, 0, 0);
    const auto mesh = model->GetMesh(0);
    const auto reaches = [&](float height)
    { return world->Pick(Vec3(10, height, -5), Vec3(10, height, 5), 0, true).entity == instance; };
    EXPECT_FALSE(reaches(3));

    for (int v = 0; v < mesh->CountVertices(); v++)
        mesh->SetVertexPosition(v, mesh->GetVertexPosition(v) * Vec3(1, 8, 1));
    // Moving single vertices is followed by an explicit update, unlike Translate and Scale below.
    // Only the mesh is told; the instance has to find out by itself.
    mesh->UpdateBounds();
    EXPECT_TRUE(reaches(3));
    mesh->Translate(0, 10, 0);
    // The mesh reached from -4 to 4 and now reaches from 6 to 14. Doubling it later gives 12 to
    // 28, which is why a ray at 27 hits.
    EXPECT_FLOAT_EQ(instance->GetBounds().max.y, 14);
    EXPECT_TRUE(reaches(13));
    mesh->Scale(1, 2, 1);
    EXPECT_TRUE(reaches(27));

    const auto camera = CreateCamera(world);
    camera->SetPosition(10, 20, -50);
    EXPECT_FALSE(camera->IsCulled(instance));
    mesh->Translate(0, 1000, 0);
    EXPECT_TRUE(camera->IsCulled(instance));
}

TEST(Model, CollapseMergesWhatIsAlikeWhereItStands)
{
    const auto world = CreateWorld();
    const auto root = CreateMeshBox(world), mirrored = CreateMeshBox(world), painted = CreateMeshBox(world);
    const auto between = CreatePivot(world);
    root->SetPosition(10, 0, 0);
    root->SetRotation(0, 90, 0);
    between->SetParent(root, false);
    // The root is turned by 90 degrees, so 5 along its z becomes 5 along the world's x, and the
    // pivot stands at x = 15.
    between->SetPosition(0, 0, 5);
    mirrored->SetParent(between, false);
    mirrored->SetRotation(0, 0, 90);
    // Turned about z, the side of length 4 stands upright and reaches y = 2. The negative scale
    // also mirrors the box.
    mirrored->SetScale(-4, 1, 1);
    painted->SetMaterial(CreateMaterial());
    painted->SetParent(root, false);
    const auto original = root->GetMesh(0);

    root->Collapse();
    ASSERT_EQ(root->CountMeshes(), 2);
    // The root adds 1 and the mirrored box 4. The painted one has a different material and stays a
    // mesh of its own.
    EXPECT_NEAR(GetVolume(*root->GetMesh(0)), 5, 1e-4);
    EXPECT_EQ(root->GetMesh(1)->GetMaterial(), painted->GetMesh(0)->GetMaterial());
    EXPECT_THAT(root->GetBounds().max, IsAt(Vec3(15.5f, 2, 0.5f)));
    EXPECT_TRUE(root->kids.empty());
    // The pivot has no mesh to merge, so it is set free and keeps its place in the world.
    EXPECT_THAT(between->GetPosition(true), IsAt(Vec3(15, 0, 0)));
    // The root's mesh may be shared with others, so merging goes into a new mesh and leaves the
    // old one at 24 vertices.
    EXPECT_EQ(original->CountVertices(), 24);
}

TEST(Model, BakingAMirroringScaleKeepsTheOutside)
{
    const auto model = CreateMeshBox(nullptr);
    const auto mesh = model->GetMesh(0);
    // The same mesh is on two levels and must be baked once. Baked twice it would have a volume of
    // 576 instead of 24.
    model->AddMesh(mesh, 1);
    model->SetScale(-2, 3, 4);
    model->BakeScale();
    EXPECT_EQ(model->GetScale(), Vec3(1));
    EXPECT_THAT(model->GetBounds().size, IsAt(Vec3(2, 3, 4)));
    EXPECT_NEAR(GetVolume(*mesh), 24, 1e-4);
    for (int p = 0; p < 12; p++) EXPECT_TRUE(mesh->IsPrimitiveFlat(p, 0.001f));

    // An empty mesh of lines can't become quads, so the conversion drops it and one mesh remains.
    model->AddMesh(MESH_LINES);
    model->ConvertMeshes(MESH_QUADS);
    ASSERT_EQ(model->CountMeshes(), 1);
    EXPECT_NEAR(GetVolume(*model->GetMesh(0)), 24, 1e-4);
}

TEST(Model, BakingTheScaleOfATreeChangesNothingThatIsSeen)
{
    const auto root = CreateMeshBox(nullptr), turned = CreateMeshBox(nullptr);
    // These share one mesh with turned: the kid joins the tree below, the outsider stays out of it
    // and must not change.
    const auto instantiate = [&] { return std::static_pointer_cast<Model>(turned->Instantiate(nullptr)); };
    const auto outsider = instantiate(), kid = instantiate();
    turned->GetMesh(0)->SetRenderLayers(2);
    root->SetCollider(CreateBoxCollider(Vec3(1)));
    root->SetPosition(10, 0, 0);
    root->SetRotation(10, 20, 30);
    root->SetScale(-2, 3, 1);
    turned->SetParent(root, false);
    turned->SetPosition(1, 2, 3);
    // A turned kid under an uneven scale is sheared. No scale of its own can express that, so the
    // vertices have to take it up.
    turned->SetRotation(0, 0, 40);
    turned->SetScale(2);
    kid->SetParent(turned, false);
    kid->SetPosition(0, 1, 0);
    kid->SetScale(1, -1, 0.5f);

    const auto look = [&]
    {
        // Works on an instance, so collapsing leaves the tree under test alone. The result is the
        // whole tree as one mesh in world space, with the vertices in the same order each time.
        const auto merged = std::static_pointer_cast<Model>(root->Instantiate(nullptr));
        merged->Collapse();
        const auto seen = CreateMesh();
        merged->GetMesh(0)->AppendTo(seen, merged->matrix);
        return seen;
    };
    const auto before = look();
    root->BakeScale();
    const auto after = look();
    ASSERT_EQ(after->CountVertices(), before->CountVertices());
    for (int i = 0; i < after->CountVertices(); i++)
    {
        EXPECT_THAT(after->GetVertexPosition(i), IsAt(before->GetVertexPosition(i)));
        EXPECT_THAT(after->GetVertexNormal(i), IsAt(before->GetVertexNormal(i)));
    }
    // The root's scale gives a factor of 6. Inside it the boxes have volumes of 1, 2 * 2 * 2 = 8
    // and 8 * 0.5 = 4, which makes 78.
    EXPECT_NEAR(GetVolume(*after), 6 * (1 + 8 + 4), 1e-2);
    for (const auto& model : { root, turned, kid }) EXPECT_THAT(model->GetScale(true), IsAt(Vec3(1)));
    EXPECT_THAT(root->GetCollider()->GetBounds().size, IsAt(Vec3(2, 3, 1)));
    EXPECT_NEAR(GetVolume(*outsider->GetMesh(0)), 1, 1e-4) << "it shares the kids' mesh";
    // The kid needs a mesh of its own now, since its scale differs from its parent's, and the
    // render layers have to come along to it.
    EXPECT_EQ(kid->GetMesh(0)->GetRenderLayers(), 2);
}

TEST(Model, NormalsStayUprightUnderUnevenScale)
{
    const auto model = CreateModel(nullptr);
    const auto slope = CreateSquare();
    slope->Rotate(0, 0, 45);
    slope->UpdateNormals();
    slope->SetVertexAltNormal(0, slope->GetVertexNormal(0));
    model->AddMesh(slope);
    model->UpdateBounds();
    model->SetScale(-4, 1, 2);
    // Normals are divided by the scale. The slope's (-1, 1, 0) over (-4, 1, 2) gives (0.25, 1, 0),
    // which points along (1, 4, 0); multiplying as for positions would give (4, 1, 0).
    const Vec3 upright = Vec3(1, 4, 0).Normalize();

    PickInfo pick;
    ASSERT_TRUE(model->Pick(Vec3(-1, 5, 1), Vec3(-1, -5, 1), pick));
    EXPECT_THAT(pick.normal, IsAt(upright));

    const auto collapsed = CreateModel(nullptr);
    model->SetParent(collapsed);
    collapsed->Collapse();
    EXPECT_THAT(collapsed->GetMesh(0)->GetVertexNormal(0), IsAt(upright));
    EXPECT_THAT(collapsed->GetMesh(0)->vertices[0].altnormal, IsAt(upright));
    // Collapsing has left the slope's mesh as it was, so it can still be baked here.
    model->BakeScale();
    EXPECT_THAT(slope->GetVertexNormal(0), IsAt(upright));
    // The face normal comes from the order of the corners, so it is right only if baking a
    // mirroring scale also reverses them.
    EXPECT_THAT(slope->GetPrimitiveNormal(0), IsAt(upright));
}

TEST(Model, ASphereKeepsItsRadiusAgainstAScaledModel)
{
    const auto wall = CreateMeshBox(nullptr);
    wall->SetScale(10, 3, 0.2f);
    PickInfo pick;
    ASSERT_TRUE(wall->Pick(Vec3(5.4f, 0, -20), Vec3(5.4f, 0, 20), pick, 0.5f, true));
    // The wall ends at x = 5 and z = -0.1. The sphere's centre passes 0.4 beside that edge, so
    // with a radius of 0.5 it touches when it is 0.3 in front, at z = -0.4. The normal is (0.4, 0,
    // -0.3) / 0.5. At 5.6 the gap of 0.6 is too wide.
    EXPECT_THAT(pick.position, IsAt(Vec3(5.4f, 0, -0.4f)));
    EXPECT_THAT(pick.normal, IsAt(Vec3(0.8f, 0, -0.6f)));
    EXPECT_FALSE(wall->Pick(Vec3(5.6f, 0, -20), Vec3(5.6f, 0, 20), pick, 0.5f, true));
}

TEST(Model, WhatIsScaledFlatCanBePicked)
{
    const auto paper = CreateMeshBox(nullptr);
    // A scale of 0 leaves a matrix without an inverse, so the ray can't simply be taken into the
    // model's space. The box still covers -1 to 1 in x and z.
    paper->SetScale(2, 0, 2);
    PickInfo pick;
    ASSERT_TRUE(paper->Pick(Vec3(0.9f, 5, 0.9f), Vec3(0.9f, -5, 0.9f), pick));
    EXPECT_THAT(pick.position, IsAt(Vec3(0.9f, 0, 0.9f)));
    EXPECT_FALSE(paper->Pick(Vec3(1.1f, 5, 0.9f), Vec3(1.1f, -5, 0.9f), pick));
}

TEST(Model, ClosestPicksAgreeWithAPlainLoop)
{
    RandomValues random;
    const auto world = CreateWorld();
    std::vector<std::shared_ptr<Model>> models;
    for (int i = 0; i < 8; i++)
    {
        const auto& model = models.emplace_back(CreateMeshBox(world));
        model->AddMesh(CreateSphere(nullptr, 0.65f, 4)->GetMesh(0));
        model->UpdateBounds();
        model->SetPosition(random.Point(-1, 1));
        model->SetRotation(random.Euler());
        model->SetScale(random.Number(0.5f, 1.5f));
        // Parents are among the first four and come before their kids, so all are in the tree of
        // models[0]. Models 6 and 7, which the filter refuses, have no kids that it would accept.
        if (i > 0) model->SetParent(models[random.Integer(0, std::min(i - 1, 3))]);
        if (i > 5) model->name = u"refused";
    }
    const PickFilter filter = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object>)
    { return entity->name.empty(); };

    int hits = 0;
    for (int round = 0; round < 300; round++)
    {
        // The ray starts 8 units from the centre, and its midpoint is a random point between -2
        // and 2, so it passes near the models.
        const Vec3 from = random.Point(-1, 1).Normalize() * 8, to = random.Point(-2, 2) * 2 - from;
        // Each hit becomes the new end of the line, so later triangles count only when they are
        // nearer. The call below passes a copy because it also writes to this variable.
        Vec3 nearest = to;
        std::shared_ptr<Entity> expected;
        for (const auto& model : std::span(models).first(6))
            for (const auto& mesh : model->lods[0]->meshes)
                for (const auto& [a, b, c] : GetTriangles(*mesh))
                    if (Triangle(model->matrix * a, model->matrix * b, model->matrix * c)
                            .IntersectsLine(from, Vec3(nearest), nearest))
                        expected = model;

        PickInfo pick;
        ASSERT_EQ(models[0]->Pick(from, to, pick, 0, true, true, filter), expected != nullptr) << round;
        if (!expected) continue;
        hits++;
        EXPECT_EQ(pick.entity, expected);
        EXPECT_THAT(pick.position, IsAt(nearest));
        // Turning the normal by the normalized matrix is enough here, since the scales are even;
        // the 0 in w leaves out the position.
        EXPECT_THAT(
            pick.normal,
            IsAt((expected->matrix.Normalize() * Vec4(pick.mesh->GetPrimitiveNormal(pick.primitive), 0)).xyz()));
    }
    // Makes sure that enough rounds compared a real hit rather than two misses.
    EXPECT_GT(hits, 50);
}

TEST_F(ModelFile, IsReadOnceAndSharedWhileAnInstanceLives)
{
    Put("Models/a.box", "box 2");
    {
        // The second path differs in case and slashes but has to find the same asset.
        const auto first = LoadModel(nullptr, u"Models/a.box"), second = LoadModel(nullptr, u"models\\A.BOX");
        ASSERT_TRUE(first && second);
        EXPECT_EQ(CurrentDir(), WString(folder.string()));
        EXPECT_EQ(loader->reads, 1);
        EXPECT_TRUE(first != second && first->base == second->base && first->GetMesh(0) == second->GetMesh(0));
        EXPECT_EQ(second->kids.size(), 1u);
        // A copy owns its meshes and is no longer tied to the asset.
        EXPECT_FALSE(std::static_pointer_cast<Model>(first->Copy())->base);
        EXPECT_NE(LoadModel(nullptr, u"Models/a.box", LOAD_UNMANAGED | LOAD_QUIET)->base, first->base);
        EXPECT_NE(LoadModel(nullptr, ReadFile(u"Models/a.box"), LOAD_QUIET)->base, first->base);
        // The two loads above made assets of their own and must not replace the shared one.
        EXPECT_EQ(FindCachedAsset(u"Models/a.box"), first->base);
    }
    EXPECT_EQ(log.Count("Loading model \"Models/a.box\""), 1);
    // Three assets end with the block: the shared one, the unmanaged one and the one read from a
    // stream. The cache does not keep them alive.
    EXPECT_EQ(log.Count("Deleting model \"Models/a.box\""), 3);
    EXPECT_FALSE(FindCachedAsset(u"Models/a.box"));
}

TEST_F(ModelFile, AFailureIsToldAndNotKept)
{
    Put("other.box", "something else");
    // The header fits, so the loader changes the folder and then throws at the number. The folder
    // has to be restored on this way out as well.
    Put("damaged.box", "box x");
    for (const std::string name : { "missing.box", "other.box", "damaged.box" })
    {
        EXPECT_FALSE(LoadModel(nullptr, WString(name)));
        EXPECT_EQ(log.GetLines().back(), "Error: Failed to load model \"" + name + "\"");
        EXPECT_EQ(CurrentDir(), WString(folder.string()));
        EXPECT_FALSE(FindCachedAsset(WString(name)));
    }
    log.Clear();
    EXPECT_FALSE(LoadModel(nullptr, u"other.box", LOAD_QUIET));
    EXPECT_THAT(log.GetLines(), ElementsAre());
}

TEST_F(ModelFile, AnAssetThatLostItsModelReadsItsFileAgain)
{
    Put("a.box", "box 2");
    const auto first = LoadModel(nullptr, u"a.box");
    first->SetCollider(ModelCollider::CONVEX);
    ASSERT_TRUE(first->GetCollider());
    EXPECT_EQ(first->GetCollider(), first->base->GetCollider(true));
    EXPECT_NEAR(first->base->GetCollider(false)->GetBounds().size.x, 2, 0.1);

    Put("a.box", "none");
    // The new text is too short for the loader. A failed reload keeps the former model and
    // collider, so the next load still gives a box of 2.
    EXPECT_FALSE(first->base->Reload());
    EXPECT_NEAR(first->base->GetCollider(false)->GetBounds().size.x, 2, 0.1);
    EXPECT_EQ(LoadModel(nullptr, u"a.box")->GetBounds().size, Vec3(2));
    // With the model gone from the asset there is nothing to fall back on, and the next load has
    // to read the file, which is still damaged.
    first->base->Clear();
    EXPECT_FALSE(LoadModel(nullptr, u"a.box"));
    EXPECT_EQ(log.Count("Error: Failed to load model \"a.box\""), 1);

    Put("a.box", "box 6");
    // A pivot is not a model, so the asset counts as empty and the file is read again. The
    // collider has to be made anew with it, or it would keep the old size of 2.
    first->base->model = CreatePivot(nullptr);
    EXPECT_EQ(LoadModel(nullptr, u"a.box")->GetBounds().size, Vec3(6));
    EXPECT_NEAR(first->base->GetCollider(false)->GetBounds().size.x, 6, 0.1);
}

TEST_F(ModelFile, TakesTheColliderBesideIt)
{
    Put("a.box", "box 2");
    Put("a.box.phy", "never read");
    // This one is taken before the .phy file, whose unreadable text would otherwise leave an error
    // in the log.
    Put("a.box.collider", R"({"collider": {"parts": [{"shape": "BOX", "size": [10, 10, 10]}]}})");
    const auto model = LoadModel(nullptr, u"a.box");
    ASSERT_TRUE(model->GetCollider());
    // The collider is larger than the box of 2, so the bounds show that it was used.
    EXPECT_NEAR(model->GetBounds().size.x, 10, 0.1);

    Put("b.box", "box 2");
    Put("b.box.phy", Get("a.box.collider"));
    EXPECT_NEAR(LoadModel(nullptr, u"b.box")->GetBounds().size.x, 10, 0.1);
    EXPECT_THAT(log.GetErrors(), ElementsAre());
}

TEST_F(ModelFile, AMapHoldsTheMeshesThatNoFileProvides)
{
    Put("a.box", "box 2");
    ASSERT_TRUE(CreateMaterial()->Save(u"stone.mat"));
    const auto instance = LoadModel(nullptr, u"a.box"), built = CreateBox(nullptr, 3);
    built->SetMaterial(LoadMaterial(u"stone.mat"));
    built->AddMesh(CreateSquare(), 2);
    // This material was not saved to a file, unlike the one above, so the map itself has to hold
    // it.
    built->GetMesh(0, 2)->SetMaterial(CreateMaterial());
    const auto scene = CreateScene();
    // One model tied to a file, a copy that is not, one built in memory, and an instance that
    // shares the latter's mesh.
    scene->entities = { instance, instance->Copy(), built, built->Instantiate() };
    ASSERT_TRUE(scene->Save(u"a.map"));

    const auto loaded = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(loaded && loaded->entities.size() == 4);
    const auto get = [&](int index) { return std::dynamic_pointer_cast<Model>(loaded->entities[index]); };
    // A model from a file comes back through the cache with the very same mesh, while the copy's
    // mesh is read from the map and has the volume of a box of 2, which is 8.
    EXPECT_EQ(get(0)->GetMesh(0), instance->GetMesh(0));
    EXPECT_NE(get(1)->GetMesh(0), instance->GetMesh(0));
    EXPECT_NEAR(GetVolume(*get(1)->GetMesh(0)), 8, 1e-4);
    EXPECT_TRUE(get(0)->kids.size() == 1 && get(1)->kids.size() == 1);
    // A mesh that two entities share is shared again after loading.
    EXPECT_EQ(get(2)->GetMesh(0), get(3)->GetMesh(0));
    EXPECT_EQ(get(2)->GetMesh(0)->GetMaterial(), built->GetMesh(0)->GetMaterial());
    // The empty level 1 has to survive, or the mesh of level 2 would move up.
    EXPECT_TRUE(get(2)->CountMeshes(1) == 0 && get(2)->GetMesh(0, 2)->GetMaterial());
    EXPECT_THAT(get(2)->GetBounds().size, IsAt(Vec3(3)));
    EXPECT_THAT(log.GetErrors(), ElementsAre());
}
