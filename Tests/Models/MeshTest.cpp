/*
 * Tests of a mesh without a renderer: its range checks, edits, normals, conversion, appending,
 * packing for the GPU, sharing of lists and its JSON forms. Many start from a small shape whose
 * results can be worked out by hand, and judge an operation by what a pick hits, by the enclosed
 * volume or by the index list. Submit takes a mesh off the engine's list of modified meshes, so
 * tests that look at this mark call Submit first and then edit. Picks made before an edit are
 * deliberate too: they show that later picks don't answer from the old shape.
 */
#include "Core/GameEngine.h"
#include "Entities/PickInfo.h"
#include "Graphics/Materials/Material.h"
#include "Math/Mat3.h"
#include "Math/dMat4.h"
#include "Models/VertexPacking.h"
#include "PluginSDK/half.h"
#include "Tests/Models/Geometry.h"
#include "World/Scenes/Scene.h"

#include <nlohmann/json.hpp>

#include <cstring>

using namespace Corvane;
using testing::ElementsAre;

namespace
{

const Vec3 UP(0, 1, 0);

bool IsMarked(const std::shared_ptr<Mesh>& mesh)
{
    // The engine's list is global, so the answer depends on whether Submit was called since the
    // last change.
    return GameEngine::Get()->modifiedmeshes.Contains(mesh.get());
}

/// The primitive that a ray from above hits there; -1 for none.
int PickFromAbove(Mesh& mesh, float x, float z)
{
    // The ray runs from y = 9 down to y = -9 and takes the closest hit, so the shape has to lie
    // between these heights.
    PickInfo pick;
    return mesh.Pick({ x, 9, z }, { x, -9, z }, pick, 0, true) ? pick.primitive : -1;
}

Quat UnpackFrame(const Vertex& vertex)
{
    // Packs the whole vertex and turns the four half floats of its frame back into a quaternion.
    // The sign of w is left as it is, since it carries the handedness.
    const Render::GPUVertex packed = PackVertex(vertex, false);
    const auto [x, y, z, w] = packed.frame;
    return { HalfToFloat(x), HalfToFloat(y), HalfToFloat(z), HalfToFloat(w) };
}

std::shared_ptr<Mesh> WithoutIndices(const Mesh& mesh)
{
    // Writes out one vertex per index, so that successive vertices form the primitives and no
    // index list is needed: the square's 4 vertices become 6. The indices must be in range, and
    // the material is not taken along.
    std::vector<Vertex> corners;
    for (const uint32_t index : mesh.indices) corners.push_back(mesh.vertices[index]);
    return CreateMesh(mesh.type, corners);
}

}

TEST(Mesh, BadListsMakeNoMesh)
{
    const std::vector<Vertex> three(3);
    EXPECT_TRUE(CreateMesh(3, three, { 0, 1, 2 }));
    // Two indices don't fill a triangle, and in the next line index 3 is one past the last of
    // three vertices.
    EXPECT_FALSE(CreateMesh(3, three, { 0, 1 }));
    EXPECT_FALSE(CreateMesh(3, three, { 0, 1, 3 }));
    for (const int type : { 0, -1, 5 }) EXPECT_FALSE(CreateMesh(type));
}

