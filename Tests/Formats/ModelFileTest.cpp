/*
 * Saves models in the engine's own format, reads them back and compares, and also builds files by
 * hand to pin down the bytes and to see broken ones refused. MakeTriangle and MakePuppet give the
 * models, and Write, Reload and Node turn models or numbers into files. A second group of tests is
 * about what a save leaves on disk next to the model: which material and picture files are
 * written, which are only referred to, and which must stay as they were. These use real files in
 * the current folder, so the order of Put, ChangeDir and Save matters.
 */
#include "Entities/Pivot.h"
#include "Files/Json.h"
#include "Files/Lookup.h"
#include "Files/Package.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Physics/Collider.h"
#include "Terrain/Terrain.h"
#include "Tests/Formats/Formats.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using namespace testing;

namespace
{

// The texture has no file, so saving a model that uses it has to write one. The colour serves as a
// mark by which tests tell pictures apart.
std::shared_ptr<Texture> MakeTexture(unsigned color)
{
    const auto pixmap = CreatePixmap(2, 2);
    pixmap->Fill(color);
    return CreateTexture(TEXTURE_2D, 2, 2, TEXTURE_RGBA, { pixmap });
}

std::shared_ptr<Model> MakeTriangle()
{
    const auto model = CreateModel(nullptr);
    std::vector<Vertex> vertices(3);
    vertices[1].position.y = vertices[2].position.x = 1;
    model->AddMesh(CreateMesh(MESH_TRIANGLES, vertices, { 0, 1, 2 }));
    return model;
}

/// A triangle whose corners follow the ends of two limbs; the bones' ids run against their order.
std::shared_ptr<Model> MakePuppet(int rootid, int animations)
{
    const auto model = MakeTriangle();
    const auto skeleton = CreateSkeleton(nullptr);
    // Order is root, arm, hand, but arm has id 1 and hand id 0. A writer or reader that takes the
    // place in the tree for the id binds the corners to the wrong bones.
    const auto root = CreateBone(skeleton, nullptr, rootid), arm = CreateBone(skeleton, root, 1),
               hand = CreateBone(skeleton, arm, 0);
    root->name = u"root", arm->name = u"arm", hand->name = u"hand";
    root->position = Vec3(0, 0, 1), arm->position = Vec3(0, 1, 0), hand->position = Vec3(1, 0, 0);
    // The root gets three frames and the arm only two, so the sequences of one animation differ in
    // length. Only the root's carries the name. The arm rises to y 2 in the first animation and to
    // y 3 in the second, which keeps them apart.
    for (int i = 0; i < animations; i++)
    {
        root->AddAnimation(CreateSequence(u"move" + WString(i), 2, std::vector<KeyFrame>(3)));
        root->animations[i]->flags = 0;
        arm->AddAnimation(
            CreateSequence({}, 2, { { Vec3(0, 1, 0), 1, Quat() }, { Vec3(0, 2.0f + i, 0), 1, Quat(Vec3(0, 90, 0)) } }));
    }
    skeleton->SetBindPose();
    // Puts the inverse off from what the bind pose would give, so a reader that works it out anew
    // instead of taking the stored one is noticed.
    hand->inversebindmatrix.t.z += 5;
    model->SetSkeleton(skeleton);
    for (int i = 0; i < 3; i++)
    {
        // The last corner follows the root if its id is 2, and hand if it is -1, as an index
        // cannot be negative. The second index, 200, names no bone; its weight is 0, so it must
        // neither be refused nor used.
        model->GetMesh(0)->vertices.Edit()[i].boneindices = { uint8_t(i == 2 ? std::max(rootid, 0) : i), 200 };
        model->GetMesh(0)->vertices.Edit()[i].boneweights = { 1 };
    }
    return model;
}

// Follows the first bone only, which is enough as MakePuppet gives it the whole weight. The bones
// must have been brought up to date, as Pose does.
Vec3 GetSkinned(const Model& model, int index)
{
    const Vertex& vertex = model.GetMesh(0)->vertices[index];
    const Bone& bone = *model.skeleton->GetBone(vertex.boneindices[0]);
    return bone.matrix * bone.inversebindmatrix * vertex.position;
}

void Pose(Model& model, int animation, double frame)
{
    model.skeleton->root->SampleAnimation(frame, 1, animation, true);
    model.skeleton->UpdateBoneData();
}

// The order counts: other tests take the box by 0, the capsule by 4, the hull by 6 and the mesh by
// 7.
std::vector<std::shared_ptr<Collider>> MakeEachCollider()
{
    const Vec3 offset(1, 2, 3), rotation(10, 20, 30);
    return { CreateBoxCollider(Vec3(1, 2, 3), offset, rotation),
             CreateCylinderCollider(1, 3, offset, rotation),
             CreateConeCollider(1, 3, offset, rotation),
             CreateSphereCollider(2, offset),
             CreateCapsuleCollider(1, 4, offset, rotation),
             CreateChamferCylinderCollider(2, 1, offset, rotation),
             CreateConvexHullCollider({ Vec3(), Vec3(1, 0, 0), Vec3(0, 2, 0), Vec3(0, 0, 3) }, 0.01f),
             CreateMeshCollider({ { Vec3(), Vec3(1, 0, 0), Vec3(0, 2, 0) } }, false) };
}

class ModelFile : public Formats
{
protected:
    // Goes over the disk, and each call replaces the a.mdl of the one before.
    std::string Write(const std::shared_ptr<Model>& model)
    {
        EXPECT_TRUE(model->Save(u"a.mdl", SAVE_QUIET));
        return Get("a.mdl");
    }

