/*
 * Tests bones mostly without playback: their setters, the hierarchy, the packed data in the
 * engine's animation buffer, attachments, copies, direct sampling and the script interface. The
 * local fields of a bone combine with its parent's matrix into `matrix`, and `bonedata` holds the
 * way from the bind pose to that matrix in half floats. The rig is bound with its bones at the
 * origin and unturned, so there `bonedata` equals the packed matrices themselves.
 */
#include "Core/GameEngine.h"
#include "Entities/Pivot.h"
#include "PluginSDK/half.h"
#include "Tests/Animation/Rig.h"
#include "Tests/Support/Script.h"

#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/quaternion.hpp>

#include <cstring>

using namespace Corvane;
using Animation::PackedBone;

namespace
{

// Scales first, then rotates, then moves. The constructor of glm::quat takes w first, and the
// other three are negated because the same numbers turn the opposite way in glm.
glm::mat4 ToGlm(const Vec3& p, const Quat& q, float scale)
{
    const glm::mat4 rotation = glm::mat4_cast(glm::quat(q.w, -q.x, -q.y, -q.z));
    return glm::scale(glm::translate(glm::mat4(1), { p.x, p.y, p.z }) * rotation, glm::vec3(scale));
}

glm::mat4 Unpack(const PackedBone& packed)
{
    const auto [px, py, pz] = packed.position;
    const auto [x, y, z, w] = packed.rotation;
    const auto f = HalfToFloat;
    return ToGlm({ f(px), f(py), f(pz) }, { f(x), f(y), f(z), f(w) }, f(packed.scale));
}

template<class A, class B>
float GetDifference(const A& a, const B& b)
{
    float largest = 0;
    for (int i = 0; i < 16; i++) largest = std::max(largest, std::abs(a[i / 4][i % 4] - b[i / 4][i % 4]));
    return largest;
}

}

TEST(Skeleton, RandomTreesAgreeWithGlm)
{
    RandomValues random;
    const auto skeleton = CreateSkeleton(nullptr);
    const auto& bones = skeleton->bones;
    for (int id = 0; id < 30; id++)
    {
        // A parent has a smaller id than its child, and ids equal indices here, so `compute` finds
        // the matrix of the parent ready in a single pass.
        const auto bone = CreateBone(skeleton, id ? bones[random.Integer(0, id - 1)] : nullptr, id);
        bone->position = random.Point(-1, 1);
        bone->quaternion = random.Rotation();
    }
    const auto compute = [&]
    {
        std::vector<glm::mat4> matrices;
        for (const auto& bone : bones)
        {
            const glm::mat4 local = ToGlm(bone->position, bone->quaternion, bone->scale);
            matrices.push_back(bone->id ? matrices[bone->GetParent()->id] * local : local);
        }
        return matrices;
    };
    skeleton->SetBindPose();
    const std::vector<glm::mat4> bind = compute();

    for (int round = 0; round < 200; round++)
    {
        Bone& bone = *bones[random.Integer(0, 29)];
        // Eight rounds go through the four setters, each first local and then global. Round 5, for
        // example, is SetMatrix in global space.
        const bool global = round & 1;
        const Vec3 point = random.Point(-1, 1), angles = random.Euler();
        const Mat4 turn(Vec3(), angles, Vec3(1)), before = bone.matrix;
        switch (round / 2 % 4)
        {
        case 0:
            bone.SetPosition(point, global);
            EXPECT_THAT(bone.GetPosition(global), IsAt(point));
            break;
        case 1:
            bone.SetRotation(angles, global);
            // A quaternion and its negative are the same rotation, hence the absolute value.
            EXPECT_NEAR(std::abs(bone.GetQuaternion(global).Dot(Quat(angles))), 1, 1e-4);
            break;
        case 2:
            bone.SetMatrix(Mat4(point, angles, Vec3(1)), global);
            EXPECT_LT(GetDifference(bone.GetMatrix(global), Mat4(point, angles, Vec3(1))), 1e-4);
            break;
        default:
            bone.Turn(angles, global);
            EXPECT_THAT(bone.matrix.k.xyz(), IsAt((global ? turn * before : before * turn).k.xyz()));
        }
        // Comes after the last branch has run, as the branches compare with matrices of scale 1.
        if (round == 199) bone.SetScale(1.5f);

        const std::vector<glm::mat4> expected = compute();
        for (int id = 0; id < 30; id++)
        {
            ASSERT_LT(GetDifference(skeleton->GetBoneMatrix(id), expected[id]), 1e-3) << round;
            // Half floats keep about three decimal digits, so the tolerance is wider than for the
            // matrices above.
            ASSERT_LT(GetDifference(Unpack(skeleton->bonedata[id]), expected[id] * glm::inverse(bind[id])), 0.02)
                << round;
        }
    }
    EXPECT_TRUE(GameEngine::Get()->pendingskeletons.Contains(skeleton.get()));
}