TEST(Mesh, NumbersOutsideRaiseAndChangeNothing)
{
    PrintLog log;
    const auto mesh = CreateSquare();
    // Clears the mark of the new mesh, so the check at the end can tell that no failed call has
    // set it.
    mesh->Submit();
    // The square has 4 vertices, 6 indices, 6 edges and 2 primitives, so 6 is outside all of them.
    // The extreme values would overflow if they were multiplied by the corners per primitive
    // before the check.
    for (const int bad : { -1, 6, INT_MAX, INT_MIN })
    {
        EXPECT_ERROR(mesh->GetVertexPosition(bad), "Vertex index out of range");
        EXPECT_ERROR(mesh->GetVertexUVScale(bad), "Index out of range");
        EXPECT_ERROR(mesh->SetVertexTexCoords(0, 1, 1, bad), "Index out of range");
        EXPECT_ERROR(mesh->SetVertexParam(0, bad, 1), "Index out of range");
        EXPECT_ERROR(mesh->GetPrimitiveVertex(bad, 0), "Index out of range");
        EXPECT_ERROR(mesh->SetPrimitiveVertex(0, bad, 0), "Index out of range");
        EXPECT_ERROR(mesh->SetPrimitiveEdges(bad, 1), "Index out of range");
        EXPECT_ERROR(mesh->SetTriangleVertex(bad, 0, 0), "Index out of range");
        EXPECT_ERROR(mesh->GetEdgeVertex(bad, 0), "Index out of range.");
        EXPECT_ERROR(mesh->SetMaterial(nullptr, bad), "Index out of range");
    }
    EXPECT_ERROR(mesh->AddPrimitive(0, 1, 2, 3), "Wrong number of primtive indices.");
    // The lists hold 6 indices and 4 vertices; one more than that is refused, while other tests
    // here set shorter lists.
    EXPECT_ERROR(mesh->SetIndices(std::vector<uint32_t>(7)), "Indice array too big");
    EXPECT_ERROR(mesh->SetVertices(std::vector<Vertex>(5)), "Vertex array too big");
    EXPECT_ERROR(mesh->AppendTo(CreateMesh(MESH_QUADS)), "Mesh polygon vertices do not match.");
    EXPECT_ERROR(CreateMesh(MESH_LINES)->FlipFaces(), "Index out of range");
    EXPECT_ERROR(WithoutIndices(*mesh)->SetPrimitiveVertex(0, 0, 1), "Index out of range");
    // A repeated vertex does not raise: the call prints an error, returns -1 and adds nothing.
    EXPECT_EQ(mesh->AddPrimitive(1, 2, 1), -1);
    EXPECT_EQ(log.Count("Error: Primtive uses same vertex multiple times"), 1);
    EXPECT_THAT(mesh->indices, ElementsAre(0, 1, 2, 0, 2, 3));
    EXPECT_FALSE(IsMarked(mesh));
}

TEST(Mesh, EdgesAndTheirFlags)
{
    const auto mesh = CreateSquare();
    EXPECT_TRUE(mesh->edgeflags.empty());
    // The first primitive with flags of its own brings the list into being, and the two older ones
    // are filled in with 15.
    EXPECT_EQ(mesh->AddPrimitive(1, 2, 3, EdgeFlags(7)), 2);
    EXPECT_THAT(mesh->edgeflags, ElementsAre(15, 15, 7));
    // With three edges per triangle, edge 4 is edge 1 of triangle 1 (0, 2, 3) and ends at vertex
    // 3. Edge 8 is the last of triangle 2 (1, 2, 3), so it closes the loop and ends at vertex 1.
    EXPECT_EQ(mesh->GetEdgeVertex(4, 1), 3);
    EXPECT_EQ(mesh->GetEdgeVertex(8, 1), 1);
    EXPECT_EQ(mesh->FindOrAddVertex({ 1.005f, 0, 1 }, UP, { 1, 1 }), 4); // the others have no normal
    // This is 0.005 away from vertex 4 and counts as the same place; the next one is 0.025 away
    // and becomes a new vertex.
    EXPECT_EQ(mesh->FindOrAddVertex({ 1, 0, 1 }, UP, { 1, 1 }), 4);
    EXPECT_EQ(mesh->FindOrAddVertex({ 1.03f, 0, 1 }, UP, { 1, 1 }), 5);
}

TEST(Mesh, EveryEditOfTheShapeReachesPicksAndTheNextFrame)
{
    const std::pair<const char*, void (*)(Mesh&)> edits[] = {
        { "SetVertexPosition", [](Mesh& m) { m.SetVertexPosition(1, 0.5f, 0, 0.5f); } },
        { "SetPrimitiveVertex", [](Mesh& m) { m.SetPrimitiveVertex(0, 1, 3); } },
        { "SetIndices",
          [](Mesh& m) {
              m.SetIndices({ 0, 2, 3 });
          } },
        { "SetVertices", [](Mesh& m) { m.SetVertices(std::vector<Vertex>(2)); } },
        { "FlipFaces", [](Mesh& m) { m.FlipFaces(); } },
        { "Translate", [](Mesh& m) { m.Translate(5, 0, 0); } },
        { "Rotate", [](Mesh& m) { m.Rotate(0, 180, 0); } },
        { "Recenter", [](Mesh& m) { m.Recenter(false, false, true); } },
        { "BakeMatrix", [](Mesh& m) { m.BakeMatrix(Mat4(Vec3(), Vec3(), Vec3(0.5f))); } },
    };
    for (const auto& [name, edit] : edits)
    {
        const auto mesh = CreateSquare();
        // The point has x < z and so lies in triangle 0. This pick comes before the edit, so
        // anything kept for picking already exists and has to be renewed.
        EXPECT_EQ(PickFromAbove(*mesh, 0.1f, 0.8f), 0);
        mesh->Submit();
        EXPECT_FALSE(IsMarked(mesh));
        edit(*mesh);
        // Each edit takes the triangle away from this point or turns its face down. Recenter, for
        // one, moves z to -0.5 to 0.5, short of 0.8.
        EXPECT_EQ(PickFromAbove(*mesh, 0.1f, 0.8f), -1) << name;
        EXPECT_TRUE(IsMarked(mesh)) << name;
    }
}