    std::shared_ptr<Model> Reload(const std::shared_ptr<Model>& model) { return Read(Write(model)); }
};

// Stops right after "KIDS", so whoever uses it has to add the number of kids. The first 0 is the
// number of levels of detail in Node, and the number behind "PICK" in the triangle's bytes.
const std::string EMPTY_NODE = Bytes(0, "SKEL", 0, "ATCH", -1, "ASET", 0, "PHYS", 0, "KIDS");

// Builds a node without a name at the origin. Each text is preceded by its size in bytes, and rest
// has to begin with the levels of detail and end with the kids.
std::string Node(const std::string& properties, const std::string& rest = EMPTY_NODE + Bytes(0),
                 const std::string& settings = "")
{
    return Bytes("NODE", 0, int(properties.size()), properties, int(settings.size()), settings, Vec3(), Quat(), Vec3(1),
                 Vec4(1), Vec3(), rest);
}

}

TEST_F(ModelFile, ATriangleHasTheseBytes)
{
    const auto model = MakeTriangle();
    model->name = u"ä";
    // Colours are stored as bytes, so 1.2 is held at 255 and -0.1 at 0, while 0.5 * 255 = 127.5 is
    // rounded up to 0x80.
    model->GetMesh(0)->vertices.Edit()[0].color = Vec4(1.2f, -0.1f, 0.5f, 1);
    CreatePivot(nullptr)->SetParent(model);
    // The length of 4 keeps the zero inside the first colour, at which the literal alone would
    // end.
    const auto vertex = [](const Vec3& position, const char* color)
    { return Bytes(position, Vec3(), Vec4(), std::string(color, 4), 1.f, Vec3(), Vec3(), 0, 0, 0, Vec3(), 1.f); };
    // The name has length 2 because ä takes two bytes in UTF-8. The triangle's indices come as
    // their width, 2, their number, 3, and then three shorts.
    EXPECT_EQ(
        Write(model),
        Bytes("Corva Model", '\0', 304, "NODE", 2, "ä", 0, 0, Vec3(), Quat(), Vec3(1), Vec4(1), Vec3(16, 32, 64)) +
            Bytes(1, "LOD_", 0, 1, "MESH", 3, NAN, 0, 0, 0, 88, 3, vertex(Vec3(), "\xFF\0\x80\xFF")) +
            Bytes(vertex(Vec3(0, 1, 0), "\xFF\xFF\xFF\xFF"), vertex(Vec3(1, 0, 0), "\xFF\xFF\xFF\xFF")) +
            Bytes(2, 3, short(0), short(1), short(2), "PRIM", 0, "MSET", 0, "PICK", EMPTY_NODE, 1) +
            Node("", EMPTY_NODE + Bytes(0), R"({"shadows":false})")); // as no pivot casts any
    ExpectOneLoader(Get("a.mdl"));
}

TEST_F(ModelFile, AllThatItHoldsComesBackAndTheModelStaysAsItWas)
{
    const auto model = MakePuppet(-1, 2), kid = MakePuppet(2, 1);
    const auto quads = CreatePlaneMesh(1, 1, 2, 1, MESH_QUADS);
    quads->name = u"far";
    // One flag for two quads; the missing one has to come back as 15, which is all four edges.
    quads->edgeflags = { 5 };
    quads->SetTessellation(true);
    model->AddMesh(quads, 1);
    model->SetLodDistance(1, 2, 3);
    kid->SetParent(model);
    kid->SetLodDistance(4, 5, 6);
    kid->SetScale(1, -2, 3);
    kid->SetColor(1, 0, 0, 0.5f);
    ASSERT_TRUE(kid->Attach(model, u"hand"));
    // The model is saved in the middle of a movement. The file must still hold the bind pose, in
    // which hand is at (1, 1, 1), the sum of the three bones' positions.
    Pose(*model, 0, 1);

    const std::string bytes = Write(model);
    // Saving must not renumber the bones or drop animations in the model itself.
    EXPECT_TRUE(model->CountAnimations() == 2 && model->skeleton->bones[0]->id == 0);
    // In the file hand has the number 2, though its id in memory is 0: the writer numbers the
    // bones anew.
    EXPECT_THAT(bytes, HasSubstr(Bytes("ATCH", 2)));
    const auto loaded = Read(bytes), loadedkid = GetKid(loaded, 0);
    EXPECT_THAT(loaded->skeleton->FindBone(u"hand")->GetPosition(true), IsAbout(Vec3(1, 1, 1)));
    EXPECT_TRUE(loaded->skeleton->root->id == -1 && loadedkid->skeleton->root->id == 0);
    EXPECT_TRUE(loaded->GetAnimationName(1) == "move1" && loaded->GetAnimationSpeed(1) == 2 &&
                loaded->CountAnimationFrames(1) == 3);
    EXPECT_TRUE(loadedkid->CountAnimations() == 1 && loadedkid->color == kid->color &&
                loadedkid->GetLodDistance() == Vec3(4, 5, 6));
    // One point off all axes shows a wrong move, turn, scale or mirroring at once.
    EXPECT_THAT(loadedkid->matrix * Vec3(1, 2, 3), IsAbout(kid->matrix * Vec3(1, 2, 3)));
    const Mesh& far = *loaded->GetMesh(0, 1);
    EXPECT_TRUE(far.name == "far" && far.type == MESH_QUADS && far.GetTessellation() && !far.GetSkinned());
    EXPECT_THAT(far.edgeflags, ElementsAre(5, 15));

    kid->Detach();
    kid->SetMatrix(Mat4(), false);
    // The reread kid has other bone ids in memory than the original, yet both must be saved as the
    // same bytes.
    EXPECT_EQ(Write(Reload(model)), Write(model));
    // The model is compared in its second animation, so that a mix-up with the first would show.
    // Skinned corners are compared, not ids, since those may differ.
    for (const auto& [original, copy, animation] : { std::tuple(model, loaded, 1), { kid, loadedkid, 0 } })
    {
        Pose(*original, animation, 1);
        Pose(*copy, animation, 2); // the short sequence has repeated its last frame
        EXPECT_TRUE(copy->GetMesh(0)->GetSkinned());
        for (int i = 0; i < 3; i++) EXPECT_THAT(GetSkinned(*copy, i), IsAbout(GetSkinned(*original, i)));
    }
}

