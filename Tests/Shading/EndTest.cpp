#include "Entities/Lights/Decal.h"
#include "Models/Animation/Bone.h"
#include "Models/Animation/Skeleton.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Shading/Studio.h"

namespace Corvane::Shading
{

/// Red things before a blue wall.
class Ends : public Studio
{
protected:
    Ends()
    {
        world->SetAmbientLight(White);
        paint->SetColor(Opaque(Blue));
    }

    static std::shared_ptr<Material> MakePaint(const Vec3& left, const Vec3& right)
    {
        const auto material = CreateMaterial();
        material->SetTexture(MakeTexture({ Opaque(left), Opaque(right), Opaque(left), Opaque(right) }));
        return material;
    }

    /// Red, and green on the right; its only bone shifts it.
    void AddSkin(const Vec3& position, float shift)
    {
        const auto skeleton = CreateSkeleton(world);
        const auto bone = CreateBone(skeleton, nullptr, 0);
        skeleton->SetBindPose();
        bone->SetPosition(shift, 0, 0);
        const auto model = AddSquare(position, 0.4f, MakePaint(Red, Green));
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
    const std::tuple<const char*, std::function<void()>, std::function<void()>> cases[] = {
        { "model", [&] { AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(Red, Red)); }, clear },
        { "decal", [&] { Keep(CreateDecal(world), Middle)->SetMaterial(MakePaint(Red, Red)); }, clear },
        { "skin", [&] { AddSkin(Vec3(0, 0, 1), 0.1f); }, [&] { clear(), AddSkin(Vec3(9, 0, 1), -0.1f); } },
        { "opaque material", // what follows is invisible, unless it is drawn with the old one's state
          [&] { AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(Red, Red)); },
          [&]
          {
              const auto glass = MakePaint(Green, Green);
              glass->SetColor(1, 1, 1, 0);
              glass->SetTransparent(true);
              kept.back()->SetMaterial(glass);
          } },
        { "sky",
          [&]
          {
              wall->SetHidden(true);
              camera->SetClearColor(0, 0, 1);
              world->SetEnvironmentMap(MakeCube(Red));
          },
          [&] { world->SetEnvironmentMap(nullptr); } },
        { "shader family",
          [&]
          {
              camera->SetClearColor(0, 0, 0);
              Keep(CreateCard(world, Red, Vec3()), Vec3(0, 0, 1));
          },
          [&] { kept.back()->SetMaterial(MakePaint(Blue, Blue)); } },
    };
    for (const auto& [name, begin, end] : cases)
    {
        for (int round = 0; round < 3; round++)
        {
            begin();
            ASSERT_TRUE(ShowsColor(160, 120, Red)) << name;
            end();
            std::vector<std::shared_ptr<Material>> successors; // they take what has become free
            const auto frames = Watch(
                [&](const Picture& last)
                {
                    successors.push_back(MakePaint(Green, Green));
                    return IsNear(last.Center(), Blue);
                });
            ASSERT_TRUE(!frames.empty() && IsNear(frames.back().Center(), Blue)) << name;
            for (const Picture& frame : frames)
                EXPECT_TRUE(IsNear(frame.Center(), Red) || IsNear(frame.Center(), Blue))
                    << name << ": " << frame.Center().ToString().ToUtf8();
            clear();
        }
    }
}

TEST_F(Ends, AThingThatEndsBeforeItIsDrawnNeverLooksLikeAnother)
{
    for (int i = 0; i < 100; i++) AddSquare(Vec3(0, 0, 1), 1, paint)->SetHidden(true);
    ASSERT_TRUE(ShowsColor(160, 120, Blue));
    kept.resize(1);
    AddSquare(Vec3(0, 0, 1), 0.5f, MakePaint(Red, Red));
    ASSERT_TRUE(ShowsColor(160, 120, Red)); // so what the squares had is free

    Viewer other;
    other.world->SetAmbientLight(White);
    auto box = CreateBox(other.world, 0.5f);
    box->SetPosition(1, 1, 2);
    other.Frame();
    box.reset();
    int count = 0;
    for (const Picture& frame : other.Watch([&](const Picture&) { return ++count == 3; }))
        EXPECT_TRUE(IsNear(frame.Center(), Black)) << frame.Center().ToString().ToUtf8();
    EXPECT_GE(count, 3);
}

}