TEST(Mesh, ASquareKeepsItsFacingThroughNormalsTangentsAndConversion)
{
    for (const auto& triangles : { CreateSquare(), CreatePlaneMesh(2, 2, 3, 2) })
    {
        const auto material = CreateMaterial();
        triangles->SetMaterial(material);
        triangles->UpdateNormals();
        // The order matters: back is converted from quads, which is declared just before it.
        const auto quads = triangles->Convert(MESH_QUADS), back = quads->Convert(MESH_TRIANGLES);
        EXPECT_EQ(2 * quads->CountPrimitives(), triangles->CountPrimitives());
        EXPECT_EQ(back->CountPrimitives(), triangles->CountPrimitives());
        EXPECT_EQ(back->GetMaterial(), material);
        // Converting to the type that the mesh already has gives no mesh.
        EXPECT_FALSE(back->Convert(MESH_TRIANGLES));
        for (const auto& mesh : { triangles, quads, back })
        {
            for (int p = 0; p < mesh->CountPrimitives(); p++)
            {
                // A quad is drawn as two halves, each with a normal of its own.
                for (const int half : { 0, 1 }) EXPECT_THAT(mesh->GetPrimitiveNormal(p, half), IsAt(UP));
                EXPECT_TRUE(mesh->IsPrimitiveFlat(p, 0.01f) && mesh->IsPrimitiveAltFlat(p));
                EXPECT_FALSE(mesh->IsPrimitiveCurved(p, 0.01f));
            }
            // The tangent follows u, which runs along x, and the bitangent follows v along z.
            EXPECT_THAT(mesh->GetVertexTangent(3), IsAt(Vec3(1, 0, 0)));
            EXPECT_THAT(mesh->GetVertexBitangent(3), IsAt(Vec3(0, 0, 1)));
        }
    }
    // The six quads are one unit wide and count along x first. The point is in column 2 of row 1,
    // which makes 1 * 3 + 2 = 5.
    EXPECT_EQ(PickFromAbove(*CreatePlaneMesh(3, 2, 3, 2, MESH_QUADS), 1.2f, 0.1f), 5);
}

TEST(Mesh, BordersScaleAndCurvature)
{
    const auto grid = CreatePlaneMesh(6, 6, 2, 2, MESH_QUADS);
    // Of the nine vertices only number 4 is inside. Both values set here are replaced: the border
    // gets 0, so that it stays closed, and the inside gets 1.
    grid->SetVertexDisplacement(0, 5);
    grid->SetVertexDisplacement(4, 5);
    grid->UpdateDisplacement();
    for (int v = 0; v < 9; v++) EXPECT_EQ(grid->GetVertexDisplacement(v), v == 4);

    // Tilting the normal of corner 0 bends the one quad with vertices 0, 1, 3 and 4. Vertex 8 is
    // on the opposite corner and touches only flat quads.
    grid->SetVertexNormal(0, 1, 0, 0);
    EXPECT_TRUE(grid->IsVertexCurved(4, 0.01f));
    EXPECT_FALSE(grid->IsVertexCurved(8, 0.01f));
    EXPECT_TRUE(grid->IsHardEdge(0, 1, 0.5f));

    grid->Scale(2, 1, 1);
    grid->UpdateUVScale(true);
    EXPECT_FLOAT_EQ(grid->GetVertexUVScale(7), 9);
    // This stretches a single quad. Vertex 8 is not part of it and keeps its 9; vertex 4 shares it
    // with three ordinary quads, so its value rises less than that of vertex 0.
    grid->SetVertexPosition(0, -60, 0, -3);
    grid->UpdateUVScale(false);
    EXPECT_FLOAT_EQ(grid->GetVertexUVScale(8), 9);
    EXPECT_GT(grid->GetVertexUVScale(0), grid->GetVertexUVScale(4));
    // The edges of each triangle measure 1, 1 and the square root of 2. The expected value is the
    // longest, not their mean of about 1.14.
    EXPECT_FLOAT_EQ(CreateSquare()->GetAverageEdgeLength(), std::sqrt(2.0f));
}

