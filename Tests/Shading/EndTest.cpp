/*
 * Takes away or replaces something red before a blue wall and checks that the middle pixel goes
 * from red to blue without a third colour in between. The first test runs its cases as a begin
 * step, an end step and a watch over the frames that follow, while fresh green materials claim
 * whatever the ended thing gave up. The second test frees the slots of many squares first, then
 * ends a box in another viewer after one frame. Both tests drop things by cutting the list `kept`
 * back to its first entry.
 */
#include "Entities/Lights/Decal.h"
#include "Models/Animation/Bone.h"
#include "Models/Animation/Skeleton.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Shading/Studio.h"

namespace Corvane::Shading
{

/// RED things before a blue wall.
class Ends : public Studio
{
protected:
    Ends()
    {
        world->SetAmbientLight(WHITE);
        paint->SetColor(Opaque(BLUE));
    }

    static std::shared_ptr<Material> MakePaint(const Vec3& left, const Vec3& right)
    {
        const auto material = CreateMaterial();
        material->SetTexture(MakeTexture({ Opaque(left), Opaque(right), Opaque(left), Opaque(right) }));
        return material;
    }

    /// RED, and green on the right; its only bone shifts it.
    void AddSkin(const Vec3& position, float shift)
    {
        const auto skeleton = CreateSkeleton(world);
        const auto bone = CreateBone(skeleton, nullptr, 0);
        skeleton->SetBindPose();
        // Moved after the bind pose is taken, so that the shift deforms the skin; set earlier, it
        // would belong to the rest pose and cancel out.
        bone->SetPosition(shift, 0, 0);
        const auto model = AddSquare(position, 0.4f, MakePaint(RED, GREEN));
        const auto mesh = model->lods[0]->meshes[0];
        for (Vertex& vertex : mesh->vertices.Edit()) vertex.boneweights = { 1, 0, 0, 0 };
        mesh->SetSkinned(true);
        mesh->MarkModified();
        model->SetSkeleton(skeleton);
    }
};

TEST_F(Ends, AThingLooksAsBeforeUntilItIsGone)
{
    const auto clear = [&] { kept.resize(1); };
    // In the skin case a shift of 0.1 puts the red left half in the middle. Its successor stands
    // out of view at x = 9 but is shifted by -0.1, so the old skin drawn with the new bones would
    // bring its green half there.
    const std::tuple<const char*, std::function<void()>, std::function<void()>> cases[] = {
        { "model", [&] { AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(RED, RED)); }, clear },
        { "decal", [&] { Keep(CreateDecal(world), MIDDLE)->SetMaterial(MakePaint(RED, RED)); }, clear },
        { "skin", [&] { AddSkin(Vec3(0, 0, 1), 0.1f); }, [&] { clear(), AddSkin(Vec3(9, 0, 1), -0.1f); } },
        { "opaque material", // what follows is invisible, unless it is drawn with the old one's state
          [&] { AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(RED, RED)); },
          [&]
          {
              const auto glass = MakePaint(GREEN, GREEN);
              glass->SetColor(1, 1, 1, 0);
              glass->SetTransparent(true);
              kept.back()->SetMaterial(glass);
          } },
        { "sky",
          [&]
          {
              wall->SetHidden(true);
              camera->SetClearColor(0, 0, 1);
              world->SetEnvironmentMap(MakeCube(RED));
          },
          [&] { world->SetEnvironmentMap(nullptr); } },
        { "shader family",
          [&]
          {
              // The wall is still hidden from the sky case, so a frame that lacks the card shows
              // black, which is neither of the two colours allowed.
              camera->SetClearColor(0, 0, 0);
              Keep(CreateCard(world, RED, Vec3()), Vec3(0, 0, 1));
          },
          [&] { kept.back()->SetMaterial(MakePaint(BLUE, BLUE)); } },
    };
    for (const auto& [name, begin, end] : cases)
    {
        for (int round = 0; round < 3; round++)
        {
            begin();
            ASSERT_TRUE(ShowsColor(160, 120, RED)) << name;
            end();
            std::vector<std::shared_ptr<Material>> successors; // they take what has become free
            const auto frames = Watch(
                [&](const Picture& last)
                {
                    // One more for each watched frame, so that a slot is taken soon after it
                    // becomes free, whichever frame that is.
                    successors.push_back(MakePaint(GREEN, GREEN));
                    return IsNear(last.Center(), BLUE);
                });
            // Without frames the loop below would pass without having checked anything.
            ASSERT_TRUE(!frames.empty() && IsNear(frames.back().Center(), BLUE)) << name;
            for (const Picture& frame : frames)
                EXPECT_TRUE(IsNear(frame.Center(), RED) || IsNear(frame.Center(), BLUE))
                    << name << ": " << frame.Center().ToString().ToUtf8();
            clear();
        }
    }
}

TEST_F(Ends, AThingThatEndsBeforeItIsDrawnNeverLooksLikeAnother)
{
    for (int i = 0; i < 100; i++) AddSquare(Vec3(0, 0, 1), 1, paint)->SetHidden(true);
    ASSERT_TRUE(ShowsColor(160, 120, BLUE));
    kept.resize(1);
    AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(RED, RED));
    ASSERT_TRUE(ShowsColor(160, 120, RED)); // so what the squares had is free

    Viewer other;
    other.world->SetAmbientLight(WHITE);
    auto box = CreateBox(other.world, 0.5f);
    // It spans 0.75 to 1.25 in x and y, clear of the middle pixel; red there would be the other
    // world's square.
    box->SetPosition(1, 1, 2);
    other.Frame();
    box.reset();
    int count = 0;
    for (const Picture& frame : other.Watch([&](const Picture&) { return ++count == 3; }))
        EXPECT_TRUE(IsNear(frame.Center(), BLACK)) << frame.Center().ToString().ToUtf8();
    EXPECT_GE(count, 3);
}

}