TEST_F(ModelFile, PropertiesAndPhysicsSettingsComeBack)
{
    const auto model = MakeTriangle(), wheel = MakeTriangle();
    wheel->SetParent(model);
    for (const auto& part : { model, wheel })
    {
        part->properties["price"] = 5;
        // Only index 2 is set, so the index itself has to survive and not just the order.
        part->properties["sizes"][2] = "XL";
        part->SetMass(2.5f);
        part->SetGravityMode(false);
        part->SetHidden(true);
    }
    const auto loaded = Read(Write(model));
    for (const auto& part : { loaded, GetKid(loaded, 0) })
    {
        EXPECT_EQ(part->properties["price"].ToInteger(), 5);
        EXPECT_EQ(part->properties["sizes"][2].text, "XL");
        EXPECT_TRUE(part->mass == 2.5f && part->hidden && !part->gravitymode);
    }
    // Each round wraps the table in another, 300 deep. The save has to fail rather than write a
    // file that cannot be read.
    for (int i = 0; i < 300; i++)
    {
        quillmere::table outer;
        outer["inner"] = wheel->properties;
        wheel->properties = outer;
    }
    EXPECT_FALSE(model->Save(u"deep.mdl")) << "no reader would take it";
}

TEST_F(ModelFile, EachColliderComesBack)
{
    const auto model = MakeTriangle();
    auto colliders = MakeEachCollider();
    // The last one holds one of each kind, so nested parts are covered by the same loop.
    colliders.push_back(CreateCompoundCollider(colliders));
    for (const auto& collider : colliders)
    {
        model->SetCollider(collider);
        const auto loaded = Reload(model)->collider;
        ASSERT_TRUE(loaded) << collider->kind;
        EXPECT_TRUE(loaded->kind == collider->kind && loaded->parts.size() == collider->parts.size());
        EXPECT_THAT(loaded->bounds.min, IsAbout(collider->bounds.min));
        EXPECT_THAT(loaded->bounds.max, IsAbout(collider->bounds.max));
    }
    // A compound without parts comes back as no collider at all.
    model->SetCollider(CreateCompoundCollider({}));
    EXPECT_FALSE(Reload(model)->collider);

    model->SetCollider(colliders[0]);
    std::string bytes = Write(model);
    // The new tag is as long as the old one, so all that follows keeps its place. The model has to
    // load without the collider, and with one error.
    EXPECT_TRUE(Read(bytes.replace(bytes.find("BOX_"), 4, "TUBE")));
    EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("Unknown collider shape")));
}

TEST_F(ModelFile, IndicesAreAsWideAsTheyNeedToBe)
{
    const auto model = CreateModel(nullptr);
    // 69999 does not fit into 16 bits, so this mesh needs wider indices than the triangle next to
    // it.
    model->AddMesh(CreateMesh(MESH_LINES, std::vector<Vertex>(70000), { 1, 69999 }));
    model->AddMesh(MakeTriangle()->GetMesh(0));
    // Three cases in one list: 0, 1, 7 names a corner that does not exist and is left out whole,
    // 2, 1, 0 is good, and the last 1 is no full triangle.
    model->GetMesh(1)->indices.Edit() = { 0, 1, 7, 2, 1, 0, 1 };
    const auto loaded = Reload(model);
    EXPECT_THAT(loaded->GetMesh(0)->indices, ElementsAre(1, 69999));
    EXPECT_THAT(loaded->GetMesh(1)->indices, ElementsAre(2, 1, 0));
}

