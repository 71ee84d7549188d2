/*
 * Writes small OBJ and MTL texts to the test's folder, loads them and checks meshes, materials,
 * messages and the text saved again. Most tests build on POSITIONS, which mixes line ends and
 * letter case and holds five usable positions, as its sixth lacks a coordinate. The expected
 * values follow the loader's conversion: x changes sign, triangles reverse their corners, and the
 * second texture coordinate v becomes 1 - v. Saving undoes all three.
 */
#include "Tests/Gltf/ModelFiles.h"

namespace Corvane
{

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;

using Obj = ModelFiles;

/// The position with number n has y = n.
const std::string POSITIONS =
    "v 1 1 3\nv 0 2 0\r\n  V\t0 +3 0\rv 0 4 0\nv 0 5 0 # five\nv 0 6\nvt 0.25 0.75\nvn 1 0 0\n";

TEST_F(Obj, FacesBecomeTrianglesAndQuads)
{
    // Faces, then the position numbers in index order, then the vertex count. With five positions,
    // -5 names number 1. Repeated corners collapse, so 1 2 3 3 is a triangle. Corners share a
    // vertex when all their numbers agree: in the eighth case only corner 3 does, which makes 3 +
    // 2 = 5. In the last case the first face alone survives, since one bad number drops its whole
    // face.
    const std::tuple<const char*, std::vector<float>, int> cases[] = {
        { "f 1 2 3", { 1, 3, 2 }, 3 },
        { "F 1 2 3 # note", { 1, 3, 2 }, 3 },
        { "f -5 -4 -3#note", { 1, 3, 2 }, 3 },
        { "f 1 2 3 4", { 1, 2, 3, 4 }, 4 },
        { "f 1 2 3 4 5", { 3, 5, 4, 2, 5, 3, 1, 5, 2 }, 5 },
        { "f 1 2 3 3\nf 1 2 3 1", { 1, 3, 2, 1, 3, 2 }, 3 },
        { "f 1/1/1 2/1/1 3/1/1\nf 1/1/1 3/1/1 4/1/1", { 1, 3, 2, 1, 4, 3 }, 4 },
        { "f 1 2 3\nf 1/1 2//1 3", { 1, 3, 2, 1, 3, 2 }, 5 },
        { "f 1 2 3\nf 1 1 2\nf 1 2 6\nf 1 2 0\nf 1 2 3/2\nf 1 2 /1\nf 1 2 3 x\nf 1 2", { 1, 3, 2 }, 3 },
    };
    for (const auto& [faces, corners, vertices] : cases)
    {
        SCOPED_TRACE(faces);
        Put("a.obj", POSITIONS + faces);
        const auto model = Load("a.obj");
        ASSERT_EQ(model->CountMeshes(), 1);
        const Mesh& mesh = *model->GetMesh(0);
        std::vector<float> found;
        for (const uint32_t index : mesh.indices) found.push_back(mesh.vertices[index].position.y);
        EXPECT_EQ(found, corners);
        // The indices show positions only; this count shows whether vertices were shared.
        EXPECT_EQ(mesh.CountVertices(), vertices);
    }
}

TEST_F(Obj, SaysThatItLeavesCornersOut)
{
    for (const char* face : { "f 1 2 3", "f 1//1 2//1 3//1\nvn 1 0 0" }) // the normal comes too late
    {
        log.Clear();
        Put("a.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\n" + std::string(face));
        const auto model = Load("a.obj", LOAD_DEFAULT);
        // The count must be 0 for the good face and 1 for the other, whose model loads without
        // meshes.
        EXPECT_EQ(log.Count("Warning: Left out of model \"a.obj\": corners with numbers that name nothing."),
                  model->CountMeshes() == 0);
    }
}

TEST_F(Obj, InALongFileAPositionWithManyNormalsStillSharesItsVertices)
{
    std::string text = POSITIONS;
    for (int i = 0; i < 20000; i++) text += "vn 0 1 0\nf 1//-1 2 3\nf 1//-1 3 4\n";
    Put("a.obj", text);
    const auto mesh = Load("a.obj")->GetMesh(0);
    // Each round adds a normal, and -1 names the newest, so position 1 gets 20000 vertices
    // although the normals are equal. Positions 2, 3 and 4 add one each, because all the faces lie
    // in one plane and share a flat normal.
    EXPECT_EQ(mesh->CountVertices(), 20003);
    EXPECT_EQ(mesh->CountPrimitives(), 40000);
}

TEST_F(Obj, ALineGoesOnBehindABackslash)
{
    constexpr int FACES = 25000; // more than is read at once
    for (const std::string face : { "f 1 2 \\\r\n3\r\n", "f 1 2 \\\n3\n" })
        for (size_t shift = 0; shift < face.size(); shift++)
        {
            // Shifting by each length below that of the face puts every one of its bytes in turn
            // at a place where one read ends and the next begins.
            std::string text = POSITIONS + std::string(shift, '\n');
            for (int i = 0; i < FACES; i++) text += face;
            Put("a.obj", text);
            ASSERT_EQ(Load("a.obj")->GetMesh(0)->CountPrimitives(), FACES) << shift;
        }
}

TEST_F(Obj, ACommentEndsWithItsLine)
{
    const std::string comment = "# C:\\Models\\";
    for (const std::string end : { "\n", "\r\n", "\r" })
    {
        // The comment ends in a backslash that must not join lines. If it did, the last comment
        // would swallow the second face and leave one primitive.
        Put("a.obj", comment + end + POSITIONS + comment + end + "f 1 \\" + end + "2 \\" + end + "3 " + comment + end +
                         "f 2 3 4\n");
        EXPECT_EQ(Load("a.obj")->GetMesh(0)->CountPrimitives(), 2);
    }
}

TEST_F(Obj, MaterialsAndObjectsSplitTheMeshes)
{
    Put("in/my map.png", ToPng(*MakePixmap(BLUE)));
    // These lines must have no effect: Kd before any newmtl, KD in capitals, and Ke with two
    // numbers. The map options must not end up in the file name, which has a space itself.
    Put("in/my lib.mtl", "Kd 0 0 0\nnewmtl Material  #25\nKd 1 0.5 0\nTr 0.25\nKD 0 0 0\nKe 1 1\nmap_Kn my map.png\n"
                         "map_Kd -clamp on -o -0.5 0 -s 2 2 1 my map.png\n"
                         "newmtl glow\nKe 0 1 0\nmap_Kd http://127.0.0.1:9/a.png");
    // A new material or object starts a mesh, which makes four. The third keeps glow across the
    // object line. The missing library causes no error line, but the unknown material does.
    Put("in/a.obj", POSITIONS + "mtllib my lib.mtl\nmtllib missing.mtl\nusemtl Material #25\nf 1/1/1 2 3\n"
                                "usemtl glow # note\nf 1 2 3\no next\nf 1 2 3\nusemtl unknown\nf 1 2 3");
    const auto model = Load("in/a.obj");
    EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("a.png"), "Error: Material \"unknown\" not found"));
    ASSERT_EQ(model->CountMeshes(), 4);
    // Vertices are made from the last corner to the first, so corner 1 is at index 2. Its v is 1 -
    // 0.75 = 0.25, untouched by the map options.
    const Vertex& vertex = model->GetMesh(0)->vertices[2];
    EXPECT_TRUE(vertex.position == Vec3(-1, 1, 3) && vertex.normal == Vec3(-1, 0, 0) &&
                vertex.texcoords.xy() == Vec2(0.25f, 0.25f));
    const auto first = model->GetMesh(0)->GetMaterial();
    EXPECT_TRUE(first->GetColor() == Vec4(1, 0.5f, 0, 0.75f) && first->GetEmission() == Vec3());
    EXPECT_EQ(GetColor(first->GetTexture(SLOT_NORMAL)), BLUE);
    EXPECT_EQ(GetColor(first->GetTexture(SLOT_BASE)), BLUE);
    EXPECT_EQ(model->GetMesh(2)->GetMaterial()->GetEmission(), Vec3(0, 1, 0));
    EXPECT_FALSE(model->GetMesh(3)->GetMaterial());
}