TEST(Skeleton, SlotsAreReusedAndHoldTheBoneData)
{
    auto first = CreateSkeleton(nullptr);
    const int slot = first->GetSlot();
    EXPECT_EQ(Skeleton::FindBySlot(slot), first);
    first = nullptr;
    EXPECT_FALSE(Skeleton::FindBySlot(slot) || Skeleton::FindBySlot(-1) || Skeleton::FindBySlot(INT_MAX));
    // The first slot is free again by now, and each skeleton in the loop dies before the next is
    // made, so a hundred of them need no new slot.
    const int handedout = GameEngine::Get()->skeletonslots;
    for (int i = 0; i < 100; i++) CreateSkeleton(nullptr);
    EXPECT_EQ(GameEngine::Get()->skeletonslots, handedout);

    const auto skeleton = CreateSkeleton(nullptr);
    CreateBone(skeleton, nullptr, 1)->position.x = 2;
    skeleton->UpdateBoneData();
    std::array<uint16_t, 16> halves;
    // 32 bytes are two bones of eight halves each: position, scale, rotation. The 4096 bytes of a
    // slot thus have room for 256 bones. Bone 0 was never created and reads as the identity, and
    // bone 1 has x = 2.
    std::memcpy(halves.data(), GameEngine::Get()->animationbuffer->Data() + 4096 * skeleton->GetSlot(), 32);
    constexpr uint16_t ONE = 0x3C00, TWO = 0x4000;
    EXPECT_THAT(halves, testing::ElementsAre(0, 0, 0, ONE, 0, 0, 0, ONE, TWO, 0, 0, ONE, 0, 0, 0, ONE));
}

TEST_F(Rig, AligningGivesARotationOnEachAxis)
{
    RandomValues random;
    hip->SetRotation(10, 20, 30);
    hip->SetScale(2);
    for (int round = 0; round < 90; round++)
    {
        const int axis = round % 3;
        const Vec3 direction = random.Point(-3, 3);
        arm->AlignToVector(direction, axis, 1, random.Number(-90, 90));
        EXPECT_THAT(arm->matrix[axis].xyz(), IsAt(direction.Normalize() * 2));
        // The hip's scale of 2 reaches all three axes, so the volume is 2 * 2 * 2 = 8, and a
        // positive sign means that no axis is mirrored.
        EXPECT_NEAR(arm->matrix.Determinant(), 8, 0.01);
        EXPECT_EQ(skeleton->bonedata[1], PackedBone(arm->matrix));

        const auto entity = CreatePivot(nullptr);
        entity->AlignToVector(direction, axis);
        arm->AlignToVector(direction, axis);
        EXPECT_THAT(arm->matrix[(axis + 1) % 3].xyz(), IsAt(entity->matrix[(axis + 1) % 3].xyz() * 2));
    }
    const Mat4 before = arm->matrix;
    // A zero direction, an axis past 2 or a third argument of 0 leaves the bone as it is.
    arm->AlignToVector(Vec3());
    arm->AlignToVector(Vec3(1), 3);
    arm->AlignToVector(Vec3(1), 0, 0);
    EXPECT_LT(GetDifference(arm->matrix, before), 1e-3);
}