TEST_F(ModelFile, EachMaterialGetsAFileOfItsOwn)
{
    Put("Cars/abc.mat", R"({"material": {"roughness": 0.5}})");
    Put("Shared/glass.mat", R"({"material": {"roughness": 0.625}})");
    Put("Cars/car.mdl.meta", R"({"metadata": {"texture": 1, "materialfiles": ["old"]}})");
    std::vector<std::shared_ptr<Material>> materials;
    // Nameless materials are called after the model, car1 and car2. "a/b:c.x" is cut down to abc,
    // which is taken by a file already in use, so it becomes abc2. "ABC" differs from it only in
    // case, which some file systems ignore, and becomes ABC3.
    for (const char* name : { "", "a/b:c.x", "ABC", "" })
    {
        materials.push_back(CreateMaterial());
        materials.back()->name = name;
        // The size has already grown, so the values run from 1/16 to 4/16 and mark each material.
        materials.back()->SetRoughness(materials.size() / 16.0f);
    }
    // One material used twice must not get two files, and the two loaded ones keep theirs.
    materials.insert(materials.end(),
                     { materials[0], LoadMaterial(u"Shared/glass.mat"), LoadMaterial(u"Cars/abc.mat") });
    const auto model = CreateModel(nullptr);
    for (const auto& material : materials) model->AddMesh()->SetMaterial(material);

    ASSERT_TRUE(model->Save(u"Cars/car.mdl"));
    EXPECT_THAT(List("Cars"),
                ElementsAre("ABC3.mat", "abc.mat", "abc2.mat", "car.mdl", "car.mdl.meta", "car1.mat", "car2.mat"));
    // Only files that the model did not name itself are listed. The old list is replaced, but the
    // unrelated "texture" entry stays.
    EXPECT_EQ(LoadJson(u"Cars/car.mdl.meta").dump(),
              R"({"metadata":{"materialfiles":["./abc.mat","Shared/glass.mat"],"texture":1}})");
    // Now neither path is right from the current folder. Both have to be found from the folder of
    // the model.
    std::filesystem::rename("Cars", "Moved");
    std::filesystem::rename("Shared", "Moved/Shared");
    const auto loaded = LoadModel(nullptr, u"Moved/car.mdl");
    for (int i = 0; i < std::ssize(materials); i++)
        EXPECT_EQ(loaded->GetMesh(i)->GetMaterial()->GetRoughness(), materials[i]->GetRoughness());
}

TEST_F(ModelFile, ATextureWithoutAFileKeepsItsClampingAndFilter)
{
    const auto model = MakeTriangle();
    const auto texture = CreateTexture(TEXTURE_2D, 2, 2, TEXTURE_RGBA, { CreatePixmap(2, 2) });
    model->GetMesh(0)->SetMaterial(CreateMaterial());
    model->GetMesh(0)->GetMaterial()->SetTexture(texture, SLOT_BASE);
    // Two rounds with different values write to the same a1.dds, so neither defaults nor leftovers
    // of the first round can pass.
    const std::pair<int, int> settings[] = { { TEXTURECLAMP_V, TEXTUREFILTER_NEAREST }, { 0, TEXTUREFILTER_LINEAR } };
    for (const auto& [clampmode, filter] : settings)
    {
        texture->SetClampMode(clampmode);
        texture->SetFilter(filter);
        ASSERT_TRUE(model->Save(u"a.mdl"));
        const auto loaded = LoadTexture(u"a1.dds", LOAD_UNMANAGED);
        ASSERT_TRUE(loaded);
        EXPECT_EQ(std::pair(loaded->clampmode, loaded->filter), std::pair(clampmode, filter));
    }
}

TEST_F(ModelFile, NoPictureTakesThePlaceOfAnother)
{
    const auto model = CreateModel(nullptr);
    // Slot 6 of "car" and slot 0 of "car6" may both ask for the picture name car6. The colours are
    // 1, 2 and 3 in this order, which the check below compares with i + 1.
    const std::pair<const char*, int> uses[] = { { "car", 6 }, { "car6", 0 }, { "used", 0 } };
    for (const auto& [name, slot] : uses)
    {
        const auto material = CreateMaterial();
        material->name = name;
        material->SetTexture(MakeTexture(model->CountMeshes() + 1), slot);
        model->AddMesh()->SetMaterial(material);
    }
    // used.dds is on disk and in use by the first material, while the third material would give
    // its own picture that name. The file has to keep its colour 9.
    ASSERT_TRUE(MakeTexture(9)->mipchain[0]->Save(u"used.dds"));
    model->GetMesh(0)->GetMaterial()->SetTexture(LoadTexture(u"used.dds"), 0);

    ASSERT_TRUE(model->Save(u"a.mdl"));
    const auto loaded = LoadModel(nullptr, u"a.mdl");
    for (int i = 0; i < std::ssize(uses); i++)
        EXPECT_EQ(LoadPixmap(loaded->GetMesh(i)->GetMaterial()->textures[uses[i].second]->path)->ReadPixel(0, 0),
                  i + 1u);
    EXPECT_EQ(LoadPixmap(u"used.dds", LOAD_UNMANAGED)->ReadPixel(0, 0), 9u);
}