TEST_F(Obj, FacesWithoutNormalsAreFlat)
{
    Put("a.obj", "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0 0 1\nvn 1 0 0\n"
                 "f 1 2 3\nf 1 3 4\nf 5 2 1\nf 1 2 3 4\nf 5 4 3 2 1\nf 1//1 2//1 3//1");
    const auto model = Load("a.obj");
    ASSERT_EQ(model->CountMeshes(), 2);
    for (const auto& mesh : model->lods[0]->meshes)
    {
        // The first three triangles are flat faces. Later ones are left out: the five-cornered
        // face is bent but has one vertex per corner, and the last face brings its own normal.
        for (int p = 0; p < std::min(mesh->CountPrimitives(), 3); p++)
            for (int corner = 0; corner < mesh->type; corner++)
                EXPECT_LT(mesh->GetVertexNormal(mesh->GetPrimitiveVertex(p, corner))
                              .DistanceToPoint(mesh->GetPrimitiveNormal(p)),
                          1e-5f);
    }
    EXPECT_EQ(model->GetMesh(0)->GetVertexNormal(0), Vec3(0, 0, 1));
    EXPECT_EQ(model->GetMesh(0)->CountVertices(), 4 + 3 + 5 + 3) << "neighbours in one plane share theirs";
    EXPECT_EQ(model->GetMesh(0)->vertices.back().normal, Vec3(-1, 0, 0));
}