TEST(Mesh, EveryFormOfAppendingKeepsAShapeOutward)
{
    using Target = const std::shared_ptr<Mesh>&;
    // The negative x scale mirrors, which turns faces inside out unless appending reverses their
    // order.
    const Mat4 mirror(Vec3(4, 0, 0), Vec3(10, 20, 30), Vec3(-2, 1, 1));
    dMat4 wide;
    for (int row = 0; row < 4; row++) wide[row] = { mirror[row].x, mirror[row].y, mirror[row].z, mirror[row].w };
    // All four forms place the source by the same mirror matrix. Where two matrices are given, the
    // second belongs to the target and is undone: the identity against the inverse gives the
    // mirror again, and wide * wide against wide leaves wide.
    const std::function<void(const Mesh&, Target)> forms[] = {
        [&](const Mesh& m, Target t) { m.AppendTo(t, mirror); },
        [&](const Mesh& m, Target t) { m.AppendTo(t, Mat4(), mirror.Inverse()); },
        [&](const Mesh& m, Target t) { m.AppendTo(t, wide); },
        [&](const Mesh& m, Target t) { m.AppendTo(t, wide * wide, wide); },
    };
    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
    {
        const auto box = CreateBox(nullptr, 1, 1, 1, 1, 1, 1, type)->GetMesh(0);
        // Bit 0 takes the index list from the source, bit 1 from the target, and mix / 4 picks the
        // form. So 13 is a source without indices, an indexed target and the last form.
        for (int mix = 0; mix < 16; mix++)
        {
            const auto source = mix & 1 ? WithoutIndices(*box) : box;
            const auto target = mix & 2 ? WithoutIndices(*box) : box->Copy();
            EXPECT_EQ(PickFromAbove(*target, 4, 0), -1);
            forms[mix / 4](*source, target);
            // The target's own volume is 1 and the mirrored source adds 2. With faces left inside
            // out the sum would be -1.
            EXPECT_NEAR(GetVolume(*target), 3, 1e-4) << mix;
            // The appended primitives come after the old ones, so a hit on them has a number from
            // the old count on.
            EXPECT_GE(PickFromAbove(*target, 4, 0), box->CountPrimitives()) << mix;
            EXPECT_GT(target->bounds.max.x, 4.5f);
            EXPECT_TRUE(target->IsPrimitiveFlat(target->CountPrimitives() - 1, 0.001f)) << mix;
            // Source and target are the same object, so its lists grow while they are the input.
            target->AppendTo(target);
            EXPECT_NEAR(GetVolume(*target), 6, 1e-4) << mix;
        }
    }

    const auto points = CreateMesh(MESH_POINTS, std::vector<Vertex>(1));
    points->AddVertex(1, 2, 3);
    points->AppendTo(points, Mat4(), mirror);
    // The two points had no index list given. Afterwards the old ones have indices 0 and 1 and the
    // appended ones 2 and 3.
    EXPECT_THAT(points->indices, ElementsAre(0, 1, 2, 3));
}

