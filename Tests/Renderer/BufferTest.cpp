/*
 * Exercises the path from CPU data to GPU storage: raw buffers, staged uploads, framebuffers, and
 * the vertex buffers that meshes share. Direct OpenGL work goes through OnRenderingThread, whose
 * lambdas capture locals by reference and whose results are read right after it, so these tests
 * rely on it having finished by then. Mesh tests judge by pixels instead: at z = 3 one unit covers
 * 40 pixels of the 320 by 240 picture, whose centre is (160, 120).
 */
#include "Models/Mesh.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Renderer/Props.h"

#include <cstring>

using namespace Corvane;
using namespace Colors;
using namespace Render;

namespace
{

using Buffers = Stage;

// Sizes the string by the buffer and lets OpenGL overwrite it, so it has to run on the rendering
// thread. A byte that OpenGL doesn't deliver stays a question mark and spoils the comparison.
std::string Read(const GPUBuffer& buffer)
{
    std::string bytes(buffer.GetSize(), '?');
    glGetNamedBufferSubData(buffer.GetHandle(), 0, bytes.size(), bytes.data());
    return bytes;
}

// The span borrows the characters without their terminator, so the text has to outlive it.
std::span<const std::byte> AsBytes(std::string_view text)
{
    return std::as_bytes(std::span(text));
}

/// One unit wide, at z = 3.
void AddSquare(Mesh& mesh, float x, float y)
{
    // Indices count from the vertices already present, so a second square in the same mesh refers
    // to its own corners: 4 to 7 rather than 0 to 3.
    const uint32_t first = mesh.CountVertices();
    for (const Vec2& corner : { Vec2(0, 0), Vec2(0, 1), Vec2(1, 1), Vec2(1, 0) })
        mesh.AddVertex(x + corner.x - 0.5f, y + corner.y - 0.5f, 3, 0, 0, -1);
    // The two triangles share the diagonal from the first to the third corner.
    mesh.AddPrimitive(first, first + 1, first + 2);
    mesh.AddPrimitive(first, first + 2, first + 3);
}

}

TEST_F(Buffers, AGPUBufferKeepsItsBytesAndRefusesWritesPastItsEnd)
{
    const auto check = []
    {
        GPUBuffer buffer;
        buffer.Write(0, AsBytes("0123456789"));
        buffer.Write(10, AsBytes("a"));
        // Eleven bytes were written but 13 are expected, so growth leaves spare room. The "bc" at
        // offset 11 fills precisely that room.
        EXPECT_EQ(buffer.GetSize(), 13u);
        EXPECT_TRUE(buffer.SetSubData(11, "bc", 2));
        // 12 + 2 is one past the end. With the two huge offsets below, the sum of offset and size
        // would wrap round to 1 in 32 or 64 bits and look as if it fitted.
        EXPECT_FALSE(buffer.SetSubData(12, "xx", 2));
        EXPECT_FALSE(buffer.SetSubData(UINT32_MAX, "xx", 2));
        EXPECT_FALSE(buffer.SetSubData(UINT64_MAX, "xx", 2));
        EXPECT_EQ(Read(buffer), "0123456789abc");
        // Shrinking has to keep the leading bytes, and setting no data afterwards has to leave
        // them as they are.
        buffer.Resize(4);
        buffer.SetData("", 0);
        EXPECT_EQ(Read(buffer), "0123");
    };
    ASSERT_TRUE(OnRenderingThread(*this, check));
    // Three writes were refused, yet a single message is expected. It may arrive later than the
    // refusals, hence the wait.
    EXPECT_TRUE(RunUntil([&] { return log.Count("GPU buffer write error") == 1; }));
    EXPECT_EQ(log.GetErrors().size(), 1u);
    log.Clear();
}

