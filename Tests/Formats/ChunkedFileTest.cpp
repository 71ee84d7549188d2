/*
 * Builds chunked model files in memory as strings of nested chunks and checks what the loader
 * makes of them. Chunk frames one piece, and Property, File and MakeFigure join such pieces from
 * the inside out. The tests hand the bytes to the fixture's Read or ExpectRefusal, or load them
 * into a viewer's world, and then look at kids, skin, bones, log lines and pixels.
 */
#include "Loaders/Models/MDLModelLoader.h"
#include "Tests/Formats/Formats.h"
#include "Tests/Support/Viewer.h"

using namespace Corvane;
using namespace testing;

namespace
{

// The header is three ints: the id, the number of kids and the size of the chunk's own data. The
// kids follow the data and are not counted in that size. Chunk(1, Bytes(2)) gives the ints 1, 0,
// 4, 2.
std::string Chunk(int id, const std::string& data, const std::vector<std::string>& kids = {})
{
    // Bytes copies a number as wide as its type, so a size_t has to become an int first.
    std::string bytes = Bytes(id, int(kids.size()), int(data.size()), data);
    for (const std::string& kid : kids) bytes += kid;
    return bytes;
}

std::string Property(const std::string& key, const std::string& value)
{
    return Chunk(7, Bytes(2, "other\r\n", "\n", key, '\0', value, '\0'));
}

std::string File(const std::vector<std::string>& kids)
{
    return Chunk(1, Bytes(2), { Chunk(3, Bytes(Mat4()), kids) });
}

Mat4 At(float x, float yaw = 0, float scale = 1)
{
    return { Vec3(x, 0, 0), Vec3(0, yaw, 0), Vec3(scale) };
}

const std::string POSITIONS = Chunk(5, Bytes(3, 1, 8, 3, Vec3(0, 0, 0), Vec3(0, 1, 0), Vec3(1, 0, 0)));

std::string MakeFigure()
{
    // The second set of texture coordinates must not replace the first. Weights are bytes: 51 |
    // 204 << 8 puts down 51, 204, 0, 0, which is 0.2 and 0.8 of 255.
    const std::string surface =
        Chunk(10, "",
              { POSITIONS, Chunk(5, Bytes(3, 3, 8, 2, 0.f, 0.f, 0.f, 1.f, 1.f, 0.f)),
                Chunk(5, Bytes(3, 3, 8, 2, std::string(24, 1))), Chunk(5, Bytes(3, 7, 2, 4, 0, 1, 1)),
                Chunk(5, Bytes(3, 8, 2, 4, 255, 255, 51 | 204 << 8)),
                Chunk(6, Bytes(3, 0, 4, short(0), short(1), short(2))) });
    const std::string hand = Chunk(4, Bytes(At(2), 0), { Property("name", "hand") });
    const std::string arm = Chunk(4, Bytes(At(1, 90), 1), { Chunk(8, Bytes(2, At(1), At(3, 90), "wave", '\0')), hand });
    const std::string leg = Chunk(4, Bytes(At(0), 2), { Chunk(8, Bytes(0)), Chunk(8, Bytes(1, At(0), "step", '\0')) });
    Mat4 red = At(4, 90, 2);
    // The colour is expected as one minus the w of each axis, so 0, 1, 1 gives red.
    red.j.w = red.k.w = 1;
    return File({ surface, arm, leg, Chunk(2, Bytes(red), { Property("name", "red") }), Chunk(2, Bytes(Mat4())) });
}

}

TEST_F(Formats, AChunkedFileGivesHierarchySkinAndAnimation)
{
    ExpectOneLoader(MakeFigure());
    const auto model = Read(MakeFigure());
    ASSERT_TRUE(model && model->kids.size() == 2);
    const auto red = GetKid(model, 1);
    EXPECT_TRUE(red->name == "red" && red->islimb && model->modelroot && red->color == Vec4(1, 0, 0, 1));
    // The yaw turns z into x, so the point lands at 4 + 2 * 1.
    EXPECT_THAT(red->matrix * Vec3(0, 0, 1), IsAbout(Vec3(6, 0, 0)));

    const Mesh& mesh = *model->GetMesh(0);
    EXPECT_TRUE(mesh.GetSkinned() && mesh.CountPrimitives() == 1 && mesh.bounds.max == Vec3(1, 1, 0));
    EXPECT_EQ(mesh.GetVertexTexCoords(1), Vec2(0, 1));
    EXPECT_THAT(mesh.vertices[2].boneweights, ElementsAre(0.2f, 0.8f, 0, 0));

    ASSERT_EQ(model->skeleton->CountBones(), 3);
    const Bone& hand = *model->skeleton->bones[0];
    EXPECT_EQ(hand.name, "hand");
    // hand lies 2 along the arm's x axis, which the yaw of 90 turns to -z. With the arm at x 1
    // that is (1, 0, -2).
    EXPECT_THAT(hand.inversebindmatrix * Vec3(1, 0, -2), IsAbout(Vec3()));
    EXPECT_TRUE(model->GetAnimationName(0) == "step" && model->CountAnimationFrames(0) == 2 &&
                model->GetOcclusionCulling());
    // Frame 1 puts the arm at x 3; hand has no keys of its own and has to follow.
    model->skeleton->root->SampleAnimation(1, 1, 0, true);
    model->skeleton->UpdateBoneData();
    EXPECT_THAT(hand.GetPosition(true), IsAbout(Vec3(3, 0, -2)));

    EXPECT_EQ(Read(MakeFigure(), Core::MDLModelLoader::LOAD_SKIP_SURFACES)->CountMeshes(), 0);
    DamageModel(MakeFigure());
}