TEST(Mesh, APrimitiveThatLacksAVertexIsPassedOver)
{
    PrintLog log;
    const auto mesh = CreateSquare();
    // The index is beyond the four vertices and also beyond the range of a signed int, where a
    // check for too large values alone could miss it.
    mesh->SetPrimitiveVertex(0, 1, 4000000000u);
    mesh->SetPrimitiveEdges(0, 3);
    // A seventh index leaves an unfinished triangle at the end of the list.
    mesh->AddIndice(1);
    EXPECT_FALSE(mesh->Validate());
    mesh->UpdateNormals();
    mesh->Rebuild();
    mesh->UpdateUVScale(false);
    mesh->Submit();
    // Only the broken triangle used vertex 1, so it gets no normal, while vertex 3 belongs to the
    // whole one.
    EXPECT_EQ(mesh->GetVertexNormal(1), Vec3());
    EXPECT_THAT(mesh->GetVertexNormal(3), IsAt(UP));
    EXPECT_FALSE(mesh->IsPrimitiveCurved(0, 0.1f) || mesh->IsPrimitiveAltFlat(0) || mesh->IsVertexCurved(0, 0.1f));
    EXPECT_FLOAT_EQ(mesh->GetAverageEdgeLength(), std::sqrt(2.0f));
    // The broken triangle is skipped but still counted, so the whole one keeps number 1.
    EXPECT_EQ(PickFromAbove(*mesh, 0.8f, 0.1f), 1);
    // A quad needs two matching triangles, and the whole one has no partner.
    EXPECT_EQ(mesh->Convert(MESH_QUADS)->CountPrimitives(), 0);

    const auto model = CreateModel(nullptr);
    model->AddMesh(mesh);
    model->UpdateHardEdges(0.1f, 0.1f);
    model->Collapse();
    EXPECT_THAT(model->GetMesh(0)->indices, ElementsAre(0, 2, 3));
}

TEST(Packing, BytesOfKnownVertices)
{
    Vertex vertex({ 1, 2, 3 }, {}, { 4, 5 }, 3);
    vertex.uvscale = 0.5f;
    // Parts of a colour are limited to 0 to 1 before they become bytes: 0.5 gives 128, -1 gives 0
    // and 2 gives 255.
    vertex.color = { 1, 0.5f, -1, 2 };
    vertex.params = { 1, 0.2f, 0, 1 };
    // When skinned, bones are ordered by weight: bone 2 with 0.6, bone 4 with 0.3, bone 1 with
    // 0.1, and bone 3 last because its weight is negative. Only the first three weights are
    // stored, as 153, 77 and 26.
    vertex.boneweights = { 0.1f, 0.6f, -0.2f, 0.3f };
    vertex.boneindices = { 1, 2, 3, 4 };
    const auto tail = [&](bool skinned)
    {
        // The cast compiles only while the packed vertex is exactly 48 bytes. Only the bytes from
        // 28 on are compared.
        const auto bytes = std::bit_cast<std::array<uint8_t, 48>>(PackVertex(vertex, skinned));
        return std::vector<int>(bytes.begin() + 28, bytes.end());
    };
    EXPECT_THAT(tail(false), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0x3C, 255, 128, 0, 255, 0, 0, 0, 0, 0x3E, 51, 0, 255));
    EXPECT_THAT(tail(true), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0x3C, 2, 4, 1, 3, 153, 77, 26, 0, 0x3E, 51, 0, 255));
}

TEST(Packing, FramesComeBackWithTheirHandedness)
{
    RandomValues random;
    // The first three are half turns, whose w is 0. They are the hard case, because a zero has no
    // usable sign to hold the handedness.
    std::vector<Quat> rotations{ { 1, 0, 0, 0 }, { 0, 1, 0, 0 }, { 0, 0, 1, 0 }, {} };
    for (int i = 0; i < 500; i++) rotations.push_back(random.Rotation());
    for (const Mat3 frame : rotations)
    {
        Vertex vertex;
        // The normal is too long and the tangent below leans towards it, so packing has to
        // normalize them and make them perpendicular.
        vertex.normal = frame.k * 3;
        for (const float side : { 1, -1 })
        {
            vertex.tangent = frame.i + frame.k * 0.3f;
            vertex.bitangent = frame.j * side;
            const Quat packed = UnpackFrame(vertex);
            EXPECT_EQ(packed.w < 0, side < 0);
            // A quaternion and its negative are the same rotation, so the frame comes back alike
            // for both sides and only the sign of w differs. The margin allows for the precision
            // of half floats.
            for (int row = 0; row < 3; row++) EXPECT_LT(Mat3(packed)[row].DistanceToPoint(frame[row]), 0.004f);
        }
        // A zero tangent, or one along the normal, gives no direction. Only the normal can be
        // expected back then.
        for (const Vec3 useless : { Vec3(), frame.k })
        {
            vertex.tangent = useless;
            EXPECT_LT(Mat3(UnpackFrame(vertex)).k.DistanceToPoint(frame.k), 0.004f);
        }
    }
}