TEST_F(ModelFile, OnlyMaterialsThatWereReadFromTheirOwnFilesAreRenewed)
{
    // The flag tells whether the save is to change the file. Changed are those in the model's
    // folder, Cars, or in the current one, Work. Files above both, files with another ending or in
    // the old text format, and files that merely share the name of what was loaded stay as they
    // are.
    const std::pair<const char*, bool> files[] = {
        { "Cars/near.mat", true },    { "Work/Own.mat", true },  { "Cars/linked.mat", false },
        { "Work/named.mat", true },   { "thesis.mat", false },   { "diary.mat", false },
        { "Work/list.json", false },  { "Work/old.mat", false }, { "Work/packed.mat", false },
        { "Work/hidden.mat", false },
    };
    const std::string text = R"({"material": {"roughness": 0.5}})";
    for (const auto& [path, renewed] : files) Put(path, text);
    Put("Work/old.mat", "//Taldric Material File\r\nalphamask=1\r\n");
    Put("Mod/hidden.mat", text);
    // Writing through these links would change files elsewhere. "here" points to its own folder,
    // so Cars/here/car.mdl lies in Cars, and near.mat has to be seen as lying next to it.
    std::filesystem::create_symlink("../Cars/linked.mat", "Work/inside.mat");
    std::filesystem::create_symlink("../diary.mat", "Work/outside.mat");
    std::filesystem::create_symlink(".", "Cars/here");
    // Taken after the last Put, or the test's own changes would count as the model's.
    std::map<std::string, std::string> before;
    for (const auto& [path, renewed] : files) before[path] = Get(path);
    // From here on paths start in Work, while the model is saved to Cars.
    ChangeDir(u"Work");
    const auto written = CreatePackage(u"mod.zip");
    written->AddFile(u"packed.mat", MakeBuffer(text));
    ASSERT_TRUE(written->Close());

    const auto model = CreateModel(nullptr);
    const auto add = [&](const std::shared_ptr<Material>& material)
    {
        ASSERT_TRUE(material);
        // Differs from the 0.5 on disk, so a file that is written cannot stay the same.
        material->SetRoughness(0.25f);
        model->AddMesh()->SetMaterial(material);
    };
    for (const char* path :
         { "../Cars/near.mat", "own.MAT", "inside.mat", "./../thesis.mat", "outside.mat", "list.json", "old.mat" })
        add(LoadMaterial(path));
    add(LoadMaterial(LoadPackage(u"mod.zip")->ReadFile(u"packed.mat")));
    // With the overlay, "hidden.mat" is read from Mod although Work has a file of that name.
    // Writing to Work would replace a file that was never loaded. The setting belongs to the whole
    // engine and is cleared right after.
    GameEngine::Get()->overlays = { u"../Mod" };
    add(LoadMaterial(u"hidden.mat"));
    GameEngine::Get()->overlays.clear();
    const auto named = CreateMaterial();
    named->SetPath(u"named.mat");
    add(named);

    ASSERT_TRUE(model->Save(u"../Cars/here/car.mdl"));
    ChangeDir(u"..");
    for (const auto& [path, renewed] : files) EXPECT_EQ(Get(path) != before[path], renewed) << path;
    // The links themselves are replaced by plain files, so the model has its values and the
    // targets keep theirs.
    for (const char* link : { "Work/inside.mat", "Work/outside.mat" })
        EXPECT_TRUE(!std::filesystem::is_symlink(link) && Get(link) != text) << "the model's own version of it";
}

TEST_F(ModelFile, TheNamesOfItsMaterialsCostNobodyAFile)
{
    Put("notes.json", "mine");
    CreateDir(u"Work");
    ChangeDir(u"Work");
    for (const char* path : { "wood.mat", "glass.dds" }) Put(path, "mine");
    // The model's own side files are links here. Writing through the first would destroy wood.mat,
    // and through the second would create new.mat in the folder above.
    std::filesystem::create_symlink("wood.mat", "a.mdl.meta");
    std::filesystem::create_symlink("../new.mat", "\"steel\".mat");
    const auto model = CreateModel(nullptr);
    for (const char* name : { "wood", "glass", "\"steel\"" })
    {
        model->AddMesh()->SetMaterial(CreateMaterial());
        model->GetMesh(model->CountMeshes() - 1)->GetMaterial()->name = name;
        model->GetMesh(model->CountMeshes() - 1)->GetMaterial()->SetTexture(MakeTexture(1), 0);
    }
    for (int round = 0; round < 2; round++) // the second save replaces the files of the first
    {
        ASSERT_TRUE(model->Save(u"a.mdl"));
        // wood.mat is taken, so both its files get a 2. For glass only the picture is taken, so
        // only that one is renamed. The second round must arrive at the same names and not count
        // on to 3.
        EXPECT_THAT(List(), ElementsAre("\"steel\".dds", "\"steel\".mat", "a.mdl", "a.mdl.meta", "glass.dds",
                                        "glass.mat", "glass_2.dds", "wood.mat", "wood2.dds", "wood2.mat"));
    }
    EXPECT_EQ(Get("wood.mat") + Get("glass.dds") + Get("../notes.json"), "mineminemine");
    EXPECT_THAT(List(".."), ElementsAre("Work", "notes.json"));
}