TEST_F(Formats, AChunkedFileIsDrawnAndFollowsItsBone)
{
    const Vec3 normal(0, 0, -1);
    const std::string surface =
        Chunk(10, "",
              { POSITIONS, Chunk(5, Bytes(3, 2, 8, 3, normal, normal, normal)), Chunk(5, Bytes(3, 7, 2, 4, 0, 0, 0)),
                Chunk(5, Bytes(3, 8, 2, 4, 255, 255, 255)), Chunk(6, Bytes(3, 0, 7, 0, 1, 2)) });
    const std::string bone = Chunk(4, Bytes(At(1), 0), { Chunk(8, Bytes(2, At(0), At(0), "left", '\0')) });
    Viewer viewer;
    viewer.world->SetAmbientLight(1, 1, 1);
    const auto model = LoadModel(viewer.world, CreateBufferStream(MakeBuffer(File({ surface, bone }))));
    ASSERT_TRUE(model);
    model->SetPosition(0.25f, -0.25f, 2);
    const auto showsonly = [&](int lit, int dark)
    {
        return viewer.RenderUntil(
            [&](const Picture& picture)
            { return picture.Brightness(lit, 120) > 0.3f && picture.Brightness(dark, 120) < 0.05f; });
    };
    EXPECT_TRUE(showsonly(200, 120));
    // Both keys hold x 0 while the bone rests at x 1, so the triangle moves one unit to the left.
    model->Animate(0, 1, 0);
    EXPECT_TRUE(showsonly(120, 200));
    viewer.picture.Save("chunked-model");
}

TEST_F(Formats, AChunkedFileTellsWhatItPassesOver)
{
    // The material "textures\wall_diff.png" has to lead here, without its folder, its ending and
    // "_diff".
    Put("Models/wall.mat", R"({"material": {}})");
    const auto wall = LoadMaterial(u"Models/wall.mat");
    log.Clear();
    const float nan = std::nanf("");
    // The first matrix is mirrored in z and the second has a NaN position, which falls back to the
    // bone's own x of 7.
    const std::string frames = Bytes(2, Mat4(Vec3(), Quat(), Vec3(1, 1, -1)), Mat4(Vec3(nan, 0, 0), Quat(), Vec3(1)));
    const auto model = Read(File({ Chunk(10, "", { Property("material", "textures\\wall_diff.png") }),
                                   Chunk(10, "", { Property("material", "a/floor.png") }), Chunk(9, "?"),
                                   Chunk(4, Bytes(At(7), 0), { Property("name", "b"), Chunk(8, frames) }) }),
                            LOAD_QUIET, u"Models/a.mdl");
    ASSERT_TRUE(model);
    EXPECT_THAT(log.GetLines(), ElementsAre("Error: Material \"floor\" not found", "Unknown chunk in model file.",
                                            "Error: Animation data contains 1 right-hand matrices for bone \"b\"",
                                            "Error: Animation data contains 1 NAN values for bone \"b\""));
    EXPECT_TRUE(model->GetMesh(0)->GetMaterial() == wall && !model->GetMesh(1)->GetMaterial());
    EXPECT_EQ(model->skeleton->bones[0]->animations[0]->keyframes[1].position, Vec3(7, 0, 0));
}

TEST_F(Formats, HostileChunksAreRefused)
{
    std::string deep = Chunk(2, Bytes(Mat4()));
    for (int i = 0; i < 300; i++) deep = Chunk(2, Bytes(Mat4()), { deep });
    const std::string bone = Chunk(4, Bytes(Mat4(), 0));
    // A size of -12 would lead a reader back to the start of the same 12-byte header. The indices
    // 1, 2, 3 come before the three positions they are checked against, and 3 is one too high.
    const std::pair<std::string, const char*> cases[] = {
        { Chunk(1, Bytes(3)), "version" },
        { Chunk(1, Bytes(1)), "no model" },
        { Bytes(1, 1, -12, 0, 0, 0), "longer" },
        { File({ deep }), "nested" },
        { File({ POSITIONS }), "wrong kind" },
        { Chunk(1, Bytes(1), { bone }), "wrong kind" },
        { File({ bone, bone }), "same number" },
        { File({ Chunk(4, Bytes(Mat4(), 256)) }), "out of range" },
        { File({ Chunk(10, "", { Chunk(5, Bytes(INT_MAX, 4, 2, 0)) }) }), "longer" },
        { File({ Chunk(10, "", { Chunk(6, Bytes(3, 0, 2, "\1\2\3")), POSITIONS }) }), "no vertex" },
        { File({ Chunk(2, Bytes(At(INFINITY))) }), "not finite" },
    };
    for (const auto& [file, reason] : cases) ExpectRefusal(file, reason);
}