TEST_F(Buffers, OnlyWhatWasEditedIsUploadedAndTheNewerPoseComesFirst)
{
    const auto check = []
    {
        GPUBuffer buffer;
        StagedRecords records;
        // Uploads go by blocks of 1024 bytes. Offset 50000 lies in block 48, the four bytes from
        // 1022 straddle blocks 0 and 1, and offset 3 is in block 0 again, which makes three
        // blocks.
        for (const size_t offset : { 50000, 1022, 3 }) std::memcpy(records.Edit(offset, 4), "here", 4);
        EXPECT_EQ(records.Upload(buffer), 3 * 1024u);
        std::memcpy(records.Edit(200000, 4), "grow", 4);
        // The records grow from about 50000 to 200000 bytes, but just the newly edited block is
        // sent. The GPU buffer has to carry its older contents over by itself, which the reads
        // below confirm.
        EXPECT_EQ(records.Upload(buffer), 1024u);
        EXPECT_EQ(records.Upload(buffer), 0u);
        for (const size_t offset : { 50000, 1022, 3 }) EXPECT_EQ(Read(buffer).substr(offset, 4), "here");

        SharedBuffers shared;
        // Each entry is a new pose and what the previous-pose buffer must then hold. The first
        // pose is its own predecessor; when "cccc" follows "bb", the two bytes without a past are
        // taken from the new pose, giving "bbcc".
        const std::array<const char*, 2> poses[] = {
            { "aa", "aa" }, { "bb", "aa" }, { "cccc", "bbcc" }, { "dddd", "cccc" }
        };
        for (const auto& [pose, before] : poses)
        {
            shared.SetBones(AsBytes(pose));
            EXPECT_EQ(Read(shared.storage[STORAGE_BONES]), pose);
            EXPECT_EQ(Read(shared.storage[STORAGE_PREVIOUSBONES]), before);
        }
    };
    EXPECT_TRUE(OnRenderingThread(*this, check));
}

TEST_F(Buffers, ARenderBufferTakesOnlyWhatFitsAndFollowsATextureThatMoves)
{
    const auto check = []
    {
        const iVec2 size(8, 8);
        const auto buffer = CreateRenderBuffer(size);
        const auto image = CreateImage(TEXTURE_RGBA, size);
        EXPECT_FALSE(buffer->IsComplete());
        // Index 0 is the one slot this buffer offers. The refusals below concern the third and
        // fourth arguments, where this image has nothing beyond 0, and a texture of 8 by 9 for a
        // buffer of 8 by 8.
        for (const int index : { -1, 1, 8 }) EXPECT_FALSE(buffer->SetColorAttachment(image, index, 0, 0));
        EXPECT_FALSE(buffer->SetColorAttachment(image, 0, 1, 0));
        EXPECT_FALSE(buffer->SetColorAttachment(image, 0, 0, 1));
        EXPECT_FALSE(buffer->SetColorAttachment(CreateImage(TEXTURE_RGBA, iVec2(8, 9)), 0, 0, 0));
        ASSERT_TRUE(buffer->SetColorAttachment(image, 0, 0, 0));
        ASSERT_TRUE(buffer->IsComplete());

        image->GetHandle(); // into a pool, where there are pools
        const Vec4 green(0, 1, 0, 1);
        // Clears through the framebuffer and reads through the texture, so green appears only if
        // the attachment followed the texture to its new storage.
        glClearNamedFramebufferfv(buffer->GetFramebuffer(), GL_COLOR, 0, &green.x);
        EXPECT_TRUE(IsNear(Picture(image->ReadPixels()).Center(), GREEN));

        const auto small = CreateRenderBuffer(iVec2(3, 3)), multisampled = std::make_shared<RenderBuffer>();
        small->SetColorAttachment(CreateImage(TEXTURE_RGBA, small->size), 0, 0, 0);
        multisampled->Initialize(TEXTURE_RGBA, 8, 8, 1, true, 4, false);
        // Green travels from the plain buffer to the multisampled one and on to one of 3 by 3. The
        // last step both resolves and shrinks, which OpenGL doesn't do in a single blit from a
        // multisampled source.
        buffer->Blit(*multisampled, true, false);
        multisampled->Blit(*small, true, false);
        EXPECT_TRUE(IsNear(Picture(multisampled->ReadPixels()).Center(), GREEN));
        EXPECT_TRUE(IsNear(Picture(small->ReadPixels()).Center(), GREEN));

        // Depth with four samples beside colour with one makes a framebuffer incomplete, and
        // reading it has to yield nothing.
        buffer->SetDepthAttachment(multisampled->GetDepthAttachment(), 0, 0);
        EXPECT_FALSE(buffer->IsComplete());
        EXPECT_FALSE(buffer->ReadPixels());
    };
    EXPECT_TRUE(OnRenderingThread(*this, check));
}

TEST_F(Buffers, AMeshGrowsBesideAnother)
{
    const auto model = CreateModel(world);
    const auto growing = model->AddMesh(), neighbour = model->AddMesh();
    growing->SetMaterial(CreateUnlitMaterial(RED));
    neighbour->SetMaterial(CreateUnlitMaterial(GREEN));
    AddSquare(*growing, -3, 1);
    AddSquare(*neighbour, 0, -1);
    model->UpdateBounds();
    ASSERT_TRUE(ShowsColor(160, 160, GREEN));

    // The squares join into a strip: at x = -2 there are two of them, at x = 3 seven, hence x + 4.
    // The green count must stay at one square, or the growing mesh has written over its
    // neighbour's range.
    for (int x = -2; x <= 3; ++x)
    {
        AddSquare(*growing, x, 1);
        ASSERT_TRUE(ShowsColor(160 + 40 * x, 80, RED));
        EXPECT_EQ(picture.Count([](const Vec3& color) { return IsNear(color, GREEN); }), 40 * 40);
        EXPECT_EQ(picture.Count([](const Vec3& color) { return IsNear(color, RED); }), 40 * 40 * (x + 4));
    }
}