TEST_F(Obj, AFaceWithNotchesIsFilledOnce)
{
    const std::string comb = "v 0 0 0\nv 7 0 0\nv 7 4 0\nv 6 4 0\nv 6 1 0\nv 4 1 0\nv 4 4 0\nv 3 4 0\nv 3 1 0\n"
                             "v 1 1 0\nv 1 4 0\nv 0 4 0\n"; // of area 16
    const std::string arrow = "v 0 6 0\nv 4 -2 0\nv 0 2 0\nv -4 -2 0\n";
    for (const std::string& shape : { comb + "f 1 2 3 4 5 6 7 8 9 10 11 12", comb + "f 7 8 9 10 11 12 1 2 3 4 5 6",
                                      comb + "f 12 11 10 9 8 7 6 5 4 3 2 1", comb + "f 4 3 2 1 12 11 10 9 8 7 6 5",
                                      arrow + "f 1 2 3 4", arrow + "f 2 3 4 1", arrow + "f 4 3 2 1" })
    {
        Put("a.obj", shape);
        const auto mesh = Load("a.obj")->GetMesh(0);
        float area = 0;
        for (int p = 0; p < mesh->CountPrimitives(); p++)
        {
            const auto corner = [&](int i) { return mesh->GetVertexPosition(mesh->GetPrimitiveVertex(p, i)); };
            const auto measure = [&](int a, int b, int c)
            { return (corner(b) - corner(a)).Cross(corner(c) - corner(a)).Length() / 2; };
            // Areas have no sign, so overlaps add up. Splitting the arrow from corner 2 would give
            // 16 + 32 = 48 in place of 16.
            area += measure(0, 1, 2) + (mesh->type == MESH_QUADS ? measure(0, 2, 3) : 0);
        }
        EXPECT_FLOAT_EQ(area, 16) << shape;
        // The winding must agree with the normal for shapes listed in either direction.
        EXPECT_EQ(mesh->GetPrimitiveNormal(0), mesh->GetVertexNormal(0)) << shape;
    }
}

TEST_F(Obj, OpacityIsSeenAndComesBackUnderAnyName)
{
    // Tr is the reverse of d, so Tr 0.75 means 0.25. Where both occur, d wins in either order.
    const std::tuple<const char*, float, bool> cases[] = {
        { "d 0.25 # glass", 0.25f, true }, { "Tr 0.75", 0.25f, true },   { "d -halo 0.25", 0.25f, true },
        { "d 1\nTr 1", 1.0f, false },      { "Tr 1\nd 1", 1.0f, false },
    };
    for (const auto& [lines, opacity, transparent] : cases)
    {
        SCOPED_TRACE(lines);
        Put("a.mtl", std::string("newmtl glass\n") + lines + "\nnewmtl other\nTr 0.5");
        Put("a.obj", POSITIONS + "mtllib none.mtl a.mtl # its materials\nusemtl glass\nf 1 2 3");
        // The new name has a number sign and two spaces, which the saved reference to its
        // materials must survive.
        ASSERT_TRUE(Load("a.obj")->Save(u"level #2  b.obj"));
        for (const char* name : { "a.obj", "level #2  b.obj" })
        {
            const auto material = Load(name)->GetMesh(0)->GetMaterial();
            ASSERT_TRUE(material) << name;
            EXPECT_EQ(material->GetColor().w, opacity);
            EXPECT_EQ(material->GetTransparent(), transparent);
        }
    }
}

TEST_F(Obj, TheWrittenTextIsAsOtherProgramsExpectIt)
{
    Put("a.mtl", "newmtl Brick Wall\nKd 1 0.5 0\nd 0.5");
    Put("a.obj", "mtllib a.mtl\nv 1 0 0\nv 0 1.23456789 0\nv 0 0 1e10\nvn 0 0 0\nusemtl Brick Wall\nf 3//1 2//1 1//1\n"
                 "o\nmtllib none\nf 3//1 2//1 1//1");
    ASSERT_TRUE(Load("a.obj")->Save(u"b.obj"));
    const std::string vertices =
        "v 1 0 0\r\nv 0 1.23457 0\r\nv 0 0 1e+10\r\nvn 0 0 0\r\nvn 0 0 0\r\nvn 0 0 0\r\nvt 0 1\r\nvt 0 1\r\nvt 0 1\r\n";
    // Only the end is compared, so the lines before it are free to change. Numbers run on across
    // meshes, hence 4 to 6 in the second. The order 2 1 3 is the source's 3 2 1 from another
    // corner, so the face keeps its side.
    EXPECT_THAT(Get("b.obj"), testing::EndsWith("\n\r\nmtllib b.mtl\r\no Mesh1\r\nusemtl BrickWall\r\n" + vertices +
                                                "f 2/2/2 1/1/1 3/3/3\r\n"
                                                "o Mesh2\r\nusemtl default\r\n" +
                                                vertices + "f 5/5/5 4/4/4 6/6/6\r\n"));
    EXPECT_THAT(Get("b.mtl"), testing::EndsWith("newmtl default\r\nnewmtl BrickWall\r\nKd 1 0.5 0\r\nd 0.5\r\n"));
}

TEST_F(Obj, DamagedFilesDoNoHarm)
{
    // 1e60 is beyond the range of a float. The error is taken before Damage, which clears the log.
    Put("a.obj", "v 1e60 0 0");
    EXPECT_FALSE(Load("a.obj"));
    EXPECT_THAT(TakeErrors(), ElementsAre("Error: Cannot read model \"a.obj\": a position is not finite."));
    Damage(POSITIONS + "#\nusemtl #\nf 1/1/1 -2//1 3/1 4\nf 1 2 3 4 5", u"damaged.obj");
}

}

}