TEST_F(Rig, AttachedEntitiesFollowUntilTheSkeletonGoes)
{
    const auto sword = CreatePivot(world);
    sword->SetPosition(0, 1, 0);
    model->SetScale(2);
    ASSERT_TRUE(sword->Attach(model, hand));
    // Step runs at the end of each pass, so the sword is checked right after attaching and again
    // after a step. Its place and size in the world don't change, although the model has a scale
    // of 2.
    for (int step = 0; step < 2; step++, Step(0))
    {
        EXPECT_EQ(sword->GetScale(true), Vec3(1));
        EXPECT_THAT(sword->GetPosition(true), IsAt(Vec3(0, 1, 0)));
    }

    sword->SetPosition(0, 0, 0);
    model->SetScale(1);
    model->SetPosition(0, 0, 7);
    ASSERT_TRUE(sword->Attach(model, hand));
    // Global means the space of the model for a bone: the arm goes to (0, 3, 0), and the sword on
    // its child turns up at z = 7, where the model stands.
    arm->SetMatrix(Mat4(Vec3(0, 3, 0), Quat(), Vec3(1)), true);
    EXPECT_THAT(sword->GetPosition(true), IsAt(Vec3(0, 3, 7)));

    model->Animate(STILL, 1, 0, ANIMATION_ONCE);
    EXPECT_TRUE(Step(100));
    EXPECT_THAT(sword->GetPosition(true), IsAt(Vec3(600, 0, 7)));
    model->SetPosition(0, 0, 0);
    EXPECT_FALSE(Step(200));
    EXPECT_THAT(sword->GetPosition(true), IsAt(Vec3(600, 0, 0)));

    model->SetSkeleton(nullptr);
    // The rig still owns the hand, so the expired pointer shows that the link was cut and not that
    // the bone died.
    EXPECT_TRUE(hand->attachments.empty() && sword->attachedbone.expired());
}

TEST_F(Rig, AnInstanceHasItsOwnBonesAndTheSameSequences)
{
    arm->SetRotation(0, 400, 0);
    const auto other = std::static_pointer_cast<Model>(model->Instantiate());
    const auto& copy = other->skeleton;
    // The count goes up to the highest id, 3, and includes the gap at 2. GetBone returns null for
    // the gap, while GetBoneMatrix reports an error.
    EXPECT_TRUE(copy->GetSlot() != skeleton->GetSlot() && copy->CountBones() == 4 && !copy->GetBone(2));
    EXPECT_EQ(copy->FindBone(u"ARM")->GetRotation(), Vec3(0, 400, 0));
    EXPECT_EQ(copy->GetBone(3)->GetParent(), copy->GetBone(1));
    EXPECT_EQ(copy->bonedata, skeleton->bonedata);
    copy->SetAnimationName(WAVE, u"greet");
    EXPECT_EQ(model->FindAnimation(u"Greet"), WAVE);
    other->Animate();
    EXPECT_FALSE(Step(1000));
    EXPECT_ERROR(copy->GetBoneMatrix(2), "Bone does not exist.");
    EXPECT_ERROR(copy->GetBone(256), "Index out of range.");
}