TEST_F(ModelFile, AMaterialMayHaveALongerNameThanAnyFile)
{
    const auto model = CreateModel(nullptr);
    // The letters take one, three and four bytes in UTF-8, and the last takes two units in UTF-16.
    // 300 of them are over the usual limit of 255 whichever way a system counts, and a cut must
    // not split a letter.
    for (const char16_t* const letter : { u"x", u"\u6728", u"\U0001F332" })
    {
        const auto material = CreateMaterial();
        for (int i = 0; i < 300; i++) material->name += letter;
        material->SetTexture(MakeTexture(1), 0);
        model->AddMesh()->SetMaterial(material);
    }
    ASSERT_TRUE(model->Save(u"a.mdl"));
    const auto loaded = LoadModel(nullptr, u"a.mdl");
    ASSERT_TRUE(loaded);
    for (int i = 0; i < 3; i++) EXPECT_TRUE(loaded->GetMesh(i)->GetMaterial()->GetTexture(0)) << i;
}

TEST_F(ModelFile, AMaterialFoundByItsNameAloneIsOnlyUsed)
{
    const auto model = MakeTriangle();
    model->AddMesh(model->GetMesh(0)->Copy());
    Put("Mod/wood.mat", R"({"material": {}})");
    model->SetMaterial(LoadMaterial(u"Mod/wood.mat"));
    ASSERT_TRUE(model->Save(u"Mod/car.mdl"));
    const std::string text = R"({"material": {"roughness": 0.5}})";
    Put("Game/wood.mat", text);
    // The model still asks for wood.mat, and the only one left is in another folder, so it is
    // found by its name alone.
    DeleteFile(u"Mod/wood.mat");
    const auto own = LoadMaterial(u"Game/wood.mat"); // the user's, who is working on it
    // The change is only in memory. Any save that writes this material would show in the file.
    own->SetRoughness(0.25f);

    const auto loaded = LoadModel(nullptr, u"Mod/car.mdl", LOAD_UNMANAGED);
    ASSERT_EQ(loaded->GetMesh(0)->GetMaterial(), own);
    const auto copy = loaded->Copy(nullptr), instance = loaded->Instantiate(nullptr);
    // How the material was found has to be remembered through a copy, an instance, a collapse and
    // a save, as each of them could turn it into a material the model owns.
    for (const auto& entity : { std::shared_ptr<Entity>(loaded), copy, instance })
    {
        const auto one = std::dynamic_pointer_cast<Model>(entity);
        EXPECT_TRUE(one->Save(u"Mod/car.mdl"));
        one->Collapse();
        EXPECT_TRUE(one->Save(u"Mod/car.mdl"));
        const auto again = LoadModel(nullptr, u"Mod/car.mdl", LOAD_UNMANAGED); // which still does not name it
        ASSERT_EQ(again->GetMesh(0)->GetMaterial(), own);
        EXPECT_TRUE(again->Save(u"Mod/car.mdl"));
    }
    EXPECT_EQ(Get("Game/wood.mat"), text);

    // Emptied first, so that setting it again is a choice made by hand and no longer the loader's
    // find. Then the save may write it.
    loaded->SetMaterial(nullptr);
    loaded->GetMesh(0)->SetMaterial(own); // now somebody has chosen it
    EXPECT_TRUE(loaded->Save(u"Mod/car.mdl"));
    EXPECT_NE(Get("Game/wood.mat"), text);
}

TEST_F(ModelFile, ASaveNamesWhatCouldNotBeFound)
{
    const auto model = CreateModel(nullptr);
    ASSERT_TRUE(MakeTexture(1)->mipchain[0]->Save(u"wood.dds"));
    for (const char* name : { "wood", "steel" })
    {
        const auto material = CreateMaterial();
        material->SetTexture(LoadTexture(u"wood.dds", LOAD_UNMANAGED), SLOT_NORMAL);
        material->textures[SLOT_NORMAL]->SetClampMode(TEXTURECLAMP_U);
        ASSERT_TRUE(material->Save(WString(name) + u".mat"));
        model->AddMesh()->SetMaterial(LoadMaterial(WString(name) + u".mat"));
    }
    // Both are kept as the measure: a save made while files are missing must give the same again.
    const std::string whole = Write(model), wood = Get("wood.mat");
    // Lets go of the materials, so that the load below has to look for the files that are renamed
    // now.
    for (const auto& mesh : model->lods[0]->meshes) mesh->SetMaterial(nullptr);
    for (const char* name : { "wood.dds", "steel.mat" }) std::filesystem::rename(name, std::string(name) + "~");

    CreateDir(u"Other");
    const auto loaded = LoadModel(nullptr, u"a.mdl");
    EXPECT_FALSE(loaded->GetMesh(1)->GetMaterial() || loaded->GetMesh(0)->GetMaterial()->textures[SLOT_NORMAL]);
    ASSERT_TRUE(loaded->GetMesh(0)->GetMaterial()->Save(u"Other/copy.mat") && loaded->Save(u"Other/a.mdl"));
    // The mesh without a material still has to name steel.mat in the file, or a save made at a bad
    // moment would lose it for good.
    EXPECT_EQ(Write(loaded), whole);
    EXPECT_EQ(Get("wood.mat"), wood);

    for (const char* name : { "wood.dds", "steel.mat" }) std::filesystem::rename(std::string(name) + "~", name);
    // The copy was saved while its picture was missing, so it finds it only if the reference was
    // written along.
    EXPECT_TRUE(LoadMaterial(u"Other/copy.mat")->textures[SLOT_NORMAL]);
    const auto other = LoadModel(nullptr, u"Other/a.mdl"); // while the first one still has the poor material
    for (const auto& mesh : other->lods[0]->meshes)
        EXPECT_TRUE(mesh->GetMaterial() && mesh->GetMaterial()->textures[SLOT_NORMAL]);
}