TEST(Mesh, EqualShapesShareTheirListsUntilAnEdit)
{
    const std::function<void(Mesh&)> edits[] = {
        [](Mesh& m) { m.SetVertexPosition(0, 7, 8, 9); },
        [](Mesh& m) { m.SetVertices(std::vector<Vertex>(3)); },
        [](Mesh& m) { m.AddVertex(7, 8, 9); },
        [](Mesh& m) { m.Scale(2, 2, 2); },
        [](Mesh& m) { m.Translate(0, 1, 0); },
        [](Mesh& m) { m.UpdateUVScale(false); },
        [](Mesh& m) { m.UpdateDisplacement(); },
        [](Mesh& m) { m.FlipFaces(); },
        [](Mesh& m) { m.BakeMatrix(Mat4(Vec3(), Quat(), Vec3(-1, 1, 1))); },
        [](Mesh& m) {
            m.SetIndices(std::vector{ 2u, 1u, 0u });
        },
        [](Mesh& m) { m.SetPrimitiveVertex(0, 0, 5); },
        [](Mesh& m) { m.AddPrimitive(0, 1, 2); },
        [](Mesh& m) { m.AppendTo(std::static_pointer_cast<Mesh>(m.Self())); },
    };
    const auto create = [](float radius = 0.5f) { return CreateSphere(nullptr, radius)->GetMesh(0); };
    // Each edit runs twice, the second time after Submit, and the edited twin changes from round
    // to round. Round 7 runs edit 3, Scale, on twin 2, the loaded one, after Submit.
    for (size_t i = 0; i < 2 * std::size(edits); i++)
    {
        const auto copy = create()->Copy(), loaded = CreateMesh();
        const auto stream = CreateBufferStream();
        nlohmann::json object;
        Scene scene;
        ASSERT_TRUE(copy->SaveJson(object, stream, scene) && loaded->LoadJson(object, stream, scene));
        // Created, copied, loaded, copied from a copy and created again: all five are expected to
        // point to the same lists.
        std::vector<std::shared_ptr<Mesh>> twins = { create(), copy, loaded, copy->Copy(), create() };
        if (i % 2)
            for (const auto& mesh : twins) mesh->Submit();
        PickFromAbove(*twins[i % 5], 0, 0);

        // Built from a fresh vector instead of the twin's list, to keep what it held before the
        // edit for comparison.
        const Core::SharedList<Vertex> vertices = std::vector<Vertex>(copy->vertices);
        const Core::SharedList<uint32_t> indices = std::vector<uint32_t>(copy->indices);
        const auto edited = twins[i % 5];
        edits[i / 2](*edited);
        EXPECT_FALSE(edited->vertices == vertices && edited->indices == indices) << i;
        // Compares pointers, so just the edited mesh leaves the list; the variable above keeps it
        // alive.
        std::erase(twins, edited);
        for (const auto& mesh : twins)
        {
            EXPECT_TRUE(mesh->vertices == vertices && mesh->indices == indices) << i;
            EXPECT_EQ(mesh->vertices.data(), twins[0]->vertices.data()) << i;
            EXPECT_EQ(mesh->indices.data(), twins[0]->indices.data()) << i;
        }
    }

    const auto last = create(3);
    const Vertex* const place = last->vertices.data();
    last->Scale(2, 2, 2);
    EXPECT_EQ(last->vertices.data(), place); // nobody shares them any more
    // The edit in place must not leak into later spheres: a stale shared list would give a radius
    // of 6 here.
    EXPECT_NEAR(create(3)->GetVertexPosition(0).Length(), 3, 1e-6f);
}

