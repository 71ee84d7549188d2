#pragma once

#include "Models/Animation/AnimSkeleton.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Tests/Models/Geometry.h"
#include "World/World.h"

namespace Corvane
{

/// Key frames whose x is `first` plus their number.
inline std::shared_ptr<Sequence> CreateRamp(const WString& name, int count, float first = 0)
{
    std::vector<KeyFrame> frames(count);
    for (int i = 0; i < count; i++) frames[i].position.x = first + static_cast<float>(i);
    return CreateSequence(name, 1, frames);
}

/// A model with a chain of bones, and a stand-in for the world's animation step that takes any time.
class Rig : public testing::Test
{
protected:
    enum
    {
        WALK,  // one second, x from 0 to 59
        WAVE,  // half a second, x from 100 to 129
        STILL, // one key frame, x is 200
        EMPTY,
    };

    Rig()
    {
        for (const auto& bone : { hip, arm, hand })
            for (const auto& [name, count, first] :
                 { std::tuple(u"Walk", 60, 0.0f), { u"wave", 30, 100.0f }, { u"still", 1, 200.0f }, { u"", 0, 0.0f } })
                bone->AddAnimation(CreateRamp(name, count, first));
        hip->name = u"Hip";
        arm->name = u"Arm";
        skeleton->SetBindPose();
        model->SetSkeleton(skeleton);
    }

    /// Whether anything played.
    bool Step(uint64_t time)
    {
        world->SendAnimationData();
        std::vector<Animation::FrameHook> fired;
        const bool sampled = skeleton->animskeleton->Step(time, fired);
        skeleton->ReceivePose(sampled);
        for (const auto& hook : fired) hook.Call();
        return sampled;
    }

    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Model> model = CreateModel(world);
    std::shared_ptr<Skeleton> skeleton = CreateSkeleton(world);
    std::shared_ptr<Bone> hip = CreateBone(skeleton, nullptr, 0), arm = CreateBone(skeleton, hip, 1),
                          hand = CreateBone(skeleton, arm, 3);
};

}