// The cast is unchecked and relies on a model's copy being a model. The copy stays in the same
// world.
static std::shared_ptr<Model> CopyModel(const std::shared_ptr<Model>& model)
{
    return std::static_pointer_cast<Model>(model->Copy(model->GetWorld()));
}

TEST_F(Buffers, EqualShapesAndCopiesLieInTheBuffersOnce)
{
    uint64_t sizes[2] = {};
    std::vector<std::shared_ptr<Model>> balls;
    for (uint64_t& size : sizes)
    {
        for (int i = 0; i < 100; i++)
        {
            balls.push_back(balls.size() < 100 ? CreateSphere(world) : CopyModel(balls[0]));
            balls.back()->SetPosition(0, 0, 3);
        }
        // The last ball is scaled up to enclose the others, so its colour in the centre tells that
        // the renderer has received the batch before the size is read.
        balls.back()->SetMaterial(CreateUnlitMaterial(&size == sizes ? RED : GREEN));
        balls.back()->SetScale(&size == sizes ? 2 : 3);
        ASSERT_TRUE(ShowsColor(160, 120, &size == sizes ? RED : GREEN));
        OnRenderingThread(*this, [&] { size = RenderingThreadManager::Get().buffers.vertices.GetSize(); });
    }
    // The first hundred balls were created separately and the second hundred copied; the copies
    // may not enlarge the vertex buffer.
    EXPECT_EQ(sizes[0], sizes[1]);
}

TEST_F(Buffers, AnEditedBoxLeavesItsEqualsAlone)
{
    std::vector<std::shared_ptr<Model>> boxes;
    const auto add = [&](float x, const Vec3& color)
    {
        boxes.push_back(boxes.empty() ? CreateBox(world) : CopyModel(boxes.back()));
        boxes.back()->SetMaterial(CreateUnlitMaterial(color));
        boxes.back()->SetPosition(x, 0, 3.5f);
    };
    add(-2, RED);
    add(0, GREEN);
    add(2, RED);
    ASSERT_TRUE(ShowsColor(175, 120, GREEN));
    // The front face spans columns 140 to 180 and shrinks to 150 to 170, so column 175 turns black
    // while the centre stays green. The outer boxes must keep their full width, although they were
    // copied from or to this one.
    boxes[1]->GetMesh(0)->Scale(0.5f, 0.5f, 1);
    EXPECT_TRUE(ShowsColor(175, 120, BLACK));
    EXPECT_TRUE(IsNear(picture.Center(), GREEN));
    for (const int x : { 65, 95, 225, 255 }) EXPECT_TRUE(IsNear(picture.At(x, 120), RED)) << x;

    // Drops the box that the others descend from; its equal on the right still needs the shared
    // vertices. The next copy is made from that one, not from the edited box.
    boxes.erase(boxes.begin());
    EXPECT_TRUE(ShowsColor(65, 120, BLACK));
    add(-2, BLUE);
    EXPECT_TRUE(ShowsColor(65, 120, BLUE));
    EXPECT_TRUE(IsNear(picture.At(255, 120), RED));
}

TEST_F(Buffers, TheRangesOfDroppedMeshesAreUsedAgain)
{
    const auto size = [&]
    {
        uint64_t bytes = 0;
        OnRenderingThread(*this, [&] { bytes = RenderingThreadManager::Get().buffers.vertices.GetSize(); });
        return bytes;
    };
    const uint64_t before = size();
    uint64_t ballsize = 0;
    for (int round = 0; round < 12; ++round)
    {
        const auto ball = CreateSphere(world, 1, 48);
        // Alternating colours keep the previous ball from passing for the new one.
        ball->SetMaterial(CreateUnlitMaterial(round % 2 ? RED : GREEN));
        ball->SetPosition(0, 0, 3);
        ballsize = ball->lods[0]->meshes[0]->vertices.size() * sizeof(GPUVertex);
        ASSERT_TRUE(ShowsColor(160, 120, round % 2 ? RED : GREEN));
    }
    // Twelve balls came and went. Without reuse the buffer would have to take in all twelve, so
    // staying below six shows that ranges return.
    EXPECT_LT(size(), before + 6 * ballsize);
}