TEST(MeshObject, BothFormsComeBack)
{
    Scene scene;
    const auto mesh = CreateCone(nullptr)->GetMesh(0);
    // Only vertex 3 gets bones, so the text form can be seen leaving them out for vertex 0 and
    // bringing them back for this one.
    mesh->vertices.Edit()[3].boneweights = { 0.25f, 0.75f, 0, 0 };
    mesh->vertices.Edit()[3].boneindices = { 200, 1, 0, 0 };

    const auto block = CreateBufferStream(), file = CreateBufferStream();
    nlohmann::json binary, text;
    // With a stream the lists go into it as bytes and the JSON holds their offsets; without one
    // the lists are written into the JSON itself.
    ASSERT_TRUE(mesh->SaveJson(binary, block, scene) && mesh->SaveJson(text, nullptr, scene));
    // The indices follow directly after the vertices, which take 136 bytes each.
    EXPECT_EQ(binary["indices"], 136 * mesh->CountVertices());
    EXPECT_FALSE(text["vertices"][0].contains("boneIndices"));
    // Offsets in the JSON count from the start of the block, so the four bytes put before it have
    // to be made up for by the base.
    scene.binarybase = file->Write("head", 4);
    file->Write(block->data, 0, block->GetSize());
    scene.materials = { CreateMaterial() };
    // Material numbers in the JSON start at 1, so this one means materials[0].
    binary["material"] = 1;

    const auto raw = CreateMesh(), listed = CreateMesh();
    ASSERT_TRUE(raw->LoadJson(binary, file, scene));
    ASSERT_TRUE(listed->LoadJson(nlohmann::json::parse(text.dump()), nullptr, scene));
    for (const auto& loaded : { raw, listed })
    {
        ASSERT_EQ(loaded->CountVertices(), mesh->CountVertices());
        EXPECT_EQ(loaded->indices, mesh->indices);
        EXPECT_EQ(loaded->bounds.max, mesh->bounds.max);
    }
    EXPECT_EQ(std::memcmp(raw->vertices.data(), mesh->vertices.data(), 136 * mesh->vertices.size()), 0);
    EXPECT_EQ(raw->GetMaterial(), scene.materials[0]);
    const Vertex &a = listed->vertices[3], &b = mesh->vertices[3];
    EXPECT_TRUE(std::tie(a.normal, a.texcoords, a.tangent, a.bitangent, a.boneweights, a.boneindices) ==
                std::tie(b.normal, b.texcoords, b.tangent, b.bitangent, b.boneweights, b.boneindices));
}

TEST(MeshObject, ADamagedOneChangesNothing)
{
    Scene scene;
    const auto stream = CreateBufferStream();
    nlohmann::json sound;
    CreateBox(nullptr)->GetMesh(0)->SaveJson(sound, stream, scene);
    // Each patch breaks one rule of a box with 24 vertices and 36 indices. With 23 vertices the
    // last index points past the end, and 35 indices don't make whole triangles. The offset
    // 18446744073709551615 wraps around when a size is added, and 4294967298 would pass as 2 if it
    // were cut to 32 bits.
    for (const char* damage : {
             R"({"vertexStride": 140})",
             R"({"indiceSize": 2})",
             R"({"vertexCount": null})",
             R"({"vertexCount": 2000000000})",
             R"({"vertexCount": 23})",
             R"({"indiceCount": 35})",
             R"({"indiceCount": -3})",
             R"({"indices": 0})",
             R"({"vertices": 18446744073709551615})",
             R"({"indices": [0, 1, "2"]})",
             R"({"indices": [0, 1, 4294967298]})",
             R"({"indices": [], "vertices": [7]})",
             R"({"indices": [], "vertices": [{"position": [1, 2]}]})",
             R"({"indices": [], "vertices": [{"boneIndices": [1, 2, 3, {}]}]})",
         })
    {
        nlohmann::json object = sound;
        // A merge patch replaces the keys that it names and removes those that it sets to null, so
        // the rest of the object stays sound.
        object.merge_patch(nlohmann::json::parse(damage));
        // The target already has a shape, so a load that fails halfway would show in its sizes.
        const auto mesh = CreateSquare();
        EXPECT_FALSE(mesh->LoadJson(object, stream, scene)) << damage;
        EXPECT_TRUE(mesh->vertices.size() == 4 && mesh->indices.size() == 6) << damage;
    }
    EXPECT_FALSE(CreateMesh()->LoadJson(sound, nullptr, scene));
    // The undamaged object loads, so the failures above come from the patches.
    EXPECT_TRUE(CreateMesh()->LoadJson(sound, stream, scene));
}
