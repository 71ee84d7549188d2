/*
 * Edits animations on a skeleton while a model plays them, and reads the arm's position after a
 * step to see which clip is in force. One test extracts, crops, removes and merges clips in
 * memory, and the other takes them from a saved model file. Both start from the bones of the Rig
 * fixture, and clip numbers shift as the edits go on, so the steps depend on their order.
 */
#include "Core/GameEngine.h"
#include "Tests/Animation/Rig.h"

using namespace Corvane;

namespace
{

// Animations may be edited only in this mode, which holds for a whole program.
const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

}

TEST_F(Rig, EditsReachThePlayback)
{
    model->Animate(WALK, 0, 0);
    Step(0);
    for (const auto& [index, start, end] : { std::tuple(4, 0, 0), { -1, 0, 0 }, { 0, -1, 5 }, { 0, 0, 61 } })
    {
        EXPECT_ERROR(skeleton->ExtractAnimation(index, start, end), "Index out of range.");
        EXPECT_ERROR(skeleton->CropAnimation(index, start, end), "Index out of range.");
    }

    // The hand has no clips of its own now, yet it must end with five, so that number 4 means the
    // new clip on this bone too.
    hand->animations.clear();
    skeleton->ExtractAnimation(WALK, 10, 20);
    EXPECT_EQ(hand->animations.size(), 5u);
    // Frames 10 to 20 are ten sixtieths of a second, about 166.7 ms.
    EXPECT_NEAR(model->GetAnimationLength(4), 1000 / 6.0, 0.01);
    model->Animate(4, 1, 0, ANIMATION_ONCE);
    Step(1000);
    EXPECT_EQ(arm->position.x, 19);

    model->Animate(WAVE, 0, 0);
    skeleton->CropAnimation(WAVE, 5, 8);
    skeleton->RemoveAnimation(WALK);
    Step(1000);
    EXPECT_EQ(arm->position.x, 105); // it plays on under its new number
    skeleton->RemoveAnimation(0);
    EXPECT_FALSE(Step(1000));

    const auto other = CreateSkeleton(nullptr);
    const auto root = CreateBone(other, nullptr);
    root->AddAnimation(CreateRamp(u"jump", 1, 1));
    CreateBone(other, root)->AddAnimation(CreateRamp(u"jump", 1, 2));
    CreateBone(other, root)->AddAnimation(CreateRamp(u"jump", 1, 3));
    // The arm must end at 3, the value of the bone with this name, and not at 2, that of the first
    // kid.
    root->kids[1]->name = u"Arm";
    hip->AddAnimations(root);
    EXPECT_TRUE(model->Animate(u"jump", 1, 0));
    Step(1000);
    EXPECT_EQ(arm->position.x, 3);
}

TEST_F(Rig, AnimationsComeFromAnotherFile)
{
    const std::filesystem::path file = std::filesystem::temp_directory_path() / (std::string(Uuid()) + ".mdl");
    const WString path(file.string());
    ASSERT_TRUE(CreateBox(nullptr)->Save(path));
    EXPECT_FALSE(model->LoadAnimations(path));
    EXPECT_EQ(log.Count("Error: Model does not contain a skeleton"), 1);

    const auto donor = CreateBox(nullptr);
    donor->SetSkeleton(CreateSkeleton(nullptr));
    std::shared_ptr<Bone> bone;
    // The first bone gets no parent because the pointer is still null; the second hangs under the
    // first.
    for (int id = 0; id < 2; id++)
        (bone = CreateBone(donor->skeleton, bone, id))->AddAnimation(CreateRamp(u"jump", 2, 7));
    donor->skeleton->SetBindPose();
    ASSERT_TRUE(donor->Save(path));
    EXPECT_TRUE(model->LoadAnimations(path));
    EXPECT_TRUE(model->Animate(u"jump", 0, 0));
    Step(0);
    EXPECT_EQ(arm->position.x, 7);
    std::filesystem::remove(file);
}