TEST_F(ModelFile, ItsSideFilesStartNoDownload)
{
    const WString picture = u"http://127.0.0.1:9/a.dds", family = u"http://127.0.0.1:9/a.fam";
    const auto model = MakeTriangle();
    model->SetMaterial(CreateMaterial());
    ASSERT_TRUE(model->Save(u"a.mdl"));
    // The picture is named by an address, and the family is a local file whose root is one. A
    // model that is opened from disk must not follow either.
    Put("a1.mat", R"({"material": {"texture0": "http://127.0.0.1:9/a.dds", "shaderfamily": "./a.fam"}})");
    Put("a.fam", R"({"shaderfamily": {"root": "http://127.0.0.1:9/a.fam"}})");

    // What the web cache holds needs no server.
    Put(Core::GetWebCachePath(family), R"({"shaderfamily": {}})");
    ASSERT_TRUE(MakeTexture(1)->mipchain[0]->Save(u"a.dds"));
    Put(Core::GetWebCachePath(picture), Get("a.dds"));
    const WString own = u"http://127.0.0.1:9/a1.mat";
    // The same text as the local a1.mat, but loaded from an address. Seen from there "./a.fam" is
    // the family put in the cache above, so here both are found.
    Put(Core::GetWebCachePath(own), Get("a1.mat"));
    auto material = LoadMaterial(own);
    EXPECT_TRUE(material->textures[0] && material->GetShaderFamily()->path.ends_with(u"a.fam"));
    // Dropped before the model is loaded, so that nothing of it is still in use then.
    material = nullptr;

    const auto loaded = LoadModel(nullptr, u"a.mdl");
    material = loaded->GetMesh(0)->GetMaterial();
    // The cache could answer for both, yet they stay out because the material was reached through
    // a model file.
    EXPECT_FALSE(material->textures[0] || material->GetShaderFamily()->path.ends_with(u"a.fam"));
    EXPECT_TRUE(loaded->Save(u"a.mdl"));
    EXPECT_THAT(Get("a1.mat"), testing::HasSubstr("a.dds")) << "what was left out is still in the material's file";
}

TEST_F(ModelFile, ModelsOfEveryFormatFindTheirFilesInAPackage)
{
    const auto model = MakeTriangle();
    model->SetMaterial(CreateMaterial());
    model->GetMesh(0)->GetMaterial()->SetTexture(MakeTexture(7));
    const char* const paths[] = { "Cars/a.mdl", "Cars/a.gltf", "Cars/a.glb", "Cars/a.obj" };
    CreateDir(u"Cars");
    for (const char* path : paths) ASSERT_TRUE(model->Save(path));
    const auto written = CreatePackage(u"cars.zip");
    for (const WString& name : LoadDir(u"Cars")) written->AddFile(u"Cars/" + name, LoadBuffer(u"Cars/" + name));
    // With the folder gone, the paths below can be met only by the package.
    ASSERT_TRUE(written->Close() && DeleteDir(u"Cars", true));

    const auto package = LoadPackage(u"cars.zip");
    for (const char* path : paths)
    {
        const auto loaded = LoadModel(nullptr, path);
        ASSERT_TRUE(loaded && loaded->GetMesh(0)->GetMaterial()->textures[0]) << path;
        EXPECT_TRUE(loaded->Save(u"b.mdl") && loaded->Save(u"b.gltf")) << path;
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

TEST_F(ModelFile, TheFlatTilesOfATerrainAreLeftOut)
{
    const auto world = CreateWorld();
    const auto model = CreateModel(world);
    CreateTerrain(world, 64)->SetParent(model);
    // Without tiles in memory the check on the loaded model would prove nothing.
    ASSERT_FALSE(model->kids.at(0)->kids.empty());
    for (const char16_t* path : { u"island.mdl", u"island.glb" })
    {
        ASSERT_TRUE(model->Save(path));
        const auto loaded = LoadModel(nullptr, path);
        ASSERT_TRUE(loaded);
        EXPECT_THAT(loaded->kids.at(0)->kids, IsEmpty());
    }
}

TEST_F(ModelFile, AFailedSaveLeavesTheOldFiles)
{
    const auto model = MakeTriangle();
    const std::string own = R"({"material": {}})";
    Put("own.mat", own);
    model->GetMesh(0)->SetMaterial(LoadMaterial(u"own.mat"));
    for (int i = 1; i < 3; i++)
    {
        model->AddMesh()->SetMaterial(CreateMaterial());
        model->GetMesh(i)->GetMaterial()->SetTexture(MakeTexture(i));
    }
    Put("a.mdl", "old");
    Put("a1.dds", "old");
    // Makes a folder with the name of the second material's file, so the save fails after other
    // files have had their turn.
    Put("a2.mat/in the way", "");
    // The second save runs only because the first gives false; its folder does not exist.
    EXPECT_FALSE(model->Save(u"a.mdl") || model->Save(u"nowhere/a.mdl"));
    model->GetMesh(0)->vertices.Edit()[0].position.x = NAN;
    EXPECT_FALSE(model->Save(u"b.mdl"));
    EXPECT_EQ(Get("a.mdl") + Get("a1.dds") + Get("own.mat"), "oldold" + own);
    // Neither a1.mat nor any half-written file may be left behind.
    EXPECT_THAT(List(), ElementsAre("a.mdl", "a1.dds", "a2.mat", "own.mat"));
}

TEST_F(ModelFile, HostileFilesAreRefused)
{
    const std::string start = Bytes("Corva Model", '\0', 300);
    // A file of the older version 300 is still read, so the cases below do not fail because of
    // their version.
    EXPECT_EQ(Read(start + Node(R"({"health": 3})"))->properties["health"].ToInteger(), 3);

    std::string deep = Node(""), bones = Bytes("BONE", 0, 0, Vec3(), Quat(), Vec3(1), Mat4(), "KIDS", 0);
    const std::string onebone = bones;
    // Wraps both 257 times, which gives 258 nested nodes and a chain of 258 bones. Corners hold a
    // bone's number in one byte.
    for (int i = 1; i < 258; i++)
    {
        deep = Node("", Bytes(EMPTY_NODE, 1, deep));
        bones = Bytes("BONE", i, 0, Vec3(), Quat(), Vec3(1), Mat4(), "KIDS", 1, bones);
    }
    // The bone's entry holds no keys, so the file is equally long for any number of frames.
    // INT_MAX therefore cannot be refused for lack of bytes and needs a limit of its own.
    const auto animated = [&](int frames, int entries)
    {
        return start + Node("", Bytes(0, "SKEL", 1, onebone, "ATCH", -1, "ASET", 1, "ANIM", 0, 1.f, frames, entries,
                                      "BONE", 0, "PHYS", 0, "KIDS", 0));
    };
    EXPECT_EQ(Read(animated(90, 1))->CountAnimationFrames(0), 90);
    const std::string puppet = Write(MakePuppet(-1, 0));
    // Changes the first place that matches. If the bytes are not found, replace throws, so a case
    // cannot pass unchanged.
    const auto changed = [&](const std::string& from, const std::string& to)
    { return std::string(puppet).replace(puppet.find(from), from.size(), to); };

    // In the puppet's file the number 2 belongs to hand, which two corners follow. As 9 it leaves
    // them without a bone, and as 1 it takes the number of the arm. Index 3 is one past the last
    // of three corners, and two edge flags are more than one triangle can have.
    const std::pair<std::string, const char*> cases[] = {
        { Bytes("Corva Model", '\0', 305, Node("")), "version" },
        { start + deep, "nested" },
        { start + Node(std::string(5000, '[') + std::string(5000, ']')), "nested" },
        { start + Node("", Bytes(0, "SKEL", 258, bones)), "too many bones" },
        { animated(INT_MAX, 1), "too long" },
        { animated(1, 0), "lacks a bone" },
        { changed(Bytes(88, 3), Bytes(89, 3)), "layout" },
        { changed(Bytes(88, 3), Bytes(88, INT_MAX)), "longer" },
        { changed(Bytes(short(2), "PRIM"), Bytes(short(3), "PRIM")), "indices" },
        { changed(Bytes("PRIM", 0), Bytes("PRIM", 2, "ab")), "edge flags" },
        { changed(Bytes("MSET", 0), Bytes("MSET", 1)), "morph" },
        { changed(Bytes("BONE", 2), Bytes("BONE", 9)), "names no bone" },
        { changed(Bytes("BONE", 2), Bytes("BONE", 1)), "not its own" },
    };
    for (const auto& [file, reason] : cases) ExpectRefusal(file, reason);
}

// One small model with skin, animation, a kid and four kinds of collider, so the cuts and changes
// reach many parts of the reader. It is kept small because each byte costs five loads.
TEST_F(ModelFile, DamageNeverDoesHarm)
{
    const auto model = MakePuppet(-1, 1);
    const auto colliders = MakeEachCollider();
    model->SetCollider(CreateCompoundCollider({ colliders[0], colliders[4], colliders[6], colliders[7] }));
    CreatePivot(nullptr)->SetParent(model);
    DamageModel(Write(model));
}