TEST_F(Rig, SamplingWrapsIntoTheFirstFrame)
{
    // Frame 59.5 lies half way between key 59 and key 0. Adding 60 to -1e-30 rounds to 60, which
    // has to become frame 0 and not a key past the end. NaN comes last and leaves the bones at 0,
    // where the blend below starts.
    for (const auto& [frame, x] : { std::pair(10.25, 10.25f), { 59.5, 29.5f }, { -1, 59 }, { -1e-30, 0 }, { NAN, 0 } })
    {
        hip->SampleAnimation(frame, 1, WALK, true);
        EXPECT_NEAR(hand->GetPosition(true).x, 3 * x, 1e-3) << frame;
    }
    // Moves the arm without its kids: a quarter of the way from 0 to 200 is 50, which the hand
    // inherits.
    arm->SampleAnimation(0, 0.25f, STILL, false);
    EXPECT_EQ(skeleton->bonedata[3].position[0], FloatToHalf(50));
}

TEST_F(Rig, AnimationsAreNotEditedBesideRunningThreads)
{
    constexpr const char* message = "This command can only be used in single-threaded mode";
    EXPECT_ERROR(skeleton->CropAnimation(WALK, 0, 1), message);
    EXPECT_ERROR(skeleton->ExtractAnimation(WALK, 0, 1), message);
    EXPECT_ERROR(hip->AddAnimations(arm), message);
}

TEST_F(Rig, Scripts)
{
    SetLuaGlobal("model", model);
    SetLuaGlobal("world", world);
    // GetBone, FindAnimation and AddHook count from 1 in scripts, but Animate(1) plays the
    // sequence that AddHook calls 2. Three of the five hooks fire: one belongs to another
    // sequence, and one has lost its pivot to the garbage collector. A hook without an extra
    // object gets one argument, and one with `false` gets two.
    EXPECT_TRUE(RunLua(R"(
        local skeleton = model.skeleton
        local arm = skeleton:FindBone("arm")
        assert(skeleton:GetBone(2) == arm and arm.id == 1 and skeleton.root.kids[1] == arm and skeleton:GetBone(5) == nil)
        assert(not pcall(function() skeleton.root = arm end) and not pcall(function() arm.kids[1] = arm end))
        arm:SetPosition(1, 2, 3)
        arm:AlignToVector(1, 0, 0)
        assert(skeleton:GetBoneMatrix(4).t.y == 2 and skeleton:GetBoneMatrix(4).k.x > 0.99)
        assert(model:FindAnimation("walk") == 1 and model:FindAnimation("none") == 0 and model:CountAnimationFrames(2) == 30)
        assert(model:Animate("none") == false)

        heard = {}
        local function hook(...) heard[#heard + 1] = table.pack(...) end
        kept = CreatePivot(world)
        skeleton:AddHook(2, 0, hook)
        skeleton:AddHook(2, 0, hook, false)
        skeleton:AddHook(2, 0, hook, kept)
        skeleton:AddHook(2, 0, hook, CreatePivot(world))
        skeleton:AddHook(1, 0, hook)
        collectgarbage()
        model:Animate(1)

        local sequence = arm.debug.animations[4]
        sequence.keyframes = { KeyFrame.new(), KeyFrame.new() }
        sequence.keyframes[3] = arm.debug.animations[3].keyframes[1]
        assert(#sequence.keyframes == 3 and sequence.keyframes[3].debug.position.x == 200)

        local bare = CreateModel(world)
        bare.skeleton = SkeletonClass.new()
        bare.skeleton:AddHook(1, 0, hook)
        bare:Animate()
        bare:StopAnimation()
        assert(Model(bare:Copy(world)).skeleton:CountBones() == 0 and bare.skeleton.root == nil)
    )"));
    // Assigning element 3 of a list of two added a key, and the length followed.
    EXPECT_FLOAT_EQ(arm->animations[EMPTY]->length, 3 / 60.0f);
    Step(0);
    EXPECT_TRUE(RunLua(R"(
        assert(#heard == 3 and heard[1].n == 1 and heard[1][1]:CountBones() == 4)
        assert(heard[2].n == 2 and heard[2][2] == false and heard[3][2] == kept)
    )"));
    // The globals still hold the model, the world and `kept`, which are let go before the rig is
    // destroyed.
    ResetLua();
}
